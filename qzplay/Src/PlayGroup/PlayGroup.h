#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/event.h"
#include "qzplay/Src/Common/PlayModes.h"
#include "qzplay/Src/PortManager/IPlayGraph.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

class CPlayGraph;

// Ports that play in step: the records of several cameras on one time line, each at the second where the
// others are. About once a second of play the group looks where its members are. Its time is that of the
// slowest one, or of its base channel, and the others keep to it: who is ahead slows down or waits. How far
// ahead that is depends on the speed: threads that come late by some milliseconds are seconds apart at 64. A
// record that begins later waits at its first picture; one that has ended stays at its last.
//
// Members belong to whoever opened them. One that is closed leaves the group by itself.
//
// Any thread may call, but no function that a port calls: the group waits for the ports of its members while
// others wait for the group. Results are 0, or -1 with a last error, unless something else is said.
class CPlayGroup {
public:
    CPlayGroup() = default;
    ~CPlayGroup() { Close(); }
    CPlayGroup(const CPlayGroup&) = delete;
    CPlayGroup& operator=(const CPlayGroup&) = delete;

    int Open();
    int Close();  // leaves the members as they are

    int AddPlayGraph(int port);
    int DelPlayGraph(int port);  // it plays on alone, unless the group is paused

    int SetPlayDirection(int direction);
    int SetPlaySpeed(float speed);
    int Pause(int paused);
    int Step();  // a picture forward; pauses the group
    // Also resumes a paused group. Fails when no member has dates.
    int Seek(const VEXO_TIME* time);

    // The member that the others follow, whatever it does. 1, or 0 for a port that is no member.
    int SetBaseChannel(int port);
    // Waits for nothing. Fails as long as no member has shown anything.
    int QueryPlayingTime(VEXO_TIME* time) const;

private:
    // Where a member is. Times are in seconds since 1970.
    struct Look {
        std::uint32_t first = 0, last = 0;  // of its record; 0: that has no dates, or none are known yet
        // Where it is, which can be long after its picture, or is on its way to. 0: nothing is shown yet.
        std::uint32_t time = 0;
        bool isFile = false;
        bool isPlaying = false;
        bool isPaused = false;
        bool isAtEnd = false;
        bool isSeekable = false;  // to a date
    };
    struct Member {
        int port = 0;
        std::weak_ptr<IPlayGraph> graph;  // what the port played: it can soon play something else
        float speed = 0;                  // that the group gave it last: its own, times this factor
        double factor = 1;
        bool isPlaced = false;       // was brought to the group's time once
        bool isLoose = false;        // kept to it only as well as one does at a higher speed
        bool waits = false;          // has nothing at the group's time, and stands at the nearer end
        bool isBehindPause = false;  // plays alone until it is where the group is, or beyond it
        Look look;
    };

    // Calls with the graph of each member. Those that were closed drop out.
    template <typename Use>
    void ForEachMember(Use use);
    std::vector<Member>::iterator Find(int port);

    void SyncLoop(const std::stop_token& stop);
    void Sync();
    Look LookAt(const Member& member, CPlayGraph& graph) const;
    std::uint32_t ChooseBaseTime() const;
    bool TakesPart(const Member& member) const;
    void Follow(Member& member, CPlayGraph& graph);
    void Place(Member& member, CPlayGraph& graph);
    void Run(Member& member, CPlayGraph& graph, double factor = 1);
    void SetSpeed(Member& member, CPlayGraph& graph, double factor) const;
    std::int64_t Lead(std::uint32_t time, std::uint32_t other) const;
    std::int64_t Allowed(double seconds) const;

    // Locked before the mutex of a port, and never the other way round.
    std::mutex mutex_;
    std::vector<Member> members_;
    int direction_ = PlayDirection::Forward;
    bool isPaused_ = false;
    int baseChannel_ = -1;
    std::uint32_t setBackAt_ = 0;  // the group's time when it last went back with a recorder's clock

    std::atomic<float> speed_ = 1;
    std::atomic<std::uint32_t> lastBaseTime_ = 0;  // 0: none yet
    std::atomic<std::chrono::steady_clock::time_point> lastPass_{};
    platform::Event syncEvent_;  // when the next one is due may have changed
    std::jthread syncThread_;
};

}  // namespace qzplay
