#include "desktop/uiframework/qt/KWQTListCtrl.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QIcon>
#include <QKeyEvent>
#include <QScrollBar>
#include <utility>

#include "desktop/uiframework/KWButton.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"

namespace {

constexpr int kHeight = 27;  // of rows and header, until the skin tells another
const QColor kRowColour(255, 255, 255);
const QColor kHighlight(113, 170, 227);
const QColor kCurrentWindow(72, 145, 255);

}  // namespace

// The two buttons of a recorder in the list: its settings and its web page.
class CKWQTListCtrl::ButtonCell : public QWidget, private IKWButtonEvent {
public:
    ButtonCell(CKWQTListCtrl& list, const QModelIndex& at, int height) : list_(list), at_(at) {
        constexpr int kSize = 16;
        struct {
            unsigned id;
            const wchar_t* picture;
            const wchar_t* toolTip;
            int x;
        } constexpr buttons[] = {{2134, L"icon_set.png", L"config", 0},
                                 {2135, L"icon_weblogin.png", L"login", 18}};
        for (const auto& [id, picture, toolTip, x] : buttons) {
            CKWButton* const button = CreateKWButton(this);
            button->Create(L"", KW_STYLE_VISIBLE, {0, 0, kSize, kSize}, static_cast<QWidget*>(this), id);
            ImageButtonStyle look{picture, picture, picture, picture};
            button->SetSkin(&look);
            button->SetToolTipText(KWText(toolTip));
            button->MoveWindow(x, (height - kSize) / 2, kSize, kSize);
        }
    }

private:
    void BTN_OnClicked(int id) override { list_.buttonClicked(at_.row(), id); }

    CKWQTListCtrl& list_;
    const QPersistentModelIndex at_;
};

CKWListCtrl* CreateKWListCtrl(IKWListCtrlEvent* sink) { return new CKWQTListCtrl(sink); }
void DestroyKWListCtrl(CKWListCtrl*) {}

CKWQTListCtrl::CKWQTListCtrl(IKWListCtrlEvent* sink) : KWQTControl(sink) {
    setModel(model_);
    setSelectionBehavior(SelectRows);
    setSelectionMode(NoSelection);
    setEditTriggers(NoEditTriggers);
    setFocusPolicy(Qt::TabFocus);
    setTabKeyNavigation(false);
    setWordWrap(false);  // rows have room for one line, and paths are broken at each '/'
    verticalHeader()->setVisible(false);
    verticalHeader()->setMinimumSectionSize(1);
    verticalHeader()->setDefaultSectionSize(kHeight);
    horizontalHeader()->setFixedHeight(kHeight);
    horizontalHeader()->setMinimumSectionSize(1);
    QFont narrow = font();  // a date and its time fit into the columns of the record browser
    narrow.setLetterSpacing(QFont::PercentageSpacing, 98);
    setFont(narrow);
    verticalScrollBar()->setStyleSheet("QScrollBar:vertical {min-height: 8px;}");
    connect(this, &QTableView::clicked, this,
            [this](const QModelIndex& cell) { cellClicked(cell.row(), cell.column()); });
    connect(this, &QTableView::doubleClicked, this,
            [this](const QModelIndex& cell) { cellDoubleClicked(cell.row(), cell.column()); });
}

int CKWQTListCtrl::SetSkin(ListCtrlStyle* style) {
    if (!style) return 0;
    horizontalHeader()->setFixedHeight(style->headerHeight);
    verticalHeader()->setDefaultSectionSize(style->rowHeight);
    return 1;
}

// Columns.

int CKWQTListCtrl::InsertColumn(int column, const wchar_t* text, int, int, int) {
    if (column < 0 || column > model_->columnCount()) return -1;
    model_->insertTitle(column, WTextToQString(text));
    const int columns = model_->columnCount();
    for (int i = 0; i < columns; ++i) setColumnWidth(i, width() / columns);
    return column;
}

int CKWQTListCtrl::InsertColumnCheck(int column, ImageRadioBox&) {
    const int inserted = InsertColumn(column, L"", 0, 0, 0);
    if (inserted != 0 || headerBox_) return inserted;
    headerBox_ = new QCheckBox(horizontalHeader());
    headerBox_->setGeometry(3, (horizontalHeader()->height() - 20) / 2, 15, 20);
    headerBox_->setFocusPolicy(Qt::TabFocus);
    headerBox_->setToolTip(WTextToQString(KWText(L"Tick all of this page")));
    headerBox_->show();
    connect(headerBox_, &QCheckBox::clicked, this, [this](bool checked) { headerClicked(checked); });
    connect(horizontalScrollBar(), &QScrollBar::valueChanged, headerBox_,
            [this](int position) { headerBox_->setVisible(position == 0); });
    return inserted;
}

