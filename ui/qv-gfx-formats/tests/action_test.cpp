/*
 * Checks the disassembler on blocks of actions built by hand, byte by byte. The first test reads
 * operands back with their types and the offsets of their actions. The second shows that one bad
 * action makes the whole block fail, and pins the exact message.
 */
#include "qv-gfx-formats/action.hpp"

#include <gtest/gtest.h>

#include "writers/bytes.hpp"

namespace qv_gfx_formats {
namespace {

using demo::ByteBuilder;
using demo::Bytes;

TEST(Actions, CarryTheirOperands) {
    ByteBuilder block;
    // The 26 bytes of this push hold six values, each behind a byte for its type: 3 + 5 + 2 + 9 +
    // 5 for these and 2 for the constant below. The boolean is stored as 7 and still reads as
    // true.
    block.u8(0x96).u16(26).u8(0).nul_text("\xE9").u8(1).f32(0.5F).u8(5).u8(7).u8(6).f64(1.0).u8(7).u32(0xFFFFFFFF);
    block.u8(8).u8(5);
    // Flag 4 puts the caught value into a register, here 9, so no name is stored.
    block.u8(0x8F).u16(8).u8(4).u16(1).u16(2).u16(3).u8(9);
    block.u8(0x9F).u16(3).u8(3).u16(5);
    block.u8(0x8E).u16(14).nul_text("f").u16(1).u8(4).u16(0x101).u8(2).nul_text("lap").u16(0);
    block.u8(0);

    const auto actions = action::disassemble(block.bytes);
    ASSERT_TRUE(actions) << actions.error().message;
    ASSERT_EQ(actions->size(), 5U);
    const Push& push = *actions->at(0).data.as<Push>();
    EXPECT_EQ(std::get<std::string>(push.values[0]), "é");
    EXPECT_EQ(std::get<float>(push.values[1]), 0.5F);
    EXPECT_EQ(std::get<bool>(push.values[2]), true);
    EXPECT_EQ(std::get<double>(push.values[3]), 1.0);
    EXPECT_EQ(std::get<std::int32_t>(push.values[4]), -1);
    EXPECT_EQ(std::get<Constant>(push.values[5]).index, 5);
    // Three bytes of opcode and length and 26 of operands come before it.
    EXPECT_EQ(actions->at(1).offset, 29U);
    EXPECT_EQ(actions->at(1).data.as<Try>()->catch_register, 9);
    EXPECT_FALSE(actions->at(1).data.as<Try>()->catch_name);
    EXPECT_EQ(actions->at(2).data.as<GotoFrame2>()->scene_bias, 5);
    EXPECT_EQ(actions->at(3).data.as<DefineFunction2>()->params.at(0).name, "lap");
    EXPECT_EQ(actions->at(4).mnemonic(), "End");
    // Asking for another kind gives null, not an exception.
    EXPECT_EQ(actions->at(4).data.as<Push>(), nullptr);
}

TEST(Actions, AreRefusedAsABlock) {
    // Places in a message count from the start of the block for opcodes, but from the start of the
    // operands for a fault inside them, as in the sixth case.
    const std::pair<Bytes, std::string_view> cases[] = {
        {{}, "truncated: need 1 bytes at 0x0 of 0x0"},
        {{0x00, 0x00}, "1 bytes after End"},
        {{0x06}, "truncated: need 1 bytes at 0x1 of 0x1"},
        {{0x01, 0x00}, "unknown opcode 0x1 at 0x0"},
        {{0x82, 0, 0, 0x00}, "unknown opcode 0x82 at 0x0"},
        {{0x81, 1, 0, 5, 0x00}, "truncated: need 2 bytes at 0x0 of 0x1"},
        {{0x81, 3, 0, 5, 0, 0, 0x00}, "action 0x81: 1 unread bytes"},
        {{0x96, 1, 0, 10, 0x00}, "push type 10"},
        {{0x8C, 1, 0, 'a', 0x00}, "unterminated string at 0x0"},
    };
    for (const auto& [block, message] : cases) {
        const auto actions = action::disassemble(block);
        ASSERT_FALSE(actions) << message;
        EXPECT_EQ(actions.error().message, message);
    }
}

}  // namespace
}  // namespace qv_gfx_formats
