// Draws a level's models, lit by the sun with its shadows, into a PNG file.

#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-assets/model.hpp"
#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/png.hpp"
#include "qv-base/text.hpp"
#include "qv-level/names.hpp"
#include "qv-level/sectors.hpp"
#include "qv-materials/cxf.hpp"
#include "qv-render/curves.hpp"
#include "qv-scene/lighting.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/shadow.hpp"
#include "qv-scene/textures.hpp"
#include "qv-system/system.hpp"

namespace {

using namespace qv_scene;
using qv_math::V3;

constexpr const char* usage =
    "usage: scene_shot GAME-FOLDER LEVEL PICTURE.png [--from x,y,z] [--to x,y,z] [--sun x,y,z] [--size w,h] [--far m]\n"
    "  --from, --to  where the camera stands, and the point that it looks at\n"
    "  --sun         the direction in which the sunlight travels\n";

// What the command line leaves out keeps the value given here. By default the camera stands 60
// above the origin and 120 behind it, and the sunlight travels downwards, as its y is negative.
struct Options {
    std::filesystem::path game;
    std::string level;
    std::filesystem::path picture;
    V3 from = {0, 60, -120}, to, sun = {0.5f, -0.7f, 0.5f};
    std::uint32_t width = 1280, height = 720;
    float far = 1000;
};

// Ends the program with 1, while wrong usage ends it with 2. Since it does not return, callers may
// use a value right after the check that calls it. std::exit does not run the destructors of local
// objects.
[[noreturn]] void fail(const std::string& text) {
    std::fprintf(stderr, "scene_shot: %s\n", text.c_str());
    std::exit(1);
}

// Splits at the commas and insists on exactly `count` numbers. "1,2,3" gives pieces at 0, 2 and 4;
// the last ends at the text's size of 5, and the next start, 6, ends the loop. The bound is <= so
// that an empty text, or the nothing behind a trailing comma, is still tried as a piece.
std::vector<float> numbers(const std::string& text, std::size_t count) {
    std::vector<float> values;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find(',', start), text.size());
        const auto value = qv_base::parse_f32(text.substr(start, end - start));
        if (!value) fail("not a number in " + text);
        values.push_back(*value);
        start = end + 1;
    }
    if (values.size() != count) fail(text + " should be " + std::to_string(count) + " numbers");
    return values;
}

Options read_options(const std::vector<std::string>& arguments) {
    // Three fixed arguments and pairs of name and value always make an odd number. This is what
    // lets the loop below read arguments[i + 1] without a check of its own.
    if (arguments.size() < 3 || arguments.size() % 2 == 0) {
        std::fputs(usage, stderr);
        std::exit(2);
    }
    Options options = {.game = qv_base::path_from_utf8(arguments[0]),
                       .level = arguments[1],
                       .picture = qv_base::path_from_utf8(arguments[2])};
    // When an option is given twice, the later one wins.
    for (std::size_t i = 3; i < arguments.size(); i += 2) {
        const std::string& name = arguments[i];
        // A lambda, so that the value is parsed only for options that take three numbers. An
        // unknown name is then reported as such, whatever follows it.
        const auto vector = [&] {
            const auto v = numbers(arguments[i + 1], 3);
            return V3{v[0], v[1], v[2]};
        };
        if (name == "--from") {
            options.from = vector();
        } else if (name == "--to") {
            options.to = vector();
        } else if (name == "--sun") {
            options.sun = vector();
        } else if (name == "--size") {
            const auto size = numbers(arguments[i + 1], 2);
            // The cast drops a fraction: 640.5 becomes 640.
            options.width = static_cast<std::uint32_t>(size[0]);
            options.height = static_cast<std::uint32_t>(size[1]);
        } else if (name == "--far") {
            options.far = numbers(arguments[i + 1], 1)[0];
        } else {
            fail("unknown option " + name);
        }
    }
    return options;
}

// An archive read as a whole.
struct Archive {
    std::vector<std::uint8_t> bytes;
    qv_assets::ark::MemArk ark;

    static Archive open(const std::filesystem::path& path) {
        auto file = qv_base::read_file(path);
        if (!file) fail("cannot read " + qv_base::utf8_from_path(path));
        auto ark = qv_assets::ark::MemArk::create(*file);
        if (!ark) fail(qv_base::utf8_from_path(path) + " is no archive");
        // Moving a vector hands over its buffer, so the bytes stay at the same address for the ark
        // that was created from them.
        return {std::move(*file), std::move(*ark)};
    }
};

// ---- The level

