#pragma once

#include <QRect>
#include <QSize>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Where the windows of a video window lie: a grid of cells with splitters between them. A splitter either
// separates its two cells or joins them, so that a window can cover a block of cells. Windows are numbered
// from 0 by their first cell, row by row.
//
// Layouts travel as texts of six fields:
//
//   rows/columns/windows/width:height/splitters/windows
//   1/2/2/400:300/65536:1:195:0:204:299/0:0:199:299-200:0:399:299
//
// with key:separates:left:top:right:bottom for each splitter and left:top:right:bottom for each window. Only
// rows, columns and the state of the splitters decide what a text means.
class CQTVideoWindowLayout {
public:
    struct LayoutSplitter {
        bool separates = true;
        QRect rect;  // where it is painted and clicked
    };
    static constexpr int kVertical = 65536;  // in keys of splitters; row and column have 8 bits each
    static constexpr int kMostCells = 256;   // in a row or a column

    // Every splitter separates.
    CQTVideoWindowLayout(int rows, int columns, int width, int height);
    CQTVideoWindowLayout(const CQTVideoWindowLayout&) = default;
    // Takes over another layout, but keeps its own size.
    CQTVideoWindowLayout& operator=(const CQTVideoWindowLayout& other);

    int GetRows() const { return rows_; }
    int GetColumns() const { return columns_; }
    QSize GetSize() const { return size_; }
    const std::vector<QRect>& GetWindows() const { return windows_; }
    int GetWindowCount() const { return static_cast<int>(windows_.size()); }
    const std::map<int, LayoutSplitter>& GetSplitters() const { return splitters_; }

    // False when nothing changed. A size without any area is one, too: windows get narrow.
    bool Resize(int width, int height);
    // Blocks stay joined as far as their cells remain.
    bool SetRows(int rows);
    bool SetColumns(int columns);

    // False, and no change, for what is no layout. The windows stay those of before until RebuildWindows.
    bool ParseLayout(std::string_view text);
    std::string FormatLayout() const { return Format(size_, 0); }
    void RebuildWindows();

    // Joins this block of cells.
    void Join(const QRect& cells);
    // The text as the built-in layouts have it: right and bottom lie outside.
    std::string FormatBuiltIn(QSize reference) const { return Format(reference, 1); }

    // Design by clicks: the splitters that change together with the one at this point, so that every window
    // stays a rectangle. False when there is none.
    bool HoverSplitter(const QPoint& at);
    bool IsHovered(int key) const { return hovered_.contains(key); }
    bool ToggleHoveredSplitters();

private:
    struct End;

    bool Reshape(int rows, int columns);
    QRect PixelsOf(const QRect& cells) const;
    QRect PlaceOf(int key) const;
    bool Separates(int key) const { return splitters_.at(key).separates; }
    std::vector<End> EndsOf(int key) const;
    std::string Format(QSize reference, int outside) const;

    int rows_;
    int columns_;
    QSize size_;
    std::map<int, LayoutSplitter> splitters_;
    std::vector<QRect> windows_;
    std::map<int, bool> hovered_;  // keys, with the state that a click gives them
};
