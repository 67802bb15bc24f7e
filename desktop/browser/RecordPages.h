#pragma once

#include <memory>
#include <vector>

#include "desktop/common/PagedList.h"

class CFileListEventImp;

// The browser's rows, 32 to a page, and the button that takes the ticked ones along.
class CRecordPages final : public IKWViewEvent, public IPagedListEvent {
public:
    CRecordPages(void* parent, CFileListEventImp& browser);

    CKWView* GetView() const { return view_; }

    // The rows are others now: shows the first of them, none ticked.
    void ShowRows();
    // The row plays, or no longer.
    void SetHighlight(int row, bool on);
    std::vector<int> GetCheckedRows() const;
    void Untick(int row);

private:
    const KW_MSGMAP* GetKWMessageMap() const override;
    int OnCreate() override;
    void OnSize(unsigned type, int width, int height) override;
    std::optional<PagedListColour> GetItemColour(std::size_t row) const override;
    void OnItemDoubleClick(std::size_t row) override;
    void OnItemMenu(int action, std::size_t row) override;

    void OnBtnDownload();

    CFileListEventImp& browser_;
    std::unique_ptr<CPagedList> rows_;
    CKWButton* download_ = nullptr;
    CKWView* const view_;
};
