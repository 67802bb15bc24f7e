#pragma once

#include "desktop/uiframework/types.h"

struct UIImagePanelStyle;

// A strip of thumbnails; a double click asks to play one.

class KW_UI_API IKWImagePanelEvent {
public:
    virtual ~IKWImagePanelEvent() = default;
    virtual void IMGPNL_OnPlayImage(const wchar_t* /*path*/) {}
};

class KW_UI_API CKWImagePanel {
public:
    explicit CKWImagePanel(IKWImagePanelEvent* sink_ = nullptr) : sink(sink_) {}
    virtual ~CKWImagePanel() = default;
    virtual int Create(const wchar_t* /*text*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(UIImagePanelStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetCount() const { return 0; }
    virtual int AddItem(const wchar_t* /*path*/, const wchar_t* /*name*/, const wchar_t* /*type*/,
                        const wchar_t* /*startTime*/, const wchar_t* /*endTime*/) {
        return 0;
    }
    virtual void ClearItems() {}
    virtual void DelByItemName(const wchar_t* /*name*/) {}
    virtual void SetScrollType(int /*type*/) {}
    virtual const wchar_t* GetHotImagePath() { return nullptr; }

protected:
    IKWImagePanelEvent* sink;
};

CKWImagePanel* CreateKWImagePanel(IKWImagePanelEvent* sink);
