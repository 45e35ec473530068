/*
 * Builds shaders, materials and models in memory as the bytes that the parsers read, puts them
 * into a Library and a Scene, and draws the G-buffer from a fixed camera. A test calls add_shaders
 * and add_materials first, since add looks both up while it puts a model in, then scene.finish(),
 * and only then draw. Textures come from the map in Loader, under the hash of their name.
 */
#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-gpu/tests/gpu_fixture.hpp"
#include "qv-scene/scene.hpp"
#include "writers/materials.hpp"
#include "writers/models.hpp"
#include "writers/textures.hpp"

// Scenes of a few squares, in materials of a few lines.
class SceneTest : public GpuTest {
protected:
    // Puts a model into clip space and hands on its texture coordinates.
    static inline const demo::ShaderStage plain_vertices = {.assembly = R"(vs_3_0
        dcl_position v0
        dcl_texcoord v1
        dcl_position o0
        dcl_texcoord o1
        dp4 o0.x, v0, c0
        dp4 o0.y, v0, c1
        dp4 o0.z, v0, c2
        dp4 o0.w, v0, c3
        mov o1, v1)",
                                                            .constants = {{"TransViewProj", "c0", 4}}};

    // Writes the material's "tint" into all targets.
    static inline const demo::ShaderStage tinted = {.assembly = R"(ps_3_0
        dcl_texcoord v0
        mov oC0, c0
        mov oC1, c0
        mov oC2, c0)",
                                                    .constants = {{"tint", "c0", 1}}};

    // Writes the texture "tex".
    static inline const demo::ShaderStage textured = {.assembly = R"(ps_3_0
        dcl_texcoord v0
        dcl_2d s0
        texld r0, v0, s0
        mov oC0, r0
        mov oC1, r0
        mov oC2, r0)",
                                                      .constants = {{"tex", "s0", 1}}};

    static demo::Material tinted_material(std::string name, std::array<float, 4> tint) {
        // The shader 0tinted is found by its name, so the test has to add one with a constant
        // "tint".
        return {.name = std::move(name), .shader = "0tinted", .pixel_values = {{"tint", 0, {tint}}}};
    }

    // A square that faces the camera, at this depth. Its sides are 2 long, which fills a whole picture.
    static demo::ModelPart square(std::string material, std::string pass, float depth, demo::Point centre = {}) {
        demo::ModelPart part = {.material = std::move(material), .pass = std::move(pass)};
        // Only x and y of the centre count. The first edge goes up, and the texture's u runs along
        // it.
        part.patch({centre[0] - 1, centre[1] - 1, depth}, {0, 2, 0}, {2, 0, 0});
        return part;
    }

    void add_shaders(const std::vector<demo::ShaderPair>& shaders) {
        library.add(qv_materials::Library::Kind::Cxf, 0, demo::materials::write_shaders(shaders));
    }
    void add_materials(const std::vector<demo::Material>& materials) {
        library.add(qv_materials::Library::Kind::Irds, 0, demo::materials::write(materials));
    }

    qv_scene::Report add(qv_scene::Scene& scene, const std::vector<demo::ModelPart>& parts,
                         const std::optional<qv_scene::SectorTag>& tag = {}) {
        return add_entry(scene, demo::models::write(parts), tag);
    }
    qv_scene::Report add_entry(qv_scene::Scene& scene, const demo::Bytes& entry,
                               const std::optional<qv_scene::SectorTag>& tag = {}) {
        const auto model = qv_assets::model::Model::parse(entry);
        // Throws what parse reports, so tests with damaged entries parse them first.
        if (!model) throw std::runtime_error(std::string(model.error().what));
        const qv_materials::Library* libraries[] = {&library};
        // A damaged entry may name an offset beyond its end. The limit turns that into empty data,
        // where subspan would otherwise be undefined.
        const std::uint64_t data = std::min<std::uint64_t>(model->stream_loc(entry).offset, entry.size());
        return scene.add_model_tagged(
            {.model = *model, .data = std::span(entry).subspan(data), .libraries = libraries, .textures = &loader},
            tag);
    }

    // Draws the G-buffer from a camera that sees x from 1 to -1, y from -1 to 1 and z from 0 to 1.
    std::uint64_t draw(qv_scene::Scene& scene, const qv_scene::Targets& targets) {
        // Fails if the scene is not finished yet.
        scene.set_camera(straight);
        const qv_scene::SceneView views[] = {{&scene, &straight}};
        qv_gpu::CommandEncoder encoder = device.create_encoder("frame");
        const std::uint64_t draws = qv_scene::Scene::render_gbuffer(encoder, targets, views);
        device.submit(std::move(encoder));
        return draws;
    }

    struct Loader : qv_scene::TextureLoader {
        std::map<std::uint32_t, demo::Bytes> files;
        int asked = 0;

        std::optional<std::vector<std::uint8_t>> dds(std::uint32_t name_hash) override {
            // Counts every request, also those for files that are not there, so tests can see that
            // a shared texture is asked for once.
            ++asked;
            const auto found = files.find(name_hash);
            return found == files.end() ? std::nullopt : std::optional(found->second);
        }
    };

    Loader loader;
    qv_materials::Library library;
    // With no projection given, clip space is the world with x turned over: a square around x = 1
    // fills the left half of the picture.
    const qv_scene::Camera straight = {.view = qv_math::M4::scale({-1, 1, 1})};
};
