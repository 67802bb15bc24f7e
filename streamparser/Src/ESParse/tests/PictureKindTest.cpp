/*
 * Checks that FindPictureKind tells key from predicted pictures by a few leading bytes, codec by
 * codec, through one table of cases.
 */
#include "streamparser/Src/ESParse/PictureKind.h"

#include <gtest/gtest.h>

#include <vector>

#include "infra/Records/FrameRecord.h"

using namespace Quzon::StreamParser;

TEST(PictureKind, ShowsInTheFirstBits) {
    struct Case {
        const char* name;
        int encodeType;
        // In plain H.263 the fifth byte decides: 8 is 00001000 and 0xA is 00001010, where the bit
        // of value 2 means predicted. H.263+ has format 111 there and gives the type later, in the
        // eighth byte: 0 against 4.
        std::vector<std::uint8_t> picture;
        int kind;
    };
    // As ffmpeg writes them, but for the first version of Microsoft's, which it only reads.
    for (const Case& c :
         {Case{"H.263", VideoCodec::H263, {0, 0, 0x80, 2, 8, 2, 8}, VideoSubType::Key},
          Case{"predicted", VideoCodec::H263, {0, 0, 0x80, 6, 0xA, 2, 2}, VideoSubType::Predicted},
          Case{"H.263+", VideoCodec::H263, {0, 0, 0x80, 2, 0x1C, 0xAC, 0x21, 0, 0x12}, VideoSubType::Key},
          Case{"predicted",
               VideoCodec::H263,
               {0, 0, 0x80, 6, 0x1C, 0xAC, 0x21, 4, 0x92},
               VideoSubType::Predicted},
          Case{"MPG4", VideoCodec::MSMPEG4v1, {0, 0, 1, 0, 0xF8}, VideoSubType::Key},
          Case{"predicted", VideoCodec::MSMPEG4v1, {0, 0, 1, 0, 0xFA}, VideoSubType::Predicted},
          Case{"JPEG", VideoCodec::MJPEG, {0xFF, 0xD8}, VideoSubType::KeyJpeg},
          Case{"raw", VideoCodec::Raw, {0xFF}, VideoSubType::Key}}) {
        // The codec is printed too, as several cases share the name "predicted".
        EXPECT_EQ(FindPictureKind(c.encodeType, c.picture), c.kind) << c.name << " in " << c.encodeType;
    }
}
