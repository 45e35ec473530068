/*
 * Packs the constant registers of many shaders into one array, which finish() uploads as a uniform
 * buffer and write() then keeps up to date. add() gives each distinct shader a window and notes
 * under which name and count the engine fills which registers. write() puts new values into the
 * array first and then sends the altered stretch, so the array and the buffer stay alike. The
 * calls have to come in this order: add(), finish(), write().
 */
#include "qv-scene/constants.hpp"

#include <algorithm>

#include "qv-base/hashes.hpp"

namespace qv_scene {
namespace {

using qv_math::V4;

// Windows begin at multiples of 256 bytes.
constexpr std::size_t window_step = 16;  // registers

std::span<const std::uint8_t> bytes_of(std::span<const V4> registers) {
    return {reinterpret_cast<const std::uint8_t*>(registers.data()), registers.size_bytes()};
}

// Each step takes in the hash so far, so the order of the references counts as well as their names
// and places.
std::uint64_t hash_of(std::span<const V4> registers, const std::vector<ConstantArena::Reference>& references) {
    std::uint64_t hash = qv_base::fnv1a_64(bytes_of(registers), registers.size());
    for (const auto& reference : references) {
        hash = qv_base::fnv1a_64({reinterpret_cast<const std::uint8_t*>(reference.name.data()), reference.name.size()},
                                 hash);
        hash = (hash * 31 + reference.reg) * 31 + reference.count;
    }
    return hash;
}

// Shaders may list constants that they do not read, in registers that now hold others.
bool share_registers(const std::vector<ConstantArena::Reference>& references) {
    // Compares each reference with those before it, as half-open ranges. Registers 4 to 7 and
    // register 7 overlap, since 7 < 8 and 4 < 8; register 8 would not.
    for (auto one = references.begin(); one != references.end(); ++one) {
        const bool is_shared = std::any_of(references.begin(), one, [&](const ConstantArena::Reference& other) {
            return one->reg < other.reg + other.count && other.reg < one->reg + one->count;
        });
        if (is_shared) return true;
    }
    return false;
}

}  // namespace

std::uint32_t ConstantArena::add(std::span<const V4> registers, const std::vector<Reference>& references) {
    const auto start = static_cast<std::uint32_t>(registers_.size());
    // The offset is in bytes, while `start` counts registers of 16 bytes.
    const auto [window, is_new] =
        windows_.try_emplace(hash_of(registers, references), static_cast<std::uint32_t>(start * sizeof(V4)));
    if (!is_new) return window->second;
    registers_.insert(registers_.end(), registers.begin(), registers.end());
    // Rounds up so that the next window starts at an allowed offset: 20 registers become 32, and
    // the next begins at byte 512.
    registers_.resize((registers_.size() + window_step - 1) / window_step * window_step);
    const bool is_shared = share_registers(references);
    if (is_shared) shared_windows_.push_back({start, references});
    for (const Reference& reference : references) {
        // The entry is made for shared windows too, because write() asks only for values listed
        // here and looks them up with at().
        Target& target = targets_[{reference.name, reference.count}];
        if (!is_shared) target.registers.push_back(start + reference.reg);
    }
    return window->second;
}

void ConstantArena::finish(const qv_gpu::Device& device, const PipelineLayouts& layouts) {
    // The last window reaches beyond its registers.
    buffer_ = device.create_buffer({.label = "constant arena",
                                    .usage = qv_gpu::BufferUsage::Uniform | qv_gpu::BufferUsage::CopyTarget,
                                    .size = size() + PipelineLayouts::vertex_registers * sizeof(V4),
                                    .contents = std::as_bytes(std::span(registers_))});
    vertex_constants_ = layouts.bind_vertex_constants(buffer_);
    pixel_constants_ = layouts.bind_pixel_constants(buffer_);
}

// The last values go along with the registers that hold them, so the copy's write() still skips
// what is unchanged. Offsets from add() stay valid in it.
ConstantArena ConstantArena::copy() const {
    ConstantArena arena;
    arena.registers_ = registers_;
    arena.targets_ = targets_;
    arena.shared_windows_ = shared_windows_;
    return arena;
}

void ConstantArena::write(const qv_gpu::Device& device,
                          const std::function<Value(std::string_view name, std::uint32_t count)>& value_of) {
    // An empty range, which put() widens.
    std::size_t changed_start = registers_.size(), changed_end = 0;
    const auto put = [&](const std::vector<V4>& value, std::uint32_t first, std::uint32_t count) {
        // A value shorter than `count` leaves the remaining registers alone; a longer one is cut
        // off.
        const std::size_t size = std::min<std::size_t>(value.size(), count);
        std::copy_n(value.begin(), size, registers_.begin() + first);
        changed_start = std::min<std::size_t>(changed_start, first);
        changed_end = std::max(changed_end, first + size);
    };
    bool has_changed = false;
    for (auto& [key, target] : targets_) {
        const auto& [name, count] = key;
        Value value = value_of(name, count);
        if (!value || value == target.last) continue;
        for (const std::uint32_t first : target.registers) put(*value, first, count);
        target.last = std::move(value);
        has_changed = true;
    }
    if (!has_changed) return;
    // One changed value may overwrite a register that a later reference owns, so all are put again
    // in order.
    for (const auto& [start, references] : shared_windows_) {
        for (const auto& [name, reg, count] : references) {
            if (const Value& value = targets_.at({name, count}).last) put(*value, start + reg, count);
        }
    }
    if (changed_start >= changed_end) return;
    // One upload covers everything between the outermost changes: for registers 3 and 40 it sends
    // 38 registers, 608 bytes from byte 48.
    const auto changed = std::span(registers_).subspan(changed_start, changed_end - changed_start);
    device.write_buffer(buffer_, std::as_bytes(changed), changed_start * sizeof(V4));
    uploaded_ += changed.size_bytes();
}

}  // namespace qv_scene
