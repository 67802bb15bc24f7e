/*
 * Describes as compile-time data in which port states an exported call may run and which state it
 * leaves behind. Each rule joins a bit set of allowed states with what is stored and logged on a
 * refusal and with the states that follow success and failure. Exported functions hand a rule to
 * their Call before they forward to the graph, so the order in which a port may be opened, played,
 * stopped and closed is decided here and not in the function bodies.
 */
#pragma once

#include "qzplay/Src/PortManager/PortManager.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// What an exported function asks of the state of its port and makes of it. Most work in every state and have
// no rule.
struct PortRule {
    // States serve as shift counts in states(), so none of those used here is negative and -1
    // stays free to mean no change.
    static constexpr int kSame = -1;

    // Bit n stands for the state numbered n. The default 0 has no bit set, so a rule must name its
    // states.
    unsigned allowed = 0;           // states(…)
    int error = 0;                  // stored in any other state, 0: none
    // A text may use fewer values than it is given but can't reorder them: only Stop prints the
    // state, the others end with the port.
    const char* refusal = nullptr;  // logged then, with thread, port and state
    bool graphFirst = false;        // a free port gets its graph although the call is refused

    int after = kSame;  // the state after success
    int afterFailure = kSame;
    int failure = 0;  // stored after a failure, 0: what the graph stored stands
    const char* failureLine = nullptr;
    bool logsLeaving = false;
};

template <class... States>
constexpr unsigned states(States... state) {
    // Each state adds one bit, so states numbered 1 and 3 give 2 | 8 = 10. The leading 0U keeps
    // the result unsigned and gives an empty list the value 0. A state must be smaller than the
    // number of bits in unsigned.
    return (0U | ... | (1U << state));
}

namespace PortRules {

inline constexpr unsigned kNew = states(PortState::Free, PortState::Reserved);
inline constexpr unsigned kOpen = states(PortState::Opened, PortState::Playing, PortState::Stopped);
// Includes Reserved, so a port that was set aside but never opened can still be closed.
inline constexpr unsigned kNotFree = kOpen | states(PortState::Reserved);

// A failed open also ends a reservation, since the port goes to Free and not back to Reserved.
// VEXO_ERROR_OPEN replaces the error that the graph stored.
inline constexpr PortRule OpenFile{.allowed = kNew,
                                   .error = VEXO_ERROR_IN_USE,
                                   .refusal = " tid:%d, already in used.port:%d\n",
                                   .after = PortState::Opened,
                                   .afterFailure = PortState::Free,
                                   .failure = VEXO_ERROR_OPEN,
                                   .failureLine = " tid:%d, open file failed. port:%d\n"};
// Has no failure code, unlike OpenFile, so the caller finds the graph's own error after a failed
// open.
inline constexpr PortRule OpenStream{.allowed = kNew,
                                     .error = VEXO_ERROR_IN_USE,
                                     .refusal = " tid:%d, already in used.port:%d\n",
                                     .after = PortState::Opened,
                                     .afterFailure = PortState::Free,
                                     .failureLine = " tid:%d, open stream failed.port:%d\n"};
// Playing is itself allowed, so a second Play is not refused. Without afterFailure, a failed Play
// keeps the state the port had.
inline constexpr PortRule Play{.allowed = kOpen,
                               .error = VEXO_ERROR_STATE,
                               .refusal = " tid:%d, error port state.port:%d\n",
                               .after = PortState::Playing,
                               .failureLine = " tid:%d, VEXO_Play Failed. port:%d\n"};
// The port counts as stopped even if the graph fails to stop, so a repeated Stop is refused with
// VEXO_ERROR_STATE.
inline constexpr PortRule Stop{.allowed = states(PortState::Playing),
                               .error = VEXO_ERROR_STATE,
                               .refusal = " tid:%d, error port state. port:%d, portState:%d\n",
                               .after = PortState::Stopped,
                               .afterFailure = PortState::Stopped,
                               .logsLeaving = true};
// Success and failure both free the port, so a close that failed can't be tried again.
inline constexpr PortRule CloseFile{.allowed = kNotFree,
                                    .error = VEXO_ERROR_CLOSED,
                                    .refusal = " tid:%d, closed state.port:%d\n",
                                    .after = PortState::Free,
                                    .afterFailure = PortState::Free,
                                    .logsLeaving = true};
inline constexpr PortRule CloseStream{.allowed = kNotFree,
                                      .error = VEXO_ERROR_STATE,
                                      .refusal = " tid:%d, closed state.port:%d\n",
                                      .after = PortState::Free,
                                      .afterFailure = PortState::Free,
                                      .logsLeaving = true};
// Stopped is left out, so a position can't be set between Stop and the next Play. This is the one
// rule here with graphFirst.
inline constexpr PortRule SetPlayPos{.allowed = states(PortState::Opened, PortState::Playing),
                                     .error = VEXO_ERROR_STATE,
                                     .refusal = " tid:%d, error port state.port:%d\n",
                                     .graphFirst = true};
// Data pushed between opening and Play is refused, so callers must start playing before they feed
// the stream.
inline constexpr PortRule InputData{.allowed = states(PortState::Playing),
                                    .error = VEXO_ERROR_STATE,
                                    .refusal = " tid:%d, not play state.port:%d\n"};
// The mode can be set before or after opening, but no longer once the port has been played.
inline constexpr PortRule SetStreamOpenMode{.allowed = kNew | states(PortState::Opened),
                                            .error = VEXO_ERROR_STATE,
                                            .refusal = " tid:%d, already in used.port:%d\n"};
inline constexpr PortRule ResetBuffer{
    .allowed = kOpen, .error = VEXO_ERROR_STATE, .refusal = " tid:%d, error port state.port:%d\n"};
// Has no refusal text, so polling in a wrong state stores the error without filling the log.
inline constexpr PortRule GetBufferValue{.allowed = kOpen, .error = VEXO_ERROR_STATE};
// The reverse of GetBufferValue: a refusal is logged but stores no error, so an earlier error
// stays readable.
inline constexpr PortRule GetSourceBufferRemain{.allowed = kOpen,
                                                .refusal = " tid:%d, Error port state.port:%d\n"};
inline constexpr PortRule ResetSourceBuffer{.allowed = kNotFree,
                                            .refusal = " tid:%d, closed state.port:%d\n"};

}  // namespace PortRules

}  // namespace qzplay
