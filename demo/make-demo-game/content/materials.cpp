/*
 * Turns lists of scene materials into what an archive stores about them: the shaders, the notes on
 * their constants and the material records. The look of a material decides its shader, its render
 * pass and its shadow, through separate switches that have to agree. part_in() gives models the
 * names of materials and passes, while material_records() writes the records with those names, so
 * both must build them alike. add_materials() files one set of records for the level, one for the
 * resident archive and one for power plays.
 */
#include "make-demo-game/content/materials.hpp"

#include <algorithm>
#include <map>
#include <stdexcept>

#include "make-demo-game/content/content.hpp"

namespace demo {

namespace {

using shaders::Range;

// One material casts the shadows of everything that has no holes.
const std::string solid_shadow = "shadow";

// Such a material needs a shadow of its own, since the shared one knows nothing of its texture.
bool has_holes(const SceneMaterial& material) {
    return material.look == Look::cutout;
}

// Shaders whose names begin with "0" may have variants that begin with another digit.
std::string shader_name(const SceneMaterial& material) {
    // Only the solid, cutout and lamplit looks use this ending. The others have one name whatever
    // their range.
    const std::string distance = material.range == Range::near     ? "_near"
                                 : material.range == Range::middle ? "_middle"
                                                                   : "";
    switch (material.look) {
        case Look::solid:
            return "0solid" + distance;
        case Look::moving:
            return "0moving";
        case Look::cutout:
            return "0cutout" + distance;
        case Look::lamplit:
            return "0lamplit" + distance;
        case Look::decal:
            return "0decal";
        case Look::glowing:
            return "0glow";
        case Look::halo:
            return "0halo";
        case Look::billboard:
            return "0billboard";
        case Look::bodywork:
            return "0bodywork";
        case Look::polished:
            return "0polished";
        case Look::sky:
            return "0sky";
        // The three reflected looks share one shader and differ only in the pass that part_in()
        // gives them.
        case Look::reflected_place:
        case Look::reflected_sky:
        case Look::reflected_sun:
            return "0reflection";
        case Look::sun_glare:
            return "0glare";
    }
    return {};
}

// Must follow shader_name(): material_records() keeps one shader for each name, so two materials
// with the same name here have to get the same shader.
ShaderPair shader_of(const SceneMaterial& material) {
    const std::string name = shader_name(material);
    switch (material.look) {
        case Look::solid:
        case Look::moving:
            return shaders::surface(name, shaders::Kind::plain, material.range);
        case Look::cutout:
            return shaders::surface(name, shaders::Kind::with_holes, material.range);
        case Look::lamplit:
            return shaders::surface(name, shaders::Kind::lamplit, material.range);
        case Look::decal:
            return shaders::decal(name);
        case Look::glowing:
            return shaders::glow(name);
        case Look::halo:
            return shaders::halo(name);
        case Look::billboard:
            return shaders::billboard(name);
        case Look::bodywork:
            return shaders::bodywork(name);
        case Look::polished:
            return shaders::polished(name);
        case Look::sky:
            return shaders::sky(name);
        case Look::reflected_place:
        case Look::reflected_sky:
        case Look::reflected_sun:
            return shaders::reflection(name);
        case Look::sun_glare:
            return shaders::glare(name);
    }
    return {};
}

// What the game's tools would have noted down: the constants of both shaders, and their textures.
ShaderNotes notes_on(const ShaderPair& pair) {
    ShaderNotes notes = {.shader = pair.name};
    // Stage 0 is the vertex shader and stage 1 the pixel shader; the lists and groups of the notes
    // use the same index.
    for (std::size_t stage = 0; stage < 2; ++stage) {
        for (const ShaderConstant& constant : (stage == 0 ? pair.vertex : pair.pixel).constants) {
            const auto [set, number] = shaders::constant_register(constant.first_register);
            // Registers that begin with s are samplers. They go into the lists by number and name;
            // all other constants go into the groups, which also record how many registers they
            // take.
            const bool is_texture = constant.first_register.starts_with('s');
            if (is_texture) notes.lists[stage].push_back({number, constant.name});
            if (!is_texture) notes.groups[stage].push_back({number, constant.count, constant.name});
        }
    }
    return notes;
}

}  // namespace

// An entry that gives only a name leaves the rest to the defaults of SceneMaterial. The fourth
// value names the texture: evening_bricks draws with the texture "bricks", so day and evening
// share one picture. Built on the first call and kept, so the reference stays valid.
const std::vector<SceneMaterial>& level_materials() {
    static const std::vector<SceneMaterial> materials = {
        // The ground
        {"road"},
        {"kerb"},
        {"verge"},
        {"grass"},
        {"yard"},
        {"markings", Look::decal},
        // Houses
        {"bricks"},
        {"flats"},
        {"terrace"},
        {"office"},
        {"shops"},
        {"concrete"},
        // What stands beside the road
        {"barrier"},
        {"tree", Look::cutout},
        {"crowd"},
        {"banner"},
        {"metal", Look::solid, Range::near},
        {"lamp", Look::solid, Range::near},
        // The same in the evening
        {"evening_bricks", Look::lamplit, Range::always, "bricks"},
        {"evening_flats", Look::lamplit, Range::always, "flats"},
        {"evening_terrace", Look::lamplit, Range::always, "terrace"},
        {"evening_office", Look::lamplit, Range::always, "office"},
        {"evening_shops", Look::lamplit, Range::always, "shops"},
        {"evening_lamp", Look::lamplit, Range::near, "lamp"},
        // The skies, and what paint and lenses show
        {"sky", Look::sky},
        {"evening_sky", Look::sky},
        {"mirrored_place", Look::reflected_place},
        {"mirrored_sky", Look::reflected_sky},
        {"mirrored_evening_sky", Look::reflected_sky},
        {"mirrored_sun", Look::reflected_sun},
        {"sun_glare", Look::sun_glare},
    };
    return materials;
}

const std::vector<SceneMaterial>& car_materials() {
    static const std::vector<SceneMaterial> materials = {
        {"paint", Look::bodywork}, {"car_parts", Look::polished}, {"wheel", Look::polished}, {"truck"}, {"helicopter"},
    };
    return materials;
}

// A moving part is a material apart from its resting twin, though both use one texture. The shader
// name of a moving look carries no distance, so the moving materials of a list have to share one
// range.
const std::vector<SceneMaterial>& powerplay_materials() {
    static const std::vector<SceneMaterial> materials = {
        {"gas_tank"},
        {"falling_gas_tank", Look::moving, shaders::Range::always, "gas_tank"},
        {"crane"},
        {"swinging_crane", Look::moving, shaders::Range::always, "crane"},
    };
    return materials;
}

const std::vector<SceneMaterial>& menu_materials() {
    static const std::vector<SceneMaterial> materials = {
        {"fe_card", Look::billboard},
        {"fe_card_picture", Look::billboard},
        {"fe_shade", Look::billboard},
        {"fe_car_shadow", Look::decal},
    };
    return materials;
}

// Searches the lists in this order and takes the first match, so a name should occur in only one
// of them. An unknown name throws, which stops a misspelt material while the game is being made.
// The shadow materials are in no list; shadow_part() gives the shared one.
ModelPart part_in(std::string_view material) {
    for (const auto* materials : {&level_materials(), &car_materials(), &powerplay_materials(), &menu_materials()}) {
        const auto found = std::ranges::find(*materials, material, &SceneMaterial::name);
        if (found != materials->end()) return part_in(*found);
    }
    throw std::invalid_argument("no such material: " + std::string(material));
}

ModelPart part_in(const SceneMaterial& material) {
    // The first pass draws the material itself. Further passes draw the same part again with
    // another material, here the one for its shadow; a look without them casts none.
    const auto part = [&](const char* pass, std::vector<ModelPass> further_passes = {}) {
        return ModelPart{.material = material.name, .pass = pass, .further_passes = std::move(further_passes)};
    };
    switch (material.look) {
        case Look::solid:
        case Look::lamplit:
        case Look::bodywork:
        case Look::polished:
            // Without holes or movement the shadow depends on the shape alone, so one material
            // serves all of these.
            return part("opaque", {{"shadow_opaque", solid_shadow}});
        case Look::moving:
            // This name and the one for cutouts must match the records that material_records()
            // adds, such as falling_gas_tank_shadow or tree_shadow.
            return part("opaque", {{"shadow_opaque", material.name + "_shadow"}});
        case Look::cutout:
            return part("alphatest", {{"shadow_alphatest", material.name + "_shadow"}});
        case Look::decal:
            return part("decal_alphablend");
        case Look::glowing:
        case Look::reflected_place:
            return part("opaque");
        case Look::halo:
            return part("corona");
        case Look::billboard:
            return part("alpha");
        case Look::sky:
        case Look::reflected_sky:
            return part("skydome");
        case Look::reflected_sun:
        case Look::sun_glare:
            return part("default");
    }
    return {};
}

ModelPart shadow_part() {
    return {.material = solid_shadow, .pass = "shadow_opaque"};
}

std::vector<ArchiveEntry> material_records(const std::vector<SceneMaterial>& materials) {
    // Keyed by name, so that each shader is stored once. emplace() leaves an entry that is already
    // there: evening_bricks and evening_flats both ask for "0lamplit" and the second changes
    // nothing, while evening_lamp adds "0lamplit_near".
    std::map<std::string, ShaderPair> pairs = {{"0shadow", shaders::shadow("0shadow", false)}};
    // Every set of records begins with the shared shadow, so each archive that gets one has the
    // material that part_in() names for solid parts.
    std::vector<Material> records = {{solid_shadow, "0shadow"}};
    for (const SceneMaterial& material : materials) {
        const std::string shader = shader_name(material);
        pairs.emplace(shader, shader_of(material));
        // A material without a texture name uses the texture that is called like itself.
        const std::string texture = material.texture.empty() ? material.name : material.texture;
        const std::vector<MaterialTexture> textures = {
            {.sampler = "diffuse",
             .texture = texture,
             .address = material.look == Look::billboard ? MaterialTexture::clamp : MaterialTexture::repeat,
             .filter = MaterialTexture::anisotropic,
             .anisotropy = 4}};
        // The record for bodywork lists no textures at all.
        const bool takes_texture = material.look != Look::bodywork;
        records.push_back({material.name, shader, takes_texture ? textures : std::vector<MaterialTexture>()});
        if (material.look == Look::moving) {
            // For power plays the engine takes the variants that begin with a 1.
            pairs.emplace("1moving", shaders::moving_surface("1moving"));
            pairs.emplace("0moving_shadow", shaders::shadow("0moving_shadow", false));
            pairs.emplace("1moving_shadow", shaders::moving_shadow("1moving_shadow"));
            // A moving material thus gets two records: falling_gas_tank and
            // falling_gas_tank_shadow.
            records.push_back({material.name + "_shadow", "0moving_shadow"});
        }
        if (!has_holes(material)) continue;
        pairs.emplace("0shadow_cutout", shaders::shadow("0shadow_cutout", true));
        // The shadow takes the same textures as the material, because the holes are in the
        // picture. A tree without them would cast the shadow of its whole surface.
        records.push_back({material.name + "_shadow", "0shadow_cutout", textures});
    }

    std::vector<ShaderPair> all;
    std::vector<ShaderNotes> notes;
    // One loop fills both lists, so shaders and notes come out in the same order, sorted by name.
    for (const auto& [name, pair] : pairs) {
        all.push_back(pair);
        notes.push_back(notes_on(pair));
    }
    return {{"materials/shaders.cxf", materials::write_shaders(all), Packing::lzss},
            {"materials/shaders.rdhs", materials::write_notes(notes), Packing::lzss},
            {"materials/materials.irds", materials::write(records), Packing::lzss}};
}

// The paths in a set of records are fixed, so an archive can take only one set; a second would
// repeat them. The resident archive takes the lights besides, under a path of their own.
void add_materials(Game& game) {
    const auto add = [&](const std::string& archive, std::vector<ArchiveEntry> entries) {
        std::ranges::move(entries, std::back_inserter(game.archives[archive]));
    };
    add(level_archive(first_level), material_records(level_materials()));
    add(resident_archive, material_records(car_materials()));
    add(powerplay_archive, material_records(powerplay_materials()));
    add(resident_archive, {light_records()});
}

// Holds shaders alone, without the notes and records that material_records() writes beside its
// own.
ArchiveEntry light_records() {
    // The engine knows this entry only by the hash of its path, 0x26F00709. The last letters make it come out right.
    return {"lighting/combinations_teogalr.cxf", materials::write_shaders(shaders::lights()), Packing::lzss};
}

}  // namespace demo
