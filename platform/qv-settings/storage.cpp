/*
 * Finds the settings file through environment variables, and loads and stores its text. Old
 * contents that would be lost are first copied aside: `store` does so for a file that `load`
 * cannot use, and `keep_copy` on request. If `keep_copy` fails, `owes_copy_` remembers it, and
 * `store` has to make the copy before it may overwrite the file.
 */
#include "qv-settings/storage.hpp"

#include <fmt/format.h>

#include <span>
#include <system_error>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"

namespace qv_settings {
namespace {

// The original game keeps its saves below a folder of this name.
constexpr std::string_view original_save_folder = "velmora";

// There is a file, but `load` gives nothing for it.
bool holds_unreadable_text(const std::filesystem::path& path) {
    // The tests mirror those of `load`. A missing file is no reason for a copy, so it gives false.
    std::error_code ignored;
    if (!std::filesystem::is_regular_file(path, ignored)) return false;
    const auto bytes = qv_base::read_file(path);
    return !bytes || !qv_base::is_utf8(qv_base::text_of(*bytes));
}

// Copies a file to the first free name beside it, and gives that name. A copy that is there already will do.
std::expected<std::filesystem::path, std::error_code> copy_aside(const std::filesystem::path& file) {
    const auto bytes = qv_base::read_file(file);
    for (int number = 1;; ++number) {
        auto copy = file;
        // The names tried are "x.ini.bak", "x.ini.bak2", "x.ini.bak3" and so on. A taken name is
        // passed over unless its contents equal the file's, so repeated calls do not pile up equal
        // copies.
        copy += number == 1 ? ".bak" : fmt::format(".bak{}", number);
        std::error_code error;
        if (std::filesystem::exists(copy, error)) {
            if (bytes && qv_base::read_file(copy) == bytes) return copy;
            continue;
        }
        if (!bytes) {  // what nobody may read can still be moved
            std::filesystem::rename(file, copy, error);
        } else if (const auto written = qv_base::write_file(copy, *bytes); !written) {
            error = written.error();
        }
        if (error) return std::unexpected(error);
        return copy;
    }
}

}  // namespace

std::optional<std::filesystem::path> storage::config_dir(const Environment& environment) {
    const auto folder = [&](const char* variable) {
        auto value = environment(variable);
        // A variable that is set but empty counts as unset, so the search goes on to the next one.
        return value && !value->empty() ? std::optional(qv_base::path_from_utf8(*value)) : std::nullopt;
    };
    if (const auto config = folder("XDG_CONFIG_HOME")) return *config / "quorzen-port";
    if (const auto config = folder("APPDATA")) return *config / "quorzen-port";
    if (const auto home = folder("HOME")) return *home / ".config" / "quorzen-port";
    return {};
}

std::optional<FileStorage> FileStorage::from_env(const Environment& environment) {
    const auto folder = storage::config_dir(environment);
    if (!folder) return {};
    return FileStorage(*folder / "quorzen-port.ini");
}

std::optional<std::string> FileStorage::load() {
    const auto bytes = qv_base::read_file(path_);
    if (!bytes) return {};
    const auto text = qv_base::text_of(*bytes);
    if (!qv_base::is_utf8(text)) return {};
    return std::string(text);
}

std::expected<void, std::string> FileStorage::store(std::string_view text) {
    const auto file = qv_base::behind_links(path_);
    // Both the path as given and the one from `behind_links` are tested, in lower case, so
    // "Velmora" is refused too. The test comes before anything is created or written.
    for (const auto& path : {path_, file}) {
        if (qv_base::ascii_lower(qv_base::utf8_from_path(path)).contains(original_save_folder))
            return std::unexpected("refusing to write inside the original game's save folder");
    }
    std::error_code error;
    if (const auto folder = path_.parent_path(); !folder.empty()) {
        std::filesystem::create_directories(folder, error);
        if (error) return std::unexpected(qv_base::describe(folder, error));
    }
    // An owed copy is dropped if the file has gone. When copying fails, the return comes before
    // the write, so the old contents stay and `owes_copy_` keeps its value for the next call.
    if ((owes_copy_ && std::filesystem::exists(file, error)) || holds_unreadable_text(path_)) {
        const auto copy = copy_aside(file);
        if (!copy) return std::unexpected(qv_base::describe(file, copy.error()));
    }
    // Cleared before the write: even if that fails, the old contents no longer need a copy.
    owes_copy_ = false;
    const auto written = qv_base::write_file(path_, qv_base::bytes_of(text));
    if (!written) return std::unexpected(qv_base::describe(path_, written.error()));
    return {};
}

std::optional<std::string> FileStorage::keep_copy() {
    const auto file = qv_base::behind_links(path_);
    std::error_code ignored;
    // A missing or empty file has nothing to keep, and only then does no message come back;
    // success and failure both give one.
    if (!std::filesystem::is_regular_file(file, ignored) || std::filesystem::is_empty(file, ignored)) return {};
    const std::string name = qv_base::utf8_from_path(path_);
    const auto copy = copy_aside(file);
    owes_copy_ = !copy;
    if (!copy)
        return fmt::format("{} holds more than is to be stored, and cannot be copied: {}", name,
                           copy.error().message());
    return fmt::format("{} held more than is stored now; a copy of it is kept as {}", name,
                       qv_base::utf8_from_path(*copy));
}

Settings::Read storage::load(Storage& storage) {
    const auto text = storage.load();
    // A missing file and an unusable one look the same here: both give a default-constructed Read.
    return text ? Settings::parse(*text) : Settings::Read{};
}

}  // namespace qv_settings
