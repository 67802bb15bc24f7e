#pragma once

#include "desktop/uiframework/KWSkin.h"

class CKWPlayProgressPanel;

// How the program's time line looks. Its view hands this to SetSkin once, and lays the panel out with every
// change of its size.

constexpr ImageButtonStyle SameInEveryState(KWSkinText image) { return {image, image, image, image}; }

inline constexpr PlayProgressPanelSkin kTimeLinePanelSkin{
    .record = L"videorecord.png",
    .eventRecord = L"PrincessRecord.png",
    .handle = L"bg_curtime.png",
    .cutLeft = L"VedioCutLeft.png",
    .cutRight = L"VedioCutRight.png",
    .time = L"bg_curtime_text.png",
    .highlightedChannel = L"timeline_header.png",
    .backward = {.normal = L"BackwardEnable.png", .disabled = L"BackwardDisable.png"},
    .forward = {.normal = L"ForwardEnable.png", .disabled = L"ForwardDisable.png"},
    .rowUp = SameInEveryState(L"channel_up.png"),
    .rowDown = SameInEveryState(L"channel_down.png"),
    .zoomIn = SameInEveryState(L"zoom_in_out_left.png"),
    .zoomOut = SameInEveryState(L"zoom_in_out_right.png"),
};

// Fills the height with the hours, four rows and the scroll bar. Only the axis takes part in the width.
void UpdateTimeLinePanelSkin(CKWPlayProgressPanel* panel, int width, int height);
