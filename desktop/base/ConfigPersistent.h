#pragma once

#include <memory>
#include <string>

namespace tinyxml2 {
class XMLDocument;
}

// Where settings are read from. An item that is missing, or whose value isn't what is asked for, gives the
// default; the other items don't suffer.
class IConfigPersistent {
public:
    virtual ~IConfigPersistent() = default;
    virtual double GetDouble(const wchar_t* section, const wchar_t* key, double missing) const = 0;
    virtual int GetInt(const wchar_t* section, const wchar_t* key, int missing) const = 0;
    virtual bool GetBool(const wchar_t* section, const wchar_t* key, bool missing) const = 0;
    virtual unsigned int GetUInt(const wchar_t* section, const wchar_t* key, unsigned int missing) const = 0;
    // Gives the default also where the file holds what was the default when it was written: the program's
    // folders go with the program when it is moved.
    virtual std::wstring GetString(const wchar_t* section, const wchar_t* key,
                                   const wchar_t* missing) const = 0;
    // Replaces what is held by this text; null is ignored.
    virtual void Parse(const char* text) = 0;
};

// Settings of an XML file: sections below the root, items below their section, each with an attribute
// "value".
//   <Setting><UIConfig><VideoFormat value="1" …/></UIConfig></Setting>
// The root must be the first thing in the file, before any declaration or comment.
class CConfigXMLPersistImp : public IConfigPersistent {
public:
    // Without a name it reads "config.xml" in the current folder. A file that can't be read holds nothing.
    explicit CConfigXMLPersistImp(const std::string& fileName = "");
    ~CConfigXMLPersistImp() override;

    double GetDouble(const wchar_t* section, const wchar_t* key, double missing) const override;
    int GetInt(const wchar_t* section, const wchar_t* key, int missing) const override;
    bool GetBool(const wchar_t* section, const wchar_t* key, bool missing) const override;
    unsigned int GetUInt(const wchar_t* section, const wchar_t* key, unsigned int missing) const override;
    std::wstring GetString(const wchar_t* section, const wchar_t* key, const wchar_t* missing) const override;
    void Parse(const char* text) override;

private:
    const char* find(const wchar_t* section, const wchar_t* key, const char* attribute = "value") const;

    std::unique_ptr<tinyxml2::XMLDocument> document_;
};
