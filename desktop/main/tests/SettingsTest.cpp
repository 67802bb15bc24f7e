/*
 * Works the settings dialog by clicks, typed text and chosen folders, and checks what reaches the
 * shared CAppConfig, the saved file, the map's page and the dialog itself. The helper class owns
 * the dialog together with the map that it is given. Widgets are found by their text or by their
 * position among those of their type, so the numbers in the tests depend on how the dialog is
 * built. Messages and folder choosers block the action that brings them up, which is why told()
 * answers them from a timer.
 */
#include <QComboBox>
#include <QDialog>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>
#include <QtTest/QTest>
#include <algorithm>
#include <fstream>

#include "desktop/base/LangText.h"
#include "desktop/main/settings/SetDlg.h"
#include "desktop/main/tests/OwnSettings.h"
#include "desktop/map/MapDlg.h"
#include "desktop/map/tests/StandInPage.h"

namespace {

namespace fs = std::filesystem;

// The dialog as its user has it before them.
class Dialog {
public:
    Dialog() {
        window_->show();
        activate();
    }

    void click(const char* text) { QTest::mouseClick(button(text), Qt::LeftButton); }
    bool isOn(const char* text) { return button(text)->isChecked(); }
    // The index runs over all descendants of this type, on hidden pages too, and so does not
    // change with the page in front. Line edits inside editable combo boxes are among the
    // QLineEdits.
    template <class Widget>
    Widget* at(int index) {
        return window_->findChildren<Widget*>().at(index);
    }
    // Counts the "Browse" buttons of all pages. QPushButton::click() needs no mouse position, so
    // the button need not be on the page in front.
    void browse(int index) {
        QList<QPushButton*> buttons = window_->findChildren<QPushButton*>();
        buttons.erase(std::remove_if(buttons.begin(), buttons.end(),
                                     [](const QPushButton* each) { return each->text() != "Browse"; }),
                      buttons.end());
        buttons.at(index)->click();
    }
    // Takes a line edit or an editable combo box, whose line edit is a child of it. The focus is
    // given and taken away because Qt reports the end of editing when it is lost; setText() alone
    // does not.
    void type(QWidget* field, const QString& text) {
        auto* const line =
            field->findChild<QLineEdit*>() ? field->findChild<QLineEdit*>() : qobject_cast<QLineEdit*>(field);
        activate();  // a message may have been the active window
        field->setFocus();
        line->setText(text);
        field->clearFocus();
    }
    bool close() { return window_->close(); }
    // Brings the map up. The page has been loaded then.
    StandInPage& showMap() {
        map_.Show();
        page_->whenLoaded();
        // Calls() hands out what was recorded and begins afresh, so a test sees only what comes
        // after the loading.
        page_->Calls();
        return *page_;
    }
    // What a message says that comes up meanwhile; it is closed. Who is asked for a folder chooses this one.
    template <typename Action>
    std::wstring told(Action action, const std::string& chosen = {}) {
        // Stays empty when no message comes up; the texts of several are strung together.
        QString text;
        QTimer answer;
        QObject::connect(&answer, &QTimer::timeout, [&] {
            auto* const box = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!box) return;
            // Return accepts the folder just set. The chooser adds nothing to the text, and a
            // message that follows it is met by a later tick, while action() is still under way.
            if (auto* const files = qobject_cast<QFileDialog*>(box)) {
                files->setDirectory(QString::fromStdString(chosen));
                QTest::keyClick(files, Qt::Key_Return);
                return;
            }
            text += box->findChildren<QLabel*>().last()->text();
            box->reject();
        });
        answer.start(1);
        action();
        return text.toStdWString();
    }

private:
    void activate() {
        window_->activateWindow();
        EXPECT_TRUE(QTest::qWaitForWindowActive(window_, 60'000));
    }
    QRadioButton* button(const QString& text) {
        // Pages, switches and choices are all sought among the radio buttons, and only among
        // visible ones. A test therefore has to click the page's name before anything on that
        // page.
        for (auto* each : window_->findChildren<QRadioButton*>())
            if (each->text() == text && each->isVisible()) return each;
        ADD_FAILURE() << "no " << qPrintable(text);
        return nullptr;
    }

    // Has to stand before map_, whose factory sets it: if that ran while map_ is constructed, a
    // later initializer would put it back to null.
    StandInPage* page_ = nullptr;
    CMapDlgEventImp map_{nullptr, [this](QWidget*, std::function<void()> whenLoaded) {
                             return page_ = new StandInPage(std::move(whenLoaded));
                         }};
    // Stands after map_, to which it is given, and so is destroyed before it. For the same reason
    // window_ comes last.
    CSetDlgEventImp dialog_{nullptr, map_};
    QWidget* const window_ = static_cast<QWidget*>(dialog_.GetUIWnd());
};

using Settings = OwnSettings;

TEST_F(Settings, AreKeptAndShownAgain) {
    config.softwareuse = L"0";
    config.ShowTrace = 4;
    {
        Dialog dialog;
        dialog.click("Rule Line");  // nobody could show it
        EXPECT_EQ(config.ShowTrace, 4);
        dialog.click("Clean Index Files");
        EXPECT_FALSE(config.CleanIndex);
        dialog.at<QComboBox>(0)->setCurrentIndex(1);
        EXPECT_EQ(config.VideoFormat, 1);
        // Typed without a slash at its end, stored with one.
        dialog.type(dialog.at<QLineEdit>(0), QString::fromStdString(folder / "pictures"));
        EXPECT_EQ(config.SnapPath, testkit::wide(folder / "pictures/"));

        dialog.click("Map");
        dialog.click("GoogleOffLineMap");
        dialog.click("GoogleOffLineMap");  // it stays chosen
        EXPECT_EQ(config.MapType, 0);
        dialog.click("GPS Switch");
        EXPECT_TRUE(config.ShowGPS);

        dialog.click("Window");
        dialog.at<QComboBox>(1)->setCurrentIndex(1);
        // Combo boxes 2 to 5 hold the channels of the four windows, at first 1 to 4, so this
        // changes the last one and gives 1, 2, 3, 700 below.
        dialog.type(dialog.at<QComboBox>(5), "700");
        // Unlike the settings above, the number of windows is taken over only when the dialog
        // closes; index 1 then becomes "4".
        EXPECT_EQ(config.windowNum, L"1");
        EXPECT_TRUE(dialog.close());
        EXPECT_EQ(config.windowNum, L"4");
    }
    // Reads the settings back from the file, so that the second dialog shows what was saved and
    // not what was left in memory.
    config.Load(CConfigXMLPersistImp(), 0);  // the next start
    EXPECT_EQ(config.windowChannels[4], (std::vector<std::wstring>{L"1", L"2", L"3", L"700"}));
    Dialog dialog;
    EXPECT_TRUE(dialog.isOn("Track Line"));
    EXPECT_FALSE(dialog.isOn("Rule Line"));
    EXPECT_FALSE(dialog.isOn("Clean Index Files"));
    EXPECT_EQ(dialog.at<QComboBox>(0)->currentIndex(), 1);
    EXPECT_EQ(dialog.at<QLineEdit>(0)->text().toStdWString(), testkit::wide(folder / "pictures/"));
    dialog.click("Map");
    EXPECT_TRUE(dialog.isOn("GoogleOffLineMap"));
    EXPECT_FALSE(dialog.isOn("BaiduMap"));
    EXPECT_TRUE(dialog.isOn("GPS Switch"));
    dialog.click("Window");
    EXPECT_EQ(dialog.at<QComboBox>(1)->currentIndex(), 1);
    EXPECT_EQ(dialog.at<QComboBox>(5)->currentText(), "700");
}

TEST_F(Settings, TypedFolders) {
    const std::string root = folder.path().string() + "/";
    const std::string before = root + "before/";
    std::ofstream(folder / "file") << "x";
    // The length includes root, which must not be longer, or the subtraction would wrap around.
    // With the slash that is added, 199 typed characters make 200 and pass; 200 would make 201 and
    // are refused.
    const auto ofLength = [&](std::size_t length) { return root + std::string(length - root.size(), 'd'); };
    struct Case {
        std::string typed;
        std::string stored;
        const wchar_t* told;
    };
    Dialog dialog;
    for (const Case& c :
         {Case{root + "new\\folder", root + "new/folder/", L""}, Case{root + "dots.", root + "dots./", L""},
          Case{"relative", root + "relative/", L""}, Case{ofLength(199), ofLength(199) + "/", L""},
          Case{ofLength(200), before, L"The path is too long. Please select again!"},
          Case{"", before, L"The path can not be empty!"},
          Case{root + "file", before, L"The path is invalid"}, Case{"~/Pics", before, L"The path is invalid"},
          Case{"/proc/below", before, L"The path is invalid"}}) {
        SCOPED_TRACE(c.typed);
        // Each case starts from the same stored folder, so a refused entry has to leave the
        // setting alone and bring this folder back into the field.
        config.VideoPath = testkit::wide(fs::path(before));
        auto* const field = dialog.at<QLineEdit>(1);
        EXPECT_EQ(dialog.told([&] { dialog.type(field, QString::fromStdString(c.typed)); }),
                  GetLangText(c.told));
        EXPECT_EQ(fs::path(config.VideoPath), c.stored);
        EXPECT_EQ(field->text().toStdString(), c.stored);
        // An accepted folder has been created by now. "before/" is not created by anyone, so a
        // refused entry leaves no folder there.
        EXPECT_EQ(fs::is_directory(c.stored), c.stored != before);
    }
    // Taken literally, "~/Pics" is a relative path and would have made a folder named "~" in the
    // current one.
    EXPECT_FALSE(fs::exists("~"));
}

TEST_F(Settings, ChosenFolders) {
    config.softwareuse = L"0";
    const std::string root = folder.path().string() + "/";
    Dialog dialog;
    dialog.click("Map");
    const auto browse = [&](int button, const std::string& name) {
        fs::create_directories(root + name);
        return dialog.told([&] { dialog.browse(button); }, root + name);
    };
    // The order in which browse() counts the buttons.
    enum { snapshots, videos, map };
    EXPECT_EQ(browse(videos, "a#b"), L"");
    EXPECT_EQ(fs::path(config.VideoPath), root + "a#b/");
    EXPECT_EQ(browse(map, "a#b"), GetLangText(L"Can't have a # in the path. Please select again!"));
    EXPECT_EQ(browse(map, "tiles"), L"");
    EXPECT_EQ(browse(map, std::string(200, 'd')), GetLangText(L"The path is too long. Please select again!"));
    EXPECT_EQ(fs::path(config.MapPath), root + "tiles/");
}

TEST_F(Settings, OfTheMapHoldAtOnce) {
    config.softwareuse = L"0";
    Dialog dialog;
    StandInPage& page = dialog.showMap();
    dialog.click("Map");
    dialog.click("GoogleOffLineMap");
    EXPECT_EQ(page.Calls(), "load GoogleOffLine.html");
    // Plays the end of the loading and drops what was called on it. Choosing the same map again
    // must then not load the page anew.
    page.whenLoaded();
    page.Calls();
    dialog.click("GoogleOffLineMap");
    EXPECT_EQ(page.Calls(), "");
    dialog.told([&] { dialog.browse(2); }, folder.path());
    // The new folder reaches the page without closing the dialog, with the slash at its end.
    EXPECT_EQ(page.Calls(), "|SetMapPath(\"file://" + folder.path().string() + "/\")");
}

TEST_F(Settings, WindowsNeedChannelsOfTheirOwn) {
    Dialog dialog;
    dialog.click("Window");
    dialog.at<QComboBox>(1)->setCurrentIndex(1);
    // The second window gets the channel that the third already has. Closing is refused, and the
    // field goes back to its "2".
    dialog.type(dialog.at<QComboBox>(3), "3");
    EXPECT_EQ(dialog.told([&] { EXPECT_FALSE(dialog.close()); }),
              GetLangText(L"There are same channel,this change is invalid..."));
    EXPECT_EQ(dialog.at<QComboBox>(3)->currentText(), "2");
    // These are refused as soon as the field is left, not only on closing, and the old channel
    // returns. That is why the dialog can close without a message afterwards.
    for (const char* typed : {"0", "1025", ""}) {
        EXPECT_NE(dialog.told([&] { dialog.type(dialog.at<QComboBox>(2), typed); }), L"");
        EXPECT_EQ(dialog.at<QComboBox>(2)->currentText(), "1") << typed;
    }
    EXPECT_EQ(dialog.told([&] { EXPECT_TRUE(dialog.close()); }), L"");
}

TEST_F(Settings, TellWhenTheyCannotBeSaved) {
    Dialog dialog;
    // A folder in the place of the file makes saving fail. The dialog tells this and closes all
    // the same.
    fs::create_directory("config.xml");
    EXPECT_EQ(dialog.told([&] { EXPECT_TRUE(dialog.close()); }),
              GetLangText(L"The settings could not be saved."));
}

}  // namespace
