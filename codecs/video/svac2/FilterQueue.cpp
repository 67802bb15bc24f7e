#include "codecs/video/svac2/FilterQueue.h"

#include <utility>

namespace codecs::svac2 {

namespace {
// Where an LCU row is one sample high, it has no chroma samples. Its blocks are predicted from the last ones
// above it, as the filters have left them.
bool hasChroma(const PictureState& picture, int lcuRow) {
    const int first = (lcuRow << picture.lcuLog) * 8 >> picture.shiftY(1);
    return lcuRow >= picture.lcuRows || first < picture.frame->plane(1).height;
}
}  // namespace

FilterQueue::FilterQueue(bool hasWorker) {
    if (hasWorker) thread_ = std::jthread([this](std::stop_token stop) { run(stop); });
}

void FilterQueue::follow(const PictureState& picture, int lcuRow, int lcuColumn) {
    const Lcu lcu{&picture, lcuRow, lcuColumn};
    if (!thread_.joinable()) return filter(lcu);
    {
        std::unique_lock lock(shared_.mutex);
        shared_.changed.wait(lock, [this] { return !shared_.next; });
        shared_.next = lcu;
    }
    shared_.changed.notify_all();
    // Deblocking reaches the last chroma samples of an LCU when only one column of blocks follows. These are
    // predicted from what it makes of them.
    const bool isLastColumn = lcuColumn + 1 == picture.lcuColumns;
    if (picture.columns == ((lcuColumn + 1) << picture.lcuLog) + 1 ||
        !hasChroma(picture, lcuRow + isLastColumn))
        finish();
}

void FilterQueue::finish() {
    std::unique_lock lock(shared_.mutex);
    shared_.changed.wait(lock, [this] { return !shared_.next && !shared_.isBusy; });
}

void FilterQueue::run(std::stop_token stop) {
    std::unique_lock lock(shared_.mutex);
    while (shared_.changed.wait(lock, stop, [this] { return shared_.next.has_value(); })) {
        const Lcu lcu = *std::exchange(shared_.next, std::nullopt);
        shared_.isBusy = true;
        lock.unlock();
        shared_.changed.notify_all();
        filter(lcu);
        lock.lock();
        shared_.isBusy = false;
        shared_.changed.notify_all();
    }
}

void FilterQueue::filter(const Lcu& lcu) {
    const auto& [place, row, column] = lcu;
    const PictureState& picture = *place;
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
