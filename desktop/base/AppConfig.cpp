/*
 * Loads the application's settings from a store and saves them as XML. visitItems() names each
 * item with its default and bounds and hands it to a visitor, Reader for loading or Writer for
 * saving, so both follow one list. They share a map with the text last read or written for each
 * item, by which Save() touches just the items that changed or are absent from the file. Load()
 * comes first, as it fills that map and sets the system language that Save() compares with.
 */
#include "desktop/base/AppConfig.h"

#include <tinyxml2.h>

#include <QCoreApplication>
#include <QDebug>
#include <QLocale>
#include <QSaveFile>
#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "desktop/base/ConfigPersistent.h"
#include "desktop/base/ExportFormats.h"
#include "desktop/base/KWStreamConvert.h"

using KW_SOFT_BASE::CKWStreamConvert;
namespace CodePage = KW_SOFT_BASE::CodePage;

namespace {

// A relative path, so the working directory decides where the file lies, whereas the default
// folders below start from the application's directory.
constexpr char kFileName[] = "config.xml";
constexpr wchar_t kSection[] = L"UIConfig";

// With {0, 7, 10} a value could go from 0 to 70. The items below all keep the scale of 1.
struct Bounds {
    int min;
    int max;
    int scale = 1;  // the bounds are counted in it
};

// All items with their defaults, and numbers with their bounds: the one list for reading and writing.
template <typename Visitor>
void visitItems(CAppConfig& config, const Visitor& visitor) {
    // Needs an existing QCoreApplication.
    const std::wstring folder = QCoreApplication::applicationDirPath().toStdWString();
    visitor.language(L"Language", config.Language);
    visitor.text(L"SnapPath", config.SnapPath, folder + L"/Picture/");
    visitor.text(L"VideoPath", config.VideoPath, folder + L"/Video/");
    visitor.flag(L"ShowGPS", config.ShowGPS, false);
    visitor.flag(L"isForeign", config.isForeign, false);
    visitor.number(L"ShowTrace", config.ShowTrace, 0, {0, 7});
    visitor.flag(L"CleanIndex", config.CleanIndex, true);
    visitor.number(L"VideoFormat", config.VideoFormat, 0,
                   {0, static_cast<int>(std::size(VEXO_MODULE::kExportFormats)) - 1});
    visitor.number(L"SnapFormat", config.SnapFormat, 1, {0, 1});
    visitor.text(L"windowNum", config.windowNum, L"1");
    visitor.text(L"softwareuse", config.softwareuse, L"1");
    visitor.number(L"MapType", config.MapType, 2, {0, 2});
    visitor.text(L"MapPath", config.MapPath, folder + L"/data/");
    for (const std::size_t count : {1, 4, 6, 8, 9, 16}) {
        auto& channels = config.windowChannels[static_cast<int>(count)];
        for (std::size_t window = 1; window <= count; ++window) {
            const std::wstring missing = std::to_wstring(window);
            // Fills up short lists, so that the index below is valid even when nothing was loaded.
            // By default window 3 shows channel 3, under a key such as Channel4_Win3.
            if (channels.size() < window) channels.push_back(missing);
            visitor.text(L"Channel" + std::to_wstring(count) + L"_Win" + missing, channels[window - 1],
                         missing);
        }
    }
}

using Values = std::map<std::wstring, std::wstring>;  // by their items

struct Reader {
    const IConfigPersistent& store;
    Values& kept;
    int systemLanguage;

    template <typename Flag>
    void flag(const std::wstring& key, Flag& value, bool missing) const {
        value = store.GetBool(kSection, key.c_str(), missing);
        // Kept as "1" or "0", the form in which Writer compares it.
        kept[key] = std::to_wstring(value);
    }
    template <typename Number>
    void number(const std::wstring& key, Number& value, int missing, const Bounds& bounds) const {
        const int number = store.GetInt(kSection, key.c_str(), missing);
        value = std::clamp(number, bounds.min * bounds.scale, bounds.max * bounds.scale);
        // Keeps the number from before the clamping. A stored MapType of 9 becomes 2 but is kept
        // as "9", so the next Save() sees a change and corrects the file.
        kept[key] = std::to_wstring(number);
    }
    // The user's, or the system's: older versions wrote the default by themselves, which was nobody's choice.
    template <typename Number>
    void language(const std::wstring& key, Number& value) const {
        // An empty text means that nobody has chosen, which GetInt() alone couldn't tell from a
        // stored number.
        const bool isChosen = !store.GetString(kSection, key.c_str(), L"").empty();
        value = isChosen ? std::max(store.GetInt(kSection, key.c_str(), systemLanguage), 0) : systemLanguage;
        kept[key] = isChosen ? std::to_wstring(value) : L"";
    }
    void text(const std::wstring& key, std::wstring& value, const std::wstring& missing) const {
        kept[key] = value = store.GetString(kSection, key.c_str(), missing.c_str());
    }
};

std::string utf8(const std::wstring& text) {
    return CKWStreamConvert(text.c_str(), CodePage::Utf8).ToString();
}

// The first element of this name, made when there is none.
tinyxml2::XMLElement* child(tinyxml2::XMLElement* parent, const char* name) {
    tinyxml2::XMLElement* found = parent->FirstChildElement(name);
    return found ? found : parent->InsertNewChildElement(name);
}

// The section belongs to the XML document, which has to outlive the writer.
struct Writer {
    tinyxml2::XMLElement* section;
    Values& kept;
    int systemLanguage;

