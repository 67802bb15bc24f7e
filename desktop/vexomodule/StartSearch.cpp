/*
 * Plays a record on a port of its own and passes each GPS entry in it to the listener. Begin ends
 * the run before, sets both callbacks before the file is opened, and then plays. The address of
 * the listener travels as the user value, so the listener must live until End has returned.
 */
#include "desktop/vexomodule/StartSearch.h"

#include <cstring>
#include <utility>

#include "desktop/vexomodule/FileSystemModule.h"
#include "infra/Records/FrameRecord.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {
namespace {

// Nobody looks at the pictures, so none is decoded.
void KeepDataAlone(int, const unsigned char*, int, VEXO_DEMUX_INFO* info, const VEXO_DEMUX_INFO_EX*,
                   std::intptr_t) {
    info->drop = info->type != FrameType::Data;
}

void OnGPS(const unsigned char* data, int length, std::intptr_t user) {
    VideoGPS gps;
    if (length < static_cast<int>(sizeof gps)) return;
    std::memcpy(&gps, data, sizeof gps);
    reinterpret_cast<IFileSystemModuleListener*>(user)->onGPSInfo(gps);
}

}  // namespace

int CStartSearch::Begin(const std::string& path) {
    End();
    int port = 0;
    if (!VEXO_GetFreePort(&port)) return 0;
    VEXO_SetDemuxCallBack(port, KeepDataAlone, 0);
    VEXO_SetGPSCallBack(port, OnGPS, reinterpret_cast<std::intptr_t>(&listener_));
    if (!VEXO_OpenFile(port, path.c_str())) return 0;
    port_ = port;
    if (VEXO_Play(port_, 0)) return 1;
    End();
    return 0;
}

int CStartSearch::End() {
    // Cleared before the port is closed, so a second End, as from the destructor, answers 0.
    const int port = std::exchange(port_, 0);
    return port != 0 && VEXO_CloseFile(port);
}

}  // namespace VEXO_MODULE
