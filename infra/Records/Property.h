#pragma once

#include <cstdint>

namespace qzplay {

// Any function; whoever stores it under an id casts it back to the one type that id stands for.
using AnyFunction = void (*)();

// The settings interface that the play graph, its sources, decoders, renderers and callbacks share: a
// value or callback is set or read by a number, and 0 means that the component does not know it.
class Property {
public:
    virtual ~Property() = default;
    virtual int SetInt32(int /*id*/, int /*value*/) { return 0; }
    virtual int SetDouble(int /*id*/, double /*value*/) { return 0; }
    virtual int SetData(int /*id*/, const void* /*data*/, int /*length*/) { return 0; }
    virtual int SetCallBack(int /*id*/, AnyFunction /*function*/, std::intptr_t /*user*/) { return 0; }
    virtual int GetInt32(int /*id*/, int* /*value*/) { return 0; }
    virtual int GetDouble(int /*id*/, double* /*value*/) { return 0; }
};

// The owner of an id shows in one bit of it. An id can have several: they are tested in the order that the
// play graph gives.
namespace PropertyGroup {
enum : int {
    Graph = 0x100,
    PushedStream = 0x200,
    VideoDecoder = 0x400,
    VideoRender = 0x800,
    Callbacks = 0x2000,
    AudioRender = 0x4000,
    Recorder = 0x8000,
};
}

namespace PropertyId {
enum : int {
    IntervalFactor = 258,
    Flush = 641,
    StreamKey = 1153,
    DecodeThreads = 1154,
    DecodeStrategy = 1155,
    FrameChoice = 1156,
    DecoderListener = 1157,
    ReversePlay = 1158,
    DecoderType = 1159,
    PictureListener = 1162,
    LockCloseHW = 1163,
    RenderType = 2177,
    FirstCallback = 8321,
    LastCallback = 8357,
    LastFrameNumber = 8358,
    DecodeCallbackStream = 8359,
    AudioScaling = 16385,
};
}

}  // namespace qzplay
