// How models become draws.

#include <algorithm>
#include <bit>
#include <cstdio>
#include <unordered_map>

#include "qv-base/hashes.hpp"
#include "qv-materials/passes.hpp"
#include "qv-scene/scene.hpp"
#include "qv-system/system.hpp"

namespace qv_scene {
namespace {

using qv_assets::model::IndexRecord;
using qv_assets::model::Model;
using qv_assets::model::StreamRecord;
using qv_math::V4;

// Decides two things below: the view slot whose constants a material takes, and whether a vertex
// declaration may be shorter than its stream.
bool is_shadow(Pass pass) {
    return pass == Pass::ShadowOpaque || pass == Pass::ShadowAlphaTest;
}

// The group (bound) that each of a model's nodes belongs to: the last one that names it.
std::vector<std::size_t> groups_of_nodes(const Model& model) {
    // Groups name their members by node position, not by index, so the positions are gathered
    // first and then looked up for each node.
    std::unordered_map<std::uint32_t, std::size_t> group_of_position;
    for (std::size_t group = 0; group < model.bounds.size(); ++group) {
        for (const auto& pass : model.bounds[group].passes) {
            for (const auto& member : pass.members) group_of_position[member.node_position] = group;
        }
    }
    // Nodes that no group names, or that have no position, stay in group 0 and so take the first
    // level of a tag.
    std::vector<std::size_t> groups(model.nodes.size());
    for (std::size_t i = 0; i < groups.size() && i < model.node_positions.size(); ++i) {
        const auto found = group_of_position.find(model.node_positions[i]);
        if (found != group_of_position.end()) groups[i] = found->second;
    }
    return groups;
}

// The constants that a shader reads: the registers from c0 up to the last of them.
std::uint32_t registers_read(const std::expected<qv_shader::Shader, qv_shader::ParseError>& shader,
                             std::uint32_t limit) {
    // What an unreadable shader uses cannot be known, so it gets all registers.
    if (!shader) return limit;
    std::uint32_t end = 0;
    for (const qv_shader::Inst& instruction : shader->insts) {
        for (const qv_shader::Src& source : instruction.srcs) {
            if (source.file != qv_shader::File::Const) continue;
            // A relative address may reach any register at run time, so the highest one named in
            // the code says nothing.
            if (source.rel) return limit;
            // A shader that reads only c7 gives 8, since the values are laid out from c0 without
            // gaps.
            end = std::max(end, source.reg + 1);
        }
    }
    return std::min(end, limit);
}

// The values of a material, laid out as the registers of one of its shaders.
struct Registers {
    std::vector<V4> values;  // as many as the shader reads, or the engine fills
    std::vector<ConstantArena::Reference> references;
    std::uint32_t limit;

    Registers(std::uint32_t read, std::uint32_t all) : values(read), limit(all) {}

    void take(const qv_materials::Binding& binding) {
        const std::uint64_t first = binding.code_register();
        if (const auto* param = std::get_if<const qv_materials::irds::Param*>(&binding.source)) {
            // The shorter of the two counts wins, and what the shader does not read is dropped.
            // With 8 registers read, a parameter of 4 vectors at c6 fills c6 and c7 only.
            const std::size_t count = std::min<std::size_t>((*param)->values.size(), binding.count);
            for (std::size_t i = 0; i < count && first + i < values.size(); ++i) {
                const auto& [x, y, z, w] = (*param)->values[i];
                values[first + i] = {x, y, z, w};
            }
        } else if (first + binding.count <= limit) {
            // What has no value in the material is left for the engine, by name. Unlike a
            // parameter it may make the block longer: 8 registers read and 4 vectors at c10 give
            // 14. One that would pass the limit is left out whole.
            references.push_back({std::string(binding.name), static_cast<std::uint32_t>(first), binding.count});
            values.resize(std::max(values.size(), static_cast<std::size_t>(first + binding.count)));
        }
    }
};

}  // namespace

// One call of add_model_tagged.
class Scene::Adding {
public:
    Adding(Scene& scene, const ModelSource& source, const std::optional<SectorTag>& tag)
        : scene_(scene), source_(source), tag_(tag), ranges_(source.model.index_records.size()) {
        // The indices of 16 bits lie in front of the vertex data, so they end where the earliest
        // stream begins. Reading stops there, or at the end of the data if that comes first.
        std::uint64_t end = source.data.size();
        for (const StreamRecord& stream : source.model.stream_records)
            end = std::min<std::uint64_t>(end, stream.offset);
        // All of them are widened at once and keep their order, so the start in an index record
        // also holds as a position in `indices_`. An odd byte at the end is left out.
        for (std::uint64_t at = 0; at + 2 <= end; at += 2) indices_.push_back(index_at<std::uint16_t>(at));
        if (tag) groups_ = groups_of_nodes(source.model);
    }

