/*
 * Reads typed settings out of an XML document held in memory. Each getter asks find for an
 * attribute's text, which is null when the section, item or attribute is missing. The numeric
 * getters hand it to toNumber, which falls back to the caller's default.
 */
#include "desktop/base/ConfigPersistent.h"

#include <tinyxml2.h>

#include <charconv>
#include <cmath>
#include <string_view>

#include "desktop/base/KWStreamConvert.h"

using KW_SOFT_BASE::CKWStreamConvert;
namespace CodePage = KW_SOFT_BASE::CodePage;

namespace {

// The default when the text isn't a number from its first character to its last.
template <typename Number>
Number toNumber(const char* text, Number missing) {
    // Null becomes empty text, on which from_chars fails: the default comes back.
    const std::string_view all = text ? text : "";
    Number number{};
    const auto [end, error] = std::from_chars(all.data(), all.data() + all.size(), number);
    // Both checks are needed: "3000000000" is read to its end but doesn't fit an int, while "12px"
    // gives 12 and stops at the "p".
    return error == std::errc() && end == all.data() + all.size() ? number : missing;
}

}  // namespace

CConfigXMLPersistImp::CConfigXMLPersistImp(const std::string& fileName)
    : document_(std::make_unique<tinyxml2::XMLDocument>()) {
    document_->LoadFile(fileName.empty() ? "config.xml" : fileName.c_str());
}

CConfigXMLPersistImp::~CConfigXMLPersistImp() = default;

void CConfigXMLPersistImp::Parse(const char* text) {
    if (text) document_->Parse(text);
}

// An item's attribute; null when there is none.
const char* CConfigXMLPersistImp::find(const wchar_t* section, const wchar_t* key,
                                       const char* attribute) const {
    const CKWStreamConvert sectionName(section, CodePage::System), keyName(key, CodePage::System);
    // The handle carries null through the chain, so a missing section needs no check of its own.
    const tinyxml2::XMLElement* item = tinyxml2::XMLConstHandle(document_->FirstChild())
                                           .FirstChildElement(sectionName.GetMultiByte())
                                           .FirstChildElement(keyName.GetMultiByte())
                                           .ToElement();
    return item ? item->Attribute(attribute) : nullptr;
}

double CConfigXMLPersistImp::GetDouble(const wchar_t* section, const wchar_t* key, double missing) const {
    const double number = toNumber(find(section, key), missing);
    // from_chars also accepts "inf" and "nan", which must not reach the callers.
    return std::isfinite(number) ? number : missing;
}

int CConfigXMLPersistImp::GetInt(const wchar_t* section, const wchar_t* key, int missing) const {
    return toNumber(find(section, key), missing);
}

bool CConfigXMLPersistImp::GetBool(const wchar_t* section, const wchar_t* key, bool missing) const {
    // Text such as "true" isn't a number and gives the default; "2" counts as true.
    return toNumber<int>(find(section, key), missing) != 0;
}

unsigned int CConfigXMLPersistImp::GetUInt(const wchar_t* section, const wchar_t* key,
                                           unsigned int missing) const {
    return toNumber(find(section, key), missing);
}

std::wstring CConfigXMLPersistImp::GetString(const wchar_t* section, const wchar_t* key,
                                             const wchar_t* missing) const {
    const char* value = find(section, key);
    const char* missingThen = find(section, key, "Default");
    // With value and Default both "/old/Snap/" the caller's present default wins; without a
    // Default the value stands, even an empty one.
    if (value && missingThen && std::string_view(value) == missingThen) return missing;
    return value ? CKWStreamConvert(value, CodePage::Utf8).ToWString() : missing;
}
