#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/thread.h"
#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"
#include "streamparser/Src/ParserMethod/HandleMgr.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "streamparser/Src/StreamAnalzyer/KeyList.h"

namespace Quzon::StreamParser {

struct Format;

// One file: indexed on a thread of its own, which reports every frame, while its frames are read back by
// number. Any thread may call. The indexing thread keeps the object alive until it ends.
class CFileAnalyzer : public IDemuxObject,
                      public std::enable_shared_from_this<CFileAnalyzer>,
                      private IIndexCallBack {
public:
    // `type`: a StreamType, 0 to find it out.
    bool Open(int type, const char* path);
    // Keys may come before the indexing begins.
    int SetKey(int type, const void* key, int length);
    // As SP_SetHeaders; nothing changes once the indexing has begun.
    int SetHeaders(int encodeType, Bytes headers);
    // Begins to index. The callbacks end with Close.
    int Start(SP_FRAME_CALLBACK onFrame, SP_INDEX_CALLBACK onIndexed, void* user);
    // The frame's bytes hold until the next call.
    int GetFrame(int index, SP_FRAME_INFO& frame);

    // Ends the indexing and waits for its thread, unless it is called from there.
    void Close() override;

private:
    int OnIndexFrame(const SP_INDEX_INFO& index, SP_FRAME_INFO& frame) override;
    void OnIndexFinished(const SP_FILE_STATISTICS& statistics) override;
    const Format* ChooseFormat();
    const Format* FindFormatLater(std::int64_t end);
    IFileAnalzyer* Analyser();
    void Run();

    int type_ = StreamType::Unknown;
    std::shared_ptr<IFileManipulate> file_;  // of the indexing thread, once that runs

    // These are set before that thread begins.
    SP_FRAME_CALLBACK onFrame_ = nullptr;
    SP_INDEX_CALLBACK onIndexed_ = nullptr;
    void* user_ = nullptr;
    bool lacksBeginning_ = false;

    std::atomic<bool> closed_ = false;
    std::mutex reading_;  // one caller at a time reads frames back
    std::mutex mutex_;    // what follows; the analyser stays once it is there
    std::unique_ptr<IFileAnalzyer> analyser_;
    CKeyList keys_;
    int encodeType_ = 0;  // of the pictures that these are for:
    std::vector<std::uint8_t> headers_;
    platform::Thread thread_;
};

}  // namespace Quzon::StreamParser
