/*
 * Checks that the folder named by option comes before QV_GAME_DIR, which is still set when the
 * second call is made.
 */
#include "qv-native/game_files.hpp"

#include <gtest/gtest.h>

#include "qv-system/testing/environment.hpp"

namespace qv_native::sandbox {
namespace {

TEST(GameFolder, IsLookedForByOptionAndEnvironment) {
    qv_system::set_environment("QV_GAME_DIR", "/from/the/environment");
    EXPECT_EQ(game_folder(Args{}), "/from/the/environment");
    EXPECT_EQ(game_folder(Args{.game_dir = "/named"}), "/named");
}

}  // namespace
}  // namespace qv_native::sandbox
