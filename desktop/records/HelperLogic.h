#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "desktop/records/RecordFilter.h"

// The one who has lists filtered. Its answers come on the GUI thread.
class IHelperLogicRet {
public:
    virtual ~IHelperLogicRet() = default;
    // The rows that were kept, to take over. This comes after each request.
    virtual void Task_FileListFilter_Ret(std::vector<RecordRow>& rows) = 0;
};

// Filters long lists beside the GUI thread, on a copy: what is shown stays as it is until the answer comes.
//   KW_POST_TASK(ML_HELPER, helper, &CHelperLogic::Task_FileListFilter, rows, filter);
class CHelperLogic : public std::enable_shared_from_this<CHelperLogic> {
public:
    explicit CHelperLogic(std::weak_ptr<IHelperLogicRet> asker) : asker_(std::move(asker)) {}

    int Task_FileListFilter(std::vector<RecordRow>& rows, const RecordFilter& filter);

private:
    void answer(std::vector<RecordRow>& rows);

    // The asker is looked up on the GUI thread alone, so that windows never end on another one.
    const std::weak_ptr<IHelperLogicRet> asker_;
};
