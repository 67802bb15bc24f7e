// A record of 1 GB into an AVI file, against ffmpeg copying the same pictures.

#include <filesystem>
#include <future>

#include "benchmarks/Bench.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

constexpr int kPort = 1;
// 4 Mbit/s for 60 s are 30 MB, and 34 of them make 1020 MB. The encoder runs at a constant rate to
// keep to this.
constexpr int kRepeats = 34;  // of 60 s with 30 MB

void require(int result, const char* what) {
    if (result) return;
    std::fprintf(stderr, "failed: %s, error %d\n", what, VEXO_GetLastErrorEx());
    std::exit(1);
}

// The promise lives on this stack and its address travels through the callback as an integer, so
// the function must not go on before the end of the file is reported. Conversion starts before
// playback and stops only after that report.
void convert(const std::string& record, const std::string& copy) {
    std::promise<void> end;
    VEXO_SetFileEndCallBack(
        kPort, [](int, intptr_t user) { reinterpret_cast<std::promise<void>*>(user)->set_value(); },
        reinterpret_cast<intptr_t>(&end));
    require(VEXO_OpenFile(kPort, record.c_str()), "open");
    require(VEXO_StartAVIConvert(kPort, copy.c_str(), nullptr, 0), "start");
    require(VEXO_Play(kPort, 0), "play");
    end.get_future().wait();
    require(VEXO_StopAVIConvert(kPort), "stop");
    require(VEXO_CloseFile(kPort), "close");
}

}  // namespace

int main() {
    const testkit::TempFolder folder;
    const std::string minute = folder / "minute.h264", stream = folder / "video.h264",
                      record = folder / "video.zav", peer = folder / "video.mkv", copy = folder / "copy.avi";
    bench::run(
        "ffmpeg -nostdin -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=60 -pix_fmt yuv420p "
        "-c:v libx264 -preset ultrafast -bf 0 -g 50 -b:v 4M -minrate 4M -maxrate 4M -bufsize 4M "
        "-nal-hrd cbr " +
        minute);
    bench::run("for i in $(seq " + std::to_string(kRepeats) + "); do cat " + minute + " >> " + stream +
               "; done");
    bench::run(MUXTOOL " --start '2024-03-15 09:00:00' " + stream + " " + record);
    bench::run("ffmpeg -nostdin -i " + stream + " -c copy " + peer);
    std::filesystem::remove(stream);
    // Both sides write to the same path, so ffmpeg needs -y to replace what the other left.
    // Matroska stores H.264 with length prefixes; the filter turns them back into start codes for
    // AVI.
    bench::compare(
        "1 GB record to AVI", [&] { convert(record, copy); }, "ffmpeg -c copy",
        [&] { bench::run("ffmpeg -nostdin -y -i " + peer + " -c copy -bsf:v h264_mp4toannexb " + copy); }, 5);
}
