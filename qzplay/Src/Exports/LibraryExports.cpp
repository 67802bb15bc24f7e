// Exported functions that concern the library itself or port numbers, not what a port plays.

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/Exports/Version.h"
#include "qzplay/Src/PortManager/PortManager.h"
#include "qzplay/include/vexo.h"

using namespace qzplay;
using namespace Quzon::Infra;

int VEXO_GetSdkVersion(void) { return kSdkVersion; }

int VEXO_GetLastErrorEx(void) { return CKWLastErrorInfo::GetErrorCode(); }

// The argument is ignored and the answer is 0 even after a failure; the stored code comes from
// VEXO_GetLastErrorEx.
int VEXO_GetLastError(int) { return 0; }

int VEXO_GetFreePort(int* port) {
    return ExportCall().enter(".").run([port] {
        // A null pointer is sorted out before ReservePort, or a port would be reserved whose
        // number nobody learns.
        const int found = port ? CPortMgr::GetInstance().ReservePort() : CPortMgr::kNoPort;
        if (found == CPortMgr::kNoPort) return failWith(port ? VEXO_ERROR_IN_USE : VEXO_ERROR_ARGUMENT);
        *port = found;
        return 1;
    });
}

// Reports success for any number without asking the port manager.
int VEXO_ReleasePort(int) { return 1; }

int VEXO_SetPrintLogLevel(int level) {
    return ExportCall().run([level] {
        // The level is set first, so the new level already decides whether the version line below
        // is printed.
        setLogLevel(level);
        return QZ_LOG(kExportLog, LogLevel::Info, "ModuleVersion is %s\n", kModuleVersion);
    });
}

int VEXO_InitDDraw(uintptr_t) { return 1; }

int VEXO_RealeseDDraw(void) { return 1; }

int VEXO_GetCaps(void) {
    return ExportCall().enter("(no available).").run([] { return 0; });
}
