/*
 * Lays out particle classes as binary records of a fixed size behind a header of 32 bytes. The add
 * functions append the fields of one class strictly in file order, so the order of the calls and
 * of the arguments is the format itself. Each record is built in a buffer of its own, then filled
 * up to the size its version demands.
 */
#include "writers/particles.hpp"

#include <stdexcept>

namespace demo::particles {

namespace {

constexpr std::size_t row = 16;  // vectors start at multiples of it

template <typename Enum>
std::uint32_t word(Enum value) {
    return static_cast<std::uint32_t>(value);
}

template <typename... Floats>
void floats(ByteBuilder& out, Floats... values) {
    (out.f32(values), ...);
}

void add(ByteBuilder& out, const Envelope& envelope) {
    // The binding has to name every member, so an Envelope with one more would not compile until
    // this is adapted.
    const auto& [start, held, end, attack, hold, decay] = envelope;
    floats(out, start, held, end, attack, hold, decay);
}

void add(ByteBuilder& out, const Wave& wave) {
    out.u32(wave.target).u32(wave.shape);
    floats(out, wave.rate, wave.amount, wave.amplitude, wave.phase);
}

// Each colour takes a row of its own, but the first is not aligned here: the caller has to do so
// beforehand.
void add(ByteBuilder& out, const ColourEnvelope& colour) {
    for (const auto& [red, green, blue] : {colour.start, colour.held, colour.end}) {
        floats(out, red, green, blue);
        out.align(row);
    }
    floats(out, colour.attack, colour.hold, colour.decay);
}

// Vectors take a row each.
void add(ByteBuilder& out, const Point& vector) {
    const auto& [x, y, z] = vector;
    // Aligned on both sides: a vector that follows 36 bytes starts at 48, and the next field at
    // 64.
    out.align(row);
    floats(out, x, y, z);
    out.align(row);
}

void add_flag(ByteBuilder& out, bool value) {
    out.u32(value ? 1 : 0);
}

void add_birth(ByteBuilder& out, const Class& particle) {
    out.fill(row);
    floats(out, particle.life, particle.life_randomness, particle.rate);
    add_flag(out, particle.starts_full);
    out.u32(word(particle.volume));
    add(out, particle.volume_size);
    out.u32(0).u32(particle.surface_velocity);
    floats(out, particle.surface_variance, particle.least_speed, particle.speed_range, particle.emitter_velocity,
           particle.spread[0], particle.spread[1]);
    for (const Wave& wave : particle.waves) add(out, wave);
    // Pairs in this order: both widths, both heights, both rotations.
    for (const auto& [from, to] : {particle.width, particle.height, particle.rotation}) floats(out, from, to);
}

void add_motion(ByteBuilder& out, const Class& particle) {
    // Fixed for every class, since Class has no members for them. They still have to be written to
    // keep the later fields in place.
    constexpr float collision_probability = 0, collision_damping = 0;
    out.u32(word(particle.turning));
    floats(out, collision_probability, collision_damping);
    add(out, particle.acceleration);
    add(out, particle.wind);
    floats(out, particle.drag);
    add(out, particle.drag_direction);
}

void add_looks(ByteBuilder& out, const Class& particle) {
    constexpr bool stays_at_emitter = false;
    add(out, particle.width_factor);
    add(out, particle.height_factor);
    add(out, particle.turned);
    add_flag(out, stays_at_emitter);
    add(out, particle.alpha);
    // The colours do not align themselves, and the alpha envelope before them ends in the middle
    // of a row.
    out.align(row);
    add(out, particle.colour);
    out.align(row);
    add(out, particle.emissivity);
    out.u32(particle.tint_mode);
    add(out, particle.tint);
    out.align(row);
}

void add_influences(ByteBuilder& out, const Class& particle) {
    std::vector<Influence> influences = particle.influences;
    if (influences.size() > 5) throw std::length_error(particle.name + " has too many influences");
    // Empty slots are written too, with source 0 and target `nothing`. Five slots of 32 bytes are
    // the 160 by which a record of version 2 is longer than one of version 3.
    influences.resize(5);
    for (const Influence& influence : influences) {
        out.u32(influence.source).u32(influence.target);
        add(out, influence.factor);
    }
}

void add_name(ByteBuilder& out, const std::string& name) {
    constexpr std::size_t room = 32;
    // Exactly 32 letters are allowed; they fill the room to its end, with nothing behind them.
    if (name.size() > room) throw std::length_error(name + " is too long for a class of particles");
    out.fill(2 * row).text(name).fill(room - name.size());
}

void add_drawing(ByteBuilder& out, const Class& particle) {
    constexpr bool shadowed = false;
    constexpr float shadow_amount = 0, light_attenuation = 0;
    out.u32(word(particle.light));
    add_flag(out, particle.animated);
    // Here fade_out comes before fade_in, the other way round than in Class.
    floats(out, particle.light_amount, particle.fade_out, particle.fade_in, particle.near_clip, particle.far_clip);
    add_flag(out, shadowed);
    floats(out, shadow_amount);
    add_flag(out, particle.soft);
    floats(out, particle.soft_scale);
    add_flag(out, particle.low_resolution);
    out.u32(word(particle.blend)).u32(particle.sorting).u32(word(particle.facing));
    floats(out, light_attenuation);
    add(out, Point{0, 1, 0});  // the sprite's upper side
}

}  // namespace

// Influences are written for version 2 only; in version 3 those of a class are passed over without
// an error.
Bytes file(std::uint32_t version, const std::vector<Class>& classes) {
    const std::size_t record_size = version == 3 ? 736 : 896;
    ByteBuilder out;
    out.u32(version).u32(static_cast<std::uint32_t>(classes.size() * record_size + 12)).fill(8);
    out.u32(static_cast<std::uint32_t>(classes.size())).u32(16).fill(8);
    for (const Class& particle : classes) {
        // Alignment counts from the start of this buffer. It still holds in the file, because the
        // header and both record sizes are multiples of 16.
        ByteBuilder record;
        add_birth(record, particle);
        add_motion(record, particle);
        add_looks(record, particle);
        if (version == 2) add_influences(record, particle);
        add_name(record, particle.name);
        add_drawing(record, particle);
        // What the add functions write must not exceed record_size, as the difference is unsigned.
        out.append(record.bytes).fill(record_size - record.size());
    }
    return out.bytes;
}

}  // namespace demo::particles
