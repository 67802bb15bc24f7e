#pragma once

#include <optional>
#include <span>
#include <type_traits>
#include <variant>

#include "desktop/uiframework/KWControls.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"

// The controls of a window as a table: constexpr rows, made by one loop.
//
//   int CFormatDlgEventImp::Dlg_OnInitDialog(bool created) {
//       constexpr unsigned long shown = KW_STYLE_VISIBLE;
//       static constexpr KWControlRow controls[] = {
//           KWRow<CKWStatic>(-1, {30, 65, 100, 93}, shown, L"Extern Disk", {}, {.textColour = 0x1E1E1E}),
//           KWRow<&CFormatDlgEventImp::disk_>(322, {120, 70, 240, 98}, shown, L"", kDiskBox),
//           KWRow<&CFormatDlgEventImp::ok_>(500, {50, 130, 120, 158}, shown, L"OK", kButton),
//       };
//       if (created) CreateKWControls(*this, GetUIWnd(), controls);
//       return 1;
//   }
//
// A row that names a member of the sink's class (a pointer to the front of the kind it makes) sets it, and
// the sink hears of the control if it implements the kind's events. A row that only names the kind makes a
// control without a sink; its command reaches the message map all the same.
//
// A button or box without a text needs a tool tip: a constexpr table without one doesn't compile.

// What is beyond id, place, style, text and skin; kinds ignore what they don't have.
struct KWControlLook {
    const wchar_t* toolTip = nullptr;  // a key, as the row's text
    std::optional<unsigned> textColour{};
    std::optional<unsigned> textAlign{};   // flags of the kind
    std::optional<unsigned> background{};  // colour
    bool bold = false;
    int mode = 0;  // SLIDER_RESPONSE_MODE of a slider; 1 makes a date editor, 0 a time editor
};

// The front, its sink, its factory and what its skin is; text fields and pictures take the name of a picture.
template <class Front>
struct KWKind;
template <class Sink_, class Skin_, auto factory>
struct KWKindOf {
    using Sink = Sink_;
    using Skin = Skin_;
    static constexpr auto create = factory;
};
struct KWNoSkin {};
// clang-format off
template <> struct KWKind<CKWButton> : KWKindOf<IKWButtonEvent, ImageButtonStyle, &CreateKWButton> {};
template <> struct KWKind<CKWCalendarCtrl> : KWKindOf<IKWCalendarCtrlEvent, KWNoSkin, &CreateKWCalendarCtrl> {};
template <> struct KWKind<CKWCheckBox> : KWKindOf<IKWCheckBoxEvent, ImageCheckBox, &CreateKWCheckBox> {};
template <> struct KWKind<CKWComboBox> : KWKindOf<IKWComboBoxEvent, ImageComboBoxStyle, &CreateKWComboBox> {};
template <> struct KWKind<CKWDateTimeCtrl> : KWKindOf<IKWDateTimeCtrlEvent, ImageDateTimeStyle, &CreateKWDateTimeCtrl> {};
template <> struct KWKind<CKWEditCtrl> : KWKindOf<IKWEditCtrlEvent, const wchar_t*, &CreateKWEditCtrl> {};
template <> struct KWKind<CKWGroupBox> : KWKindOf<IKWGroupBoxEvent, KWNoSkin, &CreateKWGroupBox> {};
template <> struct KWKind<CKWImagePanel> : KWKindOf<IKWImagePanelEvent, UIImagePanelStyle, &CreateKWImagePanel> {};
template <> struct KWKind<CKWListBox> : KWKindOf<IKWListBoxEvent, KWNoSkin, &CreateKWListBox> {};
template <> struct KWKind<CKWListCtrl> : KWKindOf<IKWListCtrlEvent, ListCtrlStyle, &CreateKWListCtrl> {};
template <> struct KWKind<CKWNumSpiner> : KWKindOf<IKWNumSpinerEvent, ImageNumSpinerStyle, &CreateKWNumSpiner> {};
template <> struct KWKind<CKWPictureCtrl> : KWKindOf<IKWPictureCtrlEvent, const wchar_t*, &CreateKWPictureCtrl> {};
template <> struct KWKind<CKWProgressCtrl> : KWKindOf<IKWProgressCtrlEvent, ImageProgressCtrlStyle, &CreateKWProgressCtrl> {};
template <> struct KWKind<CKWRadioBox> : KWKindOf<IKWRadioBoxEvent, ImageRadioBox, &CreateKWRadioBox> {};
template <> struct KWKind<CKWScrollArea> : KWKindOf<IKWScrollAreaEvent, tagScrollAreaStyle, &CreateKWScrollArea> {};
template <> struct KWKind<CKWSliderCtrl> : KWKindOf<IKWSliderCtrlEvent, ImageSliderStyle, &CreateKWSliderCtrl> {};
template <> struct KWKind<CKWStatic> : KWKindOf<IKWStaticEvent, KWNoSkin, &CreateKWStatic> {};
template <> struct KWKind<CKWTreeCtrl> : KWKindOf<IKWTreeCtrlEvent, KWNoSkin, &CreateKWTreeCtrl> {};
// clang-format on

struct KWControlRow {
    int id;
    tagRECT rect;
    unsigned long style;
    const wchar_t* text;
    std::variant<std::monostate, KWNoSkin, const wchar_t*, ImageButtonStyle, ImageCheckBox, ImageRadioBox,
                 ImageComboBoxStyle, ImageDateTimeStyle, ImageNumSpinerStyle, ImageProgressCtrlStyle,
                 ImageSliderStyle, ListCtrlStyle, UIImagePanelStyle, tagScrollAreaStyle>
        skin;
    KWControlLook look;
    void (*make)(const KWControlRow& row, CKWEventBase& owner, void* parent);
};

