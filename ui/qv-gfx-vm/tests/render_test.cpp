/*
 * Checks the flat list of nodes that render_nodes() makes from the clips of a movie. The tests
 * place shapes, texts and sprites, change them by script or through set_path and invoke, and
 * compare what each node then carries: matrix, colors, masks, filters, text and drawing commands.
 * They also check that a list taken earlier keeps its contents while the movie goes on.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing.hpp"

namespace qv_gfx_vm {
namespace {

using demo::MovieTags;
using testing::ElementsAre;

// A node without masks gets one shared empty list, so callers can compare without asking first.
// The reference should not outlive the node.
const std::vector<std::uint32_t>& masks_of(const Node& node) {
    static const std::vector<std::uint32_t> none;
    return node.masks ? *node.masks : none;
}

TEST(DrawList, ComposesWhatClipsInherit) {
    MovieTags inner;
    inner.place({.depth = 1, .character = 1, .x = 10, .scale = 2, .alpha = 0.5}).frame();
    MovieTags movie;
    movie.shape(1, {255, 0, 0, 255}, {{{0, 0}, {10, 0}, {10, 10}}}).sprite(2, inner);
    movie.place({.depth = 1, .character = 2, .name = "outer", .x = 100, .y = 5, .scale = 3, .alpha = 0.5});
    movie.run(
        "var t = new flash.geom.Transform(outer);"
        "t.colorTransform = new flash.geom.ColorTransform(0.5, 1, 1, 1, 100, 0, 0, 0);");
    Vm vm;
    vm.load(parsed(movie.frame()));
    const std::vector<Node> nodes = vm.render_nodes();
    ASSERT_EQ(nodes.size(), 1U);
    EXPECT_EQ(std::get<ShapeNode>(nodes[0].kind).character_id, 1);
    // Scales multiply, 3 * 2 = 6, and the inner x is scaled by the outer clip before it is moved:
    // 100 + 3 * 10 = 130. The alphas multiply to 0.5 * 0.5 = 0.25 and stay apart from the color
    // factors.
    EXPECT_THAT(nodes[0].matrix, ElementsAre(6, 0, 0, 6, 130, 5));
    EXPECT_EQ(nodes[0].alpha, 0.25F);
    EXPECT_THAT(nodes[0].mult, ElementsAre(0.5F, 1, 1));
    EXPECT_THAT(nodes[0].add, ElementsAre(100, 0, 0));

    vm.set_path("outer._rotation", 90);
    vm.set_path("outer._alpha", -5);
    // A quarter turn takes the inner offset of 3 * 10 = 30 from x to y, so y becomes 5 + 30 = 35.
    // The comparison allows a small error since sine and cosine are rounded. An alpha below 0 is
    // drawn as 0.
    const Node turned = vm.render_nodes().at(0);
    EXPECT_NEAR(turned.matrix[1], 6, 1e-5);
    EXPECT_NEAR(turned.matrix[2], -6, 1e-5);
    EXPECT_NEAR(turned.matrix[5], 35, 1e-5);
    EXPECT_EQ(turned.alpha, 0);
    vm.set_path("outer._visible", false);
    EXPECT_TRUE(vm.render_nodes().empty());
}

TEST(DrawList, NamesTheMasksOfEveryNode) {
    MovieTags movie;
    movie.shape(1, {0, 0, 0, 255}, {{{0, 0}, {9, 0}, {9, 9}}});
    // The mask at depth 2 covers depths 3 to 5 and the one at depth 4 covers 5 and 6, so depth 5
    // is under both. The second mask is itself under the first.
    movie.place({.depth = 1, .character = 1}).place({.depth = 2, .character = 1, .masks_up_to = 5});
    movie.place({.depth = 3, .character = 1}).place({.depth = 4, .character = 1, .masks_up_to = 6});
    movie.place({.depth = 5, .character = 1}).place({.depth = 6, .character = 1}).place({.depth = 7, .character = 1});
    Vm vm;
    vm.load(parsed(movie.frame()));
    std::vector<std::vector<std::uint32_t>> masks;
    std::vector<std::uint32_t> of_mask;
    for (const Node& node : vm.render_nodes()) {
        masks.push_back(masks_of(node));
        // Mask numbers begin at 1, so 0 can stand for a node that is no mask.
        of_mask.push_back(node.mask.value_or(0));
    }
    using Ids = std::vector<std::uint32_t>;
    EXPECT_THAT(masks, ElementsAre(Ids{}, Ids{}, Ids{1}, Ids{1}, Ids{1, 2}, Ids{2}, Ids{}));
    EXPECT_THAT(of_mask, ElementsAre(0, 1, 0, 2, 0, 0, 0));
}

TEST(DrawList, KeepsTextsAndDrawingsWhileTheMovieRunsOn) {
    MovieTags movie;
    movie.text_field(1, {.text = "before"}).place({.character = 1, .name = "label"});
    movie.run("lineTo(1, '2'); function Change() { clear(); moveTo(3, 4); label.text = 'after'; }");
    Vm vm;
    vm.load(parsed(movie.frame()));
    // Expects the clip's own drawing as the first node and the text field after it.
    const auto describe = [](const std::vector<Node>& nodes) {
        std::string all;
        for (const DrawingCommand& command : *std::get<DrawingNode>(nodes.at(0).kind).commands)
            all += command.name + " " + std::to_string(command.args.size()) + ", ";
        return all + std::string(std::get<TextNode>(nodes.at(1).kind).text.view());
    };
    const std::vector<Node> before = vm.render_nodes();
    vm.invoke("Change");
    // The list was taken before Change ran, but is described after it: neither the text nor the
    // commands may have moved on.
    EXPECT_EQ(describe(before), "lineTo 2, before");
    EXPECT_EQ(describe(vm.render_nodes()), "lineTo 2, clear 0, moveTo 2, after");
    for (int i = 0; i < 5; ++i) vm.invoke("Change");  // what was cleared twice is gone
    // Six calls have been made in all. The list goes back to the last clear but one, so two pairs
    // of clear and moveTo remain.
    EXPECT_EQ(describe(vm.render_nodes()), "clear 0, moveTo 2, clear 0, moveTo 2, after");
}

// Under a mask, with filters of two clips and a number as its text, a node's lists and letters are made anew each time.
TEST(DrawList, EqualsThatOfAMovieThatStandsStill) {
    MovieTags inner;
    inner.place({.depth = 1, .character = 2, .name = "label", .effects = {{}}}).frame();
    MovieTags movie;
    movie.shape(1, {0, 0, 0, 255}, {{{0, 0}, {9, 0}, {9, 9}}}).text_field(2, {}).sprite(3, inner);
    movie.place({.depth = 1, .character = 1, .masks_up_to = 3});
    movie.place({.depth = 2, .character = 3, .name = "outer", .effects = {{}}});
    Vm vm;
    vm.load(parsed(movie.run("outer.label.text = 12; lineTo(3, 4);").frame()));
    const std::vector<Node> before = vm.render_nodes();
    // The nodes are the drawing of the main clip, the mask and the label. The label has one filter
    // of its own and one from outer.
    ASSERT_EQ(before.size(), 3U);
    ASSERT_EQ(before[2].filters->size(), 2U);
    EXPECT_EQ(vm.render_nodes(), before);

    const std::string_view changes[] = {"outer.label.text", "outer.label._x", "outer._alpha"};
    for (const std::string_view path : changes) {
        // Taken anew in each round, as the earlier changes stay; otherwise a change without effect
        // would go unnoticed.
        const std::vector<Node> last = vm.render_nodes();
        vm.set_path(path, 13);
        EXPECT_NE(vm.render_nodes(), last) << path;
    }
    vm.invoke("lineTo", {5, 6});
    EXPECT_NE(std::get<DrawingNode>(vm.render_nodes()[0].kind), std::get<DrawingNode>(before[0].kind));
}

}  // namespace
}  // namespace qv_gfx_vm
