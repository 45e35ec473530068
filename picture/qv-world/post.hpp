#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-render/post.hpp"
#include "qv-render/targets.hpp"
#include "qv-world/post_looks.hpp"
#include "qv-world/post_states.hpp"
#include "qv-world/rig.hpp"

// The post-processing of a race: the level's look, changed by what happens.
namespace qv_world {

class Post {
public:
    struct Output {
        qv_render::Caps caps;
        std::uint32_t width = 0, height = 0;
    };

    // With a wanted state the look stays that of the state all the time.
    static std::expected<Post, std::string> create(const qv_gpu::Device& device, const RaceArchives& archives,
                                                   const Rig& rig, const Output& output,
                                                   const std::optional<std::string>& wanted_state = {});

    // The fixed look of a room in the menus, from the texts of its own.
    static std::expected<Post, std::string> frontend(const qv_gpu::Device& device, const tuning::Table& base,
                                                     const tuning::Table& database, std::string_view state,
                                                     const Output& output);

    // Changes to another of these rooms. Nothing changes when its look cannot be had.
    std::expected<void, std::string> enter_frontend(const tuning::Table& base, const tuning::Table& database,
                                                    std::string_view state);

    // Once for each frame, with the time since the last one in s: `wanted` says how much of each look is called for.
    void step(float dt, const PostWeights& wanted);

    // Turns the lit scene, which has the output's size, into the finished picture.
    std::expected<void, std::string> encode(const qv_gpu::Device& device, qv_gpu::CommandEncoder& encoder,
                                            const qv_gpu::Texture& scene, const qv_gpu::TextureView& output,
                                            qv_gpu::TextureFormat format);

    void resize(const qv_gpu::Device& device, std::uint32_t width, std::uint32_t height);

private:
    Post(qv_render::PostChain chain, qv_render::RenderTargets targets, const qv_render::Caps& caps,
         const qv_render::PostParams& params)
        : chain_(std::move(chain)), targets_(std::move(targets)), caps_(caps), params_(params) {}

    static std::expected<Post, std::string> build(const qv_gpu::Device& device, const Output& output,
                                                  const std::optional<qv_render::PostParams>& params,
                                                  std::string_view without_params);

    // What makes the look change.
    struct Changing {
        PostLooks looks;
        PostStateMachine machine;
        std::array<std::optional<qv_gpu::Texture>, post_state_count> cubes;  // of the states that have one
    };

    void load_cubes(const qv_gpu::Device& device, const RaceArchives& archives, const Rig& rig,
                    const tuning::Table* database);
    std::optional<std::size_t> state_of_cube(const PostWeights& wanted) const;
    void choose_cube(qv_render::Grade& grade, const PostWeights& wanted, const PostWeights& seen);
    void use_cubes(std::optional<std::size_t> state);

    qv_render::PostChain chain_;
    qv_render::RenderTargets targets_;
    qv_render::Caps caps_;
    qv_render::PostParams params_;
    bool adapted_ = false;  // to the light of the scene, since the targets were made
    std::optional<qv_gpu::Texture> base_cube_;
    std::optional<std::size_t> cube_state_;  // whose cube the chain has beside the level's
    std::optional<Changing> changing_;       // none: the look is fixed
};

}  // namespace qv_world
