/*
 * Flattens the tree of clips into a list of nodes to draw. render_nodes starts a Walk at the root;
 * visit combines what a clip inherits with its own placement, colour, blend mode and filters, adds
 * a node if the clip has something to draw, and goes on to the children. A parent's node therefore
 * comes before those of its children. State is handed down by copy, while filter and mask lists
 * are shared between nodes and replaced rather than changed.
 */
#include "qv-gfx-vm/render.hpp"

#include <algorithm>
#include <cmath>

#include "qv-gfx-vm/host_call.hpp"
#include "qv-gfx-vm/vm.hpp"

namespace qv_gfx_vm {
namespace {

// What a clip inherits from those around it.
struct WalkState {
    // A point goes to x' = a*x + c*y + tx and y' = b*x + d*y + ty.
    double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;
    std::array<double, 3> mult{1, 1, 1};  // red, green, blue
    std::array<double, 3> add{};
    double alpha = 1;
    std::uint8_t blend = 0;
    Filters filters;
    MaskIds masks;
};

class Walk {
public:
    explicit Walk(Vm& vm) : vm_(vm) {}

    void visit(ClipId id, const WalkState& outer, std::optional<std::uint32_t> mask);

    std::vector<Node> nodes;

private:
    void add_own_node(ClipId id, const WalkState& state, std::optional<std::uint32_t> mask);
    void visit_children(const Clip& clip, WalkState& state, std::optional<std::uint32_t> mask);
    void place(WalkState& state, const Clip& clip) const;
    void colour(WalkState& state, const Clip& clip) const;

    template <typename T>
    std::shared_ptr<const std::vector<T>> joined(const std::shared_ptr<const std::vector<T>>& first,
                                                 const std::shared_ptr<const std::vector<T>>& second);

