// Streams and files of other recorders through the whole player, against the pictures that went in.

#include <gtest/gtest.h>

#include <map>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorPieces.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

constexpr std::size_t kPictures = 30;  // more than a group

// Works out the sums of a clip on the first call only, for formats that share it. The reference
// stays good, as a map doesn't move its entries when others are added.
const GraphPlayer::Sums& sumsOf(const char* clip) {
    static std::map<std::string, GraphPlayer::Sums> known;
    const auto [found, isNew] = known.try_emplace(clip);
    if (isNew) {
        found->second = testkit::pictureSums(testkit::clip(clip));
        // Cuts the list to as many pictures as the test asks piecesFor() for.
        found->second.resize(kPictures);
    }
    return found->second;
}

TEST(VendorPlay, EveryFormatShowsItsPictures) {
    const testkit::TempFolder folder;
    const auto path = folder / "record";
    for (const VendorStreams::Format& format : VendorStreams::all()) {
        SCOPED_TRACE(format.name);
        const auto stream = format.build(VendorStreams::piecesFor(format, kPictures));
        const GraphPlayer::Sums& sums = sumsOf(format.clip);
        if (format.hasStreams) expectPushedPictures(stream, sums);
        // A format can have streams, files or both; one without files is done here. The others
        // write over the same file in turn.
        if (!format.hasFiles) continue;
        testkit::writeFile(path, stream);
        expectPicturesInBothDirections(path, sums);
    }
}

}  // namespace
