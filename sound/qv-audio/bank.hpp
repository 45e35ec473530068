#pragma once

#include <expected>
#include <filesystem>
#include <fstream>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "qv-audio-formats/fev.hpp"
#include "qv-audio-formats/fsb.hpp"
#include "qv-audio/clip.hpp"

// Where the game's sounds lie. Sample banks are opened by their headers alone, and each sample is decoded when it is
// asked for. Names match whatever the case of their ASCII letters. Errors are texts for people.
namespace qv_audio {

class FsbFile {
public:
    static std::expected<FsbFile, std::string> open(const std::filesystem::path& path);  // keeps the file open
    static std::expected<FsbFile, std::string> open(std::vector<std::uint8_t> bytes);

    std::expected<Clip, std::string> clip(std::size_t index);

    const std::vector<qv_audio_formats::FsbSample>& samples() const { return bank_.samples; }

    // The first sample whose name, in lower case, passes the test.
    std::optional<std::size_t> find(const std::function<bool(std::string_view name)>& test) const;

private:
    using Bytes = std::vector<std::uint8_t>;
    using Data = std::variant<std::ifstream, Bytes>;

    FsbFile(Data data, std::uint64_t size) : data_(std::move(data)), size_(size) {}

    static std::expected<FsbFile, std::string> open(Data data, std::uint64_t size);
    std::expected<Bytes, std::string> read(std::uint64_t position, std::uint64_t count);

    Data data_;
    std::uint64_t size_;  // bytes
    qv_audio_formats::Fsb bank_;
};

// A sound of an event, as the project names it.
struct LocatedWave {
    std::string bank, name;
    std::optional<std::size_t> index;  // in the bank; unknown where only the name leads to it
};

// Finds events by paths such as "Collision/Generic/Generic": a project, groups inside each other, an event.
class Catalog {
public:
    struct Found {
        const qv_audio_formats::Fev* project;
        const qv_audio_formats::Event* event;
    };
    std::optional<Found> event(std::string_view path) const;

    // All waves that an event can play. Without a project's name, the first project that has the event counts.
    std::vector<const qv_audio_formats::Wave*> waves(std::string_view project, std::string_view event_path) const;

    // The event's first wave. An event that a loaded project lacks is looked for in the project's debug bank.
    std::optional<LocatedWave> locate(std::string_view path) const;

    std::vector<qv_audio_formats::Fev> projects;
};

namespace bank {

std::string stem(const qv_audio_formats::Wave& wave);  // "Sound\Banks\Cars.FSB" is in the bank "cars"
std::string_view file_name(std::string_view path);     // behind the last slash of either kind

// A project's name as it is compared: "_Debug_Cars" is "cars".
std::string bare(std::string_view project);

}  // namespace bank
}  // namespace qv_audio