class Level {
public:
    // Opens the four archives, of which each is required: Archive::open() ends the program when
    // one cannot be read. `textures_` is given the addresses of arks that are members of this
    // object, so a Level must stay where it was built and not be copied or moved.
    explicit Level(const Options& options)
        : folder_(options.game / "data/environments/levels" / options.level),
          resident_(Archive::open(options.game / "data/resident.ark")),
          level_(Archive::open(folder_ / (options.level + ".ark"))),
          static_sectors_(Archive::open(folder_ / "sectors" / (options.level + ".static.ark"))),
          stream_sectors_(Archive::open(folder_ / "sectors" / (options.level + ".stream.ark"))),
          textures_({&resident_.ark, &level_.ark, &static_sectors_.ark, &stream_sectors_.ark}),
          materials_(qv_materials::Library::from_ark(level_.ark)) {
        // A material that cannot be read is reported, but the level is still drawn.
        for (const auto& error : materials_.errors) std::printf("material %08x: %s\n", error.entry, error.text.c_str());
        find_sector_models(options.level);
    }

    // Adds every model in the static sectors to the scene. A model's data lies either in the same
    // entry, from an offset on, or in a companion in the stream archive, which is found by a hash
    // made from the entry's own. A model that does not parse is reported and passed over; one
    // whose companion is missing or too short is left out without a message.
    void add_models(Scene& scene) {
        using qv_assets::model::StreamLocation;
        for (const auto& entry : static_sectors_.ark.entries()) {
            const auto bytes = static_sectors_.ark.read(entry);
            // The kind shows only in the content, so every entry is read in full before the others
            // are dropped.
            if (!bytes || qv_assets::ark::sniff(*bytes) != qv_assets::ark::Kind::Model) continue;
            const auto model = qv_assets::model::Model::parse(*bytes);
            if (!model) {
                std::printf("model %08x: %s\n", entry.hash, std::string(model.error().what).c_str());
                continue;
            }
            const StreamLocation at = model->stream_loc(*bytes);
            if (at.where == StreamLocation::Where::InEntry) {
                add(scene, entry.hash, *model, std::span(*bytes).subspan(at.offset));
            } else if (at.where == StreamLocation::Where::Companion) {
                constexpr std::size_t header = 12;
                const auto* found =
                    qv_assets::ark::find(stream_sectors_.ark.entries(), qv_assets::ark::stream_hash(entry.hash));
                const auto companion = found ? stream_sectors_.ark.read(*found) : std::nullopt;
                // The size is checked first because subspan() with an offset beyond the end is
                // undefined. Exactly 12 bytes give an empty span.
                if (companion && companion->size() >= header) {
                    add(scene, entry.hash, *model, std::span(*companion).subspan(header));
                }
            }
        }
    }

    std::size_t sector_count() const { return sector_count_; }

    // Builds the light pass from shaders that the game keeps in its resident archive: the entry is
    // found by its hash, the block by its name, and the block's vertex and pixel code go through
    // the shader cache. Without a light there is no picture, so each failure ends the program.
    LightPass light(const qv_gpu::Device& device) {
        constexpr std::uint32_t light_combinations = 0x26F00709;
        const auto* entry = qv_assets::ark::find(resident_.ark.entries(), light_combinations);
        const auto bytes = entry ? resident_.ark.read(*entry) : std::nullopt;
        if (!bytes) fail("no light combinations");
        const auto record = qv_materials::cxf::Cxf::parse(*bytes);
        if (!record) fail("light combinations: " + std::string(record.error().what));
        for (const auto& block : record->blocks) {
            // Block names are compared as text, with the 0x in front.
            if (block.name != "0x83866436") continue;
            const auto vertex = shaders_.vertex(device, record->code(block.vertex));
            const auto pixel = shaders_.pixel(device, record->code(block.pixel), {});
            // Picks the one that failed: the pixel shader if the vertex shader is there, else the
            // vertex shader.
            if (!vertex || !pixel) fail("light: " + (vertex ? pixel : vertex).error().message);
            auto light = LightPass::create(device, *vertex, *pixel);
            if (!light) fail(light.error().message);
            return std::move(*light);
        }
        fail("light block missing");
    }

private:
    // Works out which models belong to which sector. A sector named "a" has the models
    // "a_rig0l.model" and "a_rig0md.model", whose hashes are tagged with 0 and 1; add() later
    // looks up each entry's hash here. It therefore has to run before add_models(), and does so in
    // the constructor.
    void find_sector_models(const std::string& name) {
        using qv_level::names::LevelFile;
        const auto file = qv_level::archives::entry(level_.ark, LevelFile{LevelFile::SectorInfo}.path(name));
        // The error made here only gives both arms a common type; its text is not shown anywhere.
        const auto info = file ? qv_level::sectors::SectorInfo::parse(*file)
                               : std::unexpected(qv_base::ByteError{"no sector info", 0});
        // Without sector info the count stays 0 and no model gets a tag, but all of them are still
        // added.
        if (!info) return;
        sector_count_ = info->sectors.size();
        for (std::uint32_t sector = 0; sector < sector_count_; ++sector) {
            const std::string start = info->sectors[sector].name + "_rig0";
            sector_models_[qv_level::names::hash(start + "l.model")] = SectorTag::of(sector, 0);
            sector_models_[qv_level::names::hash(start + "md.model")] = SectorTag::of(sector, 1);
        }
    }

