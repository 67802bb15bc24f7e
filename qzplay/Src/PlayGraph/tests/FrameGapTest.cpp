#include "qzplay/Src/PlayGraph/FrameGap.h"

#include <gtest/gtest.h>

#include <cctype>
#include <string>
#include <string_view>
#include <vector>

namespace {

using namespace qzplay;

// A frame of H.264 a letter: K a key frame, S one that is predicted from it alone, P others build on, N none
// does, B none does and it is shown before the one that came before it, R says that all is whole three frames
// later. Small ones have a hole. "-": frames are missing.
struct Frame {
    std::vector<std::uint8_t> payload;
    SP_FRAME_INFO info;

    explicit Frame(char letter, int number) {
        const char kind = static_cast<char>(std::toupper(letter));
        payload = {0, 0, 1,
                   static_cast<std::uint8_t>(kind == 'K'                  ? 0x65
                                             : kind == 'N' || kind == 'B' ? 1
                                                                          : 0x41),
                   0x9A};
        if (kind == 'R') payload.insert(payload.begin(), {0, 0, 1, 6, 6, 1, 0x24, 0x80});
        info.type = FrameType::Video;
        info.encodeType = VideoCodec::H264;
        info.streamType = StreamType::QZAV;
        info.subType = kind == 'K'   ? VideoSubType::Key
                       : kind == 'S' ? VideoSubType::ReferencePredicted
                       : kind == 'B' ? VideoSubType::Bidirectional
                                     : VideoSubType::Predicted;
        info.hasHole = kind != letter;
        info.number = number;
        info.timeStamp = static_cast<std::uint32_t>(number * 40);
    }
};

// What becomes of each frame: itself where its picture is shown, else ".", or "d" where it is decoded.
std::string usesOf(std::string_view frames, bool isCopied = false, int codec = VideoCodec::H264) {
    CFrameGap gap;
    std::string uses;
    int number = 0;
    for (const char letter : frames) {
        if (letter == '-') {
            gap.LoseFrames();
            uses += '.';
            continue;
        }
        Frame frame(letter, number++);
        frame.info.payload = frame.payload.data();
        frame.info.payloadLength = static_cast<int>(frame.payload.size());
        frame.info.encodeType = codec;
        const CFrameGap::Use use = gap.UseOf(frame.info, isCopied);
        uses += use == CFrameGap::Use::Show ? letter : use == CFrameGap::Use::Decode ? 'd' : '.';
    }
    return uses;
}

}  // namespace

TEST(FrameGap, ReachesAsFarAsPicturesBuildOnWhatIsMissing) {
    const struct {
        const char* name;
        const char* frames;
        const char* want;
    } cases[] = {
        {"nothing is missing", "KPPBPKBBP", "KPPBPKBBP"},
        {"up to the next key frame", "KPpPPKPP", "KPdddKPP"},
        {"a key frame", "KPkPPKPP", "KPdddKPP"},
        {"with those that are shown before that", "KPpPPKBBPB", "KPdddK..PB"},
        {"not so where the group before is whole", "KPpPKPKBBP", "KPddKPKBBP"},
        {"no other builds on it", "KPnPPbBP", "KP.PP.BP"},
        {"the next one needs the key frame alone", "KPpPSPP", "KPddSPP"},
        {"… which is missing, too", "KPkPSPPK", "KPdddddK"},
        {"whole frames are missing", "KP-PSPK", "KP.dddK"},
        {"renewed bit by bit", "KPpPRPPPP", "KPdddddPP"},
        {"… from another frame on where that is missing, too", "KPpRPpPRPPPP", "KPddddddddPP"},
        {"… with one missing that doesn't count", "KPpRPnPPP", "KPddd.dPP"},
        {"… but for those that are shown before", "KPpRPPPBPB", "KPddddP.PB"},
    };
    for (const auto& c : cases) EXPECT_EQ(usesOf(c.frames), c.want) << c.name;
    // Nobody can leave out a picture of those that a player needs.
    EXPECT_EQ(usesOf("KPpPRPPPPKP", true), "KP.......KP");
    // Nor does it help those of other codecs.
    EXPECT_EQ(usesOf("KPpPPKP", false, VideoCodec::SVAC), "KP...KP");
    // Renewed as well, without a word of it.
    const std::string rest(2000, 'P');
    EXPECT_EQ(usesOf("Kp" + rest), "K" + std::string(1501, 'd') + rest.substr(1500));
}
