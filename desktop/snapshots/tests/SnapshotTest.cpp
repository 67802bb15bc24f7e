/*
 * Drives the search, the window and the copying together, on containers in memory and finally on
 * the image of a disk. Posted tasks move only when a test runs `loops`, so it decides what is
 * still unfinished when it clicks or looks. Search fills the dialog's list, and Show comes after
 * it, since the window shows that list; the helpers that click and type need the `window` that
 * Show has found. SnapshotDisk::whenRead is called inside each read and lets a test act in the
 * middle of a task.
 */
#include <QApplication>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <QTimer>
#include <QtTest/QTest>
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "desktop/base/LangText.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/snapshots/ScreenshotDownloadDlg.h"
#include "desktop/snapshots/tests/MemoryContainer.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"
#include "infra/Utils/PackedTime.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

using namespace LumaplayBase;
using Quzon::Infra::RecordHeader;
using Quzon::Infra::SnapshotEntry;
using Quzon::Infra::SnapshotIndex;
using Bytes = std::vector<std::uint8_t>;

// The index begins right behind it with 12 bytes for each entry, and the pictures follow.
constexpr std::uint32_t kHeader = RecordHeader::kSize;

// Containers in memory, by the numbers in their paths.
struct SnapshotDisk : VEXO_MODULE::CStandInPlayModule {
    std::map<int, Bytes> containers;
    std::int64_t badPage = -1;               // of each of them
    std::function<void()> whenRead = [] {};  // it may take long

    std::shared_ptr<qzplay::IFileImpl> CreateFileReader() override { return std::make_shared<Reader>(*this); }

    // Opens one of them, as the play library does it for a path.
    struct Reader : qzplay::IFileImpl {
        explicit Reader(SnapshotDisk& owner) : disk(owner) {}
        int OpenEx(const char* path, int, qzplay::IFileIndexListener*) override {
            // The path ends in firstCluster: "/5/1000/17.jpg" has the stem 17 and opens
            // containers[17].
            const auto found = disk.containers.find(std::stoi(std::filesystem::path(path).stem()));
            // Points at the bytes in the map, so a test may replace them only while no reader is
            // open. An unknown number leaves `opened` empty, which counts as a failure to open.
            if (found != disk.containers.end()) opened.emplace(&found->second, disk.badPage);
            return opened.has_value();
        }
        int Open(const char*, int) override { return 0; }
        int Close() override { return 1; }
        int GetStat(VEXO_FileStat* stat) override { return opened->GetStat(stat); }
        int Read(void* buffer, int length) override {
            disk.whenRead();
            return opened->Read(buffer, length);
        }
        int Write(const void*, int) override { return 0; }
        int Seek(std::int64_t offset, int whence) override { return opened->Seek(offset, whence); }

        SnapshotDisk& disk;
        std::optional<MemoryContainer> opened;
    };
};

// Pictures of 10 bytes, a second apart. Each byte of a picture is its number.
Bytes MakeContainer(int count) {
    std::vector<SnapshotEntry> entries;
    // Each container begins at 09:00:00, so two records of the same camera give pictures of equal
    // moments, whose names need numbers.
    for (int i = 0; i < count; ++i)
        entries.push_back(
            {.length = 10, .time = Quzon::Infra::packTime({2024, 3, 15, 9, i / 60, i % 60, 0})});
    Bytes container = SnapshotIndex::Write(entries);
    // Picture i stands at 12 * count + 10 * i behind the header. Its byte wraps at 256: picture
    // 300 is filled with 44.
    for (int i = 0; i < count; ++i) container.insert(container.end(), 10, static_cast<std::uint8_t>(i));
    return container;
}

_FILE_INFO Describe(std::uint32_t number, int channel = 0) {
    _FILE_INFO record{};
    record.channel = channel;
    record.type = RecordType::Snapshot;
    record.startTime = record.endTime = Quzon::Infra::packTime({2024, 3, 15, 9, 0, 0, 0});
    record.kibibytes = 1000;
    record.firstCluster = number;
    std::strcpy(record.devicePath, "PhysicalDrive0");
    std::strcpy(record.partitionName, "PhysicalDrive0-1");
    return record;
}

