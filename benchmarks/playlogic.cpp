// What it costs to bring the pictures of 16 records to the GUI thread, against 16 ports of the play library
// whose callback copies each picture once.
#include <QCoreApplication>
#include <QTimer>
#include <array>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "benchmarks/Bench.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/vexomodule/PlayModule.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

using namespace LumaplayBase;

constexpr int kWindows = 16, kSeconds = 10;

// Takes each picture at once.
struct Page : ICommonPlayLogicRet {
    int pictures = 0;

    void OnDDRenderSubWinExFE(PlayHandle, RENDER_VIDEOINFO, std::shared_ptr<void>,
                              RENDER_VIDEOINFO) override {
        ++pictures;
    }
};

// Keeps the event loop running meanwhile. A plain sleep would hold up the tasks posted to ML_MAIN,
// which run on this thread.
void wait(int seconds) {
    QTimer::singleShot(seconds * 1000, QCoreApplication::instance(), &QCoreApplication::quit);
    QCoreApplication::exec();
}

int playInWindows(const std::shared_ptr<CCommonPlayLogic>& logic, const std::wstring& record) {
    const auto page = std::make_shared<Page>();
    // Posts a call to the play thread and returns at once. The arguments are taken by value,
    // because the task runs after this call is over.
    const auto ask = [&](auto method, auto... arguments) {
        KW_POST_TASK(ML_PLAY, logic, method, PAGE_MAIN, std::move(arguments)...);
    };
    std::map<int, int> windows;
    for (int window = 0; window < kWindows; ++window) windows[window] = 0;
    // Registered ahead of Task_Play, so that the first picture already finds its receiver.
    ask(&CCommonPlayLogic::Task_RegisterFeedBackObject, page);
    ask(&CCommonPlayLogic::Task_Play, windows, std::vector<VEXO_OBJECT_TYPE>(),
        std::vector<std::wstring>(kWindows, record));
    wait(kSeconds);
    for (int window = 0; window < kWindows; ++window) ask(&CCommonPlayLogic::Task_Stop, window);
    // The stops are only posted above; this second lets them run before the count is read and the
    // next measurement begins.
    wait(1);
    return page->pictures;
}

int playOnPorts(const std::string& record) {
    struct Port {
        std::vector<unsigned char> copy;
        int pictures = 0;
    };
    // The callback can capture nothing if it is to be a plain function pointer, so it finds its
    // port in static storage by number. Ports count from 1, hence the extra element; slot 0 stays
    // unused.
    static std::array<Port, kWindows + 1> ports;
    // Drops the counts and buffers of the round before, so each round allocates its copies anew.
    ports = {};
    for (int port = 1; port <= kWindows; ++port) {
        VEXO_SetVisibleDecodeCallBack(
            port,
            [](int number, const VEXO_DECODE_INFO* shown, const VEXO_DECODE_FRAME*, intptr_t) {
                if (shown->isSound) return;
                Port& to = ports[static_cast<std::size_t>(number)];
                // Three planes with chroma halved both ways: 1280 x 720 needs 1,382,400 bytes.
                to.copy.resize(static_cast<std::size_t>(shown->widths[0] * shown->heights[0] * 3 / 2));
                unsigned char* at = to.copy.data();
                // Copied row by row, since a stride may be larger than the width; the copy is
                // packed without gaps.
                for (int i = 0; i < 3; ++i)
                    for (int y = 0; y < shown->heights[i]; ++y, at += shown->widths[i])
                        std::memcpy(at, shown->planes[i] + std::ptrdiff_t{shown->strides[i]} * y,
                                    static_cast<std::size_t>(shown->widths[i]));
                ++to.pictures;
            },
            0);
        if (!VEXO_OpenFile(port, record.c_str()) || !VEXO_Play(port, ~uintptr_t{0})) std::exit(1);
    }
    wait(kSeconds);
    int pictures = 0;
    // Closed before the counts are added up, so that the sum is not taken from ports still
    // playing.
    for (int port = 1; port <= kWindows; ++port) VEXO_CloseFile(port);
    for (const Port& port : ports) pictures += port.pictures;
    // Matches the second that playInWindows() waits after its stops, so both sides are measured
    // over the same 11 s of event loop.
    wait(1);
    return pictures;
}

}  // namespace

int main(int count, char** arguments) {
    const QCoreApplication application(count, arguments);
    const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
    worker->Start();
    CKWMessageLoopManager& loops = *CKWMessageLoopManager::GetInstance();
    loops.RegisterLoop(worker->GetLoop(), ML_PLAY);
    loops.RegisterLoop(CreateMessageLoop(LoopKind::Gui), ML_MAIN);

    const testkit::TempFolder folder;
    const std::string stream = folder / "video.h264", record = folder / "video.zav";
    // Two seconds longer than the measurement, so that no record ends within it.
    bench::run("ffmpeg -nostdin -y -f lavfi -i testsrc2=size=1280x720:rate=25:duration=" +
               std::to_string(kSeconds + 2) +
               " -pix_fmt yuv420p -c:v libx264 -preset veryfast -bf 0 -g 50 -b:v 4M " + stream);
    bench::run(MUXTOOL " " + stream + " " + record);

    const auto logic = CreatePlayLogic(VEXO_MODULE::CreatePlayModule());
    std::vector<double> ours, theirs;
    int shown = 0, copied = 0;
    // The two sides take turns, so a change in the machine's load touches both.
    for (int i = 0; i < 3; ++i) {
        ours.push_back(bench::processorTime(
            RUSAGE_SELF, [&] { shown += playInWindows(logic, std::wstring(record.begin(), record.end())); }));
        theirs.push_back(bench::processorTime(RUSAGE_SELF, [&] { copied += playOnPorts(record); }));
    }
    // Processor time compares fairly only if both sides handled about as many pictures. At the
    // full rate each total is near 16 x 25 x 10 x 3 = 12,000.
    std::printf("16 windows got %d pictures, 16 ports %d\n", shown, copied);
    bench::report("processor time of 16 windows of 720p, 10 s", "s", bench::median(ours), "ports",
                  bench::median(theirs));
    loops.StopAllLoops();
}
