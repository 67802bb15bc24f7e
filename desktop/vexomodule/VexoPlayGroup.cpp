#include "desktop/vexomodule/Creators.h"

namespace VEXO_MODULE {
namespace {

// The play library has no groups yet: nothing can be done with one.
class CLibraryPlayGroup : public CVexoPlayGroup {
public:
    int GroupPlay_Open() override { return 0; }
    int GroupPlay_Close() override { return 0; }
    int GroupPlay_AddToPlayGroup(CVexoModule&) override { return 0; }
    int GroupPlay_DelFromPlayGroup(CVexoModule&) override { return 0; }
    int GroupPlay_Pause() override { return 0; }
    int GroupPlay_Resume() override { return 0; }
    int GroupPlay_PlayForward() override { return 0; }
    int GroupPlay_PlayBackward() override { return 0; }
    int GroupPlay_StepForward() override { return 0; }
    int GroupPlay_StepBackward() override { return 0; }
    int GroupPlay_SetPlaySpeed(float) override { return 0; }
    int GroupPlay_Seek(std::uint32_t) override { return 0; }
    std::uint32_t GroupPlay_QueryGroupPlayingTime() override { return 0; }
};

}  // namespace

std::unique_ptr<CVexoPlayGroup> CreateVexoPlayGroup() { return std::make_unique<CLibraryPlayGroup>(); }

}  // namespace VEXO_MODULE
