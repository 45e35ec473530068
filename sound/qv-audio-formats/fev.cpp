/*
 * Reads an event project front to back into a tree of plain structs, and answers questions about
 * it. The format has no table of offsets, so each `read_` function must consume exactly its own
 * bytes in file order, or everything behind it is misread. Failures gather in the one `Reader`:
 * its lists stop at the first, and `parse` hands it out at the end. Once the tree is read, `parse`
 * works out which envelope words carry a meaning. The queries walk the finished tree, and several
 * return pointers or views into it.
 */
#include "qv-audio-formats/fev.hpp"

#include <algorithm>
#include <set>
#include <tuple>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/fatal.hpp"

namespace qv_audio_formats {

namespace {

constexpr int deepest = 16;  // below the top of the category and group trees

template <std::size_t N>
std::array<std::uint32_t, N> words(Reader& in) {
    std::array<std::uint32_t, N> values;
    for (std::uint32_t& value : values) value = in.u32();
    return values;
}

template <std::size_t N>
std::array<std::uint8_t, N> raw(Reader& in) {
    // Starts as zeros, so bytes that the copy does not fill have a defined value.
    std::array<std::uint8_t, N> bytes{};
    std::ranges::copy(in.raw(N), bytes.begin());
    return bytes;
}

// Hands back even a count that is too large. The failure noted here keeps `Reader::list` from
// reading its first element.
std::uint32_t limit(Reader& in, std::uint32_t count, std::uint32_t most, std::string_view what) {
    in.expect(count <= most, "{} count {} at {:#x}", what, count, in.position());
    return count;
}

FevBank read_bank(Reader& in) {
    FevBank bank;
    bank.words = words<2>(in);
    bank.value = in.u64();
    bank.name = in.string();
    return bank;
}

// The root has depth 0, so 17 levels are accepted. One level further the failure is noted, and the
// list of children then stays empty, which ends the recursion.
Category read_category(Reader& in, int depth) {
    in.expect(depth <= deepest, "category tree too deep");
    Category category;
    category.name = in.string();
    for (float& value : category.values) value = in.f32();
    category.words = words<2>(in);
    category.children = in.list(in.u32(), [&](Reader& r) { return read_category(r, depth + 1); });
    return category;
}

SoundInstance read_instance(Reader& in) {
    SoundInstance instance;
    // An instance takes 58 bytes in the file: this index and the 56 bytes that the accessors of
    // SoundInstance pick from.
    instance.sound_def = in.u16();
    instance.data = raw<56>(in);
    return instance;
}

Envelope read_envelope(Reader& in) {
    Envelope envelope;
    envelope.value = in.f32();
    envelope.name = in.string_or_empty();
    for (int i = 0; i < 3; ++i) envelope.words[i] = in.u32();
    envelope.points = in.list(limit(in, in.u32(), 4096, "envelope point"), [](Reader& r) {
        Envelope::Point point;
        point.x = r.f32();
        point.y = r.f32();
        point.word = r.u32();
        return point;
    });
    // The words behind the points continue the same array, so that Envelope::Meaning can address
    // all five by one index.
    for (int i = 3; i < 5; ++i) envelope.words[i] = in.u32();
    return envelope;
}

Layer read_layer(Reader& in) {
    // A layer without a parameter has this index in the file, and `parameter` then stays empty.
    constexpr std::uint16_t none = 0xFFFF;
    Layer layer;
    for (std::uint16_t& word : layer.words) word = in.u16();
    if (const std::uint16_t parameter = in.u16(); parameter != none) layer.parameter = parameter;
    // Both counts stand before the first instance, so they are read before either list.
    const std::uint16_t instances = in.u16(), envelopes = in.u16();
    layer.instances = in.list(instances, read_instance);
    layer.envelopes = in.list(envelopes, read_envelope);
    return layer;
}

EventParam read_param(Reader& in) {
    EventParam param;
    param.name = in.string();
    for (float& value : param.values) value = in.f32();
    param.word = in.u32();
    param.value = in.f32();
    param.last_words = words<2>(in);
    return param;
}

EventProperty read_property(Reader& in) {
    EventProperty property;
    property.name = in.string();
    property.word = in.u32();
    property.value = in.f32();
    return property;
}

Event read_event(Reader& in) {
    const std::uint64_t start = in.position();
    const std::uint32_t kind = in.u32();
    // The position was taken before the kind was read, so the message points at the kind itself.
    in.expect(kind == Event::simple || kind == Event::complex, "event kind {:#x} at {:#x}", kind, start);
    Event event;
    event.kind = static_cast<Event::Kind>(kind);
    event.name = in.string();
    event.id = raw<16>(in);
    // Has to be read before the layers, because their number is the last of these 34 words.
    event.props.words = words<34>(in);
    if (event.kind == Event::simple) {
        event.single = read_instance(in);
    } else {
        event.layers = in.list(limit(in, event.props.layer_count(), 64, "layer"), read_layer);
        event.params = in.list(limit(in, in.u32(), 256, "parameter"), read_param);
        event.properties = in.list(limit(in, in.u32(), 256, "property"), read_property);
    }
    // A fixed word in front of the category. Anything else here shows that the reading has lost
    // its place in the event.
    in.expect(in.u32() == 1, "event {}: word before the category is not 1", event.name);
    event.category = in.string();
    return event;
}

EventGroup read_group(Reader& in, int depth) {
    in.expect(depth <= deepest, "group tree too deep");
    EventGroup group;
    group.name = in.string();
    group.word = in.u32();
    // The number of sub-groups comes first, yet the events stand before the sub-groups. The order
    // of the two lists below is that of the file.
    const std::uint32_t groups = in.u32(), events = in.u32();
    group.events = in.list(events, read_event);
    group.groups = in.list(groups, [&](Reader& r) { return read_group(r, depth + 1); });
    return group;
}

SoundDef read_sound_def(Reader& in) {
    SoundDef definition;
    definition.name = in.string();
    definition.word = in.u32();
    definition.waves = in.list(in.u32(), [&](Reader& r) {
        const std::uint32_t kind = r.u32();
        Wave wave;
        wave.weight = r.u32();
        r.expect(kind <= Wave::silence, "wave type {} in sound definition {}", kind, definition.name);
        // Leaves before an unknown kind is cast to the enum, and before the fields that depend on
        // the kind are read.
        if (!r.ok()) return wave;
        wave.kind = static_cast<Wave::Kind>(kind);
        // A sample brings two texts and two words, a tone a word and a float. Silence has nothing
        // after its weight.
        if (wave.kind == Wave::sample) {
            wave.file = r.string();
            wave.bank = r.string();
            wave.index = r.u32();
            wave.word = r.u32();
        } else if (wave.kind == Wave::tone) {
            const std::uint32_t word = r.u32();
            wave.values = {word, r.f32()};
        }
        return wave;
    });
    return definition;
}

Reverb read_reverb(Reader& in) {
    Reverb reverb;
    reverb.name = in.string();
    reverb.words = words<33>(in);
    return reverb;
}

Chunk read_chunk(Reader& in) {
    constexpr std::uint32_t head_size = 8;  // counted in the chunk's size
    const std::uint64_t start = in.position();
    const std::uint32_t size = in.u32();
    in.expect(size >= head_size, "chunk of size {} at {:#x}", size, start);
    Chunk chunk;
    chunk.tag = in.u32();
    // The size counts the head, so a chunk of size 24 has 16 bytes of data. After a failure 0 is
    // asked for instead, since a size below 8 would wrap round to a huge number in the
    // subtraction.
    const auto data = in.raw(in.ok() ? size - head_size : 0);
    chunk.data.assign(data.begin(), data.end());
    return chunk;
}

// The offset counts from the start of `data`, behind the index of the definition. Offset and size
// of T together must stay within 56 bytes.
template <typename T>
T load(const SoundInstance& instance, std::size_t offset) {
    return qv_base::load_little_endian<T>(instance.data.data() + offset);
}

void add_events(const EventGroup& group, const std::string& prefix,
                std::vector<std::pair<std::string, const Event*>>& events) {
    // Ends in a slash, so a sub-group can append its own name to it: "Cars/" and "Engine" give
    // "Cars/Engine/".
    const std::string path = prefix + group.name + "/";
    for (const Event& event : group.events) events.emplace_back(path + event.name, &event);
    for (const EventGroup& sub_group : group.groups) add_events(sub_group, path, events);
}

std::size_t count_events(const EventGroup& group) {
    std::size_t count = group.events.size();
    for (const EventGroup& sub_group : group.groups) count += count_events(sub_group);
    return count;
}

// The views refer to the names inside the categories and last only as long as those.
void add_names(const Category& category, std::vector<std::string_view>& names) {
    names.push_back(category.name);
    for (const Category& child : category.children) add_names(child, names);
}

}  // namespace

// The kind is the word in which the known kinds occur most. The parameter's is the one that most often names one of the
// event's parameters, and not always the same.
Envelope::Meaning Envelope::Meaning::of(std::span<const Fev> projects) {
    // What is counted for one of the five word positions: how often it holds a known kind, how
    // often it could be an index into the event's parameters, and which different indexes it held.
    struct Use {
        std::size_t kinds = 0, parameters = 0;
        std::set<std::uint32_t> named;
    };
    std::array<Use, std::tuple_size_v<decltype(Envelope::words)>> uses;
    const auto look_at = [&](const Event& event, const Envelope& envelope) {
        for (std::size_t i = 0; i < uses.size(); ++i) {
            const std::uint32_t word = envelope.words[i];
            if (word == Envelope::volume || word == Envelope::pitch) ++uses[i].kinds;
            // Only a word below the number of parameters can name one. In an event with 3
            // parameters these are 0, 1 and 2.
            if (word >= event.params.size()) continue;
            ++uses[i].parameters;
            uses[i].named.insert(word);
        }
    };
    for (const Fev& project : projects)
        for (const auto& [path, event] : project.events())
            for (const Layer& layer : event->layers)
                for (const Envelope& envelope : layer.envelopes) look_at(*event, envelope);

    Meaning meaning;
    // Only a greater count replaces the choice, so without any evidence the default position
    // stays.
    for (std::size_t i = 0; i < uses.size(); ++i)
        if (uses[i].kinds > uses[meaning.kind].kinds) meaning.kind = i;
    // Uses are multiplied by the number of different parameters named, so that a word that is
    // nearly constant does not win. Ten uses of index 0 alone give 10, while six uses spread over
    // three parameters give 18. The position of the kind counts as 0, so `meaning.kind` must be
    // settled first.
    const auto fitness = [&](std::size_t i) {
        return i == meaning.kind ? 0 : uses[i].parameters * uses[i].named.size();
    };
    for (std::size_t i = 0; i < uses.size(); ++i)
        if (fitness(i) > fitness(meaning.parameter)) meaning.parameter = i;
    return meaning;
}

Result<Fev> Fev::parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    in.expect(qv_base::text_of(in.raw(4)) == "FEV1", "not a FEV1 file");
    Fev project;
    project.data_len = file.size();
    project.header = words<3>(in);
    project.name = in.string();
    project.banks = in.list(in.u32(), read_bank);
    // The root category stands in the file without a count in front of it.
    project.categories = {read_category(in, 0)};
    project.groups = in.list(in.u32(), [](Reader& r) { return read_group(r, 0); });
    project.records = in.list(in.u32(), raw<64>);
    project.sound_defs = in.list(in.u32(), read_sound_def);
    project.reverbs = in.list(in.u32(), read_reverb);
    while (in.ok() && in.remaining() > 0) project.chunks.push_back(read_chunk(in));
    // Judged from this project alone. Envelope::Meaning::of takes a span, so a caller with several
    // projects can judge from them together.
    project.envelope_words = Envelope::Meaning::of({&project, 1});
    return in.result(std::move(project));
}

