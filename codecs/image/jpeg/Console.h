#pragma once

// The JPEG encoder and decoder tell what is wrong on the process's standard output, in two lines: whose
// message it is, then the message.
namespace codecs {

class Console {
public:
    constexpr explicit Console(const char* name) : name_(name) {}

    // Returns `code`, so that a check can end with it.
    int error(int code, const char* format, ...) const __attribute__((format(printf, 3, 4)));
    void warn(const char* format, ...) const __attribute__((format(printf, 2, 3)));

private:
    const char* name_;
};

}  // namespace codecs
