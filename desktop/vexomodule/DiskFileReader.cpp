#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {

std::shared_ptr<qzplay::IFileImpl> CreateDiskFileReader() { return nullptr; }

}  // namespace VEXO_MODULE
