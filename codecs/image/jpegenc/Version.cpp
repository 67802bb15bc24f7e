// Compiled anew with each build, so it stands alone.
#include "codecs/image/jpegenc/JpegEncoder.h"

namespace codecs {

int QZ_JPEGENC_CheckVersion(int version) { return version == 0x2000000 ? 0 : int{JpegEncError::Version}; }

const char* QZ_JPEGENC_GetVersion() { return "2.0.228495 (" __DATE__ " " __TIME__ ")"; }

}  // namespace codecs
