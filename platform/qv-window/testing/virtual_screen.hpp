#pragma once

#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace qv_window {

// A screen in memory, on a display number that the server finds free itself.
class VirtualScreen {
public:
    VirtualScreen() {
        int number_pipe[2];
        if (!mkdtemp(folder_.data()) || pipe(number_pipe) != 0) return;
        server_ = fork();
        if (server_ == 0) {
            const std::string number_end = std::to_string(number_pipe[1]);
            close(number_pipe[0]);
            // Without "-noreset" it starts anew whenever its last program leaves, and drops one that comes meanwhile.
            execlp("Xvfb", "Xvfb", "-noreset", "-displayfd", number_end.c_str(), "-screen", "0", "800x600x24",
                   "-nolisten", "tcp", "-fbdir", folder_.c_str(), nullptr);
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
        std::filesystem::remove_all(folder_);
    }
    VirtualScreen(const VirtualScreen&) = delete;
    VirtualScreen& operator=(const VirtualScreen&) = delete;

    bool runs() const { return !number_.empty(); }
    std::string display() const { return ":" + number_; }

    // What is on it now: one number for each pixel, 0xRRGGBB.
    std::vector<std::uint32_t> pixels() const {
        std::ifstream file(folder_ + "/Xvfb_screen0", std::ios::binary);
        const std::vector<unsigned char> dump{std::istreambuf_iterator<char>(file), {}};
        // An X window dump: big-endian numbers, then 12 bytes for each colour of a map, then the pixels.
        const auto number = [&](std::size_t index) {
            std::uint32_t value = 0;
            for (std::size_t i = 0; i < 4; ++i) value = value << 8 | dump.at(index * 4 + i);
            return value;
        };
        const std::size_t start = number(0) + std::size_t{12} * number(19);
        std::vector<std::uint32_t> pixels(std::size_t{number(4)} * number(5));
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto* pixel = &dump.at(start + i * 4 + 3) - 3;
            pixels[i] = static_cast<std::uint32_t>(pixel[2] << 16 | pixel[1] << 8 | pixel[0]);
        }
        return pixels;
    }

private:
    std::string folder_ = (std::filesystem::temp_directory_path() / "screen-XXXXXX").string();  // holds the picture
    pid_t server_ = -1;
    std::string number_;
};

}  // namespace qv_window
