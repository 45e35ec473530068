/*
 * Moves the items of a loaded layer and renews the pictures on them. A new selection goes through
 * retarget, which starts the moves; advance then carries them on, and is_at_rest turns true once
 * they have arrived, unless some model spins.
 */
#include "qv-menu/layer.hpp"

#include <algorithm>

#include "qv-base/debug.hpp"
#include "qv-menu/cards.hpp"
#include "qv-menu/textures.hpp"

namespace qv_menu {

std::string debug(const Stats::Swapped& swap) {
    return qv_base::debug(std::tuple(swap.model, swap.texture, swap.found));
}

// Failures are all counted, but only the first one over all models keeps its text.
void Stats::add(const LoadedModel& model) {
    const auto& failures = model.report.failures;
    if (!first_error && !failures.empty()) first_error = failures.front();
    ++models;
    draws += model.report.drawn;
    build_errors += failures.size();
    missing_textures += model.missing_textures;
}

bool Item::shows_entry() const {
    return instance.slot && std::ranges::any_of(swaps, [](const TextureSwap& one) { return is_entry_movie(one.swap); });
}

void Layer3d::retarget(std::span<const Inst> instances) {
    for (Item& item : items) {
        if (!item.instance.slot) continue;
        const auto place = std::ranges::find(instances, item.instance.slot, &Inst::slot);
        item.hidden = place == instances.end() || place->hidden;
        // The start is where the item stands now, so a move that is broken off halfway turns
        // without a jump. Hidden items keep their old move and set out from there when they are
        // seen again.
        if (!item.hidden) item.move = {item.move.world(), place->world, 0};
    }
}

void Layer3d::advance(float seconds) {
    constexpr float moves_per_second = 4;
    // Progress may run past 1, since Move::world clamps it.
    for (Item& item : items) item.move.progress += moves_per_second * seconds;
}

bool Layer3d::is_at_rest() const {
    return std::ranges::none_of(items, [](const Item& item) { return item.move.progress < 1 || item.is_spinning(); });
}

void Layer3d::refeed(const CardFeed& feed) {
    for (Item& item : items) {
        for (const auto& [texture, swap] : item.swaps) {
            const auto picture = feed(item.instance, swap);
            if (!picture) continue;
            item.scene.overwrite_texture(texture, picture->width, picture->height, bgra_from_rgba(picture->rgba));
        }
    }
}

}  // namespace qv_menu
