/*
 * Finds the game's folder from several hints, opens the archives of a level in it and reports gaps
 * in them. Failures to find or open come back as text, while gaps are printed and the program goes
 * on.
 */
#include "qv-native/game_files.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <system_error>
#include <utility>

#include "qv-base/files.hpp"
#include "qv-native/telemetry.hpp"
#include "qv-system/system.hpp"

namespace qv_native::sandbox {

namespace fs = std::filesystem;

std::expected<fs::path, std::string> game_folder(const Args& args) {
    // Only gathers candidates; find_game_folder() chooses among them. Hints that can't be had stay
    // empty.
    qv_sandbox::GameFolderHints hints{.option = args.game_dir};
    if (const auto variable = qv_system::environment("QV_GAME_DIR"))
        hints.variable = qv_base::path_from_utf8(*variable);
    if (const auto program = qv_system::executable_path()) hints.executable_folder = program->parent_path();
    std::error_code error;
    // The error_code overload keeps a current folder that can't be read from throwing; the hint is
    // then left out.
    if (auto folder = fs::current_path(error); !error) hints.current_folder = std::move(folder);
    return qv_sandbox::find_game_folder(hints);
}

std::expected<qv_sandbox::Files, std::string> race_files(const Args& args) {
    const auto folder = game_folder(args);
    if (!folder) return std::unexpected(folder.error());
    return qv_sandbox::Files::open(*folder, args.options().level);
}

// Faults of the files and the parts left out share one line, and nothing is printed when both are
// empty.
void tell_what_is_missing(const qv_sandbox::Files& files, const std::vector<std::string>& left_out) {
    std::vector<std::string> parts = files.faults();
    if (!left_out.empty()) parts.push_back(fmt::format("left out: {}", fmt::join(left_out, ", ")));
    if (!parts.empty())
        telemetry::print_error(fmt::format("the game's files are incomplete: {}", fmt::join(parts, "; ")));
}

fs::path movies_folder(const fs::path& game_folder) {
    constexpr const char* movies = "data/movies";
    // Falls back to the plain path when no match is found, so the result may not exist.
    return qv_base::find_ignoring_case(game_folder, movies).value_or(game_folder / movies);
}

}  // namespace qv_native::sandbox
