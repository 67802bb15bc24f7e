// Exported functions that make picture files: of what a port shows, of a file, of the caller's pictures.

#include <algorithm>

#include "qzplay/Src/Exports/GraphCall.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "qzplay/Src/PlayGraph/TakePicture.h"

using namespace qzplay;
using namespace Quzon::Infra;

// The same operation as VEXO_CatchPicEx with the kind fixed. The braces make the constant a plain
// int, because forward deduces the type of each argument.
int VEXO_CatchPic(int port, const char* file) {
    return Call(port)
        .enter(".port:%d,file:%s", port, loggedPath(file).c_str())
        .forward(of(&CPlayPictures::CatchPicEx), file, int{VEXO_PICTURE_BMP});
}

int VEXO_CatchPicEx(int port, const char* file, int kind) {
    return Call(port)
        .enter(".port:%d,file:%s, type:%d", port, loggedPath(file).c_str(), kind)
        .forward(of(&CPlayPictures::CatchPicEx), file, kind);
}

int VEXO_CatchDatedPic(int port, const char* file, int kind, VEXO_TIME* time) {
    return Call(port)
        .enter(".port:%d,file:%s, type:%d", port, loggedPath(file).c_str(), kind)
        .forward(of(&CPlayPictures::CatchDatedPic), file, kind, time);
}

int VEXO_CatchResizePic(int port, const char* file, int width, int height, int kind) {
    return Call(port)
        .enter(".port:%d,file:%s, width:%d, height:%d, type:%d", port, loggedPath(file).c_str(), width,
               height, kind)
        .forward(of(&CPlayPictures::CatchResizePic), file, width, height, kind);
}

int VEXO_GetPicBMP(int port, void* buffer, int size, int* written) {
    // 0 and 0 are passed as the size, and 32 bits selects VEXO_PICTURE_BMP.
    return VEXO_GetPicBMPEx(port, buffer, size, written, 0, 0, 32);
}

int VEXO_GetPicBMPEx(int port, void* buffer, int size, int* written, int width, int height, int bits) {
    // Only 24 selects the 24 bit kind. Any other number, such as 32, 16 or 0, gives
    // VEXO_PICTURE_BMP and is not refused.
    const int kind = bits == 24 ? VEXO_PICTURE_BMP_24 : VEXO_PICTURE_BMP;
    // The lambda is needed because buffer, size and written go to GetPic as one braced argument,
    // whose type forward could not deduce.
    return Call(port).forward([=](CPlayGraph& graph) {
        return graph.Get<CPlayPictures>().GetPic({buffer, size, written}, width, height, kind);
    });
}

int VEXO_GetPicJPEG(int port, void* buffer, int size, int* written, int quality) {
    return Call(port).forward([=](CPlayGraph& graph) {
        // The quality is raised to at least 1: 0 and -5 become 1, while 80 stays 80. No upper
        // limit is applied here.
        return graph.Get<CPlayPictures>().GetPic({buffer, size, written}, 0, 0, VEXO_PICTURE_JPEG,
                                                 std::max(quality, 1));
    });
}

int VEXO_GetPicTIFF(int port, void* buffer, int size, int* written) {
    // Uses ask, so it does not wait for other calls on the port, whereas the BMP and JPEG
    // functions above do.
    return Call(port).ask([=](CPlayGraph& graph) {
        return graph.Get<CPlayPictures>().GetPic({buffer, size, written}, 0, 0, VEXO_PICTURE_TIFF);
    });
}

int VEXO_GetLastYUVFrame(int port, VEXO_YUV_FRAME* frame) {
    return Call(port).enter().forward(of(&CPlayPictures::GetLastYUVFrame), frame);
}

int VEXO_ConvertToJpegFile(const void* yuv, int width, int height, int type, int quality, const char* file) {
    // enter returns a reference to the temporary ExportCall, so it is copied here; a reference
    // would dangle after this statement. The copy keeps the function's name for storeException.
    const ExportCall call = ExportCall().enter(".width:%d, height:%d, type:%d, quality:%d, file:%s", width,
                                               height, type, quality, loggedPath(file).c_str());
    return call.run([=] {
        return CPlayPictures::ConvertToFile(yuv, width, height, type, VEXO_PICTURE_JPEG, std::max(quality, 1),
                                            file);
    });
}

int VEXO_ConvertToBmpFile(const void* yuv, int size, int width, int height, int type, const char* file) {
    // 2 selects VEXO_PICTURE_BMP, as any value but 1 does.
    return VEXO_ConvertToBmpFileEx(yuv, size, width, height, type, file, 2);
}

int VEXO_ConvertToBmpFileEx(const void* yuv, int size, int width, int height, int type, const char* file,
                            int bmpType) {
    const ExportCall call = ExportCall().enter(".size:%d, width:%d, height:%d, type:%d, file:%s, bmptype:%d",
                                               size, width, height, type, loggedPath(file).c_str(), bmpType);
    return call.run([=] {
        // The order matters: a size of -1 cast to size_t would be huge and pass the comparison, so
        // the sign is tested first. The measure is I420 whatever the type says. A 4 by 2 picture
        // takes 8 + 2 + 2 = 12 bytes, so a size of 11 is refused and a larger one is accepted.
        const bool isWhole =
            size >= 0 && width > 0 && height > 0 && static_cast<std::size_t>(size) >= sizeI420(width, height);
        if (!isWhole) return failWith(VEXO_ERROR_ARGUMENT);
        return CPlayPictures::ConvertToFile(yuv, width, height, type,
                                            bmpType == 1 ? VEXO_PICTURE_BMP_24 : VEXO_PICTURE_BMP, 0, file);
    });
}

int VEXO_GetTimePicture(const char* file, VEXO_TIME_PICTURE* request, int width, int height) {
    return ExportCall().run([=] {
        // Needs no port: the CTakePicture lives only for this call. Any false from it is reported
        // as VEXO_ERROR_RECORD_OPEN, so the code does not tell the causes apart.
        return CTakePicture().GetTimePicture(file, request, width, height) ? 1
                                                                           : failWith(VEXO_ERROR_RECORD_OPEN);
    });
}
