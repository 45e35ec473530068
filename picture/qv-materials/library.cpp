/*
 * Gathers the material records of an archive and makes them findable by hash or name. Each entry
 * is recognised by its first bytes, parsed by its kind and then filed: the parsed record goes into
 * a vector, and maps note its place as a pair of indices. Indices stay right while the vectors
 * grow, whereas the pointers that the lookups hand out do not, so all adding has to come before
 * the first lookup. For shaders and schemas the first of a name keeps its place; for materials all
 * places are kept, in order.
 */
#include "qv-materials/library.hpp"

#include <algorithm>

namespace qv_materials {

namespace {

// The kinds of material records are the first in the archives' own list of kinds.
std::optional<Library::Kind> record_kind(std::span<const std::uint8_t> start) {
    switch (qv_assets::ark::sniff(start)) {
        case qv_assets::ark::Kind::Irds:
            return Library::Kind::Irds;
        case qv_assets::ark::Kind::Rdhs:
            return Library::Kind::Rdhs;
        case qv_assets::ark::Kind::Cxf:
            return Library::Kind::Cxf;
        default:
            return std::nullopt;
    }
}

// A shader's name with its first letter replaced by the variant's last digit, if that letter is a single byte.
std::string variant_name(std::string_view name, std::uint8_t variant) {
    // Variant 13 turns "0wall" into "3wall", and variant 10 gives "0wall" back. An empty name
    // stays empty.
    std::string changed(name);
    // In UTF-8 the second and later bytes of a letter have 10 as their top bits. When the second
    // byte of the name is such a byte, replacing the first alone would leave broken text.
    const auto continues_a_letter = [](char c) { return (static_cast<std::uint8_t>(c) & 0xC0) == 0x80; };
    const bool is_replaceable = name.size() == 1 || (name.size() > 1 && !continues_a_letter(name[1]));
    if (is_replaceable) changed[0] = static_cast<char>('0' + variant % 10);
    return changed;
}

}  // namespace

Library Library::from_ark(const qv_assets::ark::ArkSource& archive) {
    constexpr std::uint32_t telling_bytes = 16;
    Library library;
    for (const qv_assets::ark::ArkEntry& entry : archive.entries()) {
        if (entry.stored == 0) continue;
        // The first bytes are enough to tell the kind, so entries of other kinds are never read
        // whole.
        const auto start = archive.head(entry, telling_bytes);
        if (!start) continue;
        const auto kind = record_kind(*start);
        if (!kind) continue;
        if (auto bytes = archive.read(entry)) library.add(*kind, entry.hash, std::move(*bytes));
    }
    return library;
}

// A Cxf keeps its bytes and so takes them over. The other two parsers only look at them through a
// span and copy out what they need.
void Library::add(Kind kind, std::uint32_t entry, std::vector<std::uint8_t> bytes) {
    // The type of the parsed record picks the overload of file(). A failed parse files nothing and
    // leaves a note with the entry's hash instead.
    const auto file_or_note = [&](auto record) {
        if (record) {
            file(std::move(*record));
        } else {
            errors.push_back({entry, kind, record.error().text()});
        }
    };
    switch (kind) {
        case Kind::Irds:
            return file_or_note(irds::Irds::parse(bytes));
        case Kind::Rdhs:
            return file_or_note(rdhs::Rdhs::parse(bytes));
        case Kind::Cxf:
            return file_or_note(cxf::Cxf::parse(std::move(bytes)));
    }
}

// The record is stored before its materials are looked at, because the first one with the same
// hash may lie in this very record and is reached through `irds`.
void Library::file(irds::Irds added) {
    irds.push_back(std::move(added));
    const std::size_t i = irds.size() - 1;
    for (std::size_t j = 0; j < irds[i].records.size(); ++j) {
        const irds::Record& record = irds[i].records[j];
        std::vector<Place>& places = records[record.hash];
        if (!places.empty()) {
            const auto [first_i, first_j] = places.front();
            ++repeated_records;
            // The comparison is with the first of that hash, not with the one before. For A, B, A
            // under one hash there are two repeated records and one differing.
            if (irds[first_i].records[first_j] != record) ++differing_records;
        }
        places.push_back({i, j});
    }
}

void Library::file(rdhs::Rdhs added) {
    // The size is the index that the record is about to get, so the push has to come after this
    // loop. A name that is already there keeps its earlier place.
    for (std::size_t j = 0; j < added.blocks.size(); ++j) schemas.try_emplace(added.blocks[j].name, rdhs.size(), j);
    rdhs.push_back(std::move(added));
}

void Library::file(cxf::Cxf added) {
    cxf.push_back(std::move(added));
    const std::size_t i = cxf.size() - 1;
    for (std::size_t j = 0; j < cxf[i].blocks.size(); ++j) {
        const auto [entry, is_new] = shaders.try_emplace(cxf[i].blocks[j].name, i, j);
        if (is_new) continue;
        const auto [first_i, first_j] = entry->second;
        // These pointers serve only for the comparison; the next push into `cxf` may move what
        // they point to.
        const ShaderRef first = {&cxf[first_i], &cxf[first_i].blocks[first_j]}, second = {&cxf[i], &cxf[i].blocks[j]};
        // Only the code is compared, so shaders that differ just in their lists of constants count
        // as the same.
        const bool is_same = std::ranges::equal(first.vs_code(), second.vs_code()) &&
                             std::ranges::equal(first.ps_code(), second.ps_code());
        if (!is_same) ++differing_shaders;
    }
}

std::optional<Library::FoundShader> Library::shader(std::string_view name, std::uint8_t variant) const {
    auto found = shaders.find(variant_name(name, variant));
    const bool is_variant = found != shaders.end();
    // Without a variant the name is tried as it stands. If the name already begins with the wanted
    // digit, the first search finds it and it counts as the variant.
    if (!is_variant) found = shaders.find(name);
    if (found == shaders.end()) return std::nullopt;
    const auto [i, j] = found->second;
    return FoundShader{{&cxf[i], &cxf[i].blocks[j]}, is_variant};
}

const rdhs::Block* Library::schema(std::string_view name) const {
    const auto found = schemas.find(name);
    return found == schemas.end() ? nullptr : &rdhs[found->second.first].blocks[found->second.second];
}

const irds::Record* Library::record(std::uint32_t hash) const {
    const auto found = records.find(hash);
    if (found == records.end()) return nullptr;
    // There is a front, since file() puts a place into each list as soon as it creates it.
    const auto [i, j] = found->second.front();
    return &irds[i].records[j];
}

std::vector<const irds::Record*> Library::candidates(std::uint32_t hash) const {
    std::vector<const irds::Record*> all;
    if (const auto found = records.find(hash); found != records.end()) {
        for (const auto& [i, j] : found->second) all.push_back(&irds[i].records[j]);
    }
    return all;
}

}  // namespace qv_materials
