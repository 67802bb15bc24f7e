/*
 * Merges the readable mounted disks into the dialog's side bar and repeats this whenever the mount
 * table changes. disks_ holds only the entries added here, so the destructor can take out exactly
 * these.
 */
#include "desktop/uiframework/qt/KWDisksInSideBar.h"

#include <QDir>
#include <QFileDialog>
#include <QItemSelectionModel>
#include <QListView>
#include <QSplitter>
#include <QTimer>
#include <algorithm>

#include "platform/mounts.h"

namespace {

QList<QUrl> mounted() {
    QList<QUrl> disks;
    for (const std::string& folder : platform::mountedDisks())
        if (const QString name = QFile::decodeName(folder.c_str()); QDir(name).isReadable())
            disks += QUrl::fromLocalFile(name);
    return disks;
}

}  // namespace

KWDisksInSideBar::KWDisksInSideBar(QFileDialog& dialog)
    : dialog_(dialog),
      bar_(*dialog.findChild<QListView*>("sidebar")),
      parts_(*dialog.findChild<QSplitter*>("splitter")) {
    show(mounted());
    // The kernel reports a changed mount table as an exceptional condition on the open file, not
    // as new data.
    QObject::connect(&change_, &QSocketNotifier::activated, [this] { show(mounted()); });
    // As soon as there are widths.
    QTimer::singleShot(0, &bar_, [this] {
        usualWidth_ = bar_.width();
        makeRoom();
    });
}

KWDisksInSideBar::~KWDisksInSideBar() {
    // Has to be read before show({}), which may set another minimum. If the widths differ, the
    // user's own choice is kept.
    const bool isWidened = bar_.width() == bar_.minimumWidth();
    show({});
    bar_.setMinimumWidth(0);
    if (isWidened) parts_.setSizes({usualWidth_, parts_.width() - parts_.handleWidth() - usualWidth_});
}

void KWDisksInSideBar::show(const QList<QUrl>& mounted) {
    QList<QUrl> places = dialog_.sidebarUrls(), disks;
    // Removing the own entries first leaves those of the user; a disk among them is not added
    // again.
    for (const QUrl& disk : disks_) places.removeAll(disk);
    for (const QUrl& disk : mounted)
        if (!places.contains(disk)) disks += disk;
    if (disks == disks_) return;
    disks_ = disks;
    dialog_.setSidebarUrls(places + disks);
    // If the current folder isn't listed, the row is -1 and nothing gets selected.
    const int here = dialog_.sidebarUrls().indexOf(QUrl::fromLocalFile(dialog_.directory().path()));
    bar_.selectionModel()->select(bar_.model()->index(here, 0), QItemSelectionModel::Select);
    if (usualWidth_ > 0) makeRoom();
}

// For the names in it. Qt looks at the first alone.
void KWDisksInSideBar::makeRoom() {
    constexpr int kMost = 240;
    const int wanted = bar_.sizeHintForColumn(0) + 2 * bar_.frameWidth();
    bar_.setMinimumWidth(std::min(wanted, kMost));
}
