#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/ParserRecord.h"

// The demux library as the play library calls it. Any thread may call; a handle names one pushed stream or
// one file. Results are ParserResults unless told otherwise.
//
// A stream: SP_CreateStreamParser; keys and parameters; then for each block SP_InputData and SP_GetOneFrame
// until it has no more; at the end SP_FlushBuffer and SP_GetOneFrame again. A file: SP_CreateFileHandle;
// keys; SP_FileParser; then SP_GetFrameByIndex for any frame indexed so far. Either ends with SP_Destroy.

const char* SP_GetVersion();

// The folder from which companion libraries are loaded goes with the module; on this system they stand beside
// it.
struct SP_STARTUP {
    void* module = nullptr;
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

// Ends the handle. Calls that still run with it finish; no callback runs any more when this returns, unless
// it is called from one.
int SP_Destroy(int handle);
