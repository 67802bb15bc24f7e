#include "desktop/records/RecordType.h"

#include <algorithm>
#include <iterator>

namespace {

struct Type {
    int code;
    const wchar_t* name;
};
constexpr Type kTypes[] = {
    {RECORDTYPE_ALL, L"ALL"},
    {RECORDTYPE_NORMAL, L"Normal"},
    {RECORDTYPE_ALARM, L"Alarm"},
    {RECORDTYPE_MOTION, L"Motion"},
    {4, L"Card"},
    {5, L"Hand"},
    {16, L"CROSSLINE"},
    {17, L"OBJECTDETECTION"},
    {18, L"CROSSREGION"},
    {19, L"WANDER"},
    {20, L"LEFT"},
    {21, L"RIOTER"},
    {22, L"TAKEN"},
    {23, L"NUMBERSTAT"},
    {24, L"FACE"},
    {26, L"VIDIODIAGNOSIS"},
    {28, L"MOVE"},
    {29, L"CROSSFENCE"},
    {30, L"RETROGRADE"},
    {31, L"VEHICLEANALYSE"},
    {RECORDTYPE_INVALID, L"TypeInvalid"},
};

const Type& find(int code) {
    const auto type = std::ranges::find(kTypes, code, &Type::code);
    return type == std::end(kTypes) ? *std::prev(type) : *type;
}

}  // namespace

ENUM_RECORDTYPES_EX CheckRecordType(int code) { return static_cast<ENUM_RECORDTYPES_EX>(find(code).code); }

const wchar_t* GetRecordTypeName(ENUM_RECORDTYPES_EX type) { return find(type).name; }

int GetRecordTypeFlag(ENUM_RECORDTYPES_EX type) {
    switch (type) {
        case RECORDTYPE_NORMAL:
            return 2;
        case RECORDTYPE_ALARM:
            return 4;
        case RECORDTYPE_MOTION:
            return 8;
        default:
            return 16;
    }
}
