#pragma once

#include "platform/numbered.h"

namespace qzplay {

using CKWMutex = platform::numbered::Mutex;
using CKWAutoMutexLock = platform::numbered::AutoMutexLock;

}  // namespace qzplay
