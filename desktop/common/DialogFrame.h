#pragma once

#include "desktop/uiframework/KWSkin.h"

class CKWDialog;

// The frames that the program's dialogs have. Each cuts its pieces out of a picture of the skin.
namespace DialogFrame {

// A low title on white, without a button: the dialog has its own.
constexpr DialogStyle white = [] {
    DialogStyle style;
    style.frameImage = L"Frame.png";
    style.backgroundImage = L"bgColorWhite.png";
    style.backgroundColour = L"000000";
    style.topLeft = L"0,0,10,27", style.top = L"30,0,1,27", style.topRight = L"138,0,10,27";
    style.leftUpper = L"0,27,1,80", style.left = style.leftLower = L"0,110,1,20";
    style.rightUpper = L"147,27,1,80", style.right = style.rightLower = L"147,110,1,20";
    style.bottomLeft = L"0,139,10,1", style.bottom = L"10,139,1,1", style.bottomRight = L"138,139,10,1";
    style.titleColour = L"FFFFFF";
    style.titleAlign = L"left";
    style.caption = L"10,0,1000,27";
    return style;
}();

// A title of middle height with a close button, on a dark ground.
constexpr DialogStyle layout = [] {
    DialogStyle style = white;
    style.backgroundImage = L"bg_customerlayout.png";
    style.topLeft = L"0,0,10,35", style.top = L"30,0,1,35", style.topRight = L"138,0,10,35";
    style.leftUpper = L"0,35,1,80", style.rightUpper = L"147,35,1,80";
    style.close.place = L"-28,8,23,14";
    style.close.normalPiece = L"11,49,23,14";
    style.close.hoverPiece = L"42,49,23,14";
    style.close.pressedPiece = L"73,49,23,14";
    style.caption = L"10,0,1000,35";
    return style;
}();

constexpr DialogStyle notice = [] {
    DialogStyle style = layout;
    style.backgroundImage = L"bg_monitor.png";
    style.close.place = L"-28,7,20,15";
    style.caption = L"10,0,1000,27";
    return style;
}();

constexpr DialogStyle info = [] {
    DialogStyle style = white;
    style.backgroundImage = L"bg_customerlayout.png";
    style.bottomLeft = L"0,130,10,10", style.bottom = L"10,130,1,10", style.bottomRight = L"138,130,10,10";
    style.close.place = L"-28,7,20,15";
    style.close.normalPiece = style.close.hoverPiece = style.close.pressedPiece = L"52,38,20,15";
    return style;
}();

// A high title on white.
constexpr DialogStyle tall = [] {
    DialogStyle style = white;
    style.frameImage = L"Frame_1.png";
    style.topLeft = L"0,0,10,44", style.top = L"30,0,1,44", style.topRight = L"138,0,10,44";
    style.leftUpper = L"0,44,1,80", style.left = style.leftLower = L"0,127,1,20";
    style.rightUpper = L"147,44,1,80", style.right = style.rightLower = L"147,127,1,20";
    style.bottomLeft = L"0,156,10,1", style.bottom = L"10,156,1,1", style.bottomRight = L"138,156,10,1";
    style.caption = L"10,0,1000,44";
    return style;
}();

constexpr DialogStyle tallWithClose = [] {
    DialogStyle style = tall;
    style.close.place = L"-28,7,23,24";
    style.close.normalImage = L"close-normal.png";
    style.close.hoverImage = L"close-hover.png";
    style.close.pressedImage = L"close-pressed.png";
    style.caption = L"0,0,1000,44";
    return style;
}();

// A line around and no title; it can't be dragged. The ground is a picture of the skin.
constexpr DialogStyle flat(const wchar_t* background) {
    DialogStyle style = white;
    style.backgroundImage = background;
    style.topLeft = L"0,0,10,1", style.top = L"30,0,1,1", style.topRight = L"138,0,10,1";
    style.leftUpper = style.left = style.leftLower = L"0,37,1,30";
    style.rightUpper = style.right = style.rightLower = L"147,37,1,30";
    style.bottom = L"10,139,30,1";
    style.titleColour = L"333333";
    style.caption = L"";
    return style;
}

}  // namespace DialogFrame

// Pictures of the close button that dialogs in a white frame put into their title.
constexpr ImageButtonStyle kCloseButton{L"close-normal.png", L"close-hover.png", L"close-pressed.png",
                                        L"close-disabled.png"};

// As high as wanted, or as the screen has room below the window `parent`, which may be null.
int FitDialogHeight(const void* parent, int wanted);

// The frame, title and size of a dialog that was just created, and a place in the middle of the window above
// it or of the screen. It stays hidden; its sink builds the controls meanwhile.
void SetUpDialog(CKWDialog& dialog, DialogStyle style, const wchar_t* title, int width, int height);
