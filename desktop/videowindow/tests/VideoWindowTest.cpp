/*
 * Checks a video window with events made by hand and pixels drawn from the widget, not read from
 * the screen. The fixture opens an 800 x 800 host around a single window; press, move and release
 * send Qt events straight to the child under a point, the sink notes what is told, and pixel draws
 * one point of the host. The events are handled before these helpers return, so the sink can be
 * read at once. Where a picture may come later, runUntil waits for it.
 */
#include <pthread.h>

#include <QMetaObject>
#include <QMouseEvent>
#include <QPointer>
#include <QToolTip>
#include <QWidget>
#include <QWindow>
#include <atomic>
#include <cmath>
#include <system_error>
#include <thread>

#include "desktop/uiframework/KWSkin.h"
#include "desktop/videowindow/tests/VideoPictures.h"
#include "desktop/videowindow/tests/VideoWindowSink.h"
#include "testkit/QtTest.h"

namespace {

// A picture in one grey, and the level at which it stands on the screen.
RENDER_VIDEOINFO grey(int level) {
    // With 128 in both colour planes and full range, level 50 comes out as qRgb(50, 50, 50).
    RENDER_VIDEOINFO picture = plain({static_cast<std::uint8_t>(level), 128, 128});
    picture.picture.fullRange = true;
    return picture;
}

class VideoWindow : public testkit::QtTest {
protected:
    VideoWindow() { open(VIDEOWINDOW_PLAY); }

    // Can be called again for another mode: the former host goes with its children, and window
    // then points to the new one.
    void open(VIDEOWINDOWMODE mode) {
        delete host;
        host = new QWidget;
        host->resize(800, 800);
        window = CreateKWVideoWindow(mode, &sink, 4, 4);
        window->Create(L"", {0, 0, 800, 800}, host, 411);
        host->show();
        runUntil([this] { return host->windowHandle()->isExposed(); });
        sink.said();
    }
    // A lone window's picture begins at this distance from the host's corner.
    static constexpr int kEdge = 5;
    void mouse(QEvent::Type type, QPoint at, Qt::MouseButton button, Qt::MouseButtons buttons) {
        QWidget* const target = host->childAt(at);
        QMouseEvent event(type, target->mapFrom(host, at), host->mapToGlobal(at), button, buttons, {});
        QApplication::sendEvent(target, &event);
    }
    void press(QPoint at) { mouse(QEvent::MouseButtonPress, at, Qt::LeftButton, Qt::LeftButton); }
    // No button is reported even between press and release, so a drag works only if the window
    // remembers the press.
    void move(QPoint at) { mouse(QEvent::MouseMove, at, Qt::NoButton, {}); }
    void release(QPoint at) { mouse(QEvent::MouseButtonRelease, at, Qt::LeftButton, {}); }
    QRgb pixel(QPoint at) const { return host->grab({at, QSize(1, 1)}).toImage().pixel(0, 0); }

    VideoWindowSink sink;
    // Becomes null once the host is deleted, so a test may delete it early and the destructor then
    // does nothing more.
    QPointer<QWidget> host;
    CKWVideoWindow* window = nullptr;

