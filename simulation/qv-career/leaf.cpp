/*
 * Reads and writes leaves: runs of fields, each a 4-byte hash of its name followed directly by the
 * value. The bytes do not tell a value's type, so scan() asks for the kind of each tag and derives
 * the length from it; the schema built here gives the kinds for known names. Fields::of scans the
 * leaves of a node and decodes them into a list, which get() searches by hashed name. put() goes
 * the other way and appends one field.
 */
#include "qv-career/leaf.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"
#include "qv-career/hash.hpp"

namespace qv_career {

using leaf::Kind;
using leaf::Value;

// Counts from 0, so "Unlock{:02}" with 16 covers Unlock00 to Unlock15. fmt::runtime is needed
// because the format is a parameter and cannot be checked at compile time.
static void add_numbered(leaf::Schema& schema, Kind kind, std::string_view format, int count) {
    for (int i = 0; i < count; ++i) schema[hash::crc(fmt::format(fmt::runtime(format), i))] = kind;
}

// Only hashes are kept, so a name has to be spelled here exactly as it was hashed, odd spellings
// included. If a name is added twice, the later kind replaces the earlier.
static leaf::Schema build_schema() {
    static constexpr std::string_view floats[] = {
        "FileVersion", "Version",    "ControlsVersionNumber", "AudioVolume", "MusicVolume", "Brightness", "RaceDCB",
        "ChopperDCB",  "NemesisDCB", "TimeTrialDCB",          "Time",
    };
    static constexpr std::string_view flags[] = {
        "VibrationEnabled",
        "SplitScreenVertically",
        "HasPureSave",
        "ShownUnlockedAnim",
        "PlayedComingUpMovie",
        "RaceStartedMarker",
        "ESPF_UNLOCKED_QUICK_PLAY_TRACK",
        "ESPF_UNLOCKED_QUICK_PLAY_GAME_MODE",
    };
    static constexpr std::string_view integers[] = {
        "OptionVersionNumber",
        "Difficulty",
        "GfxQuality",
        "NumTakedownsTrigged",
        "PlayOrder",
        "Position",
        "Score",
        "PaletteIndex",
        "RaceForm",
        "RaceFormGuide",
        "playerIndex",
        "championshipPoints",
    };
    static constexpr std::string_view words[] = {
        "CurrentEpisode", "HudSlowMoFlags", "NumDisconnects", "MaxElements", "Elements", "Size", "ControllersMap",
    };
    static constexpr std::string_view texts[] = {"Control Variation", "KWLogin", "KWPassword"};

    leaf::Schema schema;
    const auto add = [&](Kind kind, std::span<const std::string_view> names) {
        for (const std::string_view name : names) schema[hash::crc(name)] = kind;
    };
    add(Kind::Float, floats);
    add(Kind::Flag, flags);
    add(Kind::Flag, leaf::tutorials);
    add_numbered(schema, Kind::Flag, "Unlock{:02}", 16);
    add(Kind::Integer, leaf::counters);
    add(Kind::Integer, integers);
    add_numbered(schema, Kind::Integer, "mLastEventsFinishingPositions[{}]", 5);
    add_numbered(schema, Kind::Integer, "reminder{}", 15);
    add(Kind::Word, words);
    add_numbered(schema, Kind::Word, "FavouriteVehicle{}", 3);
    add_numbered(schema, Kind::Short, "episode{}", 12);
    add(Kind::Text, texts);
    schema[hash::crc("TakedownsTriggered")] = Kind::Bytes32;
    add_numbered(schema, Kind::Bytes8, "LH{}", 100);
    add_numbered(schema, Kind::Bytes8, "RS{}", 100);
    schema[hash::crc("Unlocked")] = Kind::Bytes100;
    return schema;
}

const leaf::Schema& leaf::kinds() {
    // Built at the first call and kept until the program ends, so callers may hold on to the
    // reference.
    static const Schema schema = build_schema();
    return schema;
}

// Of the value that begins with `rest`; nothing when that is cut off.
static std::optional<std::size_t> size_of(Kind kind, std::span<const std::uint8_t> rest) {
    // Indexed by the number of the Kind, so a new kind needs its size at the matching place. For
    // Text this is only the 2-byte length in front; scan() turns Unknown away before it gets here.
    constexpr std::size_t sizes[] = {4, 1, 4, 4, 2, 2, 32, 8, 100};
    std::size_t size = sizes[static_cast<std::size_t>(kind)];
    // The length is read only when both of its bytes are there. A stored length of 5 makes 7 bytes
    // in all.
    if (kind == Kind::Text && rest.size() >= size) size += qv_base::load_u16(rest.data());
    if (size > rest.size()) return std::nullopt;
    return size;
}

// The end of the result stays behind the last whole field, so a caller can tell how far the leaf
// was understood.
leaf::Scanned leaf::scan(std::span<const std::uint8_t> leaf, const std::function<Kind(std::uint32_t)>& kind_of) {
    constexpr std::size_t tag_size = 4;
    Scanned scanned;
    // The subtraction cannot wrap, because size_of lets no field reach past the leaf. Fewer than 4
    // bytes left cannot hold another tag.
    while (leaf.size() - scanned.end >= tag_size) {
        const std::uint32_t tag = qv_base::load_u32(&leaf[scanned.end]);
        const std::size_t start = scanned.end + tag_size;
        const Kind kind = kind_of(tag);
        // Without a kind the length is unknown, and so is the start of the next field; the scan
        // has to end here.
        if (kind == Kind::Unknown) break;
        const auto size = size_of(kind, leaf.subspan(start));
        if (!size) break;
        // A flag at the very start has its tag at 0 to 3, its value at 4 and its end at 5, where
        // the next tag is read.
        scanned.end = start + *size;
        scanned.fields.push_back({start, scanned.end, tag, kind});
    }
    return scanned;
}

// Needs the same leaf that was scanned, since start and end are offsets into it. The scan has
// checked the length, so the fixed-size reads stay inside the value.
Value leaf::Field::value(std::span<const std::uint8_t> leaf) const {
    const auto bytes = leaf.subspan(start, end - start);
    switch (kind) {
        case Kind::Float:
            return qv_base::load_f32(bytes.data());
        case Kind::Flag:
            return bytes[0] != 0;
        case Kind::Integer:
            return qv_base::load_i32(bytes.data());
        case Kind::Word:
            return qv_base::load_u32(bytes.data());
        case Kind::Short:
            return qv_base::load_i16(bytes.data());
        case Kind::Text:
            // Skips the 2-byte length; the characters are stored as Latin-1, one byte each.
            return qv_base::from_latin1(qv_base::text_of(bytes.subspan(2)));
        default:
            return Bytes(bytes.begin(), bytes.end());
    }
}

// ---- Writing ----

static void append(leaf::Bytes& out, std::uint32_t value, std::size_t size) {
    // Lowest byte first: 0x0102 in 2 bytes becomes 02 01.
    for (std::size_t i = 0; i < size; ++i) out.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
}

static void append_text(leaf::Bytes& out, std::string_view text) {
    std::u32string characters = qv_base::characters(text);
    // Cut to 65535 characters, the most that the 2-byte length can tell. The length counts
    // characters, not UTF-8 bytes, so "é" has length 1.
    characters.resize(std::min<std::size_t>(characters.size(), std::numeric_limits<std::uint16_t>::max()));
    append(out, static_cast<std::uint32_t>(characters.size()), 2);
    for (const char32_t character : characters) out.push_back(static_cast<std::uint8_t>(character));
}

// The type held by the value decides the layout, not the schema. An int32 given for a Short name
// would write 4 bytes where scan() expects 2, and the fields after it would be misread.
void leaf::put(Bytes& out, std::string_view name, const Value& value) {
    append(out, hash::crc(name), 4);
    if (const auto* number = std::get_if<float>(&value)) append(out, std::bit_cast<std::uint32_t>(*number), 4);
    if (const auto* flag = std::get_if<bool>(&value)) append(out, *flag, 1);
    if (const auto* number = std::get_if<std::int32_t>(&value)) append(out, static_cast<std::uint32_t>(*number), 4);
    if (const auto* word = std::get_if<std::uint32_t>(&value)) append(out, *word, 4);
    if (const auto* number = std::get_if<std::int16_t>(&value)) append(out, static_cast<std::uint16_t>(*number), 2);
    if (const auto* text = std::get_if<std::string>(&value)) append_text(out, *text);
    // Written without a length, so the caller has to bring exactly the 8, 32 or 100 bytes of the
    // field's kind.
    if (const auto* bytes = std::get_if<Bytes>(&value)) out.insert(out.end(), bytes->begin(), bytes->end());
}

// ---- Fields ----

leaf::Fields leaf::Fields::of(const bin::Node& node, const Schema& schema, bool flags_only) {
    const auto kind_of = [&](std::uint32_t tag) {
        // Takes each tag for a flag, known or not, so each field is 5 bytes long and no unknown
        // name ends the scan.
        if (flags_only) return Kind::Flag;
        const auto known = schema.find(tag);
        return known == schema.end() ? Kind::Unknown : known->second;
    };
    Fields fields;
    // Only the node's own leaves are read; other items are skipped and not descended into.
    // Repeated names are all kept, in order.
    for (const bin::Item& item : node.items)
        if (const Bytes* bytes = item.leaf())
            for (const Field& field : scan(*bytes, kind_of).fields)
                fields.values.emplace_back(field.tag, field.value(*bytes));
    return fields;
}

const Value* leaf::Fields::get(std::string_view name) const {
    // The first of several fields with the same name wins. The pointer holds only while `values`
    // is unchanged.
    const auto found = std::ranges::find(values, hash::crc(name), &std::pair<std::uint32_t, Value>::first);
    return found == values.end() ? nullptr : &found->second;
}

std::optional<float> leaf::Fields::float_(std::string_view name) const {
    const auto number = as<float>(name);
    // Infinity and NaN count as missing, so callers need not check for them.
    return number && std::isfinite(*number) ? number : std::nullopt;
}

// Takes the three integer kinds; a flag or a float gives nothing. A word above the int32 range
// wraps, so 4294967295 comes out as -1.
std::optional<std::int32_t> leaf::Fields::int_(std::string_view name) const {
    const Value* value = get(name);
    if (!value) return std::nullopt;
    if (const auto* number = std::get_if<std::int32_t>(value)) return *number;
    if (const auto* word = std::get_if<std::uint32_t>(value)) return static_cast<std::int32_t>(*word);
    if (const auto* number = std::get_if<std::int16_t>(value)) return *number;
    return std::nullopt;
}

}  // namespace qv_career
