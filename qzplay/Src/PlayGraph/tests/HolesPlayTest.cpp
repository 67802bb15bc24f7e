// Records with zeros where a rescue tool couldn't read their disk: no picture is shown that isn't whole, and
// none is missing that is.

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/PlayGraph/PlayKeys.h"
#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
namespace Qzav = Quzon::Qzav;
using Bytes = std::vector<std::uint8_t>;
using Sums = GraphPlayer::Sums;

struct Place {
    std::size_t begin, length;
};
// The pictures of a record, as they stand there.
std::vector<Place> picturesOf(const Bytes& record) {
    // In the order in which the record holds them, which is that of decoding and needn't be that
    // of the screen.
    std::vector<Place> pictures;
    // Goes from one frame to the next by the little-endian total length in its header. The record
    // must begin with a frame, and no length may be zero, or the loop would stay where it is. So
    // the places have to be found before a hole is made, as its zeros can cover headers.
    for (std::size_t at = 0; at < record.size();) {
        const auto length = Quzon::Infra::getLe<std::uint32_t>(&record[at + Qzav::At::TotalLength]);
        // Frames of a lower kind are stepped over and don't count, so the numbers in a hole are
        // those of pictures alone.
        if (record[at + Qzav::At::Kind] >= Qzav::Kind::Picture) pictures.push_back({at, length});
        at += length;
    }
    return pictures;
}

// From the middle of one picture to that of another; of a single one 600 bytes.
struct Hole {
    std::size_t first, last;
};
// Takes the record by value and fills that copy. All holes refer to the pictures of the whole
// record, as their places are looked up once, before the first fill.
Bytes withHoles(Bytes record, const std::vector<Hole>& holes) {
    const auto pictures = picturesOf(record);
    const auto middleOf = [&](std::size_t picture) {
        return pictures[picture].begin + pictures[picture].length / 2;
    };
    for (const Hole& hole : holes) {
        // Both middles of a single picture are the same, which would leave nothing to fill, so 300
        // bytes are taken on either side. The picture has to be longer than 600 bytes for its
        // header to survive. A hole {30, 33} takes the second half of 30, whatever lies between,
        // and 33 up to its middle.
        const bool isInside = hole.first == hole.last;
        const std::size_t begin = middleOf(hole.first) - (isInside ? 300 : 0);
        const std::size_t end = middleOf(hole.last) + (isInside ? 300 : 0);
        std::fill(record.begin() + static_cast<std::ptrdiff_t>(begin),
                  record.begin() + static_cast<std::ptrdiff_t>(end), std::uint8_t{0});
    }
    return record;
}

// Which pictures of the whole record were shown, as "0-29 50-99". "?" looks like none of them.
std::string rowsOf(Sums shown, const Sums& whole, bool isBackward = false) {
    // Backward play shows the last picture first. Turned round, it can be held against the same
    // text as forward play.
    if (isBackward) std::ranges::reverse(shown);
    std::string rows;
    // Not -1, as picture 0 would then seem to follow on and its row would lack a beginning.
    std::ptrdiff_t last = -2;
    for (std::size_t i = 0; i < shown.size(); ++i) {
        // Finds the first picture with this sum, so the sums of the whole clip must differ from
        // each other.
        const auto found = std::ranges::find(whole, shown[i]) - whole.begin();
        // Compares with the picture before and remembers this one in the same step.
        const bool isNext = found == std::exchange(last, found) + 1;
        const bool isLast = i + 1 == shown.size() || found + 1 == std::ssize(whole) ||
                            whole[static_cast<std::size_t>(found) + 1] != shown[i + 1];
        const std::string number = found == std::ssize(whole) ? "?" : std::to_string(found);
        // Pictures 0, 1, 2, 50, 51 give "0", then "-2" at the end of the row, then " 50" and
        // "-51", in all "0-2 50-51". One that stands alone gets no dash.
        if (!isNext) rows += (rows.empty() ? "" : " ") + number;
        if (isNext && isLast) rows += "-" + number;
    }
    return rows;
}

}  // namespace

