#pragma once

#include <cstddef>
#include <cstdint>

#include "streampackage/Src/tool/Writer.h"

namespace Quzon::StreamPackage {

// Whatever is written as long as it lives is in the box.
class Box {
public:
    Box(BeWriter& out, const char* type) : out_(out), begin_(out.Length()) {
        out.Put32(0);
        out.Name(type);
    }
    Box(BeWriter& out, const char* type, std::uint32_t version, std::uint32_t flags = 0) : Box(out, type) {
        out.Put32(version << 24 | flags);
    }
    ~Box() { out_.Change(begin_, static_cast<std::uint32_t>(out_.Length() - begin_)); }
    Box(const Box&) = delete;
    Box& operator=(const Box&) = delete;

private:
    BeWriter& out_;
    const std::size_t begin_;
};

}  // namespace Quzon::StreamPackage
