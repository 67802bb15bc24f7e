/*
 * Starts mpv as a child process and steers it over its JSON socket, so that a caller can time how
 * long a jump to another picture takes. The constructor forks, connects and empties the socket.
 * After that each command blocks until mpv reports the new picture, so calls follow one another on
 * one thread, and the destructor ends the child and reaps it.
 */
#pragma once

#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <string>
#include <thread>

namespace bench {

// mpv with a paused record, which each call leads to another picture.
class Mpv {
public:
    Mpv(const std::string& record, const std::string& socketPath) {
        process_ = ::fork();
        if (process_ == 0) {
            const std::string server = "--input-ipc-server=" + socketPath;
            ::execlp("mpv", "mpv", "--no-config", "--no-terminal", "--no-audio", "--keep-open", "--vo=null",
                     "--pause", server.c_str(), record.c_str(), nullptr);
            ::_exit(127);
        }
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        socketPath.copy(address.sun_path, sizeof address.sun_path - 1);
        socket_ = ::socket(AF_UNIX, SOCK_STREAM, 0);
        // The child creates the socket some time after the fork, so connecting is tried again
        // every 20 ms. After 500 waits, about 10 s, the benchmark gives up.
        for (int i = 0; ::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0; ++i) {
            if (i == 500) std::exit(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        // What it told about opening the file isn't the answer to a seek.
        char early[4096];
        while (::recv(socket_, early, sizeof early, MSG_DONTWAIT) > 0) {
        }
    }
    ~Mpv() {
        ::kill(process_, SIGTERM);
        ::waitpid(process_, nullptr, 0);
        ::close(socket_);
    }
    void seek(double seconds) { send("\"seek\"," + std::to_string(seconds) + ",\"absolute+exact\""); }
    void stepBack() { send("\"frame-back-step\""); }

private:
    // Returns when the picture is shown.
    void send(const std::string& command) {
        const std::string line = "{\"command\":[" + command + "]}\n";
        if (::write(socket_, line.data(), line.size()) < 0) std::exit(1);
        // The loop ends inside a line, as soon as the event's name is complete. The rest of that
        // line is read by the next call and dropped at its newline.
        for (std::string answer; answer.find("playback-restart") == std::string::npos;) {
            char c = 0;
            if (::read(socket_, &c, 1) != 1) std::exit(1);
            if (c == '\n')
                answer.clear();
            else
                answer += c;
        }
    }

    pid_t process_ = -1;
    int socket_ = -1;
};

}  // namespace bench
