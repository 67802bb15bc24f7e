#pragma once

#include <QPixmap>

#include "desktop/uiframework/KWView.h"
#include "desktop/uiframework/qt/KWQTControl.h"

// The area behind every page, bar and panel. It shows its parent through until it gets a background. The
// mouse passes on to the window below it, so that the main window can be dragged by its tool bar.
class CKWQTView final : public KWQTControl<QWidget, CKWView> {
public:
    explicit CKWQTView(IKWViewEvent* sink);
    ~CKWQTView() override;

    int Create(const wchar_t* className, const wchar_t* name, unsigned long style, const tagRECT& rect,
               void* parent, unsigned id) override;
    void SetBackground(const wchar_t* image) override;
    void SetBGClr(unsigned colour) override;
    void GetViewClientRect(tagRECT* rect) override;

protected:
    void customEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    void reportSize();

    bool created_ = false;  // no size is reported before the controls exist
    QSize reported_;
    QPixmap background_;
    QColor colour_;
};