class Snapshots : public testkit::QtTest {
protected:
    Snapshots() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
    }

    // The reference holds until the dialog drops this list, at the next search or
    // ClearScreenshotList.
    const SnapshotList& Search(const std::vector<_FILE_INFO>& records) {
        dialog->SetScreenshotList(records);
        EXPECT_TRUE(dialog->IsSearching());
        loops.RunAll();
        EXPECT_FALSE(dialog->IsSearching());
        return *dialog->GetScreenshotList();
    }

    // Uses the dialog, and closes it.
    void Show(const std::function<void()>& use, bool closes = true) {
        // ShowDialog returns only when the window is closed, so `use` is queued first and runs in
        // the window's own event loop.
        QTimer::singleShot(0, qApp, [&] {
            window = QApplication::activeModalWidget();
            ASSERT_NE(window, nullptr);
            QApplication::setActiveWindow(window);
            use();
            if (closes) window->close();
        });
        dialog->ShowDialog(nullptr);
    }
    void Click(const char* text) {
        for (auto* const each : window->findChildren<QPushButton*>())
            if (each->text() == text) return QTest::mouseClick(each, Qt::LeftButton);
        ADD_FAILURE() << "no button " << text;
    }
    QTableView& List() { return *window->findChild<QTableView*>(); }
    QString Cell(int row, int column) { return List().model()->index(row, column).data().toString(); }
    QLineEdit& Field(int number) { return *window->findChildren<QLineEdit*>().at(number); }
    // Field 0 takes the page, field 1 the folder. Moving the focus on matters: the dialog hears of
    // an edit when the field loses it.
    void GoTo(int page) {
        Field(0).setFocus();
        Field(0).setText(QString::number(page));
        Field(1).setFocus();
    }
    // Ticks the page shown, at most 100 pictures, not the whole list.
    void TickAll() { QTest::mouseClick(List().findChild<QCheckBox*>(), Qt::LeftButton); }
    void DownloadTo(const std::filesystem::path& target) {
        Field(1).setText(QString::fromStdString(target));
        Click("Download");
    }

    const testkit::TempFolder folder;
    CStandInLoops loops;
    const std::shared_ptr<SnapshotDisk> disk = std::make_shared<SnapshotDisk>();
    std::shared_ptr<CScreenShotDownloadDlg> dialog = CScreenShotDownloadDlg::CreateInstance(disk);
    QWidget* window = nullptr;
};

TEST_F(Snapshots, HaveThePathsAndNamesOfTheirMoments) {
    disk->containers[17] = MakeContainer(2);
    // Channels 0 and 64 are both camera 1, and both records open container 17. So pictures 0 and 2
    // share their second, as do 1 and 3, and the later ones get "[1]".
    const SnapshotList& list = Search({Describe(17, 0), Describe(17, 64)});
    // The container keeps its channel, 64 + 1, and the times of the record; the picture has its
    // camera, 001, and its own second.
    EXPECT_EQ(list.GetContainerPath(1),
              "/mnt/PhysicalDrive0/PhysicalDrive0-1/2024-03-15/065/09.00.00-09.00.00/5/1000/17.jpg");
    EXPECT_EQ(list.GetPicturePath(1),
              L"/mnt/PhysicalDrive0/PhysicalDrive0-1/2024-03-15/001/09.00.01/5/1000/17.jpg");
    EXPECT_EQ(list.GetFileName(1), L"ExternDisk_ch1_20240315090001.jpg");
    EXPECT_EQ(list.GetFileName(3),
              L"ExternDisk_ch1_20240315090001[1].jpg");  // cameras of snapshots begin at 64
}

