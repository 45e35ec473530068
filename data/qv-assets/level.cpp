/*
 * Goes through the three archives of a level and gathers their models, textures and stray streams
 * into one Manifest. Builder does the work in a fixed order: the models give the hashes of their
 * companion entries, which the sorting of the streams needs, and the streamed images found there
 * are handed out once the textures are known. Whole entries are read through EntryReader, which
 * limits how much is read in total, while streams and the kinds of textures are told from a few
 * bytes at the head. An entry that fails does not stop the rest.
 */
#include "qv-assets/level.hpp"

#include <algorithm>

namespace qv_assets::level {

namespace {

using ark::ArkEntry;
using ark::ArkSource;

std::optional<qv_math::Aabb> box_around(const std::vector<model::Bound>& bounds) {
    if (bounds.empty()) return std::nullopt;
    qv_math::Aabb whole = bounds.front().box;
    for (const model::Bound& bound : bounds) whole = model::unite(whole, bound.box);
    return whole;
}

// Reads whole entries, as long as they can have found room in their archive. Honest contents are stored once, or a few
// times under other names; a table whose thousands of entries all name the same bytes would fill the memory.
class EntryReader {
public:
    explicit EntryReader(const ArkSource& archive) : archive_(archive) {}

    // Nothing when the archive cannot give the entry or the limit is reached. The limit is four
    // times the furthest end known. If every entry names the same 1000 bytes at offset 0, four
    // reads reach 4000 and the fifth is refused.
    std::optional<std::vector<std::uint8_t>> read(const ArkEntry& entry) {
        constexpr std::uint64_t most_names_for_the_same = 4;
        const std::uint64_t end = std::uint64_t{entry.offset} + entry.stored;
        if (bytes_read_ + entry.stored > most_names_for_the_same * std::max(archive_end_, end)) return std::nullopt;
        auto contents = archive_.read(entry);
        if (!contents) return std::nullopt;
        // Counted only after a successful read, so an entry with an invented offset far away does
        // not raise the limit for those after it.
        bytes_read_ += entry.stored;
        archive_end_ = std::max(archive_end_, end);
        return contents;
    }

private:
    const ArkSource& archive_;
    std::uint64_t bytes_read_ = 0;
    std::uint64_t archive_end_ = 0;  // as far as entries could be read
};

// Serves for one run, which moves the manifest out. The three sources are held by reference and
// must outlive it.
class Builder {
public:
    Builder(const ArkSource& textures, const ArkSource& models, const ArkSource& streams)
        : textures_(textures), models_(models), streams_(streams) {}

    // The streams can only be sorted after the models have filled companions_, and the last step
    // needs both streamed_images_ and second_halves_.
    Manifest run() {
        find_models();
        sort_streams();
        find_textures();
        give_textures_their_streams();
        return std::move(manifest_);
    }

private:
    void find_models();
    void sort_streams();
    void find_textures();
    void add_container(const ArkEntry& entry, EntryReader& reader);
    void give_textures_their_streams();

    const ArkSource& textures_;
    const ArkSource& models_;
    const ArkSource& streams_;