    void add(Scene& scene, std::uint32_t hash, const qv_assets::model::Model& model,
             std::span<const std::uint8_t> data) {
        const qv_materials::Library* libraries[] = {&materials_};
        const auto sector = sector_models_.find(hash);
        // A model that is not in the map goes in without a tag.
        const Report report =
            scene.add_model_tagged({.model = model, .data = data, .libraries = libraries, .textures = &textures_},
                                   sector == sector_models_.end() ? std::nullopt : std::optional(sector->second));
        std::printf("model %08x: %u draws, %u skipped, %u without material, %u without pass\n", hash, report.drawn,
                    report.skipped, report.missing_material, report.no_pass);
        for (const std::string& failure : report.failures) std::printf("  %s\n", failure.c_str());
    }

    // Members are built in this order, whatever the constructor's list says: the folder is needed
    // to open the archives, and the archives must be open before the textures and materials are
    // read from them. Destruction runs the other way, so `textures_` goes before the arks that it
    // points to.
    std::filesystem::path folder_;
    Archive resident_, level_, static_sectors_, stream_sectors_;
    Textures textures_;
    qv_materials::Library materials_;
    ShaderCache shaders_;
    std::map<std::uint32_t, SectorTag> sector_models_;  // by the hash of their path
    std::size_t sector_count_ = 0;
};

// ---- The picture

void draw(const qv_gpu::Device& device, Scene& scene, const LightPass& light, const LightRig& rig,
          const Targets& targets, const Camera& camera) {
    // The same 0.2 that main() gives to Camera::looking_at().
    constexpr float nearest_shadow = 0.2f;
    // Used both to fit the cascades and for the constants of the light pass. The two must agree,
    // or shadows would be looked up by other rules than those they were drawn with.
    const ShadowRig shadow_rig = {
        .range = 300, .split_weight = 0.8f, .fadeout = 30, .filter_scale = 1.5f, .bias = {0.0002f, 0.0002f, 0.0002f}};
    const auto cascades =
        shadow::fit(camera, {rig.travel[0], rig.travel[1], rig.travel[2]}, shadow_rig, nearest_shadow);
    const ShadowTargets shadows(device);
    for (std::size_t i = 0; i < cascades.size(); ++i) {
        // All cascades use the one shadow slot, so each is submitted before the next sets its
        // camera.
        scene.set_camera_for(cascades[i].camera, {}, ViewSlot::Shadow);
        const SceneView view[] = {{&scene, &cascades[i].camera}};
        qv_gpu::CommandEncoder encoder = device.create_encoder("shadows");
        shadows.render(encoder, view, i);
        device.submit(std::move(encoder));
    }
    scene.set_camera_for(camera, {}, ViewSlot::Main);
    const SceneView view[] = {{&scene, &camera}};
    qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
    // The order of the passes counts: lighting works on what the G-buffer pass has drawn, and the
    // forward pass adds to the lit picture. All three go into one encoder and are submitted
    // together.
    Scene::render_gbuffer(encoder, targets, view);
    light.encode(device, encoder, targets, camera, rig,
                 ShadowInput{shadows.map(), shadow::constants(camera, cascades, shadow_rig)});
    Scene::render_forward(encoder, targets, view, {}, false);
    device.submit(std::move(encoder));
}

// A float of 16 bits that is not negative.
float from_half(const std::byte* bytes) {
    std::uint16_t half = 0;
    // Copied, as the bytes need not be aligned for a 16-bit read.
    std::memcpy(&half, bytes, sizeof half);
    // The hidden bit 0x400 is added unless the number is subnormal, which also counts as exponent
    // 1. For 0x3C00 that is 1024 * 2^(15 - 25) = 1, and for 0x0001 it is 2^-24. There is no case
    // for infinity: 0x7C00 gives 65536.
    return std::ldexp(static_cast<float>((half & 0x3FF) | (half < 0x400 ? 0 : 0x400)),
                      std::max(half >> 10 & 31, 1) - 25);
}

