// A gigabyte of bare H.264 into transport and program streams, against ffmpeg copying it.

#include <unistd.h>

#include <filesystem>
#include <string>

#include "benchmarks/Bench.h"

int main() {
    namespace fs = std::filesystem;
    // The process number in the name keeps two runs at the same time apart.
    const fs::path folder = fs::temp_directory_path() / ("bench-muxtool-" + std::to_string(::getpid()));
    fs::create_directories(folder);
    const std::string clip = folder / "clip.h264", stream = folder / "stream.h264", out = folder / "out";
    bench::run(
        "ffmpeg -v error -f lavfi -i testsrc2=size=1920x1080:rate=25:duration=10,noise=alls=12:allf=t "
        "-pix_fmt yuv420p -c:v libx264 -preset ultrafast -g 50 -b:v 8M " +
        clip);
    // Ten seconds at 8 Mbit/s are about 10 MB, so a hundred copies end to end come to about 1 GB.
    // Bare H.264 has no container header, so plain appending gives one longer stream.
    bench::run("for i in $(seq 100); do cat " + clip + "; done | dd bs=1M of=" + stream);
    for (const auto& [type, format] : {std::pair("10", "mpegts"), std::pair("11", "vob")})
        bench::compare(("1 GB of H.264 to " + std::string(format)).c_str(),
                       [&] { bench::run(MUXTOOL " --type " + std::string(type) + " " + stream + " " + out); },
                       "ffmpeg -c copy",
                       [&] {
                           // A bare stream has no container time stamps, so -r 25 ahead of the
                           // input supplies the rate. Both tools write to the same path, hence -y.
                           bench::run("ffmpeg -nostdin -v fatal -y -r 25 -i " + stream + " -c copy -f " +
                                      format + " " + out);
                       },
                       5);
    fs::remove_all(folder);
}
