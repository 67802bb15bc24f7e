/*
 * Filters a list in the thread that runs the task, then moves the rows to the main loop, where the
 * asker gets them if it still exists.
 */
#include "desktop/records/HelperLogic.h"

#include "desktop/base/KWMessageLoopManager.h"

using namespace LumaplayBase;

int CHelperLogic::Task_FileListFilter(std::vector<RecordRow>& rows, const RecordFilter& filter) {
    FilterRecords(rows, filter);
    KW_POST_TASK(ML_MAIN, shared_from_this(), &CHelperLogic::answer, std::move(rows));
    return 0;
}

void CHelperLogic::answer(std::vector<RecordRow>& rows) {
    if (const auto asker = asker_.lock()) asker->Task_FileListFilter_Ret(rows);
}
