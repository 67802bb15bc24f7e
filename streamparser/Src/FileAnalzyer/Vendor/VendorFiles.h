#pragma once

#include <vector>

#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/FileAnalzyer/QZAV/QZAVFile.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/KaerStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/StarStream.h"
#include "streamparser/Src/StreamAnalzyer/ZUVE/ZUVEStream.h"

// Files of other recorders whose frames don't stand there as decoders take them. All that others need is
// their stream analyser.
namespace Quzon::StreamParser {

class CKaerFile : public CFileParseBase {
public:
    CKaerFile() : CFileParseBase(std::make_unique<CKaerStream>()) {}

protected:
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    std::vector<std::uint8_t> payload_;  // of the reading thread
};

class CStarFile : public CFileParseBase {
public:
    CStarFile() : CFileParseBase(std::make_unique<CStarStream>()) {}

protected:
    int RestoreFrame(const SP_INDEX_INFO& index, std::span<std::uint8_t> bytes,
                     SP_FRAME_INFO& frame) override;

private:
    // Used by the reading thread alone.
    CNestedFrame nested_;
    std::vector<std::uint8_t> payload_;
};

class CZUVEFile : public CQZAVFile {
public:
    CZUVEFile() : CQZAVFile(std::make_unique<CZUVEStream>(), std::make_unique<CZUVEStream>()) {}
};

}  // namespace Quzon::StreamParser