    void flag(const std::wstring& key, bool value, bool missing) const {
        // A flag is written as a number from 0 to 1, but without the Scale attribute.
        number(key, value, missing, {0, 1}, false);
    }
    void number(const std::wstring& key, int value, int missing, const Bounds& bounds,
                bool hasScale = true) const {
        tinyxml2::XMLElement* const item = write(key, std::to_wstring(value), std::to_wstring(missing));
        // Null means that the item is unchanged, so its bounds in the file stay as well.
        if (!item) return;
        item->SetAttribute("Min", bounds.min);
        item->SetAttribute("Max", bounds.max);
        if (hasScale) item->SetAttribute("Scale", bounds.scale);
    }
    // Until the user chooses one its place is empty, also where an older version wrote its default.
    void language(const std::wstring& key, int value) const {
        tinyxml2::XMLElement* const item = section->FirstChildElement(utf8(key).c_str());
        const char* const written = item ? item->Attribute("value") : nullptr;
        // Attribute() with a second argument returns null unless the texts are equal, so this
        // finds items whose value is their default. A chosen language is written with an empty
        // Default and isn't caught.
        if (written && item->Attribute("Default", written)) {
            item->SetAttribute("value", "");
            item->SetAttribute("Default", "");
        }
        // With system language 1, a value of 1 and nothing kept, the place stays empty; a value of
        // 0 is written as a choice.
        const bool isChosen = !kept[key].empty() || value != systemLanguage;
        write(key, isChosen ? std::to_wstring(value) : L"", L"");
    }
    void text(const std::wstring& key, const std::wstring& value, const std::wstring& missing) const {
        write(key, value, missing);
    }

private:
    // The item, or null when it stays as it is.
    tinyxml2::XMLElement* write(const std::wstring& key, const std::wstring& value,
                                const std::wstring& missing) const {
        const std::string name = utf8(key);
        // An unchanged item is still written when the file lacks it, for instance after the file
        // was deleted or started anew.
        if (value == kept[key] && section->FirstChildElement(name.c_str())) return nullptr;
        tinyxml2::XMLElement* const item = child(section, name.c_str());
        item->SetAttribute("value", utf8(value).c_str());
        item->SetAttribute("Default", utf8(missing).c_str());
        kept[key] = value;
        return item;
    }
};

}  // namespace

// Created at the first call and owned by the function, so callers must not delete it.
CAppConfig* CAppConfig::GetInstance() {
    static CAppConfig config;
    return &config;
}

void CAppConfig::Load(const IConfigPersistent& store) {
    // The comparison becomes the language number: 1 for Chinese, 0 for others.
    Load(store, QLocale::system().language() == QLocale::Chinese);
}

void CAppConfig::Load(const IConfigPersistent& store, int systemLanguage) {
    systemLanguage_ = systemLanguage;
    visitItems(*this, Reader{store, kept_, systemLanguage});
}

bool CAppConfig::Save() {
    tinyxml2::XMLDocument document;
    // The present file is the base, so that elements unknown to this list survive. A failed load
    // isn't checked here, as it leaves no usable root and the next condition handles that.
    document.LoadFile(kFileName);
    tinyxml2::XMLNode* root = document.FirstChild();
    if (!root || !root->ToElement()) {  // nothing that could be read back
        document.Clear();
        root = document.InsertEndChild(document.NewElement("Setting"));
    }
    // The writer changes a copy, which replaces kept_ once the file is in place. After a failed
    // save the same items therefore still count as changed and are tried again.
    Values kept = kept_;
    visitItems(*this, Writer{child(root->ToElement(), utf8(kSection).c_str()), kept, systemLanguage_});
    tinyxml2::XMLPrinter text;
    document.Print(&text);

    // Whether the disk had room is told by flush() alone: commit() would put an empty file in place of the
    // old one.
    QSaveFile file(kFileName);
    // CStrSize() counts the closing null, which must not get into the file. A step that fails
    // stops the chain before commit(), and the old file stays.
    const bool saved = file.open(QIODevice::WriteOnly) && file.write(text.CStr(), text.CStrSize() - 1) >= 0 &&
                       file.flush() && file.commit();
    if (saved)
        kept_ = std::move(kept);
    else
        qWarning("%s was not written: %s", kFileName, qPrintable(file.errorString()));
    return saved;
}
