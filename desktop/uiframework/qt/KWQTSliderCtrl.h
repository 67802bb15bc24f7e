/*
 * Declares a slider for which QSlider keeps range and value, while this class adds its own
 * painting, mouse handling and reports to the sink. Create sets when the sink is told, and SetSkin
 * brings the pictures, without which nothing is painted.
 */
#pragma once

#include <QPixmap>
#include <QSlider>
#include <array>

#include "desktop/uiframework/KWSliderCtrl.h"
#include "desktop/uiframework/qt/KWQTControl.h"

// Draws itself and takes the mouse by the width of its handle, whatever style the program runs in.
class CKWQTSliderCtrl final : public KWQTControl<QSlider, CKWSliderCtrl> {
public:
    explicit CKWQTSliderCtrl(IKWSliderCtrlEvent* sink);

    int Create(unsigned long style, const tagRECT& rect, void* parent, unsigned id,
               SLIDER_RESPONSE_MODE mode) override;
    int SetSkin(ImageSliderStyle* style) override;
    int GetPos() const override { return sliderPosition(); }
    void GetRange(int& min, int& max) const override { min = minimum(), max = maximum(); }
    void SetPos(int position) override { setSliderPosition(position); }
    void SetRange(int min, int max, int) override { setRange(min, max); }
    void SetToolTipText(const wchar_t* text) override { setToolTip(WTextToQString(text)); }
    // This concerns only the percentage shown during a drag, not the text from SetToolTipText.
    void SetTooltipEnable(int enable) override { showsPercentage_ = enable != 0; }

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void enterEvent(QEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    // Indexes pieces_. SetSkin lists the places in the same order, so a new piece needs a change
    // there and in the array's size.
    enum Piece { GrooveLeft, GrooveRight, HandleNormal, HandleHover, HandlePressed, HandleDisabled };

    int valueAt(int x) const;
    void follow(int x);
    void report();

    // Null until SetSkin; the normal handle then counts as 0 wide, and the whole width is its way.
    std::array<QPixmap, 6> pieces_;
    SLIDER_RESPONSE_MODE mode_ = SLIDER_REPORTS_EVERY_MOVE;
    // Set by a left press and cleared by the left release. QSlider's own isSliderDown does not
    // follow the mouse here, since it never gets these events.
    bool dragging_ = false;
    bool showsPercentage_ = true;
};
