#pragma once

#include <QString>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWConvert.h"

// The look of a box with buttons for up and down, which Qt calls by the name of its widget.
inline QString SpinSheet(const QString& widget, const ImageNumSpinerStyle& style) {
    const auto button = [&widget](const QString& name, const ImageButtonStyle& pictures) {
        const QString start = widget + "::" + name;
        const QString normal = "border-image: " + SkinUrl(pictures.normal) + ";}";
        return start + " {width: 21px; " + normal + start + ":hover {" + normal + start +
               ":pressed {border-image: " + SkinUrl(pictures.pressed) + ";}" + start +
               ":disabled {border-image: " + SkinUrl(pictures.disabled) + ";}";
    };
    return widget + " { padding: 0 8px; border-image: " + SkinUrl(style.box) + ";}" +
           button("up-button", style.up) + button("down-button", style.down);
}
