/*
 * Tests the dialog that shows how a download gets on, and what the browser does with ticks,
 * folders and requests around it. Some tests drive CDownloadRecordEventImp directly; the others
 * click "Download" in the browser, whose page shows the dialog through page->exports. Show()
 * doesn't return until the dialog is closed, so checks on the open dialog are handed to
 * WhenAsked() beforehand. A test that sets page->exports clears it at the end, because the dialog
 * is a local variable and the page lives longer.
 */
#include "desktop/browser/DownloadRecordDlg.h"

#include <filesystem>
#include <fstream>

#include "desktop/base/ExportFormats.h"
#include "desktop/browser/tests/BrowserWorld.h"
#include "testkit/Testkit.h"

namespace {

using DownloadDialog = BrowserWorld;

// "a/b.zav Wait|"
std::string rowsOf(const QDialog& dialog) {
    const QAbstractItemModel& list = *dialog.findChild<QTableView*>()->model();
    std::string text;
    for (int row = 0; row < list.rowCount(); ++row)
        text += (list.index(row, 0).data().toString() + " " + list.index(row, 1).data().toString() + "|")
                    .toStdString();
    return text;
}

// All texts but those of the list.
std::string tellingsOf(const QDialog& dialog) {
    std::string text;
    for (const QLabel* const label : dialog.findChildren<QLabel*>())
        if (label->isVisible()) text += label->text().toStdString() + "|";
    return text;
}

TEST_F(DownloadDialog, TellsWhatBecomesOfEachRecord) {
    struct Case {
        const char* name;
        std::vector<std::pair<int, int>> values;
        const char* rows;
        const char* button;
        const char* whole;
    };
    // 0 to 100 is progress. -2 and 102 also fail the rows behind, so c is "Failed" too; -5 and -6
    // concern one row alone, and c still waits. The button changes once the last row has its
    // answer: "Done" if all are whole, else "OK". A last row that was left out (-8) is no such
    // answer: with a at 42 the button is still "Cancel", and it becomes "OK" when a and b are
    // through.
    for (const Case& c :
         {Case{"at the beginning", {}, "a Wait|b Wait|c Wait|", "Cancel", "0 / 3"},
          {"under way", {{0, 100}, {1, 42}}, "a 100%|b 42%|c Wait|", "Cancel", "1 / 3"},
          {"done", {{0, 100}, {1, 100}, {2, 100}}, "a 100%|b 100%|c 100%|", "Done", "3 / 3"},
          {"one lost", {{0, 100}, {1, -3}, {2, 100}}, "a 100%|b Skip|c 100%|", "OK", "2 / 3"},
          {"incomplete at last", {{2, 101}}, "a Wait|b Wait|c Incomplete|", "OK", "0 / 3"},
          {"skipped at last", {{2, -3}}, "a Wait|b Wait|c Skip|", "OK", "0 / 3"},
          {"no target", {{0, 100}, {1, -2}}, "a 100%|b Failed|c Failed|", "OK", "1 / 3"},
          {"a full one", {{0, -5}, {1, -6}}, "a No room|b Unreadable|c Wait|", "Cancel", "0 / 3"},
          {"left out from the beginning on",
           {{1, -7}, {2, -8}, {0, 42}},
           "a 42%|b AVI files can't be cut.|c Not cut out|",
           "Cancel",
           "0 / 3"},
          {"left out, and done",
           {{2, -8}, {0, 100}, {1, 100}},
           "a 100%|b 100%|c Not cut out|",
           "OK",
           "2 / 3"},
          {"no disk any more", {{0, 100}, {1, 102}}, "a 100%|b Incomplete|c Failed|", "OK", "1 / 3"}}) {
        SCOPED_TRACE(c.name);
        CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
        // There are no rows yet, and the number must not be kept for later: the first case expects
        // "a Wait".
        exports.SetDownloadPercent(0, 1);  // too early
        exports.SetFileNames({L"a", L"b", L"c"});
        WhenAsked([&](QDialog& dialog) {
            for (const auto& [row, value] : c.values) {
                // SetDownloadPercent() doesn't return while that notice is open, so the timer that
                // closes it has to be set first.
                if (VEXO_MODULE::IsDiskGone(value))  // a notice comes up
                    QTimer::singleShot(0, qApp, [] { QApplication::activeModalWidget()->close(); });
                exports.SetDownloadPercent(row, value);
            }
            EXPECT_EQ(rowsOf(dialog), c.rows);
            EXPECT_EQ(dialog.findChild<QPushButton*>()->text(), c.button);
            EXPECT_NE(tellingsOf(dialog).find(std::string(c.whole) + "|"), std::string::npos);
        });
        exports.Show(L"Download");
    }
}

TEST_F(DownloadDialog, TellsFilesOfOneFolderApart) {
    CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
    // The two paths differ only near their end, behind more than 100 equal characters. Cut off at
    // the end they would look alike, so the painted cells are compared and not the texts.
    const std::wstring folder = L"/home/somebody/Documents/Case 2024-117/" + std::wstring(100, L'x') + L'/';
    exports.SetFileNames({L"", folder + L"1.zav", folder + L"2.zav"});
    WhenAsked([&](QDialog& dialog) {
        const QAbstractItemView& list = *dialog.findChild<QTableView*>();
        const auto look = [&](int row) {
            return list.viewport()->grab(list.visualRect(list.model()->index(row, 0))).toImage();
        };
        EXPECT_NE(look(1), look(2));
    });
    exports.Show(L"Download");
}

// What the other format would be better for.
TEST_F(DownloadDialog, TellsWhatAFormatLacks) {
    CAppConfig& config = *CAppConfig::GetInstance();
    for (const auto& [format, hint] :
         {std::pair{VEXO_MODULE::EXPORT_ZAV, "Most other programs can't play ZAV files.|"},
          {VEXO_MODULE::EXPORT_AVI, "AVI files can't be checked for changes.|"}}) {
        config.VideoFormat = format;
        CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
        WhenAsked([&](QDialog& dialog) { EXPECT_TRUE(tellingsOf(dialog).ends_with(hint)); });
        exports.Show(L"Download");
    }
    config.VideoFormat = VEXO_MODULE::EXPORT_ZAV;
}

// Whoever saves page by page, or onto one stick after the other, gets each record once. The box above the
// list ticks a page of it: first 32 of 40 records, then the other 8.
TEST_F(DownloadDialog, LeavesTickedWhatIsNoFileYet) {
    const testkit::TempFolder first, second;
    CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
    page->exports = &exports;
    AddRecords(10, 4);
    ChooseDisk(0);
    // Each record's answer. The user stops behind the last one: too late for the next one if `isLate`.
    const auto save = [&](const testkit::TempFolder& folder, const std::vector<int>& answers,
                          bool isLate = false) {
        page->folder = testkit::wide(folder.path()) + L"/";
        std::string tellings;
        WhenAsked([&](QDialog& dialog) {
            // Read before any record is answered, which is why the expected texts begin with 0.
            // The nine characters cut off are as many as "Download|" has; of the rest, the part up
            // to the next '|' is returned.
            tellings = tellingsOf(dialog).substr(9);
            for (int i = 0; i < std::ssize(answers); ++i) {
                Settle();
                logic->Post(&ICommonPlayLogicRet::Task_DownloadPercent_Ret, i,
                            answers[static_cast<std::size_t>(i)]);
            }
            Settle();
        });
        Click("Download");
        // The dialog is closed by now, but the record behind the last answer, row 29 in the first
        // call, still comes out whole.
        if (isLate)
            logic->Post(&ICommonPlayLogicRet::Task_DownloadPercent_Ret, static_cast<int>(answers.size()),
                        int{VEXO_MODULE::DOWNLOAD_DONE});
        Settle();
        return tellings.substr(0, tellings.find('|'));
    };
    const auto tickPage = [this] { QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton); };