// A damaged picture takes with it those that are decoded from it. In the plain clip that lasts
// until the next key frame, and these stand 25 apart: a hole in 30 costs 30 to 49, one in key
// frame 50 costs 50 to 74. Both directions must show the same pictures.
TEST(HolesPlay, ShowsWhatIsWhole) {
    const testkit::TempFolder folder;
    // Holes count pictures in the order of the record, the wanted rows in that of the screen. So
    // in "bframes" the hole is in picture 3 and number 2 is missing. In "refresh" no later key
    // frame ends the damage, and pictures come back when they have been renewed completely, such
    // as 118 after a hole in 60.
    const struct {
        const char* name;
        const char* clip;
        std::vector<Hole> holes;
        const char* want;
    } cases[] = {
        {"nothing", "plain", {}, "0-99"},
        {"in a picture", "plain", {{30, 30}}, "0-29 50-99"},
        {"in a key frame", "plain", {{50, 50}}, "0-49 75-99"},
        {"in several", "plain", {{10, 10}, {20, 20}, {60, 60}}, "0-9 25-59 75-99"},
        {"over several", "plain", {{30, 33}}, "0-29 50-99"},
        {"over the key frame between two groups", "plain", {{40, 60}}, "0-39 75-99"},
        {"at the end", "plain", {{90, 99}}, "0-89"},
        {"in a picture that no other needs", "bframes", {{3, 3}}, "0-1 3-99"},
        {"where pictures are renewed bit by bit", "refresh", {{60, 60}}, "0-59 118-199"},
        {"… over several", "refresh", {{20, 30}}, "0-19 68-199"},
        {"… in the only key frame", "refresh", {{0, 0}}, "68-199"},
        {"H.265", "h265", {{30, 30}}, "0-29 50-99"},
        {"before it is decrypted", "encrypted", {{30, 30}}, "0-29 50-99"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string clip = c.clip;
        // The encrypted record holds the pictures of the plain one, so it is compared with those.
        // "bframes" is compared with bframes.h264.
        const std::string video = clip == "h265"        ? "plain.h265"
                                  : clip == "encrypted" ? "plain.h264"
                                                        : clip + ".h264";
        const Sums whole = testkit::pictureSums(testkit::clip(video.c_str()));
        const Bytes record = withHoles(testkit::readFile(testkit::clip((clip + ".zav").c_str())), c.holes);
        testkit::writeFile(folder / "record.zav", record);
        GraphPlayer player;
        // Set before the record is opened, and for all clips alike, so the plain ones also show
        // that a key does them no harm.
        player.graph.Get<CPlayKeys>().SetSecurityKey("0123456789abcdef0123456789abcdef", 32);
        player.open(folder / "record.zav");
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(rowsOf(player.take(), whole), c.want);
        EXPECT_EQ(player.position.SetPlayDirection(1), 1);
        // Backward play sets out from the end that was just reached. Its first picture is awaited
        // so that the end waited for next is its own.
        ASSERT_TRUE(player.waitForPictures(1));
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(rowsOf(player.take(), whole, true), c.want) << "backward";
    }
}

// With a hole in 30, pictures 30 to 49 can't be shown, so 29 and 50 become neighbours for seeks
// and single steps.
TEST(HolesPlay, StepsAndSeeksOverWhatIsMissing) {
    const testkit::TempFolder folder;
    const Sums whole = testkit::pictureSums(testkit::clip("plain.h264"));
    testkit::writeFile(folder / "record.zav",
                       withHoles(testkit::readFile(testkit::clip("plain.zav")), {{30, 30}}));
    GraphPlayer player;
    player.open(folder / "record.zav");
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    player.pause();
    for (const int sought : {35, 30, 49}) {
        // Goes to a picture elsewhere first. Otherwise 50 would still be the last one from the
        // seek before, and the next check would pass without a new picture.
        ASSERT_EQ(player.position.SetCurrentFrameNum(10), 1);
        ASSERT_TRUE(player.waitForLast(whole[10]));
        ASSERT_EQ(player.position.SetCurrentFrameNum(sought), 1);
        EXPECT_TRUE(player.waitForLast(whole[50])) << sought;
    }
    // The last seek has left 50 on the screen, so one step back leads over the gap to 29.
    for (const std::size_t next : {29, 28}) {
        EXPECT_EQ(player.position.OneByOneBack(), 1);
        EXPECT_TRUE(player.waitForLast(whole[next])) << next;
    }
    for (const std::size_t next : {29, 50, 51}) {
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_TRUE(player.waitForLast(whole[next])) << next;
    }
}

// The sound goes on meanwhile.
TEST(HolesPlay, TakesTheTimeOfWhatIsMissing) {
    const testkit::TempFolder folder;
    // The pictures on both sides of the gap: the last one shown before it and the first one after
    // it.
    const struct {
        Hole hole;
        std::size_t before, next;  // pictures
    } cases[] = {{{30, 30}, 29, 50}, {{30, 33}, 29, 50}, {{40, 60}, 39, 75}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.hole.last);
        testkit::writeFile(folder / "record.zav",
                           withHoles(testkit::readFile(testkit::clip("plain.zav")), {c.hole}));
        GraphPlayer player;
        // The number of pictures that can still be shown of the 100. For 29 and 50 these are 30
        // before the gap and 50 from its end on, 80 in all.
        player.awaitDecoder(c.before + 1 + 100 - c.next);
        player.open(folder / "record.zav");
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        const auto times = player.times();
        // Nothing is shown between the two, so the time of "next" stands right behind that of
        // "before". At 40 ms a picture, 29 to 50 must take at least 21 * 40'000 = 840'000
        // microseconds.
        EXPECT_GE(times.at(c.before + 1) - times.at(c.before),
                  static_cast<std::int64_t>(c.next - c.before) * 40'000);
    }
}
