/*
 * Keeps the rows and titles behind a list and answers the view's questions about them. Each row
 * has one slot per title, so new rows are made as wide as the titles are many, and a new title
 * opens a slot in each row. Changes of shape are announced before and after they happen. A sort
 * moves whole rows and then tells the view where the old ones went.
 */
#include "desktop/uiframework/qt/KWListModel.h"

#include <algorithm>
#include <numeric>
#include <utility>

void CKWListModel::setRowCount(int count) {
    const int before = rowCount();
    if (count > before) {
        // Qt wants the first and the last row: going from 3 rows to 5 announces 3 and 4.
        beginInsertRows({}, before, count - 1);
        rows_.resize(static_cast<std::size_t>(count), Row(titles_.size()));
        endInsertRows();
    } else if (count < before) {
        beginRemoveRows({}, count, before - 1);
        rows_.erase(rows_.begin() + count, rows_.end());
        endRemoveRows();
    }
}

void CKWListModel::insertTitle(int column, const QString& title) {
    beginInsertColumns({}, column, column);
    titles_.insert(titles_.begin() + column, title);
    // Without a slot here, cell() would reach past the end of the row for the last column.
    for (Row& row : rows_) row.cells.emplace(row.cells.begin() + column);
    endInsertColumns();
}

void CKWListModel::setTitle(int column, const QString& title) {
    titles_[static_cast<std::size_t>(column)] = title;
    emit headerDataChanged(Qt::Horizontal, column, column);
}

QVariant CKWListModel::headerData(int section, Qt::Orientation orientation, int role) const {
    const bool isTitle = orientation == Qt::Horizontal && role == Qt::DisplayRole;
    if (!isTitle || section < 0 || section >= columnCount()) return {};
    return titles_[static_cast<std::size_t>(section)];
}

QVariant CKWListModel::data(const QModelIndex& index, int role) const {
    // An invalid index has row and column -1 and ends here, before row() reads without a check.
    if (!holds(index.row(), index.column())) return {};
    const Row& row = this->row(index.row());
    const Cell* const cell = this->cell(index.row(), index.column());
    switch (role) {
        case Qt::DisplayRole:
            return cell ? cell->text : QVariant();
        case Qt::ToolTipRole:
            return cell ? cell->toolTip : QVariant();
        case Qt::DecorationRole:
            return cell && !cell->icon.isNull() ? cell->icon : QVariant();
        case Qt::TextAlignmentRole:
            return alignments_.contains(index.column()) ? alignments_[index.column()] : QVariant();
        case Qt::BackgroundRole:
            return row.colour.isValid() ? row.colour : QVariant();
        case Qt::CheckStateRole:
            // The tick belongs to the row but shows in its first column only. An empty answer
            // means that no box is drawn.
            if (index.column() != 0 || row.box == 0) return {};
            return row.isTicked ? Qt::Checked : Qt::Unchecked;
        default:
            return {};
    }
}

void CKWListModel::sort(int column, Qt::SortOrder order) {
    // The rows from which those of the sorted list come.
    std::vector<int> from(rows_.size());
    std::iota(from.begin(), from.end(), 0);
    std::stable_sort(from.begin(), from.end(), [&](int one, int other) {
        const Cell* const left = cell(one, column);
        const Cell* const right = cell(other, column);
        // Two missing cells count as equal, as the sort needs a strict order.
        if (!left || !right) return left && !right;
        // Descending swaps the sides instead of negating the result, so equal texts keep their
        // order either way.
        return order == Qt::AscendingOrder ? left->text < right->text : right->text < left->text;
    });

    emit layoutAboutToBeChanged({}, VerticalSortHint);
    std::vector<Row> sorted;
    std::vector<int> to(rows_.size());
    sorted.reserve(rows_.size());
    for (const int row : from) {
        // The inverse of from: when that is {2, 0, 1}, this becomes {1, 2, 0}, and old row 0 is
        // found at 1.
        to[static_cast<std::size_t>(row)] = static_cast<int>(sorted.size());
        sorted.push_back(std::move(rows_[static_cast<std::size_t>(row)]));
    }
    rows_ = std::move(sorted);
    // These still carry the old row numbers. Unless they are moved along, the selection would stay
    // at the place and not with its row.
    const QModelIndexList known = persistentIndexList();
    QModelIndexList moved;
    for (const QModelIndex& each : known)
        moved.append(index(to[static_cast<std::size_t>(each.row())], each.column()));
    changePersistentIndexList(known, moved);
    emit layoutChanged({}, VerticalSortHint);
}
