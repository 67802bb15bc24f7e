#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {

std::unique_ptr<CVexoModule> CreateVexoModule(IVexoModuleListener&) { return nullptr; }

}  // namespace VEXO_MODULE
