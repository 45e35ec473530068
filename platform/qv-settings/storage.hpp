#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "qv-settings/model.hpp"

namespace qv_settings {

// Keeps one whole text.
class Storage {
public:
    virtual ~Storage() = default;
    virtual std::optional<std::string> load() = 0;  // nothing when there is none, or none that can be read
    virtual std::expected<void, std::string> store(std::string_view text) = 0;

    // Keeps a copy of what is stored, for a reader that could not use all of it and will store something else. Gives
    // what the player should be told, or nothing when there was nothing to lose.
    virtual std::optional<std::string> keep_copy() { return {}; }
};

class MemoryStorage : public Storage {
public:
    std::optional<std::string> text;

    std::optional<std::string> load() override { return text; }
    std::expected<void, std::string> store(std::string_view new_text) override {
        text = new_text;
        return {};
    }
};

using Environment = std::function<std::optional<std::string>(const std::string& variable)>;

class FileStorage final : public Storage {
public:
    explicit FileStorage(std::filesystem::path path) : path_(std::move(path)) {}
    static std::optional<FileStorage> from_env(const Environment& environment);

    const std::filesystem::path& path() const { return path_; }

    std::optional<std::string> load() override;

    // The old file survives a failure. Of one that cannot be read as text, a copy is kept first.
    std::expected<void, std::string> store(std::string_view text) override;

    // The copy lies beside the file: "….bak", or "….bak2" and so on where that holds something else. Nothing is stored
    // before there is one: the disk may be full.
    std::optional<std::string> keep_copy() override;

private:
    std::filesystem::path path_;
    bool owes_copy_ = false;
};

namespace storage {

std::optional<std::filesystem::path> config_dir(const Environment& environment);

// The settings that the storage holds, or the defaults.
Settings::Read load(Storage& storage);

}  // namespace storage

}  // namespace qv_settings
