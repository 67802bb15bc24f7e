#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIHeader.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"

namespace Quzon::StreamParser {

// AVI, with or without the indexes of OpenDML. Chunks have no time stamps: their place tells. An empty one
// hands out no frame, but its time passes and its number is missing.
//
// Payloads are as decoders take them: AAC gets the header that the file keeps only once.
class CAVIStream : public CStreamParseBase {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override { return StreamType::AVI; }

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    bool FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override;

private:
    struct Track : AviTrack {
        explicit Track(AviTrack&& track);
        void Count(std::uint64_t length);
        // Pictures are taken apart, so that the headers need say no more that they are packed.
        void TakeMark(std::span<std::uint8_t> headers);

        std::pair<std::uint16_t, std::uint16_t> fittedRate;
        std::unique_ptr<CESParser> parser;
        std::uint64_t units = 0, bytes = 0;  // so far
        int number = 0;
        bool packsPictures = false;
        // The picture that came before its own chunk, and where it stands.
        std::vector<std::uint8_t> packed;
        std::int64_t packedPosition = 0;
    };

    bool BuildFrame(Track& track, const CLogicData& input, std::size_t start, std::uint32_t length,
                    SP_FRAME_INFO& frame);
    bool ReadList(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame);
    void SkipChunk(const CLogicData& input, std::size_t start, std::uint64_t length, SP_FRAME_INFO& frame);
    // Null for a chunk that isn't played.
    Track* FindTrack(std::uint32_t name);
    bool LeadsOn(const CLogicData& input, std::size_t end);
    void DescribePicture(Track& track, SP_FRAME_INFO& frame);
    void DescribeSound(const Track& track, SP_FRAME_INFO& frame);
    void PutHeaderBefore(SP_FRAME_INFO& sound);
    int DeliverBlocks(const SP_FRAME_INFO& sound);
    int DeliverPicture(SP_FRAME_INFO frame);

    std::vector<Track> tracks_;
    bool hasHeader_ = false;
    bool hasIndexes_ = false;
    bool isOver_ = false;        // the index of a file with a single segment was reached
    std::uint64_t skipped_ = 0;  // so many bytes are still to be passed over
    bool lacksCodecData_ = false;
    CFrameHelper keyFrame_;
};

}  // namespace Quzon::StreamParser
