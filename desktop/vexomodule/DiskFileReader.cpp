/*
 * Has the play library create its disk reader and its record check by their ids, and wraps each in
 * a shared pointer that gives it back through VEXO_Release instead of delete.
 */
#include "desktop/vexomodule/Creators.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/RecordCheck.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {

std::shared_ptr<qzplay::IFileImpl> CreateDiskFileReader() {
    constexpr std::uint8_t kReader[16] = VEXO_FILE_READER_ID;
    void* reader = nullptr;
    VEXO_CreateInstance(kReader, &reader);
    return {static_cast<qzplay::IFileImpl*>(reader), VEXO_Release};
}

std::shared_ptr<qzplay::IRecordCheck> CreateRecordCheck() {
    constexpr std::uint8_t kCheck[16] = VEXO_RECORD_CHECK_ID;
    void* check = nullptr;
    VEXO_CreateInstance(kCheck, &check);
    return {static_cast<qzplay::IRecordCheck*>(check), VEXO_Release};
}

}  // namespace VEXO_MODULE
