/*
 * Reads a car, a level's collision and the start grid out of the archives. Each loader finds its
 * files, has them parsed and returns either the finished value or an error text; faults of single
 * level files pass through fault_of, which adds the archive and the path. The grid from start_grid
 * goes on to start_place, which picks one place by its number.
 */
#include "qv-sandbox/loading.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv-driving/orientation.hpp"
#include "qv-driving/params_text.hpp"
#include "qv-level/entities.hpp"
#include "qv-sandbox/game_files.hpp"

namespace qv_sandbox {

using qv_level::names::LevelFile;
using qv_math::V3;

std::expected<qv_driving::CarSpec, std::string> load_car(const Archives& archives, std::string_view car) {
    const std::string path = "vehicles/handling/configs/" + std::string(car);
    const auto text = archives::text(archives, path + ".params");
    if (!text) return std::unexpected("no car " + std::string(car));
    const auto params = qv_driving::TextParams::parse(*text);
    if (!params) return std::unexpected("car params: " + path + ".params cannot be read");
    // Unlike the .params file this one may be missing; the spec is then made with empty bytes in
    // its place.
    const auto wheels = archives::entry(archives, path + ".rdata");
    auto spec = qv_driving::CarSpec::from_params(*params, wheels.value_or(archives::Bytes{}));
    // Params that can be read may still describe a car that cannot drive. It is refused here, so
    // that callers get no such spec.
    if (!spec.can_drive()) return std::unexpected("car params: " + path + ".params: " + spec.fault());
    return spec;
}

std::string fault_of(std::string_view level, const LevelFile& file, std::string_view what) {
    return fmt::format("{} ({}: {})", what, level_archive(level), file.path(level));
}

std::expected<qv_driving::Level, std::string> load_level(const Archives& archives, std::string_view level,
                                                         char32_t subtrack,
                                                         const std::optional<qv_math::Aabb>& region) {
    struct File {
        LevelFile file;
        archives::Bytes bytes;

        // Rigid bodies become props, while both kinds of collision file go into the same list of
        // meshes.
        void add_to(qv_driving::LevelFiles& files) const {
            (file.kind == LevelFile::RigidBodies ? files.props : files.meshes).push_back(bytes);
        }
    };
    // The bytes are kept together with their file's name, because a failed build goes over them a
    // second time.
    std::vector<File> found;
    for (const auto kind : {LevelFile::Collision, LevelFile::TrackCollision, LevelFile::RigidBodies}) {
        const LevelFile file{kind, subtrack};
        if (auto bytes = archives::entry(archives, file.path(level))) found.push_back({file, std::move(*bytes)});
    }
    qv_driving::LevelFiles files;
    for (const File& file : found) file.add_to(files);
    auto built = qv_driving::level::build(files, region);
    if (built) return built;
    // The error of the joint build does not tell the file, so each is built alone, and the first
    // that fails is named. If all of them succeed alone, the fault only shows in combination, and
    // the joint error is returned without a path.
    for (const File& file : found) {  // which of them was it?
        qv_driving::LevelFiles alone;
        file.add_to(alone);
        if (const auto part = qv_driving::level::build(alone, region); !part)
            return std::unexpected(fault_of(level, file.file, "collision: " + part.error()));
    }
    return std::unexpected("collision: " + built.error());
}

std::expected<std::vector<StartPlace>, std::string> start_grid(const Archives& archives, std::string_view level,
                                                               char32_t subtrack) {
    const auto places = read_level_file(archives, level, {LevelFile::Entities, subtrack}, "entities",
                                        qv_level::entities::Entities::parse);
    if (!places) return std::unexpected(places.error());

    std::vector<StartPlace> grid;
    // The order of the places is kept, since start_place takes the slot number as a position in
    // this list.
    for (const qv_level::entities::Entity* place : places->start_grid()) {
        const V3 forward = place->forward();
        grid.push_back({.position = place->position,
                        .forward = qv_math::direction_or(forward, {0, 0, 1}),
                        .orientation = qv_driving::frame_from_forward_up(forward, place->up())});
    }
    return grid;
}

std::expected<StartPlace, std::string> start_place(const std::vector<StartPlace>& grid, std::uint64_t slot) {
    // Raising the slot to 1 before the subtraction keeps 0 from wrapping round to a huge number: 0
    // and 1 give index 0, and 3 gives index 2. With an empty grid every slot is out of range.
    const std::uint64_t index = std::max<std::uint64_t>(slot, 1) - 1;
    if (index >= grid.size()) return std::unexpected("slot out of range");
    return grid[index];
}

}  // namespace qv_sandbox
