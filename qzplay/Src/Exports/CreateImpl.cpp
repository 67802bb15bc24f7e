// Objects that callers use through an interface of their own.

#include <algorithm>
#include <array>
#include <memory>

#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/FileSource/FileQZ.h"
#include "qzplay/Src/FileSource/RecordCheck.h"
#include "qzplay/Src/ImageProcessor/FisheyeInstance.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"

using namespace qzplay;
using namespace Quzon::Infra;

namespace {

constexpr LogSource kLog{"VEXOSDK", "Src\\CreateImpl"};

struct Kind {
    std::array<std::uint8_t, 16> id;
    std::unique_ptr<IInstance> (*create)();
};
constexpr Kind kKinds[] = {
    {VEXO_FILE_READER_ID, []() -> std::unique_ptr<IInstance> { return std::make_unique<CFileQZ>(); }},
    {VEXO_FISHEYE_ID, []() -> std::unique_ptr<IInstance> { return std::make_unique<CFisheyeInstance>(); }},
    {VEXO_RECORD_CHECK_ID, []() -> std::unique_ptr<IInstance> { return std::make_unique<CRecordCheck>(); }},
};

}  // namespace

int VEXO_CreateInstance(const uint8_t id[16], void** object) {
    return ExportCall().enter().run([=] {
        for (const Kind& kind : kKinds) {
            if (!id || !object || !std::equal(kind.id.begin(), kind.id.end(), id)) continue;
            *object = kind.create().release();
            return 1;
        }
        QZ_LOG(kLog, LogLevel::Info, "No memory to Create Instance.\n");
        return 0;
    });
}

void VEXO_Release(void* object) {
    ExportCall().enter().run([=] {
        delete static_cast<IInstance*>(object);
        return 1;
    });
}
