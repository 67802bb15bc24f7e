// The ticked rows of a recorder disk become files.

#include "desktop/base/AppConfig.h"
#include "desktop/base/FolderPath.h"
#include "desktop/base/LangText.h"
#include "desktop/browser/FileList.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

// The rows are taken before the question: they may change while the user thinks.
void CFileListEventImp::DownloadChecked() {
    if (IsBusy()) return;
    std::vector<RecordRow> chosen;
    for (const int row : GetCheckedRows()) chosen.push_back(GetRecords()[static_cast<std::size_t>(row)]);
    const bool hasMarks = controller_.GetTakeAlong().GetCutState() == CTakeAlong::CUT_MARKS;
    if (chosen.empty())
        return Tell(GetLangText(hasMarks ? L"No record selected, but marked..." : L"No record selected..."));
    if (!chosen.front().IsOnRecorderDisk())
        return Tell(GetLangText(L"Local disk record doesn't need to download..."));
    const std::size_t unticked = GetRecords().size() - chosen.size();
    const CAppConfig& settings = *CAppConfig::GetInstance();
    const bool isKnown = settings.UseVideoPath && !settings.VideoPath.empty();
    const std::wstring folder = isKnown ? NormalizeFolderPath(settings.VideoPath) : page_.AskForFolder();
    controller_.GetTakeAlong().DownloadRecord(folder, chosen, unticked);
}
