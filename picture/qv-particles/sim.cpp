/*
 * Advances particles in ticks of fixed length and turns them into sprites for a camera. A tick
 * first runs the emitters, which scale their rates by the car's state and by oscillators and
 * create the particles that have fallen due; then it moves all particles and removes the expired
 * ones. What a particle needs of its emitter is copied at birth, so it can outlive it. Each
 * emitter draws from a generator of its own, which makes the number and order of draws part of the
 * result. Making sprites changes nothing in the system.
 */
#include "qv-particles/sim.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_particles {
namespace {

using qv_math::Xorshift;

constexpr float tick_time = 1.0f / 60;
constexpr float full_turn = 2 * std::numbers::pi_v<float>;

// A generator starts with an odd state, which is never 0.
Xorshift seeded(std::uint32_t seed) {
    constexpr std::uint32_t scramble = 0x9e3779b9;
    return {seed * scramble | 1};
}

// From -1 to 1.
float wave(Lfo::Wave shape, float phase, Xorshift& random) {
    // The phase is expected from 0 to just under 1. The triangle starts at -1, reaches 1 at phase
    // 0.5 and falls again. Only the default case takes a number from the generator, so a change of
    // shape also shifts all later draws.
    switch (shape) {
        case Lfo::Wave::Sine:
            return qv_math::sine(full_turn * phase);
        case Lfo::Wave::Sawtooth:
            return 2 * phase - 1;
        case Lfo::Wave::Triangle:
            return 1 - 4 * std::abs(phase - 0.5f);
        case Lfo::Wave::Square:
            return phase < 0.5f ? 1.0f : -1.0f;
        default:
            return 2 * random.next() - 1;
    }
}

// What an oscillator multiplies its value with.
float factor_of(const Lfo& lfo, float time, Xorshift& random) {
    // Taking off the floor keeps the phase in range for negative turns as well: -0.25 becomes
    // 0.75. An amplitude of 0 gives a factor of 1, and amplitude 0.5 with amount 1 swings it
    // between 0.5 and 1.5.
    const float turns = lfo.rate * time + lfo.phase_offset;
    return lfo.amplitude * lfo.amount * wave(lfo.wave, turns - std::floor(turns), random) + 1;
}

// A random place in the volume, which stands upright on the emitter's normal: y lies along it.
V3 place_in(VolumeType type, const V3& size, Xorshift& random) {
    const auto draw_three = [&] {
        const float x = random.next(), y = random.next(), z = random.next();
        return V3{x, y, z};
    };
    // A box takes the size as its whole edges, a sphere as its half axes: with a size of 4 a box
    // reaches 2 from the centre and a sphere 4. Any other type is a point and draws nothing.
    if (type == VolumeType::Box) return multiply(draw_three() - V3{0.5f, 0.5f, 0.5f}, size);
    if (type != VolumeType::Sphere) return {};
    const V3 direction = direction_or(2 * draw_three() - V3{1, 1, 1}, {0, 1, 0});
    // The cube root keeps places from crowding at the centre. Half the radius encloses an eighth
    // of the volume, and a draw of 0.125 gives just that 0.5.
    return multiply(direction, size) * static_cast<float>(std::cbrt(double{random.next()}));
}

// The axes of an emitter: its normal, and two at right angles to it.
struct Basis {
    V3 tangent, normal, bitangent;

    explicit Basis(const V3& along) : normal(direction_or(along, {0, 1, 0})) {
        // The reference must not be nearly parallel to the normal, or the cross product would
        // shrink towards zero and lose its direction. A normal of (0, 1, 0) therefore takes the x
        // axis as its reference.
        const V3 reference = std::abs(normal.y) < 0.9f ? V3{0, 1, 0} : V3{1, 0, 0};
        tangent = direction_or(cross(reference, normal), {0, 0, 1});
        bitangent = cross(normal, tangent);
    }

