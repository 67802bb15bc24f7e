#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/ParserRecord.h"

// The demux library as the play library calls it. Any thread may call; a handle names one pushed stream or
// one file. Results are ParserResults unless told otherwise.
//
// A stream: SP_CreateStreamParser; keys and parameters; then for each block SP_InputData and SP_GetOneFrame
// until it has no more; at the end SP_FlushBuffer and SP_GetOneFrame again.
// A file: SP_CreateFileHandle; keys; SP_FileParser; then SP_GetFrameByIndex for any frame indexed so far.
// Either ends with SP_Destroy.

const char* SP_GetVersion();

// Once per process. Companion libraries are looked for beside the library that the address lies in.
struct SP_STARTUP {
    const void* module = nullptr;
};
int SP_Startup(const SP_STARTUP* startup);

// Handle, or 0. `bufferSize` reserves nothing: a stream takes what its frames need.
int SP_CreateStreamParser(int bufferSize);
// A StreamType, 0 before the first data has shown it.
int SP_GetStreamType(int handle, unsigned* streamType);
int SP_InputData(int handle, const void* data, int length);
// The frame's bytes hold until the next input, flush or clear. Empty when there is none.
int SP_GetOneFrame(int handle, SP_FRAME_INFO* frame);
int SP_StreamEncryptKey(int handle, int type, const void* key, int length);
// What was fed and is not part of a frame yet. -1 before any input.
int SP_GetRemainData(int handle, const std::uint8_t** data, int* length);
int SP_FlushBuffer(int handle);
int SP_ClearBuffer(int handle);
// Type 0: an SP_RTP_PARAM. Types 2 to 8: an SP_KEY_BLOCK for the key type `type` + 5. Others are ignored.
int SP_SetParam(int handle, int type, const void* block, unsigned size);
// Whether the stream is read to find out if it is as the recorder wrote it. Payloads are then held against
// their check values, and what is left of damaged frames comes out, too, each with its FrameStatus.
int SP_CheckFrames(int handle, bool checks);

// What holds at the beginning of a stream, or of a file that isn't indexed yet, as CStreamHeaders::All has
// it. Its key frames get what they lack of that. Replaces all headers so far; without any the stream has
// none.
int SP_SetHeaders(int handle, int encodeType, const void* headers, int length);

// Ends the handle. Calls that still run with it finish; no callback runs any more when this returns, unless
// it is called from one.
int SP_Destroy(int handle);

// Handle, or 0 when the file cannot be opened. `type`: a StreamType, 0 to find it out.
int SP_CreateFileHandle(int type, const char* path);
int SP_FileEncryptKey(int handle, int type, const void* key, int length);

// Both run on the indexing thread. The frame callback is called with each indexed frame and its place, and at
// the end once more with nulls and 100 percent. A negative answer stops the reading of frame bytes, not the
// indexing.
using SP_FRAME_CALLBACK = int (*)(SP_FRAME_INFO* frame, const SP_INDEX_INFO* index, int percent, void* user);
using SP_INDEX_CALLBACK = int (*)(const SP_FILE_STATISTICS* statistics, void* user);
int SP_FileParser(int handle, SP_FRAME_CALLBACK onFrame, SP_INDEX_CALLBACK onIndexed, void* user);
// Ends the indexing as SP_Destroy does, now or before it has begun, but keeps the handle. For one that
// another thread still uses: destroyed, its number would soon name another file.
int SP_StopFile(int handle);
// The frame's bytes hold until the next call with this handle.
int SP_GetFrameByIndex(int handle, int index, SP_FRAME_INFO* frame);

// Takes the elements out of a data frame of intelligent analysis; `kind` is 1, 2, 3 or 21.
using SP_ELEMENT_CALLBACK = int (*)(int type, const void* element, int length, void* user);
int SP_ParseIVS(const void* data, int length, int kind, SP_ELEMENT_CALLBACK onElement, void* user);
