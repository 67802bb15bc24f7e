#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace KW_SOFT_BASE {

namespace FileAttribute {
enum : unsigned int { Hidden = 2, System = 4, Folder = 16, Temporary = 256 };
}

// The entries of a folder, one after the other by name. One thread at a time uses the object. The folder may
// lie on a slow share, so nothing is asked about an entry before somebody wants to know.
//
//   CKWFileFind find;
//   for (int found = find.FindFile(L"/records/*.*"); found; found = find.FindNextFile()) …
class CKWFileFind {
public:
    // The last part of the pattern may hold wildcards; "*.*" stands for every name. The first entry is then
    // the current one. 0 when nothing matches or the pattern has 260 characters or more: errno tells why.
    int FindFile(const wchar_t* pattern);
    // Every entry of a folder, whose path may have any length.
    int FindAll(const std::wstring& folder);
    // 0 when no entry is left.
    int FindNextFile();
    void Close();
    // Why the folder, or the rest of it, could not be listed: an errno value, 0 when it was.
    int GetError() const { return error_; }

    // These texts stay valid until the next entry. They are empty when there is no current one.
    const wchar_t* GetFileName() const { return name_.c_str(); }
    // Null when the pattern named no folder.
    const wchar_t* GetFilePath() const { return folder_.empty() ? nullptr : path_.c_str(); }
    const wchar_t* GetFileTitle() const { return title_.c_str(); }
    // With its dot. Empty when it is longer than 15 characters.
    const wchar_t* GetFileExt() const { return extension_.c_str(); }
    std::uint64_t GetLength();
    bool IsDots() { return (name_ == L"." || name_ == L"..") && MatchesMask(FileAttribute::Folder); }
    // Names that begin with a dot are hidden, and whatever is neither file nor folder belongs to the system.
    // Nothing is temporary.
    bool MatchesMask(unsigned int mask);

private:
    struct Entry {
        std::string name;
        unsigned char type = 0;  // as the listing told it, if it did
    };

    void List(const std::string& pattern);
    int Find(const std::string& folder, const std::string& pattern);
    void Ask();

    std::string folder_;          // with the separator at its end
    std::vector<Entry> entries_;  // those still to come, the next one last
    int error_ = 0;
    Entry current_;

    std::wstring name_;
    std::wstring path_;
    std::wstring title_;
    std::wstring extension_;
    bool isAsked_ = false;
    std::uint64_t length_ = 0;
    unsigned int attributes_ = 0;  // file, folder or neither
};

}  // namespace KW_SOFT_BASE
