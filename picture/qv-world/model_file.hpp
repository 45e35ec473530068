#pragma once

#include <cstdint>
#include <expected>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-assets/model.hpp"
#include "qv-materials/library.hpp"
#include "qv-scene/scene.hpp"
#include "qv-scene/textures.hpp"

namespace qv_world {

// A model with its buffer data.
class ModelFile {
public:
    // With the buffer data in the same archive entry, as cars, skies and everything outside the sectors have it.
    // Nothing without an entry, when it cannot be read, or when the buffer data lie elsewhere.
    static std::optional<ModelFile> parse(std::optional<std::vector<std::uint8_t>> entry);

    // The same where the buffer data may lie in a companion entry, of this archive or of another one.
    enum class Missing { Entry, Model, Data };  // the model is what the entry should hold
    static std::expected<ModelFile, Missing> read(const qv_assets::ark::ArkSource& archive, std::string_view path);
    static std::expected<ModelFile, Missing> read(const qv_assets::ark::ArkSource& archive,
                                                  const qv_assets::ark::ArkSource& companions, std::uint32_t path_hash);

    std::span<const std::uint8_t> data() const { return std::span(file_).subspan(data_start_); }
    const qv_assets::model::Model& model() const { return model_; }

    qv_scene::Report add_to(qv_scene::Scene& scene, const qv_materials::Library& materials,
                            qv_scene::TextureLoader& textures) const;

private:
    ModelFile(std::vector<std::uint8_t> file, qv_assets::model::Model model, std::uint64_t data_start)
        : file_(std::move(file)), model_(std::move(model)), data_start_(data_start) {}

    std::vector<std::uint8_t> file_;  // that has the buffer data
    qv_assets::model::Model model_;
    std::uint64_t data_start_;
};

}  // namespace qv_world
