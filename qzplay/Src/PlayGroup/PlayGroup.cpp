#include "qzplay/Src/PlayGroup/PlayGroup.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <exception>
#include <system_error>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"
#include "qzplay/Src/PortManager/PortManager.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayGroup\\PlayGroup"};

using Clock = std::chrono::steady_clock;

constexpr std::chrono::duration<float> kPeriod{1};  // between two passes, at speed 1
constexpr std::int64_t kFar = 2;                    // seconds that no member may be ahead, at speed 1
constexpr double kLate = 0.2, kNear = 0.05;         // s by which threads may be late, and always are
constexpr double kSlower = 0.8, kFaster = 1.2;
constexpr std::int64_t kSetBack = 60;  // seconds: more than that only clocks go back

// The graph of an open port. No other thread closes the port as long as its mutex is held.
std::shared_ptr<IPlayGraph> GraphOf(int port) {
    CPortMgr& ports = CPortMgr::GetInstance();
    if (ports.GetPortState(port) > PortState::Reserved) return ports.GetPlayGraph(port);
    QZ_LOG(kLog, LogLevel::Error, "CheckPortState.port state is cloed.\n");
    return nullptr;
}

}  // namespace

// ---- Members ----

template <typename Use>
void CPlayGroup::ForEachMember(Use use) {
    for (auto member = members_.begin(); member != members_.end();) {
        const CKWAutoMutexLock lock(CPortMgr::GetInstance().GetMutex(member->port));
        const auto graph = GraphOf(member->port);
        const bool isSame = graph && !graph.owner_before(member->graph) && !member->graph.owner_before(graph);
        if (isSame) use(*member, static_cast<CPlayGraph&>(*graph));
        member = isSame ? member + 1 : members_.erase(member);
    }
}

std::vector<CPlayGroup::Member>::iterator CPlayGroup::Find(int port) {
    return std::ranges::find(members_, port, &Member::port);
}

int CPlayGroup::AddPlayGraph(int port) {
    const std::lock_guard lock(mutex_);
    ForEachMember([](const Member&, const CPlayGraph&) {});
    if (Find(port) != members_.end()) return failWith(VEXO_ERROR_IN_GROUP, -1);
    const CKWAutoMutexLock portLock(CPortMgr::GetInstance().GetMutex(port));
    const auto graph = GraphOf(port);
    if (!graph) return failWith(VEXO_ERROR_CLOSED, -1);
    // Where others were before is nothing to the first one. Those that come together begin together: the
    // first pass waits for the last of them.
    if (members_.empty()) lastBaseTime_ = setBackAt_ = 0;
    if (lastBaseTime_ == 0) {
        lastPass_ = Clock::now();
        syncEvent_.set();
    }
    members_.push_back({.port = port, .graph = graph, .look = {}});
    // A record that begins later waits from now on, not from the next pass on: its first words would be heard
    // twice.
    Member& added = members_.back();
    auto& its = static_cast<CPlayGraph&>(*graph);
    added.look = LookAt(added, its);
    const std::uint32_t base = lastBaseTime_;
    const Look& look = added.look;
    if (base == 0 || look.first == 0 || !look.isPlaying) return 0;
    if (Lead(std::clamp(base, look.first, look.last), base) > 0) Place(added, its);
    return 0;
}

int CPlayGroup::DelPlayGraph(int port) {
    const std::lock_guard lock(mutex_);
    ForEachMember([this, port](Member& member, CPlayGraph& graph) {
        if (member.port != port || isPaused_) return;
        member.look = LookAt(member, graph);
        Run(member, graph);
    });
    const auto member = Find(port);
    if (member == members_.end()) {
        QZ_LOG(kLog, LogLevel::Error, "CheckPortState failed.\n");
        return failWith(VEXO_ERROR_CLOSED, -1);
    }
    members_.erase(member);
    return 0;
}

int CPlayGroup::SetBaseChannel(int port) {
    const std::lock_guard lock(mutex_);
    if (Find(port) == members_.end()) return failWith(VEXO_ERROR_PORT);
    baseChannel_ = port;
    return 1;
}

// ---- Control ----

