/*
 * Joins the time line interface to a Qt widget that holds its controls and its painted middle as
 * plain members. Calls about rows, times and zoom change model_, on which area_ is built, and
 * showModel then brings slider, scroll bar and row buttons into line. The panel itself paints just
 * two pixmaps, the background and the zoom picture.
 */
#pragma once

#include <QPixmap>
#include <QScrollBar>
#include <QWidget>

#include "desktop/timeline/KWPlayProgressPanel.h"
#include "desktop/timeline/PlayProgressAxisArea.h"
#include "desktop/uiframework/qt/KWQTButton.h"
#include "desktop/uiframework/qt/KWQTSliderCtrl.h"

// The time line with the controls around its painted middle.
class CKWQTPlayProgressPanel final : public QWidget, public CKWPlayProgressPanel {
public:
    explicit CKWQTPlayProgressPanel(IPlayProgressEvent* sink);

    void AddChannel(const PlayProgressChannel* row) override;
    void RemoveAllChannels() override;
    void RemoveChannel(int channel) override;
    const PlayProgressChannel* GetChannel(int channel) override;
    void SetBkImage(const wchar_t* file) override;
    void SetZoom(int value) override;
    void SetRecordTypeMask(int mask) override;
    int Create(int, const wchar_t* text, unsigned long style, const tagRECT* rect, void* parent,
               unsigned id) override;
    void ShowWindow(int show) override { setVisible(show != 0); }
    void MoveWindow(const tagRECT* rect) override { setGeometry(RectToQRect(*rect)); }
    void MoveWindow(int x, int y, int width, int height) override { setGeometry(x, y, width, height); }
    void SetPosition(int channel, int time, bool center) override;
    int GetPosition(int channel) override;
    int SetPositionOffset(int channel, int offset) override;
    void SetHighlightChannel(int channel) override;
    void SetSingleRecordMode(int channel, bool on) override;
    void ScrollRowDown() override;
    void ScrollRowUp() override;
    void SetStyle(const PlayProgressPanelStyle* style, int) override;
    void SetSkin(const PlayProgressPanelSkin* skin) override;
    void SetShowFlag(bool on) override;
    void EnableCut(bool on) override;
    void ScrollToTime(int time) override;
    void ShowTime(int channel, int time) override;
    void SetCutPosition(unsigned index, double time) override;
    void SetDisplayMode(int mode) override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    void showModel();  // in the controls and on the axis

    // Stays 0 until Create; reports to the sink carry it.
    unsigned controlId_ = 0;
    // Must stand before area_, which is given the model when it is built. Members are destroyed in
    // reverse order, so the model also outlives the area.
    PlayProgressAxisModel model_;
    QPixmap background_, zoomPicture_;
    QRect zoomArea_;
    // Child widgets and members at once: members die before the QWidget base and leave its list of
    // children as they go, so the base doesn't delete them again.
    KWQtPlayProgressPanel area_{model_, this};
    QScrollBar scrollBar_{Qt::Horizontal, this};
    CKWQTSliderCtrl zoomSlider_{nullptr};
    CKWQTButton zoomIn_{nullptr}, zoomOut_{nullptr}, rowUp_{nullptr}, rowDown_{nullptr};
};
