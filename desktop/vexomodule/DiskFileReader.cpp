#include "desktop/vexomodule/Creators.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {

std::shared_ptr<qzplay::IFileImpl> CreateDiskFileReader() {
    constexpr std::uint8_t kReader[16] = VEXO_FILE_READER_ID;
    void* reader = nullptr;
    VEXO_CreateInstance(kReader, &reader);
    return {static_cast<qzplay::IFileImpl*>(reader), VEXO_Release};
}

}  // namespace VEXO_MODULE
