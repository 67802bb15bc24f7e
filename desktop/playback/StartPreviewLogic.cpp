/*
 * Finds the first usable position of a record and hands it to the page. GetStartPos begins on the
 * main thread, the file is opened on the helper thread, and positions that the module reports are
 * posted back to the main thread. Each search has a number that its answers bring back, so that
 * those of an earlier one are dropped. OnSecond has to be called once a second, as it alone ends a
 * search that gets no answer.
 */
#include "desktop/playback/StartPreviewLogic.h"

#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/vexomodule/PlayModule.h"

using namespace LumaplayBase;

namespace {

// The first second has begun already. A disk that sleeps takes long to open anything.
constexpr int kLongestSearch = 5 + 1, kLongestOpening = 30;

}  // namespace

std::shared_ptr<CStartPreviewLogic> CStartPreviewLogic::CreateInstance(
    std::weak_ptr<IPlaybackSurroundings> page, VEXO_MODULE::CPlayModule& module) {
    // The object has to exist before its file system, which reports to it.
    const std::shared_ptr<CStartPreviewLogic> logic(new CStartPreviewLogic(std::move(page)));
    logic->disk_ = module.CreateFileSystem(*logic);
    return logic;
}

void CStartPreviewLogic::GetStartPos(const std::wstring& path) {
    const auto page = page_.lock();
    if (!page) return;
    if (isLooking_) return page->ShowNotificationModal(GetLangText(L"Already startPreviewing..."), 0);
    isLooking_ = true;
    // This limit covers the opening alone; StartGetGps_Ret replaces it once the file has been
    // tried.
    patience_ = kLongestOpening;
    page->ExpectStartPosition(true);
    KW_POST_TASK(ML_HELPER, shared_from_this(), &CStartPreviewLogic::Task_StartGetGps,
                 KW_SOFT_BASE::ToUtf8(path), ++request_);
}

void CStartPreviewLogic::Task_StartGetGps(const std::string& path, int request) {
    disk_->SetTimeOver();  // or the record before could still answer for this one
    // Set before the file is opened, because positions may arrive while StartPreview still runs,
    // and onGPSInfo drops them as long as this is 0.
    wanted_ = request;
    KW_POST_TASK(ML_MAIN, shared_from_this(), &CStartPreviewLogic::StartGetGps_Ret, disk_->StartPreview(path),
                 request);
}

// Runs on the helper thread, like the opening, so the two don't meet in disk_.
void CStartPreviewLogic::Task_SetFileTimeOver() { disk_->SetTimeOver(); }

// Recorders write zeros until they know where they are. This thread must not be the last to let go of the
// object: to end the module would wait for this very call.
void CStartPreviewLogic::onGPSInfo(const VEXO_MODULE::VideoGPS& gps) {
    if (!gps.IsUsable()) return;
    // Only the first usable position takes the number; those behind it find 0.
    const int request = wanted_.exchange(0);
    if (request == 0) return;
    CKWMessageLoopManager::GetInstance()->PostTask(
        ML_MAIN, std::make_shared<CKWConcreteTask<int>>([self = weak_from_this(), gps, request] {
            if (const auto logic = self.lock()) logic->GetStartGPS_Ret(gps, request);
        }));
}

void CStartPreviewLogic::StartGetGps_Ret(int result, int request) {
    if (request != request_) return;
    patience_ = kLongestSearch;
    // Where a position came first, or patience ran out, the search is over already and a failure
    // isn't told again.
    if (!result && isLooking_) GiveUp(GetLangText(L"Set GPS FLASE"));
}

void CStartPreviewLogic::GetStartGPS_Ret(const VEXO_MODULE::VideoGPS& gps, int request) {
    // A position that was on its way when the search was given up ends here. After a good one
    // patience_ runs on, and OnSecond then tells the page that nothing more is expected.
    if (request != request_ || !std::exchange(isLooking_, false)) return;
    KW_POST_TASK(ML_HELPER, shared_from_this(), &CStartPreviewLogic::Task_SetFileTimeOver);
    if (const auto page = page_.lock()) page->ShowStartPosition(gps);
}

void CStartPreviewLogic::OnSecond() {
    // 0 means that nothing is waited for. From 6 the sixth call acts, which is more than five full
    // seconds after the start.
    if (patience_ == 0 || --patience_ > 0) return;
    if (isLooking_) return GiveUp(GetLangText(L"No GPS"));
    if (const auto page = page_.lock()) page->ExpectStartPosition(false);
}

void CStartPreviewLogic::GiveUp(const wchar_t* reason) {
    // The state is settled before the page is told, and also when there is no page any more.
    isLooking_ = false;
    patience_ = 0;
    KW_POST_TASK(ML_HELPER, shared_from_this(), &CStartPreviewLogic::Task_SetFileTimeOver);
    const auto page = page_.lock();
    if (!page) return;
    page->ExpectStartPosition(false);
    page->ShowNotificationModal(reason, 0);
}