TEST_F(Snapshots, LoseToDamageOnlyWhatItHit) {
    struct Case {
        const char* name;
        std::function<void(Bytes& container)> damage;
        std::size_t listed;
        std::string lost;  // of the first 100
        bool isIncomplete = false;
    };
    // entry(100) is where the index of 100 ends and the first picture begins. An entry has its
    // offset first and its length 4 bytes on.
    const auto entry = [](int number) { return kHeader + 12u * static_cast<std::uint32_t>(number); };
    const auto put = [](Bytes& container, std::uint32_t at, std::uint32_t value) {
        Quzon::Infra::putLe(&container[at], value);
    };
    // The 100 pictures fill 1000 bytes, so each loss can be counted. Cutting 15 bytes off costs
    // two: the last picture and half of the one before. Picture 7 with 99 bytes would bring the
    // total to 990 + 99 = 1089, so it is dropped as the longest.
    for (const Case& c : {
             Case{"none", [](Bytes&) {}, 100, ""},
             Case{"the index is said to be longer", [&](Bytes& bytes) { put(bytes, 20, 0xFFFFFFF0); }, 100,
                  ""},
             Case{"it ends before", [&](Bytes& bytes) { put(bytes, entry(70), 0); }, 70, ""},
             Case{"pictures lie behind the end",
                  [&](Bytes& bytes) {
                      // Picture 3 begins too far out, 5 is too long, and 99 has 11 bytes where the
                      // container has only 10 left: 100 - 3 = 97.
                      put(bytes, entry(3), 0xFFFFFFFF);
                      put(bytes, entry(5) + 4, 0xFFFFFFFF);
                      put(bytes, entry(99) + 4, 11);
                  },
                  97, "", true},
             Case{"a picture has no bytes", [&](Bytes& bytes) { put(bytes, entry(4) + 4, 0); }, 100, "4 "},
             Case{"it is no container", [&](Bytes& bytes) { bytes[0] = 0; }, 0, "", true},
             Case{"its index can't be told", [&](Bytes& bytes) { put(bytes, 12, 7); }, 0, "", true},
             Case{"the end is gone", [](Bytes& bytes) { bytes.erase(bytes.end() - 15, bytes.end()); }, 98, "",
                  true},
             Case{"a picture is said to be longer", [&](Bytes& bytes) { put(bytes, entry(7) + 4, 99); }, 99,
                  "", true},
             Case{"the index is one picture again and again",
                  [&](Bytes& bytes) {
                      // All 99 claim the same 300 bytes. With picture 0, three of them make 910 of
                      // the 1000 bytes there are, and a fourth would make 1210: 4 stay.
                      for (int i = 1; i < 100; ++i)
                          put(bytes, entry(i), entry(100)), put(bytes, entry(i) + 4, 300);
                  },
                  4, "", true},
             Case{"nothing is left", [](Bytes& bytes) { bytes.clear(); }, 0, "", true},
         }) {
        SCOPED_TRACE(c.name);
        disk->containers[1] = MakeContainer(100);
        // Stays whole in each case: damage in one container must not cost the pictures of the
        // next. Hence the 1 added to c.listed.
        disk->containers[2] = MakeContainer(1);
        c.damage(disk->containers[1]);
        const SnapshotList& list = Search({Describe(1), Describe(2)});
        EXPECT_EQ(list.pictures.size(), c.listed + 1);
        EXPECT_EQ(list.isIncomplete, c.isIncomplete);
        std::filesystem::remove_all(folder / "saved");
        std::string lost;
        Show([&] {
            // Only the first page is saved. With 101 pictures listed, the one of container 2
            // stands on the next page and is told as left.
            TickAll();
            DownloadTo(folder / "saved");
            loops.RunAll();
            for (int row = 0; row < List().model()->rowCount(); ++row)
                if (Cell(row, 2) != "100%") lost += std::to_string(row) + " ";
            const auto rows = static_cast<std::size_t>(List().model()->rowCount());
            // `lost` holds one space for each row that wasn't saved, as in "4 ".
            const auto whole = rows - static_cast<std::size_t>(std::ranges::count(lost, ' '));
            EXPECT_TRUE(std::ranges::any_of(window->findChildren<QLabel*>(), [&](const QLabel* label) {
                return label->text().toStdWString() == TellSaved(whole, rows, list.pictures.size() - rows);
            }));
        });
        EXPECT_EQ(lost, c.lost);
    }
}

TEST_F(Snapshots, AreListedAroundABadPage) {
    disk->containers[1] = MakeContainer(1000);
    // Page 1 is bytes 4096 to 8191, all of them in the index. With entries from byte 76 on, number
    // 335 begins at 4096 and number 676 ends at 8199: 342 entries are hit.
    disk->badPage = 1;
    const SnapshotList& list = Search({Describe(1), Describe(2)});
    EXPECT_TRUE(list.isIncomplete);
    EXPECT_EQ(list.pictures.size(), 1000u - 342);  // those that lie in it, at least in part
    EXPECT_EQ(list.pictures.back().entry.offset, kHeader + 12'000 + 9'990);
}

