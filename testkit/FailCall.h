#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <iterator>

namespace testkit {

// The system call fails with this error for the rest of this thread, as it does where a disk or a network
// drive can't do it. With flags it is only refused when this argument has one of them.
inline void failCall(std::uint32_t call, std::uint32_t error, std::uint32_t argument = 0,
                     std::uint32_t flags = 0) {
    const auto offset = static_cast<std::uint32_t>(offsetof(seccomp_data, args)) + 8 * argument;
    const std::uint8_t otherwise = flags == 0 ? 0 : 1;
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offset),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, flags, 0, otherwise),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter{static_cast<unsigned short>(std::size(program)), program};
    if (::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
        ::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0)
        std::abort();
}

}  // namespace testkit
