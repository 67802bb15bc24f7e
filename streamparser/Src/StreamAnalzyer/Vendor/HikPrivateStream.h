#pragma once

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Groups of blocks: a group's header describes the picture and tells how many blocks follow, each of them a
// frame. A header of the whole file, where there is one, tells the codecs.
class CHikPrivateStream : public CStreamParseBase {
public:
    int GetStreamType() const override { return StreamType::HikPrivate; }
    void Reset() override;
    static std::size_t Detect(Bytes data);

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    // What is neither header nor block is stepped over byte by byte.
    bool FindFrameEnd(const CLogicData&, std::size_t, SP_FRAME_INFO& frame) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override;

private:
    struct Group {
        int blocks = 0;  // still to come
        int width = 0, height = 0, frameRate = 0, bPictures = 0;
        SP_TIME time;
    };
    // `before`: so much of the group's header goes with its first block, so that recordings have it.
    bool BuildBlock(const CLogicData& input, std::size_t start, std::size_t before, SP_FRAME_INFO& frame);
    void ReadFile(const CHeaderFields& header);
    bool ReadGroup(const CHeaderFields& header);
    void DescribePicture(int subType, std::uint32_t flags, SP_FRAME_INFO& frame);

    // The codec that the header of the file names.
    int videoCodec_ = VideoCodec::H26L;
    SP_FRAME_INFO sound_;
    std::uint16_t norm_ = 0;  // which of two heights pictures have
    std::uint32_t sizeCode_ = 0;

    Group group_;
    std::unique_ptr<CESParser> parser_;  // for pictures of units, which the header doesn't tell
    int unitCodec_ = 0;
    int pictures_ = 0, sounds_ = 0;
};

}  // namespace Quzon::StreamParser