// The pointers hold only while the events stay where they are: changing `groups` or an `events`
// list can leave them dangling.
std::vector<std::pair<std::string, const Event*>> Fev::events() const {
    std::vector<std::pair<std::string, const Event*>> events;
    for (const EventGroup& group : groups) add_events(group, "", events);
    return events;
}

std::vector<std::string> Fev::event_paths() const {
    std::vector<std::string> paths;
    // The list of events is a temporary of this loop, so its paths can be moved out.
    for (auto& [path, event] : events()) paths.push_back(std::move(path));
    return paths;
}

// The same number as the size of `events()`, without building the paths.
std::size_t Fev::event_count() const {
    std::size_t count = 0;
    for (const EventGroup& group : groups) count += count_events(group);
    return count;
}

std::vector<std::string_view> Fev::category_names() const {
    std::vector<std::string_view> names;
    for (const Category& category : categories) add_names(category, names);
    return names;
}

std::optional<std::pair<std::uint32_t, std::uint32_t>> Fev::compression_settings() const {
    constexpr std::uint32_t comp = 0x706D6F63;  // "comp"
    const auto chunk = std::ranges::find(chunks, comp, &Chunk::tag);
    // The data is expected to be four bytes that are not looked at, then "sett", then the two
    // numbers at offsets 8 and 12. A chunk of another size counts as having no settings.
    if (chunk == chunks.end() || chunk->data.size() != 16) return std::nullopt;
    const std::span data(chunk->data);
    if (qv_base::text_of(data.subspan(4, 4)) != "sett") return std::nullopt;
    return std::pair(qv_base::load_u32(data.data() + 8), qv_base::load_u32(data.data() + 12));
}

