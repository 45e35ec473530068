/*
 * Finds a texture view and a sampler for each slot that a shader reads, so that a bind group can
 * be made even when textures are missing. load fills a table by key, sampler keeps one sampler for
 * each set of states, and the setters store what the engine supplies. bindings then walks a layout
 * and asks vertex_source or pixel_source, which end at one-texel placeholders. Textures, names and
 * slots that are not found here are looked up in shared_, if there is one. The bindings point into
 * the tables of this object and of shared_, so both must still exist when they are used.
 */
#include "qv-scene/material.hpp"

#include <algorithm>
#include <utility>

#include "qv-scene/half.hpp"

namespace qv_scene {
namespace {

using qv_assets::texture::Shape;
using qv_shader::SamplerKind;

constexpr std::array<std::uint8_t, 4> transparent_black = {0, 0, 0, 0};
constexpr std::array<std::uint8_t, 4> white = {255, 255, 255, 255};

// The view of a new texture of one texel; the texture lives as long as its view.
qv_gpu::TextureView placeholder_value(const qv_gpu::Device& device, qv_gpu::TextureShape shape,
                                      const std::array<std::uint8_t, 4>& fill) {
    const qv_gpu::Texture texture = device.create_texture({.label = "placeholder", .shape = shape});
    // The write covers all layers at once, so the four bytes are repeated for each; six layers
    // take 24 bytes.
    std::vector<std::byte> texels;
    for (std::uint32_t layer = 0; layer < texture.depth(); ++layer) {
        for (const std::uint8_t channel : fill) texels.push_back(std::byte{channel});
    }
    device.write_texture(texture, texels);
    return texture.create_view({.label = "placeholder"});
}

// A view of another shape cannot be bound to the slot, so pixel_source uses this to pass over a
// texture that does not match.
bool fits(SamplerKind kind, Shape shape) {
    switch (kind) {
        case SamplerKind::Tex2d:
            return shape == Shape::Flat;
        case SamplerKind::Cube:
            return shape == Shape::Cube;
        case SamplerKind::Volume:
            return shape == Shape::Volume;
    }
    // A new sampler kind needs a case above, because reaching this point is undefined behaviour.
    std::unreachable();
}

// Four halves for each point, in the order x, y, z, w: the 8 bytes of one Rgba16Float texel.
std::vector<std::uint16_t> halves_of(std::span<const qv_math::V4> points) {
    std::vector<std::uint16_t> halves;
    for (const qv_math::V4& point : points) {
        for (const float value : {point.x, point.y, point.z, point.w}) halves.push_back(half::nearest(value));
    }
    return halves;
}

}  // namespace

// The device is kept by address and used again by load, sampler and the setters, so it has to
// outlive this object.
MaterialTextures::MaterialTextures(const qv_gpu::Device& device, const MaterialTextures* shared)
    : device_(&device),
      shared_(shared),
      plain_sampler_(device.create_sampler({.label = "placeholder", .between_mips = qv_gpu::Filter::Linear})),
      transparent_(placeholder_value(device, qv_gpu::TextureShape::Flat, transparent_black)),
      white_(placeholder_value(device, qv_gpu::TextureShape::Flat, white)),
      white_cube_(placeholder_value(device, qv_gpu::TextureShape::Cube, white)),
      white_volume_(placeholder_value(device, qv_gpu::TextureShape::Volume, white)) {}

// ---- The materials' own textures

void MaterialTextures::load(std::uint32_t key, TextureLoader& loader, bool srgb) {
    // The entry is made before anything is tried. A failure leaves it null, and the next call for
    // the key returns at once. It also means that the first call decides on srgb: asking again for
    // the same key with the other value changes nothing.
    const auto [entry, is_new] = textures_.try_emplace(key);
    if (!is_new) return;
    // The loader may offer a place where an upload is shared between users. If it is filled, no
    // file is read; if it is empty, it is filled at the end of this method.
    std::shared_ptr<const GpuTexture>* const shared = loader.uploaded(key, srgb);
    if (shared && *shared) {
        entry->second = *shared;
        return;
    }
    const auto file = loader.dds(key);
    if (!file) return;
    const auto image = qv_assets::texture::Dds::parse(*file);
    if (!image) return;
    if (auto texture = texture::upload(*device_, *image, srgb))
        entry->second = std::make_shared<const GpuTexture>(std::move(*texture));
    if (shared) *shared = entry->second;
}

// An entry that is null counts as not found, so a texture that failed to load here can still come
// from shared_.
const GpuTexture* MaterialTextures::find(std::uint32_t key) const {
    const auto found = textures_.find(key);
    if (found != textures_.end() && found->second) return found->second.get();
    return shared_ ? shared_->find(key) : nullptr;
}

// Counts only what this object holds, without what shared_ could add.
std::size_t MaterialTextures::loaded() const {
    return static_cast<std::size_t>(
        std::ranges::count_if(textures_, [](const auto& entry) { return entry.second != nullptr; }));
}

const qv_gpu::Sampler* MaterialTextures::sampler(const qv_materials::irds::Sampler& sampler) {
    const auto states = qv_materials::SamplerStates::of(sampler);
    if (!states) return nullptr;
    // The key is made of the values alone, in the order in which the material lists its states,
    // and has room for eight. Materials with equal values share one sampler. Its address stays
    // good while others are added, because a std::map does not move its entries, and MaterialGpu
    // relies on that.
    std::array<std::uint32_t, 8> key;
    std::ranges::transform(sampler.states, key.begin(), [](const auto& state) { return state.second; });
    if (const auto known = samplers_.find(key); known != samplers_.end()) return &known->second;

    // Only code 2 clamps; all other codes repeat.
    const auto address = [](std::uint32_t code) {
        return code == 2 ? qv_gpu::AddressMode::ClampToEdge : qv_gpu::AddressMode::Repeat;
    };
    // Codes 0 and 1 give nearest, and codes from 2 up give linear.
    const auto filter = [](std::uint32_t code) { return code >= 2 ? qv_gpu::Filter::Linear : qv_gpu::Filter::Nearest; };
    constexpr std::uint32_t anisotropic = 3;
    // The GPU accepts anisotropy above 1 only when all three filters are linear. With codes 3, 2
    // and 2 for min, mag and mip, a maximum of 8 stays 8 and one of 32 becomes 16; with a mip code
    // of 1 the result is 1.
    const bool is_anisotropic = states->min_filter == anisotropic && states->mag_filter >= 2 && states->mip_filter >= 2;
    return &samplers_
                .emplace(key, device_->create_sampler(
                                  {.label = "material",
                                   .magnify = filter(states->mag_filter),
                                   .minify = filter(states->min_filter),
                                   .between_mips = filter(states->mip_filter),
                                   .address_u = address(states->address_u),
                                   .address_v = address(states->address_v),
                                   .address_w = address(states->address_w),
                                   .anisotropy = static_cast<std::uint16_t>(
                                       is_anisotropic ? std::clamp(states->max_anisotropy, 1u, 16u) : 1)}))
                .first->second;
}

// ---- What the engine supplies

void MaterialTextures::set_named(std::string_view name, qv_gpu::TextureView view) {
    named_.insert_or_assign(std::string(name), std::move(view));
}

// A second call for a register replaces both the view and the flag. A forced view makes
// pixel_source skip the material's own texture.
void MaterialTextures::set_slot(std::uint32_t reg, qv_gpu::TextureView view, bool forced) {
    slots_.insert_or_assign(reg, Slot{std::move(view), forced});
}

void MaterialTextures::set_slot(std::uint32_t reg, std::array<std::uint8_t, 4> rgba, bool forced) {
    set_slot(reg, placeholder_value(*device_, qv_gpu::TextureShape::Flat, rgba), forced);
}

void MaterialTextures::set_deform_points(std::span<const qv_math::V4> points) {
    // The old texture is dropped first, so an empty list leaves none here and deform_points() goes
    // back to the one of shared_.
    deform_points_ = {};
    if (points.empty()) return;
    // Halves would shake what a power play carries some hundred metres: there they are a hand's breadth apart.
    const bool has_floats = has(device_->features(), qv_gpu::Features::Float32Filterable);
    // One row with one texel for each point. The format chosen here is what write_deform_points
    // looks at later to decide how to pack the points.
    deform_points_ = device_->create_texture(
        {.label = "deform points",
         .format = has_floats ? qv_gpu::TextureFormat::Rgba32Float : qv_gpu::TextureFormat::Rgba16Float,
         .width = static_cast<std::uint32_t>(points.size())});
    write_deform_points(points);
}

void MaterialTextures::write_deform_points(std::span<const qv_math::V4> points) {
    // The number of points is limited to the width of the texture. With a width of 100, 120 points
    // write the first 100, and 40 points leave the last 60 texels as they were. Only this object's
    // own texture is written, never that of shared_, so without one the call does nothing.
    const std::size_t count = std::min<std::size_t>(points.size(), deform_points_ ? deform_points_.width() : 0);
    if (count == 0) return;
    const qv_gpu::TextureRegion written = {.width = static_cast<std::uint32_t>(count)};
    if (deform_points_.format() == qv_gpu::TextureFormat::Rgba32Float) {
        device_->write_texture(deform_points_, std::as_bytes(points.first(count)), written);
    } else {
        device_->write_texture(deform_points_, qv_gpu::bytes_of(halves_of(points.first(count))), written);
    }
}

const qv_gpu::TextureView* MaterialTextures::named(std::string_view name) const {
    if (const auto found = named_.find(name); found != named_.end()) return &found->second;
    return shared_ ? shared_->named(name) : nullptr;
}

// The nearest entry hides the one behind it completely: a slot set here without force also hides a
// forced one in shared_.
const MaterialTextures::Slot* MaterialTextures::slot(std::uint32_t reg) const {
    if (const auto found = slots_.find(reg); found != slots_.end()) return &found->second;
    return shared_ ? shared_->slot(reg) : nullptr;
}

// ---- Bound together

std::vector<qv_gpu::Binding> MaterialTextures::bindings(const TextureLayout& layout,
                                                        const MaterialGpu& material) const {
    std::vector<qv_gpu::Binding> bindings;
    for (const TextureLayout::Slot& slot : layout.slots) {
        // The sources give a placeholder rather than nothing, since a bind group has to fill all
        // bindings of its layout.
        const auto [view, sampler] = slot.pixel ? pixel_source(slot, material) : vertex_source(slot);
        bindings.push_back({slot.texture_binding, view});
        bindings.push_back({slot.sampler_binding, sampler});
    }
    return bindings;
}

MaterialTextures::Source MaterialTextures::vertex_source(const TextureLayout::Slot& slot) const {
    if (slot.kind != SamplerKind::Tex2d) return {&placeholder(slot.kind), &plain_sampler_};
    // A flat sampler in a vertex shader is taken to read the deform points. Without any it gets
    // transparent black rather than white, so that the shader reads zeros.
    return {deform_points() ? &deform_points().view() : &transparent_, &plain_sampler_};
}

// The material's own texture; else, for a flat one, what the engine has under the sampler's name, then what it has for
// the register.
MaterialTextures::Source MaterialTextures::pixel_source(const TextureLayout::Slot& slot,
                                                        const MaterialGpu& material) const {
    // Views supplied by register or name are used for flat slots only. A cube or volume slot goes
    // straight from the material's own texture to a white placeholder.
    const bool is_flat = slot.kind == SamplerKind::Tex2d;
    const Slot* supplied = is_flat ? this->slot(slot.reg) : nullptr;
    const bool is_forced = supplied && supplied->forced;

    const auto own = std::ranges::find(material.textures, slot.reg, &MaterialGpu::Texture::reg);
    if (own != material.textures.end() && !is_forced) {
        const GpuTexture* texture = find(own->key);
        // Only here does the material's own sampler come into play; the other sources use the
        // plain one. A texture that is not loaded or has the wrong shape falls through to them.
        if (texture && fits(slot.kind, texture->shape)) return {&texture->texture.view(), own->sampler};
    }
    if (!is_flat) return {&placeholder(slot.kind), &plain_sampler_};

    // Forcing a slot skips only the material's own texture: a view found by name still comes
    // before the one for the register.
    const auto by_name = std::ranges::find(material.named_textures, slot.reg, &MaterialGpu::NamedTexture::reg);
    if (by_name != material.named_textures.end()) {
        if (const qv_gpu::TextureView* view = named(by_name->name)) return {view, &plain_sampler_};
    }
    // White is the last resort because multiplying by it leaves a colour unchanged.
    return {supplied ? &supplied->view : &white_, &plain_sampler_};
}

const qv_gpu::TextureView& MaterialTextures::placeholder(SamplerKind kind) const {
    switch (kind) {
        case SamplerKind::Tex2d:
            return white_;
        case SamplerKind::Cube:
            return white_cube_;
        case SamplerKind::Volume:
            return white_volume_;
    }
    std::unreachable();
}

}  // namespace qv_scene
