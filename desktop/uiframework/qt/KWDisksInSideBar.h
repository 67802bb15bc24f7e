#pragma once

#include <QFile>
#include <QList>
#include <QSocketNotifier>
#include <QUrl>

class QFileDialog;
class QListView;
class QSplitter;

// Shows sticks and disks in the side bar of a file dialog for as long as they are mounted: whoever saves
// something often plugs the stick in only when the dialog asks where to. It has to go before the dialog,
// which gives its side bar to all of the user's Qt programs then: what the user has put there stays, and the
// disks don't.
class KWDisksInSideBar {
public:
    explicit KWDisksInSideBar(QFileDialog& dialog);
    ~KWDisksInSideBar();

private:
    void show(const QList<QUrl>& mounted);
    void makeRoom();

    QFileDialog& dialog_;
    QListView& bar_;
    QSplitter& parts_;
    int usualWidth_ = 0;  // of the side bar; not known before the dialog stands on the screen
    QList<QUrl> disks_;
    QFile mounts_{"/proc/self/mounts"};
    const bool isOpen_ = mounts_.open(QIODevice::ReadOnly);
    QSocketNotifier change_{mounts_.handle(), QSocketNotifier::Exception};
};
