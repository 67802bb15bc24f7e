#pragma once

#include <cstdint>
#include <initializer_list>

#include "streampackage/Src/mp4packet/Box.h"

namespace Quzon::StreamPackage {

// The times that "mvhd", "tkhd" and "mdhd" begin with. Version 1 of these boxes has more room for them.
struct Mp4Times {
    std::int64_t created;  // seconds since 1904
    std::int64_t duration;

    std::uint32_t Version() const { return created > UINT32_MAX || duration > UINT32_MAX ? 1 : 0; }
    // `between` stands between creation and duration.
    void Put(BeWriter& out, std::initializer_list<std::uint32_t> between) const {
        PutOne(out, created);
        PutOne(out, created);  // changed
        out.Put(between);
        PutOne(out, duration);
    }

private:
    void PutOne(BeWriter& out, std::int64_t value) const {
        if (Version() == 1)
            out.Put({static_cast<std::uint64_t>(value)});
        else
            out.Put32(static_cast<std::uint32_t>(value));
    }
};

}  // namespace Quzon::StreamPackage
