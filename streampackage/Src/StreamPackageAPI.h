#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/FrameTime.h"

// The mux library: turns described frames into the bytes of one container. Order of calls: SG_CreateHandle,
// SG_CreateHeader, any number of SG_InputFrame, SG_CreateTailer, SG_DestroyHandle. A handle is used by one
// thread at a time. Every byte leaves through the caller's output function, called within these calls; what a
// call is given is read during that call only.

namespace Quzon::StreamPackage {
class CPackage;
}
using SGHandle = Quzon::StreamPackage::CPackage*;

namespace SGResult {
enum : int {
    Ok = 0,
    NullHandle = 1,
    Failure = 3,
    OutOfMemory = 4,
    Unsupported = 5,  // the container does not take this frame or encode type
    NullArgument = 6,
};
}

namespace SGContainer {
enum : int {
    // The last two have room for 64 bits from the beginning, in the one before them each frame lies in a box
    // of its own.
    MP4Small = 0,
    MOVSmall = 6,
    MP4Split = 12,
    MP4 = 14,
    MOV = 15,

    ASF = 1,
    ASFBroadcast = 5,  // without an end: no index, nothing written twice

    // Transport and program streams; all but the first of each are made for single makers and platforms.
    TS = 10,
    CdjfTS = 22,
    TzdzTS = 24,
    QzTS = 25,
    PS = 11,
    QzPS = 17,
    GaysPS = 18,
    GdPS = 20,
    CdjfPS = 21,

    AVI = 2,
    ZAV = 3,
    WAV = 16,
    ZAVToo = 19,

    FLV = 4,
    FLVLive = 8,  // without an end: nothing is written twice
    MKV = 13,
    RTP = 9,
};
}

namespace SGSeek {
enum : int { FromStart = 0, Append = 1, FromEnd = 2 };
}

// One piece of container output.
struct SGOutputInfo {
    std::uint32_t size = 28;
    const std::uint8_t* data = nullptr;
    std::uint32_t length = 0;  // a receiver that took less says so here
    int seekMode = SGSeek::Append;
    std::int64_t position = 0;
};

// The frame that a piece of output holds, or the last one packed.
struct SGFrameDescription {
    int type = 0;     // 'V', 'A', 'X' for data, 'U' for anything else
    int subType = 0;  // 1 key, 2 predicted, 3 bidirectional, 9 and 25 to 27 the others in their order
    std::int64_t presentationTime = 0;  // ms
    std::int64_t decodingTime = 0;
    bool valid = false;  // the fields below hold something: not for data frames
    int encodeType = 0;  // in the second numbering, see CPackage::GetPacketCapacityCPP
    int width = 0;
    int height = 0;
    int frameRate = 0;
    int sampleRate = 0;
    int bitRate = 0;
    int channels = 0;
    _QZTIME dateTime = 0;  // 0 unless the frame came with its own
};

struct SGCallbacks {
    std::uint32_t size = 24;  // below 24 the last function is taken as absent
    void* user = nullptr;
    void* (*allocate)(std::size_t size) = nullptr;  // the heap, unless given
    void (*free)(void* memory) = nullptr;
    void (*output)(SGOutputInfo* output, void* user) = nullptr;
    // Called in place of the one above by muxers that describe their output.
    void (*output2)(SGOutputInfo* output, const SGFrameDescription* frame, void* user) = nullptr;
};

// Settings for a whole container, all optional; each muxer reads what its format knows.
struct SGHeaderInfo {
    int videoEncodeType = 0;  // 0: no video
    int width = 0;
    int height = 0;
    int frameRate = 0;
    int audioEncodeType = 0;  // 0: no sound
    int sampleRate = 0;
    int bitsPerSample = 0;
    int channels = 0;
    std::int64_t startTime = -1;      // ms; -1: the first frame tells
    std::uint32_t reservedSpace = 0;  // for an index at the front

    // ZAV
    bool stampWithCurrentTime = false;  // whatever the frames say
    std::uint8_t userRecordLength = 0;  // an empty user record of this length until a frame brings its data
    int checksumKind = 0;               // 1 sum, 2 exclusive-or, 3 CRC-32; 0 leaves it
    bool noChecksum = false;
};

// One frame to pack: its record, and what only muxers ask for. They count where time stamps or numbers are 0.
// What a QZAV frame tells in its extension goes along into a ZAV record as it stands.
//
// Time stamps are of one clock in 32 bits, and muxers believe them. Those of a film's pictures tell when each
// is shown, those of a recorder's when each came: where B pictures are among them, that is another order.
struct SGFrameInfo : SP_FRAME_INFO {
    std::uint32_t size = 256;
    std::int64_t wallClock = 0;  // seconds since 1970 on the recorder's clock, Infra::toSeconds; 0: none
    bool audioGap = false;       // frames before this one are missing
    bool isStamped = false;      // the time stamp counts although it is 0
    int heldBack = 0;            // so many pictures a decoder holds back, where the headers may not tell
    // Pictures a second from the first one on, for files that have one rate: first/second. 0: as before.
    std::pair<std::uint64_t, std::uint64_t> rateOfFile = {};
    bool isUnheard = false;  // sound that decoders need for what follows, of the time before that
    // The part of the payload to encrypt, for ZAV alone and once the muxer has a key.
    std::uint16_t encryptOffset = 0;
    std::uint32_t encryptLength = 0;

    bool HasTimeStamp() const { return timeStamp != 0 || isStamped; }
    bool IsStampedAsShown() const { return isStampedAsShown(streamType); }
};

// Null for a container type without a muxer.
SGHandle SG_CreateHandle(int type, const SGCallbacks* callbacks);
int SG_DestroyHandle(SGHandle handle);
int SG_CreateHeader(SGHandle handle, const SGHeaderInfo* header);
int SG_InputFrame(SGHandle handle, const SGFrameInfo* frame);
int SG_CreateTailer(SGHandle handle);

const char* SG_GetVersion();
