#include <QMenu>
#include <QMouseEvent>
#include <utility>

#include "desktop/uiframework/KWMenu.h"
#include "desktop/uiframework/qt/KWConvert.h"

namespace {

class CKWQTMenu final : public QMenu, public CKWMenu {
public:
    explicit CKWQTMenu(IKWMenuEvent* sink) : CKWMenu(sink) {
        connect(this, &QMenu::triggered, this, [this](const QAction* action) {
            isAsking_ = false;
            // Actions of the menus below are told here too, but are not this sink's.
            if (this->sink && actions().contains(const_cast<QAction*>(action)))
                this->sink->Menu_OnAction(action->data().toInt());
        });
    }

    int Create(unsigned long, const tagRECT&, void* parent, unsigned) override {
        setParent(static_cast<QWidget*>(parent), windowFlags());  // without the flags it would be no pop-up
        return 1;
    }
    void* AddMenu(const wchar_t* text) override { return addMenu(WTextToQString(text)); }
    void Popup(int x, int y) override {
        isAsking_ = true;
        popup({x, y});
    }
    void* AddAction(const wchar_t* text, int id) override {
        QAction* const action = addAction(WTextToQString(text));
        action->setData(id);
        return action;
    }
    void AddSeparator() override { addSeparator(); }
    void Close() override {
        isAsking_ = false;
        close();
    }

protected:
    // Only the left button chooses.
    void mouseReleaseEvent(QMouseEvent* event) override {
        if (event->button() == Qt::LeftButton) QMenu::mouseReleaseEvent(event);
    }
    // A choice is told after the menu has gone.
    void hideEvent(QHideEvent* event) override {
        QMenu::hideEvent(event);
        const auto tell = [this] {
            if (std::exchange(isAsking_, false) && sink) sink->Menu_OnCancel();
        };
        QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);
    }

private:
    bool isAsking_ = false;  // it was opened, and nothing was chosen yet
};

}  // namespace

CKWMenu* CreateKWMenu(IKWMenuEvent* sink) { return new CKWQTMenu(sink); }
