#ifndef QZPLAY_RECORD_CHECK_H
#define QZPLAY_RECORD_CHECK_H

/*
 * Tells whoever copies the bytes of a record whether something is missing in it. Where a failing disk was
 * saved by a rescue tool there are zeros that look like any other bytes. VEXO_CreateInstance makes such an
 * object for VEXO_RECORD_CHECK_ID, VEXO_Release ends it; between them one thread at a time uses it.
 */

#include "vexo.h"

typedef struct VEXO_RecordState {
    /* A part of a picture is missing, or whole frames are that stood before others. */
    int hasHole;
    /* Of the first and the last picture; zeros where there is none. */
    VEXO_TIME first, last;
} VEXO_RecordState;

#ifdef __cplusplus

#include "FileReader.h"

namespace qzplay {

/* The order of these functions is fixed: programs that were built earlier call them. */
class IRecordCheck : public IInstance {
public:
    /* The next bytes, from the beginning of a frame on. */
    virtual void Add(const void* data, int length) = 0;
    /* What is known by now. */
    virtual void GetState(VEXO_RecordState* state) const = 0;
};

}  // namespace qzplay

#else

typedef struct VEXO_RecordCheck VEXO_RecordCheck;

/* The same functions in the same order. */
struct VEXO_RecordCheckCalls {
    void (*reserved[2])(void);
    void (*Add)(VEXO_RecordCheck* check, const void* data, int length);
    void (*GetState)(const VEXO_RecordCheck* check, VEXO_RecordState* state);
};
struct VEXO_RecordCheck {
    const struct VEXO_RecordCheckCalls* calls;
};

#endif

#endif
