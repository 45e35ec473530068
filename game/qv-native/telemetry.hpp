#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// One plain text file per run of the program, for finding out afterwards what happened. It stays on this machine. The
// log never stops the program: what cannot be written is lost.
namespace qv_native::telemetry {

void disable();  // before `init`

// Opens the log and writes who runs where with what. The file's path, or nothing when there is no log.
std::optional<std::filesystem::path> init(std::span<const std::string> arguments);

void line(std::string_view text);  // from any thread

// The same for lines that the console shows, too: on standard output or on standard error.
void print(std::string_view text);
void print_error(std::string_view text);

void frame(double time);  // s; tells every 30 s how the frames went

// The frames of a span of time.
class FrameStatistics {
public:
    std::optional<std::string> add(double time);  // a report, when 30 s are full

private:
    double start_ = 0, last_ = 0, worst_ = 0;  // s; `worst_` is the longest gap
    std::uint32_t count_ = 0;
};

// The arguments as the log shows them: without the game's folder.
std::string describe_arguments(std::span<const std::string> arguments);

// A new log in the first of these folders that takes one; each is made when it is missing. Nothing when none does.
std::optional<std::filesystem::path> create(std::span<const std::filesystem::path> folders, std::int64_t unix_time,
                                            std::ofstream& file);

// Makes room for one more log in a folder that keeps 20.
void prune(const std::filesystem::path& folder);

}  // namespace qv_native::telemetry