    V3 to_world(const V3& v) const { return tangent * v.x + normal * v.y + bitangent * v.z; }
};

// A random direction round the normal, at most `spread` away from it to each side.
V3 direction_near(const Basis& basis, const std::array<float, 2>& spread, Xorshift& random) {
    // The root spreads the draws evenly over a disc instead of heaping them up at its middle.
    // Distances on that disc are then used as angles in radians.
    const float radius = std::sqrt(random.next());
    const float angle = full_turn * random.next();
    const float along_tangent = qv_math::cosine(angle) * radius * spread[0];
    const float along_bitangent = qv_math::sine(angle) * radius * spread[1];
    const float away = std::hypot(along_tangent, along_bitangent);
    // Avoids dividing zero by zero below, which a spread of 0 would otherwise lead to.
    if (away < 1e-6f) return basis.normal;
    const float share = qv_math::sine(away) / away;
    return direction_or(basis.to_world({along_tangent * share, qv_math::cosine(away), along_bitangent * share}),
                        basis.normal);
}

}  // namespace

System::System(std::vector<Params> classes, std::size_t most_particles)
    : classes_(std::move(classes)), most_particles_(most_particles) {
    // Since `emit` never goes beyond this number, adding particles does not have to move the
    // stored ones.
    particles_.reserve(most_particles);
}

std::optional<std::size_t> System::class_index(std::string_view name) const {
    const auto found = std::ranges::find_if(
        classes_, [&](const Params& params) { return qv_base::equal_ignoring_case(params.name, name); });
    if (found == classes_.end()) return std::nullopt;
    return static_cast<std::size_t>(found - classes_.begin());
}

// ---- Emitters

std::uint32_t System::spawn_emitter(std::size_t class_index, std::uint32_t seed, const Placement& placement) {
    // Called for its check alone: `run`, `create` and `move` later use the index without one.
    qv_base::at(classes_, class_index, "particle class");
    constexpr std::uint32_t scramble = 0x9e3779b1;  // emitters with the same seed differ by their ids
    const std::uint32_t id = next_id_++;
    emitters_.push_back(
        {.class_index = class_index, .id = id, .placement = placement, .random = seeded(id * scramble ^ seed)});
    return id;
}

void System::set(std::uint32_t id, const Placement& placement, const Inputs& inputs) {
    const auto emitter = std::ranges::find(emitters_, id, &Emitter::id);
    if (emitter == emitters_.end()) return;
    emitter->placement = placement;
    emitter->inputs = inputs;
}

std::size_t System::stop(std::uint32_t id) {
    // Particles keep the index of their class and no link to the emitter, so nothing else has to
    // be cleared up.
    std::erase_if(emitters_, [&](const Emitter& emitter) { return emitter.id == id; });
    return emitters_.size();
}

void System::burst(std::size_t class_index, std::uint32_t seed, const Placement& placement, const Inputs& inputs,
                   std::uint32_t count) {
    const Params& params = qv_base::at(classes_, class_index, "particle class");
    // This emitter lives only for the call and is not listed, so its id stays 0. Its time is 0
    // too, so oscillators act with nothing but their phase offsets. The particles are there at
    // once, with age 0, and move in the next `step`.
    Emitter emitter{.class_index = class_index, .placement = placement, .inputs = inputs, .random = seeded(seed)};
    emit(emitter, factors(params.modulations, inputs), count);
}

// ---- A tick

void System::step() {
    ++steps_;
    // Emitters go before the movement, so a new particle is moved in the very tick that creates
    // it. Removal keeps the order of the rest, on which `sprites` relies for equal distances.
    for (Emitter& emitter : emitters_) run(emitter);
    for (Particle& particle : particles_) move(particle);
    std::erase_if(particles_, [](const Particle& particle) { return !(particle.age < particle.life); });
}

void System::run(Emitter& emitter) {
    const Params& params = classes_[emitter.class_index];
    const Factors by_inputs = factors(params.modulations, emitter.inputs);
    float rate = params.rate * by_inputs[destination::rate];
    for (const Lfo& lfo : params.lfos) {
        // Oscillators of the rate act here, once a tick, before any particle of the tick makes its
        // own draws.
        if (lfo.destination == destination::rate) rate *= factor_of(lfo, emitter.time, emitter.random);
    }
    if (!std::isfinite(rate)) rate = 0;  // the file is damaged
    // The fraction that is left over waits for later ticks. A rate of 90 adds about 1.5 each tick,
    // so one and two particles come by turns. A negative rate counts as 0 and cannot eat into what
    // is owed.
    emitter.owed += std::max(rate, 0.0f) * tick_time;
    const float due = std::floor(emitter.owed);
    emitter.owed -= due;
    emit(emitter, by_inputs, qv_base::to_int<std::uint32_t>(due));
    emitter.time += tick_time;
}

