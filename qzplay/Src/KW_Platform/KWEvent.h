#pragma once

#include "platform/numbered.h"

namespace qzplay {

using CKWEvent = platform::numbered::Event;

}  // namespace qzplay
