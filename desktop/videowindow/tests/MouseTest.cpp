/*
 * Plays a user's hand on a full-screen window divided into two by two. Pointer commands go in
 * through input; the tests then wait for what the sink hears and for colours read from the screen.
 * Both come later than the command, so gestures are followed by runUntil before anything is
 * compared. The sink collects text until said empties it, which is why old events are dropped
 * before some gestures. Places are given as a window index and fractions, which at turns into
 * pixels.
 */
#include <QWidget>
#include <array>
#include <cmath>

#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/videowindow/tests/VideoPictures.h"
#include "desktop/videowindow/tests/VideoWindowSink.h"
#include "testkit/DesktopTest.h"

namespace {

// The video window as the program uses it, on a screen, with a real mouse.
class VideoWindowMouse : public testkit::DesktopTest {
protected:
    VideoWindowMouse() {
        ImageVideoWindowStyle style;
        style.buttonSize = L"20,20";
        window->SetSkin(&style);
        host.showFullScreen();
        // at counts in halves of 1280 x 720, and the pointer has to meet this window, so nothing
        // may start before size and activation are settled.
        runUntil([this] { return host.isActiveWindow() && host.size() == QSize(1280, 720); });
        window->Create(L"VideoWindow", {0, 0, 1280, 720}, &host, 411);
        window->EableSubWinExchange(0);
        window->SetDefaultLayout(LAYOUT_4, nullptr);
        window->SetFrameZoomMode(1);
        sink.said();
    }

    // A place in the window with this index, from 0 to 1.
    QPoint at(int index, double x, double y) const {
        // Index 3 at 0.5, 0.5 gives (1 + 0.5) * 640 = 960 and (1 + 0.5) * 360 = 540. This holds
        // only for two columns and two rows.
        return {static_cast<int>(((index % 2) + x) * 640), static_cast<int>(((index / 2) + y) * 360)};
    }
    void mouse(QPoint to, const QString& then = "") {
        input(QString("mousemove %1 %2 %3").arg(to.x()).arg(to.y()).arg(then).trimmed());
    }
    void drag(QPoint from, QPoint to) {
        // The stop halfway gives a move with the button held before the pointer reaches its goal.
        const QPoint middle = (from + to) / 2;
        mouse(from, QString("mousedown 1 mousemove %1 %2 mousemove %3 %4 mouseup 1")
                        .arg(middle.x())
                        .arg(middle.y())
                        .arg(to.x())
                        .arg(to.y()));
    }
    // The second click of a double click must tell this.
    void expectDoubleClick(QPoint at, const std::string& all) {
        // The first click has events of its own; they are awaited and thrown away, so that what is
        // compared belongs to the second one.
        sink.said();
        mouse(at, "click 1");
        runUntil([this] { return sink.heard("amplify"); });
        sink.said();
        clickAgain([this] { return sink.heard("amplify"); });
        EXPECT_EQ(sink.said(), all);
    }
    // What stands at these places of the screen: r, g, b, white or something else.
    std::string colours(std::initializer_list<QPoint> places) const {
        const auto picture = screen.read(host.winId());
        std::string result;
        for (const QPoint& place : places) {
            const std::uint8_t* const bgra = picture.at(place.x(), place.y());
            // Red is asked before green and blue, so a mixed colour such as yellow reads as r.
            const bool blue = bgra[0] > 200, green = bgra[1] > 200, red = bgra[2] > 200;
            result += red && green && blue ? 'w' : red ? 'r' : green ? 'g' : blue ? 'b' : '-';
        }
        return result;
    }
    // Of the four quarters of a window.
    void expectColours(int index, const std::string& wanted) {
        runUntil([&] {
            return colours({at(index, 0.2, 0.2), at(index, 0.8, 0.2), at(index, 0.2, 0.8),
                            at(index, 0.8, 0.8)}) == wanted;
        });
    }
    // Told once, and nothing else.
    void expectTold(const char* last, const std::string& all) {
        // The awaited event must be the last one expected: said empties the record, so a later
        // event would be missing here and turn up in the next check.
        runUntil([&] { return sink.heard(last); });
        EXPECT_EQ(sink.said(), all);
    }

