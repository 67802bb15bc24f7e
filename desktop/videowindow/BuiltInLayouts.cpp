#include <array>
#include <string>

#include "desktop/videowindow/KWVideoWindow.h"
#include "desktop/videowindow/QTVideoWindowLayout.h"

namespace {

constexpr QSize kReference(400, 300);

struct BuiltIn {
    int cells;             // rows and columns
    QRect joined[2] = {};  // blocks of cells
};

std::string textOf(const BuiltIn& layout) {
    // Without the pixels that the division leaves over.
    const int width = kReference.width() / layout.cells * layout.cells;
    const int height = kReference.height() / layout.cells * layout.cells;
    CQTVideoWindowLayout grid(layout.cells, layout.cells, width, height);
    for (const QRect& block : layout.joined) grid.Join(block);
    return grid.FormatBuiltIn(kReference);
}

}  // namespace

const char* CKWVideoWindow::GetDefaultLayout(LAYOUT_TYPE type) {
    // In the order of LAYOUT_TYPE.
    static const std::array<std::string, LAYOUT_CUSTOM> texts{
        textOf({1}),
        textOf({2}),
        textOf({3, {{0, 0, 2, 2}}}),
        textOf({4, {{0, 0, 3, 3}}}),
        textOf({3}),
        textOf({4, {{1, 1, 2, 2}}}),
        textOf({4}),
        textOf({6, {{0, 0, 3, 3}, {3, 0, 3, 3}}}),
        textOf({5}),
        textOf({6}),
    };
    return type >= 0 && type < LAYOUT_CUSTOM ? texts[type].c_str() : nullptr;
}
