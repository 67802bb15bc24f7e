// The ticked rows of a recorder disk become files.

#include <algorithm>

#include "desktop/base/AppConfig.h"
#include "desktop/base/FolderPath.h"
#include "desktop/base/LangText.h"
#include "desktop/browser/FileList.h"
#include "desktop/browser/RecordPages.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

// The rows are taken before the question: they may change while the user thinks.
void CFileListEventImp::DownloadChecked() {
    if (IsBusy()) return;
    std::vector<ChosenRecord> chosen = ChooseRecords(GetListed(), GetCheckedRows());
    const bool hasMarks = controller_.GetTakeAlong().GetCutState() == CTakeAlong::CUT_MARKS;
    if (chosen.empty())
        return Tell(GetLangText(hasMarks ? L"No record selected, but marked..." : L"No record selected..."));
    if (!chosen.front().record.IsOnRecorderDisk())
        return Tell(GetLangText(L"Local disk record doesn't need to download..."));
    const CAppConfig& settings = *CAppConfig::GetInstance();
    const bool isKnown = settings.UseVideoPath && !settings.VideoPath.empty();
    target_ = isKnown ? NormalizeFolderPath(settings.VideoPath) : page_.AskForFolder();
    saving_ = std::move(chosen);
    std::vector<RecordRow> rows;
    for (const ChosenRecord& each : saving_) rows.push_back(each.record);
    controller_.GetTakeAlong().DownloadRecord(target_, rows, CountLeft());
}

// Those of the list that are neither ticked nor saved in this folder.
std::size_t CFileListEventImp::CountLeft() const {
    const auto rows = GetListed();
    const std::vector<int> ticked = GetCheckedRows();
    std::size_t left = 0;
    for (int row = 0; row < std::ssize(rows); ++row) {
        const auto isSaved = [&] {
            return !saved_.empty() &&
                   saved_.contains({target_, rows[static_cast<std::size_t>(row)].GetPath()});
        };
        if (!std::ranges::binary_search(ticked, row) && !isSaved()) ++left;
    }
    return left;
}

// What isn't a file yet stays ticked, so that the next "Save" takes it.
void CFileListEventImp::SetRecordSaved(int record) {
    const ChosenRecord& saved = saving_.at(static_cast<std::size_t>(record));
    saved_.emplace(target_, saved.path);
    if (const int row = FindRow(GetListed(), saved); row >= 0) pages_->Untick(row);
}
