#include <gtest/gtest.h>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playmanager/standin/StandInPlayLogic.h"

// Requests reach the play logic on its loop, and answers whoever asked on his, whatever their order.

namespace {

using namespace LumaplayBase;

// Writes one line for each answer or event: "play 1 +0:70 -3:71" says that window 0 plays and
// window 3 failed.
struct Page : ICommonPlayLogicRet {
    std::string told;

    void Task_Play_Ret(int result, std::map<int, int> playing, std::map<int, int> failed) override {
        told += "play " + std::to_string(result);
        for (const auto& [window, value] : playing)
            told += " +" + std::to_string(window) + ":" + std::to_string(value);
        for (const auto& [window, value] : failed)
            told += " -" + std::to_string(window) + ":" + std::to_string(value);
        told += "\n";
    }
    void Task_Stop_Ret(int result, int window) override {
        told += "stop " + std::to_string(result) + " " + std::to_string(window) + "\n";
    }
    void OnFileEnd(int window, PlayHandle) override { told += "end " + std::to_string(window) + "\n"; }
};

TEST(PlayLogicCalls, AnswersComeAsTheTestAsks) {
    CStandInLoops loops;
    const auto logic = std::make_shared<CStandInPlayLogic>();
    const std::shared_ptr<CCommonPlayLogic> asked = logic;
    logic->fails = [](const std::wstring& path) { return path == L"missing"; };
    auto page = std::make_shared<Page>();

    KW_POST_TASK(ML_PLAY, asked, &CCommonPlayLogic::Task_RegisterFeedBackObject, PAGE_MAIN, page);
    KW_POST_TASK(ML_PLAY, asked, &CCommonPlayLogic::Task_Play, PAGE_MAIN,
                 std::map<int, int>{{0, 70}, {3, 71}},
                 std::vector<VEXO_OBJECT_TYPE>{VEXO_OBJECT_ZAV, VEXO_OBJECT_ZAV},
                 std::vector<std::wstring>{L"a", L"missing"});
    KW_POST_TASK(ML_PLAY, asked, &CCommonPlayLogic::Task_Stop, PAGE_MAIN, 3);
    EXPECT_TRUE(logic->requests.empty());
    loops.Run(ML_PLAY);
    ASSERT_EQ(logic->answers.size(), 2u);

    const PlayHandle player = logic->players.at(0).handle;
    EXPECT_EQ(asked->GetWinIDByHandle(PAGE_MAIN, player), 0);
    // Window 3 failed and got no player, so the next handle belongs to nobody.
    EXPECT_EQ(asked->GetWinIDByHandle(PAGE_MAIN, player + 1), -1);

    logic->Post(&ICommonPlayLogicRet::OnFileEnd, 0, player);
    // Place 0 holds the answer to play and place 1 the one to stop. The stop goes first and stays,
    // so DeliverAll sends play and then the stop again.
    logic->Deliver(1, true);  // in another order, and twice
    logic->DeliverAll();
    EXPECT_EQ(page->told, "");
    loops.Run(ML_MAIN);
    EXPECT_EQ(page->told, "end 0\nstop 0 3\nplay 1 +0:70 -3:71\nstop 0 3\n");

    KW_POST_TASK(ML_PLAY, asked, &CCommonPlayLogic::Task_Stop, PAGE_MAIN, 0);
    loops.Run(ML_PLAY);
    page.reset();
    logic->DeliverAll();  // for nobody
    loops.Run(ML_MAIN);
    EXPECT_TRUE(logic->players.empty());
}

}  // namespace