    ~VideoWindow() override { delete host; }
};

TEST_F(VideoWindow, ButtonsInTheCornerTellWhatTheyDo) {
    ImageVideoWindowStyle style;
    style.buttonSize = L"20,20";
    window->SetSkin(&style);
    window->SetSubWinVideoByIndex(0, 1);
    // Buttons 20 wide have their middles 10, 30 and 50 from the picture's right edge; the first is
    // at x = 800 - 5 - 10 = 785.
    for (const auto& [fromRight, text] : {std::pair{10, "Close"}, {30, "Save the picture"}, {50, "Drag"}}) {
        const QPoint at(800 - kEdge - fromRight, kEdge + 10);
        move(at);
        QWidget* const target = host->childAt(at);
        QHelpEvent event(QEvent::ToolTip, target->mapFrom(host, at), host->mapToGlobal(at));
        QApplication::sendEvent(target, &event);
        EXPECT_EQ(QToolTip::text(), text);
    }
}

TEST_F(VideoWindow, AnswersByIndexAndId) {
    EXPECT_EQ(window->GetCurrentSubWinCount(), 1);
    EXPECT_EQ(window->GetSubWinIDByIndex(1), -1);
    // The answer is the window count of the layout chosen: 10 leads to 13 and 26 to 36. 17 leads
    // to 25, past the layout of 20; 40 and -1 give 4 and 0.
    const std::pair<int, int> cases[] = {{0, 0},   {1, 1},   {2, 4},   {4, 4},   {5, 6},   {8, 8},  {9, 9},
                                         {10, 13}, {14, 16}, {17, 25}, {26, 36}, {36, 36}, {40, 4}, {-1, 0}};
    for (const auto& [wanted, count] : cases) EXPECT_EQ(window->SHowSubWinAtLeast(wanted), count) << wanted;

    EXPECT_EQ(window->SetDefaultLayout(LAYOUT_25, nullptr), 1);
    EXPECT_EQ(window->GetCurrentSubWinCount(), 25);
    EXPECT_EQ(window->GetSubWinIDByIndex(15), 15);
    // Made with 4 x 4, the window has ids 0 to 15, so the places of this layout from 16 on have
    // none.
    EXPECT_EQ(window->GetSubWinIDByIndex(16), -1);
    EXPECT_EQ(window->SetFocusSubWin(16), 0);
    EXPECT_EQ(window->SetFocusSubWin(15), 1);
    sink.said();
    // The focus was on 15, which the smaller layout lacks, so it falls back to 0, and that is told
    // before the layout.
    EXPECT_EQ(window->SetDefaultLayout(LAYOUT_4, nullptr), 1);
    EXPECT_EQ(sink.said(), "focus 0 15; layout");

    int width = 1, height = 1;
    window->GetSubWinSize(99, width, height);
    EXPECT_EQ(width + height, 0);
    window->GetSubWinSize(0, width, height);
    EXPECT_GT(width, 300);

    for (const char* text : {static_cast<const char*>(nullptr), "", "nonsense"})
        EXPECT_EQ(window->SetDefaultLayout(LAYOUT_CUSTOM, text), 0);
    std::string text(1000, 'x');
    ASSERT_EQ(window->GetLayout(text.data(), 1000), 1);
    // GetLayout ends the text with a zero among the x, and that zero counts: room for length
    // characters is too little, length + 1 is enough.
    const int length = static_cast<int>(std::strlen(text.c_str()));
    EXPECT_EQ(window->GetLayout(text.data(), length), 0);
    EXPECT_EQ(window->GetLayout(text.data(), length + 1), 1);
    EXPECT_EQ(window->SetDefaultLayout(LAYOUT_CUSTOM, text.c_str()), 1);
    EXPECT_EQ(window->GetCurrentSubWinCount(), 4);
}

TEST_F(VideoWindow, KeepsTheProportionsItIsTold) {
    const auto size = [this] {
        std::pair<int, int> size;
        window->GetSubWinSize(0, size.first, size.second);
        return size;
    };
    const auto [all, same] = size();
    EXPECT_EQ(all, same);
    window->SetSubWinProportion(2, 1, -1);
    EXPECT_EQ(size(), std::pair(all, all / 2));
    window->SetSubWinProportion(0, 0, 0);
    window->SetOriginalProportion(1);
    const RENDER_VIDEOINFO picture = quarters({kRed, kRed, kRed, kRed}, 64, 16);
    window->RenderOffScreenSurface(0, &picture, 0, 0);
    // The picture is there but its video isn't shown yet, so the square stays; after that 64 x 16
    // makes it 4:1.
    EXPECT_EQ(size(), std::pair(all, all));
    window->SetSubWinVideoByID(0, 1);
    EXPECT_EQ(size(), std::pair(all, all / 4));
}

TEST_F(VideoWindow, ShowsPicturesAsTheCameraSawThem) {
    window->SetOriginalProportion(1);
    window->SetSubWinVideoByID(0, 1);
    const auto shape = [this] {
        int width = 0, height = 0;
        window->GetSubWinSize(0, width, height);
        return 1.0 * width / height;
    };
    // 704 x 576 is 1.22 by its pixels but wanted as 4:3. What the stream tells is the shape of the
    // whole picture, not of a pixel, and it goes first, unless it is as far off as 1000 x 1. 960 x
    // 1080 counts with twice its width: 1920 / 1080 = 16:9.
    const struct {
        int width, height;
        QSize told;  // by the stream
        double wanted;
    } cases[] = {{1280, 720, {}, 16 / 9.},
                 {704, 576, {}, 4 / 3.},
                 {704, 576, {16, 9}, 16 / 9.},
                 {704, 576, {4, 3}, 4 / 3.},
                 {704, 288, {}, 4 / 3.},
                 {352, 288, {}, 4 / 3.},
                 {720, 480, {}, 4 / 3.},
                 {960, 576, {}, 4 / 3.},
                 {640, 480, {}, 4 / 3.},
                 {960, 540, {}, 16 / 9.},
                 {512, 512, {}, 1.},
                 {512, 512, {1000, 1}, 1.},  // damaged
                 // Every other column of widescreen cameras.
                 {960, 1080, {}, 16 / 9.},
                 {640, 720, {}, 16 / 9.},
                 // Turned.
                 {576, 704, {}, 3 / 4.},
                 {576, 704, {9, 16}, 9 / 16.},
                 {1080, 960, {}, 9 / 16.}};
    for (const auto& [width, height, told, wanted] : cases) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", told " << told.width());
        RENDER_VIDEOINFO picture = quarters({kRed, kRed, kRed, kRed}, width, height);
        picture.picture.shapeWidth = std::max(told.width(), 0);
        picture.picture.shapeHeight = std::max(told.height(), 0);
        window->RenderOffScreenSurface(0, &picture, 0, 0);
        EXPECT_NEAR(shape(), wanted, 0.01);
        window->SetSubWinFishEyeMode(0, 1);  // flat views are wanted as large as the whole window
        EXPECT_NEAR(shape(), 1, 0.01);
        window->SetSubWinFishEyeMode(0, 0);
        EXPECT_NEAR(shape(), wanted, 0.01);
    }
}

