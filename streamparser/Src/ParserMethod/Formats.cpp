/*
 * Ties each stream type to the function that detects it and to those that make its analysers for
 * streams and files. FindFormat picks a row of the table by its type. DetectFormat asks the rows
 * in turn and keeps the one whose proof ends at the earliest byte. Bare streams whose data doesn't
 * begin with a mark have their proof moved back by BareFrom, which gives a container the time to
 * show itself. Callers get a pointer to the row and make the analyser through it.
 */
#include "streamparser/Src/ParserMethod/Formats.h"

#include <algorithm>
#include <iterator>

#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/FileAnalzyer/ASF/ASFFile.h"
#include "streamparser/Src/FileAnalzyer/AVI/AVIFile.h"
#include "streamparser/Src/FileAnalzyer/FLV/FLVFile.h"
#include "streamparser/Src/FileAnalzyer/FileParseBase.h"
#include "streamparser/Src/FileAnalzyer/MP4/MP4File.h"
#include "streamparser/Src/FileAnalzyer/PS/PSFile.h"
#include "streamparser/Src/FileAnalzyer/QZAV/QZAVFile.h"
#include "streamparser/Src/FileAnalzyer/Sound/SoundFile.h"
#include "streamparser/Src/FileAnalzyer/TS/TSFile.h"
#include "streamparser/Src/FileAnalzyer/Vendor/IfvFile.h"
#include "streamparser/Src/FileAnalzyer/Vendor/VendorFiles.h"
#include "streamparser/Src/ParserMethod/Marks.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"
#include "streamparser/Src/StreamAnalzyer/FLV/FlvStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/HikPsStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/TSStream.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/QZOld/QZOldStream.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RTPStream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawMPEGStream.h"
#include "streamparser/Src/StreamAnalzyer/Raw/RawSvacStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/DongYangStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HBStreamV30.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderFormats.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HikPrivateStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/PieceStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/SsavStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/StarStreamEx.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/WrappedStream.h"
#include "streamparser/Src/StreamAnalzyer/Wav/WavStream.h"

