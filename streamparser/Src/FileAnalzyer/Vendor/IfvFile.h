#pragma once

#include <memory>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/FileAnalzyer/FileParseBase.h"

namespace Quzon::StreamParser {

// A file with an index of its own, in blocks that lead from one to the next. It lists the pictures.
class CIfvFile : public CFileParseBase {
public:
    CIfvFile() : CFileParseBase(nullptr) {}
    static std::size_t Detect(Bytes data);

protected:
    int FindFrames(IFileManipulate& file, std::int64_t start, std::int64_t end) override;

private:
    int ReadHeaders(IFileManipulate& file, std::int64_t& at);
    void ReadCodec(Bytes streamObject);
    void Add(IFileManipulate& file, Bytes entry, std::int64_t fileLength);

    int encodeType_ = 0;
    std::unique_ptr<CESParser> parser_;
    bool needsBytes_ = true;  // the listener does
    int pictures_ = 0;
    int frameRate_ = 25, width_ = 0, height_ = 0;
    std::vector<std::uint8_t> picture_;
};

}  // namespace Quzon::StreamParser
