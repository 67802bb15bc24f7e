#pragma once

#include <QAbstractTableModel>
#include <QColor>
#include <QHash>
#include <QIcon>
#include <cstdint>
#include <optional>
#include <vector>

// What the rows of a list hold. The cells of a row lie side by side, and a sort moves the row as a whole: a
// list of 10,000 rows is there at once. (QTableWidget makes an object of each cell, with a list of what it
// has.)
//
// Whoever changes a row, a cell or a column has to know that it is there: holds() tells.
class CKWListModel final : public QAbstractTableModel {
public:
    struct Cell {
        QString text, toolTip;
        QIcon icon;
    };
    struct Row {
        explicit Row(std::size_t columns) : cells(columns) {}

        std::vector<std::optional<Cell>> cells;  // of the columns; none where nothing was ever put
        int box = 0;                             // the number of its check box, 0 without one
        bool isTicked = false;
        std::intptr_t data = 0;  // the application's own
        QColor colour;           // the table's when not valid
    };

    using QAbstractTableModel::QAbstractTableModel;

    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : static_cast<int>(rows_.size());
    }
    int columnCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : static_cast<int>(titles_.size());
    }
    bool holds(int row, int column = 0) const {
        return row >= 0 && row < rowCount() && column >= 0 && column < columnCount();
    }
    const Row& row(int row) const { return rows_[static_cast<std::size_t>(row)]; }
    // Null where nothing was ever put.
    const Cell* cell(int row, int column) const {
        if (!holds(row, column)) return nullptr;
        const std::optional<Cell>& cell = this->row(row).cells[static_cast<std::size_t>(column)];
        return cell ? &*cell : nullptr;
    }

    // These have the view draw what they change.
    template <class Change>
    void changeCell(int row, int column, Change change) {
        auto& cell = rows_[static_cast<std::size_t>(row)].cells[static_cast<std::size_t>(column)];
        change(cell ? *cell : cell.emplace());
        emit dataChanged(index(row, column), index(row, column));
    }
    template <class Change>
    void changeRow(int row, Change change) {
        Row& changed = rows_[static_cast<std::size_t>(row)];
        if (!changed.cells[0]) changed.cells[0].emplace();  // where the row's own things show
        change(changed);
        emit dataChanged(index(row, 0), index(row, columnCount() - 1));
    }
    template <class Change>
    void changeRows(Change change) {
        for (Row& row : rows_) change(row);
        if (!holds(0)) return;
        emit dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1));
    }

    // Rows come and go at the end.
    void setRowCount(int count);
    void insertTitle(int column, const QString& title);
    void setTitle(int column, const QString& title);
    void setAlignment(int column, int alignment) { alignments_[column] = alignment; }

    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    // By the texts. Rows where nothing was put come last, in either order.
    void sort(int column, Qt::SortOrder order) override;

private:
    std::vector<Row> rows_;
    std::vector<QString> titles_;  // of the columns
    QHash<int, int> alignments_;   // of the columns that have one
};
