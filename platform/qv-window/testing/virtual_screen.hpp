#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

namespace qv_window {

// A screen in memory, on a display number that the server finds free itself.
class VirtualScreen {
public:
    VirtualScreen() {
        int number_pipe[2];
        if (pipe(number_pipe) != 0) return;
        server_ = fork();
        if (server_ == 0) {
            const std::string number_end = std::to_string(number_pipe[1]);
            close(number_pipe[0]);
            execlp("Xvfb", "Xvfb", "-displayfd", number_end.c_str(), "-screen", "0", "800x600x24", "-nolisten", "tcp",
                   nullptr);
            _exit(127);
        }
        close(number_pipe[1]);
        for (char digit; read(number_pipe[0], &digit, 1) == 1 && digit != '\n';) number_ += digit;
        close(number_pipe[0]);
    }
    ~VirtualScreen() {
        if (server_ <= 0) return;
        kill(server_, SIGTERM);
        waitpid(server_, nullptr, 0);
    }
    VirtualScreen(const VirtualScreen&) = delete;
    VirtualScreen& operator=(const VirtualScreen&) = delete;

    bool runs() const { return !number_.empty(); }
    std::string display() const { return ":" + number_; }

private:
    pid_t server_ = -1;
    std::string number_;
};

}  // namespace qv_window
