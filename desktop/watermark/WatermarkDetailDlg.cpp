/*
 * Turns the findings of one record into a two-column list in a modal dialog. The constructor
 * builds the window and fills the rows, so DoModal has just to run it. The vector isn't kept: what
 * is found later doesn't appear in a dialog that is already open. The two textOf overloads make
 * the words of a row, one from the result, one from the packed time.
 */
#include "desktop/watermark/WatermarkDetailDlg.h"

#include <cwchar>
#include <iterator>
#include <string>

#include "desktop/base/LangText.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/uiframework/KWControlTable.h"
#include "infra/Utils/PackedTime.h"

namespace {

enum : int { kError, kTime };

const wchar_t* textOf(VEXO_MODULE::WATERMARK_RESULT result) {
    switch (result) {
        case VEXO_MODULE::WATERMARK_NO_VALUE:
            return GetLangText(L"No check value");
        case VEXO_MODULE::WATERMARK_UNREADABLE:
            return GetLangText(L"Read the video file unsuccessfully!");
        case VEXO_MODULE::WATERMARK_MARK_CHANGED:
            return GetLangText(L"Watermark verification error.");
        case VEXO_MODULE::WATERMARK_DATA_CHANGED:
            return GetLangText(L"Data verification failed.");
        case VEXO_MODULE::WATERMARK_FRAMES_LOST:
            return GetLangText(L"Frame loss error.");
        default:
            return GetLangText(L"Unknown error. To be developed.");
    }
}

// Nothing where nobody knows it: no frame could be read.
std::wstring textOf(_QZTIME packed) {
    if (packed == 0) return {};
    const SP_TIME time = Quzon::Infra::unpackTime(packed);
    // A year of four digits gives 19 characters and the closing null, so 32 leave room.
    wchar_t text[32];
    std::swprintf(text, std::size(text), L"%d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return text;
}

}  // namespace

CWatermarkDetailDlg::CWatermarkDetailDlg(void* parent, const std::vector<WatermarkFinding>& findings)
    : dialog_(CreateKWDialog(this, parent, 0)) {
    constexpr int kWidth = 240;
    SetUpDialog(*dialog_, DialogFrame::layout, GetLangText(L"Detail"), 500, 366);
    CKWListCtrl* const list = CreateKWListCtrl(nullptr);
    ListCtrlStyle style;
    list->SetSkin(&style);
    list->Create(KW_STYLE_VISIBLE, {1, 36, 499, 365}, GetUIWnd(), 804, true);
    list->InsertColumn(kError, GetLangText(L"Error Info"), 0, -1, -1);
    list->InsertColumn(kTime, GetLangText(L"Detailed Time"), 0, -1, -1);
    list->SetColumnWidth(kError, kWidth);
    list->SetColumnWidth(kTime, kWidth);
    // The rows have to be there before the loop puts texts into them. Without findings the list
    // stays empty.
    list->InsertRow(static_cast<int>(std::ssize(findings)));
    for (int row = 0; const WatermarkFinding& finding : findings) {
        // A finding that was counted three times ends in " (3)", whatever the language of the text
        // before it.
        const std::wstring error = textOf(finding.result) + (L" (" + std::to_wstring(finding.count) + L')');
        list->SetItemText(row, kError, error.c_str());
        list->SetToolTipText(row, kError, error.c_str());  // some are longer than the column
        list->SetItemText(row, kTime, textOf(finding.time).c_str());
        ++row;
    }
}

CWatermarkDetailDlg::~CWatermarkDetailDlg() {
    // Without a window there is nothing left to destroy.
    if (GetUIWnd()) DestroyKWDialog(dialog_);
}

void CWatermarkDetailDlg::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE) dialog_->MFCCancel();
}
