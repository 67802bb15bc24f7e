/*
 * Shows the progress of a batch of downloads, one row for each file, in a modal dialog.
 * Dlg_OnInitDialog makes the controls and fills the rows from names_; afterwards SetFileName and
 * SetDownloadPercent change them by row number. Three numbers sum up the batch: whole_ counts
 * saved files, firstLost_ is the first row that failed, and last_ is the last row from which a
 * result is expected.
 */
#include "desktop/browser/DownloadRecordDlg.h"

#include <algorithm>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ExportFormats.h"
#include "desktop/base/ExportResult.h"
#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/playback/TakeAlong.h"
#include "desktop/uiframework/KWControlTable.h"

using namespace VEXO_MODULE;

namespace {

enum : int { kButton = 308, kList = 801 };
enum : int { kName, kPercent };

}  // namespace

void CDownloadRecordEventImp::Show(const wchar_t* title) {
    constexpr unsigned long kOnTop = 0x40000, kTool = 11;
    dialog_ = CreateKWDialog(this, parent_, 0);
    SetUpDialog(*dialog_, DialogFrame::layout, title, 650, 400);
    dialog_->ModifyDlgStyleEx(kOnTop, kTool, 0);
    dialog_->DoModalDlg();
    // dialog_ is cleared before the dialog is destroyed, so a late SetFileName or
    // SetDownloadPercent finds null and returns instead of touching controls that are going away.
    DestroyKWDialog(std::exchange(dialog_, nullptr));
}

const KW_MSGMAP* CDownloadRecordEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CDownloadRecordEventImp::OnBtnClose>(kButton), {}};
    return map;
}

int CDownloadRecordEventImp::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    // Together 635 of the 648 that the list is wide.
    constexpr int kNameWidth = 510, kPercentWidth = 125;
    static constexpr ImageButtonStyle button{L"btn_commonnor.png", L"btn_common_over.png",
                                             L"btn_commondown.png"};
    constexpr KWControlLook lines{.textColour = 0xFFFFFF, .textAlign = 0x14};
    using Self = CDownloadRecordEventImp;
    const wchar_t* const hint = CAppConfig::GetInstance()->VideoFormat == EXPORT_ZAV
                                    ? LangKey(L"Most other programs can't play ZAV files.")
                                    : LangKey(L"AVI files can't be checked for changes.");
    const KWControlRow controls[] = {
        KWRow<&Self::list_>(kList, {1, 36, 649, 359}, shown, L"", ListCtrlStyle{}),
        KWRow<&Self::count_>(-1, {12, 360, 262, 396}, shown, L"", {}, lines),
        KWRow<CKWStatic>(-1, {388, 360, 638, 396}, shown, hint, {}, lines),
        KWRow<&Self::button_>(kButton, {275, 365, 375, 390}, shown, L"Cancel", button,
                              {.textColour = 0xFFFFFF})};
    CreateKWControls(*this, GetUIWnd(), controls);
    list_->KeepTextEnds();
    list_->InsertColumn(kName, GetLangText(L"File Name"), 0, -1, -1);
    list_->InsertColumn(kPercent, GetLangText(L"Percent"), 0, -1, -1);
    list_->SetColumnWidth(kName, kNameWidth);
    list_->SetColumnWidth(kPercent, kPercentWidth);
    list_->InsertRow(static_cast<int>(std::ssize(names_)));
    for (int row = 0; row < std::ssize(names_); ++row) {
        SetFileName(row, names_[static_cast<std::size_t>(row)]);
        list_->SetItemText(row, kPercent, GetLangText(L"Wait"));
    }
    whole_ = 0;
    // One past the last row means that nothing is lost. With 5 files firstLost_ starts at 5 and
    // last_ at 4; both can only go down from there.
    firstLost_ = static_cast<int>(std::ssize(names_));
    last_ = firstLost_ - 1;
    ShowWhole();
    return 1;
}

int CDownloadRecordEventImp::Dlg_MyRelease() {
    takeAlong_.StopDownload();
    return 0;
}

void CDownloadRecordEventImp::OnBtnClose() {
    Dlg_Close();
    dialog_->MFCOK();
}

void CDownloadRecordEventImp::SetFileName(int row, const std::wstring& path) {
    if (!dialog_) return;
    list_->SetItemText(row, kName, path.c_str());
    list_->SetToolTipText(row, kName, path.c_str());
}

void CDownloadRecordEventImp::ShowWhole() {
    count_->SetStaticText(TellSaved(static_cast<std::size_t>(whole_), names_.size(), left_).c_str());
}

// After a disk that is gone, or a target that can't be written, nothing comes of the records behind it.
void CDownloadRecordEventImp::SetDownloadPercent(int row, int value) {
    if (!dialog_) return;
    const bool endsAll = EndsBatch(value);
    list_->SetItemText(row, kPercent, NameResult(value).c_str());
    list_->SetToolTipText(row, kPercent, ExplainResult(value).c_str());
    // A file that is left out gives no result of its own, so the batch ends before it: with 5
    // files, leaving out row 3 lowers last_ from 4 to 2. This has to come before the loop, which
    // must not mark rows behind last_ as failed.
    if (IsLeftOut(value)) last_ = std::min(last_, row - 1);
    for (int each = row + 1; endsAll && each <= last_; ++each)
        list_->SetItemText(each, kPercent, NameResult(DOWNLOAD_NOT_WRITTEN).c_str());
    // Values from 0 up to DOWNLOAD_DONE are mere progress. Whatever passes here is a final result
    // and is counted, so each row should bring only one.
    if (value >= 0 && value < DOWNLOAD_DONE) return;

    if (value == DOWNLOAD_DONE)
        ++whole_;
    else
        firstLost_ = std::min(firstLost_, row);
    ShowWhole();
    // Of 3 files with the middle one failed, whole_ is 2 and firstLost_ is 1 when row 2 is done:
    // the button says OK and the list scrolls to row 1. Had all been saved, firstLost_ would still
    // be 3 and the button would say Done.
    if (endsAll || row == last_) {
        const bool isDone = firstLost_ == std::ssize(names_);
        button_->SetWindowTextW(GetLangText(isDone ? L"Done" : L"OK"));
        if (!isDone) list_->ShowRow(firstLost_);
    }
    // The notice is modal, so it comes last, when rows, count and button already show how the
    // batch ended.
    if (IsDiskGone(value)) ShowNotificationModal(GetLangText(L"Failed to connect to the device..."), 0);
}