    Report run() {
        if (source_.model.stream_records.empty()) return {};
        const auto materials =
            qv_materials::materials::model_materials(source_.model, source_.libraries, source_.variant);
        // Marks where this model's draws begin, so that the loop at the end moves only their
        // indices and not those of earlier models.
        const std::size_t first_draw = scene_.draws_.size();
        for (const qv_materials::PassEntry& entry : materials.entries) add(entry);
        // Raised only after the entries are added, because add() writes the current count into
        // each draw as the number of its model.
        ++scene_.model_count_;

        // Only now it is known which indices there are.
        constexpr std::uint32_t size = sizeof(indices_[0]);
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(indices_.data()), indices_.size() * size);
        const BufferPool::Place all = scene_.indices_.add(*scene_.device_, bytes, size);
        // Until now the draws count from the start of this model's own indices. If the pool places
        // them at 12000, a draw that begins at 300 begins at 12300.
        for (SceneDraw& draw : std::span(scene_.draws_).subspan(first_draw)) {
            draw.indices.buffer = all.buffer;
            draw.indices.first += all.first;
        }
        // The report is moved out, so an Adding can run only once.
        return std::move(report_);
    }

private:
    // A run of indices, looked through once.
    struct Range {
        // A position in `indices_`, not in the file.
        std::uint32_t first = 0;
        std::uint32_t count = 0;
        // Kept so that each stream drawn with this run can be checked without going through the
        // indices again.
        std::uint32_t highest = 0;
        bool is_sound = false;  // whole triangles that are there
    };

    // Puts the number together from its bytes, lowest first, so the data needs no alignment: 34 12
    // becomes 0x1234. The caller has to make sure that all bytes are there.
    template <class Number>
    Number index_at(std::uint64_t position) const {
        Number value = 0;
        for (std::size_t i = 0; i < sizeof(Number); ++i) {
            value = static_cast<Number>(value | static_cast<Number>(source_.data[position + i]) << (8 * i));
        }
        return value;
    }

    void add(const qv_materials::PassEntry& entry) {
        // The pass is settled before the material, so a piece for a pass that is not drawn counts
        // as that and not as a missing material.
        const std::optional<Pass> pass = pass_of(entry.pass_key);
        if (!pass) {
            if (qv_system::environment("QV_PASS_DEBUG")) {
                std::fprintf(stderr, "pass key %08x not drawn\n", entry.pass_key);
            }
            ++report_.no_pass;
            return;
        }
        if (!entry.material) {
            ++report_.missing_material;
            return;
        }

        const Model& model = source_.model;
        // An entry without a node, a range or a known declaration is passed over without being
        // counted. Numbers that are given but point outside the model count as skipped.
        if (!entry.record_index || !entry.range_index || entry.decl >= model.decls.size()) return;
        if (*entry.record_index >= model.nodes.size() || *entry.range_index >= model.index_records.size()) {
            ++report_.skipped;
            return;
        }
        const auto& node = model.nodes[*entry.record_index];
        if (!node.stream_record) return;
        // The reference stays good, because `ranges_` gets its full size in the constructor and
        // does not grow.
        const Range& range = range_at(*entry.range_index);
        // Has to come before the pipeline and the vertices: both use the stream's number, and
        // vertices_of cuts the stream out of the data, without checking again.
        if (!is_sound(range, model.decls[entry.decl], *node.stream_record, *pass)) {
            ++report_.skipped;
            return;
        }

        // Comes before the material and the vertices, so a piece whose pipeline fails leaves
        // neither of them in the scene.
        const auto pipeline = pipeline_for(*entry.material, model.decls[entry.decl],
                                           model.stream_records[*node.stream_record].stride, *pass);
        if (!pipeline) return;
        SceneDraw draw = {.pipeline = *pipeline,
                          .material = material_for(*entry.material, entry.hash, *pass),
                          .model = scene_.model_count_,
                          .stream = *node.stream_record,
                          .indices = {.first = range.first},
                          .index_count = range.count,
                          .vertices = vertices_of(*node.stream_record),
                          .box = node.box,
                          .pass = *pass};
        if (tag_) {
            draw.sector = static_cast<std::int32_t>(tag_->sector);
            // There are eight levels, and all groups past the last share it: group 11 takes
            // levels[7].
            draw.level = tag_->levels[std::min(groups_[*entry.record_index], tag_->levels.size() - 1)];
        }
        scene_.draws_.push_back(draw);
        ++report_.drawn;
    }