int CPlayGroup::SetPlayDirection(int direction) {
    const std::lock_guard lock(mutex_);
    const int before = direction_;
    direction_ = direction == PlayDirection::Forward ? PlayDirection::Forward : PlayDirection::Backward;
    // Who waits for the others behind a pause of its recorder has the next picture on the other side of that.
    // The group goes on from where it stood.
    const std::uint32_t base = lastBaseTime_;
    ForEachMember([&](Member& member, CPlayGraph& graph) {
        const std::uint32_t time = LookAt(member, graph).time;
        if (direction_ != before && base != 0 && time != 0 && !member.waits)
            member.isBehindPause = Lead(time, base) <= -kFar - Allowed(kLate);
    });
    if (!isPaused_) Sync();
    return 0;
}

int CPlayGroup::SetPlaySpeed(float speed) {
    if (!PlaySpeed::IsPossible(speed)) return failWith(VEXO_ERROR_SPEED, -1);
    const std::lock_guard lock(mutex_);
    const bool isSlower = speed < speed_.exchange(speed);
    ForEachMember([&](Member& member, CPlayGraph& graph) {
        member.speed = 0;  // whatever others have set
        member.isLoose |= isSlower;
        SetSpeed(member, graph, member.factor);
    });
    QZ_LOG(kLog, LogLevel::Debug, "m_fSpeed is %f\n", static_cast<double>(speed));
    syncEvent_.set();
    return 0;
}

int CPlayGroup::Pause(int paused) {
    const std::lock_guard lock(mutex_);
    isPaused_ = paused != 0;
    if (isPaused_)
        ForEachMember([](const Member&, CPlayGraph& graph) { graph.Get<CPlayPosition>().Pause(1); });
    Sync();  // also when it pauses: the group's time is then that of the pictures that stay
    return 0;
}

// Who gets far ahead, as with fewer pictures a second, waits for the others here, too.
int CPlayGroup::Step() {
    const std::lock_guard lock(mutex_);
    isPaused_ = true;
    std::uint32_t slowest = UINT32_MAX;
    ForEachMember([&](Member& member, CPlayGraph& graph) {
        graph.Get<CPlayPosition>().Pause(1);
        member.look = LookAt(member, graph);
        if (!member.waits && TakesPart(member)) slowest = std::min(slowest, member.look.time);
    });
    ForEachMember([&](const Member& member, CPlayGraph& graph) {
        if (!member.waits && member.look.time < slowest + kFar) graph.Get<CPlayPosition>().OneByOne();
    });
    Sync();
    return 0;
}

int CPlayGroup::Seek(const VEXO_TIME* time) {
    const std::uint32_t base = time ? SecondsOf(*time) : 0;
    if (base == 0) return failWith(VEXO_ERROR_ARGUMENT, -1);
    const std::lock_guard lock(mutex_);
    ForEachMember([this](Member& member, CPlayGraph& graph) { member.look = LookAt(member, graph); });
    const auto canFollow = [](const Member& member) { return !member.look.isFile || member.look.first != 0; };
    if (std::ranges::none_of(members_, canFollow)) return failWith(VEXO_ERROR_POSITION, -1);
    isPaused_ = false;
    lastBaseTime_ = base;
    setBackAt_ = 0;
    ForEachMember([this](Member& member, CPlayGraph& graph) { Place(member, graph); });
    return 0;
}

int CPlayGroup::QueryPlayingTime(VEXO_TIME* time) const {
    const std::uint32_t base = lastBaseTime_;
    if (!time || base == 0) {
        QZ_LOG(kLog, LogLevel::Error, "pDateTime or m_nLastBaseTime is NULL.\n");
        return failWith(VEXO_ERROR_FAILED, -1);
    }
    *time = TimeAt<VEXO_TIME>(base);
    return 0;
}

// ---- In step ----

int CPlayGroup::Open() {
    try {
        syncThread_ = std::jthread([this](const std::stop_token& stop) { SyncLoop(stop); });
        return 0;
    } catch (const std::system_error&) {
        QZ_LOG(kLog, LogLevel::Error, "m_syncThread.CreateThread failed.\n");
        return failWith(VEXO_ERROR_THREAD, -1);
    }
}

int CPlayGroup::Close() {
    syncThread_.request_stop();
    syncEvent_.set();
    syncThread_ = {};
    const std::lock_guard lock(mutex_);
    members_.clear();
    return 0;
}

