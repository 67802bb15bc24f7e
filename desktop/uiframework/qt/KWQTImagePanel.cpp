#include "desktop/uiframework/KWImagePanel.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <optional>
#include <vector>

#include "desktop/uiframework/KWFramework.h"
#include "desktop/uiframework/KWSkin.h"
#include "desktop/uiframework/qt/KWQTControl.h"

namespace {

constexpr int kInfoWidth = 200;
constexpr int kBarHeight = 15;

class CKWQTImagePanel final : public KWQTControl<QWidget, CKWImagePanel> {
public:
    explicit CKWQTImagePanel(IKWImagePanelEvent* sink);

    int Create(const wchar_t*, const tagRECT& rect, void* parent, unsigned id) override {
        return place(rect, parent, id);
    }
    int SetSkin(UIImagePanelStyle* style) override;
    int GetCount() const override { return static_cast<int>(items_.size()); }
    int AddItem(const wchar_t* path, const wchar_t* name, const wchar_t* type, const wchar_t* startTime,
                const wchar_t* endTime) override;
    void ClearItems() override;
    void DelByItemName(const wchar_t* name) override;
    const wchar_t* GetHotImagePath() override;

protected:
    void resizeEvent(QResizeEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    struct Item {
        QString path, name, type, startTime, endTime;
        QPixmap picture;
    };
    static constexpr int kNone = -1;

    QRect strip() const { return rect().adjusted(0, 0, -kInfoWidth, 1 - kBarHeight); }
    int itemsWidth() const;  // with the gaps between them
    QRect placeOf(int index) const;
    int itemAt(QPoint at) const;
    const Item* find(int index) const;
    void itemsChanged();
    void paintInfo(QPainter& painter, const Item* hot) const;

    std::vector<Item> items_;
    int hot_ = kNone;     // under the pointer
    int chosen_ = kNone;  // double-clicked last
    QSize itemSize_;      // nothing is shown before the skin tells it
    QSize margin_{3, 3};
    int spacing_ = 3;
    QColor background_ = Qt::white;
    QScrollBar bar_{Qt::Horizontal, this};
};

CKWQTImagePanel::CKWQTImagePanel(IKWImagePanelEvent* sink) : KWQTControl(sink) {
    setMouseTracking(true);
    connect(&bar_, &QScrollBar::valueChanged, this, [this] { update(); });
}

int CKWQTImagePanel::SetSkin(UIImagePanelStyle* style) {
    if (!style) return 0;
    background_ = HexWTextToQColor(style->backgroundColour);
    itemSize_ = {style->thumbnailWidth, style->thumbnailHeight};
    margin_ = {style->marginX, style->marginY};
    spacing_ = style->spacing;
    itemsChanged();
    return 1;
}

int CKWQTImagePanel::AddItem(const wchar_t* path, const wchar_t* name, const wchar_t* type,
                             const wchar_t* startTime, const wchar_t* endTime) {
    Item item{WTextToQString(path),      WTextToQString(name),    WTextToQString(type),
              WTextToQString(startTime), WTextToQString(endTime), {}};
    const auto same = [&item](const Item& other) {
        return other.path == item.path && other.name == item.name;
    };
    if (std::ranges::any_of(items_, same)) return 0;
    item.picture.load(item.path);
    items_.push_back(std::move(item));
    itemsChanged();
    return 1;
}

void CKWQTImagePanel::ClearItems() {
    items_.clear();
    itemsChanged();
}

void CKWQTImagePanel::DelByItemName(const wchar_t* name) {
    const auto item = std::ranges::find(items_, WTextToQString(name), &Item::name);
    if (item == items_.end()) return;
    items_.erase(item);
    itemsChanged();
}

const wchar_t* CKWQTImagePanel::GetHotImagePath() {
    static std::wstring path;
    const Item* const item = find(chosen_);
    if (!item) return nullptr;
    path = item->path.toStdWString();
    return path.c_str();
}

const CKWQTImagePanel::Item* CKWQTImagePanel::find(int index) const {
    return index >= 0 && index < GetCount() ? &items_[static_cast<std::size_t>(index)] : nullptr;
}

int CKWQTImagePanel::itemsWidth() const {
    return (GetCount() - 1) * spacing_ + GetCount() * itemSize_.width();
}

void CKWQTImagePanel::itemsChanged() {
    bar_.setMaximum(std::max(0, itemsWidth() + 2 * margin_.width() - strip().width()));
    update();
}

// They stand in the middle until they fill the strip.
QRect CKWQTImagePanel::placeOf(int index) const {
    const int free = strip().width() - 2 * margin_.width() - itemsWidth();
    const int x =
        std::max(0, free >> 1) + margin_.width() - bar_.value() + index * (itemSize_.width() + spacing_);
    return {{x, margin_.height()}, itemSize_};
}

int CKWQTImagePanel::itemAt(QPoint at) const {
    if (!strip().contains(at)) return kNone;
    for (int i = 0; i < GetCount(); ++i)
        if (placeOf(i).contains(at)) return i;
    return kNone;
}

void CKWQTImagePanel::resizeEvent(QResizeEvent*) {
    bar_.setGeometry(0, height() - kBarHeight, width() - kInfoWidth, kBarHeight);
    bar_.setPageStep(width());
    bar_.setSingleStep(width() / 10);
    itemsChanged();
}

void CKWQTImagePanel::mouseMoveEvent(QMouseEvent* event) {
    hot_ = itemAt(event->pos());
    update();
}

void CKWQTImagePanel::leaveEvent(QEvent*) {
    hot_ = kNone;
    update();
}

void CKWQTImagePanel::mouseDoubleClickEvent(QMouseEvent* event) {
    hot_ = kNone;
    chosen_ = itemAt(event->pos());
    update();
    const Item* const item = find(chosen_);
    if (sink && item) sink->IMGPNL_OnPlayImage(item->path.toStdWString().c_str());
}

void CKWQTImagePanel::wheelEvent(QWheelEvent* event) {
    QCoreApplication::sendEvent(&bar_, event);
    event->accept();
}

void CKWQTImagePanel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setClipRect(strip());
    painter.fillRect(strip(), background_);
    for (int i = 0; i < GetCount(); ++i) {
        QRect place = placeOf(i);
        if (place.left() >= strip().right()) break;
        if (i == hot_) place.adjust(-spacing_, -spacing_, spacing_, spacing_);
        if (i == chosen_) {
            painter.fillRect(place, QColor(69, 136, 255));
            place.adjust(1, 1, -1, -1);
        }
        const QPixmap& picture = find(i)->picture;
        if (!picture.isNull()) painter.drawPixmap(place, picture);
    }
    painter.setClipping(false);
    paintInfo(painter, find(hot_));
}

void CKWQTImagePanel::paintInfo(QPainter& painter, const Item* hot) const {
    const int left = width() - kInfoWidth;
    painter.fillRect(left, 0, kInfoWidth, height(), QColor(92, 101, 118));
    painter.setPen(Qt::white);
    const Item nothing;
    const Item& item = hot ? *hot : nothing;
    const std::pair<const wchar_t*, const QString&> rows[] = {{L"Type", item.type},
                                                              {L"Name", item.name},
                                                              {L"Start Time", item.startTime},
                                                              {L"End Time", item.endTime}};
    int y = 5;
    for (const auto& [heading, value] : rows) {
        painter.drawText(left, y, 70, 20, Qt::AlignRight | Qt::AlignVCenter, WTextToQString(KWText(heading)));
        painter.drawText(left + 74, y, 120, 20, Qt::AlignCenter, value);
        y += 20;
    }
}

}  // namespace

CKWImagePanel* CreateKWImagePanel(IKWImagePanelEvent* sink) { return new CKWQTImagePanel(sink); }
