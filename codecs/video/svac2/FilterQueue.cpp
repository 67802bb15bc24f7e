#include "codecs/video/svac2/FilterQueue.h"

namespace codecs::svac2 {

void FilterQueue::follow(const PictureState& picture, int row, int column) {
    const PictureHeader& header = picture.header;
    const bool isLastColumn = column == picture.lcuColumns - 1, isLastRow = row == picture.lcuRows - 1;
    if (header.deblocking.level != 0) filters_.deblock(picture, row, column);

    // One LCU behind. A picture one LCU wide has none that this reaches: that is how the format wants it.
    if (header.hasAnySao() && column > 0) {
        filters_.addOffsets(picture, row, column - 1);
        if (isLastColumn) filters_.addOffsets(picture, row, column);
    }

    if (!header.hasAnyAlf()) return;
    // One row and two columns behind. Last rows and columns catch up.
    const auto adapt = [&](int lcuRow, int lcuColumn) {
        if (lcuRow >= 0 && lcuColumn >= 0) filters_.adapt(picture, lcuRow, lcuColumn);
    };
    adapt(row - 1, column - 2);
    if (isLastRow) adapt(row, column - 2);
    if (!isLastColumn) return;
    adapt(row - 1, column - 1);
    adapt(row - 1, column);
    if (!isLastRow) return;
    adapt(row, column - 1);
    adapt(row, column);
}

}  // namespace codecs::svac2
