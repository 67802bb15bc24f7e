/*
 * Looks up texts by key in one table per language, which is read from its XML file when that
 * language is first asked for. All threads share the tables under one mutex, which is also held
 * while a file is read.
 */
#include "desktop/base/LangText.h"

#include <tinyxml2.h>

#include <QDebug>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "desktop/base/AppConfig.h"
#include "desktop/base/KWStreamConvert.h"
#include "platform/library.h"

using KW_SOFT_BASE::CKWStreamConvert;
namespace CodePage = KW_SOFT_BASE::CodePage;

namespace {

using Table = std::map<std::wstring, std::wstring, std::less<>>;

Table readTable(int language) {
    const std::string path = platform::moduleFolder(nullptr) + "Lang_" + std::to_string(language) + ".xml";
    tinyxml2::XMLDocument document;
    if (document.LoadFile(path.c_str()) != tinyxml2::XML_SUCCESS)
        qWarning("%s: %s", path.c_str(), document.ErrorStr());
    // After a failed load there may be no root element; the handle takes null, the loop doesn't
    // run and the table stays empty.
    Table table;
    const tinyxml2::XMLElement* text =
        tinyxml2::XMLHandle(document.RootElement()).FirstChildElement().ToElement();
    for (; text; text = text->NextSiblingElement()) {
        const CKWStreamConvert key(text->Attribute("name"), CodePage::Utf8);
        const CKWStreamConvert value(text->Attribute("value"), CodePage::Utf8);
        // Of entries with the same name the first stays, as emplace doesn't overwrite.
        if (key.GetWideChar() && value.GetWideChar()) table.emplace(key.ToWString(), value.ToWString());
    }
    return table;
}

// Never destroyed, and nothing is ever taken out: answers stay valid even while the process ends.
struct Tables {
    std::mutex mutex;
    std::map<int, Table> byLanguage;  // each is read once, also when that fails
};

}  // namespace

const wchar_t* GetLangText(const wchar_t* key) {
    static auto& tables = *new Tables;
    if (!key) return L"";
    const int language = CAppConfig::GetInstance()->Language;
    const std::lock_guard lock(tables.mutex);
    auto table = tables.byLanguage.find(language);
    if (table == tables.byLanguage.end())
        table = tables.byLanguage.emplace(language, readTable(language)).first;
    auto text = table->second.find(key);
    // A key without a text is stored as its own text, so the answer points into the table. Nodes
    // of a map don't move when others are added, so earlier answers stay valid.
    if (text == table->second.end()) text = table->second.emplace(key, key).first;  // outlives the caller's
    return text->second.c_str();
}

// With 142, 512 and 3 the English text is "Saved whole: 142 / 512" and, on a second line, "Neither
// ticked nor saved here: 3".
std::wstring TellSaved(std::size_t whole, std::size_t all, std::size_t left) {
    std::wstring text =
        GetLangText(L"Saved whole:") + (L' ' + std::to_wstring(whole)) + L" / " + std::to_wstring(all);
    if (left > 0)
        text += L'\n' + (GetLangText(L"Neither ticked nor saved here:") + (L' ' + std::to_wstring(left)));
    return text;
}
