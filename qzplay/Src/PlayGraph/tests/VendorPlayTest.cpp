// Streams and files of other recorders through the whole player, against the pictures that went in.

#include <gtest/gtest.h>

#include <map>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

const GraphPlayer::Sums& sumsOf(const char* clip) {
    static std::map<std::string, GraphPlayer::Sums> known;
    const auto [found, isNew] = known.try_emplace(clip);
    if (isNew) found->second = testkit::pictureSums(testkit::clip(clip));
    return found->second;
}

TEST(VendorPlay, EveryFormatShowsItsPictures) {
    const testkit::TempFolder folder;
    const auto path = folder / "record";
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        SCOPED_TRACE(format.name);
        const auto stream = format.build(VendorStreams::piecesFor(format));
        const GraphPlayer::Sums& sums = sumsOf(format.clip);
        expectPicturesWhenPushed(stream, sums);
        if (!format.hasFiles) continue;
        testkit::writeFile(path, stream);
        expectPicturesInBothDirections(path, sums);
    }
}

}  // namespace