namespace Quzon::StreamParser {

namespace {

// The rows need plain functions of one signature, whatever class they make. These templates give
// one for each analyser, and their addresses can stand in a constexpr table.
template <typename Analyser>
std::unique_ptr<IStreamAnalzyer> Stream() {
    return std::make_unique<Analyser>();
}
template <typename Analyser>
std::unique_ptr<IFileAnalzyer> File() {
    return std::make_unique<Analyser>();
}
// A file that holds nothing but the stream.
template <typename Analyser>
std::unique_ptr<IFileAnalzyer> FileOf() {
    // The file parser takes over the stream analyser and owns it from here on.
    return std::make_unique<CFileParseBase>(std::make_unique<Analyser>());
}

// The format of a recorder whose files hold its stream.
template <typename Analyser>
constexpr Format Recorder(int type) {
    // `bare` and `countPictures` keep their defaults, so the proof of such a format counts at once
    // and is never moved back by BareFrom.
    return {type, Analyser::Detect, Stream<Analyser>, FileOf<Analyser>};
}

// Where two formats are certain at the same byte, the earlier row holds.
constexpr Format kFormats[] = {
    {StreamType::QZAV, CQZAVStream::Detect, Stream<CQZAVStream>, File<CQZAVFile>},
    {StreamType::PS, DetectProgramStream, Stream<CPSStream>, File<CPSFile>},
    {StreamType::QZPS, nullptr, Stream<CPSStream>, File<CPSFile>},
    {StreamType::HikPS, CHikPsStream::Detect, Stream<CHikPsStream>, File<CPSFile>},
    {StreamType::TS, DetectTransportStream, Stream<CTSStream>, File<CTSFile>},
    {StreamType::AVI, DetectAvi, Stream<CAVIStream>, File<CAVIFile>},
    {StreamType::WAV, DetectWave, Stream<CWavStream>, FileOf<CWavStream>},
    {StreamType::FLV, DetectFlv, Stream<CFlvStream>, File<CFLVFile>},
    {StreamType::MP4, DetectMp4, nullptr, File<CMP4File>},
    {StreamType::ASF, DetectAsf, nullptr, File<CASFFile>},
    {StreamType::MP3, DetectMp3, nullptr, File<CMP3File>},
    {StreamType::AAC, DetectAac, nullptr, File<CAACFile>, true},
    {StreamType::SVAC, DetectSvac, Stream<CRawSvacStream>, FileOf<CRawSvacStream>, true},
    {StreamType::H265, DetectH265, Stream<CRawH265Stream>, FileOf<CRawH265Stream>, true, CountH265Pictures},
    {StreamType::H264, DetectH264, Stream<CRawH264Stream>, FileOf<CRawH264Stream>, true, CountH264Pictures},
    {StreamType::MPEG4, DetectMpeg4, Stream<CRawMPEG4Stream>, FileOf<CRawMPEG4Stream>, true},
    {StreamType::MPEG2, DetectMpeg2, Stream<CRawMPEG2Stream>, FileOf<CRawMPEG2Stream>, true},
    Recorder<CDaliStream>(StreamType::Dali),
    Recorder<CDvrStream>(StreamType::Dvr),
    Recorder<CHengYiStream>(StreamType::HengYi),
    Recorder<CHuangHeStream>(StreamType::HuangHe),
    Recorder<CLangChiStream>(StreamType::LangChi),
    Recorder<CLvffStream>(StreamType::Lvff),
    Recorder<CMdvrxStream>(StreamType::Mdvrx),
    Recorder<CPu8000Stream>(StreamType::Pu8000),
    Recorder<CSanliStream>(StreamType::Sanli),
    Recorder<CTdwyStream>(StreamType::Tdwy),
    Recorder<CZwsjStream>(StreamType::Zwsj),
    Recorder<CHikPrivateStream>(StreamType::HikPrivate),
    {StreamType::Kaer, CKaerStream::Detect, Stream<CKaerStream>, File<CKaerFile>},
    {StreamType::Star, CStarStream::Detect, Stream<CStarStream>, File<CStarFile>},
    {StreamType::ZUVE, CZUVEStream::Detect, Stream<CZUVEStream>, File<CZUVEFile>},
    {StreamType::IFV, CIfvFile::Detect, Stream<CIfvStream>, File<CIfvFile>},
    // These come over the network alone.
    {StreamType::RTP, nullptr, Stream<CRTPStream>, nullptr},
    {StreamType::H3c, CH3cStream::Detect, Stream<CH3cStream>, nullptr},
    {StreamType::Liyuan, CLiyuanStream::Detect, Stream<CLiyuanStream>, nullptr},
    {StreamType::Ssav, CSsavStream::Detect, Stream<CSsavStream>, nullptr},
    {StreamType::StarEx, CStarStreamEx::Detect, Stream<CStarStreamEx>, nullptr},
    {StreamType::DongYang, CDongYangStream::Detect, Stream<CDongYangStream>, nullptr},
    {StreamType::Crearo, CCrearoStream::Detect, Stream<CCrearoStream>, nullptr},
    {StreamType::XGZT, CXGZTStream::Detect, Stream<CXGZTStream>, nullptr},
    {StreamType::HBV30, CHBStreamV30::Detect, Stream<CHBStreamV30>, nullptr},
    {StreamType::Legacy, nullptr, Stream<CQZOldStream>, FileOf<CQZOldStream>},
};

// So much data of a bare stream is looked at for the marks of a container around it.
constexpr std::size_t kPatience = 1024 * 1024;
// Sound containers show a mark with every picture, or with so much data.
constexpr std::size_t kLongestWithoutMark = 64 * 1024;
// This matters only for rows with a `countPictures`, which are H.265 and H.264; the other bare
// formats wait for the whole of kPatience.
constexpr int kPicturesWithoutMark = 3;

// How much data shows that there is no container around a bare stream, which is certain at this byte.
std::size_t BareFrom(const Format& format, std::size_t certain, Bytes data, bool isLive) {
    const std::size_t most = certain + kPatience;
    // A file can be read on at little cost, so it gets the full wait: a proof at byte 100 counts
    // from 100 + 1048576 = 1048676.
    if (!isLive || !format.countPictures) return most;
    const std::size_t pictures = format.countPictures(data, kPicturesWithoutMark);
    // With a proof at byte 50 and the third picture at 40000, the 64 KiB decide and the answer is
    // 65536; with the third picture at 200000 it is 200000. A third picture at 2000000 would
    // exceed the limit, so 50 + 1048576 = 1048626 holds. The count is 0 while fewer than three
    // pictures have begun, and then the limit holds as well.
    return pictures == 0 ? most : std::min(std::max({certain, pictures, kLongestWithoutMark}), most);
}

}  // namespace

const Format* FindFormat(int type) {
    // On an array the search gives a plain pointer, so the result leads into the static table: it
    // stays valid as long as the program runs, and nobody has to free it.
    const auto found = std::ranges::find(kFormats, type, &Format::type);
    return found == std::end(kFormats) ? nullptr : found;
}

const Format* DetectFormat(Bytes data, bool ended, bool isLive) {
    // Zeros show nothing, and each format would take its time to see that. A disk that fails leaves many.
    if (std::ranges::all_of(data, [](std::uint8_t byte) { return byte == 0; })) return nullptr;
    // Empty data never comes this far, as all_of holds for no bytes at all. A start code may stand
    // at the first or second byte, so that both 00 00 01 and 00 00 00 01 count as a beginning; AAC
    // has its ADTS header instead.
    const bool beginsWithMark =
        FindStartCode(data.first(std::min<std::size_t>(data.size(), 4))) <= 1 || IsAdtsHeader(data);
    const Format* best = nullptr;
    std::size_t certain = 0;
    for (const Format& format : kFormats) {
        // Nobody looks further than where another format is certain.
        const Bytes searched = best ? data.first(std::min(data.size(), certain)) : data;
        std::size_t at = format.detect ? format.detect(searched) : 0;
        if (at == 0) continue;
        // The detector's answer is only where the marks were seen. Moved back, it loses to any
        // container that is certain before the new place, even though the bare row's own marks
        // came first.
        if (format.bare && !beginsWithMark) at = BareFrom(format, at, data, isLive);
        // A place behind the data means that more is needed, so it counts only when no more will
        // come. The comparison is strict, which leaves the earlier row in place when two are
        // equal. Without `ended`, a bare stream still waiting gives null, and the caller asks
        // again with more data.
        if ((at <= data.size() || ended) && (!best || at < certain)) {
            best = &format;
            certain = at;
        }
    }
    return best;
}

}  // namespace Quzon::StreamParser
