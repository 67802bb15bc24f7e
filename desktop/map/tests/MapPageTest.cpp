// The offline map as it comes onto the screen.

#include <QImage>
#include <QTimer>
#include <filesystem>

#include "desktop/base/AppConfig.h"
#include "desktop/map/MapHtmlView.h"
#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

constexpr QRgb kWay = 0xff1f6fd0, kStart = 0xff1d9a4a, kSea = 0xff336699;

class MapPage : public testkit::QtTest {
protected:
    MapPage() {
        PrepareWebViews();
        BindKWApplication(qApp);
    }

    // What stands on the screen may change without any event.
    template <typename Condition>
    void Wait(Condition condition) {
        QTimer ticks;
        ticks.start(100);  // more often would keep the engine from its work
        runUntil(condition);
    }
    // How many points have this colour.
    static int Count(QWidget& view, QRgb colour) {
        const QImage picture = view.grab().toImage().convertToFormat(QImage::Format_RGB32);
        int count = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x) count += picture.pixel(x, y) == colour;
        return count;
    }
};

TEST_F(MapPage, ShowsTheWayOnItsPictures) {
    const testkit::TempFolder folder;
    const std::filesystem::path pictures = folder / "the \"map\" \\ 5%";
    std::filesystem::create_directories(pictures / "14/8192");  // coarser than the map is at first
    QImage sea(256, 256, QImage::Format_RGB32);
    sea.fill(kSea);
    ASSERT_TRUE(sea.save(QString::fromStdString(pictures / "14/8192/8191.png")));
    CAppConfig::GetInstance()->MapPath = testkit::wide(pictures) + L"/";

    IWebView* page = nullptr;
    QMapHtmlView view(nullptr, 0, [&page](QWidget* parent, std::function<void()> whenLoaded) {
        return page = CreateWebView(parent, std::move(whenLoaded));
    });
    ASSERT_NE(page, nullptr);
    view.resize(500, 400);
    view.show();
    view.AddPoint(0.01, 0.01);
    Wait([&] { return Count(view, kStart) > 50 && Count(view, kSea) > 10'000; });
    EXPECT_LT(Count(view, kWay), 50);
    view.AddPoint(0.015, 0.005);
    view.AddPoint(0.02, 0.01);
    Wait([&] { return Count(view, kWay) > 500; });
    page->Run("document.title = JSON.stringify(track)");
    Wait([&] { return page->GetWidget().property("title") == "[[0.01,0.01],[0.015,0.005],[0.02,0.01]]"; });
    view.Clear();
    Wait([&] { return Count(view, kWay) == 0 && Count(view, kStart) == 0; });

    // Play has jumped: both places, and no way between them.
    view.AddPoint(0.01, 0.01);
    view.AddPoint(0.03, 0.01);
    page->Run("zoom = 13; refresh()");
    Wait([&] { return Count(view, kWay) > 50 && Count(view, kStart) > 50; });
    EXPECT_LT(Count(view, kWay), 200);
}

}  // namespace
