#pragma once

#include <string>
#include <vector>

#include "desktop/common/Activity.h"
#include "desktop/playback/PlaybackPage.h"

class CMainFrameEventImp;

// The playback page as a part of the program. There is no record browser yet: the rows are the records that
// the command line names.
class CPlayback final : public CPlaybackPage, public IActivity {
public:
    explicit CPlayback(CMainFrameEventImp& frame) : frame_(frame) {}

    // Files play side by side, as many as there can be windows. Of a folder those play that began first, and
    // the others follow.
    void PlayRecords(const std::vector<std::wstring>& paths);

    void Stop() override;
    bool IsRunning() const override;

private:
    std::span<const RecordRow> GetRecords() const override { return rows_; }
    void ClearRecordList() override { rows_.clear(); }
    void OnEncryptedRecord(PlayHandle player) override;
    void ContinueClose() override;

    CMainFrameEventImp& frame_;
    std::vector<RecordRow> rows_;
};
