/*
 * Divides an area into a grid of cells and works out the windows that result when some splitters
 * join their cells. The map of splitters, with one key for each border between two neighbouring
 * cells, is the state that counts; RebuildWindows derives the rectangles of splitters and windows
 * from it and the size. Changes of size, grid or state therefore end with that call, except in
 * ParseLayout, whose caller has to make it. Clicking takes two steps: HoverSplitter collects the
 * splitters that must change together, and ToggleHoveredSplitters applies their new states.
 */
#include "desktop/videowindow/QTVideoWindowLayout.h"

#include <QByteArray>
#include <QList>
#include <algorithm>
#include <array>
#include <numeric>
#include <optional>

namespace {

constexpr int kThickness = 10;  // of a splitter, in pixels

constexpr int horizontal(int row, int column) { return row * 256 + column; }
// A key names the cell above or to the left of the splitter: vertical(2, 3) is 65536 + 512 + 3 =
// 66051, from which rowOf gets 258 % 256 = 2 and columnOf gets 3.
constexpr int vertical(int row, int column) { return CQTVideoWindowLayout::kVertical + row * 256 + column; }
constexpr int rowOf(int key) { return key / 256 % 256; }
constexpr int columnOf(int key) { return key % 256; }
constexpr bool isVertical(int key) { return key >= CQTVideoWindowLayout::kVertical; }

// All splitters of a grid.
template <class Visit>
void forEachKey(int rows, int columns, Visit visit) {
    // A border exists only where both cells do, so whoever has a key from the map may step to the
    // neighbouring cell unchecked. A 2 x 2 grid has the keys 0, 1, 65536 and 65792.
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns; ++column) {
            if (row + 1 < rows) visit(horizontal(row, column));
            if (column + 1 < columns) visit(vertical(row, column));
        }
    }
}

bool isGrid(int rows, int columns) {
    constexpr int most = CQTVideoWindowLayout::kMostCells;
    return rows >= 1 && rows <= most && columns >= 1 && columns <= most;
}

// The numbers of one entry; what is no number counts as 0.
template <std::size_t count>
std::optional<std::array<int, count>> numbers(const QByteArray& entry) {
    const QList<QByteArray> parts = entry.split(':');
    if (parts.size() != static_cast<int>(count)) return std::nullopt;
    std::array<int, count> result;
    std::ranges::transform(parts, result.begin(), [](const QByteArray& part) { return part.toInt(); });
    return result;
}

// A minus would read as the border of two entries; layouts of nearly no size have some.
std::string corners(const QRect& rect, int outside) {
    const auto text = [](int value) { return std::to_string(std::max(value, 0)); };
    return text(rect.left()) + ':' + text(rect.top()) + ':' + text(rect.right() + outside) + ':' +
           text(rect.bottom() + outside);
}

}  // namespace

CQTVideoWindowLayout::CQTVideoWindowLayout(int rows, int columns, int width, int height)
    : rows_(std::clamp(rows, 1, kMostCells)),
      columns_(std::clamp(columns, 1, kMostCells)),
      size_(width, height) {
    forEachKey(rows_, columns_, [this](int key) { splitters_[key]; });
    RebuildWindows();
}

CQTVideoWindowLayout& CQTVideoWindowLayout::operator=(const CQTVideoWindowLayout& other) {
    rows_ = other.rows_;
    columns_ = other.columns_;
    splitters_ = other.splitters_;
    hovered_.clear();
    RebuildWindows();
    return *this;
}

bool CQTVideoWindowLayout::Resize(int width, int height) {
    if (size_ == QSize(width, height)) return false;
    size_ = {width, height};
    RebuildWindows();
    return true;
}

bool CQTVideoWindowLayout::SetRows(int rows) { return rows != rows_ && Reshape(rows, columns_); }
bool CQTVideoWindowLayout::SetColumns(int columns) { return columns != columns_ && Reshape(rows_, columns); }

bool CQTVideoWindowLayout::Reshape(int rows, int columns) {
    if (!isGrid(rows, columns)) return false;
    std::map<int, LayoutSplitter> kept;
    forEachKey(rows, columns, [&](int key) {
        const auto old = splitters_.find(key);
        // Keys don't depend on the size of the grid, so a state carries over by key. A splitter
        // new to the grid separates.
        kept[key].separates = old == splitters_.end() || old->second.separates;
    });
    rows_ = rows;
    columns_ = columns;
    splitters_ = std::move(kept);
    // Old keys may be missing from the new grid, and ToggleHoveredSplitters would throw on them in
    // at().
    hovered_.clear();
    RebuildWindows();
    return true;
}