    Vm& vm_;
    // Counted up before use, so ids start at 1 in each walk.
    std::uint32_t masks_ = 0;
};

// Usually at most one of the lists exists, and is shared.
template <typename T>
std::shared_ptr<const std::vector<T>> Walk::joined(const std::shared_ptr<const std::vector<T>>& first,
                                                   const std::shared_ptr<const std::vector<T>>& second) {
    if (!second) return first;
    if (!first) return second;
    // If the account refuses the joined list, the outer one is used alone.
    if (!vm_.account.make((first->size() + second->size()) * sizeof(T))) return first;
    auto both = std::make_shared<std::vector<T>>(*first);
    both->insert(both->end(), second->begin(), second->end());
    return both;
}

void Walk::visit(ClipId id, const WalkState& outer, std::optional<std::uint32_t> mask) {
    const Clip& clip = vm_.clips[id];
    // Returning here leaves out the children as well, so hiding a clip hides all that is in it.
    if (clip.is_removed || !clip.is_visible || !vm_.account.make(sizeof(Node))) return;
    // A copy, so that what this clip adds doesn't reach its siblings.
    WalkState state = outer;
    place(state, clip);
    colour(state, clip);
    // Modes 0 and 1 keep the mode inherited from outside; higher ones replace it.
    if (clip.placement.blend_mode >= 2) state.blend = clip.placement.blend_mode;
    state.filters = joined(outer.filters, clip.placement.filters);
    add_own_node(id, state, mask);
    visit_children(clip, state, mask);
}

// A clip keeps the skew that it was placed with until a script changes its scale or rotation.
void Walk::place(WalkState& state, const Clip& clip) const {
    const PlaceState& placement = clip.placement;
    double a, b, c, d;
    // The exact comparison is meant: values no script has touched still equal those recorded at
    // placement. Only scale and skew come from the matrix; the position is read from the clip in
    // both cases.
    if (placement.matrix && clip.x_scale == placement.x_scale && clip.y_scale == placement.y_scale &&
        clip.rotation == placement.rotation) {
        const auto scale = placement.matrix->scale.value_or(std::array{1.0F, 1.0F});
        const auto rotate = placement.matrix->rotate.value_or(std::array{0.0F, 0.0F});
        a = scale[0], b = rotate[0], c = rotate[1], d = scale[1];
    } else {
        constexpr double radians = 0.017453292519943295;  // in a degree
        const double sine = std::sin(clip.rotation * radians), cosine = std::cos(clip.rotation * radians);
        const double sx = clip.x_scale / 100, sy = clip.y_scale / 100;
        // With a horizontal scale of 200, a vertical one of 100 and a rotation of 90, this gives a
        // = 0, b = 2, c = -1, d = 0: a step to the right becomes two steps along y.
        a = sx * cosine, b = sx * sine, c = -sy * sine, d = sy * cosine;
    }
    // The copy is needed because the lines below overwrite fields that later ones still read, such
    // as a for the new c.
    const WalkState outer = state;
    state.a = a * outer.a + b * outer.c;
    state.b = a * outer.b + b * outer.d;
    state.c = c * outer.a + d * outer.c;
    state.d = c * outer.b + d * outer.d;
    state.tx = clip.x * outer.a + clip.y * outer.c + outer.tx;
    state.ty = clip.x * outer.b + clip.y * outer.d + outer.ty;
}

// The colours around the clip come first, its own after them.
void Walk::colour(WalkState& state, const Clip& clip) const {
    const auto& placed = clip.placement.color_transform;
    for (std::size_t i = 0; i < 3; ++i) {
        double mult = 1, add = 0;
        // A colour set by a script replaces the placed one entirely; the two are not combined.
        if (clip.script_color) {
            mult = clip.script_color->mult[i];
            add = clip.script_color->add[i];
        } else if (placed) {
            // Placed multipliers are in 256ths, so 128 halves a colour.
            if (placed->mult) mult = (*placed->mult)[i] / 256.0;
            if (placed->add) add = (*placed->add)[i];
        }
        state.mult[i] *= mult;
        // Inherited 0.5 and 10 with own 0.5 and 20 give a multiplier of 0.25 and an offset of 10 *
        // 0.5 + 20 = 25.
        state.add[i] = state.add[i] * mult + add;
    }
    // Negative values and those that are no number make the clip fully transparent. Values over
    // 100 aren't cut off.
    state.alpha *= std::isnan(clip.alpha) ? 0 : std::max(clip.alpha / 100, 0.0);
}

void Walk::add_own_node(ClipId id, const WalkState& state, std::optional<std::uint32_t> mask) {
    const Clip& clip = vm_.clips[id];
    NodeKind kind;
    if (clip.kind == Clip::Kind::static_) {
        kind = ShapeNode{clip.character_id};
    } else if (clip.kind == Clip::Kind::text) {
        // Read as a script would read it, so text assigned by scripts shows; without any, the node
        // gets an empty text.
        const auto text = vm_.clip_member(id, vm_.name("text"));
        kind = TextNode{text && !text->value.is_nothing() ? vm_.to_str(text->value) : TextRef(""), clip.character_id};
    } else if (clip.drawing && !clip.drawing->empty()) {
        kind = DrawingNode{clip.drawing};
    } else {
        // Plain containers add no node, but visit still goes on to their children.
        return;
    }
    // The walk computes in double and narrows only here, so rounding doesn't pile up with the
    // depth of the tree.
    const auto narrow = [](const std::array<double, 3>& from) {
        return std::array{static_cast<float>(from[0]), static_cast<float>(from[1]), static_cast<float>(from[2])};
    };
    nodes.push_back(
        {.kind = std::move(kind),
         .matrix = {static_cast<float>(state.a), static_cast<float>(state.b), static_cast<float>(state.c),
                    static_cast<float>(state.d), static_cast<float>(state.tx), static_cast<float>(state.ty)},
         .mult = narrow(state.mult),
         .alpha = static_cast<float>(state.alpha),
         .add = narrow(state.add),
         .blend = state.blend,
         .filters = state.filters,
         .masks = state.masks,
         .mask = mask});
}

// A mask hides what lies outside it, for the siblings above it up to its clip depth.
void Walk::visit_children(const Clip& clip, WalkState& state, std::optional<std::uint32_t> mask) {
    struct ActiveMask {
        std::int32_t last_depth;
        std::uint32_t id;
    };
    std::vector<ActiveMask> active;
    // Each update starts again from this list, so masks that have ended drop out while those from
    // outside remain.
    const MaskIds outer = state.masks;
    const auto update_masks = [&] {
        // Made anew each time, because nodes already added share the previous list.
        auto ids = std::make_shared<std::vector<std::uint32_t>>();
        for (const ActiveMask& each : active) ids->push_back(each.id);
        state.masks = active.empty() ? outer : joined(outer, MaskIds(std::move(ids)));
    };
    for (const auto& [depth, child] : clip.children) {
        // A mask with clip depth 3 covers siblings up to and including depth 3, and is dropped at
        // the first child above that. This needs the children in rising order of depth.
        if (std::erase_if(active, [&](const ActiveMask& each) { return each.last_depth < depth; }) > 0) update_masks();
        const auto clip_depth = vm_.clips[child].placement.clip_depth;
        if (!clip_depth) {
            visit(child, state, mask);
            continue;
        }
        const std::uint32_t id = ++masks_;
        // Visited before it joins the active masks, so it doesn't mask itself; masks already
        // active still apply to it. Its id reaches all nodes below it, apart from masks nested
        // inside, which get their own.
        visit(child, state, id);
        active.push_back({*clip_depth, id});
        // Without room for the list, the remaining siblings are left out rather than drawn without
        // this mask.
        if (!vm_.account.make(active.size() * sizeof(id))) return;
        update_masks();
    }
}

}  // namespace

std::vector<Node> Vm::render_nodes() {
    if (!root) return {};
    const HostCall call(*this);
    Walk walk(*this);
    walk.visit(*root, {}, std::nullopt);
    // The list is a member of walk, so without the move it would be copied.
    return std::move(walk.nodes);
}

// Lists are made anew for some nodes of every walk, so their contents count; mostly they are shared all the same.
bool Node::operator==(const Node& other) const {
    const auto is_same_list = [](const auto& left, const auto& right) {
        // The same pointer settles it quickly, otherwise the contents are compared. A missing list
        // and an empty one count as different.
        return left == right || (left && right && *left == *right);
    };
    return kind == other.kind && matrix == other.matrix && mult == other.mult && alpha == other.alpha &&
           add == other.add && blend == other.blend && mask == other.mask && is_same_list(filters, other.filters) &&
           is_same_list(masks, other.masks);
}

}  // namespace qv_gfx_vm
