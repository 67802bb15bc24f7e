#pragma once

#include <string>

namespace KW_SOFT_BASE {

// For paths, and for texts of files and of Qt. Both are UTF-8 here, as is every other page.
namespace CodePage {
enum : unsigned int { System = 0, Utf8 = 65001 };
}

// One text in both forms: UTF-8 as Qt, files and the system take it, and wide as the user interface holds it.
// Bytes that are no UTF-8, as in names of files that an older system wrote, become characters without a
// meaning, one for each, and these become the same bytes again. So every path that was read can be opened,
// also after Qt has held its wide form.
//
// The pointers stay valid until the object is set again, cleared or destroyed. They are null when it holds
// nothing, as after a null text; an empty text gives empty texts.
class CKWStreamConvert {
public:
    CKWStreamConvert() = default;
    CKWStreamConvert(const char* multiByteText, unsigned int codePage) {
        MultiByteToWide(multiByteText, codePage);
    }
    CKWStreamConvert(const wchar_t* wideText, unsigned int codePage) { WideToMultiByte(wideText, codePage); }

    const wchar_t* MultiByteToWide(const char* multiByteText, unsigned int codePage);
    const char* WideToMultiByte(const wchar_t* wideText, unsigned int codePage);

    const char* GetMultiByte() const { return holdsText_ ? multiByte_.c_str() : nullptr; }
    const wchar_t* GetWideChar() const { return holdsText_ ? wide_.c_str() : nullptr; }
    std::string ToString() const { return multiByte_; }
    std::wstring ToWString() const { return wide_; }
    void Clear() { *this = {}; }

private:
    void hold(std::string multiByte, std::wstring wide);

    bool holdsText_ = false;
    std::string multiByte_;
    std::wstring wide_;
};

inline std::string ToUtf8(const std::wstring& text) {
    return CKWStreamConvert(text.c_str(), CodePage::Utf8).ToString();
}
inline std::wstring FromUtf8(const std::string& text) {
    return CKWStreamConvert(text.c_str(), CodePage::Utf8).ToWString();
}

}  // namespace KW_SOFT_BASE
