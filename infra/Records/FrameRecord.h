#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The one frame record of the play library: the demultiplexers fill it, the file index, the play engine,
// the decoders and the muxers read it. It lives in memory only; what a file needs of it is written field
// by field. Pointers lead into the input of whoever filled the record and hold until its next input.

struct SP_TIME {
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int millisecond = 0;
};

namespace FrameType {
enum : int { None = 0, Video = 1, Audio = 2, Data = 3 };
}

namespace VideoSubType {
enum : int {
    Key = 0,
    Predicted = 1,
    Bidirectional = 2,
    KeyJpeg = 8,              // every picture stands alone; up to 50 may wait in reverse play
    KeySmart = 18,            // key frame of a stream whose groups may refer to an older key frame
    ReferencePredicted = 19,  // predicted from the key frame alone: a seek jumps from the one to the other
    KeySmartLong = 20,
};
}

// Why a frame was handed on although it is not whole, or what else it tells.
namespace FrameStatus {
enum : int {
    Ok = 0,
    Damaged = 2,  // frame length 4: the search goes on behind those four bytes
    HeaderChecksum = 3,
    PayloadChecksum = 4,
    StrayTrailer = 5,
    NumberGap = 7,  // no payload: says that frames before the next one are missing
    AttachmentDamaged = 8,
    ParserFailed = 9,
    Incomplete = 11,  // also a single field
    DecryptionFailed = 13,
};
}

namespace StreamType {
enum : int {
    Unknown = 0,
    PS = 7,
    QZAV = 8,
    ASF = 9,
    ElementaryFrame = 11,
    TS = 12,
    QZAVVariant = 13,
    AVI = 14,
    MP4 = 15,
    WAV = 17,
    FLV = 18,
    RTP = 20,
    MPEG4 = 21,
    H264 = 22,
    H265 = 23,
    MPEG2 = 25,
    SVAC = 26,
    QZPS = 31,
    HengYi = 129,
    HuangHe = 130,
    LangChi = 131,
    Tdwy = 132,
    Dali = 133,
    Lvff = 134,
    H3c = 135,
    Mdvrx = 137,
    Pu8000 = 138,
    Dvr = 139,
    IFV = 140,
    Zwsj = 142,
    Sanli = 143,
    HikPrivate = 144,
    HikPS = 145,
    Star = 146,
    Liyuan = 147,
    Kaer = 148,
    Ssav = 149,
    ZUVE = 150,
    StarEx = 152,
    DongYang = 153,
    Crearo = 154,
    MP3 = 155,
    AAC = 156,
    XGZT = 157,
    HBV30 = 158,
    Legacy = 194,
};
}

namespace VideoCodec {
enum : int {
    MPEG4 = 1,
    H264 = 2,
    MJPEG = 3,
    H264High = 4,
    JPEG2000 = 6,
    H264Other = 8,
    MPEG2 = 9,
    SVAC = 11,
    H265 = 12,
    SVAC2 = 13,
    H263 = 35,
    MSMPEG4v1 = 37,
    MSMPEG4v2 = 38,
    MSMPEG4v3 = 39,
    WMV1 = 40,
    WMV2 = 41,
    FLV1 = 46,
    Raw = 52,
    H261 = 53,
    H26L = 129,
};
}

namespace AudioCodec {
enum : int {
    PCM8 = 7,
    G729 = 8,
    ImaAdpcm = 9,
    G711u = 10,
    PCM16 = 12,
    MsAdpcm = 13,
    G711a = 14,
    AMR = 15,
    PCM16Other = 16,
    G711uOther = 22,
    G723_1 = 25,
    AAC = 26,
    G726_40 = 27,
    G726_32 = 28,
    G726_24 = 29,
    G726_16 = 30,
    MP2 = 31,
    OggVorbis = 32,
    MP3 = 33,
    G722_1 = 34,
    Opus = 38,
    Talk = 48,
};
}

namespace ScanMode {
enum : int { Interlaced = 0, InterlacedOther = 1, Progressive = 2 };
}

// What the extension records of a QZAV frame carry on for image algorithms, overlays and recorders.
// The names follow the record's tag where only the consumer knows the meaning.
struct SP_FRAME_INFO_EX {
    int frameNumber = 0;
    int subType = 0;
    std::array<std::uint8_t, 3> bytes85{};
    std::array<std::uint8_t, 3> bytes91{};
    int has93 = 0;
    std::array<int, 4> values93{};

