#pragma once

#include <vector>

namespace codecs::svac {

// Tells the log what is wrong with a stream: each kind once for a decoder, since a damaged stream can have it
// in every macroblock. The format is the kind, so it must be a literal.
class Messages {
public:
    void tell(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    std::vector<const char*> told_;
};

}  // namespace codecs::svac
