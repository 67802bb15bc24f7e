/*
 * Keeps the code in a thread-local variable, so threads need no lock.
 */
#include "qzplay/Src/Common/LastError.h"

namespace qzplay {
namespace {

thread_local int lastError = 0;

}  // namespace

void CKWLastErrorInfo::SetErrorCode(int code) { lastError = code; }

int CKWLastErrorInfo::GetErrorCode() { return lastError; }

}  // namespace qzplay
