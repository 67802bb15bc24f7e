#pragma once

#include <string>

#include "desktop/uiframework/types.h"

// What a control looks like: records of texts that the application fills and hands to the control's SetSkin,
// which copies what it needs. Everything is empty to begin with, so a record names only what it sets.
//
// Pictures are file names in the skin folder. A place or a piece of a picture reads "x,y,width,height", a
// size "width,height", a colour "RRGGBB".

// The pictures of one thing in its four states.
struct ImageButtonStyle {
    std::wstring normal{};
    std::wstring hover{};
    std::wstring pressed{};
    std::wstring disabled{};
};

// A button in the frame of a dialog. Its own pictures come first; without them the pieces of the frame
// picture are drawn.
struct DialogButtonStyle {
    std::wstring place{};  // a negative x counts from the right edge of the dialog
    std::wstring normalPiece{}, hoverPiece{}, pressedPiece{};
    std::wstring normalImage{}, hoverImage{}, pressedImage{};
};

// The frame is put together from pieces of one picture: corners once, edges repeated. The sides have an upper
// and a lower piece beside their repeated middle.
struct DialogStyle {
    std::wstring frameImage{};
    std::wstring backgroundImage{};   // stretched over the dialog
    std::wstring backgroundColour{};  // without a picture
    std::wstring topLeft{}, top{}, topRight{};
    std::wstring leftUpper{}, left{}, leftLower{};
    std::wstring rightUpper{}, right{}, rightLower{};
    std::wstring bottomLeft{}, bottom{}, bottomRight{};
    DialogButtonStyle close{}, maximize{}, minimize{}, fourth{};
    std::wstring titleColour{};
    std::wstring titleAlign{};  // "left", "center" or "right"
    std::wstring caption{};     // where the dialog is dragged; it always spans the whole width
    std::wstring cornerSize{};  // radii of the rounded outline
    std::wstring windowSize{};
};

// A control that is on or off; also the record of the check box.
struct ImageRadioBox {
    std::wstring checkedNormal{}, checkedHover{}, checkedPressed{};
    std::wstring uncheckedNormal{}, uncheckedHover{}, uncheckedPressed{};
    std::wstring checkedDisabled{}, uncheckedDisabled{};
};
struct ImageCheckBox : ImageRadioBox {};

// Pieces of one picture for the closed box.
struct ImageComboBoxStyle {
    std::wstring image{};
    std::wstring normal{}, hover{}, openDown{}, openUp{}, disabled{};
};

struct ImageSliderStyle {
    std::wstring image{};
    std::wstring grooveLeft{}, grooveRight{};  // of the handle
    std::wstring handleNormal{}, handleHover{}, handlePressed{}, handleDisabled{};
};

// Boxes with a button for up and one for down.
struct ImageNumSpinerStyle {
    std::wstring box{};
    ImageButtonStyle up{}, down{};  // a hovered button shows its normal picture
};
struct ImageDateTimeStyle : ImageNumSpinerStyle {};

struct ImageProgressCtrlStyle {
    std::wstring chunk{};
    std::wstring background{};
};

struct ListCtrlStyle {
    int headerHeight = 27;
    int rowHeight = 27;
};

struct tagScrollAreaStyle {
    std::wstring background{};
};

struct UIImagePanelStyle {
    std::wstring backgroundColour{};
    std::wstring textColour{};
    int thumbnailHeight = 0;
    int thumbnailWidth = 0;
    int marginX = 0;
    int marginY = 0;
    int spacing = 0;
};
