#pragma once

#include "infra/Records/Property.h"

namespace qzplay {

// What the port manager and the frame of the exported functions ask of every play graph. All else is between
// the exported functions and the one kind of graph that they are written for.
class IPlayGraph {
public:
    // Ends whatever still runs. Comes on the thread that used the graph last, not always the one that closed
    // the port.
    virtual ~IPlayGraph() = default;

    virtual Property& Properties() = 0;
    virtual int Stop() = 0;
    // Whether Stop, or with `closes` the end of the graph, would wait for the calling thread itself: the
    // graph calls a function of the caller's on it.
    virtual bool WaitsForThisThread(bool closes) const = 0;
    // The process ends inside such a call: ends all but that call itself, in which the graph is still needed.
    virtual void EndWithProcess() = 0;
    // The port is being closed: nothing may be shown or heard any more.
    virtual void CloseRenders() = 0;
};

}  // namespace qzplay
