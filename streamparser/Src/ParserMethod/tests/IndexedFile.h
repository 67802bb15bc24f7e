#pragma once

#include <atomic>
#include <filesystem>

#include "streamparser/Src/ParserMethod/StreamParser.h"

// Indexes a file and reads its frames back in their order, as the play library does. A frame is valid during
// its call. Of a file that can't be indexed there are none.
template <typename OnFrame>
void forIndexedFrames(const std::filesystem::path& path, OnFrame onFrame) {
    std::atomic<bool> ended = false;
    const int handle = SP_CreateFileHandle(0, path.c_str());
    const auto onIndexed = [](SP_FRAME_INFO* frame, const SP_INDEX_INFO*, int, void* user) {
        if (frame) return 0;
        static_cast<std::atomic<bool>*>(user)->store(true);
        static_cast<std::atomic<bool>*>(user)->notify_all();
        return 0;
    };
    if (SP_FileParser(handle, onIndexed, nullptr, &ended) == ParserResult::Ok) {
        ended.wait(false);
        SP_FRAME_INFO frame;
        for (int i = 0; SP_GetFrameByIndex(handle, i, &frame) == ParserResult::Ok; ++i) onFrame(frame);
    }
    SP_Destroy(handle);
}
