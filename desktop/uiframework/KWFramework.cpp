#include "desktop/uiframework/KWFramework.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QScreen>
#include <cstring>

#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWQTFileDialog.h"

namespace {

struct {
    QApplication* application = nullptr;
    std::wstring appPath;
    std::wstring skinPath;
    std::wstring styleSheetPath;
    const wchar_t* (*textOfKey)(const wchar_t* key) = nullptr;
} framework;

}  // namespace

void ChooseKWPlatform() {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
}

void InitKWFramework() {}

void BindKWApplication(QApplication* application) {
    framework.application = application;
    QDir::setCurrent(QCoreApplication::applicationDirPath());
}

void SetKWSkinPath(const wchar_t* folder) { framework.skinPath = folder ? folder : L""; }
const std::wstring& GetKWSkinPath() { return framework.skinPath; }

void LoadKWStyleSheet(std::wstring path) {
    framework.styleSheetPath = std::move(path);
    if (!framework.application) return;
    QFile file(QString::fromStdWString(framework.styleSheetPath));
    if (file.open(QIODevice::ReadOnly | QIODevice::Text))
        framework.application->setStyleSheet(QString::fromUtf8(file.readAll()));
}

void SetKWLanguage(const wchar_t* (*textOfKey)(const wchar_t* key)) { framework.textOfKey = textOfKey; }
const wchar_t* KWText(const wchar_t* key) { return framework.textOfKey ? framework.textOfKey(key) : key; }

std::wstring GetAppPath() {
    if (framework.application) framework.appPath = QCoreApplication::applicationDirPath().toStdWString();
    return framework.appPath;
}

std::wstring GetModuleFilePath() { return QFileInfo("/proc/self/exe").canonicalFilePath().toStdWString(); }

void GetScreenRect(tagRECT* rect) {
    *rect = framework.application ? QRectToRect(QGuiApplication::primaryScreen()->geometry()) : tagRECT{};
}

void Utf8ToLocal8Bit(const char* utf8, char* out, std::size_t capacity) {
    if (capacity == 0) return;
    const QByteArray local = QString::fromUtf8(utf8).toLocal8Bit();
    const bool fits = static_cast<std::size_t>(local.size()) < capacity;
    std::strcpy(out, fits ? local.constData() : "");
}

int ShowKWFileDialog(KWFileDialogResult* result, KW_FILE_DIALOG_MODE mode, const wchar_t* startFolder,
                     const wchar_t* proposedName, void* owner) {
    const QString chosen = CKWQTFileDialog::ask(mode, WTextToQString(startFolder),
                                                WTextToQString(proposedName), static_cast<QWidget*>(owner));
    if (chosen.isEmpty()) return 0;
    result->path = chosen.toStdWString();
    return 1;
}
