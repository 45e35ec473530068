/*
 * Opens sample banks, decodes single samples from them, and finds the waves behind an event's
 * path. Both public ways to open a bank end in the private one, which parses the headers; clip
 * later fetches the compressed bytes through read, from a file or from memory alike. The catalog
 * goes down a project's groups to an event and on through its sound definitions to the waves. From
 * the first wave, locate derives the names of bank and sample.
 */
#include "qv-audio/bank.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <span>
#include <system_error>

#include "qv-audio-formats/decode.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/files.hpp"
#include "qv-base/text.hpp"

namespace qv_audio {

using namespace qv_audio_formats;

namespace {

// Takes the ending off as often as it is there: "horn.wav.WAV" becomes "horn". The ending must not
// be empty, or the loop would never end.
std::string_view without_endings(std::string_view name, std::string_view ending) {
    while (name.size() >= ending.size() &&
           qv_base::equal_ignoring_case(name.substr(name.size() - ending.size()), ending))
        name.remove_suffix(ending.size());
    return name;
}

}  // namespace

// ---- Sample banks

std::expected<FsbFile, std::string> FsbFile::open(const std::filesystem::path& path) {
    const auto failure = [&](const std::string& error) {
        return std::unexpected(fmt::format("{}: {}", qv_base::utf8_from_path(path), error));
    };
    // Cleared first, so that an error left by an earlier call is not given as the reason here.
    errno = 0;
    std::ifstream file(path, std::ios::binary);
    if (!file) return failure(qv_base::last_error().message());
    std::error_code error;
    const std::uint64_t size = std::filesystem::file_size(path, error);
    if (error) return failure(error.message());
    auto bank = open(Data(std::move(file)), size);
    if (!bank) return failure(bank.error());
    return bank;
}

std::expected<FsbFile, std::string> FsbFile::open(Bytes bytes) {
    const std::uint64_t size = bytes.size();
    return open(Data(std::move(bytes)), size);
}

// The headers are read twice, as their length stands within them. The first 12 bytes give the
// table's size, taken from byte 8; the second read fetches the fixed header and the whole table
// for the parser. A size that points beyond the end of the bank is refused by read before memory
// is taken for it.
std::expected<FsbFile, std::string> FsbFile::open(Data data, std::uint64_t size) {
    constexpr std::uint64_t table_size_at = 8;
    FsbFile file(std::move(data), size);
    const auto start = file.read(0, table_size_at + 4);
    if (!start) return std::unexpected(start.error());
    const std::uint64_t table_size = qv_base::load_u32(start->data() + table_size_at);
    const auto headers = file.read(0, Fsb::header_size + table_size);
    if (!headers) return std::unexpected(headers.error());
    auto bank = Fsb::parse(*headers);
    if (!bank) return std::unexpected(debug(bank.error()));
    file.bank_ = *std::move(bank);
    return file;
}

std::expected<FsbFile::Bytes, std::string> FsbFile::read(std::uint64_t position, std::uint64_t count) {
    // Subtracting after the first test cannot wrap round, while position + count could. In a bank
    // of 100 bytes, 20 bytes from position 90 are refused, as 20 > 10.
    if (position > size_ || count > size_ - position)
        return std::unexpected(fmt::format("the bank ends at {} bytes, {} were expected", size_, position + count));
    if (const auto* bytes = std::get_if<Bytes>(&data_)) {
        const auto first = bytes->begin() + static_cast<std::ptrdiff_t>(position);
        return Bytes(first, first + static_cast<std::ptrdiff_t>(count));
    }
    auto& file = std::get<std::ifstream>(data_);
    Bytes bytes(count);
    // A read that failed leaves its error flags in the stream, and with them set the next seek and
    // read would fail too.
    file.clear();
    file.seekg(static_cast<std::streamoff>(position));
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(count));
    // The size was taken when the bank was opened, so a file that has shrunk since then shows up
    // here.
    if (!file) return std::unexpected("the bank can no longer be read");
    return bytes;
}

// Nothing is kept between calls: each one reads and decodes the sample again. The loop is reckoned
// in decoded frames, which start with the codec's delay, so both of its ends are moved by that.
std::expected<Clip, std::string> FsbFile::clip(std::size_t index) {
    if (index >= samples().size()) return std::unexpected("sample index out of range");
    const FsbSample& sample = samples()[index];
    const auto bytes = read(bank_.position(index), sample.compressed_size);
    if (!bytes) return std::unexpected(fmt::format("{}: {}", sample.name, bytes.error()));
    auto decoded = decode::decode_mpeg(*bytes, true);
    if (!decoded) return std::unexpected(fmt::format("{}: {}", sample.name, debug(decoded.error())));

    // An event may repeat any sound. One without a loop of its own goes round as a whole, but without the silence that
    // the codec puts before and behind it.
    const bool has_loop = (sample.mode & FsbSample::loops) != 0 && sample.loop_start < sample.loop_end;
    const std::size_t start = decode::mpeg_delay + (has_loop ? sample.loop_start : 0);
    // The end is the last frame that is heard. A sample of 1000 frames without a loop goes from
    // the delay to the delay + 999. A length of 0 counts as 1, as 0 - 1 would wrap round.
    const std::size_t end = decode::mpeg_delay + (has_loop ? sample.loop_end : std::max(sample.length, 1u) - 1);
    std::optional<Clip::Loop> loop;
    // A loop needs two frames at least. The first test keeps the start before the last decoded
    // frame, so the end still lies behind the start when it is cut to what was decoded.
    if (start + 1 < decoded->frames() && start < end) loop = {start, std::min(end, decoded->frames() - 1)};
    Clip clip(std::move(decoded->samples), decoded->channels, decoded->sample_rate, loop);
    clip.loop_tail = decode::mpeg_delay;  // its beginning shows in there: played once, a hit would end with a tick
    return clip;
}

