#pragma once

// Why a recorder recorded, as the browser tells and filters it. There are more than those named here.
enum ENUM_RECORDTYPES_EX : int {
    RECORDTYPE_ALL = 0,
    RECORDTYPE_NORMAL = 1,
    RECORDTYPE_ALARM = 2,
    RECORDTYPE_MOTION = 3,
    RECORDTYPE_INVALID = 32,
};

// The type with this code; RECORDTYPE_INVALID when there is none.
ENUM_RECORDTYPES_EX CheckRecordType(int code);

// The key of the type's name among the language texts.
const wchar_t* GetRecordTypeName(ENUM_RECORDTYPES_EX type);
