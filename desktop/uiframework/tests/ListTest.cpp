/*
 * Checks the record list, a table with a box in each row, and at the end the plain list box. A row
 * is known in two ways: by its place, which changes with sorting, and by the number of its check
 * box, which stays with it. Most tests fill a list through records(), act on the Qt table behind
 * it, and compare what the list answers with the notices in sink.said(), which empties its record
 * whenever it is read.
 */
#include <QAbstractItemModelTester>
#include <QCheckBox>
#include <QHeaderView>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QTableView>
#include <QTreeWidget>

#include "desktop/uiframework/tests/ControlPage.h"

namespace {

struct Lists : Page {
    // The record browser's: a column of check boxes, one of texts, and a few more.
    CKWListCtrl* records(int columns = 3) {
        CKWListCtrl* const list = make<CKWListCtrl>(303, {0, 0, 400, 250});
        ImageRadioBox none;
        EXPECT_EQ(list->InsertColumnCheck(0, none), 0);
        for (int i = 1; i < columns; ++i) EXPECT_EQ(list->InsertColumn(i, L"Column", 0, -1, -1), i);
        return list;
    }
    // Finds the table made last, so a test with a second list would no longer reach the first one
    // through these helpers.
    QTableView* table() { return last<QTableView>(); }
    QModelIndex cell(int row, int column) { return table()->model()->index(row, column); }
    void clickBox(int row) {
        QTest::mouseClick(table()->viewport(), Qt::LeftButton, {},
                          table()->visualRect(cell(row, 0)).center());
    }
    QCheckBox* headerBox() { return table()->horizontalHeader()->findChild<QCheckBox*>(); }
    static std::wstring textOf(CKWListCtrl* list, int row, int column) {
        wchar_t text[20];
        // GetItemText returns -1 for a cell that does not exist; max turns this into an empty
        // text. The count gives the end, since a text that fills the buffer has no terminator.
        return {text, text + std::max(0, list->GetItemText(row, column, text, 20))};
    }
};

TEST_F(Lists, KeepWhatBelongsToARowWhenSorted) {
    constexpr int kRows = 10'000;
    CKWListCtrl* const list = records(8);
    std::vector<int> boxes;
    for (int row = 0; row < kRows; ++row) {
        // 7919 and 10,000 have no common factor, so each number from 0 to 9999 comes up once, in a
        // mixed order: row 0 gets 13, row 1 gets 7932. The product stays below 80 million and fits
        // an int.
        const int number = (row * 7919 + 13) % kRows;
        // Adding 100,000 makes all texts six digits long, so sorting them as texts gives the order
        // of the numbers.
        const std::wstring text = std::to_wstring(100'000 + number);
        ASSERT_EQ(list->InsertItem(row, L""), row);
        list->SetItemText(row, 2, text.c_str());
        list->SetItemText(row, 7, text.c_str());
        list->SetItemData(row, static_cast<unsigned long>(number));
        boxes.push_back(list->GetCurCheckBox(row));
        // One marked row, with buttons in a cell and a tick, shows whether these move along with
        // the row.
        if (number == 4321) {
            list->SetItemWidget(row, 6, nullptr);
            list->SetCheck(row, 1);
        }
    }
    for (const int column : {2, 1}) {  // column 1 sorts by column 7
        for (const int ascending : {1, 0}) {
            list->SortColumn(column, ascending);
            for (int row = 0; row < kRows; row += 617) {
                // The numbers have no gaps, so a sorted row's number is its place, or 9999 minus
                // it when descending. Row 617 then holds 9382.
                const int number = ascending ? row : kRows - 1 - row;
                EXPECT_EQ(list->GetItemData(row), static_cast<unsigned long>(number));
                // The box's number leads back to the row's new place after each sorting.
                EXPECT_EQ(list->GetSelRow(list->GetCurCheckBox(row)), row);
            }
            const int row = ascending ? 4321 : kRows - 1 - 4321;
            EXPECT_EQ(list->IsCheck(row), 1);
            EXPECT_EQ(list->IsCheck(row + 1) + list->IsCheck(row - 1), 0);
            sink.said();
            // The second button of the marked row. Its notice must name the row's present place,
            // not the one it was created in, and still carry 4321.
            QTest::mouseClick(table()->indexWidget(cell(row, 6))->findChildren<QPushButton*>()[1],
                              Qt::LeftButton);
            EXPECT_EQ(sink.said(), QString("list 2 %1 0 4321; command 2135").arg(row).toStdString());
        }
    }
    // -2 means that there is no neighbour on that side, and -1 below that no row has this box.
    EXPECT_EQ(list->GetPreCheckBox(list->GetCurCheckBox(0)), -2);
    EXPECT_EQ(list->GetNextCheckBox(list->GetCurCheckBox(kRows - 1)), -2);
    EXPECT_EQ(list->GetNextCheckBox(list->GetCurCheckBox(5)), list->GetCurCheckBox(6));
    EXPECT_EQ(list->GetNextCheckBox(kRows + 1), -1);
}

TEST_F(Lists, TickRowsOneByOneAndAllAtOnce) {
    CKWListCtrl* const list = records();
    for (int row = 0; row < 3; ++row) {
        list->InsertItem(row, L"", 0);
        list->SetItemCheckBox(row);
        list->SetItemCheckBox(row);  // again
    }
    for (int row = 0; row < 3; ++row) {
        // The box in the header is ticked when the last row is, not before, and a single row
        // losing its tick clears it again.
        EXPECT_FALSE(headerBox()->isChecked());
        clickBox(row);
    }
    EXPECT_TRUE(headerBox()->isChecked());
    table()->setCurrentIndex(cell(0, 0));
    QTest::keyClick(table(), Qt::Key_Down);
    QTest::keyClick(table(), Qt::Key_Space);
    EXPECT_FALSE(headerBox()->isChecked());
    // The numbers after 10 are the new state and the row. The last notice comes from the keyboard:
    // Down goes to row 1, and the space bar clears it.
    EXPECT_EQ(sink.said(), "list 10 1 0 0; list 10 1 1 0; list 10 1 2 0; list 10 0 1 0");
    QTest::mouseClick(headerBox(), Qt::LeftButton, {}, {7, 10});
    // Ticking the header reports once for the whole list, not once for each row.
    EXPECT_EQ(sink.said(), "list 11 1 0 0");
    EXPECT_EQ(list->IsCheck(0) + list->IsCheck(1) + list->IsCheck(2), 3);

    const int old = list->GetCurCheckBox(2);
    EXPECT_EQ(list->DeleteAllItems(), 1);
    EXPECT_FALSE(headerBox()->isChecked());
    // The number of a deleted row's box finds nothing, so a caller that kept it does not hit
    // another row.
    EXPECT_EQ(list->GetSelRow(old), -1);
    EXPECT_EQ(list->GetItemCount(), 0);
    EXPECT_EQ(list->InsertRow(32), 0);
    list->SetItemCheckBox(31);
    // InsertRow sets the number of rows and does not add to it: 2 remain, not 34. The boxes are
    // numbered from 0 again.
    EXPECT_EQ(list->InsertRow(2), 0);
    EXPECT_EQ(list->GetCurCheckBox(0), 0);
    EXPECT_EQ(list->GetItemCount(), 2);
}

TEST_F(Lists, RefuseWhatTheyDoNotHold) {
    CKWListCtrl* const list = records();
    for (int row = 0; row < 3; ++row) list->InsertItem(row, L"", 0);
    EXPECT_EQ(list->InsertItem(5, L""), -1);
    EXPECT_EQ(list->InsertItem(1, L"new"), 1);  // the row is added at the end, and row 1 filled
    EXPECT_EQ(list->GetItemCount(), 4);
    EXPECT_EQ(textOf(list, 1, 1), L"new");
    EXPECT_EQ(textOf(list, 3, 1), L"");
    wchar_t text[] = L"....";
    // Two characters fill the buffer and no terminator follows, so the caller has to go by the
    // count returned.
    EXPECT_EQ(list->GetItemText(1, 1, text, 2), 2);
    EXPECT_STREQ(text, L"ne..");
    EXPECT_EQ(list->GetItemText(4, 0, text, 2), -1);
    EXPECT_EQ(list->GetItemText(0, 3, text, 2), -1);
    EXPECT_EQ(list->SetItemText(-1, 0, L""), 0);
    EXPECT_EQ(list->SetCheck(4, 1), 0);
    EXPECT_EQ(list->IsCheck(4), 0);
    // The answer for a missing row is the largest unsigned long, which a row's own data should
    // therefore not use.
    EXPECT_EQ(list->GetItemData(4), static_cast<unsigned long>(-1));
    EXPECT_EQ(list->InsertRow(-1), -1);
    EXPECT_EQ(list->InsertColumn(4, L"", 0, 0, 0), -1);
}

TEST_F(Lists, ColourRows) {
    CKWListCtrl* const list = records();
    for (int row = 0; row < 3; ++row) list->InsertItem(row, L"");
    // Rows are 27 pixels high; the point lies 3 below the row's upper edge, and far enough right
    // to be in a column of texts.
    const auto shown = [&](int row) { return QColor(pixel(table()->viewport(), {200, row * 27 + 3})); };
    EXPECT_EQ(shown(1), QColor(255, 255, 255));
    list->SetRowColor(1, 240, 255, 251);
    EXPECT_EQ(shown(1), QColor(240, 255, 251));
    list->SetHighlight(1, 1);
    EXPECT_EQ(shown(1), QColor(113, 170, 227));
    // Takes the number of the box, not the row, and its colour differs from that of SetHighlight.
    list->SetCurWinlight(1, list->GetCurCheckBox(2));
    EXPECT_EQ(shown(2), QColor(72, 145, 255));
    list->SetHighlight(0, 1);
    // The highlight moves to row 0, and row 1 becomes white; the colour given by SetRowColor does
    // not return.
    EXPECT_EQ(shown(1), QColor(255, 255, 255));
    list->InsertItem(3, L"");
    EXPECT_EQ(shown(2), QColor(255, 255, 255));
}

TEST_F(Lists, ReportDoubleClicksAndTheRowMenu) {
    CKWListCtrl* const list = records();
    // Attached before the first row, so that it sees every insertion; a broken rule of Qt's models
    // ends the test at once.
    const QAbstractItemModelTester qtRules(table()->model(),
                                           QAbstractItemModelTester::FailureReportingMode::Fatal);
    for (int row = 0; row < 3; ++row) list->InsertItem(row, L"");
    list->SetItemData(1, 77);
    const QPoint second(200, 27 + 13);
    QTest::mouseClick(table()->viewport(), Qt::LeftButton, {}, second);
    QTest::mouseDClick(table()->viewport(), Qt::LeftButton, {}, second);
    const std::string played = QString("list 3 1 %1 77").arg(list->GetCurCheckBox(1)).toStdString();
    // The click before it is silent. The double click gives the box's number and the row's data,
    // and Return on the row below does the same.
    EXPECT_EQ(sink.said(), played);
    QTest::keyClick(table(), Qt::Key_Return);
    EXPECT_EQ(sink.said(), played);

    const auto rightClick = [&](QPoint at) {
        // QTest's mouse clicks do not bring up a context menu, so the event is made here.
        QContextMenuEvent event(QContextMenuEvent::Mouse, at, table()->viewport()->mapToGlobal(at));
        QApplication::sendEvent(table()->viewport(), &event);
    };
    rightClick(second);  // there is no menu yet
    list->AddMenuAction(L"SlicePreview", 331);
    list->AddMenuAction(L"StartPreview", 332);
    auto* const menu = table()->findChild<QMenu*>();
    // Two actions and the line between them, which is why the second action is number 2 below.
    ASSERT_EQ(menu->actions().size(), 3);
    EXPECT_TRUE(menu->actions()[1]->isSeparator());
    rightClick(second);
    EXPECT_TRUE(menu->isVisible());
    QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(menu->actions()[2]).center());
    EXPECT_EQ(sink.said(), "row menu 332 1");
    // Below the three rows, which end at 81. No row is meant there, so the menu stays closed and
    // its actions report nothing.
    rightClick({200, 200});
    EXPECT_FALSE(menu->isVisible());
    menu->actions()[0]->trigger();
    EXPECT_EQ(sink.said(), "");

    rightClick(second);
    // The row still exists after sorting, so the menu stays open. Deleting the rows must close it,
    // and the new rows put in their place must not be taken for the old one.
    list->SortColumn(1, 0);  // "" in all rows
    EXPECT_TRUE(menu->isVisible());
    list->DeleteAllItems();
    list->InsertRow(3);
    EXPECT_FALSE(menu->isVisible());
    menu->actions()[0]->trigger();
    EXPECT_EQ(sink.said(), "");
}

TEST_F(Lists, PlainOnesLeaveTheMouseToTheSink) {
    struct : IKWListBoxEvent {
        void LISTBOX_OnLButtonDown() override { said += "down "; }
        void LISTBOX_OnLButtonUp() override { said += "up "; }
        void LISTBOX_OnMouseMove() override {}
        std::string said;
    } boxSink;
    CKWListBox* const list = CreateKWListBox(&boxSink);
    list->Create(KW_STYLE_VISIBLE, {0, 0, 100, 100}, sink.GetUIWnd(), 1);
    for (const wchar_t* text : {L"a", L"bc", L"d"}) list->AddString(text);
    QTest::mouseClick(last<QListWidget>()->viewport(), Qt::LeftButton, {}, {5, 5});
    EXPECT_EQ(boxSink.said, "down up ");
    // The click reaches the sink but chooses nothing; choosing is left to SetCurSel.
    EXPECT_EQ(list->GetCurSel(), -1);
    EXPECT_EQ(list->SetCurSel(3), -1);
    EXPECT_EQ(list->SetCurSel(1), 1);
    // Nothing is deleted, and the count of 3 comes back, where the combo box answers -1.
    EXPECT_EQ(list->DeleteString(7), 3);
    EXPECT_EQ(list->DeleteString(0), 2);
    // GetText is given no size: two characters and the terminator just fit.
    wchar_t text[3] = {};
    EXPECT_EQ(list->GetText(0, text), 2);
    EXPECT_STREQ(text, L"bc");
}

}  // namespace