std::optional<std::size_t> FsbFile::find(const std::function<bool(std::string_view)>& test) const {
    const auto found =
        std::ranges::find_if(samples(), [&](const FsbSample& s) { return test(qv_base::ascii_lower(s.name)); });
    if (found == samples().end()) return std::nullopt;
    return found - samples().begin();
}

// ---- Events

std::string_view bank::file_name(std::string_view path) {
    // Without a slash, npos + 1 wraps round to 0 and the whole path is the name.
    return path.substr(path.find_last_of("/\\") + 1);
}

std::string bank::stem(const Wave& wave) {
    return qv_base::ascii_lower(without_endings(file_name(wave.bank), ".fsb"));
}

std::string bank::bare(std::string_view project) {
    constexpr std::string_view debug_prefix = "debug_";
    // A name of nothing but underscores gives npos here; the limit makes it empty instead of
    // removing too much.
    project.remove_prefix(std::min(project.find_first_not_of('_'), project.size()));
    std::string name = qv_base::ascii_lower(project);
    // Comes after the underscores are gone and the letters are lower case, since the prefix is
    // compared exactly. It is taken off once: "debug_debug_cars" becomes "debug_cars".
    if (name.starts_with(debug_prefix)) name.erase(0, debug_prefix.size());
    return name;
}

namespace {

// The last part is an event, those before it are groups inside each other.
const Event* walk(const std::vector<EventGroup>& groups, std::span<const std::string_view> parts) {
    // Follows the first group of a matching name on each level and does not go back to try another
    // of the same name. The pointer that comes out leads into the project's own vectors.
    const std::vector<EventGroup>* level = &groups;
    const EventGroup* group = nullptr;
    for (; parts.size() > 1; parts = parts.subspan(1)) {
        const auto found = std::ranges::find_if(
            *level, [&](const EventGroup& one) { return qv_base::equal_ignoring_case(one.name, parts.front()); });
        if (found == level->end()) return nullptr;
        group = &*found;
        level = &found->groups;
    }
    // An event lies in a group, so a path of a single part finds nothing.
    if (!group || parts.empty()) return nullptr;
    const auto event = std::ranges::find_if(
        group->events, [&](const Event& one) { return qv_base::equal_ignoring_case(one.name, parts.front()); });
    return event == group->events.end() ? nullptr : &*event;
}

}  // namespace

// Tries each slash in turn as the end of the project's name: "a/b/c/d" is looked up as "b/c/d" in
// "a", then as "c/d" in "a/b", then as "d" in "a/b/c". The pointers found lead into projects and
// hold only as long as that vector is left alone.
std::optional<Catalog::Found> Catalog::event(std::string_view path) const {
    // Names of projects may have slashes of their own.
    for (std::size_t slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1)) {
        const std::string name = bank::bare(path.substr(0, slash));
        const auto parts = qv_base::split(path.substr(slash + 1), '/');
        for (const Fev& project : projects) {
            if (bank::bare(project.name) != name) continue;
            if (const Event* event = walk(project.groups, parts)) return Found{&project, event};
        }
    }
    return std::nullopt;
}

// The first project that has the event settles the result, even if none of its waves is a sample
// and the list stays empty. The pointers lead into projects, as those from event do.
std::vector<const Wave*> Catalog::waves(std::string_view project_name, std::string_view event_path) const {
    const auto parts = qv_base::split(event_path, '/');
    const std::string name = bank::bare(project_name);
    for (const Fev& project : projects) {
        if (!project_name.empty() && bank::bare(project.name) != name) continue;
        const Event* event = walk(project.groups, parts);
        if (!event) continue;
        std::vector<const Wave*> waves;
        for (const std::uint16_t definition : event->sound_def_refs()) {
            // References come from the project's data and may point past its definitions; such
            // ones are passed over.
            if (definition >= project.sound_defs.size()) continue;
            for (const Wave& wave : project.sound_defs[definition].waves)
                if (wave.kind == Wave::sample) waves.push_back(&wave);
        }
        return waves;
    }
    return {};
}

// The project's name ends at the first slash here, while event tries them all. Without a slash the
// name is empty.
std::optional<LocatedWave> Catalog::locate(std::string_view path) const {
    const std::size_t slash = path.find('/');
    const std::string_view project = slash == path.npos ? "" : path.substr(0, slash);
    const std::string_view event_path = path.substr(slash == path.npos ? 0 : slash + 1);
    if (const auto found = waves(project, event_path); !found.empty()) {
        const Wave& wave = *found.front();
        return LocatedWave{bank::stem(wave), std::string(without_endings(bank::file_name(wave.file), ".wav")),
                           wave.index};
    }
    const std::string name = bank::bare(project);
    // Also reached when the event exists but has no sample to play. With a project "Cars" loaded,
    // "Cars/Horn/Loud" then gives the bank "debug_cars" and the name "Loud", without an index.
    if (std::ranges::none_of(projects, [&](const Fev& one) { return bank::bare(one.name) == name; }))
        return std::nullopt;
    return LocatedWave{"debug_" + name, std::string(event_path.substr(event_path.rfind('/') + 1)), {}};
}

}  // namespace qv_audio
