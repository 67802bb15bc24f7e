#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {

std::unique_ptr<CVexoSdkWrapper> CreateVexoSdkWrapper() { return nullptr; }

}  // namespace VEXO_MODULE
