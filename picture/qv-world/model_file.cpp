/*
 * Finds a model and the bytes of its buffers, and keeps the two together so that the model can be
 * added to a scene. Parsing the entry gives the model, whose stream location then tells whether
 * the buffer data lie in that entry or in a companion. The bytes that hold the data are kept with
 * the offset where they start, from which data() cuts its span.
 */
#include "qv-world/model_file.hpp"

#include <utility>

#include "qv-level/description.hpp"
#include "qv-level/names.hpp"

namespace qv_world {

using Where = qv_assets::model::StreamLocation::Where;

std::optional<ModelFile> ModelFile::parse(std::optional<std::vector<std::uint8_t>> entry) {
    if (!entry) return std::nullopt;
    auto model = qv_assets::model::Model::parse(*entry);
    if (!model) return std::nullopt;
    // The location is read before the entry is moved into the result. An offset equal to the
    // entry's size passes and gives an empty span; a larger one would break the precondition of
    // subspan() in data().
    const auto data = model->stream_loc(*entry);
    if (data.where != Where::InEntry || data.offset > entry->size()) return std::nullopt;
    return ModelFile(std::move(*entry), std::move(*model), data.offset);
}

std::expected<ModelFile, ModelFile::Missing> ModelFile::read(const qv_assets::ark::ArkSource& archive,
                                                             std::string_view path) {
    return read(archive, archive, qv_level::names::hash(path));
}

std::expected<ModelFile, ModelFile::Missing> ModelFile::read(const qv_assets::ark::ArkSource& archive,
                                                             const qv_assets::ark::ArkSource& companions,
                                                             std::uint32_t path_hash) {
    auto entry = qv_level::description::fetch(archive, path_hash);
    if (!entry) return std::unexpected(Missing::Entry);
    auto model = qv_assets::model::Model::parse(*entry);
    if (!model) return std::unexpected(Missing::Model);
    if (model->stream_records.empty()) return ModelFile({}, std::move(*model), 0);  // an empty model has no data at all
    const auto data = model->stream_loc(*entry);
    if (data.where != Where::Companion) {
        if (data.where != Where::InEntry || data.offset > entry->size()) return std::unexpected(Missing::Data);
        return ModelFile(std::move(*entry), std::move(*model), data.offset);
    }
    // The buffer data start behind these bytes. A companion of exactly 12 bytes therefore passes
    // with empty data, and a shorter one counts as missing data.
    constexpr std::uint64_t header = 12;  // bytes
    auto companion = qv_level::description::fetch(companions, qv_assets::ark::stream_hash(path_hash));
    if (!companion || companion->size() < header) return std::unexpected(Missing::Data);
    return ModelFile(std::move(*companion), std::move(*model), header);
}

qv_scene::Report ModelFile::add_to(qv_scene::Scene& scene, const qv_materials::Library& materials,
                                   qv_scene::TextureLoader& textures) const {
    const qv_materials::Library* libraries[] = {&materials};
    return scene.add_model_textured({.model = model_, .data = data(), .libraries = libraries, .textures = &textures});
}

}  // namespace qv_world
