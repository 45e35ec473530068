/*
 * Plays the camera flight before a race and hands the view over to the driving camera at its end.
 * Intro::create() gathers the cameras from the archives and picks one start line sequence; tick()
 * then advances it and keeps the cameras of the last two ticks, between which at() blends for
 * drawing. The functions in the inner namespace fill the camera library from the archives' texts,
 * and the order in which they read them decides which version of a camera stays.
 */
#include "qv-sandbox/intro.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_sandbox {

using qv_camera::Camera;
using qv_camera::SequenceDef;
using qv_camera::Subjects;

namespace {

// Of several versions, the one with the shots that the game was finished with, else the last.
std::optional<SequenceDef> start_line_sequence(const qv_camera::Library& library) {
    const std::vector<std::optional<std::string>> finished = {"FarLookat1", "BumperShot1", "RearShot1", std::nullopt};
    auto variants = library.sequence_variants("startline_p");
    if (variants.empty()) return std::nullopt;
    for (SequenceDef& sequence : variants) {
        sequence.looping = false;  // the race begins at its end
        for (qv_camera::ShotDef& shot : sequence.shots) {
            if (shot.camera == "") shot.camera.reset();  // an empty name means the driving camera, too
        }
    }
    // The shots must match in number, order and camera name, and the fourth must have no camera of
    // its own. If no version matches, the last one is taken.
    const auto found = std::ranges::find_if(variants, [&](const SequenceDef& sequence) {
        return std::ranges::equal(sequence.shots, finished, {}, &qv_camera::ShotDef::camera);
    });
    return found == variants.end() ? variants.back() : *found;
}

// A last shot that only goes over to the driving camera does so without bars.
float end_of_bars(const SequenceDef& sequence) {
    // If the last shot has no camera, starts at 6 s and takes 1 s to go over, the bars go at 7 s,
    // even if the sequence lasts 8 s. Otherwise they stay to the end.
    if (sequence.shots.empty() || sequence.shots.back().camera) return sequence.length;
    return sequence.shots.back().start + sequence.shots.back().transition;
}

}  // namespace

std::optional<Intro> Intro::create(const Archives& archives) {
    auto library = std::make_shared<const qv_camera::Library>(intro::library(archives));
    auto sequence = start_line_sequence(*library);
    if (!sequence) return std::nullopt;
    return Intro(std::move(library), *std::move(sequence));
}

// The library is copied into `library_` before the parameter is moved into the player, which
// follows the order of the members. The player gets a copy of the sequence, so end_of_bars() can
// still read it.
Intro::Intro(std::shared_ptr<const qv_camera::Library> library, SequenceDef sequence)
    : library_(library), player_(std::move(library), sequence), end_time_(end_of_bars(sequence)) {}

bool Intro::tick(float dt, const Subjects& subjects, const Camera& driving) {
    const Camera* next = player_.update(dt, subjects, driving);
    // No camera ends the intro only when the sequence's time is up; before that, the driving
    // camera fills the gap. Written with a negated "less than", the test also ends it if a time is
    // NaN.
    if (!next && !(player_.time() < player_.sequence().length)) return false;
    // Before the first shot, and where a camera has nothing to show: its car is not there, or its data.
    const bool is_blank = !next || !(next->fov_16_to_9 > 0);
    if (is_blank) next = &driving;
    // At a cut both cameras are set to the new view, so that at() does not sweep from one shot's
    // place to the next within a tick. Within a shot, `previous_` takes the old camera, which must
    // happen before the next line overwrites it.
    const bool cuts = is_blank || player_.current() != last_shot_;
    previous_ = cuts ? *next : camera_;
    camera_ = *next;
    last_shot_ = player_.current();
    return true;
}

Subjects Intro::subjects(const qv_camera::ChaseTarget& car) {
    Subjects subjects;
    subjects.set(0, {car.position, {car.right, car.up, car.forward}, car.velocity});
    return subjects;
}

std::uint32_t Intro::length_ticks() const {
    // At 60 ticks per second, a sequence of 7.5 s gives 450.
    return qv_base::to_int<std::uint32_t>(std::round(60 * player_.sequence().length));
}

float Intro::letterbox() const {
    return player_.time() < end_time_ ? 0.1275f : 0;
}

std::vector<std::optional<float>> Intro::shot_fovs() const {
    const Subjects any_car = subjects({});  // without one, some cameras have no view
    std::vector<std::optional<float>> fovs;
    for (const qv_camera::ShotDef& shot : player_.sequence().shots) {
        // A fresh rig for each shot, advanced by 0 s, gives the opening view and leaves the
        // running player untouched.
        auto rig = shot.camera ? library_->build(*shot.camera) : std::nullopt;
        fovs.push_back(rig ? std::optional(rig->update(0, any_car).fov_16_to_9 * qv_camera::degrees_per_radian)
                           : std::nullopt);
    }
    return fovs;
}

namespace intro {

static void add_text(qv_camera::Library& library, std::string_view text) {
    const auto contains = [&](std::string_view part) { return text.find(part) != text.npos; };
    // Texts are told apart by what they contain, not by their names; one that fits no branch is
    // ignored.
    if (text.starts_with("<Root") && contains("<Camera ")) {
        library.add_cameras_xml(text);
    } else if (contains("<Spline ID")) {
        library.add_splines(text);
    } else if (text.starts_with("!directory:") &&
               (contains("/Cameras/Data/") || contains("PowerplaySequenceDirector"))) {
        library.add_params(text);
    }
}

void read_all(qv_camera::Library& library, const ArkSource& archive, std::span<const std::uint32_t> only) {
    constexpr std::uint32_t largest = 1'000'000;  // bytes
    using qv_assets::ark::Kind;
    for (const auto& entry : archive.entries()) {
        if (!only.empty() && std::ranges::find(only, entry.hash) == only.end()) continue;
        if (entry.size > largest) continue;
        // The first 16 bytes settle the kind, so that large binary entries need not be read whole.
        // An entry whose start cannot be read counts as binary and is skipped.
        const auto start = archive.head(entry, 16);
        const Kind kind = start ? qv_assets::ark::sniff(*start) : Kind::Binary;
        if (kind != Kind::Params && kind != Kind::Text) continue;
        if (const auto contents = archive.read(entry))
            add_text(library, qv_base::repair_utf8(qv_base::text_of(*contents)));
    }
}

qv_camera::Library library(const Archives& archives) {
    // These files of the game are written over what others say of the same cameras.
    constexpr std::uint32_t last_words[] = {0x328DE90A, 0x565B3032, 0x944FBC22, 0x7A05D47A,
                                            0x472E828A, 0x2C9A4CA2, 0x32E5E9EE, 0x73BA6052};
    qv_camera::Library library;
    // The order counts: the listed files are read a second time so that they come after the rest
    // of the resident archive, and the level's own texts come last.
    read_all(library, *archives.resident);
    read_all(library, *archives.resident, last_words);
    read_all(library, *archives.level);
    return library;
}

}  // namespace intro
}  // namespace qv_sandbox
