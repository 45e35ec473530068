#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-assets/model.hpp"
#include "qv-materials/library.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"

namespace qv_world {

// A model with its buffer data in the same archive entry, as cars, skies and everything outside the sectors have it.
class ModelFile {
public:
    // Nothing without an entry, when it cannot be read, or when the buffer data lie elsewhere.
    static std::optional<ModelFile> parse(std::optional<std::vector<std::uint8_t>> entry);

    std::span<const std::uint8_t> data() const { return std::span(entry_).subspan(data_start_); }
    const qv_assets::model::Model& model() const { return model_; }

    qv_scene::Report add_to(qv_scene::Scene& scene, const qv_materials::Library& materials,
                            qv_scene::TextureLoader& textures) const;

private:
    ModelFile(std::vector<std::uint8_t> entry, qv_assets::model::Model model, std::uint64_t data_start)
        : entry_(std::move(entry)), model_(std::move(model)), data_start_(data_start) {}

    std::vector<std::uint8_t> entry_;
    qv_assets::model::Model model_;
    std::uint64_t data_start_;
};

}  // namespace qv_world
