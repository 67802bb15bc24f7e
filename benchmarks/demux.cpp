// How long it takes until every frame of a record is known: a gigabyte of ZAV against ffprobe counting the
// same frames in a transport stream, and against merely reading the file; a gigabyte of that stream, of a
// program stream, of AVI, ASF and FLV; and an hour of AAC.

#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <string>

#include "benchmarks/Bench.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t kRecord = 1 << 30;

std::string quoted(const fs::path& path) { return "'" + path.string() + "'"; }

// A clip in its format is a sequence of frames: repeated, it is a longer one.
void repeat(const fs::path& clip, std::uintmax_t times, const fs::path& to) {
    bench::run("for i in $(seq " + std::to_string(times) + "); do cat " + quoted(clip) +
               "; done | dd bs=1M of=" + quoted(to));
}

void index(const fs::path& zav, std::uint32_t& frames) {
    std::atomic<bool> ended = false;
    struct User {
        std::atomic<bool>& ended;
        std::uint32_t& frames;
    } user{ended, frames};
    const int file = SP_CreateFileHandle(0, zav.c_str());
    const auto onFrame = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO*, int, void* to) {
        if (!frame) {
            static_cast<User*>(to)->ended = true;
            static_cast<User*>(to)->ended.notify_all();
        }
        return -1;
    };
    const auto onIndexed = [](const SP_FILE_STATISTICS* statistics, void* to) {
        static_cast<User*>(to)->frames = statistics->frames;
        return 0;
    };
    if (SP_FileParser(file, onFrame, onIndexed, &user) == ParserResult::Ok) ended.wait(false);
    SP_Destroy(file);
}

void compareWithFfprobe(const std::string& name, const fs::path& file, std::uint32_t& frames) {
    bench::compare(
        name.c_str(), [&] { index(file, frames); }, "ffprobe",
        [&] {
            bench::run("ffprobe -v error -count_packets -show_entries stream=nb_read_packets " +
                       quoted(file));
        },
        5);
}

}  // namespace

int main() {
    const fs::path folder = fs::temp_directory_path() / ("bench-demux-" + std::to_string(::getpid()));
    fs::create_directories(folder);
    const fs::path clip = folder / "clip.h264", packed = folder / "clip.zav";
    const fs::path raw = folder / "record.h264", zav = folder / "record.zav", ts = folder / "record.ts";
    bench::run(
        "ffmpeg -v error -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=20,noise=alls=12:allf=t "
        "-pix_fmt yuv420p -c:v libx264 -preset ultrafast -g 50 -b:v 8M " +
        quoted(clip));
    bench::run(quoted(MUXTOOL) + " " + quoted(clip) + " " + quoted(packed));
    const std::uintmax_t times = kRecord / fs::file_size(packed) + 1;
    repeat(packed, times, zav);
    repeat(clip, times, raw);
    bench::run("ffmpeg -v error -r 25 -i " + quoted(raw) + " -c copy " + quoted(ts));
    fs::remove(raw);

    std::uint32_t frames = 0;
    bench::run("cat " + quoted(zav) + " " + quoted(ts));  // both from memory from here on
    bench::compare(
        "index 1 GB", [&] { index(zav, frames); }, "ffprobe",
        [&] {
            bench::run(
                "ffprobe -v error -select_streams v -count_packets -show_entries stream=nb_read_packets " +
                quoted(ts));
        },
        5);
    bench::compare(
        "index 1 GB", [&] { index(zav, frames); }, "cat", [&] { bench::run("cat " + quoted(zav)); }, 5);
    std::printf("%u frames, %.0f bytes each\n", frames, static_cast<double>(fs::file_size(zav)) / frames);

    const fs::path vob = folder / "record.vob";
    bench::run("ffmpeg -v error -i " + quoted(ts) + " -c copy " + quoted(vob));
    for (const fs::path& file : {ts, vob})
        compareWithFfprobe("index 1 GB of " + file.extension().string(), file, frames);
    fs::remove(vob);

    // These have to look at every chunk, too.
    for (const char* name : {"record.avi", "record.asf", "record.flv"}) {
        const fs::path file = folder / name;
        bench::run("ffmpeg -v error -i " + quoted(ts) + " -c copy " + quoted(file));
        compareWithFfprobe("index 1 GB of " + file.extension().string(), file, frames);
        fs::remove(file);
    }

    const fs::path minute = folder / "minute.aac", hour = folder / "hour.aac";
    bench::run("ffmpeg -v error -f lavfi -i anoisesrc=sample_rate=48000:duration=60 -c:a aac " +
               quoted(minute));
    repeat(minute, 60, hour);
    compareWithFfprobe("index an hour of AAC", hour, frames);
    fs::remove_all(folder);
    return frames > 0 ? 0 : 1;
}
