#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"

namespace qv_frontend {

// Where the menus and the head-up display get their files from.
class Source {
public:
    virtual ~Source() = default;

    // Nothing when there is no such file.
    virtual std::optional<std::vector<std::uint8_t>> read(std::string_view name) const = 0;
};

// The files of the resident archive, which must outlive it. Those whose names are not known are asked for by the hash
// under which the archive lists them: "_unnamed/48533c4e.gfx".
class ResidentSource final : public Source {
public:
    explicit ResidentSource(const qv_assets::ark::ArkSource& archive) : archive_(archive) {}

    std::optional<std::vector<std::uint8_t>> read(std::string_view name) const override;

private:
    const qv_assets::ark::ArkSource& archive_;
};

// What is wrong with one of these files, in words that a player can pass on:
std::string fault_of(std::string_view name, std::string_view what);  // "ui/hud/hud.gfx: not in the archive"
std::string in_resident(std::string_view fault);                     // the same, behind "data/resident.ark: "

}  // namespace qv_frontend
