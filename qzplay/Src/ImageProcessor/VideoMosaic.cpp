/*
 * Lets a target share the source's planes while no region is set, and otherwise has
 * CImageProcessor fill it.
 */
#include "qzplay/Src/ImageProcessor/VideoMosaic.h"

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {

int CVideoMosaic::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int /*frame*/) {
    if (hasRegions(regions_)) return CImageProcessor::MosaicRegions(source, target, regions_);
    target = source;
    return 0;
}

}  // namespace qzplay
