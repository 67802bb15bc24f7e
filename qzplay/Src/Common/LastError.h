#pragma once

namespace qzplay {

// Why the last failed call of a thread failed. Exported functions store it, VEXO_GetLastErrorEx reads it; a
// call that succeeds changes nothing.
class CKWLastErrorInfo {
public:
    static void SetErrorCode(int code);
    // 0 when no call of this thread has failed yet.
    static int GetErrorCode();
};

// What a failed call returns, with the reason stored.
inline int failWith(int error, int result = 0) {
    CKWLastErrorInfo::SetErrorCode(error);
    return result;
}

}  // namespace qzplay
