#include "qv-world/model_file.hpp"

#include <utility>

namespace qv_world {

std::optional<ModelFile> ModelFile::parse(std::optional<std::vector<std::uint8_t>> entry) {
    if (!entry) return std::nullopt;
    auto model = qv_assets::model::Model::parse(*entry);
    if (!model) return std::nullopt;
    const auto data = model->stream_loc(*entry);
    if (data.where != qv_assets::model::StreamLocation::Where::InEntry || data.offset > entry->size()) {
        return std::nullopt;
    }
    return ModelFile(std::move(*entry), std::move(*model), data.offset);
}

qv_scene::Report ModelFile::add_to(qv_scene::Scene& scene, const qv_materials::Library& materials,
                                   qv_scene::TextureLoader& textures) const {
    const qv_materials::Library* libraries[] = {&materials};
    return scene.add_model_textured({.model = model_, .data = data(), .libraries = libraries, .textures = &textures});
}

}  // namespace qv_world
