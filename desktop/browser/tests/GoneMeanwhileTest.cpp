/*
 * Takes a disk away while a menu, a dialog or a question for a place to save is open, and checks
 * that the action finished afterwards hits what the user had chosen or nothing at all. The fixture
 * puts a disk's records into the list, and its helpers each open one such thing, call TakeDisk()
 * in the middle and then go on as the user would. A record from a folder takes the place of the
 * disk's own, so an action that went by row alone would hit it.
 */
#include <QMenu>
#include <filesystem>
#include <fstream>

#include "desktop/browser/FormatDlg.h"
#include "desktop/browser/tests/BrowserWorld.h"
#include "testkit/Testkit.h"

namespace {

// While somebody thinks about a menu or a dialog, the disk goes and other records take the place of its own.
class GoneMeanwhile : public BrowserWorld {
protected:
    GoneMeanwhile() {
        std::ofstream(folder / "other.zav") << "other";
        page->folder = testkit::wide(folder.path()) + L"/";
        AddRecords(1, 2);
        ChooseDisk(1);
        Requests();
    }

    // Erases disk 0, so the former disk 1 moves up to number 0. The list is cleared and, unless
    // the player is busy, filled with the one record of the folder. Requests and notices are
    // dropped last, so that the test sees just what the interrupted action causes.
    void TakeDisk() {
        logic->disks.disks.erase(logic->disks.disks.begin());
        controller->GetDisks().GetExternDiskNum(CRecorderDisks::COUNT_FOR_BROWSER);
        Settle();
        page->browser->ClearRecordList();
        if (controller->CheckBusy() == CPlayManagerUILogic::BUSY_NONE) {
            page->browser->OnFileDrop(testkit::wide(folder.path()));
            EXPECT_EQ(List().model()->rowCount(), 1);
        }
        Requests();
        page->notices.clear();
    }

    void Choose(int menuItem) {
        const QPoint at = List().visualRect(Cell(0, 1)).center();
        QContextMenuEvent click(QContextMenuEvent::Mouse, at, List().viewport()->mapToGlobal(at));
        QApplication::sendEvent(List().viewport(), &click);
        auto* const menu = List().findChild<QMenu*>();
        EXPECT_TRUE(menu->isVisible());
        TakeDisk();
        // The menu must close by itself when its row goes. The item is triggered nevertheless, to
        // show that it no longer acts on the new row.
        EXPECT_FALSE(menu->isVisible());
        menu->actions().at(menuItem)->trigger();
    }
    void ChooseChannel() {
        // Three clicks leave the box changed, one before the disk goes and two after it. The
        // button must still read "ALL", as a choice among the old channels isn't meant for the new
        // records.
        WhenAsked([this](QDialog& dialog) {
            dialog.findChild<QCheckBox*>()->click();
            TakeDisk();
            dialog.findChild<QCheckBox*>()->click();
            dialog.findChild<QCheckBox*>()->click();
        });
        Click("ALL");
        EXPECT_NE(Button("ALL"), nullptr);
    }
    // The first disk goes; the second one has its number then.
    void Format(int disk) {
        CFormatDlgEventImp format(&host, controller->GetDisks(), logic->disks.disks);
        const auto accept = [](QWidget& dialog) {
            for (auto* const each : dialog.findChildren<QPushButton*>())
                if (each->text() == "OK") QTest::mouseClick(each, Qt::LeftButton);
        };
        WhenAsked([&](QDialog& dialog) {
            dialog.findChild<QComboBox*>()->setCurrentIndex(disk);
            // The click on OK below blocks in the question, so the timer is set first. It takes
            // the disk while the question is open and then accepts it.
            QTimer::singleShot(0, &dialog, [&] {
                TakeDisk();
                accept(*QApplication::activeModalWidget());
            });
            accept(dialog);
        });
        format.DoModal();
    }
    void SaveInto(const std::function<void()>& save) {
        CDownloadRecordEventImp exports(&host, controller->GetTakeAlong());
        // Lives on the stack while the page points to it, so the pointer has to be cleared before
        // this method returns.
        page->exports = &exports;
        page->whenAsked = [this] { TakeDisk(); };
        WhenAsked([](QDialog&) {});
        save();
        page->exports = nullptr;
    }
    void Cut(int isSingle) {
        DoubleClick(0);
        Settle();
        // Gives the player a time range, 1'000'000 to 1'000'100, before the part to be cut is
        // selected.
        logic->Post(&ICommonPlayLogicRet::OnPlayTimeInfoChanged, 2, 1'000'000u, 1'000'100u,
                    logic->players.at(2).handle);
        Settle();
        controller->GetTakeAlong().SelectCutTimeRange();
        SaveInto([&] { controller->GetTakeAlong().CutRecord(isSingle); });
    }

    // Initialised before the constructor's body, which already writes a file into it.
    const testkit::TempFolder folder;
};

TEST_F(GoneMeanwhile, NothingHappensToOthers) {
    struct Case {
        const char* name;
        std::function<void()> use;
        const char* asked;  // of the play logic, first
        const char* notices;
    };
    const std::string chosen = " /mnt/PhysicalDrive1/0/2024-05-01/001/12.00.00-12.09.59/0/1000/0.zav";
    for (const Case& c : {Case{"slice preview", [this] { Choose(0); }, "", ""},
                          {"the start on the map", [this] { Choose(2); }, "", ""},
                          {"channels", [this] { ChooseChannel(); }, "", ""},
                          {"the disk that is gone", [this] { Format(0); }, "", "FormatFai|"},
                          {"the disk that stays", [this] { Format(1); }, "Task_FormatDisk 0", "FormatSuc|"},
                          {"a folder for records",
                           [this] {
                               List().findChild<QCheckBox*>()->click();
                               SaveInto([this] { Click("Download"); });
                           },
                           "Task_DownloadRecord", ""},
                          {"a file for a cut", [this] { Cut(1); }, "Task_DownloadRecord", ""},
                          {"a folder for cuts", [this] { Cut(0); }, "Task_DownloadRecord", ""}}) {
        SCOPED_TRACE(c.name);
        // Each round needs both disks again, since TakeDisk() has removed one.
        logic->disks.disks = {{"PhysicalDrive0", L"", 1, true}, {"PhysicalDrive1", L"", 2, true}};
        ChooseDisk(1);
        Requests();
        Notices();
        c.use();
        const std::string requests = Requests();
        // Where no request is expected this compares nothing with nothing, so the next check has
        // to make sure that none was sent. The disk that stays is formatted as 0, the number it
        // has moved to, and not as 1, which was picked.
        EXPECT_EQ(requests.substr(0, std::string(c.asked).size()), c.asked);
        EXPECT_EQ(requests.empty(), *c.asked == 0) << requests;
        if (requests.starts_with("Task_DownloadRecord")) {
            // The download must name the record that was listed when it was chosen, and not the
            // folder's record that has taken its row.
            EXPECT_NE(requests.find(chosen), std::string::npos) << requests;
        }
        EXPECT_EQ(Notices(), c.notices);
        EXPECT_EQ(page->pointedAt, "");
        // Otherwise a later question of the page would take a disk again.
        page->whenAsked = [] {};
        controller->CloseAllChannel();
        Settle();
    }
}

}  // namespace