// Reads the colour target back and turns it into 8-bit RGBA. A texel is four halves, so 8 bytes;
// the fourth is ignored and the picture made opaque. The loop takes the rows to follow each other
// without gaps.
std::vector<std::uint8_t> screen_colours(const qv_gpu::Device& device, const Targets& targets) {
    const auto texels = device.read_texture(targets.color);
    if (!texels) fail(texels.error().text);
    std::vector<std::uint8_t> rgba;
    for (std::size_t at = 0; at < texels->size(); at += 8) {
        for (std::size_t channel = 0; channel < 3; ++channel) {
            const float linear = from_half(texels->data() + at + 2 * channel);
            // Adding 0.5 makes the cast round to the nearest: linear 0.5 encodes to about 187.5 of
            // 255 and is stored as 188.
            rgba.push_back(static_cast<std::uint8_t>(qv_render::curves::encode_srgb(linear) * 255 + 0.5f));
        }
        rgba.push_back(255);
    }
    return rgba;
}

}  // namespace

// Runs once from start to end: options, the first GPU found, the level's models, one frame, and
// the picture read back and written as PNG. Whatever is essential ends the program through fail();
// reports about single models, materials or GPU errors are only printed.
int main(int count, char** values) {
    const Options options = read_options(qv_system::arguments(count, values));
    const qv_gpu::Instance instance;
    const auto adapters = instance.adapters();
    if (adapters.empty()) fail("no GPU");
    // Asks for all that the adapter offers. Block compression is among the optional features, and
    // without it texture::upload() would have to unpack each compressed image.
    const auto device = adapters.front().create_device(
        {.label = "scene shot", .features = adapters.front().features(), .limits = qv_gpu::WantedLimits::Adapter});
    if (!device) fail(device.error().text);

    // Built before the scene and so destroyed after it, since the scene is handed pointers to the
    // level's textures and materials.
    Level level(options);
    Scene scene(*device);
    scene.set_engine_constant("gbuffer_MotionID", {{1, 0, 0, 0}});
    // Distance and range add up to 120 + 30 = 150 here and to 540 + 60 = 600 below, two of the
    // default distances at which SectorMap changes levels.
    scene.set_engine_constant("Detail_FadeIn_nearDistance", {{120, 0, 0, 1}});
    scene.set_engine_constant("Detail_FadeIn_fadeRange", {{30, 0, 0, 1}});
    scene.set_engine_constant("Detail_FadeIn_Far_nearDistance", {{540, 0, 0, 1}});
    scene.set_engine_constant("Detail_FadeIn_Far_fadeRange", {{60, 0, 0, 1}});
    level.add_models(scene);
    // One entry for each sector, all at 3, the level for what is near. No SectorMap is asked, so
    // neither distance nor visibility lowers a sector in this picture.
    scene.set_sector_levels(std::vector<std::uint8_t>(level.sector_count(), 3));
    // Comes after the last model and before the first draw.
    scene.finish();

    LightRig rig;
    // The option may have any length; light straight down is the fallback.
    const V3 sun = qv_math::direction_or(options.sun, {0, -1, 0});
    rig.travel = rig.travel_spec = {sun.x, sun.y, sun.z};
    rig.specular = {0.3f, 0.3f, 0.25f};
    rig.diffuse = {{{0.13f, 0.16f, 0.22f},
                    {0.15f, 0.18f, 0.25f},
                    {0.2f, 0.24f, 0.32f},  // the ramp's left half: shade
                    {0.55f, 0.52f, 0.5f},
                    {0.9f, 0.85f, 0.75f},
                    {1.25f, 1.15f, 1.0f}}};
    LightPass light = level.light(*device);
    light.set_ramp(*device, rig);

    const Targets targets(*device, options.width, options.height);
    // The casts matter: as integers, 1280 / 720 would be 1 instead of 1.78.
    const Camera camera =
        Camera::looking_at(options.from, options.to, 1,
                           static_cast<float>(options.width) / static_cast<float>(options.height), 0.2f, options.far);
    draw(*device, scene, light, rig, targets, camera);
    const auto rgba = screen_colours(*device, targets);
    // Taken after the picture has been read back, so that errors from drawing are included. They
    // do not change the exit code, and the picture is written all the same.
    for (const qv_gpu::Error& error : device->take_errors()) std::fprintf(stderr, "GPU: %s\n", error.text.c_str());
    const auto written = qv_base::write_file(options.picture, qv_base::encode_png(options.width, options.height, rgba));
    if (!written) fail("cannot write " + qv_base::utf8_from_path(options.picture));
    std::printf("%u draws in the last frame's passes\n", scene.stats.draws);
}
