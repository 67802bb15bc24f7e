/*
 * Drives the record browser through its widgets and compares what the user sees with what the play
 * logic was asked to do. Tests fill a fake disk or a temporary folder with records, choose a
 * source, click, and then look at rows, notices, requests and the windows that play. Answers of
 * the play logic wait until the loops run, so a check before Requests(), Notices() or Settle() may
 * see the state in between, and moving it changes its meaning. Widgets are found by their position
 * among those shown, which shifts with the source.
 */
#include <QCalendarWidget>
#include <QFileDialog>
#include <filesystem>
#include <fstream>

#include "desktop/browser/tests/BrowserWorld.h"
#include "testkit/Testkit.h"

namespace {

using RecordBrowser = BrowserWorld;

TEST_F(RecordBrowser, FindsTheRecordsOfADisk) {
    AddRecords(2, 3);
    // Drops the requests of the setup, so that the comparisons below start with the choice of the
    // source.
    Requests();

    ChooseSource(1);
    EXPECT_FALSE(Button("Search")->isEnabled());
    EXPECT_EQ(Requests(), "Task_GetExternDiskNum 1|");
    QComboBox* const disk = Shown<QComboBox>().at(1);
    EXPECT_EQ(disk->count(), 2);
    disk->setCurrentIndex(1);
    Click("Search");
    // Still disabled, as the answer is outstanding. Requests() lets it in, which is why the same
    // button is enabled two lines further on.
    EXPECT_FALSE(Button("Search")->isEnabled());
    EXPECT_EQ(List().model()->rowCount(), 0);
    EXPECT_EQ(Requests(), "Task_SearchDiskRecord 1|");
    EXPECT_TRUE(Button("Search")->isEnabled());

    std::string line;
    // Column 0 holds the tick box, so the text starts at 1. Row 4 is the second channel of the
    // second ten minutes: with three channels, rows 0 to 2 begin at 12:00 and rows 3 to 5 at
    // 12:10.
    for (int column = 1; column < List().model()->columnCount(); ++column)
        line += Cell(4, column).data().toString().toStdString() + "|";
    EXPECT_EQ(line,
              "2|2024-05-01 12:10:00|2024-05-01 12:19:59|1000|/mnt/PhysicalDrive1/0/2024-05-01/002/"
              "12.10.00-12.19.59/1/1000/4.zav|Alarm|");
    EXPECT_EQ(Notices(), "");
}

// A disk that has gone took the choice with it.
TEST_F(RecordBrowser, LooksForDisksWhenThereIsNoneToChoose) {
    AddRecords(2, 3);
    ChooseDisk(0);
    DoubleClick(0);
    Settle();
    // A double click plays in window 2, so the error names that window and the handle of its
    // player. It empties the list and the choice of disks alike.
    logic->Post(&ICommonPlayLogicRet::OnDeviceError, 2, logic->players.at(2).handle);
    EXPECT_EQ(Notices(), "Failed to connect to the device...|");
    EXPECT_EQ(List().model()->rowCount(), 0);
    EXPECT_EQ(Shown<QComboBox>().at(1)->count(), 0);
    controller->CloseAllChannel();
    Requests();
    Click("Search");
    EXPECT_TRUE(Requests().starts_with("Task_GetExternDiskNum "));
    EXPECT_EQ(Shown<QComboBox>().at(1)->count(), 2);

    // Where there is only one, it is the one to be searched.
    ChooseDisk(0);
    DoubleClick(0);
    Settle();
    logic->Post(&ICommonPlayLogicRet::OnDeviceError, 2, logic->players.at(2).handle);
    controller->CloseAllChannel();
    // With disk 0 alone, one click goes all the way: the disks are counted, and the last request
    // is already the search of disk 0.
    logic->disks.disks.resize(1);
    Requests();
    Click("Search");
    EXPECT_TRUE(Requests().ends_with("Task_SearchDiskRecord 0|"));
    EXPECT_GT(List().model()->rowCount(), 0);
}

// A page holds 32 lines, and a full last page gets no empty one behind it: 64 records make two
// pages of 32, 65 make a third with one line. No records still make one page.
TEST_F(RecordBrowser, TurnsPages) {
    struct Case {
        int records;
        const char* count;
        int lastLines;
    };
    // One element has to name Case, since a list of bare braces has no type to deduce.
    for (const Case& c : {Case{0, "/1", 0}, {32, "/1", 32}, {64, "/2", 32}, {65, "/3", 1}}) {
        SCOPED_TRACE(c.records);
        logic->videos.clear();
        AddRecords(c.records, 1);
        ChooseDisk(0);
        Notices();
        std::vector<QLineEdit*> fields = Shown<QLineEdit>();
        QLineEdit* const page = fields.front();
        const auto go = [&](const char* number) {
            // setText() alone doesn't end the editing. QLineEdit reports that when it loses the
            // focus, so the field must have it first.
            page->setFocus();
            page->setText(number);
            page->clearFocus();
            return page->text();
        };
        // Adding 1 to the pointer steps over the slash: "/3" becomes "3". A number that is too
        // great leads to the last page, while 0 or nothing leads to the first.
        EXPECT_EQ(go("99"), c.count + 1);
        EXPECT_EQ(List().model()->rowCount(), c.lastLines);
        EXPECT_EQ(go("0"), "1");
        EXPECT_EQ(go(""), "1");
        const auto labels = Shown<QLabel>();
        EXPECT_TRUE(std::ranges::any_of(labels, [&](QLabel* each) { return each->text() == c.count; }));
    }
}

TEST_F(RecordBrowser, KeepsTicksOfOtherPages) {
    AddRecords(40, 1);
    ChooseDisk(0);
    const auto tick = [this](int line) {
        QTest::mouseClick(List().viewport(), Qt::LeftButton, {}, List().visualRect(Cell(line, 0)).center());
    };
    QCheckBox* const all = List().findChild<QCheckBox*>();
    tick(3);
    Turn(1);
    // Ticks the lines of the page shown: 32 to 39 of 40 records. Checked rows are counted over the
    // whole list, so row 3 of the first page is reported along with them.
    all->click();
    EXPECT_EQ(page->browser->GetCheckedRows(), (std::vector{3, 32, 33, 34, 35, 36, 37, 38, 39}));
    tick(1);
    Turn(-1);
    // The box speaks for the page shown, and there only row 3 is ticked.
    EXPECT_FALSE(all->isChecked());
    EXPECT_EQ(Cell(3, 0).data(Qt::CheckStateRole), Qt::Checked);
    tick(3);
    Turn(1);
    EXPECT_EQ(page->browser->GetCheckedRows(), (std::vector{32, 34, 35, 36, 37, 38, 39}));
    Click("Reset>>");  // the rows could be others now
    EXPECT_EQ(page->browser->GetCheckedRows(), std::vector<int>());
}

TEST_F(RecordBrowser, PlaysARowOrItsGroup) {
    AddRecords(13, 3);
    ChooseDisk(1);
    DoubleClick(4);
    // Window first, then record: window 2 plays record 4.
    EXPECT_EQ(Playing(), "2:4 ");
    const auto colour = [this](int line) { return Cell(line, 1).data(Qt::BackgroundRole).value<QColor>(); };
    EXPECT_EQ(colour(4), QColor(113, 170, 227));
    Turn(1);
    EXPECT_NE(colour(4), QColor(113, 170, 227));
    Turn(-1);
    EXPECT_EQ(colour(4), QColor(113, 170, 227));

    // From here on a double click plays all records of the same time. Rows 3 to 5 are such a group
    // and go to windows 0 to 2, whichever of them is clicked.
    controller->SetSynPlay(1);
    Settle();
    DoubleClick(4);
    EXPECT_EQ(Playing(), "0:3 1:4 2:5 ");
    EXPECT_EQ(colour(3), colour(5));
    EXPECT_EQ(Notices(), "");
}

// Snapshots of a slow disk may hold the filter up, and another disk be searched and filtered meanwhile.
TEST_F(RecordBrowser, ShowsNothingOfADiskThatWasFilteredBefore) {
    AddRecords(8, 2);
    ChooseDisk(1);
    Click("Begin Search");
    ChooseListed(0);
    logic->videos.clear();
    AddRecords(3, 1);
    Click("Search");
    // Each round runs the play loop, delivers the answers and then runs the main loop. After that
    // the list must hold the 3 records of the second disk and none of the 16 that were being
    // filtered.
    for (int i = 0; i < 3; ++i) {
        loops.Run(LumaplayBase::ML_PLAY);
        logic->DeliverAll();
        loops.Run(LumaplayBase::ML_MAIN);
    }
    EXPECT_EQ(List().model()->rowCount(), 3);
    // Forgets what was told up to here, so that the notice below can only come from the second
    // filter.
    page->notices.clear();
    Click("Begin Search");
    EXPECT_EQ(Notices(), "Filter search done.|");
    EXPECT_EQ(List().model()->rowCount(), 3);
}

TEST_F(RecordBrowser, FiltersBesideTheWindow) {
    AddRecords(12, 3);  // of three types in turn, from 12:00 to 14:00
    ChooseDisk(1);
    DoubleClick(0);
    Settle();
    QComboBox* const type = Shown<QComboBox>().back();
    EXPECT_EQ(type->count(), 4);
    // The second type belongs to groups 1, 4, 7 and 10, counted from 0. With three channels each,
    // that leaves 12 of the 36 rows.
    type->setCurrentIndex(2);
    Click("Begin Search");
    // The filter waits until the record that plays is closed. Until then the old list stays and
    // can be turned: its second page has 36 - 32 = 4 rows.
    EXPECT_EQ(controller->CheckBusy(), CPlayManagerUILogic::BUSY_CLOSING);
    page->notices.clear();
    Turn(1);  // what is shown stays meanwhile
    EXPECT_EQ(List().model()->rowCount(), 4);
    Settle();
    EXPECT_EQ(Notices(), "Filter search done.|");
    EXPECT_EQ(List().model()->rowCount(), 12);
    EXPECT_EQ(Playing(), "");
    DoubleClick(3);
    EXPECT_EQ(Playing(), "2:12 ");  // the first channel of the fifth group

    const auto dates = Dates();
    struct Case {
        const char* begin;
        const char* end;
        const char* notices;
        int rows;
        const char* playing;
    };
    // Dates that are refused change nothing: the 12 filtered rows stay and record 12 plays on. A
    // proper span without records goes further: it closes what plays and brings back the whole
    // list, of which the first page shows 32 rows.
    for (const Case& c : {Case{"2024-13-01", "2024-05-02", "Begin date is wrong!|", 12, "2:12 "},
                          {"2024-05-02", "2024-05-01", "The start lies behind the end.|", 12, "2:12 "},
                          {"2024-05-02", "2024-05-02", "No record is eligible...|", 32, ""}}) {
        SCOPED_TRACE(c.notices);
        dates.at(0)->setText(c.begin);
        dates.at(1)->setText(c.end);
        Click("Begin Search");
        EXPECT_EQ(Notices(), c.notices);
        EXPECT_EQ(List().model()->rowCount(), c.rows);
        EXPECT_EQ(Playing(), c.playing);
    }
}

// The disk begins and ends at noon.
TEST_F(RecordBrowser, ShowsAllOfADay) {
    // 288 records of ten minutes are 48 hours, so the second of May lies wholly within them and
    // has 144. Six hours of it, from 18:00 or up to 05:59:59, have 36.
    AddRecords(288, 1);
    const auto dates = Dates();
    const auto times = Shown<QDateTimeEdit>();
    const auto setDates = [&] {
        for (QLineEdit* const each : dates) each->setText("2024-05-02");
    };
    struct Case {
        const char* name;
        std::function<void()> set;
        std::size_t rows;
    };
    // Time and day are set in both orders, as typing a date must not undo a time that was set
    // before it, nor be undone by one set after it.
    for (const Case& c : {Case{"all days", [] {}, 288},
                          {"another day", setDates, 144},
                          {"a time, and then the day",
                           [&] {
                               times.at(0)->setTime({18, 0, 0});
                               setDates();
                           },
                           36},
                          {"a time after the day",
                           [&] {
                               setDates();
                               times.at(1)->setTime({5, 59, 59});
                           },
                           36}}) {
        SCOPED_TRACE(c.name);
        ChooseDisk(1);
        c.set();
        Click("Begin Search");
        Settle();
        // GetListed() covers all pages, while the model has the rows of one page, 32 at most.
        EXPECT_EQ(page->browser->GetListed().size(), c.rows);
        Click("Reset>>");
        // Filtering once more shows that Reset has cleared the dates and times too, and not just
        // refilled the list.
        Click("Begin Search");
        Settle();
        EXPECT_EQ(page->browser->GetListed().size(), 288u);
    }
}

TEST_F(RecordBrowser, PlaysWhatCoversAMoment) {
    // Three groups of 20 channels: group 0 begins with record 0, group 1 with record 20.
    AddRecords(3, 20);
    ChooseDisk(1);
    Click("Position Search");
    QLineEdit* const date = Shown<QLineEdit>().at(1);  // behind the number of the page
    EXPECT_EQ(date->text(), "2024-05-01");             // the start of all records
    Click("Begin Search");
    EXPECT_EQ(Playing().substr(0, 8), "0:0 1:1 ");
    date->clear();
    Click("Begin Search");
    EXPECT_EQ(Notices(), "Select date is wrong!|");

    QTest::mouseClick(date, Qt::LeftButton);
    auto* const calendar = host.findChild<QCalendarWidget*>();
    ASSERT_TRUE(calendar->isVisible());
    EXPECT_TRUE(host.rect().contains(calendar->geometry()));
    // Emitted here, so that the test needn't know where the calendar draws that day.
    emit calendar->clicked({2024, 5, 1});
    EXPECT_EQ(date->text(), "2024-05-01");
    // The first second of group 1, as group 0 ends at 12:09:59. All 20 channels cover it, but 16
    // windows are filled: window 0 plays record 20 and window 15 plays record 35.
    Shown<QDateTimeEdit>().front()->setTime({12, 10, 0});
    Click("Begin Search");
    std::string all;
    for (int i = 0; i < 16; ++i) all += std::to_string(i) + ":" + std::to_string(20 + i) + " ";
    EXPECT_EQ(Playing(), all);
}

TEST_F(RecordBrowser, ListsAFolder) {
    const testkit::TempFolder folder;
    // Three of these four are listed. An ending in capitals counts, a video whose name tells
    // neither channel nor time is kept, and the text file is left out.
    for (const char* name : {"shop_ch2_20240501120000_20240501130000.zav",
                             "shop_ch1_20240501120001_20240501130000.AVI", "notes.txt", "holiday.avi"})
        std::ofstream(folder / name) << name;
    page->browser->OnFileDrop(testkit::wide(folder.path()) + L"/");
    ASSERT_EQ(List().model()->rowCount(), 3);
    // Channel 1 comes first, though its file was written second and begins a second later.
    EXPECT_EQ(Cell(0, 1).data().toString(), "1");
    EXPECT_EQ(Cell(2, 2).data().toString(), "holiday.avi");  // all that is known of it
    for (const int column : {1, 3}) EXPECT_EQ(Cell(2, column).data().toString(), "");
    EXPECT_EQ(Shown<QLineEdit>().front()->text().toStdString(), folder.path().string() + "/");

    std::filesystem::create_directories(folder / "days/monday");
    for (const auto& [path, notice] : std::vector<std::pair<QString, const char*>>{
             {"/nowhere", "This folder can't be read:\nNo such file or directory|"},
             {QString::fromStdString(folder / "days"), "No record outside of sub-folders...|"},
             {QString::fromStdString(folder / "days/monday"), "No record...|"},
             {QString(261, 'x'), "The path is too long. Please select again!|"}}) {
        // Refills the list in each round, so that finding it empty afterwards is the work of the
        // search that failed.
        page->browser->OnFileDrop(testkit::wide(folder.path()));
        EXPECT_EQ(List().model()->rowCount(), 3);
        Shown<QLineEdit>().front()->setText(path);
        Click("Search");
        EXPECT_EQ(List().model()->rowCount(), 0);
        EXPECT_EQ(Notices(), notice);
    }
}

TEST_F(RecordBrowser, ShowsNoOtherFoldersRecordsWhenTheUserGivesUp) {
    const testkit::TempFolder folder;
    std::ofstream(folder / "a.zav") << "a";
    page->browser->OnFileDrop(testkit::wide(folder.path()));
    ASSERT_EQ(List().model()->rowCount(), 1);
    // The search of the second folder is broken off. The row of the first one must go all the
    // same, because the field names "/slow" by then.
    page->givesUp = true;
    Shown<QLineEdit>().front()->setText("/slow");
    Click("Search");
    EXPECT_EQ(List().model()->rowCount(), 0);
    EXPECT_EQ(Shown<QLineEdit>().front()->text(), "/slow");
    EXPECT_EQ(Notices(), "");
}

// Recorders and older systems write names in other encodings: here two letters that take a byte of UTF-8
// each.
TEST_F(RecordBrowser, PlaysRecordsWithForeignNames) {
    const testkit::TempFolder folder;
    // A hex escape in a literal takes in all hex digits that follow. The underscore ends it here;
    // a letter from a to f would become part of the number.
    const std::string path = folder / "\xC3\xC5\xBF\xDA",
                      name = path + "/\xC3\xC5_ch2_20240501120000_20240501130000.zav";
    std::filesystem::create_directory(path);
    std::ofstream(name) << "a";
    page->browser->OnFileDrop(KW_SOFT_BASE::FromUtf8(path));
    ASSERT_EQ(List().model()->rowCount(), 1);
    EXPECT_EQ(Cell(0, 1).data().toString(), "2");
    // The first search got the path directly, this one reads it from the text field. The bytes
    // must survive the way into the field and back, and come out unchanged in the path that the
    // player gets.
    Click("Search");  // from what the field holds
    ASSERT_EQ(List().model()->rowCount(), 1);
    DoubleClick(0);
    Settle();
    EXPECT_EQ(ToUtf8(logic->players.at(2).path), name);
}

TEST_F(RecordBrowser, SearchesTheFolderThatIsTypedOrChosen) {
    const testkit::TempFolder folder;
    std::ofstream(folder / "a.zav") << "a";
    QLineEdit& field = *Shown<QLineEdit>().front();
    field.setText(QString::fromStdString(folder.path().string()));
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(List().model()->rowCount(), 1);
    // One more letter names another folder, so the list is emptied at once and not with the next
    // search.
    QTest::keyClick(&field, 'x');
    EXPECT_EQ(List().model()->rowCount(), 0);

    field.clear();
    WhenAsked([](QDialog&) {});  // nobody chooses one
    // With nothing in the field, Search asks for a folder. When none is chosen, the field stays
    // empty and there is no notice.
    Click("Search");
    EXPECT_EQ(Notices(), "");
    EXPECT_EQ(field.text(), "");

    WhenAsked([&](QDialog& dialog) { Choose(folder, dialog); });
    Click("Search");
    EXPECT_EQ(List().model()->rowCount(), 1);
}

// Else a double click plays, and "Save" saves, what isn't on the disk or in the folder above the list.
TEST_F(RecordBrowser, ListsNoRecordsOfAnotherPlaceThanTheOneNamed) {
    AddRecords(2, 1);
    const testkit::TempFolder folder;
    std::ofstream(folder / "copy.zav") << "a";
    const QString path = QString::fromStdString(folder.path().string()) + "/";
    // The second box shown lists the disks only while a disk is the source. Otherwise another box
    // has that position, and the text field names the place.
    const auto named = [this] {
        const QString place = Shown<QComboBox>().at(1)->currentText();
        return place.startsWith("Disk") ? place : Shown<QLineEdit>().front()->text();
    };
    struct Case {
        const char* name;
        std::function<void()> choose;
        QString named;
        int rows;
        const char* playing;  // and goes on
    };
    // The list follows the place that is named. Choosing the same disk keeps its rows, another
    // disk empties them but lets the record play on, and a folder replaces them and ends the
    // playing. When no folder is chosen, the source goes back to the disk.
    for (const Case& c : {Case{"the same disk", [this] { ChooseListed(1); }, "Disk 1", 2, "2:0 "},
                          {"another disk", [this] { ChooseListed(0); }, "Disk 0", 0, "2:0 "},
                          {"no folder",
                           [this] {
                               WhenAsked([](QDialog&) {});
                               ChooseSource(0);
                           },
                           "Disk 1", 2, "2:0 "},
                          {"a folder",
                           [&] {
                               WhenAsked([&](QDialog& dialog) { Choose(folder, dialog); });
                               ChooseSource(0);
                           },
                           path, 1, ""}}) {
        SCOPED_TRACE(c.name);
        ChooseDisk(1);
        DoubleClick(0);
        ASSERT_EQ(Playing(), "2:0 ");
        c.choose();
        EXPECT_EQ(Playing(), c.playing);
        EXPECT_EQ(named(), c.named);
        EXPECT_EQ(List().model()->rowCount(), c.rows);
        // The next round needs a browser that isn't busy, as a change of source can be refused
        // while a file is opened.
        controller->CloseAllChannel();
        Settle();
    }
}

// Nothing is found in it any more, but what plays goes on with it.
TEST_F(RecordBrowser, GoesOnWithWhatIsNoLongerListed) {
    AddRecords(3, 1);
    const testkit::TempFolder folder;
    for (const char* name :
         {"shop_ch1_20240501120000_20240501130000.zav", "shop_ch1_20240501130000_20240501140000.zav"})
        std::ofstream(folder / name) << name;
    for (const bool isFolder : {false, true}) {
        SCOPED_TRACE(isFolder);
        isFolder ? page->browser->OnFileDrop(testkit::wide(folder.path())) : ChooseDisk(1);
        DoubleClick(0);
        const std::string first = Playing();
        // Either way the list is emptied without a new search: by a letter typed into the path, or
        // by the choice of the other disk.
        isFolder ? QTest::keyClick(Shown<QLineEdit>().front(), 'x') : ChooseListed(0);
        EXPECT_EQ(List().model()->rowCount(), 0);
        for (const char* const tab : {"Filter Search", "Position Search"}) {
            Click(tab);
            Click("Begin Search");
            EXPECT_EQ(Notices(), "Nothing is listed. Search first...|");
        }
        Click("Filter Search");
        Click("Reset>>");
        EXPECT_EQ(Notices(), "Nothing is listed. Search first...|");
        Click("Download");
        EXPECT_EQ(Notices(), "No record selected...|");
        EXPECT_EQ(List().model()->rowCount(), 0);
        EXPECT_EQ(Playing(), first);

        // The end of the file is reported for window 2 while the list has no rows. The next record
        // must therefore come from what the player itself has kept.
        logic->Post(&ICommonPlayLogicRet::OnFileEnd, 2, logic->players.at(2).handle);
        const std::string next = Playing();
        EXPECT_TRUE(next != first && !next.empty()) << next;
        EXPECT_EQ(Notices(), "");
        controller->CloseAllChannel();
        Settle();
    }
}

TEST_F(RecordBrowser, KeepsTheDiskThatIsSearched) {
    ChooseDisk(1);
    Click("Search");
    QComboBox& disk = *Shown<QComboBox>().at(1);
    disk.setFocus();
    // The search is still open, so the key must not move the choice. The same key after Settle()
    // does, from 1 to 0.
    QTest::keyClick(&disk, Qt::Key_Up);
    EXPECT_EQ(disk.currentIndex(), 1);
    logic->disks.disks[1].device = L"/dev/sdc";  // its cable was loose for a moment
    Settle();
    EXPECT_EQ(disk.currentText(), "Disk 1, /dev/sdc");
    disk.setFocus();
    QTest::keyClick(&disk, Qt::Key_Up);
    EXPECT_EQ(disk.currentIndex(), 0);
}

// Whoever turns to a folder when a disk has been silent for long keeps the folder's records.
TEST_F(RecordBrowser, ForgetsDisksThatAnswerTooLate) {
    AddRecords(2, 1);
    const testkit::TempFolder folder;
    std::ofstream(folder / "a.zav") << "a";
    for (const bool isSearch : {true, false}) {
        SCOPED_TRACE(isSearch);
        ChooseDisk(0);
        logic->videos.clear();  // which would be told
        Notices();
        isSearch ? Click("Search") : ChooseSource(1);
        // Runs the loops but delivers no answers, so the disk stays silent.
        loops.RunAll();
        page->browser->OnFileDrop(testkit::wide(folder.path()));
        // The folder is refused while the disk is waited for. Taking the text from the page
        // directly leaves that wait as it is.
        EXPECT_EQ(std::exchange(page->notices, ""), "Searching record now, wait please...|");
        // Stands for 31 seconds without an answer. The wait is given up within them, and the same
        // drop that was refused before now lists its one record.
        for (int second = 0; second < 31; ++second) controller->OnSecond();
        page->browser->OnFileDrop(testkit::wide(folder.path()));
        EXPECT_EQ(Notices(), "");
        EXPECT_EQ(List().model()->rowCount(), 1);
        EXPECT_TRUE(Button("Search")->isEnabled());
    }
}

// Two disks have the same number, one after the other.
TEST_F(RecordBrowser, TellsWhichDiskIsChosen) {
    AddRecords(2, 1);
    logic->disks.disks[1].device = L"/dev/sdb";
    ChooseDisk(1);
    const QComboBox& disk = *Shown<QComboBox>().at(1);
    EXPECT_EQ(disk.currentText(), "Disk 1, /dev/sdb");
    // Changes between the choice and the search. The search must bring the new device into the
    // text and still find the records of the chosen disk.
    logic->disks.disks[1].device = L"/dev/sdc";  // its cable was loose for a moment
    Click("Search");
    Settle();
    EXPECT_EQ(disk.currentText(), "Disk 1, /dev/sdc");
    EXPECT_EQ(List().model()->rowCount(), 2);
}

TEST_F(RecordBrowser, KeepsItsSourceWhileBusy) {
    AddRecords(2, 1);
    ChooseDisk(1);
    DoubleClick(0);
    // Without Settle() the file is still being opened. The change is refused, the box returns to 1
    // and the rows stay.
    ChooseSource(0);
    EXPECT_EQ(Shown<QComboBox>().front()->currentIndex(), 1);
    EXPECT_EQ(Notices(), "Opening file now...|");
    EXPECT_EQ(List().model()->rowCount(), 2);
}

TEST_F(RecordBrowser, ShowsTheChosenChannels) {
    AddRecords(2, 3);
    ChooseDisk(1);
    WhenAsked([](QDialog& dialog) {
        auto* const list = dialog.findChild<QTableView*>();
        // A failed ASSERT_EQ leaves this lambda and not the test, which goes on with the click on
        // the button.
        ASSERT_EQ(list->model()->rowCount(), 3);
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {},
                          list->visualRect(list->model()->index(1, 0)).center());
    });
    // The button is labelled with the choice: once a channel is left out it reads "User-Defined",
    // and is looked up by that name below. Two of three channels with two records each leave 4 of
    // the 6 rows.
    Click("ALL");
    WhenAsked([](QDialog& dialog) {
        EXPECT_EQ(dialog.findChild<QTableView*>()->model()->index(1, 0).data(Qt::CheckStateRole),
                  Qt::Unchecked);
    });
    Click("User-Defined");
    Click("Begin Search");
    Settle();
    EXPECT_EQ(List().model()->rowCount(), 4);
    Click("Reset>>");
    EXPECT_EQ(List().model()->rowCount(), 6);
    EXPECT_NE(Button("ALL"), nullptr);
}

