// From a click on the time line until the picture of a paused 1080p record is painted, against mpv's exact
// seek.
#include <QApplication>
#include <QEvent>
#include <QWidget>
#include <QtTest/QTest>
#include <random>

#include "benchmarks/Bench.h"
#include "benchmarks/Mpv.h"
#include "desktop/base/AppConfig.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/playback/MainTimeLine.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlayWinManager.h"
#include "desktop/playback/PlaybackPage.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/vexomodule/PlayModule.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using namespace LumaplayBase;

constexpr int kSeconds = 60;

// Sleeps in the event loop between checks, so the condition has to be changed by an event that
// this thread handles; a change made elsewhere without an event would go unnoticed.
template <typename Condition>
void runUntil(Condition condition) {
    while (!condition()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// Notes when a new picture has come, and then when it is painted.
class Page : public CPlaybackPage, public IPlaybackWindows, public QObject {
public:
    std::vector<RecordRow> rows;
    bool isPicture = false, isPainted = false, isIndexed = false;

private:
    // Handing out the page itself routes the pictures through ShowPicture() below, where they can
    // be noted on their way to the real window manager.
    IPlaybackWindows& GetPlaybackWindows() override { return *this; }
    void SetWindowVideo(int window, bool on) override { GetPlayWinManager().SetWindowVideo(window, on); }
    void ShowPicture(int window, const RENDER_VIDEOINFO& picture, const RENDER_VIDEOINFO& overview) override {
        GetPlayWinManager().ShowPicture(window, picture, overview);
        isPicture = true;
    }
    // Paints before the new picture do not count, since the old one may be repainted at any time.
    // The filter runs ahead of the widget, but runUntil() looks at the flag only after
    // processEvents() has returned, when the widget has had the event too. False lets the event
    // pass on.
    bool eventFilter(QObject*, QEvent* event) override {
        isPainted = isPainted || (isPicture && event->type() == QEvent::Paint);
        return false;
    }
};

void compare(const std::string& record, const std::string& peer, const std::string& socket) {
    const auto page = std::make_shared<Page>();
    // Widens byte by byte, which is right only for ASCII paths.
    page->rows.emplace_back().location = std::make_shared<std::wstring>(record.begin(), record.end());
    QWidget host;
    host.resize(1280, 720);
    const std::shared_ptr<VEXO_MODULE::CPlayModule> module = VEXO_MODULE::CreatePlayModule();
    page->Create(&host, module, CreatePlayLogic(module), *CAppConfig::GetInstance());
    page->GetPlayWinManager().GetView()->MoveWindow(0, 0, 1280, 581);
    page->GetTimeLine().GetView()->MoveWindow(0, 581, 1280, 139);
    page->GetPlayWinManager().SelectLayoutForCount(1, true);
    host.show();
    // The point lies in the play area, which fills the upper 581 rows; the widget found there is
    // the one whose paints are watched.
    host.childAt(600, 300)->installEventFilter(page.get());
    CPlayManagerUILogic& controller = page->GetController();
    controller.PlaySelectedRecords(0, {ChooseRecord(page->rows, 0)}, 0, 0);
    runUntil([&] { return page->isPainted && controller.IsWindowPlaying(0); });
    controller.Pause(1);

    CKWPlayProgressPanel& timeLine = page->GetTimeLine().GetPlayProgressPanel();
    timeLine.SetZoom(100);
    // Positions count in seconds: their distance from this start is later handed to mpv as its
    // seek target.
    const int start = timeLine.GetChannel(0)->segments.front().start;
    int first = 0;  // where the record begins on the screen
    const auto click = [&](int x) {
        const QPoint at(x, 581 + 32);
        QWidget* const area = host.childAt(at);
        QTest::mouseClick(area, Qt::LeftButton, {}, area->mapFrom(&host, at));
    };
    // Tries one pixel after another until the time line has moved more than a second past the
    // start. The increment follows the click, so if x = 160 is the first to get there, first ends
    // as 161.
    for (first = 156; timeLine.GetPosition(0) <= start + 1; ++first) click(first);

    bench::Mpv mpv(peer, socket);
    std::mt19937 random(1);
    std::vector<double> ours, theirs;
    for (int round = 0; round < 40; ++round) {
        // The offset is 0 to 54 pixels, used as if a pixel were about a second at this zoom, which
        // keeps the click short of the record's end.
        const int x = first + static_cast<int>(random() % (kSeconds - 5));
        // Events still run during this pause, so late paints of the round before are over when the
        // flags are cleared. Clearing them any earlier could let such a paint end the next
        // measurement.
        QTest::qWait(200);
        page->isPicture = page->isPainted = false;
        ours.push_back(1e3 * bench::seconds([&] {
                           click(x);
                           runUntil([&] { return page->isPainted; });
                       }));
        // Read back after the click, so that mpv seeks to the same whole second.
        const int second = timeLine.GetPosition(0) - start;
        theirs.push_back(1e3 * bench::seconds([&] { mpv.seek(second); }));
    }
    bench::report("click on the time line until painted", "ms", bench::median(ours), "mpv",
                  bench::median(theirs));
    // Closing goes on after the call returns; the page and the module must outlive it, so events
    // are handled until the controller is at rest.
    controller.CloseAllChannel();
    runUntil([&] { return controller.IsAtRest(); });
}

}  // namespace

int main(int count, char** arguments) {
    const testkit::VirtualScreen screen;
    // Qt picks its platform plugin while the application object is constructed, so this has to be
    // set before.
    qputenv("QT_QPA_PLATFORM", "xcb");
    QApplication application(count, arguments);
    const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
    worker->Start();
    CKWMessageLoopManager& loops = *CKWMessageLoopManager::GetInstance();
    // Tasks are posted to loops by these names, so both are registered before compare() builds the
    // page.
    loops.RegisterLoop(worker->GetLoop(), ML_PLAY);
    loops.RegisterLoop(CreateMessageLoop(LoopKind::Gui), ML_MAIN);

    const testkit::TempFolder folder;
    const std::string stream = folder / "video.h264", record = folder / "video.zav",
                      peer = folder / "video.mkv";
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=" + std::to_string(kSeconds) +
        " -pix_fmt yuv420p -c:v libx264 -preset veryfast -bf 0 -g 50 -b:v 4M " + stream);
    // Only repacked, not encoded again: both players decode the same pictures.
    bench::run("ffmpeg -nostdin -i " + stream + " -c copy " + peer);
    bench::run(MUXTOOL " --start '2024-03-15 09:00:00' " + stream + " " + record);
    compare(record, peer, folder / "mpv");
    loops.StopAllLoops();
}
