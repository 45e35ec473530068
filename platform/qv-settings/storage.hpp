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
    virtual std::optional<std::string> load() = 0;  // nothing when there is none
    virtual std::expected<void, std::string> store(std::string_view text) = 0;
};

class MemoryStorage final : public Storage {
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

    // The old file survives a failure. One that could not be read as text is kept beside the new one as "….bak".
    std::expected<void, std::string> store(std::string_view text) override;

private:
    std::filesystem::path path_;
};

namespace storage {

std::optional<std::filesystem::path> config_dir(const Environment& environment);

// The settings that the storage holds, or the defaults.
Settings::Read load(Storage& storage);

}  // namespace storage

}  // namespace qv_settings
