#include "desktop/base/KWStreamConvert.h"
#include "desktop/map/MapDlg.h"

#include <QAbstractButton>
#include <filesystem>
#include <fstream>
#include <thread>

#include "desktop/base/AppConfig.h"
#include "desktop/map/tests/StandInPage.h"
#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"

// The map without its web engine: what the page would be told.

namespace {

VEXO_MODULE::VideoGPS At(double longitude, double latitude) {
    VEXO_MODULE::VideoGPS gps{};
    gps.longitude = static_cast<std::int32_t>(longitude * 3'600'000);
    gps.latitude = static_cast<std::int32_t>(latitude * 3'600'000);
    return gps;
}

class MapDlg : public testkit::QtTest {
protected:
    MapDlg() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        config.MapType = 0;
        config.MapPath = L"/a \"b\"\\c/";
        MakeDialog();
    }

    void MakeDialog() {
        dialog =
            std::make_unique<CMapDlgEventImp>(nullptr, [this](QWidget*, std::function<void()> whenLoaded) {
                return page = new StandInPage(std::move(whenLoaded));
            });
    }

    void Show() {
        dialog->Show();
        page->whenLoaded();
        page->Calls();
    }
    void Click(const char* text) {
        for (auto* const each : static_cast<QWidget*>(dialog->GetUIWnd())->findChildren<QAbstractButton*>())
            if (each->text() == text || each->toolTip() == text) return each->click();
        ADD_FAILURE() << "no " << text;
    }

    CAppConfig& config = *CAppConfig::GetInstance();
    std::unique_ptr<CMapDlgEventImp> dialog;
    StandInPage* page = nullptr;
};

TEST_F(MapDlg, DrawsTheTrackPointByPoint) {
    dialog->AddTrackPoint(At(1, 1));
    dialog->ClearTrack();
    EXPECT_EQ(page, nullptr);  // nobody has wanted to see it
    Show();

    struct Case {
        const char* name;
        VEXO_MODULE::VideoGPS gps;
        const char* calls;
    };
    VEXO_MODULE::VideoGPS halfRound = At(180, 10), more = halfRound;
    ++more.longitude;
    for (const Case& c : {Case{"no position yet", At(0, 0), ""},
                          {"the first", At(11.5, 48.1), "|AddPoint(11.500000, 48.100000)"},
                          {"nearly the same", At(11.50003, 48.1), ""},
                          {"a little on", At(11.50005, 48.1), "|AddPoint(11.500050, 48.100000)"},
                          {"too far north", At(10, 89.1), ""},
                          {"nearly", At(10, 89.0997), "|AddPoint(10.000000, 89.099700)"},
                          {"south", At(10, 150), "|AddPoint(10.000000, -30.000000)"},
                          {"half round the world", halfRound, "|AddPoint(180.000000, 10.000000)"},
                          {"and a little more", more, "|AddPoint(-180.000000, 10.000000)"}}) {
        SCOPED_TRACE(c.name);
        dialog->AddTrackPoint(c.gps);
        EXPECT_EQ(page->Calls(), c.calls);
    }

    std::thread([this] { dialog->AddTrackPoint(At(5, 5)); }).join();
    EXPECT_EQ(page->Calls(), "");
    QApplication::processEvents();
    EXPECT_EQ(page->Calls(), "|AddPoint(5.000000, 5.000000)");

    Click("Clear");
    dialog->AddTrackPoint(At(5, 5));  // the car stands
    EXPECT_EQ(page->Calls(), "|Clear()|AddPoint(5.000000, 5.000000)");
    Click("Close");
    dialog->AddTrackPoint(At(6, 6));
    EXPECT_EQ(page->Calls(), "");
    dialog->Show();
    EXPECT_EQ(page->Calls(), "|Clear()");
}

TEST_F(MapDlg, ShowsAStartPositionInPlaceOfTheTrack) {
    dialog->ShowStartPosition(At(1, 2));  // nobody asked for it
    EXPECT_EQ(page, nullptr);
    dialog->ExpectStartPosition(true);
    dialog->ShowStartPosition(At(1, 2));
    EXPECT_TRUE(static_cast<QWidget*>(dialog->GetUIWnd())->isVisible());
    dialog->AddTrackPoint(At(3, 4));
    page->whenLoaded();
    EXPECT_EQ(page->Calls(),
              "load GoogleOffLine.html|SetMapPath(\"file:///a%20%22b%22%5Cc/\")|SetMode(0)"
              "|Postion(1.000000, 2.000000)");
    dialog->ExpectStartPosition(false);
    dialog->AddTrackPoint(At(3, 4));
    EXPECT_EQ(page->Calls(), "|AddPoint(3.000000, 4.000000)");
}

TEST_F(MapDlg, LoadsThePageOfEachTypeOfMap) {
    struct File {
        explicit File(const char* name, const char* text)
            : path(std::filesystem::path(KW_SOFT_BASE::ToUtf8(GetAppPath())) / name) {
            std::ofstream(path) << text;
        }
        ~File() { std::filesystem::remove(path); }
        const std::filesystem::path path;
    };
    Show();
    Click("MapActive");
    Click("MapActive");  // it stays chosen
    EXPECT_EQ(page->Calls(), "|SetMode(1)|SetMode(1)");
    const auto load = [this](int type) {
        config.MapType = type;
        dialog->SetMapType(type);
        page->whenLoaded();
        return page->Calls();
    };
    const std::string offline = "load GoogleOffLine.html|SetMapPath(\"file:///a%20%22b%22%5Cc/\")|SetMode(1)";
    EXPECT_EQ(load(2), offline);
    {
        const File online("GoogleOnlineMap.html", ""), service("Baidu.html", "");
        EXPECT_EQ(load(1), "load GoogleOnlineMap.html|SetLangID(0)" + offline.substr(23));
        EXPECT_EQ(load(2), "load Baidu.html|SetMode(1)");
        dialog->SetMapPath(L"/other/");
        dialog->EndTrack();
        EXPECT_EQ(page->Calls(), "");
    }
    EXPECT_EQ(load(0), offline);
    dialog->SetMapPath(L"/other/");
    dialog->EndTrack();
    EXPECT_EQ(page->Calls(), "|SetMapPath(\"file:///other/\")|Clear()");

    // The offline map alone needs the table of cities, and begins anew with each record. It is that map, too,
    // when another one is set and its page is missing.
    const File table("City.dat", "0,city,110,30,1,2\n");
    MakeDialog();
    dialog->Show();
    const auto draw = [&](int type) {
        load(type);
        dialog->AddTrackPoint(At(110, 30));
        dialog->EndTrack();
        return page->Calls();
    };
    EXPECT_EQ(draw(0), "|AddPoint(109.000000, 28.000000)|Clear()");
    EXPECT_EQ(draw(2), "|AddPoint(109.000000, 28.000000)|Clear()");
    const File service("Baidu.html", "");
    EXPECT_EQ(draw(2), "|AddPoint(110.000000, 30.000000)");
}

TEST_F(MapDlg, LivesWithoutAWebEngine) {
    CMapDlgEventImp without(nullptr, [](QWidget*, const auto&) { return nullptr; });
    without.Show();
    without.AddTrackPoint(At(1, 2));
    without.SetMapType(1);
    without.SetMapPath(L"/");
}

}  // namespace
