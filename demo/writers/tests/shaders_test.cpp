/*
 * Assembles short shaders and compares the result with tokens worked out by hand, one instruction
 * to a row. The first test covers plain instructions, the second modifiers, comparisons and
 * constants, and the last the line number in the error messages.
 */
#include "writers/shaders.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

namespace demo {
namespace {

std::vector<std::uint32_t> tokens_of(std::string_view assembly) {
    const Bytes bytes = shaders::assemble(assembly);
    std::vector<std::uint32_t> tokens;
    for (std::size_t i = 0; i < bytes.size(); i += 4) {
        // Tokens are little-endian. The top byte is widened first, because as an int a byte from
        // 0x80 up would reach the sign bit.
        tokens.push_back(bytes[i] | bytes[i + 1] << 8 | bytes[i + 2] << 16 | std::uint32_t{bytes[i + 3]} << 24);
    }
    return tokens;
}

// Written down by hand, from the bits of the format.
TEST(ShaderAssembler, WritesTheTokensOfAShader) {
    EXPECT_THAT(tokens_of(R"(vs_3_0
        dcl_position v0
        dcl_texcoord v1
        dcl_position o0
        dcl_texcoord o1
        dp4 o0.x, v0, c0
        dp4 o0.y, v0, c1
        mov o1, v1  // handed on)"),
                testing::ElementsAre(0xFFFE0300,                                      //
                                     0x0200001F, 0x80000000, 0x900F0000,              //
                                     0x0200001F, 0x80000005, 0x900F0001,              //
                                     0x0200001F, 0x80000000, 0xE00F0000,              //
                                     0x0200001F, 0x80000005, 0xE00F0001,              //
                                     0x03000009, 0xE0010000, 0x90E40000, 0xA0E40000,  //
                                     0x03000009, 0xE0020000, 0x90E40000, 0xA0E40001,  //
                                     0x02000001, 0xE00F0001, 0x90E40001,              //
                                     0x0000FFFF));
}

TEST(ShaderAssembler, WritesModifiersComparisonsAndDefinitions) {
    // The comparison lt is the 4 in 0x02040029, and _sat is the 1 in 0x80130801 beside the mask 3
    // for .xy. Source modifiers sit in bits 24 to 27: C for a negated absolute value, 6 for 1-x.
    // The numbers of def are the bits of floats, so -2 is 0xC0000000.
    EXPECT_THAT(tokens_of(R"(ps_3_0
        def c1, 1, -2, 0, 0.5
        dcl_cube s3
        if_lt r0.x, -c1_abs.w
        texldp_sat oC1.xy, r2, s3
        endif
        mov oDepth.x, 1-vFace.x)"),
                testing::ElementsAre(0xFFFF0300,                                                              //
                                     0x05000051, 0xA00F0001, 0x3F800000, 0xC0000000, 0x00000000, 0x3F000000,  //
                                     0x0200001F, 0x98000000, 0xA00F0803,                                      //
                                     0x02040029, 0x80000000, 0xACFF0001,                                      //
                                     0x03010042, 0x80130801, 0x80E40002, 0xA0E40803,                          //
                                     0x0000002B,                                                              //
                                     0x02000001, 0x90010800, 0x96001001,                                      //
                                     0x0000FFFF));
}

TEST(ShaderAssembler, NamesTheLineThatItDoesNotUnderstand) {
    for (const char* line : {"move r0, r1", "mov q0, r1", "mov r0, r1.q", "def c0, 1, 2, 3", "dcl_nothing v0"}) {
        try {
            shaders::assemble("ps_3_0\n" + std::string(line));
            ADD_FAILURE() << line;
        } catch (const std::invalid_argument& error) {
            EXPECT_THAT(error.what(), testing::StartsWith("shader line 2: ")) << line;
        }
    }
}

}  // namespace
}  // namespace demo
