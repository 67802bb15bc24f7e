// Whether a record of 1 GB is genuine, as the program finds out, against md5sum, which a careful user would
// run.
#include <QCoreApplication>
#include <filesystem>
#include <string>

#include "benchmarks/Bench.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/vexomodule/PlayModule.h"
#include "desktop/watermark/WatermarkUILogic.h"
#include "testkit/Testkit.h"

namespace {

using namespace LumaplayBase;

struct Listener : IWatermarkListener {
    void OnWatermarkProgress(int, int) override {}
    // The code becomes the return value of the exec() that check() waits in.
    void OnWatermarkResult(int, int code) override { QCoreApplication::exit(code); }
    void OnWatermarkError(int, const WatermarkFinding&) override { ++findings; }
    void OnWatermarkText(int, const std::wstring&) override {}
    int findings = 0;
};

// Runs one check from start to end on the calling thread: exec() blocks, handling events, until
// the listener gets a result. Qt ignores an exit() before the event loop runs, so the result has
// to arrive after exec() has begun.
void check(const std::filesystem::path& record) {
    const auto listener = std::make_shared<Listener>();
    const auto check = CWaterMarkUILogic::CreateInstance(listener, VEXO_MODULE::CreatePlayModule());
    check->AddTask(testkit::wide(record), 0);
    check->Start();
    // Reaching the end isn't enough: a finding on the way also counts as failure, which ends the
    // program, so that no time is reported for a wrong answer.
    if (QCoreApplication::exec() == WATERMARK_DONE && listener->findings == 0) return;
    std::fputs("failed: the record is genuine\n", stderr);
    std::exit(1);
}

}  // namespace

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    CKWMessageLoopManager& manager = *CKWMessageLoopManager::GetInstance();
    // Both loops are registered before the first check is created.
    manager.RegisterLoop(CreateMessageLoop(LoopKind::Gui), ML_MAIN);
    const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
    worker->Start();
    manager.RegisterLoop(worker->GetLoop(), ML_WATERMARK);

    const testkit::TempFolder folder;
    const std::string clip = testkit::quoted(folder / "clip.h264"),
                      part = testkit::quoted(folder / "part.zav");
    const std::string record = testkit::quoted(folder / "record.zav");
    // 20 s at 25 pictures each are 500 pictures, with a key picture at least every 50. At 8 Mbit/s
    // that comes to about 20 MB.
    bench::run(
        "ffmpeg -v error -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=20,noise=alls=12:allf=t "
        "-pix_fmt yuv420p -c:v libx264 -preset ultrafast -g 50 -b:v 8M " +
        clip);
    bench::run(testkit::quoted(MUXTOOL) + ' ' + clip + ' ' + part);
    // Copies follow each other until dd has its 1024 blocks and closes the pipe; then cat fails
    // and the loop ends. Without fullblock, short reads from the pipe would count as whole blocks
    // and the record would come out too small.
    bench::run("while cat " + part + "; do :; done | dd bs=1M count=1024 iflag=fullblock of=" + record);
    bench::run("cat " + record);  // from memory from here on
    bench::compare(
        "1 GB record: is it genuine?", [&] { check(folder / "record.zav"); }, "md5sum",
        [&] { bench::run("md5sum " + record); }, 5);
    manager.StopAllLoops();
}
