// Vaultine: everything is built here in a fixed order, and taken down again.

#include <QApplication>
#include <QGuiApplication>
#include <QLocale>
#include <QTimer>
#include <QTranslator>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ConfigPersistent.h"
#include "desktop/base/FolderPath.h"
#include "desktop/base/IndexFile.h"
#include "desktop/base/KWFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/base/LangText.h"
#include "desktop/common/Notice.h"
#include "desktop/main/CrashHandler.h"
#include "desktop/main/EndSignals.h"
#include "desktop/main/Failure.h"
#include "desktop/main/KeepAwake.h"
#include "desktop/main/MainFrame.h"
#include "desktop/map/WebView.h"
#include "desktop/uiframework/KWFramework.h"
#include "platform/library.h"
#include "platform/thread.h"
#include "platform/unfinishedfile.h"

namespace {

using namespace LumaplayBase;
namespace fs = std::filesystem;

// The current folder is about to change. In this list a colon that belongs to a name stands behind a
// backslash.
void makeDisksAbsolute() {
    const char* const disks = std::getenv("VAULTINE_DISKS");
    if (!disks) return;
    std::string here, absolute;
    for (const char letter : fs::current_path().string() + "/")
        here += letter == ':' ? "\\:" : std::string(1, letter);
    bool begins = true;
    for (const char* at = disks; *at; ++at) {
        if (begins && *at != '/' && *at != ':') absolute += here;
        absolute += *at;
        begins = *at == ':' && !absolute.ends_with("\\:");
    }
    ::setenv("VAULTINE_DISKS", absolute.c_str(), 1);
}

void setUpToolkit(QApplication& application) {
    InitKWFramework();
    BindKWApplication(&application);
    LoadKWStyleSheet(GetAppPath() + L"/Style.css");
    SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
    SetKWLanguage(GetLangText);
}

void startLoops() {
    CKWMessageLoopManager& manager = *CKWMessageLoopManager::GetInstance();
    const auto loop = CreateMessageLoop(LoopKind::Gui);
    loop->SetThreadId(platform::threadId());
    manager.RegisterLoop(loop, ML_MAIN);
    for (const int id : {ML_PLAY, ML_HELPER, ML_WATERMARK, ML_EXPORT}) {
        const auto worker = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
        if (worker->Start() != 0) throw std::runtime_error("the system has no thread to give");
        manager.RegisterLoop(worker->GetLoop(), id);
    }
}

void trimDebugLog() {
    constexpr std::int64_t kLargest = 100 << 20;
    const std::string path = platform::moduleFolder(nullptr) + "debug.log";
    platform::FileStatus status;
    if (KW_SOFT_BASE::CKWFile::Stat(path.c_str(), &status) == 0 && status.size > kLargest)
        KW_SOFT_BASE::CKWFile::DeleteFile(path.c_str());
}

void start(std::unique_ptr<CMainFrameEventImp>& frame) {
    CAppConfig& config = *CAppConfig::GetInstance();
    config.Load(CConfigXMLPersistImp());
    // Dates, such as those of calendars, speak as the rest of the program does.
    const QLocale::Language language = config.Language == 0 ? QLocale::English : QLocale::Chinese;
    if (QLocale().language() != language) QLocale::setDefault(QLocale(language));
    if (config.Language != 0) {
        auto* const translator = new QTranslator(qApp);
        if (translator->load(QString::fromStdWString(GetAppPath() + L"/qt_zh_CN.qm")))
            QCoreApplication::installTranslator(translator);
    }
    if (MakePathDirectories(GetIndexFolder()) != 0)
        ShowMessageDialog((GetLangText(L"Failed to create path!") + (L"\n" + GetIndexFolder())).c_str(),
                          GetLangText(L"Prompt"), nullptr);
    startLoops();
    trimDebugLog();
    // Style sheets can't name pictures there.
    if (GetAppPath().find(L'#') != std::wstring::npos)
        return ShowSystemMessageBox(GetLangText(L"The installation path is invalid.Please reinstall."),
                                    GetLangText(L"Prompt"));
    CallOnEndSignal([&frame] {
        if (frame) frame->Close();
    });
    frame = std::make_unique<CMainFrameEventImp>();
    // When the user logs out, Qt would close the windows. They take their time, which it would tell the
    // desktop as a refusal, and the user would stay logged in. The desktop ends the program after this, if it
    // still wants to.
    QGuiApplication::setFallbackSessionManagementEnabled(false);
    QObject::connect(qApp, &QGuiApplication::commitDataRequest, [&config] { config.Save(); });
    QTimer::singleShot(0, KeepSystemAwake);
    // Before anything plays. Most people have no maps, and no use for a web engine.
    constexpr int kSoon = 1000;
    if (config.softwareuse == L"0")
        QTimer::singleShot(kSoon, [&frame] {
            if (frame->GetDialog()->IsDlgVisible()) frame->GetMap().Prepare();
        });
    QApplication::exec();
}

}  // namespace

int main(int argc, char** argv) {
    makeDisksAbsolute();
    ChooseKWPlatform();
    PrepareWebViews();
    QApplication application(argc, argv);
    setUpToolkit(application);
    InstallCrashHandler();

    std::unique_ptr<CMainFrameEventImp> frame;
    const int result = RunGuarded([&frame] { start(frame); });
    CKWMessageLoopManager& loops = *CKWMessageLoopManager::GetInstance();
    const bool ended = frame ? loops.StopAllLoops(frame->GetTimeToStop()) : loops.StopAllLoops();
    // Players save into it up to here.
    if (frame && CAppConfig::GetInstance()->CleanIndex) RemoveIndexFolder();
    // Where a folder hangs, what was given up stays there.
    constexpr std::uint32_t kLast = 1000;
    const bool isClean = platform::UnfinishedFile::discardAll(frame ? frame->GetTimeToStop() + kLast : kLast);
    if (!ended || !isClean) std::_Exit(result);  // a thread still uses what would be destroyed now
    return result;
}
