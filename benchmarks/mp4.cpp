// MP4 files of 2 GB: written from a bare stream, against ffmpeg copying the same one; and how long it takes
// until the first picture and every frame of them is known, against ffprobe.

#include <atomic>
#include <string>

#include "benchmarks/Bench.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "testkit/Testkit.h"

namespace {

constexpr int kRepeats = 68;  // of 60 s with 30 MB

// Until the first frame is there with its bytes, or until all are known.
void index(const std::string& path, bool isFirstEnough) {
    struct State {
        bool isFirstEnough;
        std::atomic<bool> isDone = false;
    } state{isFirstEnough};
    const int file = SP_CreateFileHandle(0, path.c_str());
    const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO*, int, void* user) {
        auto& to = *static_cast<State*>(user);
        if (!frame || (to.isFirstEnough && frame->payload)) {
            to.isDone = true;
            to.isDone.notify_all();
        }
        return -1;
    };
    if (SP_FileParser(file, onFrame, nullptr, &state) == ParserResult::Ok) state.isDone.wait(false);
    SP_Destroy(file);
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string minute = folder / "minute.h264", stream = folder / "video.h264",
                      ours = folder / "ours.mp4", theirs = folder / "theirs.mp4";
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=60 -pix_fmt yuv420p "
        "-c:v libx264 -preset ultrafast -bf 0 -g 50 -b:v 4M -minrate 4M -maxrate 4M -bufsize 4M "
        "-nal-hrd cbr " +
        minute);
    bench::run("for i in $(seq " + std::to_string(kRepeats) + "); do cat " + minute + " >> " + stream +
               "; done");
    bench::compare(
        "2 GB stream to MP4", [&] { bench::run(MUXTOOL " --type 14 " + stream + " " + ours); },
        "ffmpeg -c copy", [&] { bench::run("ffmpeg -nostdin -y -i " + stream + " -c copy " + theirs); }, 3);
    const auto probe = [&] {
        bench::run("ffprobe -count_packets -show_entries stream=nb_read_packets " + theirs);
    };
    bench::compare(
        "index 2 GB of MP4", [&] { index(theirs, false); }, "ffprobe", probe, 5);
    bench::compare(
        "first picture of 2 GB of MP4", [&] { index(theirs, true); }, "ffprobe",
        [&] { bench::run("ffprobe -read_intervals %+#1 -show_packets " + theirs); }, 5);
}
