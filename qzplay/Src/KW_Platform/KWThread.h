#pragma once

#include "platform/numbered.h"

namespace qzplay {

class CKWThread : public platform::numbered::Thread {
public:
    // Always 0, refused: a thread that is stopped from outside keeps its locks for ever. Ask it to stop.
    int Terminate(unsigned int /*exitCode*/) { return 0; }
};

}  // namespace qzplay