// Stopped by the button, and by closing the window, while one of them is read.
TEST_F(Snapshots, AreWholeOrAsTheyWereAfterAStop) {
    constexpr int kCount = 6;
    disk->containers[1] = disk->containers[2] = MakeContainer(kCount / 2);
    const SnapshotList& list = Search({Describe(1, 0), Describe(2, 1)});
    const Bytes old(99, 9);
    // moment / 2 picks the read during which the window closes, moment % 2 whether Stop is clicked
    // before: 7 means the fourth read, with the button.
    for (int moment = 0; moment < 2 * kCount; ++moment) {
        SCOPED_TRACE(moment);
        const std::filesystem::path target = folder / "saved";
        std::filesystem::remove_all(target);
        std::filesystem::create_directory(target);
        for (int i = 0; i < kCount; ++i) testkit::writeFile(target / list.GetFileName(i), old);

        std::binary_semaphore stopped{0};
        int reads = 0;
        disk->whenRead = [&] {
            if (reads++ != moment / 2) return;
            // whenRead runs on the helper thread, and widgets may be touched on the GUI thread
            // only. The helper then waits inside the read until the window is gone, so the stop
            // falls into the middle of it.
            QMetaObject::invokeMethod(qApp, [&] {
                if (moment % 2) Click("Stop");
                window->close();
            });
            stopped.acquire();
        };
        std::jthread helper;
        Show(
            [&] {
                TickAll();
                DownloadTo(target);
                EXPECT_TRUE(dialog->IsDownloading());
                helper = std::jthread([this] { loops.Run(ML_HELPER); });
            },
            false);
        stopped.release();
        helper.join();
        loops.RunAll();
        EXPECT_FALSE(dialog->IsDownloading());

        // The picture being read is still completed, and none behind it is begun.
        EXPECT_EQ(reads, moment / 2 + 1);
        for (int i = 0; i < kCount; ++i) {
            const std::filesystem::path name = target / list.GetFileName(i);
            EXPECT_EQ(testkit::readFile(name), old);
            if (i < reads) {
                // The old file keeps its name, so the new one is "[1]". Bytes start again in each
                // container of three: i = 4 is filled with 1.
                EXPECT_EQ(testkit::readFile(target / (name.stem().string() + "[1].jpg")),
                          Bytes(10, static_cast<std::uint8_t>(i % 3)));
            }
        }
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(target), {}), kCount + reads);
    }
}

// Whoever saves page by page gets each picture once, also while those of the page before are still being
// copied.
TEST_F(Snapshots, AreNoLongerTickedOnceTheyAreFiles) {
    disk->containers[1] = MakeContainer(250);
    const SnapshotList& list = Search({Describe(1)});
    const std::filesystem::path first = folder / "first", second = folder / "second";
    const auto count = [](const std::filesystem::path& target) {
        return std::distance(std::filesystem::directory_iterator(target), {});
    };
    const auto tells = [this](std::size_t whole, std::size_t all, std::size_t left) {
        return std::ranges::any_of(window->findChildren<QLabel*>(), [&](const QLabel* label) {
            return label->text().toStdWString() == TellSaved(whole, all, left);
        });
    };
    const auto isTicked = [this](int row) {
        return List().model()->index(row, 0).data(Qt::CheckStateRole) == Qt::Checked;
    };
    Show([&] {
        TickAll();
        DownloadTo(first);
        GoTo(2);
        TickAll();
        // The first download still waits, because `loops` hasn't run: the two are counted
        // together, up to 200.
        DownloadTo(first);
        // These pictures are waiting already, so nothing is asked for twice: 200 files, not 300.
        DownloadTo(first);  // a click too many
        loops.RunAll();
        EXPECT_EQ(count(first), 200);
        EXPECT_TRUE(tells(200, 200, 50));
        EXPECT_FALSE(isTicked(0));

        // The pictures of page 2 are ticked once more and fail. They stay ticked, to be tried
        // again.
        disk->containers.clear();  // which can't be read for now
        TickAll();
        DownloadTo(first);
        loops.RunAll();
        EXPECT_TRUE(isTicked(0));
        disk->containers[1] = MakeContainer(250);
        GoTo(3);
        TickAll();
        DownloadTo(first);
        loops.RunAll();
        // The 100 that stayed ticked on page 2 and the 50 of page 3. The count has started anew,
        // as nothing was being copied, and no picture lacks a file in `first`.
        EXPECT_TRUE(tells(150, 150, 0));
        TickAll();
        DownloadTo(second);
        loops.RunAll();
        EXPECT_EQ(count(second), 50);
        // What is left is told for each folder: 200 of the 250 aren't in `second`.
        EXPECT_TRUE(tells(50, 50, list.pictures.size() - 50));
    });
    // A new window still knows what was saved since the search: with page 1 asked for again, none
    // is left over for `first`, though no picture has been copied yet.
    Show([&] {
        TickAll();
        DownloadTo(first);
        EXPECT_TRUE(tells(0, 100, 0));
    });
}