// This and the following accessors decode `data` on each call. The offsets are fixed by the
// format, and the furthest value, the second crossfade, ends at byte 48.
float SoundInstance::start() const {
    return load<float>(*this, 0);
}
float SoundInstance::length() const {
    return load<float>(*this, 4);
}
std::uint32_t SoundInstance::loop_mode() const {
    return load<std::uint32_t>(*this, 12);
}
float SoundInstance::fine_tune() const {
    return load<float>(*this, 24);
}
float SoundInstance::volume() const {
    return load<float>(*this, 36);
}
std::pair<float, float> SoundInstance::crossfade() const {
    return {load<float>(*this, 40), load<float>(*this, 44)};
}

std::vector<std::string_view> Event::param_names() const {
    std::vector<std::string_view> names;
    for (const EventParam& param : params) names.push_back(param.name);
    return names;
}

// Goes by what is there and not by `kind`. The pointers lead into this event and must not outlive
// it or a change of its layers.
std::vector<const SoundInstance*> Event::sounds() const {
    std::vector<const SoundInstance*> sounds;
    if (single) sounds.push_back(&*single);
    for (const Layer& layer : layers)
        for (const SoundInstance& instance : layer.instances) sounds.push_back(&instance);
    return sounds;
}

// In the order of `sounds()`, with a definition listed again for each instance that uses it.
std::vector<std::uint16_t> Event::sound_def_refs() const {
    std::vector<std::uint16_t> references;
    for (const SoundInstance* sound : sounds()) references.push_back(sound->sound_def);
    return references;
}

// Of several properties with the same name the first one counts, unlike in engine_states::find.
std::optional<float> Event::property(std::string_view property_name) const {
    const auto found = std::ranges::find(properties, property_name, &EventProperty::name);
    return found == properties.end() ? std::nullopt : std::optional(found->value);
}

// The words are stored as integers, and this reads the bits of one as a float. The index runs from
// 0 to 32.
float Reverb::f(std::size_t index) const {
    return std::bit_cast<float>(qv_base::at(words, index, "reverb word"));
}

}  // namespace qv_audio_formats