// Programs run out of address space before they run out of memory: each thread takes much of it.
TEST_F(VideoWindow, ShowsPicturesWhereNoThreadCanBegin) {
    constexpr std::size_t kTooMuch = std::size_t{1} << 48;
    pthread_attr_t usual, none;
    ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
    pthread_attr_init(&none);
    ASSERT_EQ(pthread_attr_setstacksize(&none, kTooMuch), 0);
    ASSERT_EQ(pthread_setattr_default_np(&none), 0);
    // Proves the premise: if a thread could still begin, the rest would show nothing.
    EXPECT_THROW(std::jthread([] {}), std::system_error);
    window->SetSubWinVideoByID(0, 1);
    for (const int level : {50, 100}) {
        const RENDER_VIDEOINFO picture = grey(level);
        window->RenderOffScreenSurface(0, &picture, 0, 0);
        runUntil([&] { return pixel({400, 400}) == qRgb(level, level, level); });
    }
    EXPECT_EQ(pthread_setattr_default_np(&usual), 0);
}

TEST_F(VideoWindow, LetsALayoutBeDesigned) {
    open(VIDEOWINDOW_DESIGN);
    EXPECT_EQ(window->GetVideoWindowMode(), VIDEOWINDOW_DESIGN);
    window->SetRows(2);
    window->SetColumns(2);
    EXPECT_EQ(sink.said(), "layout; layout");
    // On the line between the two left cells: the click joins them, and four windows become three.
    // In this mode the sink hears of the layout, not of the button.
    move({200, 400});
    press({200, 400});
    release({200, 400});
    EXPECT_EQ(sink.said(), "layout");
    EXPECT_EQ(window->GetCurrentSubWinCount(), 3);
    EXPECT_EQ(window->GetSubWinIDByIndex(0), -1);
    EXPECT_EQ(window->IsZooming(), 0);
}