void CPlayGroup::SyncLoop(const std::stop_token& stop) {
    using std::chrono::milliseconds;
    while (!stop.stop_requested()) {
        const auto passed = Clock::now() - lastPass_.load();
        const auto left = std::chrono::ceil<milliseconds>(kPeriod / std::max(speed_.load(), 1.0F) - passed);
        if (left > milliseconds(0) && syncEvent_.wait(static_cast<std::uint32_t>(left.count()))) continue;
        lastPass_ = Clock::now();
        const std::lock_guard lock(mutex_);
        try {
            Sync();
        } catch (const std::exception& error) {  // no memory: the next pass may have some
            QZ_LOG(kLog, LogLevel::Error, "sync failed: %s\n", error.what());
        }
    }
}

// In a paused group only those are moved that aren't where the group is.
void CPlayGroup::Sync() {
    ForEachMember([this](Member& member, CPlayGraph& graph) { member.look = LookAt(member, graph); });
    const std::uint32_t before = lastBaseTime_;
    if (const std::uint32_t base = ChooseBaseTime()) lastBaseTime_ = base;
    // A recorder sets its clock back in the middle of all its records. Those that haven't come there yet must
    // not wait until the others have seen that hour once more.
    const std::uint32_t base = lastBaseTime_;
    if (before != 0 && Lead(base, before) < -kSetBack) setBackAt_ = before;
    ForEachMember([&](Member& member, CPlayGraph& graph) {
        const std::uint32_t time = member.look.time;
        const bool isStillThere = setBackAt_ != 0 && Lead(time, base) > kSetBack &&
                                  std::abs(Lead(time, setBackAt_)) <= kFar + Allowed(kLate);
        if (isStillThere && !isPaused_ && member.isPlaced && !member.waits)
            Run(member, graph);
        else if (!isPaused_ || !member.isPlaced)
            Follow(member, graph);
    });
}

CPlayGroup::Look CPlayGroup::LookAt(const Member& member, CPlayGraph& graph) const {
    const bool isSeeking = graph.Get<CPlayPosition>().IsSeeking();  // first: it may be shown meanwhile
    CPlayInfo::TimeInfo info;
    graph.Get<CPlayInfo>().GetTimeInfo(&info);
    Look look{.first = info.first,
              .last = info.last,
              .time = info.current,
              .isFile = info.openMode == OpenMode::File,
              .isPlaying = info.isPlaying,
              .isPaused = info.isPaused,
              .isAtEnd = info.isAtEnd,
              .isSeekable = info.first != 0 || graph.Get<CFileStreamSource>().IsIndexReady() != 0};
    // Where the clock was set back inside a record, it has shown times that don't lie between those of its
    // ends.
    if (look.first != 0 && look.time != 0) {
        const Look& before = member.look;
        look.first = std::min({look.first, look.time, before.first != 0 ? before.first : look.first});
        look.last = std::max({look.last, look.time, before.last});
    }
    // Where play shows key frames alone each of them stands for seconds.
    const int passed = graph.Get<CPlayMethod>().GetTimeInPicture() / 1000;
    if (look.time != 0 && !look.isAtEnd)
        look.time += static_cast<std::uint32_t>(direction_ == PlayDirection::Forward ? passed : -passed);
    if (look.isFile && look.first != 0 && look.time != 0)
        look.time = std::clamp(look.time, look.first, look.last);
    if (!look.isFile) {  // a stream has what is pushed
        look.first = 1;
        look.last = UINT32_MAX;
    } else if (isSeeking && lastBaseTime_ != 0 && !member.isBehindPause) {  // the group sent it there
        look.time = std::clamp(lastBaseTime_.load(), look.first, look.last);
        look.isAtEnd = false;
    }
    return look;
}

// How many seconds a time comes later than another one, in the direction of play.
std::int64_t CPlayGroup::Lead(std::uint32_t time, std::uint32_t other) const {
    const std::int64_t seconds = std::int64_t{time} - other;
    return direction_ == PlayDirection::Forward ? seconds : -seconds;
}

// How far apart members may be at this speed, in seconds of their records.
std::int64_t CPlayGroup::Allowed(double seconds) const { return static_cast<std::int64_t>(seconds * speed_); }

// Who has ended does not, nor does a record that the group has passed.
bool CPlayGroup::TakesPart(const Member& member) const {
    const Look& look = member.look;
    const std::uint32_t base = lastBaseTime_;
    return look.isPlaying && !look.isAtEnd && look.first != 0 && look.time != 0 && !member.isBehindPause &&
           (!member.isPlaced || Lead(std::clamp(base, look.first, look.last), base) >= 0);
}

