/*
 * Joins models, materials and shaders. model_materials walks the passes of a model and has resolve
 * look up each member's material in the libraries, which gives a Material that points to its
 * record, shader and schema. Material::bindings then parses both shaders and pairs each constant
 * with the value or texture that the record brings for it. All of this borrows from the libraries,
 * so they have to outlive the results.
 */
#include "qv-materials/materials.hpp"

#include <algorithm>
#include <unordered_map>

namespace qv_materials {

namespace {

// The first match counts. The pointer leads into the list itself, so it holds only as long as the
// list is neither changed nor destroyed.
template <typename T>
const T* find_name(const std::vector<T>& list, std::string_view name) {
    const auto found = std::ranges::find(list, name, &T::name);
    return found == list.end() ? nullptr : &*found;
}

// Textures of vertex shaders always come from the engine.
void find_source(Binding& binding, const irds::Record& record) {
    if (!binding.is_sampler()) {
        const auto& params = binding.pixel ? record.pixel_params : record.vertex_params;
        if (const auto* param = find_name(params, binding.name)) binding.source = param;
    } else if (binding.pixel) {
        if (const auto* sampler = find_name(record.samplers, binding.name)) binding.source = sampler;
    }
}

// The name alone is not enough: a sampler may only meet a sampler, and a number only a number.
// Among numbers the sets need not agree, so a constant noted under set 2 also matches an entry of
// that name in set 0 or 1.
void find_table_entry(Binding& binding, const std::vector<qv_shader::CtabConst>& table) {
    constexpr std::uint16_t sampler_set = 3;
    const auto found = std::ranges::find_if(table, [&](const qv_shader::CtabConst& entry) {
        return entry.name == binding.name && (entry.set == sampler_set) == binding.is_sampler();
    });
    if (found != table.end()) binding.table = *found;
}

}  // namespace

std::expected<std::vector<Binding>, qv_shader::ParseError> Material::bindings() const {
    std::vector<Binding> bindings;
    for (const bool pixel : {false, true}) {
        const cxf::Stage& stage = pixel ? shader.block->pixel : shader.block->vertex;
        const auto parsed = qv_shader::parse::parse(shader.cxf->code(stage));
        // An error in either shader gives up the whole list, including bindings already made for
        // the vertex shader.
        if (!parsed) return std::unexpected(parsed.error());
        for (const cxf::Const& constant : stage.constants) {
            Binding binding = {.name = constant.name,
                               .register_set = constant.register_set,
                               .reg = constant.reg,
                               .count = constant.count,
                               .pixel = pixel};
            find_source(binding, *record);
            // The entry is copied into the binding, because the parsed shader is gone after this
            // round.
            find_table_entry(binding, parsed->ctab);
            bindings.push_back(std::move(binding));
        }
    }
    return bindings;
}

// The pointers lead into `entries`, so the map is good only while that vector stays unchanged.
// Entries without an index range are left out.
std::map<std::size_t, std::vector<const PassEntry*>> ModelMaterials::by_draw() const {
    std::map<std::size_t, std::vector<const PassEntry*>> draws;
    for (const PassEntry& entry : entries) {
        if (entry.range_index) draws[*entry.range_index].push_back(&entry);
    }
    return draws;
}

namespace materials {

Resolved resolve(std::span<const Library* const> libraries, std::uint32_t hash, std::uint8_t variant) {
    for (const Library* library : libraries) {
        const irds::Record* record = library->record(hash);
        if (!record) continue;
        const auto found = library->shader(record->shader, variant);
        // The search ends here even if a later library has the shader, because the first one with
        // the record decides.
        if (!found) return std::unexpected(Missing::Shader);
        // The schema is looked up by the name of the shader that was found. If a record names
        // "0wall" and variant 3 exists, that is the schema of "3wall".
        return Material{.schema = library->schema(found->shader.block->name),
                        .library = library,
                        .record = record,
                        .shader = found->shader,
                        .variant = found->is_variant,
                        .hash = hash};
    }
    return std::unexpected(Missing::Record);
}

ModelMaterials model_materials(const qv_assets::model::Model& model, std::span<const Library* const> libraries,
                               std::uint8_t variant) {
    std::unordered_map<std::uint32_t, std::size_t> index_of;  // by the position through which members name a node
    // If a position occurs twice, the first node keeps it.
    for (std::size_t i = 0; i < model.node_positions.size(); ++i) index_of.try_emplace(model.node_positions[i], i);

    ModelMaterials materials;
    std::vector<bool> is_drawn(model.index_records.size());
    for (const qv_assets::model::Bound& bound : model.bounds) {
        for (const qv_assets::model::PassRecord& pass : bound.passes) {
            for (const qv_assets::model::Member& member : pass.members) {
                // A member gets its entry even when its material is not found; the entry then
                // holds the reason in place of the material.
                PassEntry entry = {.material = resolve(libraries, member.material, variant),
                                   .pass_key = pass.pass,
                                   .decl = member.decl,
                                   .hash = member.material};
                if (const auto found = index_of.find(member.node_position); found != index_of.end()) {
                    entry.record_index = found->second;
                    // There may be more positions than nodes, hence the check before the node is
                    // read.
                    if (found->second < model.nodes.size()) entry.range_index = model.nodes[found->second].index_record;
                }
                // A range beyond the model's index records stays in the entry but marks nothing.
                if (entry.range_index && *entry.range_index < is_drawn.size()) is_drawn[*entry.range_index] = true;
                materials.entries.push_back(std::move(entry));
            }
        }
    }
    // With four ranges, of which entries draw 0 and 2, this leaves 1 and 3.
    for (std::size_t i = 0; i < is_drawn.size(); ++i) {
        if (!is_drawn[i]) materials.unmarked.push_back(i);
    }
    return materials;
}

}  // namespace materials
}  // namespace qv_materials