bool CQTVideoWindowLayout::ParseLayout(std::string_view text) {
    const QList<QByteArray> fields = QByteArray(text.data(), static_cast<int>(text.size())).split('/');
    if (fields.size() != 6) return false;
    const int rows = fields[0].toInt();
    const int columns = fields[1].toInt();
    // toInt gives 0 for what is no number, which fails here too. Nothing has been changed up to
    // this point.
    if (!isGrid(rows, columns)) return false;
    const auto size = numbers<2>(fields[3]).value_or(std::array{0, 0});

    rows_ = rows;
    columns_ = columns;
    size_ = {size[0], size[1]};
    splitters_.clear();
    // One that the text doesn't name joins its cells.
    forEachKey(rows, columns, [this](int key) { splitters_[key].separates = false; });
    // Only the key and the state of an entry count. An entry of another length or with an unknown
    // key is skipped, so the empty field of a 1 x 1 grid passes as well. Of two entries for one
    // key the later wins.
    for (const QByteArray& entry : fields[4].split('-')) {
        const auto values = numbers<6>(entry);
        if (!values) continue;
        const auto splitter = splitters_.find((*values)[0]);
        if (splitter != splitters_.end()) splitter->second.separates = (*values)[1] != 0;
    }
    return true;
}

// The windows are those of the last rebuild. QRect's right and bottom are the last pixels inside,
// so an outside of 1 turns 0:0:199:299 into 0:0:200:300.
std::string CQTVideoWindowLayout::Format(QSize reference, int outside) const {
    std::string text = std::to_string(rows_) + '/' + std::to_string(columns_) + '/' +
                       std::to_string(windows_.size()) + '/' +
                       std::to_string(std::max(reference.width(), 0)) + ':' +
                       std::to_string(std::max(reference.height(), 0)) + '/';
    const char* between = "";
    for (const auto& [key, splitter] : splitters_) {
        text += between + std::to_string(key) + (splitter.separates ? ":1:" : ":0:") +
                corners(splitter.rect, outside);
        between = "-";
    }
    between = "/";
    for (const QRect& window : windows_) {
        text += between + corners(window, outside);
        between = "-";
    }
    return text;
}

// The last row and the last column take what the division leaves over.
QRect CQTVideoWindowLayout::PixelsOf(const QRect& cells) const {
    const auto edge = [](int cell, int count, int length) {
        // 100 pixels for 3 columns give edges at 0, 33, 66 and 100.
        return cell == count ? length : cell * (length / count);
    };
    const int left = edge(cells.left(), columns_, size_.width());
    const int top = edge(cells.top(), rows_, size_.height());
    return {left, top, edge(cells.right() + 1, columns_, size_.width()) - left,
            edge(cells.bottom() + 1, rows_, size_.height()) - top};
}

QRect CQTVideoWindowLayout::PlaceOf(int key) const {
    const QRect cell = PixelsOf({columnOf(key), rowOf(key), 1, 1});
    // Centred on the border: a cell from 0 to 199 gives a splitter from 195 to 204.
    if (isVertical(key)) return {cell.right() + 1 - kThickness / 2, cell.top(), kThickness, cell.height()};
    return {cell.left(), cell.bottom() + 1 - kThickness / 2, cell.width(), kThickness};
}

void CQTVideoWindowLayout::RebuildWindows() {
    // Each cell points at an earlier one of its window, the first one at itself.
    std::vector<int> first(static_cast<std::size_t>(rows_ * columns_));
    std::iota(first.begin(), first.end(), 0);
    // Follows the chain to its start and shortens it on the way, so that later searches take fewer
    // steps.
    const auto firstOf = [&first](int cell) {
        auto& at = first;
        while (at[static_cast<std::size_t>(cell)] != cell) {
            auto& next = at[static_cast<std::size_t>(cell)];
            cell = next = at[static_cast<std::size_t>(next)];
        }
        return cell;
    };
    for (auto& [key, splitter] : splitters_) {
        // Joined splitters get a place too, since HoverSplitter must find them to separate their
        // cells again.
        splitter.rect = PlaceOf(key);
        if (splitter.separates) continue;
        const int cell = rowOf(key) * columns_ + columnOf(key);
        const auto [early, late] =
            std::minmax({firstOf(cell), firstOf(isVertical(key) ? cell + 1 : cell + columns_)});
        // The earlier start wins, so a window's start is its first cell in row order. The loop
        // below relies on this: it meets the start before the window's other cells and takes its
        // number from there.
        first[static_cast<std::size_t>(late)] = early;
    }

    std::vector<QRect> blocks;
    std::vector<std::size_t> numberOf(first.size());
    for (int cell = 0; cell < rows_ * columns_; ++cell) {
        const QRect place(cell % columns_, cell / columns_, 1, 1);
        const int start = firstOf(cell);
        if (start == cell) {
            numberOf[static_cast<std::size_t>(cell)] = blocks.size();
            blocks.push_back(place);
        } else {
            blocks[numberOf[static_cast<std::size_t>(start)]] |= place;
        }
    }
    windows_.clear();
    for (const QRect& block : blocks) windows_.push_back(PixelsOf(block));
}

