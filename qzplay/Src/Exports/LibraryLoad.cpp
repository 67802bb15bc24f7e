// What happens when the shared library is loaded, before any exported function runs.

#include <openssl/crypto.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ModuleLoader.h"
#include "platform/ini.h"
#include "platform/library.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/Exports/Version.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;

void setUpLog(const std::string& folder) {
    setPrintOptions(PrintOption::NoThread | PrintOption::NoVersion | PrintOption::Date |
                    PrintOption::Milliseconds);
    setLogLevel(LogLevel::Fatal);

    const std::string logFolder = folder + "vexosdk_log/";
    std::error_code failed;  // where nobody may write there is no log file
    std::filesystem::create_directory(logFolder, failed);
    const std::string logFile = logFolder + "vexosdk.log";
    const char* const path[] = {"-logpath", logFile.c_str()};
    setLogFilter(std::size(path), path);
    const char* const saving[] = {"-logsavesetting", "bysize", "20480", "10"};
    setLogFilter(std::size(saving), saving);

    const std::string level = platform::iniText(folder + "PlayConfig.ini", "DEBUG", "loglevel");
    if (!level.empty()) setLogLevel(std::atoi(level.c_str()));
}

__attribute__((constructor)) void load() {
    // What starts first is taken down last at exit: only when the ports are closed does nobody decrypt any
    // more.
    ::OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_DIGESTS, nullptr);
    SetModuleInstance(kModuleVersion);
    CPortMgr::GetInstance().SetGraphFactory(
        [](int port) -> std::shared_ptr<IPlayGraph> { return std::make_shared<CPlayGraph>(port); });
    setUpLog(platform::moduleFolder(kModuleVersion));
    QZ_LOG(kExportLog, LogLevel::Info, "ModuleVersion is %s\n", kModuleVersion);
    QZ_LOG(kExportLog, LogLevel::Info, "StreamPackageAPI Version is %s\n", SG_GetVersion());
    QZ_LOG(kExportLog, LogLevel::Info, "StreamParserAPI Version is %s\n", SP_GetVersion());
}

}  // namespace
}  // namespace qzplay