// What the state of the car multiplies each value with.
System::Factors System::factors(std::span<const Modulation> modulations, const Inputs& inputs) {
    Factors factors;
    factors.fill(1);
    const float sources[] = {
        0, inputs.wheel_speed, inputs.wheel_spin, inputs.wheel_slide, inputs.engine_rpm, inputs.boost_time};
    for (const Modulation& modulation : modulations) {
        // A destination past the end would write outside the array, so it is passed over. An
        // unknown source still counts, with an input of 0. Several modulations of one destination
        // multiply.
        if (modulation.destination >= factors.size()) continue;
        const float input = modulation.source < std::size(sources) ? sources[modulation.source] : 0;
        factors[modulation.destination] *= modulation.factor.at(input);
    }
    return factors;
}

void System::emit(Emitter& emitter, const Factors& by_inputs, std::uint32_t count) {
    // The subtraction cannot wrap, since particles are added only here and never beyond the limit.
    // With room for 2 of 5, two are created and three counted as dropped; the dropped ones make no
    // draws.
    const auto room = static_cast<std::uint32_t>(std::min<std::size_t>(count, most_particles_ - particles_.size()));
    for (std::uint32_t i = 0; i < room; ++i) particles_.push_back(create(emitter, by_inputs));
    dropped_ += count - room;
}

// The order of the draws is what makes a race look the same each time.
System::Particle System::create(Emitter& emitter, const Factors& by_inputs) const {
    namespace to = destination;
    const Params& params = classes_[emitter.class_index];
    Xorshift& random = emitter.random;

    Factors by_waves;
    by_waves.fill(1);
    // This runs for each particle, so noise differs between particles of one tick, while the other
    // shapes share the emitter's time and agree.
    for (const Lfo& lfo : params.lfos) {
        if (lfo.destination == to::off || lfo.destination >= by_waves.size()) continue;
        by_waves[lfo.destination] *= factor_of(lfo, emitter.time, random);
    }
    const auto factor = [&](std::uint32_t of) { return by_inputs[of] * by_waves[of]; };
    const auto draw_between = [&](const std::array<float, 2>& range) {
        return range[0] + random.next() * (range[1] - range[0]);
    };

    Particle particle;
    particle.class_index = static_cast<std::uint32_t>(emitter.class_index);
    const Basis basis(emitter.placement.normal);
    particle.position = emitter.placement.position +
                        basis.to_world(place_in(params.emitter_volume_type, params.emitter_volume, random));

    const float spread = factor(to::spread);
    const V3 direction = direction_near(basis, {params.spread[0] * spread, params.spread[1] * spread}, random);
    // Only the second part is random: a base of 7 and a range of 8 give speeds from 7 to 15 while
    // both factors are 1.
    const float speed = factor(to::initial_velocity_base) * params.initial_velocity_base +
                        factor(to::initial_velocity_rand) * params.initial_velocity_rand * random.next();
    particle.velocity = direction * speed +
                        emitter.placement.velocity * (factor(to::velocity_from_emitter) * params.velocity_from_emitter);

    constexpr float shortest_life = 0.001f;  // s
    const float life_factor = 1 + params.life_span_randomise * (2 * random.next() - 1);
    // A life of 2 with a randomness of 0.25 lasts between 1.5 and 2.5 seconds. The limit stands
    // first because `std::max` returns its first argument when the second is not a number.
    particle.life = std::max(shortest_life, params.life_span * factor(to::life_span) * life_factor);
    particle.base_size[0] = draw_between(params.size_range_x) * factor(to::size_range_x);
    particle.base_size[1] = draw_between(params.size_range_y) * factor(to::size_range_y);
    particle.rotation = draw_between(params.rotation_range) * factor(to::rotation_range);
    switch (params.rotation_direction) {
        case RotationDirection::Clockwise:
            particle.spin = 1;
            break;
        case RotationDirection::CounterClockwise:
            particle.spin = -1;
            break;
        default:
            particle.spin = random.next() < 0.5f ? 1.0f : -1.0f;
    }
    particle.drag_factor = factor(to::drag);
    // Copies 18 neighbouring factors: start, held and end value for each of six envelopes. The
    // destinations must stay in this order, which `sprite_of` repeats when it takes the arrays
    // apart. Oscillators have no part in these.
    const float* from = &by_inputs[to::size_envelope_x];
    for (auto& of_envelope : particle.envelope_factors) {
        for (float& of_value : of_envelope) of_value = *from++;
    }
    return particle;
}

