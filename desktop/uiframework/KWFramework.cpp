#include "desktop/uiframework/KWFramework.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QFont>
#include <QPalette>
#include <QScreen>
#include <cstring>
#include <utility>

#include "desktop/uiframework/qt/KWConvert.h"
#include "desktop/uiframework/qt/KWDesktopScale.h"
#include "desktop/uiframework/qt/KWFocusRing.h"
#include "desktop/uiframework/qt/KWPlainTexts.h"
#include "desktop/uiframework/qt/KWQTFileDialog.h"
#include "desktop/uiframework/qt/KWTheme.h"

namespace {

constexpr const char* kScale = "QT_SCALE_FACTOR";

struct {
    bool setScale = false;
    QApplication* application = nullptr;
    std::wstring appPath;
    std::wstring skinPath;
    std::wstring styleSheetPath;
    const wchar_t* (*textOfKey)(const wchar_t* key) = nullptr;
} framework;

// The pictures of the skin are made for dark text on light ground, whatever the user's desktop looks like.
QPalette palette() {
    QPalette colours(theme::kGround, theme::kGround);
    colours.setColor(QPalette::Base, theme::kPaper);
    colours.setColor(QPalette::AlternateBase, theme::kGround);
    colours.setColor(QPalette::ToolTipBase, theme::kNight);
    colours.setColor(QPalette::ToolTipText, theme::kNightInk);
    colours.setColor(QPalette::Highlight, theme::kDeep);
    colours.setColor(QPalette::HighlightedText, theme::kPaper);
    colours.setColor(QPalette::Link, theme::kDeep);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        colours.setColor(role, theme::kText);
        colours.setColor(QPalette::Disabled, role, theme::kFaintText);
    }
    return colours;
}

// Some desktops tell Qt the scale themselves.
bool isScaledByEnvironment() {
    const auto isSet = [](const char* name) {
        const QByteArray value = qgetenv(name);
        return !value.isEmpty() && value != "0";
    };
    return isSet(kScale) || isSet("QT_SCREEN_SCALE_FACTORS") || isSet("QT_AUTO_SCREEN_SCALE_FACTOR") ||
           isSet("QT_ENABLE_HIGHDPI_SCALING");
}

}  // namespace

void ChooseKWPlatform() {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM") && qEnvironmentVariableIsSet("DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "xcb");
    if (qgetenv("QT_QPA_PLATFORM") != "xcb" || isScaledByEnvironment()) return;
    // Qt's own way to follow the desktop either blurs everything or knows whole numbers only.
    const double scale = KWDesktopScale();
    framework.setScale = scale != 1 && qputenv(kScale, QByteArray::number(scale));
}

void InitKWFramework() {
    // The scale was set for this program alone, not for those that it starts.
    if (std::exchange(framework.setScale, false)) qunsetenv(kScale);
    QApplication::setStyle("Fusion");
    QApplication::setPalette(palette());
    QFont font(theme::kFont);
    font.setPixelSize(theme::kFontPixels);
    QApplication::setFont(font);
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
    framework.styleSheetPath = std::move(path);
    if (!framework.application) return;
    QFile file(QString::fromStdWString(framework.styleSheetPath));
    if (file.open(QIODevice::ReadOnly | QIODevice::Text))
        framework.application->setStyleSheet(QString::fromUtf8(file.readAll()));
}

void SetKWLanguage(const wchar_t* (*textOfKey)(const wchar_t* key)) { framework.textOfKey = textOfKey; }
const wchar_t* KWText(const wchar_t* key) { return framework.textOfKey ? framework.textOfKey(key) : key; }

std::wstring GetAppPath() { return framework.appPath; }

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