    // 0x99: grid of regions; the table begins gridTableOffset bytes into the frame.
    std::uint8_t gridColumns = 0;
    std::uint8_t gridRows = 0;
    std::uint16_t gridWidth = 0;
    std::uint16_t gridHeight = 0;
    std::uint32_t gridTableOffset = 0;
    std::uint16_t gridTableSize = 0;

    std::uint8_t byte9A = 0;
    std::array<std::uint16_t, 3> words9A{};
    std::array<std::uint8_t, 4> bytes9B{};

    std::uint32_t word9C = 0;
    const std::uint8_t* privateData = nullptr;  // 0x9C
    std::uint16_t privateLength = 0;
    std::uint8_t byte6Of9C = 0;
    std::uint8_t byte7Of9C = 0;

    const std::uint8_t* dataB0 = nullptr;
    std::uint8_t lengthB0 = 0;
    std::uint16_t wordB0 = 0;
    const std::uint8_t* dataB1 = nullptr;
    std::uint8_t lengthB1 = 0;

    int referenceNumber = 0;  // 0xB2: number of the frame that this one is predicted from

    std::uint8_t columnsB4 = 0;
    std::uint8_t rowsB4 = 0;
    std::uint32_t tableOffsetB4 = 0;
    std::uint16_t tableSizeB4 = 0;
};

// How a frame's payload is protected. The region comes from the file: whoever deciphers it checks it
// against the payload first, in 64 bits.
struct SP_ENCRYPTION {
    int method = 0;  // 0 clear
    std::uint32_t offset = 0;
    std::uint32_t length = 0;
    std::uint32_t recordOffset = 0;  // of the extension record that says so, from the start of the frame
    bool decrypted = false;

    // 0xB3, to test a key before it is used.
    bool hasKeyCheck = false;
    std::uint32_t keyCheck = 0;
    std::array<std::uint8_t, 2> keySalt{};

    // 0xB5 and 0xB6.
    std::array<std::uint8_t, 20> keyId{};
    std::uint16_t checkValue = 0;
    std::array<std::uint8_t, 16> vector{};
    int algorithm = 0;
    std::array<std::uint8_t, 16> key{};
};

struct SP_DATA_PREFIX22 {
    std::uint16_t first = 0;
    std::uint16_t second = 0;
    std::uint8_t third = 0;
    std::uint8_t fourth = 0;
    std::uint32_t fifth = 0;
};

// Recorders with several sensors tell with key frames which of them made the picture.
struct SP_SENSORS {
    int value = 0;
    int first = 0;
    int second = 0;
    int third = 0;
    int fourth = 0;
};

struct SP_FRAME_INFO {
    int type = 0;        // FrameType
    int subType = 0;     // VideoSubType, or the kind of a data frame
    int encodeType = 0;  // VideoCodec or AudioCodec
    int streamType = 0;  // StreamType
    int status = 0;      // FrameStatus
    // Some of it is missing: the disk couldn't read it, or FrameHole.h tells so. With status NumberGap, whole
    // frames are, which stood before the next one.
    bool hasHole = false;
    bool isDamaged =
        false;  // with status NumberGap: it is no pause, for something that was a frame stands there

    const std::uint8_t* payload = nullptr;
    int payloadLength = 0;
    const std::uint8_t* frame = nullptr;  // with its headers
    int frameLength = 0;

    SP_TIME time;
    std::uint32_t timeStamp = 0;  // ms; the QZAV formats count 16 bits, so take differences modulo 65,536
    int number = 0;

    int frameRate = 0;
    std::uint16_t rateNumerator = 0;
    std::uint16_t rateDenominator = 0;
    bool isRateNew = false;  // too few pictures have come to hold it against their times
    int width = 0;
    int height = 0;
    std::uint16_t codedWidth = 0;
    std::uint16_t codedHeight = 0;
    int interlace = 0;   // ScanMode
    int fieldFlags = 0;  // 0 frame, 1 and 2 the two fields
    int rotation = 0;    // right angles, clockwise
    int bitDepth = 0;
    int h265Value = 0;
    int bPictures = 0;  // between two others, where the container tells it
    // What a container keeps for the decoder alone, such as the tables of WMV2.
    const std::uint8_t* codecData = nullptr;
    int codecDataLength = 0;
    bool lacksHeaders = false;  // its payload got those that the stream told only earlier
    // By which the container of a key frame tells what it holds, as that came: a part of the stream that
    // begins with the frame needs them.
    const std::uint8_t* tables = nullptr;
    int tablesLength = 0;

