/*
 * Reads an IRDS record front to back with one reader: first the materials, each with its
 * parameters for both shaders and its samplers, then an optional table of substitutions. Every
 * helper takes up the reader where the one before left it, so the order of the calls is the layout
 * of the record. Loops driven by a count from the record also stop at the reader's first error, so
 * a wrong count cannot keep them running.
 */
#include "qv-materials/irds.hpp"

namespace qv_materials::irds {

using reader::Rd;

namespace {

// The group opens with two counts, of parameters and of vectors in all of them together. Three
// parameters with 1, 2 and 1 vectors need a second count of 4.
std::vector<Param> params(Rd& in) {
    std::vector<Param> params;
    std::uint32_t left = in.u32();
    const std::uint32_t vectors = in.u32();
    std::uint64_t read = 0;
    for (; left > 0 && in.ok(); --left) {
        Param param = {.name = in.str()};
        const std::uint32_t type = in.u32();
        in.expect(type == 2, "param type");
        param.reg = in.u32();
        const std::uint32_t count = in.u32();
        in.expect(count == 1 || count == 2, "param count");
        // Leaves before the values are read, since a rejected count may be any 32-bit number and
        // would drive the next loop.
        if (!in.ok()) break;
        for (std::uint32_t i = 0; i < count; ++i) param.values.push_back(in.f32s<4>());
        read += count;
        params.push_back(std::move(param));
    }
    in.expect(read == vectors, "group nvec");
    return params;
}

Sampler sampler(Rd& in) {
    Sampler sampler = {.name = in.str()};
    const std::uint32_t type = in.u32();
    in.expect(type == 3, "sampler type");
    sampler.index = in.u32();
    sampler.texture = in.u32();
    const std::uint32_t states = in.u32();
    // The states are read into an array of fixed size, so any count but 8 would put the reader out
    // of step with the record.
    in.expect(states == sampler.states.size(), "sampler state count");
    for (auto& [state, value] : sampler.states) {
        state = in.u32();
        value = in.u32();
    }
    return sampler;
}

Record record(Rd& in) {
    Record record = {.hash = in.u32()};
    record.name = in.str();
    record.shader = in.str();
    record.vertex_params = params(in);
    record.pixel_params = params(in);
    const std::uint32_t header = in.u32();
    in.expect(header == 0, "sampler header");
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) record.samplers.push_back(sampler(in));
    return record;
}

// The width stands in the record only when there are rows; without rows it stays 0. Two rows of
// width 3 take eight words after it: a key and three values, twice.
void read_substitutions(Rd& in, Irds& irds) {
    in.tag("PAMS");
    in.u32();
    std::uint32_t left = in.u32();
    if (left > 0) irds.width = in.u32();
    for (; left > 0 && in.ok(); --left) {
        Substitution substitution = {.key = in.u32()};
        // The width comes from the record too, so this loop needs its own check for errors.
        for (std::uint32_t i = 0; i < irds.width && in.ok(); ++i) substitution.values.push_back(in.u32());
        irds.substitutions.push_back(std::move(substitution));
    }
}

}  // namespace

Result<Irds> Irds::parse(std::span<const std::uint8_t> bytes) {
    Rd in(bytes);
    Irds irds;
    in.tag("IRDS");
    in.u32();
    in.tag("SSNI");
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) irds.records.push_back(record(in));
    in.tag("ESNI");
    // A record may end right after the materials; whatever follows them has to be the
    // substitutions.
    if (in.remaining() > 0) read_substitutions(in, irds);
    in.end();
    return in.result(std::move(irds));
}

}  // namespace qv_materials::irds