    std::optional<Pass> pass_of(std::uint32_t key) const {
        // The owner's choice for water goes before the usual table and is not put through
        // is_drawn.
        if (scene_.water_pass && key == qv_materials::passes::pass_key("qv_water")) return scene_.water_pass;
        const auto pass = scene_.reflection ? Pass::from_key_reflection(key) : Pass::from_key(key);
        // Unknown keys and passes that are switched off give the same result, so both end up in
        // `no_pass`.
        return pass && is_drawn(*pass) ? pass : std::nullopt;
    }

    // Pipelines take long to build: there are none for passes that are never drawn.
    bool is_drawn(Pass pass) const {
        if (pass == Pass::PreZed) return scene_.tweaks_.draw_pre_zed;
        return scene_.has_mirrors || (pass != Pass::OpaqueReflection && pass != Pass::AlphaTestReflection);
    }

    // ---- Indices and vertices

    const Range& range_at(std::size_t number) {
        std::optional<Range>& range = ranges_[number];
        // Reading once is more than a saving: a run of 32 bits is appended when it is read, and a
        // second reading would append it again. A failed run is remembered too, as not sound.
        if (!range) range = read_range(source_.model.index_records[number]);
        return *range;
    }

    Range read_range(const IndexRecord& record) {
        // For a record of 16 bits this is already the position: a packed value of 2400 begins at
        // index 300.
        Range range = {.first = record.packed >> 3, .count = record.count};
        if (record.count == 0 || record.count % 3 != 0) return range;
        if (record.is_32_bit()) {
            if (!append(record)) return range;
            // In a 32-bit record the start refers to the file's bytes, so it is replaced by the
            // place where append() has just put the run.
            range.first = static_cast<std::uint32_t>(indices_.size() - record.count);
        }
        // Added in 64 bits, since a damaged record could make the sum wrap round and pass.
        if (std::uint64_t{range.first} + range.count > indices_.size()) return range;
        // The count is not 0 here, so there is an element to point to.
        range.highest = *std::max_element(indices_.begin() + range.first, indices_.begin() + range.first + range.count);
        range.is_sound = true;
        return range;
    }

    // Puts a run of indices that have 32 bits in the file behind the others. False when it is not all there, or names a
    // vertex that cannot exist: the runs of a damaged model may each go on through all its vertices.
    bool append(const IndexRecord& record) {
        if (record.start() + std::uint64_t{record.count} * 4 > source_.data.size()) return false;
        // Remembered so that a run that fails halfway can be taken out again and leaves no unused
        // indices to upload.
        const std::size_t others = indices_.size();
        for (std::uint32_t i = 0; i < record.count; ++i) {
            const auto index = index_at<std::uint32_t>(record.start() + std::uint64_t{i} * 4);
            // A vertex takes at least one byte, so there cannot be more vertices than bytes. This
            // is only a first, rough bound; is_sound compares with the vertex count of the stream.
            if (index >= source_.data.size()) {
                indices_.resize(others);
                return false;
            }
            indices_.push_back(index);
        }
        return true;
    }

