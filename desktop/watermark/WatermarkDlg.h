#pragma once

#include <memory>
#include <string>
#include <vector>

#include "desktop/records/ChosenRecord.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/watermark/WatermarkUILogic.h"

class CKWListCtrl;

// Tells of each record whether it is still as its recorder wrote it. A double click on one shows all that was
// found. AVI files have nothing that could be checked, and are listed with a word about that.
//
//   dialog_ = CWatermarkDlg::CreateInstance(VEXO_MODULE::CreatePlayModule());
//   dialog_->SetRecordList(records);
//   dialog_->Open(parent);  // from a click; returns when the user has closed it
class CWatermarkDlg final : public IKWDialogEvent,
                            public IWatermarkListener,
                            public std::enable_shared_from_this<CWatermarkDlg> {
public:
    static std::shared_ptr<CWatermarkDlg> CreateInstance(std::shared_ptr<VEXO_MODULE::CPlayModule> module);

    void SetRecordList(std::vector<ChosenRecord> records) { records_ = std::move(records); }
    // `parent`: a GetUIWnd(). It stands in the middle of the window that this is a part of.
    void Open(void* parent);

    void OnWatermarkProgress(int row, int percent) override;
    void OnWatermarkResult(int row, int code) override;
    void OnWatermarkError(int row, const WatermarkFinding& finding) override;
    void OnWatermarkText(int row, const std::wstring& text) override;

private:
    struct Row {
        std::wstring text;  // the first one
        bool hasOtherText = false;
        std::vector<WatermarkFinding> findings;
        bool isDone = false;
    };

    const KW_MSGMAP* GetKWMessageMap() const override;
    int Dlg_OnInitDialog(bool created) override;
    void OnDoubleClick(tagNMHDR* header, long* result);
    void OnClose();

    void FillList();
    Row& RowAt(int row) { return rows_.at(static_cast<std::size_t>(row)); }
    void SetText(int row, int column, const wchar_t* text);

    std::shared_ptr<VEXO_MODULE::CPlayModule> module_;
    std::vector<ChosenRecord> records_;

    // While it is open.
    CKWDialog* dialog_ = nullptr;
    CKWListCtrl* list_ = nullptr;
    std::vector<Row> rows_;
};
