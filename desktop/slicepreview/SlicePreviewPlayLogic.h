#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "desktop/playmanager/PlayManager.h"

class CSlicePreviewUILogic;

// The players of the slice preview: one opens the record for its times and its index, the others each show a
// slice of it. They are apart from those of the playback page.
//
// Requests are tasks on ML_PLAY, and answers tasks on ML_MAIN. Whoever asks makes the player first, so that
// it knows whose events come while the request still runs.
class CSlicePreviewPlayLogic {
public:
    explicit CSlicePreviewPlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module);

    // To be called once, before anything else. The listener gets all answers, and the events of the players.
    void SetListener(std::weak_ptr<CSlicePreviewUILogic> listener) { listener_ = std::move(listener); }

    // GUI thread. It costs nothing before a request names it, and has to be closed as any other.
    PlayHandle CreatePlayer();

    // Opens the record that is to be sliced. Nobody sees its pictures, so it doesn't play.
    void Task_LoadFile(PlayHandle record, std::wstring path);
    // The index of that record is whole: keeps it, for the slices and for the next time.
    void Task_SaveRef(PlayHandle record);
    // Opens the record once more, paused at this time. OnSeekSuccess follows when its picture is shown.
    void Task_Preview(PlayHandle slice, int window, std::uint32_t time);
    void Task_Pause(std::vector<PlayHandle> slices, int resume);
    void Task_SnapPicture(PlayHandle slice, std::wstring path, VEXO_MODULE::PM_IMAGE_TYPE type);
    // The slice has come to the end of the record: goes on from its share of the whole.
    void Task_FileEnd(PlayHandle slice, int count, int number);
    void Task_CloseFiles(PlayHandle player);

private:
    template <typename Method, typename... Arguments>
    void Answer(Method method, Arguments... arguments) const;
    // Does work that needs the index, which can have 100 MB and more.
    template <typename Work>
    void WithIndex(Work work);

    const std::shared_ptr<CPlayManager> manager_;
    std::weak_ptr<CSlicePreviewUILogic> listener_;

    // Used on ML_PLAY alone.
    PlayHandle record_ = 0;
    std::wstring path_;
    CPlayManager::Bytes index_;
};
