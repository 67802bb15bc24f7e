#pragma once

#include "desktop/uiframework/types.h"

struct ImageNumSpinerStyle;

// A number with buttons to step it.

class KW_UI_API IKWNumSpinerEvent {
public:
    virtual ~IKWNumSpinerEvent() = default;
    virtual void OnCurrentNumChanged(unsigned /*id*/, int /*value*/) {}
};

class KW_UI_API CKWNumSpiner {
public:
    explicit CKWNumSpiner(IKWNumSpinerEvent* sink_ = nullptr) : sink(sink_) {}
    virtual ~CKWNumSpiner() = default;
    virtual int Create(const wchar_t* /*text*/, const tagRECT& /*rect*/, void* /*parent*/, unsigned /*id*/) {
        return 0;
    }
    virtual void SetRange(int /*min*/, int /*max*/) {}
    virtual void GetRange(int& /*min*/, int& /*max*/) {}
    virtual void SetStep(int /*step*/) {}
    virtual int GetStep() { return 0; }
    virtual void SetCurrentNum(int /*value*/) {}
    virtual int GetCurrentNum() { return 0; }
    virtual void StepUp() {}
    virtual void StepDown() {}
    virtual int SetSkin(ImageNumSpinerStyle* /*style*/) { return 0; }
    virtual void ShowWindow(int /*show*/) {}
    virtual void MoveWindow(tagRECT* /*rect*/) {}
    virtual void MoveWindow(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void EnableWindow(int /*enable*/) {}
    virtual void SetCircleStep(int /*wrap*/) {}
    virtual void SetOriginStyle(int /*on*/) {}

protected:
    IKWNumSpinerEvent* sink;
};

CKWNumSpiner* CreateKWNumSpiner(IKWNumSpinerEvent* sink);
