/*
 * Turns the mouse into changes of the shared model and reports them by signals; the painting
 * itself is left to PlayProgressPainter. A press on the axis takes hold of a handle or a cut mark,
 * and the moves and the release that follow go through the same two methods, told apart by
 * `moving`. A press elsewhere only notes the part, and the click happens when the release falls on
 * that part too.
 */
#include "desktop/timeline/PlayProgressAxisArea.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <cstdlib>
#include <utility>

KWQtPlayProgressPanel::KWQtPlayProgressPanel(PlayProgressAxisModel& model, QWidget* parent)
    : QWidget(parent), model_(model) {
    // Without this, moves arrive only while a button is down, and hover would never run.
    setMouseTracking(true);
}

void KWQtPlayProgressPanel::setArrows(const QRect& backward, const QRect& forward) {
    backward_ = backward;
    forward_ = forward;
}

void KWQtPlayProgressPanel::setPictures(const PlayProgressPictures& pictures) {
    pictures_ = pictures;
    update();
}

bool KWQtPlayProgressPanel::isHeld() {
    if (!(QApplication::mouseButtons() & Qt::LeftButton)) letGo();
    return model_.heldHandle || model_.heldMark;
}

void KWQtPlayProgressPanel::letGo() {
    model_.heldHandle.reset();
    model_.heldMark.reset();
    pressed_ = Part::None;
    update();
}

KWQtPlayProgressPanel::Part KWQtPlayProgressPanel::partAt(QPoint at) const {
    if (model_.axisRegion().contains(at)) return Part::Axis;
    if (backward_.contains(at)) return Part::Backward;
    if (forward_.contains(at)) return Part::Forward;
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows; ++slot)
        if (model_.nameArea(slot).contains(at)) return Part::Names;
    return Part::None;
}

int KWQtPlayProgressPanel::placeOf(QPoint at) const {
    // A drag that leaves the axis counts as its nearest edge. The clamp needs a width of at least
    // 1.
    return std::clamp(at.x() - model_.axisRegion().left(), 0, model_.axis().width() - 1);
}

const KWQtPlayProgressPanel::Row* KWQtPlayProgressPanel::rowAt(int y) const {
    // In record mode the height doesn't matter: any y means the recorded channel. Otherwise a y
    // between rows gives slot -1, and so null.
    const Row* const record = model_.recordRow();
    return record ? record : model_.shownRow(model_.slotAt(y));
}

void KWQtPlayProgressPanel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    // Made anew for each paint, because it keeps the boxes of one drawing in its members.
    PlayProgressPainter(painter, model_, pictures_).draw(pointer_, backward_, forward_);
}

void KWQtPlayProgressPanel::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    // A hold whose release got lost ends here, before this press takes a new one.
    letGo();
    pointer_.reset();
    model_.framed = false;
    pressed_ = partAt(event->pos());
    if (pressed_ == Part::Axis) hold(event->pos());
}

void KWQtPlayProgressPanel::hold(QPoint at) {
    const Row* const row = rowAt(at.y());
    if (!row) return;
    const int channel = row->channel.channel;
    // The last 0 is `told`, so the first move over a record is reported even when it means the
    // same second as the press.
    if (model_.cutting)
        model_.heldMark = {channel, -1};
    else
        model_.heldHandle = {channel, model_.placeAt(*row, placeOf(at)).time, 0};
    model_.markHighlighted(channel);
    update();
    // A listener may also remove the row. That clears heldMark too, so testing it allows
    // row(channel) to be used without a null check.
    const QPointer<QWidget> guard(this);
    emit HighlightChannelChanged(channel);
    // The marks may have come to this row only now.
    if (guard && model_.heldMark) model_.heldMark->mark = model_.markAt(*model_.row(channel), placeOf(at));
}

void KWQtPlayProgressPanel::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton)) {
        // The repaint that letGo asks for also serves hover, which asks for none itself.
        letGo();
        hover(event->pos());
    } else if (model_.heldHandle) {
        moveHandle(placeOf(event->pos()), true);
    } else if (model_.heldMark) {
        moveMark(placeOf(event->pos()), true);
    }
}

