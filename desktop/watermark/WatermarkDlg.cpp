/*
 * Lists the chosen records and shows how the check of each goes on, for as long as a modal dialog
 * is open. Open prepares one Row per record, hands the records to a CWaterMarkUILogic and blocks
 * in the dialog's loop; meanwhile the OnWatermark functions bring percentages, findings and texts.
 * The index of a record in records_ is also its list row, its place in rows_ and the number its
 * task carries, so none of these may be sorted or shortened on its own. Findings have to arrive
 * before the result of their record, which is derived from them.
 */
#include "desktop/watermark/WatermarkDlg.h"

#include <QWidget>
#include <algorithm>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/playmanager/PlayObjectListener.h"
#include "desktop/uiframework/KWControlTable.h"
#include "desktop/watermark/WatermarkDetailDlg.h"

namespace {

enum : int { kList = 803, kClose = 1300 };
enum : int { kName, kPercent, kResult, kText };

// What weighs most is the result; the details have the rest.
const wchar_t* ResultOf(int code, const std::vector<WatermarkFinding>& findings) {
    // Decided by the first match. Changes are looked for before WATERMARK_NO_VALUES, so a record
    // with changed frames and not one sound frame is still "Falsified". Lost frames together with
    // a changed mark give "Falsified", too.
    if (code == WATERMARK_NOT_OPENED) return GetLangText(L"Open the video file unsuccessfully!");
    const auto has = [&findings](int result) {
        return std::ranges::find(findings, result, &WatermarkFinding::result) != findings.end();
    };
    if (has(VEXO_MODULE::WATERMARK_MARK_CHANGED) || has(VEXO_MODULE::WATERMARK_DATA_CHANGED) ||
        has(VEXO_MODULE::WATERMARK_HEAD_LOST))
        return GetLangText(L"Falsified");
    if (has(VEXO_MODULE::WATERMARK_FRAMES_LOST)) return GetLangText(L"Frame loss error.");
    if (code == WATERMARK_NOT_READ || has(VEXO_MODULE::WATERMARK_UNREADABLE))
        return GetLangText(L"Read the video file unsuccessfully!");
    if (code == WATERMARK_NO_VALUES) return GetLangText(L"Can't be checked");
    return has(VEXO_MODULE::WATERMARK_NO_VALUE) ? GetLangText(L"Partly checked") : GetLangText(L"Original");
}

}  // namespace

std::shared_ptr<CWatermarkDlg> CWatermarkDlg::CreateInstance(
    std::shared_ptr<VEXO_MODULE::CPlayModule> module) {
    // Open passes weak_from_this() on, which is empty unless a shared_ptr owns the object.
    auto instance = std::make_shared<CWatermarkDlg>();
    instance->module_ = std::move(module);
    return instance;
}

// `parent` is dereferenced and must not be null.
void CWatermarkDlg::Open(void* parent) {
    constexpr unsigned long kOnTop = 0x40000, kTool = 11;
    constexpr DialogStyle frame = [] {
        DialogStyle style = DialogFrame::layout;
        style.close = {};  // it asks first
        return style;
    }();
    dialog_ = CreateKWDialog(this, static_cast<QWidget*>(parent)->window(), 0);
    SetUpDialog(*dialog_, frame, GetLangText(L"Watermark"), 650, 400);
    dialog_->ModifyDlgStyleEx(kOnTop, kTool, 0);
    // Before the first SetText or task: RowAt throws for a row that isn't there.
    rows_.resize(records_.size());
    const auto check = CWaterMarkUILogic::CreateInstance(weak_from_this(), module_);
    for (int row = 0; const ChosenRecord& record : records_) {
        // An AVI record counts as done from the start and gets no task, so a list of nothing else
        // closes without a question. SetText needs list_, which Dlg_OnInitDialog must have made by
        // now.
        RowAt(row).isDone = record.record.fileKind == VEXO_OBJECT_AVI;
        if (RowAt(row).isDone)
            SetText(row, kResult, GetLangText(L"Can't be checked"));
        else
            check->AddTask(record.path, row);
        ++row;
    }
    check->Start();
    dialog_->DoModalDlg();
    // Before rows_ is emptied, because an answer that came after that would make RowAt throw.
    check->StopWatermark();  // whoever has closed it
    rows_.clear();
    DestroyKWDialog(std::exchange(dialog_, nullptr));
}

