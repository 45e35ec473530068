#include "qv-ai/difficulty.hpp"

#include <utility>

#include "qv-ai/params.hpp"

namespace qv_ai {

difficulty::Loaded difficulty::apply(DifficultySetting settings, std::string_view text) {
    Loaded loaded = {std::move(settings)};
    for (const auto& entry : params::parse(text)) {
        if (loaded.settings.set(entry.display_name(), entry.value)) {
            ++loaded.applied;
        } else {
            loaded.refused.emplace_back(entry.display_name());
        }
    }
    return loaded;
}

difficulty::Loaded difficulty::load(std::string_view text) {
    return apply({}, text);
}

}  // namespace qv_ai
