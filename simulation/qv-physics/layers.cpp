/*
 * Sorts a meeting of two collision layers into its PairClass by looking it up in a square table.
 * The table is worked out at compile time from a short list in which a meeting stands once, in one
 * order.
 */
#include "qv-physics/layers.hpp"

#include <array>

#include "qv-base/fatal.hpp"

namespace qv_physics {

PairClass pair_class(std::uint32_t layer_a, std::uint32_t layer_b) {
    using enum PairClass;
    struct Meeting {
        std::uint32_t a, b;
        PairClass pair;
    };
    // Some classes cover more than their names say: a truck that meets a wreck is PieceAndWreck,
    // so is_loose_piece holds for it as well.
    static constexpr Meeting meetings[] = {
        {layer::loose_prop, layer::loose_prop, Props},
        {layer::loose_prop, layer::piece, PropAndPiece},
        {layer::loose_prop, layer::environment, PropAndEnvironment},
        {layer::loose_prop, layer::keyframed, PropAndKeyframed},
        {layer::loose_prop, layer::custom, PropAndCustom},
        {layer::car, layer::car, Vehicles},
        {layer::car, layer::environment, VehicleAndEnvironment},
        {layer::car, layer::keyframed, VehicleAndKeyframed},
        {layer::car, layer::custom, VehicleAndCustom},
        {layer::car, layer::car_boundary, VehicleAndEnvironment},
        {layer::car, layer::barrier, VehicleAndBarrier},
        {layer::traffic, layer::traffic, Vehicles},
        {layer::traffic, layer::truck, Vehicles},
        {layer::piece, layer::trailer, PieceAndWreck},
        {layer::piece, layer::wreck, PieceAndWreck},
        {layer::piece, layer::remains, PieceAndRemains},
        {layer::truck, layer::truck, Vehicles},
        {layer::truck, layer::trailer, TruckAndTrailer},
        {layer::truck, layer::environment, VehicleAndEnvironment},
        {layer::truck, layer::wreck, PieceAndWreck},
        {layer::truck, layer::keyframed, VehicleAndKeyframed},
        {layer::truck, layer::custom, VehicleAndCustom},
        {layer::environment, layer::wreck, EnvironmentAndWreck},
        {layer::environment, layer::custom, EnvironmentAndCustom},
        {layer::environment, layer::other_car, VehicleAndEnvironment},
        {layer::keyframed, layer::custom, KeyframedAndCustom},
        {layer::keyframed, layer::other_car, VehicleAndKeyframed},
        {layer::custom, layer::custom, Customs},
        {layer::custom, layer::other_car, VehicleAndCustom},
        {layer::other_car, layer::other_car_boundary, VehicleAndEnvironment},
        {layer::other_car, layer::barrier, VehicleAndBarrier},
    };
    // Classes start out as zero, which is Other, so whatever the list leaves out, such as the
    // camera_probe layer, ends there.
    static constexpr auto table = [] {
        std::array<std::array<PairClass, 32>, 32> classes{};
        // Fills both halves: car and barrier set [3][31] and [31][3]. If a meeting were listed
        // twice, the later entry would win.
        for (const auto& [a, b, pair] : meetings) classes[a][b] = classes[b][a] = pair;
        return classes;
    }();
    // Takes bare layer numbers; a whole filter word has to go through layer_of first.
    return qv_base::at(qv_base::at(table, layer_a, "collision layer"), layer_b, "collision layer");
}

}  // namespace qv_physics
