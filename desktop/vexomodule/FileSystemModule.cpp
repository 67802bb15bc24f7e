#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {

std::unique_ptr<CFileSystemModule> CreateFileSystemModule(IFileSystemModuleListener&) { return nullptr; }

}  // namespace VEXO_MODULE