void System::move(Particle& particle) const {
    constexpr float drag_scale = 10;  // so a drag of -0.1 leaves 1/e of the speed after a second
    const Params& params = classes_[particle.class_index];
    particle.age += tick_time;
    // The gain is what a tick adds to the speed as a share of it: about -0.0165 for a drag of -0.1
    // with a factor of 1. The drag direction weights it by axis, so an axis with 0 is not slowed.
    const float gain =
        static_cast<float>(std::exp(double{params.drag * particle.drag_factor * drag_scale * tick_time})) - 1;
    particle.velocity =
        multiply(V3{1, 1, 1} + params.drag_direction * gain, particle.velocity + params.acceleration * tick_time);
    // The fixed velocity shifts the place but is not stored in the particle's velocity, so drag
    // never wears it down. `sprite_of` adds it again for show.
    particle.position += (particle.velocity + params.fixed_velocity) * tick_time;
}

// ---- A frame

std::vector<Sprite> System::sprites(const V3& camera) const {
    // Squared distances are never negative, so their bits are in the order of their values. With all bits turned over
    // the furthest comes first; below stands the particle's place, which decides between equals.
    std::vector<std::uint64_t> order;
    order.reserve(particles_.size());
    for (std::size_t i = 0; i < particles_.size(); ++i) {
        const auto distance = std::bit_cast<std::uint32_t>(length_squared(particles_[i].position - camera));
        // Squares of 1 and 4 have the bits 0x3f800000 and 0x40800000, turned over 0xc07fffff and
        // 0xbf7fffff, so 4 sorts first. The place must fit into the lower 32 bits.
        order.push_back(std::uint64_t{~distance} << 32 | i);
    }
    std::ranges::sort(order);

    std::vector<Sprite> sprites;
    sprites.reserve(order.size());
    for (const std::uint64_t key : order) {
        const float squared = std::bit_cast<float>(~static_cast<std::uint32_t>(key >> 32));
        sprites.push_back(sprite_of(particles_[static_cast<std::uint32_t>(key)], std::sqrt(squared)));
    }
    return sprites;
}

Sprite System::sprite_of(const Particle& particle, float distance) const {
    const Params& params = classes_[particle.class_index];
    const auto& [size_x, size_y, rotation, alpha, emissivity, tint] = particle.envelope_factors;
    const float lived = std::clamp(particle.age / particle.life, 0.0f, 1.0f);

    float fade = 1;
    if (params.fade_out_distance > 0 && distance > params.fade_in_distance) {
        constexpr float shortest = 0.001f;  // m
        // With a fade from 50 to 100, a distance of 75 leaves 0.5. Where the end does not lie
        // behind the start, the least width prevents a division by zero and the sprite vanishes
        // almost at once.
        const float way = std::max(params.fade_out_distance - params.fade_in_distance, shortest);
        fade = std::clamp((params.fade_out_distance - distance) / way, 0.0f, 1.0f);
    }
    const bool is_clipped = params.far_clip_distance > 0 && distance > params.far_clip_distance;

    // A clipped particle still yields a sprite, with alpha 0, so there are as many sprites as
    // particles. The rotation envelope is multiplied by the share of life that has passed: a
    // constant value of 2 turns the sprite evenly, by 2 radians in all.
    return {
        .class_index = particle.class_index,
        .position = particle.position,
        .velocity = particle.velocity + params.fixed_velocity,
        .size = {params.size_envelope_x.at(lived, size_x) * particle.base_size[0],
                 params.size_envelope_y.at(lived, size_y) * particle.base_size[1]},
        .rotation = particle.rotation + particle.spin * params.rotation_envelope.at(lived, rotation) * lived,
        .colour = {params.colour[0].at(lived), params.colour[1].at(lived), params.colour[2].at(lived)},
        .alpha = is_clipped ? 0 : params.alpha_envelope.at(lived, alpha) * fade,
        .emissivity = params.emissivity_envelope.at(lived, emissivity),
        .life_fraction = lived,
        .soft_scale = params.soft_rendered ? params.soft_scale : 0,
        .sprite_type = params.sprite_type,
        .blend_mode = params.blend_mode,
    };
}

}  // namespace qv_particles
