#pragma once

#include "desktop/uiframework/KWMessageMap.h"
#include "desktop/uiframework/types.h"

// What a view tells the part of the application that fills it, always on the GUI thread.
class KW_UI_API IKWViewEvent : public CKWEventBase {
public:
    const KW_MSGMAP* GetKWMessageMap() const override { return nullptr; }
    // The place to build the controls, with GetUIWnd() as their parent.
    virtual int OnCreate() { return 0; }
    virtual void OnDestroy() {}
    // The place to lay them out: after OnCreate and whenever the size changes.
    virtual void OnSize(unsigned /*type*/, int /*width*/, int /*height*/) {}
    virtual void OnLButtonDown(unsigned /*flags*/, tagPOINT /*at*/) {}
    virtual void OnLButtonDblClk(unsigned /*flags*/, tagPOINT /*at*/) {}
    virtual void OnShowWindow(int /*show*/, unsigned /*status*/) {}

    void* GetUIWnd() const { return uiWnd; }

    void* uiWnd = nullptr;  // bound and cleared by the view
};

// An area of a window that holds controls: every page, bar and panel of the program is one. Commands and
// notifications of its controls reach the message map of its sink. It dies with its parent.
class KW_UI_API CKWView {
public:
    explicit CKWView(IKWViewEvent* sink_) : sink(sink_) {
        if (sink) sink->ResetMessageIDs();
    }
    virtual ~CKWView() = default;

    virtual int Create(const wchar_t* /*className*/, const wchar_t* /*name*/, unsigned long /*style*/,
                       const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}  // right and bottom are the last pixels inside
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void SetBackground(const wchar_t* /*image*/) {}  // of the skin, stretched over the view
    virtual void SetBGClr(unsigned /*colour*/) {}            // red in the low byte, then green and blue
    virtual void GetViewClientRect(tagRECT* /*rect*/) {}

    void* GetUIWnd() const { return sink ? sink->GetUIWnd() : nullptr; }

protected:
    IKWViewEvent* sink;
};

CKWView* CreateKWView(IKWViewEvent* sink);
// Does nothing: the view dies with its parent.
void DestroyKWView(CKWView* view);
