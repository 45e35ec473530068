/*
 * Builds the pass that lights a whole scene from a shader pair stored in the game's archive. The
 * record is found by hash and parsed, one block is picked by the shadow and haze settings, and its
 * two shaders are compiled and moved into the pass. Each step ends the work with a message of its
 * own when it fails, so the caller gets a complete pass or a reason.
 */
#include "qv-world/global_light.hpp"

#include <algorithm>

#include "qv-materials/cxf.hpp"
#include "qv-scene/pipeline.hpp"
#include "qv-world/switches.hpp"

namespace qv_world {
namespace {

constexpr std::uint32_t light_combinations = 0x26F00709;  // only the hash of its path is known

// The record holds a shader for each way to light a scene.
std::string_view block_name(bool shadows, bool haze) {
    if (haze) return shadows ? "0x83866436" : "0xf7902e33";
    return shadows ? "0xff0e4b65" : "0x6ad80284";
}

}  // namespace

std::expected<qv_scene::LightPass, std::string> load_lighting(const qv_assets::ark::ArkSource& resident,
                                                              const qv_gpu::Device& device,
                                                              const qv_scene::LightRig& rig, bool shadows) {
    using Failure = std::unexpected<std::string>;
    const auto* entry = qv_assets::ark::find(resident.entries(), light_combinations);
    // An entry with nothing stored is treated like one that is absent.
    if (!entry || entry->stored == 0) return Failure("no light combinations");
    const auto bytes = resident.read(*entry);
    if (!bytes) return Failure("light combinations unreadable");
    const auto record = qv_materials::cxf::Cxf::parse(*bytes);
    if (!record) return Failure(std::string(record.error().what));
    // Names are matched exactly. With shadows on and QV_NO_LS unset, the block is 0x83866436.
    const auto block = std::ranges::find(record->blocks, block_name(shadows, !switches::is_set("QV_NO_LS")),
                                         &qv_materials::cxf::Block::name);
    if (block == record->blocks.end()) return Failure("light block missing");

    // The cache serves this one call: both shaders are moved out of it into the pass.
    qv_scene::ShaderCache shaders;
    auto vertex = shaders.vertex(device, record->code(block->vertex));
    if (!vertex) return Failure(vertex.error().message);
    auto pixel = shaders.pixel(device, record->code(block->pixel), std::nullopt);
    if (!pixel) return Failure(pixel.error().message);
    auto light = qv_scene::LightPass::create(device, std::move(*vertex), std::move(*pixel));
    if (!light) return Failure(light.error().message);
    // The ramp depends on the rig, so it is set once the pass exists and before anyone gets to
    // draw with it.
    light->set_ramp(device, rig);
    return std::move(*light);
}

}  // namespace qv_world
