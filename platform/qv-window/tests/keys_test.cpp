/*
 * Expands the key list into checks of both directions for each key, and tries near misses that
 * must find nothing.
 */
#include "qv-window/keys.hpp"

#include <gtest/gtest.h>

namespace qv_window {
namespace {

TEST(Keys, EveryNameLeadsBackToItsKey) {
    int count = 0;
#define QV_KEY(name, scan_code)                               \
    EXPECT_EQ(key_name(Key::name), #name);                    \
    EXPECT_EQ(key_from_name(key_name(Key::name)), Key::name); \
    ++count;
#include "qv-window/key_list.inc"
    // Without this, a list that came out empty would pass.
    EXPECT_GT(count, 150);
}

TEST(Keys, UnknownNamesAreRefused) {
    for (const auto* name : {"", "keyA", "KeyA ", "A", "Key"}) EXPECT_EQ(key_from_name(name), std::nullopt) << name;
}

}  // namespace
}  // namespace qv_window
