#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/FileAnalzyer/ASF/AsfPackets.h"
#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/NestedFrame.h"

namespace Quzon::StreamParser {

// An ASF file. Its frames lie in parts over several packets, often among those of others: the index keeps the
// stretch from the first packet to the last, and the parts are joined again when a frame is read back.
class CASFFile : public CFileParseBase {
public:
    CASFFile() : CFileParseBase(nullptr) {}

protected:
    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    using Data = std::vector<std::uint8_t>;

    // A picture or a piece of sound on its way together.
    struct Object {
        AsfPart first;
        std::int64_t firstPacket = 0, lastPacket = 0;             // where they begin in the file
        std::vector<std::pair<std::size_t, std::int64_t>> parts;  // where they begin here and in the file
        Data data;

        std::int64_t PositionOf(std::size_t at) const;
        bool IsWhole() const { return first.objectLength > 0 && data.size() >= first.objectLength; }
    };
    struct Stream : AsfStream {
        explicit Stream(AsfStream&& stream);
        std::unique_ptr<CESParser> parser;
        SP_FRAME_INFO nested;  // what the last picture in another maker's frame says of itself
        Object object;
        int frames = 0;
    };

    int ReadHeader(IFileManipulate& file);
    void MeasureRate(IFileManipulate& file, std::int64_t end);
    template <typename OnPart>
    std::int64_t ForParts(IFileManipulate& file, std::int64_t end, OnPart onPart);
    Stream* FindStream(int number);

    void Add(Stream& stream, const AsfPart& part, Bytes data, std::int64_t packet);
    void Finish(Stream& stream);
    void HandOut(Stream& stream, SP_FRAME_INFO& object);
    void DescribePicture(Stream& stream, bool isKey, SP_FRAME_INFO& frame);
    static void DescribeSound(const Stream& stream, SP_FRAME_INFO& frame);
    void Unwrap(Stream& stream, Data& object);
    // Makes of an object what decoders and recorders take. On both threads.
    static Data Complete(const AsfStream& stream, bool isKey, Data object);

    // Once the header is read, both threads see the same.
    std::size_t packetLength_ = 0;
    std::uint32_t preroll_ = 0;
    std::int64_t packets_ = 0;  // where the first one begins
    std::vector<Stream> streams_;
    std::pair<std::uint16_t, std::uint16_t> rate_;  // measured; 0 where there were too few pictures
    std::uint32_t end_ = 0;                         // ms, of the last picture or sound

    CNestedFrame indexing_;

    // Used by the reading thread alone.
    CNestedFrame reading_;
    Data restored_;
};

}  // namespace Quzon::StreamParser
