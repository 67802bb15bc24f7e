#pragma once

#include <QPixmap>
#include <optional>

#include "desktop/timeline/PlayProgressAxisModel.h"

class QPainter;

// The pictures of the time line; what is missing isn't drawn.
struct PlayProgressPictures {
    QPixmap record, eventRecord;
    QPixmap handle;
    QPixmap cutMarks[2];
    QPixmap time;
    QPixmap highlightedChannel;
    QPixmap backward, backwardDisabled, forward, forwardDisabled;
};

// Draws hours, rows, handles and marks.
class PlayProgressPainter {
public:
    PlayProgressPainter(QPainter& painter, const PlayProgressAxisModel& model,
                        const PlayProgressPictures& pictures)
        : painter_(painter), model_(model), pictures_(pictures), axis_(model.axisRegion()) {}

    void draw(std::optional<QPoint> pointer, const QRect& backward, const QRect& forward);

private:
    using Row = PlayProgressAxisModel::Row;

    void drawHours();
    void drawRow(const Row& row, int slot);
    void drawName(const Row& row, const QRect& area);
    void dimOutsideCut(const Row& row, const QRect& area);
    void drawCutMarks(const Row& row, const QRect& area);
    void drawHandle(const Row& row, const QRect& area);
    void drawPointer(QPoint pointer);
    std::optional<int> xOf(const Row& row, int time) const;  // where the row shows it
    void placeTimes();
    std::pair<int, int> shortRecordAt(const Row& row, int x) const;  // from and to pixel
    // Beside these pixels, or above them where it would hide a mark, the handle or another time; null when
    // that place is taken, too.
    QRect placeTime(const Row& row, const QRect& area, int from, int to) const;
    QRect timeAbove(int x) const;  // between the hours
    int timeWidth() const;
    void drawTime(const QRect& box, std::int64_t secondOfDay);

    QPainter& painter_;
    const PlayProgressAxisModel& model_;
    const PlayProgressPictures& pictures_;
    const QRect axis_;
    int handleTop_ = -1;  // of the one over all rows
    QRect pointerTime_;
    struct Time {
        QRect box;
        int time = 0;
    };
    Time markTime_, handleTime_;
};