    tickPage();
    // Rows 0 to 28 are answered in the dialog, row 29 comes late, and rows 30 and 31 get no
    // answer.
    std::vector<int> answers(29, VEXO_MODULE::DOWNLOAD_DONE);
    answers[3] = VEXO_MODULE::DOWNLOAD_NO_ROOM;
    answers[4] = VEXO_MODULE::DOWNLOAD_INCOMPLETE;
    EXPECT_EQ(save(first, answers, true), "Saved whole: 0 / 32\nNeither ticked nor saved here: 8");
    // Row 3 found no room and stays ticked. Row 4 is incomplete and row 29 was late, yet both lose
    // their tick.
    EXPECT_EQ(page->browser->GetCheckedRows(), (std::vector{3, 30, 31}));
    EXPECT_EQ(Cell(2, 0).data(Qt::CheckStateRole), Qt::Unchecked);
    EXPECT_FALSE(List().findChild<QCheckBox*>()->isChecked());
    Turn(1);
    // Ticks on the first page hold while the second is shown. 40 records less 3 ticked and 29
    // saved in this folder leave 8; the incomplete row 4 is among the 29.
    EXPECT_EQ(save(first, {}), "Saved whole: 0 / 3\nNeither ticked nor saved here: 8");
    // Nothing was saved in this folder, so it is 40 - 3 = 37.
    EXPECT_EQ(save(second, {}), "Saved whole: 0 / 3\nNeither ticked nor saved here: 37");
    tickPage();
    // The 3 old ticks and the 8 of this page make 11. 40 - 11 - 29 = 0, and then the second line
    // is missing.
    EXPECT_EQ(save(first, std::vector<int>(11, VEXO_MODULE::DOWNLOAD_DONE)), "Saved whole: 0 / 11");
    EXPECT_EQ(page->browser->GetCheckedRows(), std::vector<int>());

