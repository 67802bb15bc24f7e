/*
 * Offers streams and files as plain functions on number handles. One table holds the objects of
 * both kinds; With looks a handle up as the kind that the function needs, runs the call on the
 * object and answers NoHandle if there is none. Apart from that table these functions share no
 * state here: buffering, detection and locking are left to the objects. Null pointers for results
 * are turned away here, before the object is asked to write through them.
 */
#include "streamparser/Src/ParserMethod/StreamParser.h"

#include <memory>

#include "infra/Utils/ModuleLoader.h"
#include "streamparser/Src/ParserMethod/FileAnalyzer.h"
#include "streamparser/Src/ParserMethod/HandleMgr.h"
#include "streamparser/Src/ParserMethod/StreamAnalyzer.h"
#include "streamparser/Src/Tools/ParserLog.h"

using namespace Quzon::StreamParser;
namespace LogLevel = Quzon::Infra::LogLevel;

namespace {

constexpr const char* kSource = ".\\Src\\StreamParser";

// Never destroyed: ports may still play while the process ends.
CHandleMgr& Handles() {
    // A local static is set up once, by the first call, even when several threads make it
    // together.
    static CHandleMgr& handles = *new CHandleMgr;
    return handles;
}

// Runs the call on the object behind the handle, which lives at least as long.
template <typename Object, typename Call>
int With(int handle, Call call) {
    // The local keeps hold of the object during the call, so that another thread may destroy the
    // handle meanwhile.
    const auto object = Handles().Find<Object>(handle);
    return object ? call(*object) : ParserResult::NoHandle;
}

}  // namespace

const char* SP_GetVersion() { return "1.3.44.44542"; }

int SP_Startup(const SP_STARTUP* startup) {
    // Without a record nothing is set, and the call still succeeds.
    if (startup) qzplay::SetDllModuleHandle(startup->module);
    return ParserResult::Ok;
}

int SP_CreateStreamParser(int bufferSize) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_CreateStreamParser nBufferSize %d.\n", bufferSize);
    // The size only went into the log; the stream starts empty, with its format unknown.
    return Handles().Add(std::make_shared<CStreamAnalyzer>());
}

int SP_GetStreamType(int handle, unsigned* streamType) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_GetStreamType handle %ld, streamType pointer %p.\n",
               static_cast<long>(handle), static_cast<void*>(streamType));
    if (!streamType) return ParserResult::BadArgument;
    *streamType = 0;
    // With an unknown handle the lambda doesn't run, and the caller finds the 0 that was written
    // above.
    return With<CStreamAnalyzer>(handle, [&](CStreamAnalyzer& stream) {
        *streamType = static_cast<unsigned>(stream.GetStreamType());
        PARSER_LOG(kSource, LogLevel::Trace, "SP_GetStreamType handle %ld, streamType %d.\n",
                   static_cast<long>(handle), static_cast<int>(*streamType));
        return int{ParserResult::Ok};
    });
}

int SP_InputData(int handle, const void* data, int length) {
    // Null data and lengths of 0 or less are turned down by InputData itself, so an unknown handle
    // is reported first.
    return With<CStreamAnalyzer>(handle,
                                 [=](CStreamAnalyzer& stream) { return stream.InputData(data, length); });
}

int SP_GetOneFrame(int handle, SP_FRAME_INFO* frame) {
    return With<CStreamAnalyzer>(handle, [=](CStreamAnalyzer& stream) {
        // Checked inside the call, so that a bad handle wins over a null frame. The frame is then
        // left as it was, not cleared.
        return frame ? stream.GetOneFrame(*frame) : int{ParserResult::BadArgument};
    });
}

int SP_StreamEncryptKey(int handle, int type, const void* key, int length) {
    // The log gets the key's address and length, never its bytes.
    PARSER_LOG(kSource, LogLevel::Trace, "SP_StreamEncryptKey handle %ld, type %d, key %p, keylen %d.\n",
               static_cast<long>(handle), type, key, length);
    return With<CStreamAnalyzer>(handle,
                                 [=](CStreamAnalyzer& stream) { return stream.SetKey(type, key, length); });
}

int SP_GetRemainData(int handle, const std::uint8_t** data, int* length) {
    return With<CStreamAnalyzer>(handle, [=](CStreamAnalyzer& stream) {
        return data && length ? stream.GetRemainData(*data, *length) : int{ParserResult::BadArgument};
    });
}

int SP_FlushBuffer(int handle) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_FlushBuffer handle %ld.\n", static_cast<long>(handle));
    return With<CStreamAnalyzer>(handle, [](CStreamAnalyzer& stream) { return stream.Flush(); });
}

int SP_ClearBuffer(int handle) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_ClearBuffer handle %ld.\n", static_cast<long>(handle));
    return With<CStreamAnalyzer>(handle, [](CStreamAnalyzer& stream) {
        stream.Clear();
        return int{ParserResult::Ok};
    });
}