    // The sink comes first because the window gets its address; host is destroyed before it, so
    // the sink outlives what hangs on host.
    VideoWindowSink sink;
    QWidget host;
    CKWVideoWindow* window = CreateKWVideoWindow(VIDEOWINDOW_PLAY, &sink, 4, 4);
};

TEST_F(VideoWindowMouse, ShowsOnePictureInEveryWay) {
    const RENDER_VIDEOINFO picture = quarters({kRed, kGreen, kBlue, kWhite});
    EXPECT_EQ(window->RenderOffScreenSurface(1, &picture, 0, 0), 1);
    expectColours(1, "----");
    window->SetSubWinVideoByID(1, 1);
    expectColours(1, "rgbw");

    // A part of the upper right quarter fills the window.
    drag(at(1, 0.6, 0.1), at(1, 0.9, 0.4));
    expectTold("amplify", "focus 1 0; down 1 1; up 1 1; amplify");
    expectColours(1, "gggg");
    EXPECT_EQ(window->IsZooming(), 1);

    // The hand moves on to the one below it.
    mouse(at(1, 0.5, 0.5));
    window->SetFrameZoomMode(0);
    window->SetDragMode(1);
    // The window shows about 0.3 of the picture's height, so a drag over 0.9 of the window moves
    // it by about 0.27. The upper edge goes from 0.1 to 0.37 and then to 0.64; only the second
    // drag brings it past the middle, where white begins.
    for (int i = 0; i < 2; ++i) {
        drag(at(1, 0.5, 0.95), at(1, 0.5, 0.05));
        expectTold("amplify", "down 1 1; up 1 1; amplify");
    }
    expectColours(1, "wwww");
    window->SetDragMode(0);
    window->SetFrameZoomMode(1);

    mouse(at(1, 0.5, 0.5), "click 3");
    expectColours(1, "rgbw");
    EXPECT_EQ(window->IsZooming(), 0);

    // The wheel keeps what is under the pointer.
    sink.said();
    mouse(at(1, 0.2, 0.8), "click --repeat 14 --delay 1 4");
    expectColours(1, "bbbb");
    // More steps back than were made forward: the zoom must stop at the whole picture.
    mouse(at(1, 0.2, 0.8), "click --repeat 40 --delay 1 5");
    expectColours(1, "rgbw");
    runUntil([this] { return !window->IsZooming(); });

    // The whole place, and back.
    expectDoubleClick(at(1, 0.5, 0.5), "double 1 1; placed 1; fill 1 1 1; up 1 1; amplify");
    runUntil([this] { return colours({{100, 100}, {1200, 600}}) == "rw"; });
    expectDoubleClick(at(1, 0.5, 0.5), "double 1 1; placed 1; fill 1 1 0; up 1 1; amplify");
    expectColours(1, "rgbw");
    // Other layouts, and another size.
    window->SetDefaultLayout(LAYOUT_1, nullptr);
    runUntil([this] { return colours({{1200, 600}}) == "-"; });
    EXPECT_EQ(window->GetCurrentSubWinID(), 0);
    // Window 1 keeps its video while the single layout hides it, so nothing has to be set again.
    window->SetDefaultLayout(LAYOUT_4, nullptr);
    expectColours(1, "rgbw");

    window->SetSubWinVideoByID(1, 0);
    expectColours(1, "----");
}

TEST_F(VideoWindowMouse, TellsEachEventOnceWithTheRightWindow) {
    const RENDER_VIDEOINFO picture = plain(kWhite);
    for (const int id : {0, 3}) {
        window->RenderOffScreenSurface(id, &picture, 0, 0);
        window->SetSubWinVideoByID(id, 1);
    }
    mouse(at(2, 0.5, 0.5), "click 1");
    expectTold("amplify", "focus 2 0; down 2 2; up 2 2; amplify");
    EXPECT_EQ(window->SetFocusSubWin(3), 1);
    // Refused because 3 has the focus already, and 4 because the four windows end at 3; neither
    // call tells the sink anything.
    EXPECT_EQ(window->SetFocusSubWin(3), 0);
    EXPECT_EQ(window->SetFocusSubWin(4), 0);
    EXPECT_EQ(sink.said(), "focus 3 2");

    // A point in the rightmost button, counted from the upper right corner of window 3; its
    // neighbours follow in steps of 20, the width set in the style.
    const QPoint close(1280 - 18, 360 + 16);
    mouse(close, "click 1");
    expectTold("amplify", "down 3 3; close 3 3; up 3 3; amplify");
    mouse(close - QPoint(20, 0), "click 1");
    expectTold("amplify", "down 3 3; snap 3 3; up 3 3; amplify");
    // On, and off again however fast.
    expectDoubleClick(close - QPoint(40, 0), "down 3 3; drag 3 3 0; up 3 3; amplify");
    // Pressed on a button, but let go beside it.
    drag(close, at(3, 0.5, 0.5));
    expectTold("amplify", "down 3 3; up 3 3; amplify");

    mouse(at(0, 0.5, 0.5), "click 4");
    expectTold("amplify", "wheel 0 0 120; zoom 0 0 1; amplify");
    mouse(at(1, 0.5, 0.5), "click 5");  // no video
    expectTold("wheel", "wheel 1 1 -120");
    expectDoubleClick(at(0, 0.5, 0.5), "double 0 0; placed 0; fill 0 0 1; up 0 0; amplify");
    window->SetSubWinZoom(0);
    EXPECT_EQ(sink.said(), "placed 0");
    // After this a double click leaves the window in its place, so neither placed nor fill
    // follows.
    window->CancelZoom(1);
    expectDoubleClick(at(0, 0.5, 0.5), "double 0 0; up 0 0; amplify");
}

TEST_F(VideoWindowMouse, ExchangesWindowsByDrag) {
    window->SetFrameZoomMode(0);
    window->EableSubWinExchange(1);
    const RENDER_VIDEOINFO picture = plain(kRed);
    window->RenderOffScreenSurface(0, &picture, 0, 0);
    window->SetSubWinVideoByID(0, 1);
    expectColours(0, "rrrr");

    drag(at(0, 0.5, 0.5), at(3, 0.5, 0.5));
    runUntil([this] { return sink.heard("amplify"); });
    EXPECT_TRUE(sink.heard("exchanged 0 3")) << sink.said();
    expectColours(3, "rrrr");
    EXPECT_EQ(window->GetSubWinIndexByID(0), 3);
    EXPECT_EQ(window->GetSubWinIDByIndex(0), 3);

    sink.said();
    // Let go in the window where it began, the drag exchanges nothing; index 3 now goes with id 0.
    drag(at(3, 0.5, 0.5), at(3, 0.7, 0.7));
    expectTold("amplify", "down 3 0; up 3 0; placed 0; amplify");
    expectColours(3, "rrrr");
}

TEST_F(VideoWindowMouse, ShowsColoursAsTheyWere) {
    for (const std::string matrix : {"bt601", "bt709"}) {
        for (const std::string range : {"limited", "full"}) {
            SCOPED_TRACE(matrix + ' ' + range);
            RENDER_VIDEOINFO picture =
                pictureOf(testkit::outputOf("ffmpeg -nostdin -v error -filter_complex '"
                                            "color=red:size=32x32[r];color=lime:size=32x32[g];"
                                            "color=blue:size=32x32[b];[r][g][b]hstack=3,format=gbrp,"
                                            "scale=out_color_matrix=" +
                                            matrix + ":out_range=" + range +
                                            ",format=yuv420p' -frames:v 1 -f rawvideo -"),
                          96, 32);
            // The bytes don't say which matrix and range they were made with, so the picture has
            // to.
            picture.picture.bt709 = matrix == "bt709";
            picture.picture.fullRange = range == "full";
            window->RenderOffScreenSurface(0, &picture, 0, 0);
            window->SetSubWinVideoByID(0, 1);
            runUntil([this] {
                const auto shown = screen.read(host.winId());
                const auto isNear = [&shown](double x, std::array<int, 3> bgr) {
                    const std::uint8_t* const pixel = shown.at(static_cast<int>(640 * x), 180);
                    return std::equal(bgr.begin(), bgr.end(), pixel,
                                      [](int a, int b) { return std::abs(a - b) <= 3; });
                };
                return isNear(1. / 6, {0, 0, 255}) && isNear(0.5, {0, 255, 0}) && isNear(5. / 6, {255, 0, 0});
            });
            // The four rounds expect the same three colours, so the old picture has to go, or the
            // next round could pass on it.
            window->SetSubWinVideoByID(0, 0);
        }
    }
}

}  // namespace
