/*
 * Finds the folder of a loaded module, builds the file name of a companion library in it, and
 * opens that file through the dynamic linker. Handles and addresses are handed out raw, so the
 * caller owns what loadLibrary returns until freeLibrary.
 */
#include "platform/library.h"

#include <dlfcn.h>
#include <link.h>

#include <filesystem>
#include <system_error>

namespace platform {

namespace fs = std::filesystem;

std::string moduleFolder(const void* address) {
    Dl_info info{};
    link_map* module = nullptr;
    fs::path file;
    if (address && ::dladdr1(address, &info, reinterpret_cast<void**>(&module), RTLD_DL_LINKMAP) != 0) {
        file = module->l_name;
    }
    std::error_code error;
    // The program itself has no name there.
    if (file.empty()) file = fs::read_symlink("/proc/self/exe", error);
    // Appending an empty name is what leaves the '/' at the end.
    return fs::absolute(file, error).parent_path() / "";
}

std::string libraryFile(const std::string& path) {
    const fs::path companion(path);
    return companion.parent_path() / ("lib" + companion.stem().string() + ".so");
}

void* loadLibrary(const std::string& file) {
    // A bare name would be looked for all over the system.
    if (file.find('/') == std::string::npos) return nullptr;
    // RTLD_NOW makes a library with unresolved symbols fail here instead of at a later call.
    return ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
}

void* findFunction(void* library, const char* name) { return library ? ::dlsym(library, name) : nullptr; }

bool freeLibrary(void* library) { return library && ::dlclose(library) == 0; }

}  // namespace platform
