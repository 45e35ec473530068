/*
 * Turns the raw records of a class file into Params. Each value is asked for by the name of its
 * field; the table of fields gives the offset that this name has in the file's version, and the
 * bytes there are read as a number, a float or a flag. A field that the version or the record
 * lacks reads as 0, so old and short records still give complete Params. Apart from two enums,
 * values are passed on unchecked.
 */
#include "qv-particles/class.hpp"

#include <bit>
#include <optional>
#include <unordered_map>

#include "qv-base/byte_cursor.hpp"

namespace qv_particles {
namespace {

// Built at the first call and kept until the program ends. The map holds views of the names and
// pointers to the fields, so the table behind data::fields() has to last as long. Of two fields
// with one name the first is kept.
const std::unordered_map<std::string_view, const Field*>& fields_by_name() {
    static const auto by_name = [] {
        std::unordered_map<std::string_view, const Field*> map;
        for (const Field& field : data::fields()) map.emplace(field.name, &field);
        return map;
    }();
    return by_name;
}

// Reads the values of one record by their names. What it lacks is 0.
class Reader {
public:
    // Keeps only a view of the record, whose bytes must outlive the Reader.
    Reader(std::uint32_t version, std::span<const std::uint8_t> record) : version_(version), record_(record) {}

    std::uint32_t e(const std::string& name) const {
        const auto bytes = at(name, 4);
        return bytes ? qv_base::load_u32(bytes->data()) : 0;
    }
    // Floats are stored as their bits, so the 0 of a lacking field becomes 0.0f.
    float f(const std::string& name) const { return std::bit_cast<float>(e(name)); }
    // Takes a single byte, unlike the numbers, and any value but 0 is true.
    bool flag(const std::string& name) const {
        const auto byte = at(name, 1);
        return byte && byte->front() != 0;
    }

    std::array<float, 2> f2(const std::string& name) const { return {f(name + "_x"), f(name + "_y")}; }
    V3 f3(const std::string& name) const { return {f(name + "_x"), f(name + "_y"), f(name + "_z")}; }
    Envelope env(const std::string& name) const {
        return {f(name + "_StartVal"), f(name + "_HoldVal"), f(name + "_EndVal"),
                f(name + "_Attack"),   f(name + "_Hold"),    f(name + "_Decay")};
    }
    // The three channels have values of their own but share one timing: for _r the start is
    // ColorEnvelope_StartVal_r, while the attack is ColorEnvelope_Attack for all of them.
    Envelope colour(const std::string& channel) const {
        const std::string name = "ColorEnvelope";
        return {f(name + "_StartVal" + channel),
                f(name + "_HoldVal" + channel),
                f(name + "_EndVal" + channel),
                f(name + "_Attack"),
                f(name + "_Hold"),
                f(name + "_Decay")};
    }
    // The kind of wave is not checked. The enum has a fixed underlying type, so it can hold any
    // number from the file, and whoever uses it must expect unknown ones.
    Lfo lfo(const std::string& name) const {
        return {e(name + "_Dest"),   Lfo::Wave{e(name + "_Type")}, f(name + "_Rate"),
                f(name + "_Amount"), f(name + "_Amplitude"),       f(name + "_PhaseOffset")};
    }
    // A source of 0 marks an unused slot, which is left out. With slots 1 and 3 in use the result
    // has two elements, so an index in it is not the slot's number.
    std::vector<Modulation> modulations() const {
        std::vector<Modulation> found;
        for (const char number : {'1', '2', '3', '4', '5'}) {
            const std::string name = std::string("Modulation_") + number;
            if (const std::uint32_t source = e(name + "_Src"); source != 0)
                found.push_back({source, e(name + "_Dst"), env(name + "_Envelope")});
        }
        return found;
    }