TEST_F(VideoWindow, SplitsAPicture) {
    window->SetInnerSplitMode(INNER_SPLIT_FIVE, 0);
    EXPECT_EQ(sink.said(), "split 0");
    CKWRect rects[5];
    window->GetInnerSplitRect(0, rects);
    int side = 0;
    window->GetSubWinSize(0, side, side);
    const int third = side / 3;
    // The numbers are left, top, right and bottom, in whole thirds: the first part is at the upper
    // right, the fifth at the lower right.
    EXPECT_EQ(rects[0], CKWRect(2 * third, 0, 3 * third, third));
    EXPECT_EQ(rects[4], CKWRect(2 * third, 2 * third, 3 * third, 3 * third));
    window->SetInnerSplitMode(INNER_SPLIT_THREE, 0);
    window->GetInnerSplitRect(0, rects);
    EXPECT_EQ(rects[0], CKWRect(side / 2, 0, side / 2 * 2, side / 2));
    // It held the fourth part of the split into five until now, so the call must have emptied it.
    EXPECT_TRUE(rects[3].IsRectNull());
}

// A circle of 200 around 500, 500, on a picture of 1000 x 1000.
FISHEYE_VIDEO_REGION circle(int flag) {
    FISHEYE_SUBWIN_REGION region;
    region.colour = 0x00FF00;
    region.left = region.top = 300;
    region.right = region.bottom = 700;
    for (std::size_t i = 0; i < region.outline.size(); ++i) {
        const double angle =
            2 * M_PI * static_cast<double>(i) / static_cast<double>(region.outline.size() - 1);
        region.outline[i] = {500 + static_cast<int>(200 * std::cos(angle)),
                             500 + static_cast<int>(200 * std::sin(angle))};
    }
    // 1000 x 1000 is the scale of the coordinates, not the size of the picture the test sends: 700
    // lands at 0.7 of the window. The 6 comes back in the gestures as the kind of region.
    return {1000, 1000, 0, 0, 0, flag, 6, {region}};
}

TEST_F(VideoWindow, ReportsGesturesOverAFisheye) {
    const RENDER_VIDEOINFO picture = grey(0), overview = grey(50);
    FISHEYE_VIDEO_REGION regions = circle(0);
    // All of it can come before the video is shown.
    window->SetSubWinFishEyeMode(0, 1);
    EXPECT_EQ(window->SetFeRegionLocal(0, &regions), 1);
    EXPECT_EQ(window->SetFeRegionLocal(77, &regions), 0);
    window->RenderOffScreenSurfaceFE(0, &picture, 0, 0, &overview);
    window->SetSubWinVideoByID(0, 1);
    window->SetFrameZoomMode(1);

    int side = 0;
    window->GetSubWinSize(0, side, side);
    const auto at = [side](double x, double y) {
        return QPoint(kEdge + static_cast<int>(side * x), kEdge + static_cast<int>(side * y));
    };
    EXPECT_EQ(pixel(at(0.7, 0.5)), qRgb(0, 255, 0));
    EXPECT_EQ(pixel(at(0.1, 0.1)), qRgb(0, 0, 0));

    // 0.5, 0.4 is 0.1 from the middle, inside the circle of 0.2, so the gesture names region 0.
    // The later press at 0.1, 0.1 lies outside and gives -1.
    press(at(0.5, 0.4));
    sink.said();
    move(at(0.6, 0.8));
    EXPECT_EQ(sink.said(), "eptz 0 6 0 0");
    const FISHEYE_EPTZ_INFO& got = sink.gesture;
    EXPECT_EQ(QPoint(got.pressX, got.pressY), at(0.5, 0.4) - QPoint(kEdge, kEdge));
    EXPECT_EQ(QPoint(got.currentX, got.currentY), at(0.6, 0.8) - QPoint(kEdge, kEdge));
    EXPECT_EQ(got.right, side);
    EXPECT_NEAR(got.centreX, side / 2, 1);
    release(at(0.6, 0.8));
    EXPECT_EQ(window->IsZooming(), 0);
    press(at(0.1, 0.1));
    sink.said();
    move(at(0.2, 0.2));
    EXPECT_EQ(sink.said(), "eptz 0 6 -1 0");
    release(at(0.2, 0.2));

    // On the overview, which the pointer brings up in the middle third.
    regions = circle(1);
    window->SetFeRegionLocal(0, &regions);
    EXPECT_EQ(pixel(at(0.5, 0.4)), qRgb(0, 0, 0));
    move(at(0.5, 0.5));
    // The overview spans 1/3 to 2/3, so 0.37 lies just inside it. The circle shrinks with it: its
    // right end goes from 0.7 to 1/3 + 0.7 / 3 = 0.57.
    EXPECT_EQ(pixel(at(0.5, 0.37)), qRgb(50, 50, 50));
    EXPECT_EQ(pixel(at(1. / 3 + 0.7 / 3, 0.5)), qRgb(0, 255, 0));

    // The next video in this window is a plain one.
    window->SetSubWinVideoByID(0, 0);
    window->RenderOffScreenSurface(0, &overview, 0, 0);
    window->SetSubWinVideoByID(0, 1);
    press(at(0.1, 0.1));
    move(at(0.5, 0.5));
    release(at(0.5, 0.5));
    EXPECT_EQ(window->IsZooming(), 1);
    EXPECT_EQ(pixel(at(0.9, 0.9)), qRgb(50, 50, 50));

    // It jumps far away, and is to be seen there as before.
    const RENDER_VIDEOINFO none;
    // An empty picture is accepted and blackens the window, but the zoom stays.
    EXPECT_EQ(window->RenderOffScreenSurface(0, &none, 0, 0), 1);
    EXPECT_EQ(pixel(at(0.9, 0.9)), qRgb(0, 0, 0));
    EXPECT_EQ(window->IsZooming(), 1);
}

