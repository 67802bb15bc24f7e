/*
 * Puts the play library's objects behind the CPlayModule interface: each method passes its call
 * straight to a free creator function, and callers see only the base class.
 */
#include "desktop/vexomodule/PlayModule.h"

#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {
namespace {

// It keeps no state of its own, so calls from several threads share nothing here.
class CLibraryPlayModule : public CPlayModule {
public:
    std::unique_ptr<CVexoModule> CreatePlayer(IVexoModuleListener& listener) override {
        return CreateVexoModule(listener);
    }
    std::unique_ptr<CVexoPlayGroup> CreateGroup() override { return CreateVexoPlayGroup(); }
    std::unique_ptr<CFileSystemModule> CreateFileSystem(IFileSystemModuleListener& listener) override {
        return CreateFileSystemModule(listener);
    }
    std::unique_ptr<CVexoSdkWrapper> CreateSdkWrapper() override { return CreateVexoSdkWrapper(); }
    std::shared_ptr<qzplay::IFileImpl> CreateFileReader() override { return CreateDiskFileReader(); }
};

}  // namespace

std::shared_ptr<CPlayModule> CreatePlayModule() { return std::make_shared<CLibraryPlayModule>(); }

}  // namespace VEXO_MODULE
