#include "desktop/base/KWFileFind.h"

#include <dirent.h>
#include <fnmatch.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <memory>

#include "desktop/base/KWStreamConvert.h"

namespace KW_SOFT_BASE {
namespace {

constexpr std::size_t kLongestPattern = 259;
constexpr std::size_t kLongestExtension = 15;

// Empty with errno set when there are none.
std::vector<std::string> matchingNames(const std::string& folder, const std::string& pattern) {
    std::vector<std::string> names;
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(::opendir(folder.empty() ? "." : folder.c_str()),
                                                      ::closedir);
    if (!listing) return names;
    while (const dirent* entry = ::readdir(listing.get())) {
        if (pattern == "*.*" || ::fnmatch(pattern.c_str(), entry->d_name, FNM_NOESCAPE) == 0)
            names.emplace_back(entry->d_name);
    }
    if (names.empty()) errno = ENOENT;
    return names;
}

}  // namespace

int CKWFileFind::FindFile(const wchar_t* pattern) {
    Close();
    std::wstring path = pattern ? pattern : L"";
    if (path.size() > kLongestPattern) {
        errno = ENAMETOOLONG;
        return 0;
    }
    std::ranges::replace(path, L'\\', L'/');
    const std::string bytes = CKWStreamConvert(path.c_str(), CodePage::System).ToString();
    const std::size_t name = bytes.rfind('/') + 1;
    return Find(bytes.substr(0, name), bytes.substr(name));
}

int CKWFileFind::FindAll(const std::wstring& folder) {
    Close();
    const std::string path = CKWStreamConvert(folder.c_str(), CodePage::System).ToString();
    return Find(path.ends_with('/') ? path : path + '/', "*.*");
}

int CKWFileFind::Find(const std::string& folder, const std::string& pattern) {
    folder_ = folder;
    names_ = matchingNames(folder_, pattern);
    std::ranges::sort(names_, std::greater());
    return FindNextFile();
}

int CKWFileFind::FindNextFile() {
    if (names_.empty()) return 0;
    const std::string path = folder_ + names_.back();
    names_.pop_back();

    path_ = CKWStreamConvert(path.c_str(), CodePage::System).ToWString();
    name_ = path_.substr(path_.rfind(L'/') + 1);
    const std::size_t dot = name_.rfind(L'.');
    title_ = name_.substr(0, dot);
    extension_ = dot == std::wstring::npos ? L"" : name_.substr(dot);
    if (extension_.size() > kLongestExtension) extension_.clear();

    struct stat status = {};
    const bool isFile = ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
    length_ = isFile ? static_cast<std::uint64_t>(status.st_size) : 0;
    attributes_ = name_.starts_with(L'.') ? FileAttribute::Hidden : 0u;
    if (!isFile) attributes_ |= S_ISDIR(status.st_mode) ? FileAttribute::Folder : FileAttribute::System;
    return 1;
}

void CKWFileFind::Close() { *this = {}; }

}  // namespace KW_SOFT_BASE