// Layouts change and videos end while pictures come from many threads, as players send them: each waits until
// its picture was taken.
TEST_F(VideoWindow, ShowsTheNewestPictureOfEachPlayer) {
    constexpr int kPlayers = 16;
    constexpr int kPictures = 30;
    QObject gui;
    std::array<int, kPlayers> newest{};
    std::atomic<int> running = kPlayers;
    std::atomic<bool> endless = false;
    const auto play = [&](int id) {
        for (int i = 1; i <= kPictures || endless; ++i) {
            const int level = (id * 7 + i * 3) % 200;
            // Runs in the test's thread, so newest needs no lock, and host can't vanish between
            // the check and the call.
            const auto show = [&, id, level, picture = grey(level)] {
                if (host && window->RenderOffScreenSurface(id, &picture, 0, 0))
                    newest[static_cast<std::size_t>(id)] = level;
            };
            // gui belongs to the test's thread, and the player waits until show has run there. If
            // that thread stopped handling events, the players would hang.
            QMetaObject::invokeMethod(&gui, show, Qt::BlockingQueuedConnection);
        }
        --running;
    };
    std::vector<std::jthread> players;
    const auto start = [&] {
        // Set before a thread starts, or the 0 left from the last run would end the waiting loops
        // at once. clear joins the former threads, which works only because they have sent their
        // last picture.
        running = kPlayers;
        players.clear();
        for (int id = 0; id < kPlayers; ++id) players.emplace_back(play, id);
    };

    start();
    for (int step = 0; running; ++step) {
        window->SetDefaultLayout(static_cast<LAYOUT_TYPE>(step % LAYOUT_CUSTOM), nullptr);
        const int id = step % kPlayers;
        const bool video = step % 3 != 0;
        window->SetSubWinVideoByID(id, video);
        if (!video) newest[static_cast<std::size_t>(id)] = 0;  // its picture is gone, too
        QApplication::processEvents(QEventLoop::AllEvents);
    }
    window->SetDefaultLayout(LAYOUT_16, nullptr);
    for (int id = 0; id < kPlayers; ++id) {
        window->SetSubWinVideoByID(id, 1);
        const QPoint place(id % 4 * 200 + 100, id / 4 * 200 + 150);
        const int level = newest[static_cast<std::size_t>(id)];
        runUntil([&] { return pixel(place) == qRgb(level, level, level); });
    }

    endless = true;
    start();
    for (int i = 0; i < 100; ++i) QApplication::processEvents(QEventLoop::AllEvents);
    // Players are still sending: pictures that arrive from now on find host null and leave window
    // alone.
    delete host;
    for (int i = 0; i < 100; ++i) QApplication::processEvents(QEventLoop::AllEvents);
    // Players past kPictures stop after their current picture, which may still be waiting for this
    // thread, so events must be handled until running is 0.
    endless = false;
    while (running) QApplication::processEvents(QEventLoop::AllEvents);
}

}  // namespace
