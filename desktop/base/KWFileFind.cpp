/*
 * Reads the names of a folder in one go, sorts them and hands them out one by one. FindFile and
 * FindAll both reset the object and end in Find, which lists, sorts and steps to the first entry.
 * FindNextFile then derives the texts of the current entry, while its size and kind wait for Ask.
 */
#include "desktop/base/KWFileFind.h"

#include <dirent.h>
#include <fnmatch.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <memory>
#include <utility>

#include "desktop/base/KWStreamConvert.h"

namespace KW_SOFT_BASE {
namespace {

constexpr std::size_t kLongestPattern = 259;
constexpr std::size_t kLongestExtension = 15;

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

void CKWFileFind::List(const std::string& pattern) {
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(::opendir(folder_.empty() ? "." : folder_.c_str()),
                                                      ::closedir);
    errno = listing ? 0 : errno;
    while (const dirent* entry = listing ? ::readdir(listing.get()) : nullptr) {
        // fnmatch would want a dot in the name for "*.*" and miss "README", so that pattern skips
        // it.
        if (pattern == "*.*" || ::fnmatch(pattern.c_str(), entry->d_name, FNM_NOESCAPE) == 0)
            entries_.push_back({entry->d_name, entry->d_type});
        errno = 0;  // the next one may be the last for two reasons
    }
    // Kept before closedir runs at the end of the scope, as that may change errno.
    error_ = errno;
}

int CKWFileFind::Find(const std::string& folder, const std::string& pattern) {
    folder_ = folder;
    List(pattern);
    // Descending, because FindNextFile takes from the back: c, b, a comes out as a, b, c without
    // moving the rest.
    std::ranges::sort(entries_, std::greater(), &Entry::name);
    // Entries read before an error still count as found; then only GetError tells that the listing
    // broke off.
    if (FindNextFile()) return 1;
    errno = error_ ? error_ : ENOENT;
    return 0;
}

int CKWFileFind::FindNextFile() {
    // The last entry stays the current one, with its texts.
    if (entries_.empty()) return 0;
    current_ = std::move(entries_.back());
    entries_.pop_back();
    isAsked_ = false;

    const std::string path = folder_ + current_.name;
    path_ = CKWStreamConvert(path.c_str(), CodePage::System).ToWString();
    name_ = path_.substr(path_.rfind(L'/') + 1);
    const std::size_t dot = name_.rfind(L'.');
    // "a.tar.gz" gives "a.tar" and ".gz"; without a dot the title is the whole name. An extension
    // that is too long is emptied below, but the title still lacks it.
    title_ = name_.substr(0, dot);
    extension_ = dot == std::wstring::npos ? L"" : name_.substr(dot);
    if (extension_.size() > kLongestExtension) extension_.clear();
    return 1;
}

// A link is what it leads to.
void CKWFileFind::Ask() {
    if (std::exchange(isAsked_, true)) return;
    struct stat status = {};
    // When stat fails, as for a link that leads nowhere, the zeroed status is neither file nor
    // folder: length 0 and System.
    const bool isThere = !name_.empty() && ::stat((folder_ + current_.name).c_str(), &status) == 0;
    const bool isFile = isThere && S_ISREG(status.st_mode);
    length_ = isFile ? static_cast<std::uint64_t>(status.st_size) : 0;
    attributes_ = isFile ? 0u : S_ISDIR(status.st_mode) ? FileAttribute::Folder : FileAttribute::System;
}

std::uint64_t CKWFileFind::GetLength() {
    Ask();
    return length_;
}

bool CKWFileFind::MatchesMask(unsigned int mask) {
    if (mask & FileAttribute::Hidden && name_.starts_with(L'.')) return true;
    if (!(mask & (FileAttribute::Folder | FileAttribute::System)) || current_.type == DT_REG) return false;
    if (current_.type == DT_DIR) return (mask & FileAttribute::Folder) != 0;
    // Links, and entries whose type the listing didn't tell, get here and cost a stat, once for
    // each entry.
    Ask();
    return (attributes_ & mask) != 0;
}

void CKWFileFind::Close() { *this = {}; }

}  // namespace KW_SOFT_BASE
