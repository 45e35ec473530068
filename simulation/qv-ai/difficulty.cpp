/*
 * Reads difficulty texts into a DifficultySetting. apply() parses the text and offers its entries,
 * in their order, to DifficultySetting::set(), which decides whether name and value fit; load()
 * starts from the defaults, and load_numbered() first fetches one of the named files from the
 * archive.
 */
#include "qv-ai/difficulty.hpp"

#include <iterator>
#include <utility>

#include "qv-assets/params.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/text.hpp"

namespace qv_ai {

difficulty::Loaded difficulty::apply(DifficultySetting settings, std::string_view text) {
    auto params = qv_assets::params::parse(text, qv_assets::params::Reading::AsMeant);
    // Begins with what the parser refused; the loop adds the entries that set() turns down.
    Loaded loaded = {std::move(settings), std::move(params.refused)};
    for (const auto& entry : params.entries) {
        if (loaded.settings.set(entry.display_name(), entry.value)) {
            // Counts entries, not fields: a name that comes twice counts twice.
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

std::expected<DifficultySetting, std::string> difficulty::load_numbered(const qv_assets::ark::ArkSource& resident,
                                                                        std::uint64_t number) {
    constexpr const char* names[] = {"001default", "002hardestppsc", "003hardest", "champ", "elimination"};
    if (number >= std::size(names)) return std::unexpected("difficulty file out of range");
    const std::string path = "gamelogic/difficultymodifiers/" + std::string(names[number]) + ".params";
    const auto* entry = qv_assets::ark::find(resident.entries(), qv_base::path_hash(path));
    const auto file = entry ? resident.read(*entry) : std::nullopt;
    // An empty file is an error too, or it would pass for a full set of defaults.
    if (!file || file->empty()) return std::unexpected("no difficulty file");
    // The text is converted from Latin-1 before parsing. Refused entries are dropped here; call
    // load() to see them.
    return load(qv_base::from_latin1(qv_base::text_of(*file))).settings;
}

}  // namespace qv_ai