    int sampleRate = 0;
    int bitsPerSample = 0;
    int channels = 0;
    int audioBitRate = 0;
    std::uint16_t channelIndex = 0;  // which of the port's ten outputs plays it
    std::uint16_t channelCount = 0;

    int streamCount = 0;
    int programCount = 0;
    int programNumber = 0;
    int channelId = 0;

    SP_ENCRYPTION encryption;

    std::uint8_t byte8B = 0;
    std::array<std::uint8_t, 2> bytes94{};  // the second one names the group of frames this one belongs to
    std::array<std::uint8_t, 2> bytes96{};  // second-track flag and track value of a sound frame
    std::uint16_t wordA0 = 0;
    std::uint8_t byteA1 = 0;

    // Prefixes of data frames 21 and 22, in the order in which they stand there.
    std::array<std::uint8_t, 3> prefix21{};
    SP_DATA_PREFIX22 prefix22;

    std::int64_t payloadPosition = 0;  // in all input fed so far, or in the file
    std::int64_t framePosition = 0;
    bool sharesPacket = false;  // begins in a packet that belongs to the frame before

    bool isLeadIn = false;  // has the picture of the next frame, with headers: see QzavFrame.h
    std::array<int, 9> fisheye{};
    int watermarkKind = 0;  // the status as the parser told it
    // There is nothing that the frame could be held against, which only who checks a record asks. In play
    // that goes for all frames of a file: only those of pushed streams are compared with what they tell.
    bool lacksCheck = false;

    // Play heeds these, but no parser fills them: no format is known to tell them.
    bool nested = false;  // the payload is a stream of its own behind nestedHeader bytes
    int nestedHeader = 0;
    bool skipInReverse = false;
    float catchUp = 0;
    int dataKind = 0;
    int osdValue = 0;
    int osdKind = 0;
    SP_SENSORS sensors;
    const std::uint8_t* overlay = nullptr;  // at most 32 bytes, valid as long as the payload
    int overlayLength = 0;

    SP_FRAME_INFO_EX ext;
};

inline std::span<const std::uint8_t> payloadOf(const SP_FRAME_INFO& frame) {
    return {frame.payload, static_cast<std::size_t>(frame.payload ? std::max(frame.payloadLength, 0) : 0)};
}

// For a record that is kept longer than the input it describes.
inline void forgetInput(SP_FRAME_INFO& frame) {
    frame.payload = frame.frame = frame.overlay = frame.codecData = frame.tables = nullptr;
    frame.payloadLength = frame.overlayLength = frame.codecDataLength = frame.tablesLength = 0;
    frame.ext.privateData = frame.ext.dataB0 = frame.ext.dataB1 = nullptr;
    frame.ext.privateLength = frame.ext.lengthB0 = frame.ext.lengthB1 = 0;
}

// A picture that decodes without any other: where play, seeks and reverse groups begin.
constexpr bool isKeySubType(int subType) {
    return subType == VideoSubType::Key || subType == VideoSubType::KeyJpeg ||
           subType == VideoSubType::KeySmart || subType == VideoSubType::KeySmartLong;
}
constexpr bool isKeyFrame(const SP_FRAME_INFO& frame) {
    return frame.type == FrameType::Video && isKeySubType(frame.subType);
}
// A picture that needs none but the key frame before it, like those behind it: they make a group of their
// own.
constexpr bool beginsGroup(int subType) {
    return isKeySubType(subType) || subType == VideoSubType::ReferencePredicted;
}

// Recorders have several numbers for the same codec.
constexpr bool isH264(int encodeType) {
    return encodeType == VideoCodec::H264 || encodeType == VideoCodec::H264High ||
           encodeType == VideoCodec::H264Other;
}

// In pictures a second. Records of one picture a minute exist; slower ones are damage.
inline double frameRateOf(const SP_FRAME_INFO& frame) {
    double rate = frame.frameRate > 0 ? frame.frameRate : 25;
    if (frame.rateNumerator != 0 && frame.rateDenominator != 0)
        rate = double(frame.rateNumerator) / frame.rateDenominator;
    return std::clamp(rate, 1.0 / 60, 1000.0);
}
