/*
 * Checks which parameter sets CStreamHeaders keeps while H.264 frames pass, and whether it reports
 * that a frame lacks some of them. One object reads all the frames in order, so the expected
 * result of a case depends on those before it. At the end the sets kept are put into a frame that
 * has none.
 */
#include "streamparser/Src/ESParse/StreamHeaders.h"

#include <gtest/gtest.h>

#include <initializer_list>

#include "streamparser/Src/ESParse/tests/UnitWriter.h"

using namespace Quzon::StreamParser;

namespace {

using Data = std::vector<std::uint8_t>;

// Ends behind the set's own number, the last field these tests need. A different level makes
// another set with the same number.
Data sequenceSet(unsigned number, unsigned level = 30) {
    return UnitWriter().bits(8, 0x67).bits(16, 0x6400).bits(8, level).ue(number).unit();
}
Data pictureSet(unsigned number, unsigned sequence) {
    return UnitWriter().bits(8, 0x68).ue(number).ue(sequence).unit();
}
const Data kSlice{0x65, 0x88, 0x84};

Data join(std::initializer_list<Data> units) {
    Data all;
    for (const Data& unit : units) {
        all.insert(all.end(), {0, 0, 0, 1});
        all.insert(all.end(), unit.begin(), unit.end());
    }
    return all;
}

}  // namespace

TEST(StreamHeaders, AreThoseThatADecoderWouldKnow) {
    struct Case {
        const char* name;
        Data payload;
        bool lacks;
        Data known;
    };
    const Data first = sequenceSet(0), picture = pictureSet(0, 0), other = pictureSet(1, 0);
    const Data changed = sequenceSet(0, 31), renumbered = sequenceSet(1), itsPicture = pictureSet(2, 1);
    const Data mark{9, 0x10};
    // Must outlive the loop: "none" expects true just because the case before it brought sets.
    CStreamHeaders headers;
    for (const Case& c :
         {Case{"nothing yet", join({kSlice}), false, {}},
          Case{"the first", join({first, picture, kSlice}), false, join({first, picture})},
          Case{"none", join({kSlice}), true, join({first, picture})},
          Case{"one more", join({other, kSlice}), true, join({first, picture, other})},
          Case{"the same", join({first, picture, other, kSlice}), false, join({first, picture, other})},
          Case{"another with its number", join({changed, picture, kSlice}), false, join({changed, picture})},
          Case{"another number", join({renumbered, itsPicture, kSlice}), false,
               join({renumbered, itsPicture})},
          Case{"none behind its mark", join({mark, kSlice}), true, join({renumbered, itsPicture})}}) {
        SCOPED_TRACE(c.name);
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::H264;
        frame.payload = c.payload.data();
        frame.payloadLength = static_cast<int>(c.payload.size());
        // True means that known sets are absent from this frame. The bare slice of the first case
        // gives false, as nothing is known yet, while "one more" gives true, since it brings only
        // the new picture set.
        EXPECT_EQ(headers.Read(frame), c.lacks);
        // A sequence set with new content clears out the old sets: after "another with its number"
        // the picture set numbered 1 is gone as well.
        EXPECT_EQ(headers.All(), c.known);
    }
    SP_FRAME_INFO gap;
    gap.type = FrameType::Video;
    gap.status = FrameStatus::NumberGap;
    // A gap has no payload; it isn't reported as lacking sets, and the ones known survive it, as
    // the next check shows.
    EXPECT_FALSE(headers.Read(gap));
    // The access unit delimiter has to stay first, so the sets go between it and the slice.
    EXPECT_EQ(headers.PutInto(join({mark, kSlice})), join({mark, renumbered, itsPicture, kSlice}));
}
