#pragma once

#include <cstdint>

// What the demux library takes and answers besides frames (FrameRecord.h).

namespace ParserResult {
enum : int {
    Ok = 0,
    NoHandle = 1,
    NoFileAnalyser = 2,  // format of the file unknown, or not to be had in file mode
    NoStreamAnalyser = 3,
    ThreadFailed = 4,
    BadArgument = 6,
    WrongFormat = 9,
    ShortRead = 10,
    NotOpen = 11,
    BufferFull = 12,
    Refused = 13,  // also out of memory
    Empty = 14,
    Undetected = 15,
    NoReader = 16,
    OutOfRange = 17,
    NotYet = 18,  // ask again: it takes long, and something else may be wanted by now
};
}

// Where an indexed frame stands in its file.
struct SP_INDEX_INFO {
    std::int64_t payloadOffset = 0;
    std::int64_t frameOffset = 0;
    std::int64_t entry = 0;  // its number in the index, 0 for the first one
};

struct SP_FILE_STATISTICS {
    std::uint32_t fileSize = 0;      // its low 32 bits
    std::uint32_t creationTime = 0;  // as the container stores it, 0 when it has none
    std::uint32_t playTime = 0;      // ms while indexing, seconds in the finished record
    std::uint32_t frames = 0;
    std::uint32_t videoFrames = 0;
    std::uint32_t audioFrames = 0;
    std::uint32_t keyFrames = 0;
    std::uint32_t largestFrame = 0;
    bool hasHoles = false;  // places of the file couldn't be read, or it has too many frames
};

// Kinds of keys that SP_StreamEncryptKey and SP_FileEncryptKey take.
namespace KeyType {
enum : int {
    Aes = 1,     // 16, 24 or 32 bytes
    Stream = 8,  // a passphrase, or records of 49 bytes
    Caller = 9,  // an SP_KEY_BLOCK, like all that follow
    RingFirst = 10,
    RingLast = 13,
};
}

// A key with its companions. Whoever receives one copies what it points to.
struct SP_KEY_BLOCK {
    const std::uint8_t* key = nullptr;
    int keyLength = 0;
    const std::uint8_t* second = nullptr;  // the id that frames name it by
    int secondLength = 0;
    const std::uint8_t* publicKey = nullptr;  // 64 bytes, types 10 to 13 only
};

// What RTP packets carry: they don't tell it themselves.
struct SP_RTP_PARAM {
    int encodeType = 0;
    int payloadType = 0;
    int audioSampleRate = 0;
    int audioChannels = 0;
    int channelCount = 0;
    int channelId = 0;
    int discardFlag = 0;  // drop a frame in which packets are missing
    int audioPayloadType = 0;
    int audioEncodeType = 0;
    int deinterlace = 0;
    int frameRate = 0;
};
