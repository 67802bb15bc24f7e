/*
 * Looks up record types by their codes in one table, which gives both the checked type and the key
 * of its name.
 */
#include "desktop/records/RecordType.h"

#include <algorithm>
#include <iterator>

#include "desktop/base/LangText.h"

namespace {

struct Type {
    int code;
    const wchar_t* name;
};
// The invalid type must stay last, because find falls back on the last entry. Code 25 has no
// entry, for example, and so becomes RECORDTYPE_INVALID.
constexpr Type kTypes[] = {
    {RECORDTYPE_ALL, LangKey(L"ALL")},
    {RECORDTYPE_NORMAL, LangKey(L"Normal")},
    {RECORDTYPE_ALARM, LangKey(L"Alarm")},
    {RECORDTYPE_MOTION, LangKey(L"Motion")},
    {4, LangKey(L"Card")},
    {5, LangKey(L"Hand")},
    {16, LangKey(L"CROSSLINE")},
    {17, LangKey(L"OBJECTDETECTION")},
    {18, LangKey(L"CROSSREGION")},
    {19, LangKey(L"WANDER")},
    {20, LangKey(L"LEFT")},
    {21, LangKey(L"RIOTER")},
    {22, LangKey(L"TAKEN")},
    {23, LangKey(L"NUMBERSTAT")},
    {24, LangKey(L"FACE")},
    {26, LangKey(L"VIDIODIAGNOSIS")},
    {28, LangKey(L"MOVE")},
    {29, LangKey(L"CROSSFENCE")},
    {30, LangKey(L"RETROGRADE")},
    {31, LangKey(L"VEHICLEANALYSE")},
    {RECORDTYPE_INVALID, LangKey(L"TypeInvalid")},
};

const Type& find(int code) {
    const auto type = std::ranges::find(kTypes, code, &Type::code);
    return type == std::end(kTypes) ? *std::prev(type) : *type;
}

}  // namespace

// The enum is based on int, so a listed code without a constant, such as 4, keeps its value.
ENUM_RECORDTYPES_EX CheckRecordType(int code) { return static_cast<ENUM_RECORDTYPES_EX>(find(code).code); }

const wchar_t* GetRecordTypeName(ENUM_RECORDTYPES_EX type) { return find(type).name; }
