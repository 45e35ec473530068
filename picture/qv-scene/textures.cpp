/*
 * Finds a race's textures by name hash and reads their DDS files on demand. Construction fills one
 * index, from the tables of the resident containers and then from the level's manifest. A lookup
 * leads from there either to a place in a container, which is read whole once and kept, or to an
 * entry of the streamed sectors, which is read again on each call. ScopedTextures puts a single
 * resident container in front of that.
 */
#include "qv-scene/textures.hpp"

#include <algorithm>
#include <limits>
#include <utility>

#include "qv-assets/level.hpp"
#include "qv-assets/texture.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-level/description.hpp"
#include "qv-level/names.hpp"

namespace qv_scene {
namespace {

using qv_assets::ark::ArkEntry;
using qv_assets::ark::ArkSource;
using qv_level::description::fetch;

// The start of a texture container: a header, then a record for each texture.
constexpr std::uint32_t header_size = 40;
constexpr std::uint32_t count_at = 16;
constexpr std::uint32_t record_size = 64;
constexpr std::uint32_t name_hash_at = 4;  // in the record

// The names of a container's textures, read from its table alone.
std::vector<std::uint32_t> names_in(const ArkSource& archive, const ArkEntry& entry) {
    const auto header = archive.head(entry, header_size);
    // head() may return fewer bytes than asked for, so the size is checked before the count is
    // read from bytes 16 to 19.
    if (!header || qv_assets::ark::sniff(*header) != qv_assets::ark::Kind::Sxet || header->size() < count_at + 4)
        return {};
    // In 64 bits, since the count comes from the file and 64 times a large one would overflow 32.
    // Three textures take 40 + 192 = 232 bytes.
    const std::uint64_t table_size = std::uint64_t{qv_base::load_u32(header->data() + count_at)} * record_size;
    constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
    const auto table = archive.head(entry, static_cast<std::uint32_t>(std::min(header_size + table_size, most)));
    if (!table) return {};
    std::vector<std::uint32_t> names;
    // The table may be shorter than its count claims. With three records promised but only 110
    // bytes there, the hash at 44 is read, and the next would end at 112, so the loop stops after
    // one name.
    for (std::uint64_t at = header_size; at < header_size + table_size && at + name_hash_at + 4 <= table->size();
         at += record_size) {
        names.push_back(qv_base::load_u32(table->data() + at + name_hash_at));
    }
    return names;
}

}  // namespace

std::optional<TextureContainer> TextureContainer::read(const ArkSource& archive, std::uint32_t entry_hash) {
    auto file = fetch(archive, entry_hash);
    if (!file) return std::nullopt;
    auto textures = qv_assets::texture::Sxet::parse(*file);
    if (!textures) return std::nullopt;
    // dds() goes by start and end offsets, so moving the bytes does no harm.
    return TextureContainer{std::move(*file), std::move(*textures)};
}

std::optional<std::vector<std::uint8_t>> TextureContainer::dds(std::size_t index) const {
    // A record may have no image. The range check also catches what index_of() returns for an
    // unknown name.
    if (index >= textures.entry_image.size() || !textures.entry_image[index]) return std::nullopt;
    const auto [start, end] = textures.images[*textures.entry_image[index]];
    return std::vector(file.begin() + static_cast<std::ptrdiff_t>(start),
                       file.begin() + static_cast<std::ptrdiff_t>(end));
}

std::optional<std::vector<std::uint8_t>> TextureContainer::dds_named(std::uint32_t name_hash) const {
    return dds(index_of(name_hash));
}

// A record without an image counts as absent, so this agrees with dds_named() but copies no bytes.
bool TextureContainer::has(std::uint32_t name_hash) const {
    const std::size_t index = index_of(name_hash);
    return index < textures.entry_image.size() && textures.entry_image[index];
}

// Of several records with the same hash the first one counts.
std::size_t TextureContainer::index_of(std::uint32_t name_hash) const {
    const auto named = std::ranges::find(textures.entries, name_hash, &qv_assets::texture::SxetEntry::identifier);
    return static_cast<std::size_t>(named - textures.entries.begin());
}

Textures::Textures(const qv_level::RaceArchives& archives) : archives_(archives) {
    // This order matters: the first step only adds names that are new, the second overwrites, and
    // so the level's textures win.
    index_resident();
    index_level();
}

void Textures::index_resident() {
    for (const ArkEntry& entry : archives_.resident->entries()) {
        if (entry.stored == 0) continue;
        std::size_t index = 0;
        for (const std::uint32_t name : names_in(*archives_.resident, entry)) {
            // index++ runs even when the name is already taken, so it stays the record's place in
            // the table: if the first name is known, the second still gets index 1.
            index_.try_emplace(name, Location{true, true, entry.hash, index++});  // the first container keeps it
        }
    }
}

void Textures::index_level() {
    const auto manifest =
        qv_assets::level::Manifest::build(*archives_.level, *archives_.static_sectors, *archives_.stream_sectors);
    for (const qv_assets::level::TextureRef& texture : manifest.textures) {
        // A streamed entry is preferred to the image in the container. A texture that has neither
        // leaves a resident one of the same name in place.
        if (texture.stream_bin) {
            index_[texture.words.identifier] = {.entry_hash = *texture.stream_bin};
        } else if (texture.image) {
            index_[texture.words.identifier] = {
                .in_container = true, .entry_hash = texture.container, .index = texture.entry};
        }
    }
}

std::shared_ptr<const TextureContainer> Textures::container(bool resident, std::uint32_t entry_hash) {
    // This puts a null pointer in the map before anything is read. When reading fails the null
    // stays, and later calls return it without another attempt. The flag is part of the key
    // because the same hash may occur in both archives. Nothing here is locked, so calls from
    // several threads need a lock outside.
    const auto [known, is_new] = containers_.try_emplace({resident, entry_hash});
    if (!is_new) return known->second;
    auto read = TextureContainer::read(resident ? *archives_.resident : *archives_.level, entry_hash);
    if (read) known->second = std::make_shared<const TextureContainer>(std::move(*read));
    return known->second;
}

std::optional<std::vector<std::uint8_t>> Textures::dds(std::uint32_t name_hash) {
    const auto found = index_.find(name_hash);
    if (found == index_.end()) return std::nullopt;
    const Location& at = found->second;
    if (at.in_container) {
        const auto textures = container(at.resident, at.entry_hash);
        return textures ? textures->dds(at.index) : std::nullopt;
    }
    constexpr std::ptrdiff_t size_field = 4;  // bytes in front of the image
    auto file = fetch(*archives_.stream_sectors, at.entry_hash);
    // Without this check, erasing from a shorter file would run past its end.
    if (!file || file->size() < size_field) return std::nullopt;
    file->erase(file->begin(), file->begin() + size_field);
    return file;
}

ScopedTextures::ScopedTextures(Textures& textures, std::string_view container_path)
    : textures_(textures), container_(qv_level::names::hash(container_path)) {}

// The container is read at the first lookup, not on construction. uploaded() keeps its null
// default here: the shared copies are keyed by name alone, and this picture may differ from the
// one that Textures finds under the same name.
std::optional<std::vector<std::uint8_t>> ScopedTextures::dds(std::uint32_t name_hash) {
    constexpr bool resident = true;
    if (const auto container = textures_.container(resident, container_)) {
        if (auto file = container->dds_named(name_hash)) return file;
    }
    return textures_.dds(name_hash);
}

}  // namespace qv_scene
