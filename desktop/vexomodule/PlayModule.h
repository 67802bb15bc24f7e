#pragma once

#include <memory>

#include "desktop/vexomodule/FileSystemModule.h"
#include "desktop/vexomodule/VexoModule.h"
#include "desktop/vexomodule/VexoSdkWrapper.h"

namespace qzplay {
class IFileImpl;
}

namespace VEXO_MODULE {

// Makes the objects through which the program plays records and reads disks. Who needs some is handed one of
// these; tests hand over standin/StandInPlayModule.h. Listeners outlive what they listen to. Any thread may
// call.
class CPlayModule {
public:
    virtual ~CPlayModule() = default;

    virtual std::unique_ptr<CVexoModule> CreatePlayer(IVexoModuleListener& listener) = 0;
    virtual std::unique_ptr<CVexoPlayGroup> CreateGroup() = 0;
    virtual std::unique_ptr<CFileSystemModule> CreateFileSystem(IFileSystemModuleListener& listener) = 0;
    virtual std::unique_ptr<CVexoSdkWrapper> CreateSdkWrapper() = 0;
    // Reads files on recorder disks, see FileReader.h of the play library. One for each user.
    virtual std::shared_ptr<qzplay::IFileImpl> CreateFileReader() = 0;
};

// Those of the play library. Needs the component desktop_vexomodule_library.
std::shared_ptr<CPlayModule> CreatePlayModule();

}  // namespace VEXO_MODULE