// Where records end and others begin later, that leads over the gap. Members that have just come follow those
// that were there before. When all of them had ended before they came, they begin anew.
std::uint32_t CPlayGroup::ChooseBaseTime() const {
    std::uint32_t ofPlaced = 0, ofAll = 0, ofEnded = 0;
    const auto keepSlower = [this](std::uint32_t& slowest, std::uint32_t time) {
        if (slowest == 0 || Lead(time, slowest) < 0) slowest = time;
    };
    for (const Member& member : members_) {
        const Look& look = member.look;
        if (TakesPart(member)) {
            if (member.port == baseChannel_) return look.time;
            keepSlower(ofAll, look.time);
            if (member.isPlaced) keepSlower(ofPlaced, look.time);
        } else if (look.isAtEnd && look.first != 0 && lastBaseTime_ == 0) {
            keepSlower(ofEnded, direction_ == PlayDirection::Forward ? look.first : look.last);
        }
    }
    if (ofPlaced != 0) return ofPlaced;
    return ofAll != 0 ? ofAll : ofEnded;
}

void CPlayGroup::Follow(Member& member, CPlayGraph& graph) {
    const Look& look = member.look;
    const std::uint32_t base = lastBaseTime_;
    if (!look.isPlaying) {  // it would begin anew, at its own speed
        member = {.port = member.port, .graph = member.graph, .look = {}};
        return;
    }
    if (base == 0 || look.first == 0) return Run(member, graph);

    const std::uint32_t nearest = std::clamp(base, look.first, look.last);
    const std::int64_t lead = Lead(look.time, nearest);
    if (member.isBehindPause && lead < 0) return Run(member, graph);
    // It has come by itself: a jump would lead behind the pause again.
    if (std::exchange(member.isBehindPause, false)) {
        member.isPlaced = true;
        member.isLoose = false;
    }
    const std::int64_t far = kFar + Allowed(kLate);
    const bool isToCome = Lead(nearest, base) > 0;
    const bool isElsewhere = nearest != base || std::abs(lead) >= far;
    const bool wasLoose = std::exchange(member.isLoose, false) && nearest == base;
    const bool mayJump = look.isSeekable && (!member.isPlaced || wasLoose);
    if ((isToCome && !member.waits) || (isElsewhere && mayJump)) return Place(member, graph);
    member.isPlaced |= !isElsewhere;
    if (nearest == base) member.waits = false;
    if (member.waits) return;

    if (nearest != base || std::abs(lead) <= Allowed(kNear))  // who was passed plays what is left
        Run(member, graph);
    else if (lead < far)
        Run(member, graph, lead > 0 ? kSlower : kFaster);
    else if (!look.isPaused)
        graph.Get<CPlayPosition>().Pause(1);
}

// Brings a member to the group's time. A record that has nothing then waits at the end that is nearer to it:
// there the group comes by.
void CPlayGroup::Place(Member& member, CPlayGraph& graph) {
    const Look& look = member.look;
    auto& position = graph.Get<CPlayPosition>();
    const std::uint32_t base = lastBaseTime_;
    member.isPlaced = look.isSeekable;
    member.waits = look.first != 0 && (base < look.first || base > look.last);
    if (member.waits) {
        position.SetPlayPos(base < look.first ? 0.0F : 1.0F);
        position.Pause(1);
        return;
    }
    if (!look.isFile) {
        graph.Get<CStreamInput>().Drop();
    } else if (look.first != 0) {
        const VEXO_TIME time = TimeAt<VEXO_TIME>(base);
        position.SetPlayedAbsTime(&time);
    }
    Run(member, graph);
}

// At the group's speed or near it. Who can't turn round yet waits until he can, and nobody waits for him: he
// is brought to the others then.
void CPlayGroup::Run(Member& member, CPlayGraph& graph, double factor) {
    auto& position = graph.Get<CPlayPosition>();
    const bool isTurned =
        graph.Get<CPlayMethod>().GetDirection() == direction_ || position.SetPlayDirection(direction_) != 0;
    member.isPlaced &= isTurned;
    SetSpeed(member, graph, factor);
    const bool paused = isPaused_ || !isTurned;
    if (member.look.isPaused != paused) position.Pause(paused);
}

void CPlayGroup::SetSpeed(Member& member, CPlayGraph& graph, double factor) const {
    const auto speed = static_cast<float>(speed_ * factor);
    if (speed != member.speed && !graph.SetPlaySpeed(speed)) graph.SetPlaySpeed(speed_);
    member.speed = speed;
    member.factor = factor;
}

}  // namespace qzplay
