#ifndef QZPLAY_FISHEYE_H
#define QZPLAY_FISHEYE_H

/*
 * Flattens single pictures of a fisheye camera, without a port. VEXO_CreateInstance makes such an object for
 * VEXO_FISHEYE_ID, VEXO_Release ends it; between them one thread at a time uses it:
 *
 *   C++:  qzplay::IFisheye* fisheye;   fisheye->Start(2048, 2048);
 *   C:    VEXO_Fisheye* fisheye;       fisheye->calls->Start(fisheye, 2048, 2048);
 *
 * Results are 0, or -1 for a failure. All but Start need a started object.
 */

#include "vexo.h"

#ifdef __cplusplus

#include "FileReader.h"

namespace qzplay {

/* The order of these functions is fixed: programs that were built earlier call them. */
class IFisheye : public IInstance {
public:
    /* The size of the pictures that will come; others can come, too. A second call changes nothing. */
    virtual int Start(int width, int height) = 0;
    virtual int Stop() = 0;
    /* As VEXO_OptFisheyeParams and VEXO_FisheyeEptzUpdate. */
    virtual int SetParams(const VEXO_FISHEYE_PARAM* parameters) = 0;
    virtual int GetParams(VEXO_FISHEYE_PARAM* parameters) = 0;
    virtual int EptzUpdate(const VEXO_FISHEYE_EPTZ* move) = 0;
    /*
     * Puts a picture of the output's size into the buffer: Y, then U and V, without gaps. Also -1 when the
     * buffer is too small, or the picture is to stay as recorded.
     */
    virtual int Process(const VEXO_DECODE_INFO* picture, unsigned char* buffer, int size) = 0;
};

}  // namespace qzplay

#else

typedef struct VEXO_Fisheye VEXO_Fisheye;

/* The same functions in the same order. */
struct VEXO_FisheyeCalls {
    void (*reserved[2])(void);
    int (*Start)(VEXO_Fisheye* fisheye, int width, int height);
    int (*Stop)(VEXO_Fisheye* fisheye);
    int (*SetParams)(VEXO_Fisheye* fisheye, const VEXO_FISHEYE_PARAM* parameters);
    int (*GetParams)(VEXO_Fisheye* fisheye, VEXO_FISHEYE_PARAM* parameters);
    int (*EptzUpdate)(VEXO_Fisheye* fisheye, const VEXO_FISHEYE_EPTZ* move);
    int (*Process)(VEXO_Fisheye* fisheye, const VEXO_DECODE_INFO* picture, unsigned char* buffer, int size);
};
struct VEXO_Fisheye {
    const struct VEXO_FisheyeCalls* calls;
};

#endif

#endif
