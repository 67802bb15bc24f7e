/*
 * Times how long a list of 10,000 rows and 7 columns takes to be filled and shown, in the
 * program's own list control and in a QTableWidget. Each run gets a new window, one fill function
 * puts its list there, and the pending events are handled before the window goes.
 */
#include <QApplication>
#include <QTableWidget>

#include "benchmarks/Bench.h"
#include "desktop/uiframework/KWControls.h"

namespace {

constexpr int kRows = 10'000;
constexpr int kColumns = 7;

// Gives each cell a text of its own: row 2, column 3 is 2 * 7 + 3 = 17.
std::wstring textOf(int row, int column) { return std::to_wstring(row * kColumns + column); }

// A list of records on a window, filled row by row as the program does it.
void fillOurs(QWidget& window) {
    CKWListCtrl* const list = CreateKWListCtrl(nullptr);
    list->Create(KW_STYLE_VISIBLE, {0, 0, 800, 600}, &window, 303, true);
    list->ShowWindow(1);
    for (int column = 0; column < kColumns; ++column) list->InsertColumn(column, L"", 0, -1, -1);
    for (int row = 0; row < kRows; ++row) {
        list->InsertItem(row, L"");
        for (int column = 1; column < kColumns; ++column)
            list->SetItemText(row, column, textOf(row, column).c_str());
    }
}

void fillTable(QWidget& window) {
    auto* const table = new QTableWidget(kRows, kColumns, &window);
    table->resize(800, 600);
    table->show();
    for (int row = 0; row < kRows; ++row) {
        // Qt draws a check box only for an item that has a check state. The table owns the items.
        auto* const box = new QTableWidgetItem;
        box->setCheckState(Qt::Unchecked);
        table->setItem(row, 0, box);
        for (int column = 1; column < kColumns; ++column)
            table->setItem(row, column, new QTableWidgetItem(QString::fromStdWString(textOf(row, column))));
    }
}

template <class Fill>
void show(Fill fill) {
    QWidget window;
    window.resize(800, 600);
    window.show();
    fill(window);
    QApplication::processEvents();
}

}  // namespace

int main(int argc, char** argv) {
    // Qt picks its platform when the application object is made, so this must come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    bench::compare(
        "list of 10,000 rows with check boxes", [] { show(fillOurs); }, "QTableWidget",
        [] { show(fillTable); });
}
