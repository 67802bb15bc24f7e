/*
 * Works out where the parts of the time line panel lie from the panel's width and height, writes
 * these rectangles as text and hands them over in one style. The hours, the rows and the strip of
 * controls share the height; names and arrows keep fixed widths, and the axis takes what remains
 * of the width.
 */
#include "desktop/timeline/TimeLinePanelSkin.h"

#include <algorithm>
#include <string>

#include "desktop/timeline/KWPlayProgressPanel.h"

namespace {

std::wstring place(int x, int y, int width, int height) {
    return std::to_wstring(x) + L',' + std::to_wstring(y) + L',' + std::to_wstring(width) + L',' +
           std::to_wstring(height);
}

}  // namespace

void UpdateTimeLinePanelSkin(CKWPlayProgressPanel* panel, int width, int height) {
    constexpr int kHours = 20;
    constexpr int kControls = 24;  // the scroll bar, and the zoom beside it
    constexpr int kLeft = 156;     // of the axis: names and the backward arrow
    constexpr int kRight = 44;     // the forward arrow, and the buttons that scroll the rows
    // Rounded down to a multiple of four, so that four rows get the same whole height: a height of
    // 139 leaves 95 and gives 92, which is 23 for a row. A panel that is too small gets 0 instead
    // of a negative size.
    const int rows = std::max((height - kHours - kControls) / 4, 0) * 4;
    const int axis = std::max(width - kLeft - kRight, 0);
    const int end = kLeft + axis;
    const int below = kHours + rows;
    const int middle = kHours + rows / 2;

    // These texts need variables of their own because the style holds only pointers into them;
    // they have to live until SetStyle has returned.
    const std::wstring area = place(0, 0, end + 19, below);
    const std::wstring times = place(kLeft, 0, axis, below);
    const std::wstring channels = place(2, kHours, 138, rows);
    const std::wstring backward = place(140, middle - 15, 15, 30);
    const std::wstring forward = place(end + 1, middle - 15, 15, 30);
    const std::wstring zoomArea = place(8, below, 129, kControls);
    const std::wstring zoomIn = place(1, below, 26, kControls);
    const std::wstring zoomSlider = place(28, below + 1, 90, 21);
    const std::wstring zoomOut = place(118, below, 26, kControls);
    const std::wstring rowUp = place(end + 18, middle - 28, 20, 27);
    const std::wstring rowDown = place(end + 18, middle, 20, 27);
    const PlayProgressPanelStyle style{
        .area = area.c_str(),
        .axis = times.c_str(),
        .channels = channels.c_str(),
        .backward = backward.c_str(),
        .forward = forward.c_str(),
        .zoomArea = zoomArea.c_str(),
        .zoomSlider = zoomSlider.c_str(),
        .zoomSliderImages = {L"slider_speedoutput.png", L"0,0,120,20", L"120,0,120,20", L"240,0,20,20",
                             L"260,0,20,20", L"280,0,20,20", L"300,0,20,20"},
        .zoomIn = zoomIn.c_str(),
        .zoomOut = zoomOut.c_str(),
        .rowUp = rowUp.c_str(),
        .rowDown = rowDown.c_str(),
    };
    panel->SetStyle(&style, 0);
}