    // An enum whose values from `count` on read as the first one.
    template <typename Enum>
    Enum known(const std::string& name, std::uint32_t count) const {
        const std::uint32_t value = e(name);
        // The check has to come before the cast: these enums are stored in one byte, and 257 would
        // be cut down to 1, a valid value. This way it becomes 0.
        return static_cast<Enum>(value < count ? value : 0);
    }

private:
    // Gives nothing when the name is unknown, when this version has no such field, or when the
    // field would reach past the end of the record: four bytes at offset 8 do not fit into a
    // record of 10. A misspelt name thus looks just like a lacking field.
    std::optional<std::span<const std::uint8_t>> at(const std::string& name, std::uint32_t size) const {
        const auto field = fields_by_name().find(name);
        if (field == fields_by_name().end()) return std::nullopt;
        const auto offset = field->second->offset_in(version_);
        if (!offset || *offset + size > record_.size()) return std::nullopt;
        return record_.subspan(*offset, size);
    }

    std::uint32_t version_;
    std::span<const std::uint8_t> record_;
};

}  // namespace

// Keeps the order of the file, so a class has the same index as its record.
std::vector<Params> Params::all(const ClassFile& file) {
    std::vector<Params> classes;
    classes.reserve(file.records.size());
    for (const auto record : file.records) classes.push_back(from_record(file.version, record));
    return classes;
}

// The members must be named in the order in which Params declares them, or this does not compile.
// A field added there needs its line at the same place here, otherwise it keeps its default.
Params Params::from_record(std::uint32_t version, std::span<const std::uint8_t> record) {
    const Reader in(version, record);
    return {
        .name = data::record_name(version, record),
        .life_span = in.f("LifeSpan"),
        .life_span_randomise = in.f("LifeSpanRandomise"),
        .rate = in.f("Rate"),
        .emit_on_construction = in.flag("EmitOnConstruction"),
        .emitter_volume_type = VolumeType{in.e("EmitterVolumeType")},
        .emitter_volume = in.f3("EmitterVolume"),
        .emitter_surface_velocity = in.e("EmitterSurfaceVel"),
        .emitter_surface_variance = in.f("EmitterSurfaceVariance"),
        .initial_velocity_base = in.f("InitialVelocityBase"),
        .initial_velocity_rand = in.f("InitialVelocityRand"),
        .velocity_from_emitter = in.f("VelocityFromEmitter"),
        .spread = in.f2("Spread"),
        .size_range_x = in.f2("SizeRangeX"),
        .size_range_y = in.f2("SizeRangeY"),
        .rotation_range = in.f2("RotationRange"),
        .rotation_direction = RotationDirection{in.e("RotationDir")},
        .acceleration = in.f3("Accel"),
        .fixed_velocity = in.f3("FixedVelocity"),
        .drag = in.f("Drag"),
        .drag_direction = in.f3("DragDirection"),
        .lfos = {in.lfo("LFO_1"), in.lfo("LFO_2"), in.lfo("LFO_3")},
        .modulations = in.modulations(),
        .size_envelope_x = in.env("SizeEnvelopeX"),
        .size_envelope_y = in.env("SizeEnvelopeY"),
        .rotation_envelope = in.env("RotationEnvelope"),
        .alpha_envelope = in.env("AlphaEnvelope"),
        .emissivity_envelope = in.env("EmissivityEnvelope"),
        .colour = {in.colour("_r"), in.colour("_g"), in.colour("_b")},
        .tint_mode = in.e("TintMode"),
        .tint_amount = in.env("TintAmount"),
        .light_mode = LightMode{in.e("LightMode")},
        .light_amount = in.f("LightAmount"),
        .fade_in_distance = in.f("FadeInDistance"),
        .fade_out_distance = in.f("FadeOutDistance"),
        .near_clip_distance = in.f("NearClipDistance"),
        .far_clip_distance = in.f("FarClipDistance"),
        .sort_type = in.e("SortType"),
        .animated_texture_over_life = in.flag("AnimTexOverLife"),
        .soft_rendered = in.flag("SoftRendered"),
        .render_low_res = in.flag("RenderLowRes"),
        .soft_scale = in.f("SoftScale"),
        .blend_mode = in.known<BlendMode>("BlendMode", 4),
        .sprite_type = in.known<SpriteType>("SpriteType", 8),
    };
}

}  // namespace qv_particles
