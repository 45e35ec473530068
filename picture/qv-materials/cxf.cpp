/*
 * Reads a CXF record into named blocks, each with a vertex and a pixel stage. A stage keeps its
 * code as two offsets into the record, not as a copy. The record's bytes therefore move into the
 * result, and Cxf::code cuts the code out of them later.
 */
#include "qv-materials/cxf.hpp"

namespace qv_materials::cxf {

using reader::Rd;

namespace {

Stage stage(Rd& in) {
    Stage stage;
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) {
        Const constant = {.name = in.str()};
        constant.register_set = in.u32();
        constant.reg = in.u32();
        constant.count = in.u32();
        stage.constants.push_back(std::move(constant));
    }
    const std::uint32_t size = in.u32();
    stage.code_start = in.position();
    in.skip(size);
    stage.code_end = in.position();
    return stage;
}

}  // namespace

Result<Cxf> Cxf::parse(std::vector<std::uint8_t> bytes) {
    Rd in(bytes);
    Cxf cxf;
    // The length is given because the tag holds a zero byte, at which a plain literal would end.
    in.tag({"CXF\0", 4});
    in.expect(in.u32() == 2, "version", 4);
    cxf.header_word = in.u32();
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) {
        Block block = {.name = in.str()};
        block.vertex = stage(in);
        block.pixel = stage(in);
        cxf.blocks.push_back(std::move(block));
    }
    in.tag({"DNE\0", 4});
    in.end();
    if (!in.ok()) return std::unexpected(*in.error());
    // This comes last because the reader works on these bytes until here. The offsets in the
    // stages hold after the move, as they count from the start of the record.
    cxf.bytes = std::move(bytes);
    return cxf;
}

// The stage has to belong to this Cxf, as its offsets mean nothing in another. Offsets 100 and 140
// give the 40 bytes from 100 on, borrowed from `bytes`.
std::span<const std::uint8_t> Cxf::code(const Stage& stage) const {
    return std::span(bytes).subspan(stage.code_start, stage.code_end - stage.code_start);
}

}  // namespace qv_materials::cxf
