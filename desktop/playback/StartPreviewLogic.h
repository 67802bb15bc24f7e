#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "desktop/vexomodule/FileSystemModule.h"

class IPlaybackSurroundings;
namespace VEXO_MODULE {
class CPlayModule;
}

// Finds where the recorder was when a record began, and shows it on the map. The record needn't play for
// that: it is read beside whatever plays. GUI thread only, but for what is said below.
class CStartPreviewLogic final : public VEXO_MODULE::IFileSystemModuleListener,
                                 public std::enable_shared_from_this<CStartPreviewLogic> {
public:
    static std::shared_ptr<CStartPreviewLogic> CreateInstance(std::weak_ptr<IPlaybackSurroundings> page,
                                                              VEXO_MODULE::CPlayModule& module);

    // One at a time. What comes of it the surroundings tell the user.
    void GetStartPos(const std::wstring& path);
    // Time passes. A record without a position is given up after some seconds.
    void OnSecond();

private:
    explicit CStartPreviewLogic(std::weak_ptr<IPlaybackSurroundings> page) : page_(std::move(page)) {}

    // On the helper loop.
    void Task_StartGetGps(const std::string& path, int request);
    void Task_SetFileTimeOver();
    // On a thread of the module.
    void onGPSInfo(const VEXO_MODULE::VideoGPS& gps) override;

    void StartGetGps_Ret(int result, int request);
    void GetStartGPS_Ret(const VEXO_MODULE::VideoGPS& gps, int request);
    void GiveUp(const wchar_t* reason);

    const std::weak_ptr<IPlaybackSurroundings> page_;
    int request_ = 0;  // the newest
    bool isLooking_ = false;
    int patience_ = 0;             // seconds until the map shows the track again
    std::atomic<int> wanted_ = 0;  // the request whose position the module still has to find
    std::unique_ptr<VEXO_MODULE::CFileSystemModule> disk_;
};