// While moving only what is new is told; the release always is.
void KWQtPlayProgressPanel::moveHandle(int x, bool moving) {
    // Copied, since letGo clears the hold before the signal goes out.
    const int channel = model_.heldHandle->channel;
    const auto [segment, time] = model_.dragHandle(x);
    update();
    // Beside the records nothing is told while moving, and `told` keeps its value; over them each
    // new second is told once.
    if (moving && (segment < 0 || time == std::exchange(model_.heldHandle->told, time))) return;
    if (!moving) letGo();
    // In record mode the position is a percentage: with a width of 400 and no zoom, x = 100 gives
    // 25.
    const int position = model_.recordRow() ? static_cast<int>(model_.axis().part(x) * 100) : time;
    emit PositionChanged(channel, segment, position, VIDEOCUT_NONE, moving);
}

void KWQtPlayProgressPanel::moveMark(int x, bool moving) {
    const bool moved = model_.dragMark(x);
    // Read after dragMark, which may only now have decided which mark is held.
    const auto [channel, mark] = *model_.heldMark;
    update();
    if (!moving) letGo();
    // With no mark decided there is nothing to tell, not even on release.
    if (mark < 0 || (moving && !moved)) return;
    emit PositionChanged(channel, -1, model_.cutMarks[static_cast<std::size_t>(mark)],
                         static_cast<VIDEOCUT_TYPE>(mark), moving);
}

void KWQtPlayProgressPanel::hover(QPoint at) {
    pointer_.reset();
    if (!model_.axisRegion().contains(at)) return;
    pointer_ = at;
    const Row* const row = rowAt(at.y());
    if (!row) return;
    const PlayProgressSpan span = model_.span(*row);
    // Outside record mode listeners get seconds since the row's day began: an hour into it is
    // 3600.
    const int time = model_.placeAt(*row, placeOf(at)).time;
    emit MouseOver(row->channel.channel, mapToGlobal(at),
                   model_.recordRow() ? time : static_cast<int>(time - span.begin()));
}

void KWQtPlayProgressPanel::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    if (model_.heldHandle) {
        moveHandle(placeOf(event->pos()), false);
    } else if (model_.heldMark) {
        moveMark(placeOf(event->pos()), false);
    } else if (const Part part = std::exchange(pressed_, Part::None); part == partAt(event->pos())) {
        click(part, event->pos());
    }
}

void KWQtPlayProgressPanel::click(Part part, QPoint at) {
    if (part == Part::Backward || part == Part::Forward) {
        const bool forward = part == Part::Forward;
        if (!model_.canStepDays(forward)) return;
        model_.stepDays(forward);
        emit PropertyChanged();
        return;
    }
    for (int slot = 0; slot < PlayProgressAxisModel::kShownRows && part == Part::Names; ++slot) {
        const Row* const row = model_.shownRow(slot);
        if (!row || !model_.nameArea(slot).contains(at)) continue;
        const int channel = row->channel.channel;
        model_.highlight(channel);
        emit PropertyChanged();
        emit HighlightChannelChanged(channel);
        return;
    }
}

void KWQtPlayProgressPanel::wheelEvent(QWheelEvent* event) {
    const QPoint at = event->position().toPoint();
    const int turned = event->angleDelta().y();
    if (!model_.axisRegion().contains(at) || turned == 0) return;
    const int step = turned > 0 ? QWheelEvent::DefaultDeltasPerStep : -QWheelEvent::DefaultDeltasPerStep;
    // Fine wheels turn by less than a step, so the turns add up: three of 50 make one step of 120
    // and leave 30. A change of direction drops the rest. The step has the sign of the turn, so
    // the quotient is positive both ways.
    if ((turned > 0) != (wheel_ > 0)) wheel_ = 0;
    for (wheel_ += turned; wheel_ / step > 0; wheel_ -= step)
        model_.axis().turnWheel(turned > 0, placeOf(at));
    emit PropertyChanged();
}

void KWQtPlayProgressPanel::leaveEvent(QEvent*) {
    pointer_.reset();
    update();
}

// A hidden widget may not get the release.
void KWQtPlayProgressPanel::hideEvent(QHideEvent*) { letGo(); }
