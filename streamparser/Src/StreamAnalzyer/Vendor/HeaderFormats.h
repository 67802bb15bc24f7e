#pragma once

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

// The recorders whose streams HeaderStream.h cuts, each by its row in HeaderFormats.cpp.
namespace Quzon::StreamParser {

namespace HeaderFormats {
extern const HeaderFormat kDvr, kHuangHe, kLangChi, kLvff, kMdvrx, kPu8000, kSanli, kTdwy, kZwsj;
extern const HeaderFormat kDali264, kDaliMp4, kHengYi;
}  // namespace HeaderFormats

using CDvrStream = CStreamOf<HeaderFormats::kDvr>;
using CHuangHeStream = CStreamOf<HeaderFormats::kHuangHe>;
using CLangChiStream = CStreamOf<HeaderFormats::kLangChi>;
using CLvffStream = CStreamOf<HeaderFormats::kLvff>;
using CMdvrxStream = CStreamOf<HeaderFormats::kMdvrx>;
using CPu8000Stream = CStreamOf<HeaderFormats::kPu8000>;
using CSanliStream = CStreamOf<HeaderFormats::kSanli>;
using CTdwyStream = CStreamOf<HeaderFormats::kTdwy>;
using CZwsjStream = CStreamOf<HeaderFormats::kZwsj>;

// Two makes of frames, H.264 and MPEG-4: a text in the stream, "DALI264" or "DALIMP4", tells which follows.
class CDaliStream : public CHeaderStream {
public:
    CDaliStream() : CHeaderStream(HeaderFormats::kDali264) {}
    static std::size_t Detect(Bytes data);

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool IsNextStartCode(std::uint32_t window) override { return IsStartCode(window); }
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
};

// A header of the whole file tells the rates of pictures and sound.
class CHengYiStream : public CHeaderStream {
public:
    CHengYiStream() : CHeaderStream(HeaderFormats::kHengYi) {}
    static std::size_t Detect(Bytes data);

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool IsNextStartCode(std::uint32_t window) override { return IsStartCode(window); }
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;

private:
    int frameRate_ = 0, sampleRate_ = 0;
};

}  // namespace Quzon::StreamParser
