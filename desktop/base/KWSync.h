#pragma once

#include "platform/numbered.h"

namespace KW_SOFT_BASE {

using CKWMutex = platform::numbered::Mutex;
using CKWAutoMutexLock = platform::numbered::AutoMutexLock;
using CKWEvent = platform::numbered::Event;
using CKWThread = platform::numbered::Thread;

}  // namespace KW_SOFT_BASE
