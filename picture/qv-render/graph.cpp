/*
 * Holds the fixed order of the post-processing stages with the targets they read and write, and
 * checks such a table for reads that come too early. The check walks the stages once and remembers
 * what has been written so far.
 */
#include "qv-render/graph.hpp"

#include <array>
#include <set>

namespace qv_render::graph {

std::string_view name(PassId pass) {
    // Indexed by the value of the pass, so the order must be that of `PassId`.
    static constexpr std::array<std::string_view, 10> names{"DownHalf", "DownQuart", "DownEight", "LogLum", "LumBlur",
                                                            "ExpLum",   "CopyLast",  "Bright",    "Blur",   "ToneMap"};
    return names[static_cast<std::size_t>(pass)];
}

std::span<const Stage> stages() {
    using enum TargetId;
    // Static, so the returned span stays valid. The order within `reads` matters too: the code
    // that runs the stages picks inputs by index.
    static const std::vector<Stage> table{
        {PassId::DownHalf, {Scene}, HalfScreenHdr},
        {PassId::DownQuart, {HalfScreenHdr}, QuartScreenHdr},
        {PassId::DownEight, {QuartScreenHdr}, EightScreenHdr},
        {PassId::LogLum, {EightScreenHdr}, AlZero},
        {PassId::LumBlur, {AlZero}, AlZero},  // by way of AlTwo
        {PassId::ExpLum, {AlZero, LastAvgLuminance}, AlOne},
        {PassId::CopyLast, {AlOne}, LastAvgLuminance},
        {PassId::Bright, {EightScreenHdr, AlOne}, EightScreenHdr1},
        {PassId::Blur, {EightScreenHdr1}, EightScreenHdr1},  // by way of EightScreenHdr
        {PassId::ToneMap, {Scene, AlOne, EightScreenHdr1}, FullScreenPingPong},
    };
    return table;
}

std::vector<std::string> dataflow_errors(std::span<const Stage> stages) {
    // The world renderer fills the scene, and the last luminance lives on from frame to frame.
    std::set<TargetId> written{TargetId::Scene, TargetId::LastAvgLuminance};
    std::vector<std::string> errors;
    for (const auto& stage : stages) {
        for (const auto target : stage.reads) {
            if (written.contains(target)) continue;
            errors.push_back(std::string(name(stage.pass)) + " reads " + std::string(targets::name(target)) +
                             " before it is written");
        }
        // Added after the reads are checked, so a stage cannot count its own output as already
        // written.
        written.insert(stage.writes);
    }
    return errors;
}

}  // namespace qv_render::graph
