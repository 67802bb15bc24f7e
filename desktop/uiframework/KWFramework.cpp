/*
 * Settles Qt's platform and scaling through environment variables, which Qt reads when the
 * QApplication is constructed, so that part has to run earlier. Afterwards one file-local record
 * holds the bound application, the paths and the text lookup; the setters fill it and the other
 * functions read it. Work that needs the application does nothing, or gives an empty result, while
 * none is bound. The rest turns Qt's strings and rectangles into the plain types of the toolkit's
 * callers.
 */
#include "desktop/uiframework/KWFramework.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QFont>
#include <QScreen>
#include <cstring>
#include <utility>

#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWDesktopScale.h"
#include "desktop/uiframework/qt/KWFocusRing.h"
#include "desktop/uiframework/qt/KWLook.h"
#include "desktop/uiframework/qt/KWPlainTexts.h"
#include "desktop/uiframework/qt/KWQTFileDialog.h"

namespace {

struct {
    QApplication* application = nullptr;
    std::wstring appPath;
    std::wstring skinPath;
    std::wstring styleSheetPath;
    // Null until a language is set; KWText then hands the key back.
    const wchar_t* (*textOfKey)(const wchar_t* key) = nullptr;
} framework;

}  // namespace

void ChooseKWPlatform() {
    // Whoever scales this program scales all of it. Qt's styles would scale their parts once more, by the
    // size that the desktop has for texts.
    QCoreApplication::setAttribute(Qt::AA_Use96Dpi);
    // Without DISPLAY there is no X server to connect to, so forcing xcb would keep the program
    // from starting; Qt then picks the platform itself.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    // "0" counts as not set, like an empty value.
    const auto isSet = [](const char* name) {
        const QByteArray value = qgetenv(name);
        return !value.isEmpty() && value != "0";
    };
    // Some desktops tell Qt the scale themselves.
    if (qgetenv("QT_QPA_PLATFORM") != "xcb" || isSet("QT_SCALE_FACTOR") || isSet("QT_SCREEN_SCALE_FACTORS"))
        return;
    const double scale = KWDesktopScale();
    if (scale == 1) return;
    // Has to be in place before the QApplication exists; a scale of 1.25 is written as "1.25".
    qputenv("QT_SCALE_FACTOR", QByteArray::number(scale));
    qputenv("QT_AUTO_SCREEN_SCALE_FACTOR", "0");  // it would come on top, and knows whole numbers only
}

void InitKWFramework() {
    // qApp is null until the QApplication is constructed.
    new KWLook(qApp);
    new KWFocusRing(qApp);
    new KWPlainTexts(qApp);
}

void BindKWApplication(QApplication* application) {
    framework.application = application;
    const QString folder = QCoreApplication::applicationDirPath();
    framework.appPath = folder.toStdWString();
    QDir::setCurrent(folder);
}

void SetKWSkinPath(const wchar_t* folder) { framework.skinPath = folder ? folder : L""; }
const std::wstring& GetKWSkinPath() { return framework.skinPath; }

void LoadKWStyleSheet(std::wstring path) {
    // The path is kept even when no application is bound or the file cannot be opened.
    framework.styleSheetPath = std::move(path);
    if (!framework.application) return;
    QFile file(QString::fromStdWString(framework.styleSheetPath));
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text)) return;
    framework.application->setStyleSheet(QString::fromUtf8(file.readAll()));
    // With the first one, Qt takes the desktop's fonts again for labels, lists and buttons.
    QApplication::setFont(QApplication::font());
}

void SetKWLanguage(const wchar_t* (*textOfKey)(const wchar_t* key)) { framework.textOfKey = textOfKey; }
const wchar_t* KWText(const wchar_t* key) { return framework.textOfKey ? framework.textOfKey(key) : key; }

std::wstring GetAppPath() { return framework.appPath; }

// The kernel's link to the running executable is resolved, so this works without a bound
// application.
std::wstring GetModuleFilePath() { return QFileInfo("/proc/self/exe").canonicalFilePath().toStdWString(); }

void GetScreenRect(tagRECT* rect) {
    *rect = framework.application ? QRectToRect(QGuiApplication::primaryScreen()->geometry()) : tagRECT{};
}

void Utf8ToLocal8Bit(const char* utf8, char* out, std::size_t capacity) {
    if (capacity == 0) return;
    const QByteArray local = QString::fromUtf8(utf8).toLocal8Bit();
    // Strictly less, to leave a byte for the terminating zero: with a capacity of 256, 255 bytes
    // still fit and 256 give an empty text.
    const bool fits = static_cast<std::size_t>(local.size()) < capacity;
    std::strcpy(out, fits ? local.constData() : "");
}

int ShowKWFileDialog(KWFileDialogResult* result, KW_FILE_DIALOG_MODE mode, const wchar_t* startFolder,
                     const wchar_t* proposedName, void* owner) {
    const QString chosen = CKWQTFileDialog::ask(mode, WTextToQString(startFolder),
                                                WTextToQString(proposedName), static_cast<QWidget*>(owner));
    // On cancel the caller's result stays untouched.
    if (chosen.isEmpty()) return 0;
    result->path = chosen.toStdWString();
    return 1;
}
