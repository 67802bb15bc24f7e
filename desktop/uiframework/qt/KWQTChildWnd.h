/*
 * Declares a child window that is a widget and a CKWChildWnd at once, steered through that
 * interface.
 */
#pragma once

#include <QWidget>

#include "desktop/uiframework/KWChildWnd.h"

class CKWQTChildWnd final : public QWidget, public CKWChildWnd {
    Q_OBJECT
public:
    explicit CKWQTChildWnd(IKWChildWndEvent* sink);

    int Create(const wchar_t* title, unsigned long style, const tagRECT& rect, void* parent,
               unsigned id) override;
    void ShowWindow(int show) override { setVisible(show != 0); }
    void MoveWindow(tagRECT* rect) override;
    /* The position is relative to the parent, as with any child widget. */
    void MoveWindow(int x, int y, int width, int height) override { setGeometry(x, y, width, height); }

protected:
    void resizeEvent(QResizeEvent* event) override;
};
