#pragma once

#include <string_view>

#include "desktop/uiframework/types.h"

// What a control looks like: records of texts that the application fills and hands to the control's SetSkin,
// which copies what it needs. Everything is empty to begin with, so a record names only what it sets. A record
// only points at its texts; mostly they are literals and the record is constexpr.
//
// Pictures are file names in the skin folder. A place or a piece of a picture reads "x,y,width,height", a
// size "width,height", a colour "RRGGBB".

// The pictures of one thing in its four states.
struct ImageButtonStyle {
    std::wstring_view normal{};
    std::wstring_view hover{};
    std::wstring_view pressed{};
    std::wstring_view disabled{};
};

// A button in the frame of a dialog. Its own pictures come first; without them the pieces of the frame
// picture are drawn.
struct DialogButtonStyle {
    std::wstring_view place{};  // a negative x counts from the right edge of the dialog
    std::wstring_view normalPiece{}, hoverPiece{}, pressedPiece{};
    std::wstring_view normalImage{}, hoverImage{}, pressedImage{};
};

// The frame is put together from pieces of one picture: corners once, edges repeated. The sides have an upper
// and a lower piece beside their repeated middle.
struct DialogStyle {
    std::wstring_view frameImage{};
    std::wstring_view backgroundImage{};   // stretched over the dialog
    std::wstring_view backgroundColour{};  // without a picture
    std::wstring_view topLeft{}, top{}, topRight{};
    std::wstring_view leftUpper{}, left{}, leftLower{};
    std::wstring_view rightUpper{}, right{}, rightLower{};
    std::wstring_view bottomLeft{}, bottom{}, bottomRight{};
    DialogButtonStyle close{}, maximize{}, minimize{}, fourth{};
    std::wstring_view titleColour{};
    std::wstring_view titleAlign{};  // "left", "center" or "right"
    std::wstring_view caption{};     // where the dialog is dragged; it always spans the whole width
    std::wstring_view cornerSize{};  // radii of the rounded outline
    std::wstring_view windowSize{};
};

// A control that is on or off; also the record of the check box.
struct ImageRadioBox {
    std::wstring_view checkedNormal{}, checkedHover{}, checkedPressed{};
    std::wstring_view uncheckedNormal{}, uncheckedHover{}, uncheckedPressed{};
    std::wstring_view checkedDisabled{}, uncheckedDisabled{};
};
struct ImageCheckBox : ImageRadioBox {};

// Pieces of one picture for the closed box.
struct ImageComboBoxStyle {
    std::wstring_view image{};
    std::wstring_view normal{}, hover{}, openDown{}, openUp{}, disabled{};
};

struct ImageSliderStyle {
    std::wstring_view image{};
    std::wstring_view grooveLeft{}, grooveRight{};  // of the handle
    std::wstring_view handleNormal{}, handleHover{}, handlePressed{}, handleDisabled{};
};

// Boxes with a button for up and one for down.
struct ImageNumSpinerStyle {
    std::wstring_view box{};
    ImageButtonStyle up{}, down{};  // a hovered button shows its normal picture
};
struct ImageDateTimeStyle : ImageNumSpinerStyle {};

struct ImageProgressCtrlStyle {
    std::wstring_view chunk{};
    std::wstring_view background{};
};

struct ListCtrlStyle {
    int headerHeight = 27;
    int rowHeight = 27;
};

struct tagScrollAreaStyle {
    std::wstring_view background{};
};

struct UIImagePanelStyle {
    std::wstring_view backgroundColour{};
    std::wstring_view textColour{};
    int thumbnailHeight = 0;
    int thumbnailWidth = 0;
    int marginX = 0;
    int marginY = 0;
    int spacing = 0;
};