int CKWQTListCtrl::SetColumnWidth(int column, int width) {
    setColumnWidth(column, width);
    return 1;
}

void CKWQTListCtrl::SetColumnHeaderText(int column, const wchar_t* text) {
    if (column >= 0 && column < model_->columnCount()) model_->setTitle(column, WTextToQString(text));
}

void CKWQTListCtrl::SetHorizontalHeaderVisible(int show) { horizontalHeader()->setVisible(show != 0); }

void CKWQTListCtrl::SetObjectName(const wchar_t* name) {
    setObjectName(WTextToQString(name));
    horizontalHeader()->setObjectName(objectName());
}

void CKWQTListCtrl::SortColumn(int column, int ascending) {
    // The times that column 1 shows are repeated in column 7 in a form that sorts.
    constexpr int kShown = 1;
    constexpr int kSortable = 7;
    const Qt::SortOrder order = ascending ? Qt::AscendingOrder : Qt::DescendingOrder;
    scrollToTop();
    model_->sort(column == kShown && model_->columnCount() > kSortable ? kSortable : column, order);
    horizontalHeader()->setSortIndicator(column, order);
    horizontalHeader()->setSortIndicatorShown(true);
}

// Rows.

int CKWQTListCtrl::addRow(int row) {
    const int count = model_->rowCount();
    if (row < 0 || row > count) return -1;
    if (std::exchange(areColoured_, false)) model_->changeRows([](auto& each) { each.colour = QColor(); });
    model_->setRowCount(count + 1);
    return row;
}

int CKWQTListCtrl::InsertItem(int row, const wchar_t* text, int) {
    if (addRow(row) < 0) return -1;
    SetItemText(row, 0, text);
    return row;
}

int CKWQTListCtrl::InsertItem(int row, const wchar_t* text) {
    if (addRow(row) < 0) return -1;
    SetItemCheckBox(row);
    SetItemText(row, 1, text);
    return row;
}

int CKWQTListCtrl::InsertRow(int count) {
    if (count < 0) return -1;
    closeMenu();
    model_->changeRows([](auto& row) { row.box = 0; });
    model_->setRowCount(count);
    return 0;
}

int CKWQTListCtrl::DeleteAllItems() {
    closeMenu();
    model_->setRowCount(0);
    if (headerBox_) headerBox_->setChecked(false);
    return 1;
}

int CKWQTListCtrl::GetItemText(int row, int column, wchar_t* buffer, int size) const {
    if (!model_->holds(row, column)) return -1;
    const auto* const cell = model_->cell(row, column);
    return cell ? CopyCharacters(cell->text, buffer, size) : 0;
}

int CKWQTListCtrl::SetItemText(int row, int column, const wchar_t* text) {
    if (!model_->holds(row, column)) return 0;
    model_->changeCell(row, column, [text](auto& cell) { cell.text = WTextToQString(text); });
    return 1;
}

unsigned long CKWQTListCtrl::GetItemData(int row) const {
    return static_cast<unsigned long>(model_->holds(row) ? model_->row(row).data : -1);
}

int CKWQTListCtrl::SetItemData(int row, unsigned long data) {
    if (!model_->holds(row)) return 0;
    model_->changeRow(row, [data](auto& row) { row.data = static_cast<std::intptr_t>(data); });
    return 1;
}

void CKWQTListCtrl::SetItemIcon(int row, int column, const wchar_t* path) {
    if (model_->cell(row, column))
        model_->changeCell(row, column, [path](auto& cell) { cell.icon = QIcon(WTextToQString(path)); });
}

void CKWQTListCtrl::SetToolTipText(int row, int column, const wchar_t* text) {
    if (model_->cell(row, column))
        model_->changeCell(row, column, [text](auto& cell) { cell.toolTip = WTextToQString(text); });
}

void CKWQTListCtrl::SetItemWidget(int row, int column, void*) {
    if (!model_->holds(row, column)) return;
    const QModelIndex at = model_->index(row, column);
    setIndexWidget(at, new ButtonCell(*this, at, rowHeight(row)));
}

void CKWQTListCtrl::buttonClicked(int row, int buttonId) {
    if (!model_->cell(row, 0)) return;
    const QPointer<CKWQTListCtrl> guard(this);
    notify(KW_LIST_BUTTON, row, 0, model_->row(row).data);
    if (guard) tellParent(KW_MSG_COMMAND, 0, nullptr, buttonId);
}

void CKWQTListCtrl::notify(KWListNotification code, int item, int subItem, std::intptr_t data) {
    KWListNotice notice{{}, item, subItem, data};
    tellParent(KW_MSG_NOTIFY, code, &notice, id_);
}

