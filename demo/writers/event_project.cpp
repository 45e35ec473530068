/*
 * Writes a project of sound events as one block of bytes, front to back in a single pass, so each
 * count goes out before the things it counts. write() puts the project's name and its one
 * category, then the tree of folders through put_folder(), which calls itself for inner folders,
 * then the choices of waves. Events hold layers, and layers hold sounds and curves; an event with
 * nothing but one sound takes a shorter form.
 */
#include "writers/event_project.hpp"

#include <array>
#include <bit>

namespace demo::event_project {

namespace {

// write() declares it once and each event names it again, so both must use the same text.
constexpr const char* category = "master";

// Texts count their closing zero.
void put_text(ByteBuilder& out, const std::string& text) {
    // "master" is written as 7, then its six letters and a zero.
    out.u32(static_cast<std::uint32_t>(text.size() + 1)).nul_text(text);
}

template <typename List>
void put_count(ByteBuilder& out, const List& list) {
    out.u32(static_cast<std::uint32_t>(list.size()));
}

void put_sound(ByteBuilder& out, const PlacedSound& sound) {
    out.u16(sound.choice)
        .f32(sound.start)
        .f32(sound.length)
        .u32(0)
        .u32(sound.loops ? 0 : 1)
        .fill(20)
        .f32(sound.volume)
        .f32(sound.fade_in)
        .f32(sound.fade_out)
        .fill(8);
}

void put_curve(ByteBuilder& out, const LayerCurve& curve) {
    out.f32(0).u32(0).u32(0).u32(0).u32(curve.target);  // without a name
    put_count(out, curve.points);
    for (const auto& [x, y] : curve.points) out.f32(x).f32(y).u32(0);
    out.u32(curve.parameter).u32(0);
}

void put_layer(ByteBuilder& out, const EventLayer& layer) {
    // 0xFFFF stands for no parameter, so a real one has to be below it.
    out.u16(0).u16(0).u16(layer.parameter.value_or(0xFFFF));
    // These counts have 16 bits, unlike those of put_count().
    out.u16(static_cast<std::uint16_t>(layer.sounds.size())).u16(static_cast<std::uint16_t>(layer.curves.size()));
    for (const PlacedSound& sound : layer.sounds) put_sound(out, sound);
    for (const LayerCurve& curve : layer.curves) put_curve(out, curve);
}

void put_event(ByteBuilder& out, const SoundEvent& event) {
    // A parameter, a property or a second sound or layer calls for the full form. In the simple
    // one only the sound itself is written, nothing of the layer around it, and the last of the 34
    // values stays 0.
    const bool is_simple = event.parameters.empty() && event.properties.empty() && event.layers.size() == 1 &&
                           event.layers[0].sounds.size() == 1;
    out.u32(is_simple ? 16 : 8);
    put_text(out, event.name);
    out.fill(16);  // an id that nobody asks for

    // Values left at zero are written too, as each has its fixed place. bit_cast keeps the bits of
    // a float, where a plain conversion would turn a volume of 0.5 into 0.
    std::array<std::uint32_t, 34> values{};
    values[0] = std::bit_cast<std::uint32_t>(event.volume);
    values[8] = std::bit_cast<std::uint32_t>(event.nearest);
    values[9] = std::bit_cast<std::uint32_t>(event.farthest);
    values[33] = is_simple ? 0 : static_cast<std::uint32_t>(event.layers.size());
    for (const std::uint32_t value : values) out.u32(value);

    if (is_simple) {
        put_sound(out, event.layers[0].sounds[0]);
    } else {
        for (const EventLayer& layer : event.layers) put_layer(out, layer);
        put_count(out, event.parameters);
        for (const auto& [name, least, greatest] : event.parameters) {
            put_text(out, name);
            out.f32(0).f32(least).f32(greatest).u32(0).f32(0).u32(0).u32(0);
        }
        put_count(out, event.properties);
        for (const auto& [name, value] : event.properties) {
            put_text(out, name);
            out.u32(0).f32(value);
        }
    }
    out.u32(1);
    put_text(out, category);
}

void put_folder(ByteBuilder& out, const EventFolder& folder) {
    put_text(out, folder.name);
    out.u32(0);
    put_count(out, folder.folders);
    put_count(out, folder.events);
    // Both counts are out by now; all events of this folder come before the first inner folder.
    for (const SoundEvent& event : folder.events) put_event(out, event);
    for (const EventFolder& inner : folder.folders) put_folder(out, inner);
}

void put_choice(ByteBuilder& out, const SoundChoice& choice) {
    put_text(out, choice.name);
    out.u32(0);
    put_count(out, choice.waves);
    for (const auto& [bank, file, index, weight] : choice.waves) {
        out.u32(0).u32(weight);
        // File and bank are given without their endings, which are added here.
        put_text(out, file + ".wav");
        put_text(out, bank + ".fsb");
        out.u32(index).u32(0);
    }
}

}  // namespace

Bytes write(const EventProject& project) {
    ByteBuilder out{to_bytes("FEV1")};
    out.u32(0x00400000).u32(0).u32(0);
    put_text(out, project.name);
    out.u32(0);  // banks: each sound names its own
    put_text(out, category);
    out.f32(1).f32(1).u32(0).u32(0).u32(0);
    put_count(out, project.folders);
    for (const EventFolder& folder : project.folders) put_folder(out, folder);
    out.u32(0);  // records
    put_count(out, project.choices);
    for (const SoundChoice& choice : project.choices) put_choice(out, choice);
    out.u32(0);  // reverbs
    return out.bytes;
}

}  // namespace demo::event_project
