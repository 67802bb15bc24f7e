/*
 * Converts folder paths between wide text and filesystem paths, to find, make and normalize
 * folders.
 */
#include "desktop/base/FolderPath.h"

#include <filesystem>
#include <system_error>

#include "desktop/base/KWStreamConvert.h"
#include "platform/library.h"

using KW_SOFT_BASE::CKWStreamConvert;
namespace CodePage = KW_SOFT_BASE::CodePage;
namespace fs = std::filesystem;

namespace {

fs::path toPath(const std::wstring& text) {
    return CKWStreamConvert(text.c_str(), CodePage::System).ToString();
}
std::wstring toText(const fs::path& path) {
    return CKWStreamConvert(path.c_str(), CodePage::System).ToWString();
}

}  // namespace

std::wstring GetProgramFolder() { return toText(platform::moduleFolder(nullptr)); }

int MakePathDirectories(const std::wstring& path) {
    const fs::path folder = toPath(path);
    std::error_code error;
    if (folder.is_absolute()) fs::create_directories(folder, error);
    // What is there in the end decides: an existing folder gives 0, even by a relative path, and a
    // file of that name -1.
    return fs::is_directory(folder, error) ? 0 : -1;
}

std::wstring NormalizeFolderPath(const std::wstring& path) {
    std::error_code error;
    // Joining with "" adds the last '/', and an absolute path replaces the current folder:
    // "/a/b/../c" becomes "/a/c/".
    return toText((fs::current_path(error) / toPath(path) / "").lexically_normal());
}