const KW_MSGMAP* CWatermarkDlg::GetKWMessageMap() const {
    using Self = CWatermarkDlg;
    // The empty entry ends the map. It is static because the caller gets a pointer to it.
    static constexpr KW_MSGMAP map[] = {KWOnNotify<&Self::OnDoubleClick>(KW_LIST_DOUBLE_CLICK, kList),
                                        KWOnCommand<&Self::OnClose>(kClose),
                                        {}};
    return map;
}

int CWatermarkDlg::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    static constexpr KWControlRow controls[] = {
        KWRow<&CWatermarkDlg::list_>(kList, {1, 36, 649, 399}, KW_STYLE_VISIBLE, L"", ListCtrlStyle{}),
        KWRow<CKWButton>(kClose, {623, 2, 647, 26}, KW_STYLE_VISIBLE, L"", kCloseButton,
                         {.toolTip = L"Close"})};
    CreateKWControls(*this, GetUIWnd(), controls);
    FillList();
    return 1;
}

void CWatermarkDlg::FillList() {
    list_->InsertColumn(kName, GetLangText(L"Record"), 0, -1, -1);
    list_->InsertColumn(kPercent, GetLangText(L"Percent"), 0, -1, -1);
    list_->InsertColumn(kResult, GetLangText(L"CheckResult"), 0, -1, -1);
    list_->InsertColumn(kText, GetLangText(L"WatermarkInfo"), 0, -1, -1);
    // Together 646 of the list's 648 pixels.
    for (int column = 0; const int width : {306, 60, 140, 140}) list_->SetColumnWidth(column++, width);
    list_->InsertRow(static_cast<int>(std::ssize(records_)));
    for (int row = 0; const ChosenRecord& record : records_) {
        list_->SetItemText(row, kName, NameRecord(record).c_str());
        list_->SetToolTipText(row++, kName, record.path.c_str());
    }
}

void CWatermarkDlg::OnDoubleClick(tagNMHDR* header, long*) {
    const int row = reinterpret_cast<const KWListNotice*>(header)->item;
    // The item is negative when no row was hit. The dialog reads the findings while it is
    // constructed, so the vector may grow while it is open.
    if (row >= 0) CWatermarkDetailDlg(GetUIWnd(), RowAt(row).findings).DoModal();
}

void CWatermarkDlg::OnClose() {
    // Also true when there are no rows.
    if (std::ranges::all_of(rows_, &Row::isDone)) return dialog_->MFCCancel();
    const wchar_t* const question =
        GetLangText(L"Closing the interface will stop the watermark detection, are you sure to close?");
    if (ShowMessageDialog(question, GetLangText(L"Prompt"), GetUIWnd(), MessageButtons::okCancel) == 1)
        dialog_->MFCCancel();
}

void CWatermarkDlg::SetText(int row, int column, const wchar_t* text) {
    list_->SetItemText(row, column, text);
    list_->SetToolTipText(row, column, text);
}

void CWatermarkDlg::OnWatermarkProgress(int row, int percent) {
    list_->SetItemText(row, kPercent, (std::to_wstring(percent) + L'%').c_str());
}

void CWatermarkDlg::OnWatermarkResult(int row, int code) {
    // A record that couldn't be opened shows 0%. After WATERMARK_NOT_READ the last percentage
    // stays, and tells how far the check came.
    if (code == WATERMARK_NOT_OPENED) OnWatermarkProgress(row, 0);
    if (code == WATERMARK_NO_VALUES) list_->SetItemText(row, kPercent, L"");  // as for AVI files
    SetText(row, kResult, ResultOf(code, RowAt(row).findings));
    // From here on this row no longer makes OnClose ask.
    RowAt(row).isDone = true;
}

void CWatermarkDlg::OnWatermarkError(int row, const WatermarkFinding& finding) {
    AddFinding(RowAt(row).findings, finding);
}

// A record has one text. Should there be another, that is the one to see.
void CWatermarkDlg::OnWatermarkText(int row, const std::wstring& text) {
    Row& record = RowAt(row);
    if (record.hasOtherText || record.text == text) return;
    // Before the first text is stored, or that one would count as another already. With A, A, B, C
    // the row shows A, then B, and keeps B: the flag shuts out C.
    record.hasOtherText = !record.text.empty();
    if (record.text.empty()) record.text = text;
    SetText(row, kText, text.c_str());
}
