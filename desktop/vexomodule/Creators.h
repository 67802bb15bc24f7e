#pragma once

#include <memory>

#include "desktop/vexomodule/PlayModule.h"

// What the play module over the play library is made of. Each of these stands in the file of what it makes.

namespace qzplay {
class IRecordCheck;
}

namespace VEXO_MODULE {

class IRecordAccess;

std::unique_ptr<CVexoModule> CreateVexoModule(IVexoModuleListener& listener);
std::unique_ptr<CVexoPlayGroup> CreateVexoPlayGroup();
std::unique_ptr<CFileSystemModule> CreateFileSystemModule(IFileSystemModuleListener& listener);
std::shared_ptr<qzplay::IFileImpl> CreateDiskFileReader();
std::shared_ptr<qzplay::IRecordCheck> CreateRecordCheck();
// Records of disks and files alike.
std::shared_ptr<IRecordAccess> CreateRecordAccess();
std::unique_ptr<CVexoSdkWrapper> CreateVexoSdkWrapper();

}  // namespace VEXO_MODULE