void CQTVideoWindowLayout::Join(const QRect& cells) {
    for (auto& [key, splitter] : splitters_) {
        const QPoint cell(columnOf(key), rowOf(key));
        const QPoint next = cell + (isVertical(key) ? QPoint(1, 0) : QPoint(0, 1));
        // Both cells must lie in the block, so the splitters on its outer border keep their state.
        if (cells.contains(cell) && cells.contains(next)) splitter.separates = false;
    }
    RebuildWindows();
}

// Where a splitter meets others: two cross it, one on each side, and one continues it.
struct CQTVideoWindowLayout::End {
    int crossing[2];
    int continuation;
};

// An end at the edge of the grid is left out, as nothing meets it there. The first crossing
// splitter is the one to the left or above.
std::vector<CQTVideoWindowLayout::End> CQTVideoWindowLayout::EndsOf(int key) const {
    const int row = rowOf(key);
    const int column = columnOf(key);
    std::vector<End> ends;
    if (isVertical(key)) {
        if (row > 0)
            ends.push_back(
                {{horizontal(row - 1, column), horizontal(row - 1, column + 1)}, vertical(row - 1, column)});
        if (row + 1 < rows_)
            ends.push_back(
                {{horizontal(row, column), horizontal(row, column + 1)}, vertical(row + 1, column)});
    } else {
        if (column > 0)
            ends.push_back(
                {{vertical(row, column - 1), vertical(row + 1, column - 1)}, horizontal(row, column - 1)});
        if (column + 1 < columns_)
            ends.push_back({{vertical(row, column), vertical(row + 1, column)}, horizontal(row, column + 1)});
    }
    return ends;
}

// A splitter that changes takes those along without which a window would get a corner too many.
bool CQTVideoWindowLayout::HoverSplitter(const QPoint& at) {
    hovered_.clear();
    // Places overlap at crossings. The map is in order of keys, so a horizontal splitter is found
    // before a vertical one.
    const auto start =
        std::ranges::find_if(splitters_, [&at](const auto& each) { return each.second.rect.contains(at); });
    if (start == splitters_.end()) return false;

    const bool joining = start->second.separates;
    std::vector<int> open;
    const auto add = [&](int key) {
        if (hovered_.emplace(key, !joining).second) open.push_back(key);
    };
    // While joining, the splitters already collected count as gone.
    const auto separates = [this](int key) { return Separates(key) && !IsHovered(key); };
    add(start->first);
    while (!open.empty()) {
        const int key = open.back();
        open.pop_back();
        for (const auto& [crossing, continuation] : EndsOf(key)) {
            const bool first = separates(crossing[0]);
            const bool second = separates(crossing[1]);
            if (joining) {
                // The two crossing ones form a straight line without this one, so nothing else has
                // to change here.
                if (first && second) continue;
                // A single crossing one would form a corner with the continuation or end loose, so
                // both go. With the upper cells of a 2 x 2 grid joined, hovering key 0 takes 1 and
                // 65792 along, which leaves one window.
                if (first || second) {
                    add(continuation);
                    add(crossing[first ? 0 : 1]);
                } else if (separates(continuation)) {
                    // Left alone, it would end in the middle of a window.
                    add(continuation);
                }
            } else if (!Separates(crossing[0]) && !Separates(crossing[1]) && !Separates(continuation)) {
                // The new line would stop inside a window, so it runs on until it meets another or
                // the edge. In a 2 x 2 grid with one window, key 0 brings 1 along.
                add(continuation);
            }
        }
    }
    return true;
}

bool CQTVideoWindowLayout::ToggleHoveredSplitters() {
    if (hovered_.empty()) return false;
    // The map holds target states, not flips, and stays filled: a second call changes nothing
    // until HoverSplitter runs again.
    for (const auto& [key, separates] : hovered_) splitters_.at(key).separates = separates;
    RebuildWindows();
    return true;
}
