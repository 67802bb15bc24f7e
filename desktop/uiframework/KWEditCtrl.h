#pragma once

#include "desktop/uiframework/types.h"

// A line of text to type in.

class KW_UI_API IKWEditCtrlEvent {
public:
    virtual ~IKWEditCtrlEvent() = default;
    virtual void EDIT_OnTextChange(unsigned /*id*/, wchar_t* /*text*/) {}
    virtual void EDIT_OnEditclicked(unsigned /*id*/) {}
    virtual void EDIT_OnEnterPressed(unsigned /*id*/, wchar_t* /*text*/) {}
    virtual void edit_FocusOutEvent(unsigned /*id*/, wchar_t* /*text*/) {}
};

class KW_UI_API CKWEditCtrl {
public:
    explicit CKWEditCtrl(IKWEditCtrlEvent* sink_) : sink(sink_) {}
    virtual ~CKWEditCtrl() = default;
    virtual int Create(unsigned long /*style*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetCursor() {}
    virtual int SetSkin(const wchar_t* /*image*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual int GetWindowTextW(wchar_t* /*buffer*/, int /*size*/) const { return 0; }
    virtual void SetWindowTextW(const wchar_t* /*text*/) {}
    virtual void EnableWindow(int /*enable*/) {}
    virtual void GetmapToGlobal(int& /*x*/, int& /*y*/) {}
    virtual void InputNumberOnly() {}
    virtual void SetObjectName1(const wchar_t* /*name*/) {}

protected:
    IKWEditCtrlEvent* sink;
};

CKWEditCtrl* CreateKWEditCtrl(IKWEditCtrlEvent* sink);