TEST_F(Snapshots, CanBeLookedThroughWhileTheDiskIsLateOrGone) {
    disk->containers[1] = MakeContainer(250);
    Search({Describe(1)});
    bool hasTurned = false;
    Show([&] {
        EXPECT_EQ(List().model()->rowCount(), 100);
        TickAll();
        DownloadTo(folder / "saved");
        // No helper thread here: `loops` runs the task on the GUI thread, so the window can be
        // used inside the read.
        disk->whenRead = [&] {
            if (std::exchange(hasTurned, true)) return;
            dialog->ClearScreenshotList();
            GoTo(3);
            // The window keeps its own list, so page 3 still shows pictures 200 to 249. The last
            // was taken 249 seconds after nine: 09.04.09.
            EXPECT_EQ(List().model()->rowCount(), 50);
            EXPECT_TRUE(Cell(49, 1).contains("/09.04.09/")) << qPrintable(Cell(49, 1));
        };
        loops.RunAll();
    });
    EXPECT_TRUE(hasTurned);
}

TEST_F(Snapshots, OfAnotherSearchReplaceThoseStillBeingRead) {
    disk->containers[1] = MakeContainer(1);
    disk->containers[2] = MakeContainer(2);
    dialog->SetScreenshotList(std::vector{Describe(1), Describe(1)});
    // One of two containers is read and the task for the other waits. The new search must neither
    // add to that list nor get its answer.
    loops.RunOne(ML_HELPER);
    EXPECT_EQ(Search({Describe(2)}).pictures.size(), 2u);
    dialog->SetScreenshotList(std::vector{Describe(1)});
    dialog->ClearScreenshotList();
    loops.RunAll();
    EXPECT_EQ(dialog->GetScreenshotList(), nullptr);
}

TEST_F(Snapshots, WantAWholePathToAFolder) {
    disk->containers[1] = MakeContainer(1);
    Search({Describe(1)});
    testkit::writeFile(folder / "file", {});
    Show([&] {
        const std::string file = (folder / "file").string();
        struct Case {
            bool isTicked;
            std::string path, message;
        };
        // The first case has a bad path, too, but the missing ticks are told first. A relative
        // path is refused like an empty one, and a file can't become a folder.
        for (const auto& [isTicked, path, told] :
             {Case{false, file, "No picture selected..."}, Case{true, "", "Target folder path error!"},
              Case{true, "pictures", "Target folder path error!"},
              Case{true, file, "Failed to create path!\n" + file}}) {
            SCOPED_TRACE(path);
            if (isTicked != (List().model()->index(0, 0).data(Qt::CheckStateRole) == Qt::Checked)) TickAll();
            std::string message;
            // The message is modal and holds up DownloadTo until it is closed, so a timer has to
            // read and close it from inside.
            QTimer look;
            QObject::connect(&look, &QTimer::timeout, [&] {
                QWidget* const box = QApplication::activeModalWidget();
                if (box == window) return;
                for (auto* const text : box->findChildren<QLabel*>()) message += text->text().toStdString();
                look.stop();
                box->close();
            });
            look.start(1);
            DownloadTo(path);
            EXPECT_EQ(message, "Prompt" + told);
            EXPECT_EQ(Field(1).text().toStdString(), path);
            EXPECT_FALSE(dialog->IsDownloading());
        }
    });
}

