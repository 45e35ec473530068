/*
 * Writes small models in memory, parses them and checks what the parser binds together: nodes with
 * their index and vertex records, passes with their materials, and the model with the place of its
 * buffers. Most tests start from triangle(), whose fixed layout lets them change single bytes, or
 * from table(), which has two pieces in two passes. Parsing comes first; stream_loc() then finds
 * the buffers, and meshes() reads from there.
 */
#include "qv-assets/model.hpp"

#include <gmock/gmock.h>

#include "qv-assets/deform.hpp"
#include "qv-assets/mesh.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/models.hpp"

namespace {

using demo::Bytes;
using demo::ModelPart;
using qv_assets::model::Model;
using qv_assets::model::StreamLocation;
using qv_math::V3;
using testing::ElementsAre;

// With positions alone a vertex takes three floats, the stride of 12 checked below. The byte
// offsets used in later tests hold for this exact entry and move if anything here changes.
Bytes triangle() {
    const ModelPart part = {
        .material = "red", .vertices = {{{0, 0, 0}}, {{1, 0, 0}}, {{0, 0, 2}}}, .indices = {0, 1, 2}};
    return demo::models::write({part}, demo::VertexFields::position);
}

// Two pieces in two passes.
std::vector<ModelPart> table() {
    // The top reaches from 0.9 to 1.1 in height, one tenth to either side of its centre. The glass
    // lies flat at 1.2, which makes 0.9 and 1.2 the limits of the whole model.
    ModelPart top = {.material = "wood"};
    top.box({0, 1, 0}, {1, 0.1f, 1});
    ModelPart glass = {.material = "glass", .pass = "alpha"};
    glass.patch({-1, 1.2f, -1}, {0, 0, 2}, {2, 0, 0});
    return {top, glass};
}

TEST(GameModel, BindsATriangleToItsBuffers) {
    const Bytes entry = triangle();
    EXPECT_EQ(entry.size(), 468u);
    const auto model = Model::parse(entry);
    ASSERT_TRUE(model) << model.error().text();
    ASSERT_EQ(model->nodes.size(), 1u);
    EXPECT_EQ(model->nodes[0].index_record, 0u);
    EXPECT_EQ(model->nodes[0].stream_record, 0u);
    EXPECT_EQ(model->nodes[0].box.max, (V3{1, 0, 2}));
    EXPECT_EQ(model->index_records.at(0).count, 3u);
    EXPECT_EQ(model->stream_records.at(0).vertex_count, 3u);
    EXPECT_EQ(model->decls.at(0).stride, 12u);

    const StreamLocation location = model->stream_loc(entry);
    EXPECT_EQ(location.where, StreamLocation::Where::InEntry);
    EXPECT_EQ(location.offset, 424u);
}

TEST(GameModel, ListsWhatIsDrawnInEachPass) {
    const Bytes entry = demo::models::write(table());
    const auto model = Model::parse(entry);
    ASSERT_TRUE(model) << model.error().text();
    ASSERT_EQ(model->bounds.size(), 1u);
    const auto& passes = model->bounds[0].passes;
    ASSERT_EQ(passes.size(), 2u);
    // The glass was written as the second piece, but its pass comes first. The member therefore
    // leads to the second node position.
    const auto& glass = passes[0].members.at(0);
    EXPECT_EQ(glass.material, demo::models::material_hash("glass"));
    EXPECT_EQ(glass.node_position, model->node_positions[1]);
    EXPECT_EQ(model->bounds[0].box.min, (V3{-1, 0.9f, -1}));

    // meshes() takes the bytes from the start of the buffers on, not the whole entry.
    const auto data = std::span(entry).subspan(model->stream_loc(entry).offset);
    const auto meshes = qv_assets::model::meshes(*model, data);
    // The meshes come in the order of the passes: the six indices of the glass patch first, then
    // the top, whose vertices end at 1.1.
    ASSERT_EQ(meshes.size(), 2u);
    EXPECT_EQ(meshes[0].indices.size(), 6u);
    EXPECT_EQ(meshes[0].fit, 1);
    const auto extent = meshes[1].used_extent(model->decls[0]);
    ASSERT_TRUE(extent);
    EXPECT_EQ(extent->max, (V3{1, 1.1f, 1}));
    EXPECT_EQ(qv_assets::model::header_box(*model)->max, (V3{1, 1.2f, 1}));
}

TEST(GameModel, SortsPartsByGroupAndPass) {
    std::vector<ModelPart> parts = table();
    // The top is drawn a second time with another material, and the glass moves to a group of its
    // own. That makes two bounds, with two passes and one.
    parts[0].further_passes = {{"shadow_opaque", "dark"}};
    parts[1].group = 1;
    const auto model = Model::parse(demo::models::write(parts));
    ASSERT_TRUE(model) << model.error().text();
    ASSERT_EQ(model->bounds.size(), 2u);
    ASSERT_EQ(model->bounds[0].passes.size(), 2u);
    for (const auto& pass : model->bounds[0].passes)
        EXPECT_EQ(pass.members.at(0).node_position, model->node_positions[0]) << "the same triangles";
    EXPECT_EQ(model->bounds[0].passes[1].members.at(0).material, demo::models::material_hash("dark"));
    ASSERT_EQ(model->bounds[1].passes.size(), 1u);
    EXPECT_EQ(model->bounds[1].passes[0].members.at(0).node_position, model->node_positions[1]);
}

TEST(GameModel, FindsItsBuffers) {
    const auto streamed = demo::models::write_streamed(table());
    const auto model = Model::parse(streamed.model);
    ASSERT_TRUE(model) << model.error().text();
    EXPECT_EQ(model->stream_loc(streamed.model).where, StreamLocation::Where::Companion);
    // stream_loc() judges the bytes it is given, so the parsed model can be asked about a changed
    // copy. One different byte at the end is enough to make the place unknown.
    Bytes other = streamed.model;
    other.back() = 1;
    EXPECT_EQ(model->stream_loc(other).where, StreamLocation::Where::Unknown);

    // The size in front of the buffers may be up to 40 bytes off. Here the buffers grow at the end, so they start
    // where they did.
    Bytes longer = triangle();
    longer.insert(longer.end(), 40, 0);
    // Byte 416 is the lowest of the size, which has to grow with the buffers.
    longer[416] += 40;
    EXPECT_EQ(Model::parse(longer)->stream_loc(longer).offset, 424u);
    // The 41st byte goes beyond what is tolerated.
    longer.push_back(0);
    ++longer[416];
    EXPECT_EQ(Model::parse(longer)->stream_loc(longer).where, StreamLocation::Where::Unknown);
}

TEST(GameModel, SaysWhatIsWrongWithAnEntry) {
    // Each case overwrites one byte of the triangle. The place in the message is where the broken
    // part begins, which need not be the byte changed: 36 is reported as 0x1c, which is 28, and
    // 200 as 0xc0, which is 192.
    const struct {
        std::size_t at;
        std::uint8_t value;
        const char* text;
    } cases[] = {
        {0, 2, "magic @0x0"},     {4, 17, "prefix B @0x4"},
        {36, 17, "decl @0x1c"},   {63, 1, "node table @0x4000044"},
        {320, 0, "node @0x140"},  {128, 200, "records @0x1ce0"},
        {200, 0, "record @0xc0"}, {206, 1, "members @0x200104"},
    };
    for (const auto& [at, value, text] : cases) {
        Bytes entry = triangle();
        entry[at] = value;
        const auto model = Model::parse(entry);
        EXPECT_EQ(model ? "no error" : model.error().text(), text) << "byte " << at;
    }
    Bytes unbound = triangle();
    // This is no error: the model still parses, and the node is merely left without an index
    // record.
    unbound[412] = 3;
    EXPECT_FALSE(Model::parse(unbound)->nodes[0].index_record);
}

TEST(GameModel, ReadsThePrefix) {
    // One record of the first kind and two of the second, of which the last pair of the first says that 100 bytes of
    // buffers end the entry.
    demo::ByteBuilder entry;
    // The places are counted from byte 8. 16 leads to byte 24, right behind these six words, 40 to
    // byte 48, where the second kind begins, and 112 to byte 120, where the rest of the model
    // follows.
    entry.u32(0x00080001).u32(112).u32(1).u32(16).u32(2).u32(40);
    for (std::uint32_t word = 1; word <= 6; ++word) entry.u32(word);
    // Behind 7, 8 and 9 stand three pairs of size and offset: 4 bytes at 0, 4 at 4 and 90 at 10.
    // The last ends at 100, the size of the buffers.
    for (const std::uint32_t word : {7, 8, 9, 4, 0, 4, 4, 90, 10}) entry.u32(word);
    // The second record of this kind, 36 bytes like the first, is left at zero.
    entry.fill(36);
    const Bytes plain = triangle();
    // The first 24 bytes of the triangle are dropped, as the six words written at the start take
    // their place.
    entry.append(std::span(plain).subspan(24));

    const auto model = Model::parse(entry.bytes);
    ASSERT_TRUE(model) << model.error().text();
    EXPECT_EQ(model->nodes.at(0).stream_record, 0u);
    EXPECT_EQ(model->stream_loc(entry.bytes).offset, entry.size() - 100);
    EXPECT_THAT(model->prefix->a_records, ElementsAre(ElementsAre(1, 2, 3, 4, 5, 6)));
    // The pieces are views into the bytes handed to aux(), so the second begins 4 bytes into them.
    const auto pieces = model->prefix->b_records.at(0).aux(entry.bytes);
    ASSERT_TRUE(pieces);
    EXPECT_EQ((*pieces)[1].data(), entry.bytes.data() + 4);
    EXPECT_EQ((*pieces)[2].size(), 90u);
    qv_base::expect_survives_damage(entry.bytes, Model::parse);
}

TEST(GameModel, ReadsDeformPoints) {
    demo::ByteBuilder file;
    // One point of four words, behind a head of 32 bytes whose second word is the count.
    file.u32(0x44464D02).u32(1).fill(24).u32(1).u32(2).u32(3).u32(4);
    EXPECT_THAT(qv_assets::deform::points(file.bytes).value(), ElementsAre(ElementsAre(1, 2, 3, 4)));
    qv_base::expect_survives_damage(file.bytes, qv_assets::deform::points);
    file.bytes.pop_back();
    // With a byte missing, the one point no longer fits, and the message names the place of the
    // count.
    EXPECT_EQ(qv_assets::deform::points(file.bytes).error().text(), "deform points @0x4");
}

TEST(GameModel, SurvivesDamage) {
    // Tells whether a damaged entry still gives both meshes. The offset is used only when the
    // buffers are in the entry, since other places give none to cut at.
    qv_base::expect_survives_damage(demo::models::write(table()), [](auto entry) {
        const auto model = Model::parse(entry);
        if (!model) return false;
        const StreamLocation location = model->stream_loc(entry);
        if (location.where != StreamLocation::Where::InEntry) return false;
        return qv_assets::model::meshes(*model, entry.subspan(location.offset)).size() == 2;
    });
}

}  // namespace