// Colours. Rows have the colour of the table until they are given one, and lose it when a row is added.

void CKWQTListCtrl::paintRow(int row, const QColor& colour) {
    if (!model_->holds(row)) return;
    model_->changeRow(row, [&colour](auto& row) { row.colour = colour; });
    areColoured_ = true;
}

void CKWQTListCtrl::SetHighlight(int on, int row) { paintRow(row, on ? kHighlight : kRowColour); }

void CKWQTListCtrl::SetCurWinlight(int on, int box) {
    paintRow(GetSelRow(box), on ? kCurrentWindow : kRowColour);
}

// Check boxes.

int CKWQTListCtrl::SetItemCheckBox(int row) {
    if (!model_->holds(row)) return 0;
    model_->changeRow(row, [this](auto& row) {
        row.box = ++lastBox_;
        row.isTicked = false;
    });
    return 0;
}

int CKWQTListCtrl::GetCheck(int row) const { return hasCheckBox(row) && model_->row(row).isTicked; }

int CKWQTListCtrl::SetCheck(int row, int check) {
    if (!model_->holds(row)) return 0;
    if (hasCheckBox(row)) model_->changeRow(row, [check](auto& row) { row.isTicked = check != 0; });
    return 1;
}

bool CKWQTListCtrl::allChecked() const {
    const int rows = model_->rowCount();
    for (int row = 0; row < rows; ++row)
        if (!GetCheck(row)) return false;
    return rows > 0;
}

int CKWQTListCtrl::SetAllCheck() {
    if (headerBox_) headerBox_->setChecked(allChecked());
    return 1;
}

void CKWQTListCtrl::headerClicked(bool checked) {
    model_->changeRows([checked](auto& row) { row.isTicked = checked; });
    notify(KW_LIST_CHECK_ALL, checked, 0);
}

void CKWQTListCtrl::cellClicked(int row, int column) {
    if (column != 0 || !hasCheckBox(row)) return;
    const int checked = !GetCheck(row);
    SetCheck(row, checked);
    SetAllCheck();
    notify(KW_LIST_CHECK, checked, row);
}

void CKWQTListCtrl::cellDoubleClicked(int row, int column) {
    if (column == 0 && hasCheckBox(row))
        cellClicked(row, column);  // two quick clicks on a check box are two clicks
    else
        notify(KW_LIST_DOUBLE_CLICK, row, GetCurCheckBox(row), model_->row(row).data);
}

void CKWQTListCtrl::keyPressEvent(QKeyEvent* event) {
    const int row = currentIndex().row();
    if (event->key() == Qt::Key_Space)
        cellClicked(row, 0);
    else if (event->key() == Qt::Key_Return && row >= 0)
        cellDoubleClicked(row, 1);
    else
        QTableView::keyPressEvent(event);
}

// Asked for so rarely that the rows need no order by box.
int CKWQTListCtrl::GetSelRow(int box) {
    for (int row = 0; row < model_->rowCount(); ++row)
        if (hasCheckBox(row) && model_->row(row).box == box) return row;
    return -1;
}

int CKWQTListCtrl::GetCurCheckBox(int row) { return model_->holds(row) ? model_->row(row).box : 0; }

int CKWQTListCtrl::neighbour(int box, int step) {
    constexpr int kUnknown = -1;
    constexpr int kEnd = -2;
    const int row = GetSelRow(box);
    if (row < 0) return kUnknown;
    return model_->holds(row + step) ? GetCurCheckBox(row + step) : kEnd;
}

// The menu of a row.

void CKWQTListCtrl::AddMenuAction(const wchar_t* text, int id) {
    if (menu_) {
        menu_->AddSeparator();
    } else {
        menu_ = CreateKWMenu(this);
        menu_->Create(0, {}, static_cast<QWidget*>(this), 0);
    }
    menu_->AddAction(text, id);
}

void CKWQTListCtrl::contextMenuEvent(QContextMenuEvent* event) {
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    menuRow_ = model_->index(byMouse ? rowAt(event->y()) : currentIndex().row(), 0);
    if (!menu_ || !menuRow_.isValid()) return;
    const QPoint at =
        byMouse ? event->globalPos()
                : viewport()->mapToGlobal(visualRect(menuRow_.sibling(menuRow_.row(), 1)).bottomLeft());
    menu_->Popup(at.x(), at.y());
}

// Whoever points at a row means what it shows.
void CKWQTListCtrl::closeMenu() {
    menuRow_ = QPersistentModelIndex();
    if (menu_) menu_->Close();
}

void CKWQTListCtrl::Menu_OnAction(int id) {
    if (sink && menuRow_.isValid()) sink->ListMenu_OnAction(id, menuRow_.row());
}