// ---- On the image of a disk ----

struct RealDisk : VEXO_MODULE::CStandInPlayModule {
    std::shared_ptr<qzplay::IFileImpl> CreateFileReader() override {
        whenOpened();
        return module->CreateFileReader();
    }
    const std::shared_ptr<VEXO_MODULE::CPlayModule> module = VEXO_MODULE::CreatePlayModule();
    std::function<void()> whenOpened = [] {};
};

TEST_F(Snapshots, AreSavedAsTheyLieOnTheDisk) {
    const std::string enter = "cd " + testkit::quoted(folder.path()) + " && ",
                      tool = enter + testkit::quoted(QZFS_IMAGE);
    testkit::outputOf(enter +
                      "ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=64x48 -frames:v 100 %02d.jpg");
    testkit::outputOf(tool + " format disk --size 3G");
    const auto add = [&](int count, const char* options) {
        std::string files;
        for (int i = 0; i < count; ++i) {
            // The 100 pictures are used in turn: i = 100 is 01.jpg again.
            const int number = i % 100 + 1;
            files += (number < 10 ? " 0" : " ") + std::to_string(number) + ".jpg";
        }
        testkit::outputOf(tool + " snapshots disk" + files + options);
    };
    add(6000, " --channel 1 --start 2024-03-15T09:00:00");
    add(3000, " --channel 2 --start 2024-03-15T11:00:00");
    // All 3000 in the same second, so that their names go up to "[2999]".
    add(3000, " --channel 3 --start 2024-03-15T12:00:00 --every 0");

    ::setenv("VAULTINE_DISKS", (folder / "disk").c_str(), 1);
    VEXO_MODULE::IFileSystemModuleListener nobody;
    const auto real = std::make_shared<RealDisk>();
    const auto disks = real->module->CreateFileSystem(nobody);
    std::vector<_FILE_INFO> records;
    ASSERT_EQ(disks->InitDisk().disks.size(), 1u);
    ASSERT_TRUE(disks->FileListSearch(0, &records));
    dialog = CScreenShotDownloadDlg::CreateInstance(real);
    EXPECT_EQ(Search(records).pictures.size(), 12'000u);
    EXPECT_FALSE(dialog->GetScreenshotList()->isIncomplete);

    int formats = 0;
    // Set after the search, so that only the openings of the download count.
    real->whenOpened = [&] {  // between two containers, too
        ++formats;
        // At the first opening formats > 1 is false and FormatDisk isn't called. At the second,
        // the container before is still held, so the disk has to refuse.
        EXPECT_EQ(formats > 1 && disks->FormatDisk(0), false);
    };
    Show([&] {
        TickAll();
        // The last page: pictures 11,900 to 11,999, which are numbers 2900 to 2999 of channel 3.
        // The ticks of page 1 stay meanwhile.
        GoTo(120);
        EXPECT_EQ(List().model()->rowCount(), 100);
        TickAll();
        GoTo(1);
        DownloadTo(folder / "saved");
        loops.RunAll();
        EXPECT_EQ(Cell(99, 2), "100%");
        EXPECT_TRUE(Cell(0, 1).endsWith("saved/ExternDisk_ch1_20240315090000.jpg")) << qPrintable(Cell(0, 1));
        GoTo(1000);
        EXPECT_EQ(Cell(99, 2), "100%");
    });
    EXPECT_EQ(formats, 2);
    for (int i = 0; i < 100; ++i) {
        SCOPED_TRACE(i);
        const auto original =
            testkit::readFile(folder / ((i < 9 ? "0" : "") + std::to_string(i + 1) + ".jpg").c_str());
        char first[80];
        std::snprintf(first, sizeof first, "saved/ExternDisk_ch1_2024031509%02d%02d.jpg", i / 60, i % 60);
        EXPECT_TRUE(testkit::readFile(folder / first) == original);
        // 2900 is a multiple of 100, so number 2900 + i was made from the same file as picture i
        // of channel 1.
        const std::string last = "saved/ExternDisk_ch3_20240315120000[" + std::to_string(2900 + i) + "].jpg";
        EXPECT_TRUE(testkit::readFile(folder / last.c_str()) == original);
    }
}

}  // namespace