int SP_SetParam(int handle, int type, const void* block, unsigned size) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_SetParam handle %ld, nParamType %d.\n",
               static_cast<long>(handle), type);
    // Comes before the type is looked at, so a null block is refused even for types that are
    // otherwise ignored.
    if (!block) return ParserResult::BadArgument;
    return With<CStreamAnalyzer>(handle, [=](CStreamAnalyzer& stream) -> int {
        if (type == 0) {
            // A longer record is accepted and its tail ignored, whereas key blocks below must have
            // the exact size.
            if (size < sizeof(SP_RTP_PARAM)) return ParserResult::BadArgument;
            return stream.SetRtpParam(*static_cast<const SP_RTP_PARAM*>(block));
        }
        // Type 1, negative types and those above 8 change nothing, yet count as success.
        if (type < 2 || type > 8) return ParserResult::Ok;
        if (size != sizeof(SP_KEY_BLOCK)) return ParserResult::BadArgument;
        const int keyType = type + 5;
        // Types 2 to 8 become key types 7 to 13. All but KeyType::Stream hand over the whole block
        // as the key; for that one the key and its length are taken out of the block first.
        if (keyType != KeyType::Stream) return stream.SetKey(keyType, block, static_cast<int>(size));
        const auto& key = *static_cast<const SP_KEY_BLOCK*>(block);
        return stream.SetKey(keyType, key.key, key.keyLength);
    });
}

int SP_CheckFrames(int handle, bool checks) {
    return With<CStreamAnalyzer>(handle, [=](CStreamAnalyzer& stream) { return stream.SetChecks(checks); });
}

int SP_SetHeaders(int handle, int encodeType, const void* headers, int length) {
    // No headers at all is a valid call, even with a null pointer: it takes away those set before.
    if (length < 0 || (length > 0 && !headers)) return ParserResult::BadArgument;
    const Bytes all(static_cast<const std::uint8_t*>(headers), static_cast<std::size_t>(length));
    const auto set = [&](auto& object) { return object.SetHeaders(encodeType, all); };
    // The handle may name a stream or a file. Only NoHandle leads on to the second lookup; any
    // other answer of the stream stands. If neither kind is found, the caller gets the NoHandle of
    // the second.
    const int result = With<CStreamAnalyzer>(handle, set);
    return result == ParserResult::NoHandle ? With<CFileAnalyzer>(handle, set) : result;
}

int SP_Destroy(int handle) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_Destroy handle %ld.\n", static_cast<long>(handle));
    // Needs no kind, unlike With: the table ends handles of streams and files alike.
    return Handles().Destroy(handle) ? ParserResult::Ok : ParserResult::NoHandle;
}

int SP_CreateFileHandle(int type, const char* path) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_CreateFileHandle nType %d.\n", type);
    const auto file = std::make_shared<CFileAnalyzer>();
    // The file gets a handle only once it is open. On failure the last reference goes with this
    // function, and the object with it.
    return file->Open(type, path) ? Handles().Add(file) : 0;
}

int SP_FileEncryptKey(int handle, int type, const void* key, int length) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_FileEncryptKey handle %ld, nType %d, key %p, keylen %d.\n",
               static_cast<long>(handle), type, key, length);
    return With<CFileAnalyzer>(handle, [=](CFileAnalyzer& file) { return file.SetKey(type, key, length); });
}

int SP_FileParser(int handle, SP_FRAME_CALLBACK onFrame, SP_INDEX_CALLBACK onIndexed, void* user) {
    PARSER_LOG(kSource, LogLevel::Trace, "SP_FileParser %ld.\n", static_cast<long>(handle));
    return With<CFileAnalyzer>(handle,
                               [=](CFileAnalyzer& file) { return file.Start(onFrame, onIndexed, user); });
}

int SP_StopFile(int handle) {
    return With<CFileAnalyzer>(handle, [](CFileAnalyzer& file) {
        // Only the work ends here; the object stays in the table, and the handle goes on naming
        // it.
        file.Close();
        return int{ParserResult::Ok};
    });
}

int SP_GetFrameByIndex(int handle, int index, SP_FRAME_INFO* frame) {
    return With<CFileAnalyzer>(handle, [=](CFileAnalyzer& file) {
        return frame ? file.GetFrame(index, *frame) : int{ParserResult::BadArgument};
    });
}

// What an element of each kind of data looks like inside is not known yet: the consumer gets the whole.
int SP_ParseIVS(const void* data, int length, int kind, SP_ELEMENT_CALLBACK onElement, void* user) {
    const bool known = kind == 1 || kind == 2 || kind == 3 || kind == 21;
    if (!data || length <= 0 || !known || !onElement) return ParserResult::BadArgument;
    // One call with element type 1 and all the data. The consumer's answer isn't used, and the
    // pointer is the caller's own, not a copy.
    onElement(1, data, length, user);
    return ParserResult::Ok;
}
