/*
 * Writes a log of the run, each entry stamped with the seconds since the log was opened, and sums
 * up the frame times about every 30 s. init() finds a folder, prunes the old logs there, opens a
 * new one and writes a header; after that line(), print(), print_error() and frame() add to it.
 * They share the one object behind state(), where one mutex guards writing to the log and another
 * the frame statistics.
 */
#include "qv-native/telemetry.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <mutex>
#include <thread>
#include <vector>

#include "qv-base/fatal.hpp"
#include "qv-base/files.hpp"
#include "qv-system/system.hpp"

namespace qv_native::telemetry {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

constexpr std::size_t logs_kept = 20;
constexpr double report_interval = 30;  // s

struct Log {
    std::mutex mutex;
    std::ofstream file;
    Clock::time_point opened;
};

struct State {
    bool disabled = false;
    Log log;
    std::mutex frames_mutex;
    FrameStatistics frames;
};

State& state() {
    static State the_state;
    return the_state;
}

// The caller holds the log's mutex, since nothing is locked here. Text that arrives while no file
// is open is dropped, so line() may be called before init(). The flush hands each entry to the
// system at once, so that it is not lost in the program's buffer if the program dies.
void write(Log& log, std::string_view text) {
    if (!log.file.is_open()) return;
    const auto seconds = std::chrono::duration<double>(Clock::now() - log.opened).count();
    log.file << fmt::format("[{:8.2f}] {}\n", seconds, text) << std::flush;
}

// The failure may have happened while this thread was writing a line; waiting for it would never end.
void write_fatal(std::string_view message) {
    auto& log = state().log;
    const std::unique_lock lock(log.mutex, std::try_to_lock);
    if (lock) write(log, fmt::format("PANIC {}\n{}", message, qv_system::back_trace()));
}

// Beside the program, or where that belongs to somebody else, among the system's temporary files.
std::vector<fs::path> log_folders() {
    std::vector<fs::path> folders;
    if (const auto program = qv_system::executable_path()) folders.push_back(program->parent_path() / "qv-logs");
    std::error_code error;
    if (const auto temporary = fs::temp_directory_path(error); !error) folders.push_back(temporary / "qv-logs");
    return folders;
}

// Two runs may begin within one second; each has a file of its own.
std::optional<fs::path> create_file(const fs::path& folder, std::int64_t unix_time, std::ofstream& file) {
    // At the time 1700000000 the names tried are qv-native-1700000000.log, then
    // qv-native-1700000000-1.log and so on up to -99. If all 100 are taken, this folder gives no
    // log.
    for (int run = 0; run < 100; ++run) {
        const auto suffix = run == 0 ? "" : fmt::format("-{}", run);
        const auto path = folder / fmt::format("qv-native-{}{}.log", unix_time, suffix);
        // (Not std::ios::noreplace: the C library of older Windows refuses to open a file with it.)
        std::error_code error;
        if (fs::exists(path, error)) continue;
        file.open(path, std::ios::out | std::ios::binary);
        // A file that cannot be opened ends the search in this folder, as another number would
        // hardly help; create() then goes on to the next one.
        return file.is_open() ? std::optional(path) : std::nullopt;
    }
    return {};
}

void write_header(std::span<const std::string> arguments, std::int64_t unix_time) {
    line(fmt::format("qv-native 0.1.0 build unknown | {} x86_64 | {} logical cpus | unix time {}",
                     qv_system::operating_system(), std::thread::hardware_concurrency(), unix_time));
    line("args: " + describe_arguments(arguments));
    for (const auto& [name, value] : qv_system::environment_variables()) {
        // QV_GAME_DIR stays out for the same reason that describe_arguments() hides --game-dir:
        // the log does not show the game's folder.
        if (name.starts_with("QV_") && name != "QV_GAME_DIR") line(fmt::format("env {}={}", name, value));
    }
}

}  // namespace

void disable() {
    state().disabled = true;
}

std::optional<fs::path> init(std::span<const std::string> arguments) {
    auto& log = state().log;
    if (state().disabled || qv_system::environment("QV_LOG") == "0" || log.file.is_open()) return {};
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto unix_time = std::max<std::int64_t>(std::chrono::duration_cast<std::chrono::seconds>(now).count(), 0);
    const auto path = create(log_folders(), unix_time, log.file);
    if (!path) {
        std::fputs("no session log: there is no folder to write it in\n", stderr);
        return {};
    }
    // This must be set before the header is written, because write() counts its seconds from here.
    log.opened = Clock::now();
    write_header(arguments, unix_time);
    qv_base::set_fatal_handler(write_fatal);
    return path;
}

void line(std::string_view text) {
    auto& log = state().log;
    const std::lock_guard lock(log.mutex);
    write(log, text);
}

void print(std::string_view text) {
    fmt::print("{}\n", text);
    std::fflush(stdout);
    line(text);
}

void print_error(std::string_view text) {
    fmt::print(stderr, "{}\n", text);
    line(text);
}

void frame(double time) {
    std::optional<std::string> report;
    {
        const std::lock_guard lock(state().frames_mutex);
        // The report is carried out of the locked block, so that no other thread's frame waits for
        // the disk, and the two mutexes are not held together.
        report = state().frames.add(time);
    }
    if (report) line(*report);
}

std::optional<std::string> FrameStatistics::add(double time) {
    if (count_ > 0) {
        // With frames at 0, 10 and 30 s, the third makes the worst gap 20 s and the span 30 s,
        // which reports 3 frames, 0.1 fps and a worst gap of 20000.0 ms.
        worst_ = std::max(worst_, time - last_);
        last_ = time;
        ++count_;
        const double span = time - start_;
        if (span < report_interval) return {};
        auto report = fmt::format("frames: {} in {:.0f} s = {:.1f} fps, worst gap {:.1f} ms", count_, span,
                                  count_ / span, worst_ * 1000);
        *this = {};
        // The frame that ends one span also begins the next, so the gap after it is still
        // measured. The count is zero again by now, so this call only stores the start.
        add(time);
        return report;
    }
    start_ = last_ = time;
    count_ = 1;
    return {};
}

std::string describe_arguments(std::span<const std::string> arguments) {
    std::string text;
    bool is_folder = false;
    for (const auto& argument : arguments) {
        // For "--game-dir /g --laps 3" the text is "--game-dir <game folder> --laps 3"; for
        // "--game-dir=/g" the whole argument is replaced. A hidden value that itself reads
        // --game-dir does not hide the one after it.
        const bool hidden = is_folder || argument.starts_with("--game-dir=");
        is_folder = !is_folder && argument == "--game-dir";
        text += (text.empty() ? "" : " ") + (hidden ? "<game folder>" : argument);
    }
    return text;
}

std::optional<fs::path> create(std::span<const fs::path> folders, std::int64_t unix_time, std::ofstream& file) {
    for (const auto& folder : folders) {
        std::error_code error;
        fs::create_directories(folder, error);
        if (error) continue;
        // Pruning comes before the new file is made, so that the new log is the twentieth at most.
        prune(folder);
        if (auto path = create_file(folder, unix_time, file)) return path;
    }
    return {};
}

void prune(const fs::path& folder) {
    std::vector<fs::path> logs;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        if (entry.path().extension() == ".log") logs.push_back(entry.path());
    }
    std::ranges::sort(logs);  // their names carry the time
    // With 22 logs the indices 0, 1 and 2 are removed, which leaves 19 and room for one; with 19
    // nothing is removed.
    for (std::size_t i = 0; i + logs_kept <= logs.size(); ++i) fs::remove(logs[i], error);
}

}  // namespace qv_native::telemetry
