#pragma once

#include <cstdarg>
#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Exports/PortRules.h"
#include "qzplay/Src/PlayGraph/CallBacks.h"
#include "qzplay/Src/PortManager/PortManager.h"

// The frame of the exported functions. Each of them is one statement:
//
//   using Call = PortCall<CPlayGraph>;
//   int VEXO_ChangeRate(int port, int rate) {
//       return Call(port).enter(".port:%d, rate:%d", port, rate).forward(&CPlayGraph::ChangeRate, rate);
//   }
//   int VEXO_Stop(int port) { return Call(port).enter().rule(PortRules::Stop).forward(&CPlayGraph::Stop); }
//   int VEXO_GetFileTime(int port) { return Call(port).ask(of(&CFileIndex::GetFileTime)); }
//   int VEXO_SetAudioCallBack(int port, VEXO_AudioCallBack function, intptr_t user) {
//       return Call(port).enter().setCallBack(CallBack::Audio, function, user);
//   }

namespace qzplay {

inline constexpr Quzon::Infra::LogSource kExportLog{"VEXOSDK", "Src\\qzplay"};

// A path as entry lines may show it: addresses can hold a password.
std::string loggedPath(const char* path) noexcept;

// "Enter NAME" and the text, which the caller formats.
void printEntry(const char* function, int level, const char* format, va_list arguments) noexcept;
// Inside a catch block: logs what was thrown and stores an error for it.
void storeException(const char* function) noexcept;

// One call of an exported function that has no port.
//
//   int VEXO_InitDisk(void) { return ExportCall().enter().run([] { return QZInitDisk(); }); }
class ExportCall {
public:
    explicit ExportCall(const char* function = __builtin_FUNCTION()) : function_(function) {}

    ExportCall& enter() { return enter("%s", ""); }
    __attribute__((format(printf, 2, 3))) ExportCall& enter(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        printEntry(function_, Quzon::Infra::LogLevel::Info, format, arguments);
        va_end(arguments);
        return *this;
    }
    // No exception leaves it: the result is then 0.
    template <class Body>
    auto run(Body body) const noexcept {
        try {
            return body();
        } catch (...) {
            storeException(function_);
            return std::invoke_result_t<Body>{};
        }
    }

private:
    const char* const function_;
};

class PortCallBase {
protected:
    enum class Turn { Wait, None };
    // What the port's graph does in the call; false when it failed. `context` comes back as it was given.
    using Operation = bool (*)(void* context, IPlayGraph& graph);

    PortCallBase(int port, const char* function) : port_(port), function_(function) {}

    void check(bool ok, int error, const char* line) noexcept;
    void run(Turn turn, Operation operation, void* context) const noexcept;

    const int port_;
    const char* const function_;
    const PortRule* rule_ = nullptr;
    bool refused_ = false;

private:
    void print(int level, const char* format, int state = 0) const noexcept;
    bool allowed() const;
    bool mayEnd(const IPlayGraph& graph) const;
    void finish(bool succeeded) const;
};

// One call of an exported function for a port. In this order: the entry line, checks of arguments that come
// before that of the port, the port's number, its turn, its state, its graph (made when there is none), the
// operation, the new state. The result is that of the operation, or 0.
template <class Graph>
class PortCall : private PortCallBase {
    static_assert(std::is_base_of_v<IPlayGraph, Graph>);

public:
    explicit PortCall(int port, const char* function = __builtin_FUNCTION()) : PortCallBase(port, function) {}

    PortCall& enter() { return enter(".port:%d", port_); }
    // The text follows the function's name in the entry line.
    __attribute__((format(printf, 2, 3))) PortCall& enter(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        printEntry(function_, Quzon::Infra::LogLevel::Info, format, arguments);
        va_end(arguments);
        return *this;
    }
    // For calls that come with every piece of data.
    __attribute__((format(printf, 2, 3))) PortCall& enterTrace(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        printEntry(function_, Quzon::Infra::LogLevel::Trace, format, arguments);
        va_end(arguments);
        return *this;
    }

    // The line gets the thread and the port.
    PortCall& check(bool ok, int error = VEXO_ERROR_ARGUMENT, const char* line = nullptr) {
        PortCallBase::check(ok, error, line);
        return *this;
    }
    PortCall& rule(const PortRule& rule) {
        rule_ = &rule;
        return *this;
    }

    // The operation is a member of the graph, or a function that gets the graph first.
    template <class What, class... Arguments>
    auto forward(What what, const Arguments&... arguments) const {
        return invoke(Turn::Wait, what, arguments...);
    }
    // For plain questions: waits for no other call.
    template <class What, class... Arguments>
    auto ask(What what, const Arguments&... arguments) const {
        return invoke(Turn::None, what, arguments...);
    }

    int setInt32(int id, int value) const {
        return forward([=](Graph& graph) { return graph.Properties().SetInt32(id, value); });
    }
    template <class Function>
    int setCallBack(CallBackId<Function> id, std::type_identity_t<Function> function,
                    std::intptr_t user) const {
        return forward([=](Graph& graph) {
            return graph.Properties().SetCallBack(id.number, reinterpret_cast<AnyFunction>(function), user);
        });
    }
    // `closeSource` closes what the graph plays; `stopSoundShare` takes a port out of those heard together.
    template <class What>
    int close(What closeSource, int (*stopSoundShare)(int port)) const {
        return forward([=, this](Graph& graph) {
            CPortMgr& ports = CPortMgr::GetInstance();
            if (ports.GetPortState(port_) == PortState::Playing) graph.Stop();
            if (!ports.HasSoundPort() && ports.HasShareSoundPort()) stopSoundShare(port_);
            std::invoke(closeSource, graph);
            return 1;
        });
    }

private:
    template <class What, class... Arguments>
    auto invoke(Turn turn, What what, const Arguments&... arguments) const {
        std::invoke_result_t<What, Graph&, const Arguments&...> result{};
        auto operation = [&](IPlayGraph& graph) {
            result = std::invoke(what, static_cast<Graph&>(graph), arguments...);
            return result > 0;
        };
        run(
            turn,
            [](void* call, IPlayGraph& graph) { return (*static_cast<decltype(operation)*>(call))(graph); },
            &operation);
        return result;
    }
};

}  // namespace qzplay
