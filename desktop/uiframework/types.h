#pragma once

#include <cstdint>

// The plain records that cross the borders of controls. Their numbers have the same width everywhere; a
// handle or a pointer never travels in one of them.

struct tagPOINT {
    std::int32_t x = 0;
    std::int32_t y = 0;
};

struct tagSIZE {
    std::int32_t cx = 0;
    std::int32_t cy = 0;
};

struct tagRECT {
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;
};

struct _SYSTEMTIME {
    std::uint16_t wYear = 0;
    std::uint16_t wMonth = 0;
    std::uint16_t wDayOfWeek = 0;
    std::uint16_t wDay = 0;
    std::uint16_t wHour = 0;
    std::uint16_t wMinute = 0;
    std::uint16_t wSecond = 0;
    std::uint16_t wMilliseconds = 0;
};

// Starts the record of every notification of a control. Who sent it and what happened stand in the message
// itself, so these stay 0.
struct tagNMHDR {
    std::uint32_t hwndFrom = 0;
    std::uint32_t idFrom = 0;
    std::uint32_t code = 0;
};

// Bits of the style that controls are created with; the others are accepted and mean nothing.
enum KWWindowStyle : unsigned long { KW_STYLE_VISIBLE = 0x10000000 };

// The fronts and sinks keep their names in the program's symbol table.
#define KW_UI_API __attribute__((visibility("default")))
