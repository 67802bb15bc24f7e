#pragma once

#include <cstdint>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "qzplay/include/RecordCheck.h"

namespace qzplay {

// See there. Knows the holes of records that recorders made, and none of other files.
class CRecordCheck : public IRecordCheck {
public:
    CRecordCheck();
    CRecordCheck(const CRecordCheck&) = delete;
    CRecordCheck& operator=(const CRecordCheck&) = delete;
    ~CRecordCheck() override;

    void Add(const void* data, int length) override;
    void GetState(VEXO_RecordState* state) const override;

private:
    int handle_ = 0;  // of the demux library
    bool hasHole_ = false;
    std::int64_t unknown_ = 0;  // bytes from the first zeros on, before any frame was found
    std::optional<SP_TIME> first_;
    SP_TIME last_;
};

}  // namespace qzplay