    Manifest manifest_;
    std::set<std::uint32_t> companions_;          // entries that hold a model's buffers
    std::vector<std::uint32_t> streamed_images_;  // in table order
    std::vector<std::size_t> second_halves_;      // textures that want one of those, by their place in the manifest
};

// Empty and unreadable entries leave no trace; those that are read but do not parse are listed in
// the failures.
void Builder::find_models() {
    EntryReader reader(models_);
    for (const ArkEntry& entry : models_.entries()) {
        const auto contents = entry.stored > 0 ? reader.read(entry) : std::nullopt;
        if (!contents) continue;
        const auto parsed = model::Model::parse(*contents);
        if (!parsed) {
            manifest_.failures.emplace_back(entry.hash, parsed.error().text());
            continue;
        }
        ModelRef found = {.hash = entry.hash,
                          .location = parsed->stream_loc(*contents),
                          .bounds = box_around(parsed->bounds),
                          .materials = {},
                          .passes = {},
                          .node_count = parsed->nodes.size()};
        const std::uint32_t companion = ark::stream_hash(entry.hash);
        // Noted for every model that parses, even one whose buffers lie elsewhere, so that its
        // companion is not called a stray.
        companions_.insert(companion);
        found.companion_exists = found.location.where == model::StreamLocation::Where::Companion &&
                                 ark::find(streams_.entries(), companion) != nullptr;
        for (const model::Bound& bound : parsed->bounds) {
            for (const model::PassRecord& pass : bound.passes) {
                // The sets keep each pass and material once, however many groups use it.
                found.passes.insert(pass.pass);
                for (const model::Member& member : pass.members) found.materials.insert(member.material);
            }
        }
        manifest_.models.push_back(std::move(found));
    }
}

// A streamed image is a DDS file behind its length. What begins like a model's companion, with 0, its size and 0, is no
// stray even when no model asks for it.
void Builder::sort_streams() {
    constexpr std::uint32_t head_size = 12;
    for (const ArkEntry& entry : streams_.entries()) {
        if (entry.stored == 0) continue;
        // A head that cannot be read becomes an empty one. Such an entry matches neither pattern
        // below and is a stray unless a model claims it.
        const auto head = streams_.head(entry, head_size).value_or(std::vector<std::uint8_t>());
        if (head.size() >= 8 && qv_base::text_of(head).substr(4, 4) == "DDS ") {
            streamed_images_.push_back(entry.hash);
            continue;
        }
        // The size is tested first, because the words at 0 and 8 exist only in a full head of 12
        // bytes.
        const bool looks_like_companion =
            head.size() == head_size && qv_base::load_u32(head.data()) == 0 && qv_base::load_u32(&head[8]) == 0;
        if (!companions_.contains(entry.hash) && !looks_like_companion) manifest_.stray.push_back(entry.hash);
    }
}

// The kind is recorded for each entry whose head can be read, but only texture containers are read
// whole.
void Builder::find_textures() {
    constexpr std::uint32_t head_size = 64;
    EntryReader reader(textures_);
    for (const ArkEntry& entry : textures_.entries()) {
        const auto head = entry.stored > 0 ? textures_.head(entry, head_size) : std::nullopt;
        if (!head) continue;
        const ark::Kind kind = ark::sniff(*head);
        manifest_.kinds.emplace_back(entry.hash, kind);
        if (kind == ark::Kind::Sxet) add_container(entry, reader);
    }
}

// A container that cannot be read or parsed adds no textures, though its kind is already in the
// manifest.
void Builder::add_container(const ArkEntry& entry, EntryReader& reader) {
    const auto contents = reader.read(entry);
    if (!contents) return;
    auto sxet = texture::Sxet::parse(*contents);
    if (!sxet) return;
    std::vector<qv_base::SharedText> names;
    for (auto& [word, name] : sxet->names) names.emplace_back(std::move(name));
    for (std::size_t i = 0; i < sxet->entries.size(); ++i) {
        const auto image = sxet->entry_image[i];
        // An image may have no name in the list; the texture is then kept without one.
        const bool has_name = image && *image < names.size();
        // The size before the push is the position that this texture is about to get.
        if (sxet->is_streamed_half(i)) second_halves_.push_back(manifest_.textures.size());
        manifest_.textures.push_back({.container = entry.hash,
                                      .entry = static_cast<std::uint32_t>(i),
                                      .words = sxet->entries[i],
                                      .image = image,
                                      .name = has_name ? std::optional(names[*image]) : std::nullopt,
                                      .stream_bin = {}});
    }
}

// Nothing names a streamed image; they come in the order of the textures that want them.
void Builder::give_textures_their_streams() {
    for (std::size_t k = 0; k < second_halves_.size(); ++k) {
        TextureRef& texture = manifest_.textures[second_halves_[k]];
        // The name is taken from the texture just before it in the manifest, so the order in which
        // add_container pushes them matters.
        texture.name = manifest_.textures[second_halves_[k] - 1].name;
        // With three such textures and two images, the third gets a name but no stream, and the
        // mismatch is reported below.
        if (k < streamed_images_.size()) texture.stream_bin = streamed_images_[k];
    }
    // Streamed images that no texture wants at all do not count as a mismatch.
    manifest_.halves_mismatch = !second_halves_.empty() && second_halves_.size() != streamed_images_.size();
}

}  // namespace

Manifest Manifest::build(const ArkSource& textures, const ArkSource& models, const ArkSource& streams) {
    return Builder(textures, models, streams).run();
}

}  // namespace qv_assets::level
