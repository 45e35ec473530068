#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-render/post.hpp"
#include "qv-world/tuning.hpp"

namespace qv_world {

// The settings of post-processing: those of a level, and what each of several states puts in their place.
class PostLooks {
public:
    // `database` may be null. Its groups begin with `root`. States replace no settings whose group begins with a text
    // of `skipped`.
    PostLooks(const tuning::Table& base, const tuning::Table* database, std::string_view root,
              std::span<const std::string_view> states, std::span<const std::string> skipped = {});

    struct Active {
        std::size_t state = 0;
        float weight = 0;  // 0 to 1
    };
    // Applies the states to the level's settings, one after the other. Nothing when a setting is missing that no
    // picture can do without.
    std::optional<qv_render::PostParams> blend(std::span<const Active> active) const;

    // Whether a state has settings of this group.
    static bool overwrites(const tuning::Table& database, std::string_view root, std::string_view state,
                           std::string_view group);

private:
    static constexpr std::size_t setting_count = 32;
    using Settings = std::array<std::optional<float>, setting_count>;

    Settings base_;
    std::vector<Settings> states_;
};

}  // namespace qv_world
