#pragma once

#include <string_view>

#include "desktop/uiframework/types.h"

// What a control looks like: records of texts that the application fills and hands to the control's SetSkin,
// which copies what it needs. Everything is empty to begin with, so a record names only what it sets.
//
// Pictures are file names in the skin folder. A place or a piece of a picture reads "x,y,width,height", a
// size "width,height", a colour "RRGGBB".

// A record only points at its texts. Nearly always they are literals, and the record is constexpr; a text
// that was put together has to live until SetSkin is done, which is why it comes in by its c_str() only.
struct KWSkinText : std::wstring_view {
    constexpr KWSkinText(const wchar_t* text = L"") : std::wstring_view(text) {}
};

// The pictures of one thing in its four states.
struct ImageButtonStyle {
    KWSkinText normal{};
    KWSkinText hover{};
    KWSkinText pressed{};
    KWSkinText disabled{};
};

// A button in the frame of a dialog. Its own pictures come first; without them the pieces of the frame
// picture are drawn.
struct DialogButtonStyle {
    KWSkinText place{};  // a negative x counts from the right edge of the dialog
    KWSkinText normalPiece{}, hoverPiece{}, pressedPiece{};
    KWSkinText normalImage{}, hoverImage{}, pressedImage{};
};

// The frame is put together from pieces of one picture: corners once, edges repeated. The sides have an upper
// and a lower piece beside their repeated middle.
struct DialogStyle {
    KWSkinText frameImage{};
    KWSkinText backgroundImage{};   // stretched over the dialog
    KWSkinText backgroundColour{};  // without a picture
    KWSkinText topLeft{}, top{}, topRight{};
    KWSkinText leftUpper{}, left{}, leftLower{};
    KWSkinText rightUpper{}, right{}, rightLower{};
    KWSkinText bottomLeft{}, bottom{}, bottomRight{};
    DialogButtonStyle close{}, maximize{}, minimize{}, fourth{};
    KWSkinText titleColour{};
    KWSkinText titleAlign{};  // "left", "center" or "right"
    KWSkinText caption{};     // where the dialog is dragged; it always spans the whole width
    KWSkinText cornerSize{};  // radii of the rounded outline
    KWSkinText windowSize{};
};

// A control that is on or off; also the record of the check box.
struct ImageRadioBox {
    KWSkinText checkedNormal{}, checkedHover{}, checkedPressed{};
    KWSkinText uncheckedNormal{}, uncheckedHover{}, uncheckedPressed{};
    KWSkinText checkedDisabled{}, uncheckedDisabled{};
};
struct ImageCheckBox : ImageRadioBox {};

// Pieces of one picture for the closed box.
struct ImageComboBoxStyle {
    KWSkinText image{};
    KWSkinText normal{}, hover{}, openDown{}, openUp{}, disabled{};
};

struct ImageSliderStyle {
    KWSkinText image{};
    KWSkinText grooveLeft{}, grooveRight{};  // of the handle
    KWSkinText handleNormal{}, handleHover{}, handlePressed{}, handleDisabled{};
};

// Boxes with a button for up and one for down.
struct ImageNumSpinerStyle {
    KWSkinText box{};
    ImageButtonStyle up{}, down{};  // a hovered button shows its normal picture
};
struct ImageDateTimeStyle : ImageNumSpinerStyle {};

struct ImageProgressCtrlStyle {
    KWSkinText chunk{};
    KWSkinText background{};
};

struct ListCtrlStyle {
    int headerHeight = 27;
    int rowHeight = 27;
};

struct tagScrollAreaStyle {
    KWSkinText background{};
};

struct UIImagePanelStyle {
    KWSkinText backgroundColour{};
    KWSkinText textColour{};
    int thumbnailHeight = 0;
    int thumbnailWidth = 0;
    int marginX = 0;
    int marginY = 0;
    int spacing = 0;
};

// The video window, of desktop/videowindow.
struct ImageVideoWindowStyle {
    KWSkinText noVideo{};                  // in the middle of a window without one
    ImageButtonStyle close{}, snapshot{};  // in the corner of each picture
    KWSkinText dragOn{}, dragOff{};        // the hand beside them
    KWSkinText buttonSize{};
    KWSkinText windowColour{};  // behind windows without a video, and of the whole while a layout is designed
    KWSkinText background{};    // between the windows
    // Splitters while a layout is designed: under the pointer, between joined cells, and both.
    KWSkinText hoverColour{}, joinedColour{}, joinedHoverColour{};
    KWSkinText focusColour{};  // around the chosen window
    KWSkinText splitterWidth{}, splitterDash{};
    KWSkinText loading{};  // texts in the user's language
    KWSkinText replay{};
};

// The time line, of desktop/timeline: where its parts are. Everything up to the arrows lies in the area.
struct PlayProgressPanelStyle {
    KWSkinText area{};
    KWSkinText axis{};      // with the hours above the rows
    KWSkinText channels{};  // their names, beside the rows
    KWSkinText backward{}, forward{};
    KWSkinText zoomArea{};
    KWSkinText zoomSlider{};
    ImageSliderStyle zoomSliderImages{};
    KWSkinText zoomIn{}, zoomOut{};  // left and right of the slider: fewer and more
    KWSkinText rowUp{}, rowDown{};
};

struct PlayProgressPanelSkin {
    KWSkinText record{}, eventRecord{};  // repeated over the time they cover
    KWSkinText handle{};                 // the middle stands at the time; cut off below the row
    KWSkinText cutLeft{}, cutRight{};    // the outer edge stands at the time
    KWSkinText time{};                   // behind a time
    KWSkinText highlightedChannel{};     // behind its name
    ImageButtonStyle backward{}, forward{};
    ImageButtonStyle rowUp{}, rowDown{};
    ImageButtonStyle zoomIn{}, zoomOut{};
    KWSkinText zoomArea{};
};