    static std::uint64_t end_of(const StreamRecord& stream) {
        // The product is made in 64 bits, so that large values cannot wrap and seem to fit.
        return stream.offset + std::uint64_t{stream.stride} * stream.vertex_count;
    }

    bool is_sound(const Range& range, const qv_assets::model::Decl& decl, std::uint32_t stream_number,
                  Pass pass) const {
        if (stream_number >= source_.model.stream_records.size()) return false;
        const StreamRecord& stream = source_.model.stream_records[stream_number];
        // Shadows may be drawn with the first fields of a vertex only.
        const bool fits = decl.stride == stream.stride || (is_shadow(pass) && decl.stride < stream.stride);
        // The highest index must lie below the count: a stream of 100 vertices allows 99 at most.
        // The end is compared with the data here so that vertices_of can cut it out.
        return fits && stream.stride != 0 && range.is_sound && range.highest < stream.vertex_count &&
               end_of(stream) <= source_.data.size();
    }

    BufferPool::Place vertices_of(std::uint32_t stream_number) {
        // Many nodes may share a stream, and it is uploaded for the first of them only.
        const auto [place, is_new] = vertices_.try_emplace(stream_number);
        if (is_new) {
            const StreamRecord& stream = source_.model.stream_records[stream_number];
            const auto bytes = source_.data.subspan(stream.offset, end_of(stream) - stream.offset);
            // The stride is the size of one element, so that the place counts in vertices, as the
            // draw call needs it.
            place->second = scene_.vertices_.add(*scene_.device_, bytes, stream.stride);
        }
        return place->second;
    }

    // ---- Pipelines

    std::optional<std::uint32_t> pipeline_for(const qv_materials::Material& material,
                                              const qv_assets::model::Decl& decl, std::uint32_t stride, Pass pass) {
        const auto vertex_code = material.shader.vs_code();
        const auto& shader = scene_.built_->shaders.parsed(vertex_code);
        if (!shader) {
            report_.failures.push_back(std::string(pass.name()) + ": vs parse: " + shader.error().text());
            return std::nullopt;
        }
        VertexInput input = VertexInput::of(decl, *shader);
        // The step from vertex to vertex is that of the stream. A shadow declaration of 12 bytes
        // on a stream of 32 must still move on by 32.
        input.stride = stride;
        report_.inputs += input.problems;

        const auto& built = scene_.built_->pipeline({.vertex_code = vertex_code,
                                                     .pixel_code = material.shader.ps_code(),
                                                     .input = input,
                                                     .pass = pass,
                                                     .alphatest_variant = scene_.tweaks_.alphatest_variant});
        if (!built) {
            const std::string& text = built.error();
            // Compares the addresses of the texts, not the texts, as the cache holds one for each
            // failed pipeline. Later pieces with the same pipeline are left out without another
            // entry in the report.
            if (std::ranges::count(scene_.failures_, &text) > 0) return std::nullopt;
            scene_.failures_.push_back(&text);
            report_.failures.push_back(text);
            return std::nullopt;
        }
        // The current size is the index that a new pipeline will get; for a known one it is
        // ignored and the old index returned.
        const auto [known, is_new] =
            scene_.pipeline_index_.try_emplace(&*built, static_cast<std::uint32_t>(scene_.pipelines_.size()));
        if (is_new) scene_.pipelines_.push_back(&*built);
        return known->second;
    }

    // ---- Materials

