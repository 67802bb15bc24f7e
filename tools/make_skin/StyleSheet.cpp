/*
 * Produces the text of a Qt style sheet whose colours come from the program's theme. The sheet is
 * kept as a template in which words that begin with @ stand for colours, and styleSheet() replaces
 * them one after the other in a fresh copy. The pictures it refers to by path are drawn elsewhere
 * in this tool, and the tests compare the two sets of names.
 */
#include "tools/make_skin/StyleSheet.h"

#include "desktop/uiframework/qt/KWTheme.h"

namespace {

// Every @ word used here needs an entry in styleSheet(), or it stays in the output, where Qt
// cannot read it as a colour. Some numbers depend on each other: a focused text field has 2px
// border and 3px padding, otherwise 1px and 4px, both 5px, so the text does not shift sideways.
// The indicators are 15px like their pictures. Among equally specific rules the later one wins, so
// a disabled menu item stays plain even when selected.
const char* const kSheet = R"(/* Made by make_skin from the program's theme. */

QLineEdit { border: 1px solid @edge; padding: 0 4px; selection-background-color: @deep; }
QLineEdit:hover { border-color: @deep; }
QLineEdit:focus { border: 2px solid @deep; padding: 0 3px; }
QLineEdit:disabled { border-color: @line; background: @groove; color: @faintText; }
QComboBox QLineEdit, QAbstractSpinBox QLineEdit { border: none; }

QScrollBar { background: transparent; border: none; margin: 0; } /* without a margin Qt leaves room for arrows */
QScrollBar:vertical { width: 12px; }
QScrollBar:horizontal { height: 12px; }
QScrollBar::handle { background: @faint; border-radius: 4px; margin: 2px; }
QScrollBar::handle:hover { background: @edge; }
QScrollBar::handle:pressed { background: @deep; }
QScrollBar::handle:vertical { min-height: 28px; }
QScrollBar::handle:horizontal { min-width: 28px; }
QScrollBar#timeline::handle { background: @nightFaint; margin: 5px 2px; }
QScrollBar#timeline::handle:hover, QScrollBar#timeline::handle:pressed { background: @nightInk; }
QScrollBar::add-line, QScrollBar::sub-line { width: 0; height: 0; }
QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }

QAbstractScrollArea::corner { background: transparent; border: none; }

QCalendarWidget QToolButton { background: @deep; color: @paper; }
QCalendarWidget QToolButton:hover { background: @deepHover; }
QCalendarWidget QToolButton::menu-indicator { image: none; }
QToolButton#qt_calendar_prevmonth { qproperty-icon: url(./Skin/BackwardEnable.png); qproperty-iconSize: 12px 24px; }
QToolButton#qt_calendar_nextmonth { qproperty-icon: url(./Skin/ForwardEnable.png); qproperty-iconSize: 12px 24px; }

QHeaderView { background: @groove; border: none; }
QHeaderView::section { background: @groove; color: @text; border: none; border-right: 1px solid @line; padding: 0 2px; }
QHeaderView::section:hover { background: @pale; }
QTableView { border: none; gridline-color: @line; }
QTableView QScrollBar, QTableView::corner { background: @paper; }

QCheckBox::indicator, QTableView::indicator { width: 15px; height: 15px; }
QCheckBox::indicator:unchecked, QTableView::indicator:unchecked { image: url(./Skin/Select_Unable.png); }
QCheckBox::indicator:checked, QTableView::indicator:checked { image: url(./Skin/Select_UnableCheck.png); }
QCheckBox::indicator:unchecked:disabled, QTableView::indicator:unchecked:disabled { image: url(./Skin/Dis_Unable.png); }
QCheckBox::indicator:checked:disabled, QTableView::indicator:checked:disabled { image: url(./Skin/Dis_UnableCheck.png); }

QMenu { background: @paper; border: 1px solid @edge; padding: 4px 0; }
QMenu::item { color: @text; padding: 6px 28px 6px 16px; }
QMenu::item:selected { background: @deep; color: @paper; }
QMenu::item:disabled { background: @paper; color: @faintText; }
QMenu::separator { height: 1px; background: @line; margin: 4px 0; }

QToolTip { background: @night; color: @nightInk; border: 1px solid @nightInk; padding: 3px 5px; }
)";

}  // namespace

QString styleSheet() {
    using namespace theme;
    // Longer names first: one may begin like another.
    const std::pair<const char*, QColor> colours[] = {
        {"@nightFaint", kNightFaint},
        {"@deepHover", kDeepHover},
        {"@faintText", kFaintText},
        {"@nightInk", kNightInk},
        {"@groove", kGroove},
        {"@night", kNight},
        {"@paper", kPaper},
        {"@faint", kFaint},
        {"@deep", kDeep},
        {"@edge", kEdge},
        {"@line", kLine},
        {"@pale", kPale},
        {"@text", kText},
    };
    QString sheet = kSheet;
    // Each pass replaces a word wherever it occurs. Were @night handled before @nightInk, the
    // latter would end up as a colour followed by "Ink". name() gives #rrggbb, so an alpha value
    // in the theme would be lost.
    for (const auto& [name, colour] : colours) sheet.replace(name, colour.name());
    return sheet;
}