TEST_F(RecordBrowser, TellsWhyThereAreNoSnapshots) {
    // Reads page->notices directly, so that asking in the middle of a search doesn't carry the
    // search on.
    const auto ask = [this] {
        page->notices.clear();
        page->browser->ShowPictureList(nullptr);
        return page->notices;
    };
    EXPECT_EQ(ask(), "Please Select Extern Disk.|");
    AddRecords(1, 1);
    ChooseDisk(1);
    EXPECT_EQ(ask(), "No Picture In The Select Disk.|");

    logic->snapshots = logic->videos;  // nobody finds them on the disk
    Click("Search");
    // Stops the search at two points: first with the request out and unanswered, then with the
    // records there and the snapshots still looked for. Settle() would run past both.
    loops.Run(LumaplayBase::ML_PLAY);
    EXPECT_EQ(ask(), "Searching record now, wait please...|");
    logic->DeliverAll();
    loops.Run(LumaplayBase::ML_MAIN);
    EXPECT_EQ(ask(), "Searching screenshots now, wait please...|");
    Settle();
    EXPECT_EQ(ask(), "Some snapshots of the extern disk can't be read...|");

    // Choosing the source again asks for the disks anew, and until one is picked there is none to
    // show snapshots of.
    ChooseSource(1);
    Settle();
    EXPECT_EQ(ask(), "Please Select Extern Disk.|");
}

}  // namespace