// The owner is a sink of the class whose members the rows name; the parent its GetUIWnd(), or a part of it.
inline void CreateKWControls(CKWEventBase& owner, void* parent, std::span<const KWControlRow> rows) {
    for (const KWControlRow& row : rows) row.make(row, owner, parent);
}

// How a row becomes a control.
template <class Front>
struct KWRowMaker {
    using Kind = KWKind<Front>;

    // The control reports to the owner if that is a sink of its kind.
    template <class Owner>
    static Front* make(const KWControlRow& row, Owner* owner, void* parent) {
        typename Kind::Sink* sink = nullptr;
        if constexpr (std::is_convertible_v<Owner*, typename Kind::Sink*>) sink = owner;
        Front* const control = create(row, sink);
        if (const auto* skin = std::get_if<typename Kind::Skin>(&row.skin)) applySkin(*control, *skin);
        applyLook(*control, row.look);  // first: a text is measured the way it is aligned
        place(*control, row, parent);
        control->ShowWindow((row.style & KW_STYLE_VISIBLE) != 0);  // some kinds don't look at the style
        return control;
    }

private:
    static Front* create(const KWControlRow& row, typename Kind::Sink* sink) {
        if constexpr (std::is_invocable_v<decltype(Kind::create), typename Kind::Sink*, int>)
            return Kind::create(sink, row.look.mode);
        else
            return Kind::create(sink);
    }

    static void applySkin(Front& control, typename Kind::Skin skin) {
        if constexpr (requires { control.SetImage(skin); })
            control.SetImage(skin);
        else if constexpr (requires { control.SetSkin(skin); })
            control.SetSkin(skin);
        else if constexpr (requires { control.SetSkin(&skin); })
            control.SetSkin(&skin);
    }

    static void applyLook(Front& control, const KWControlLook& look) {
        if constexpr (requires { control.SetToolTipText(L""); })
            if (look.toolTip) control.SetToolTipText(KWText(look.toolTip));
        if constexpr (requires { control.SetTextColor(0); })
            if (look.textColour) control.SetTextColor(*look.textColour);
        if constexpr (requires { control.SetTextAlign(0); })
            if (look.textAlign) control.SetTextAlign(*look.textAlign);
        if constexpr (requires { control.SetTextAlignFlag(0); })
            if (look.textAlign) control.SetTextAlignFlag(*look.textAlign);
        if constexpr (requires { control.SetTextBold(1); })
            if (look.bold) control.SetTextBold(1);
        if constexpr (requires { control.SetBgColor(0, 1); })
            if (look.background) control.SetBgColor(*look.background, 1);
        if constexpr (requires { control.SetBkColor(0); })
            if (look.background) control.SetBkColor(*look.background);
    }

    static void place(Front& control, const KWControlRow& row, void* parent) {
        const tagRECT& rect = row.rect;
        const unsigned id = static_cast<unsigned>(row.id);
        const auto width = static_cast<unsigned>(rect.right - rect.left);
        const auto height = static_cast<unsigned>(rect.bottom - rect.top);
        if constexpr (requires { control.Create(L"", row.style, rect, parent, id); })
            control.Create(KWText(row.text), row.style, rect, parent, id);
        else if constexpr (requires { control.Create(L"", rect, parent, id); })
            control.Create(KWText(row.text), rect, parent, id);
        else if constexpr (requires { control.Create(row.style, rect, parent, id, SLIDER_RESPONSE_MODE()); })
            control.Create(row.style, rect, parent, id, static_cast<SLIDER_RESPONSE_MODE>(row.look.mode));
        else if constexpr (requires { control.Create(row.style, rect, width, height, parent, id); })
            control.Create(row.style, rect, width, height, parent, id);
        else if constexpr (requires { control.Create(row.style, rect, parent, id, true); })
            control.Create(row.style, rect, parent, id, true);
        else
            control.Create(row.style, rect, parent, id);
    }
};

template <class Member>
struct KWMemberOf;
template <class Owner_, class Front_>
struct KWMemberOf<Front_ * Owner_::*> {
    using Owner = Owner_;
    using Front = Front_;
};

template <class Front>
constexpr KWControlRow KWRow(int id, tagRECT rect, unsigned long style, const wchar_t* text,
                             std::optional<typename KWKind<Front>::Skin> skin = {}, KWControlLook look = {}) {
    constexpr bool isPressed = std::is_same_v<Front, CKWButton> || std::is_same_v<Front, CKWRadioBox> ||
                               std::is_same_v<Front, CKWCheckBox> || std::is_same_v<Front, CKWSliderCtrl>;
    if (std::is_constant_evaluated() && isPressed && *text == 0 && !look.toolTip)
        throw "nobody could tell what this control is for";
    KWControlRow row{
        id, rect, style, text, {}, look, [](const KWControlRow& row, CKWEventBase&, void* parent) {
            KWRowMaker<Front>::make(row, static_cast<void*>(nullptr), parent);
        }};
    if (skin) row.skin = *skin;
    return row;
}

template <auto member, class Front = typename KWMemberOf<decltype(member)>::Front>
constexpr KWControlRow KWRow(int id, tagRECT rect, unsigned long style, const wchar_t* text,
                             std::optional<typename KWKind<Front>::Skin> skin = {}, KWControlLook look = {}) {
    KWControlRow row = KWRow<Front>(id, rect, style, text, skin, look);
    row.make = [](const KWControlRow& row, CKWEventBase& base, void* parent) {
        auto& owner = static_cast<typename KWMemberOf<decltype(member)>::Owner&>(base);
        owner.*member = KWRowMaker<Front>::make(row, &owner, parent);
    };
    return row;
}
