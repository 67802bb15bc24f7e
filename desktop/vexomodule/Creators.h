#pragma once

#include <memory>

#include "desktop/vexomodule/PlayModule.h"

// What the play module over the play library is made of. Each of these stands in the file of what it makes.

namespace VEXO_MODULE {

std::unique_ptr<CVexoModule> CreateVexoModule(IVexoModuleListener& listener);
std::unique_ptr<CVexoPlayGroup> CreateVexoPlayGroup();
// These three answer null until there are disks to read.
std::unique_ptr<CFileSystemModule> CreateFileSystemModule(IFileSystemModuleListener& listener);
std::unique_ptr<CVexoSdkWrapper> CreateVexoSdkWrapper();
std::shared_ptr<qzplay::IFileImpl> CreateDiskFileReader();

}  // namespace VEXO_MODULE
