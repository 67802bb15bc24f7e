// What 16 moving pictures of 1080p cost the thread that also answers the user, against scaling and showing
// them there by hand.
#include <time.h>

#include <QApplication>
#include <QEvent>
#include <QWidget>
#include <QWindow>
#include <cstdlib>
#include <memory>

#include "benchmarks/Bench.h"
#include "benchmarks/PlainWindow.h"
#include "desktop/videowindow/KWVideoWindow.h"
#include "testkit/VirtualScreen.h"

namespace {

constexpr int kWindows = 16;
constexpr int kPictures = 25;

// Milliseconds of processor time that the work takes this thread.
template <typename Work>
double processorTime(Work work) {
    // This clock counts only the time that the calling thread runs, so neither waiting nor the
    // work of other threads shows up in the figure.
    const auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        // 2 s and 500,000,000 ns make 2000 + 500 = 2500 ms.
        return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
    };
    const double start = now();
    work();
    return now() - start;
}

RENDER_VIDEOINFO noise() {
    constexpr int width = 1920, height = 1080, pitch = 2048;
    constexpr std::size_t luma = std::size_t{pitch} * height;
    // A row takes 2048 bytes, of which 1920 are picture. Luma fills 2048 * 1080 = 2,211,840 bytes
    // and the two chroma planes a quarter of that each, 3,317,760 together. The 64 bytes behind
    // them stay unfilled.
    const std::shared_ptr<std::uint8_t[]> memory(new std::uint8_t[luma * 3 / 2 + 64]);
    for (std::size_t i = 0; i < luma * 3 / 2; ++i) memory[i] = static_cast<std::uint8_t>(std::rand());
    RENDER_VIDEOINFO info;
    // Shares ownership of the array while pointing at its first byte. The planes below are bare
    // pointers into the same memory, so they hold only as long as this pointer or a copy of it
    // lives.
    info.memory = std::shared_ptr<const std::uint8_t>(memory, memory.get());
    info.picture = {platform::PixelFormat::YV12,
                    width,
                    height,
                    {memory.get(), memory.get() + luma, memory.get() + luma * 5 / 4},
                    {pitch, pitch / 2, pitch / 2}};
    return info;
}

class PaintCounter : public QObject {
public:
    bool eventFilter(QObject*, QEvent* event) override {
        // The comparison adds 0 or 1. Returning false afterwards lets the event go on to its
        // widget, which still has to paint.
        painted += event->type() == QEvent::Paint;
        return false;
    }
    int painted = 0;
};

}  // namespace

int main(int argc, char** argv) {
    testkit::VirtualScreen screen(1920, 1080);
    // Qt picks its platform plugin while QApplication is constructed, so this has to come first.
    qputenv("QT_QPA_PLATFORM", "xcb");
    QApplication application(argc, argv);
    QWidget host;
    host.setGeometry(0, 0, 1920, 1080);
    CKWVideoWindow* const window = CreateKWVideoWindow(VIDEOWINDOW_PLAY, nullptr, 4, 4);
    window->Create(L"", {0, 0, 1920, 1080}, &host, 411);
    window->SetDefaultLayout(LAYOUT_16, nullptr);
    host.show();
    while (!host.windowHandle()->isExposed()) QApplication::processEvents();
    PaintCounter counter;
    // The search goes down through all levels. Direct children of the host are left out, so only
    // paints of widgets further inside are counted.
    for (auto* const child : host.findChildren<QWidget*>())
        if (child->parentWidget() != &host) child->installEventFilter(&counter);

    const RENDER_VIDEOINFO picture = noise();
    for (int id = 0; id < kWindows; ++id) window->SetSubWinVideoByID(id, 1);
    int width = 0, height = 0;
    window->GetSubWinSize(0, width, height);
    width &= ~1;  // libswscale takes several times as long for an odd one
    xcb_connection_t* const server = xcb_connect(nullptr, nullptr);
    std::vector<std::unique_ptr<bench::PlainWindow>> plain;
    // Four columns by four rows: number 6 stands in column 2 of row 1.
    for (int i = 0; i < kWindows; ++i)
        plain.push_back(std::make_unique<bench::PlainWindow>(
            server, screen.open(i % 4 * width, i / 4 * height, width, height), bench::Size{width, height}));

    // Pending events are handled before the counter goes back to 0, so that a late paint isn't
    // taken for one of the next picture. All 16 windows get the picture before the wait, which
    // sleeps until events come and so costs hardly any processor time.
    const auto showOurs = [&] {
        for (int i = 0; i < kPictures; ++i) {
            QApplication::processEvents();
            counter.painted = 0;
            for (int id = 0; id < kWindows; ++id) window->RenderOffScreenSurface(id, &picture, 0, 0);
            // Each window has to show each picture.
            while (counter.painted < kWindows) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
        }
    };
    const auto showPlain = [&] {
        for (int i = 0; i < kPictures; ++i) {
            for (const auto& each : plain) each->show(picture.picture.planes, picture.picture.pitches);
            bench::settle(server);
        }
    };
    std::vector<double> ours, peer;
    // Both ways take turns, so that a slow spell of the machine hits both, and the median drops
    // single outliers. Each figure stands for 25 * 16 = 400 pictures shown.
    for (int round = 0; round < 9; ++round) {
        ours.push_back(processorTime(showOurs));
        peer.push_back(processorTime(showPlain));
    }
    bench::report("show 25 pictures of 1080p in 16 windows: GUI", "ms", bench::median(ours),
                  "libswscale + XShmPutImage", bench::median(peer));
    xcb_disconnect(server);
}