    std::uint32_t material_for(const qv_materials::Material& material, std::uint32_t hash, Pass pass) {
        const ViewSlot slot = is_shadow(pass) ? ViewSlot::Shadow : ViewSlot::Main;
        // The rotation keeps the order of the two shaders in the key. Without it, swapped shaders
        // would give the same number, and two equal ones would always give 0.
        const std::uint64_t shaders =
            qv_base::fnv1a_64(material.shader.vs_code()) ^ std::rotl(qv_base::fnv1a_64(material.shader.ps_code()), 1);
        // The slot is part of the key because a material used for both the main view and shadows
        // needs constants in both arenas.
        const auto [known, is_new] = scene_.material_index_.try_emplace(
            {hash, shaders + static_cast<std::uint64_t>(slot)}, static_cast<std::uint32_t>(scene_.materials_.size()));
        if (is_new) scene_.materials_.push_back(material_gpu(material, slot));
        return known->second;
    }

    MaterialGpu material_gpu(const qv_materials::Material& material, ViewSlot slot) {
        MaterialGpu gpu = {.slot = slot};
        const auto registers_of = [&](std::span<const std::uint8_t> code, std::uint32_t all) {
            return Registers(registers_read(scene_.built_->shaders.parsed(code), all), all);
        };
        Registers vertex = registers_of(material.shader.vs_code(), PipelineLayouts::vertex_registers);
        Registers pixel = registers_of(material.shader.ps_code(), PipelineLayouts::pixel_registers);
        // If the bindings cannot be had, the material is still made, with its registers unfilled
        // and no textures.
        if (const auto bindings = material.bindings()) {
            for (const qv_materials::Binding& binding : *bindings) {
                constexpr std::uint32_t floats = 2;
                // Bindings for other kinds of registers have no place in the arenas and are passed
                // over.
                if (binding.register_set == floats) (binding.pixel ? pixel : vertex).take(binding);
                if (binding.is_sampler() && binding.pixel) take_texture(binding, gpu);
            }
        }
        for (const Registers* registers : {&vertex, &pixel}) {
            // Counts once for each new material and shader, however many draws use the material.
            for (const auto& reference : registers->references) ++scene_.engine_constants_[reference.name];
        }
        // The arena is that of the slot, and Drawing looks these offsets up in the same one. The
        // values go in only now because take() may still have made them longer.
        gpu.vertex_constants = scene_.arena(slot).add(vertex.values, vertex.references);
        gpu.pixel_constants = scene_.arena(slot).add(pixel.values, pixel.references);
        return gpu;
    }

    void take_texture(const qv_materials::Binding& binding, MaterialGpu& gpu) {
        // What the engine has by this name also stands in for the material's own texture if that is missing.
        gpu.named_textures.push_back({binding.code_register(), std::string(binding.name)});
        const auto* source = std::get_if<const qv_materials::irds::Sampler*>(&binding.source);
        // No texture in the material: the register then depends on what the engine supplies.
        if (!source) return;
        const qv_materials::irds::Sampler& sampler = **source;
        if (source_.textures) {
            // Must come before the sampler is asked for below. The name of the sampler decides on
            // sRGB, which is why the owner has to fill srgb_names before adding models.
            scene_.textures_.load(sampler.texture, *source_.textures, scene_.srgb_names.contains(binding.name));
        }
        // When there is nothing for this sampler, the entry by name made above is all that the
        // register has.
        if (const auto* states = scene_.textures_.sampler(sampler)) {
            gpu.textures.push_back({binding.code_register(), sampler.texture, states});
        }
    }

    Scene& scene_;
    // Source and tag are only referred to, which is enough because an Adding does not outlive the
    // call that makes it.
    const ModelSource& source_;
    const std::optional<SectorTag>& tag_;
    Report report_;
    std::vector<std::uint32_t> indices_;                   // of 32 bits, though few models have so many vertices
    std::vector<std::optional<Range>> ranges_;             // by index record
    std::map<std::uint32_t, BufferPool::Place> vertices_;  // by stream record
    std::vector<std::size_t> groups_;                      // of the model's nodes, when there is a tag
};

Report Scene::add_model_tagged(const ModelSource& source, const std::optional<SectorTag>& tag) {
    // Ranges and stream places are forgotten with this object, so they are shared within one model
    // only. Materials and pipelines are kept in the scene and shared among all its models.
    return Adding(*this, source, tag).run();
}

}  // namespace qv_scene
