#pragma once

// What goes on until it is told to stop, such as playback, and has to come to rest before the program may
// end. GUI thread only.
class IActivity {
public:
    virtual ~IActivity() = default;
    // It may go on for a while. When it has come to rest it tells the main window (ContinueClose).
    virtual void Stop() = 0;
    virtual bool IsRunning() const = 0;
    // Whether it would leave something broken behind, or lose what people made: the program waits longer
    // then.
    virtual bool MustFinish() const { return false; }
};
