#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// A named value that a shader takes from outside: {"TransViewProj", "c0", 4} is in the registers c0 to c3.
struct ShaderConstant {
    std::string name;
    std::string first_register;
    std::uint32_t count = 1;
};

namespace shaders {

// Turns a shader in the assembly language of Direct3D 9 into bytecode. It takes model 3 shaders:
//
//     ps_3_0
//     def c0, 0.5, 1, 0, 0            // also defi i0, … and defb b0, true
//     dcl_texcoord1 v0                // also dcl_texcoord1_centroid v0, dcl vPos, dcl vFace
//     dcl_2d s0                       // also dcl_cube, dcl_volume
//     texld r0, v0, s0                // texldp divides the coordinates by w, texldb takes w as a bias
//     mad_sat r1.xyz, r0, -c0.x, c[a0.x + 4]
//     if_lt r1.x, c0.y                // or: if b0, rep i0, break_ge r0.x, c0.x
//      add r1, r1_abs, 1-r0           // also _bias, _bx2 and _x2
//     endif
//     mov oC0, r1                     // also oDepth
//
// Throws std::invalid_argument with the line when it does not understand it. With `constants` the bytecode begins with
// a table of them.
Bytes assemble(std::string_view text, const std::vector<ShaderConstant>& constants = {});

// 0 for booleans, 1 for integers, 2 for floats and 3 for samplers, and the register's number.
struct Register {
    std::uint32_t set;
    std::uint32_t number;
};
Register constant_register(std::string_view name);

}  // namespace shaders
}  // namespace demo