    ChooseDisk(0);  // it may be another one
    tickPage();
    // The new search has forgotten what was saved: the 8 of the second page count again, although
    // they went into this folder before.
    EXPECT_EQ(save(first, {}), "Saved whole: 0 / 32\nNeither ticked nor saved here: 8");
    page->exports = nullptr;
}

TEST_F(DownloadDialog, ShowsTheFirstThatIsNotWhole) {
    CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
    exports.SetFileNames(std::vector<std::wstring>(500, L"record"));
    WhenAsked([&](QDialog& dialog) {
        // Answers go on down to row 499, and row 400 is incomplete as well; the view must still
        // end up at row 300.
        for (int row = 0; row < 500; ++row)
            exports.SetDownloadPercent(row, row == 300 || row == 400 ? 101 : 100);
        const QAbstractItemView& list = *dialog.findChild<QTableView*>();
        EXPECT_TRUE(list.viewport()->rect().contains(list.visualRect(list.model()->index(300, 1)).center()));
    });
    exports.Show(L"Download");
}

TEST_F(DownloadDialog, StopsTheFilesWhenItIsClosed) {
    // WhenAsked() closes the dialog after the action, so the pass without the button tests closing
    // the window itself. Both ways must lead to a single stop request.
    for (const bool byButton : {false, true}) {
        SCOPED_TRACE(byButton);
        CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
        page->exports = &exports;
        page->folder = testkit::wide(std::filesystem::temp_directory_path() / "");
        AddRecords(1, 2);
        ChooseDisk(0);
        QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton);
        Requests();
        WhenAsked([&](QDialog& dialog) {
            EXPECT_NE(Requests().find("Task_DownloadRecord"), std::string::npos);
            if (byButton) QTest::mouseClick(dialog.findChild<QPushButton*>(), Qt::LeftButton);
        });
        Click("Download");
        EXPECT_EQ(Requests(), "Task_StopDownload|");
        EXPECT_TRUE(controller->IsAtRest());
        page->exports = nullptr;
    }
}

// It may have been written into "config.xml" by hand.
TEST_F(DownloadDialog, SavesIntoTheFolderOfTheSettings) {
    const testkit::TempFolder folder;
    CAppConfig& config = *CAppConfig::GetInstance();
    CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
    page->exports = &exports;
    page->whenAsked = [] { ADD_FAILURE() << "asked"; };
    AddRecords(1, 2);
    ChooseDisk(0);
    QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton);
    config.UseVideoPath = true;
    // With or without a slash at the end, the path must have just one before the file name. No
    // record is answered, so the ticks are still there for the second pass.
    for (const wchar_t* const end : {L"", L"/"}) {
        config.VideoPath = testkit::wide(folder.path()) + end;
        Requests();
        WhenAsked([&](QDialog&) {
            EXPECT_NE(Requests().find(folder.path().string() + "/ExternDisk_ch"), std::string::npos);
        });
        Click("Download");
        Requests();
    }
    config.UseVideoPath = false;
    page->exports = nullptr;
}

TEST_F(DownloadDialog, WantsTickedRecordsOfADisk) {
    AddRecords(1, 2);
    ChooseDisk(0);
    Notices();
    Click("Download");
    EXPECT_EQ(Notices(), "No record selected...|");
    QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton);
    Requests();
    Click("Download");  // and no folder
    EXPECT_EQ(Requests(), "");
}

// Nobody may believe that records are safe which are on the recorder disk alone.
TEST_F(DownloadDialog, SavesRecordsOfADiskThatStayListed) {
    AddRecords(1, 2);
    ChooseDisk(0);
    // Closes that question without a choice: the source changes, but the records of the disk stay
    // in the list.
    WhenAsked([](QDialog&) {});  // which folder it is
    ChooseSource(0);
    ASSERT_EQ(List().model()->rowCount(), 2);
    QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton);
    Notices();
    bool isAsked = false;
    page->whenAsked = [&] { isAsked = true; };
    Click("Download");
    EXPECT_TRUE(isAsked);
    EXPECT_EQ(Notices(), "");

    page->browser->ClearRecordList();  // the disk is gone
    EXPECT_EQ(List().model()->rowCount(), 0);

    const testkit::TempFolder folder;
    std::ofstream(folder / "a.zav") << "a";
    page->browser->OnFileDrop(testkit::wide(folder.path()));
    // Must leave local files alone: the notice below speaks of a local record, so the dropped one
    // is still listed and ticked.
    page->browser->ClearRecordList();
    QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton);
    Click("Download");
    EXPECT_EQ(Notices(), "Local disk record doesn't need to download...|");
}

}  // namespace
