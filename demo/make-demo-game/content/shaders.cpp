#include "make-demo-game/content/shaders.hpp"

namespace demo::shaders {

namespace {

const ShaderConstant to_screen = {"TransViewProj", "c0", 4};
const ShaderConstant normals_to_world = {"NormalTrans", "c4", 3};
const ShaderConstant to_world = {"Trans", "c7", 3};
const ShaderConstant eye = {"WorldCameraPos", "c10"};
const ShaderConstant picture = {"diffuse", "s0"};

// ---- Vertex shaders. All hand on the place in the texture as texcoord.

const ShaderStage place_only = {R"(vs_3_0
dcl_position v0
dcl_texcoord v2
dcl_position o0
dcl_texcoord o1
dp4 o0.x, v0, c0
dp4 o0.y, v0, c1
dp4 o0.z, v0, c2
dp4 o0.w, v0, c3
mov o1, v2)",
                                {to_screen}};

const ShaderStage with_normal = {R"(vs_3_0
dcl_position v0
dcl_normal v1
dcl_texcoord v2
dcl_position o0
dcl_texcoord o1
dcl_texcoord1 o2
dp4 o0.x, v0, c0
dp4 o0.y, v0, c1
dp4 o0.z, v0, c2
dp4 o0.w, v0, c3
mov o1, v2
dp3 o2.x, v1, c4
dp3 o2.y, v1, c5
dp3 o2.z, v1, c6
mov o2.w, v0.w)",
                                 {to_screen, normals_to_world}};

// Also the way from the eye, as texcoord2.
const ShaderStage with_normal_and_view = {R"(vs_3_0
dcl_position v0
dcl_normal v1
dcl_texcoord v2
dcl_position o0
dcl_texcoord o1
dcl_texcoord1 o2
dcl_texcoord2 o3
dp4 o0.x, v0, c0
dp4 o0.y, v0, c1
dp4 o0.z, v0, c2
dp4 o0.w, v0, c3
mov o1, v2
dp3 o2.x, v1, c4
dp3 o2.y, v1, c5
dp3 o2.z, v1, c6
mov o2.w, v0.w
dp4 r0.x, v0, c7
dp4 r0.y, v0, c8
dp4 r0.z, v0, c9
mov r0.w, v0.w
sub o3, r0, c10)",
                                          {to_screen, normals_to_world, to_world, eye}};

// The engine has a texture with three texels for each bone, the rows of its matrix. c20 says how wide a bone is in it,
// half a texel, and a texel. Afterwards the point is in r4, and the rows are in r1 to r3.
const std::string with_bone = R"(
dcl_blendindices v3
dcl_2d s0
def c21, 0, 0.5, 0, 0
mad r0.x, v3.x, c20.x, c20.y
mov r0.yzw, c21
texldl r1, r0, s0
add r0.x, r0.x, c20.z
texldl r2, r0, s0
add r0.x, r0.x, c20.z
texldl r3, r0, s0
dp4 r4.x, v0, r1
dp4 r4.y, v0, r2
dp4 r4.z, v0, r3
mov r4.w, v0.w
dp4 o0.x, r4, c0
dp4 o0.y, r4, c1
dp4 o0.z, r4, c2
dp4 o0.w, r4, c3)";
const ShaderConstant bones = {"vertexTextureSkinning_packedData", "c20"};

// ---- Pieces of pixel shaders

const std::string start = R"(ps_3_0
def c0, 0.5, 1, 0, 2
dcl_texcoord v0
dcl_2d s0
)";

// Leaves out what the texture shows as transparent. The texture's colour is in r0.
const std::string holes = R"(
sub r1, r0.w, c0.x
texkill r1
)";

// Leaves out more and more pixels with the distance, each at a distance of its own. c2 is where that begins, c3 how far
// it goes on; without such a distance everything stays.
const std::string fade = R"(
mul r1, vPos, c1
add r1.x, r1.x, r1.y
frc r1.x, r1.x
mul r1.x, r1.x, c1.z
frc r1.x, r1.x
dp3 r2.x, v2, v2
rsq r2.y, r2.x
mad r2.x, r2.x, -r2.y, c2.x
mad r1.x, r1.x, c3.x, r2.x
cmp r1.x, -c3.x, c0.y, r1.x
texkill r1.x
)";

// Fills the G-buffer for a surface that the sun shines on.
const std::string lit = R"(
mov oC0.xyz, r0
mov oC0.w, c0.y
nrm r1.xyz, v1
mad oC1.xyz, r1, c0.x, c0.x
mov oC1.w, c0.z
)";

const std::string matt = "\nmov oC2, c0.z";

// As if the surface mirrored a lamp, where the texture's alpha says so.
const std::string lamplight = R"(
def c4, 0, 0.92, 0.6, 0.27
mul oC2, r0.w, c4)";

}  // namespace

ShaderPair surface(const std::string& name, Kind kind, Range range) {
    std::string pixel = start + "dcl_texcoord1 v1\n";
    std::vector<ShaderConstant> constants = {picture};
    if (range != Range::always) {
        const std::string distance = range == Range::near ? "Detail_FadeIn_" : "Detail_FadeIn_Far_";
        constants.push_back({distance + "nearDistance", "c2"});
        constants.push_back({distance + "fadeRange", "c3"});
        pixel += "def c1, 0.06711056, 0.00583715, 52.982918, 0\ndcl_texcoord2 v2\ndcl vPos" + fade;
    }
    pixel += "texld r0, v0, s0";
    if (kind == Kind::with_holes) pixel += holes;
    pixel += lit + (kind == Kind::lamplit ? lamplight : matt);
    return {name, range == Range::always ? with_normal : with_normal_and_view, {pixel, constants}};
}

ShaderPair decal(const std::string& name) {
    return {name, place_only, {start + "texld oC0, v0, s0" + matt, {picture}}};
}

ShaderPair glow(const std::string& name) {
    return {name, place_only, {start + "texld oC0, v0, s0\nmov oC1, c0.xxxy" + matt, {picture}}};
}

ShaderPair halo(const std::string& name) {
    return {name, place_only, {start + "texld r0, v0, s0\nmul oC0.xyz, r0, r0\nmov oC0.w, r0.w", {picture}}};
}

// The menus show the lit scene at half its brightness.
ShaderPair billboard(const std::string& name) {
    return {name,
            place_only,
            {start + "texld r0, v0, s0\nmul r1.xyz, r0, r0\nmul oC0.xyz, r1, c0.w\nmov oC0.w, r0.w", {picture}}};
}

// The farthest depth there is, so that everything else stands in front.
ShaderPair sky(const std::string& name) {
    ShaderPair pair = glow(name);
    pair.vertex.assembly += "\ndp4 o0.z, v0, c3";  // the same as w
    return pair;
}

namespace {

// What a smooth surface mirrors, more of it at flat angles. The surface's colour is in r0, with how much it mirrors as
// its alpha. The mirrored picture is two disks side by side: what lies ahead of the car, and what lies behind. Their
// very edge is left out.
const std::string mirrored = R"(
nrm r1.xyz, v1
nrm r2.xyz, v2
dp3 r3.x, r1, r2
mul r3.y, r3.x, c0.w
mad r2.xyz, r1, -r3.y, r2
mul r4.xyz, r2.x, c4
mad r4.xyz, r2.y, c5, r4
mad r4.xyz, r2.z, c6, r4
add r5.x, r4_abs.z, c0.y
rcp r5.x, r5.x
mul r5.x, r5.x, c2.z
mul r4.xy, r4, r5.x
cmp r6.x, r4.z, c1.x, c1.y
mad r6.x, r4.x, c1.x, r6.x
mad r6.y, r4.y, -c0.x, c0.x
mov r6.zw, c0.z
texldl r6, r6, s1
add_sat r3.x, c0.y, r3.x
mul r3.x, r3.x, r3.x
mad r3.x, r3.x, c2.x, c1.w
mul r3.x, r3.x, r0.w
mul r6.xyz, r6, r3.x
mul oC2.x, r0.w, c2.w
)";
const std::string own_light = "\nmov oC2.yzw, r6.xxyz\n";

// A lamp is what mirrors nothing at all.
const std::string lamps = R"(
def c3, -20, 1, 0, 0
mad_sat r1.x, r0.w, c3.x, c3.y
mad r6.xyz, r0, r1.x, r6
)";
const std::string for_mirrored = R"(
dcl_texcoord1 v1
dcl_texcoord2 v2
dcl_2d s1
def c1, 0.25, 0.75, -0.25, 0.17
def c2, 0.6, 0.0001, 0.96, 0.2
)";

const std::vector<ShaderConstant> mirror = {{"ParaboloidEnvMap_paraboloidEnvMapFront", "s1"},
                                            {"ParaboloidEnvMap_paraboloidBasis", "c4", 3}};

std::vector<ShaderConstant> with_mirror(std::vector<ShaderConstant> constants) {
    constants.insert(constants.end(), mirror.begin(), mirror.end());
    return constants;
}

}  // namespace

ShaderPair bodywork(const std::string& name) {
    return {name,
            with_normal_and_view,
            {start + for_mirrored + R"(
// the engine gives the livery as light; here it becomes a colour as on the screen
texld r0, v0, s0
max r1, r0, c2.y
rsq r2.x, r1.x
rsq r2.y, r1.y
rsq r2.z, r1.z
mul r0.xyz, r1, r2
// it covers the paint as far as its alpha says
lrp r0.xyz, r0.w, r0, c8
mov r0.w, c0.y
)" + mirrored + own_light +
                 lit,
             with_mirror({{"vehicle_diffuseMap", "s0"}, {"VehiclePaintAndDamage_paintColour", "c8"}})}};
}

ShaderPair polished(const std::string& name) {
    return {name,
            with_normal_and_view,
            {start + for_mirrored + "texld r0, v0, s0\n" + mirrored + lamps + own_light + lit, with_mirror({picture})}};
}

ShaderPair shadow(const std::string& name, bool has_holes) {
    if (!has_holes) return {name, place_only, {"ps_3_0\ndef c0, 1, 1, 1, 1\nmov oC0, c0"}};
    return {name, place_only, {start + "texld r0, v0, s0" + holes + "mov oC0, c0.y", {picture}}};
}

ShaderPair moving_surface(const std::string& name) {
    return {name,
            {R"(vs_3_0
dcl_position v0
dcl_normal v1
dcl_texcoord v2
dcl_position o0
dcl_texcoord o1
dcl_texcoord1 o2)" +
                 with_bone + R"(
mov o1, v2
dp3 r5.x, v1, r1
dp3 r5.y, v1, r2
dp3 r5.z, v1, r3
dp3 o2.x, r5, c4
dp3 o2.y, r5, c5
dp3 o2.z, r5, c6
mov o2.w, v0.w)",
             {to_screen, normals_to_world, bones}},
            surface(name, Kind::plain, Range::always).pixel};
}

ShaderPair moving_shadow(const std::string& name) {
    return {
        name, {"vs_3_0\ndcl_position v0\ndcl_position o0" + with_bone, {to_screen, bones}}, shadow(name, false).pixel};
}

// The engine looks along the car and then back, each time with a view that only turns and moves. A direction (x, y, z)
// lands at (x, y) / (1 + z) on the disk; what lies behind is left out.
ShaderPair reflection(const std::string& name) {
    return {name,
            {R"(vs_3_0
def c20, 1, 0, 0.05, 0
dcl_position v0
dcl_texcoord v2
dcl_position o0
dcl_texcoord o1
dcl_texcoord1 o2
dp4 r0.x, v0, c0
dp4 r0.y, v0, c1
dp4 r0.z, v0, c2
dp3 r1.x, r0, r0
rsq r1.y, r1.x
mul r1.x, r1.x, r1.y
mul r0.xyz, r0, r1.y
add r1.z, r0.z, c20.x
max r1.z, r1.z, c20.z
rcp r1.z, r1.z
mul o0.xy, r0, r1.z
// as far away as it is, in parts of the farthest distance
rcp r1.w, c4.x
mul o0.z, r1.x, r1.w
mov o0.w, c20.x
mov o1, v2
mov o2, r0.z)",
             {to_screen, {"ReflectionMap_FarClipAndXMultiplier", "c4"}}},
            {start + "dcl_texcoord1 v1\nmov r0, v1.x\ntexkill r0\ntexld oC0, v0, s0", {picture}}};
}

ShaderPair glare(const std::string& name) {
    return {name, place_only, {start + "texld oC0, v0, s0", {picture}}};
}

// ---- The light

namespace {

// Lays a square from (0, 0) to (1, 1) over the picture, mirrored: its corner (x, y) is the picture's (1 - 2x, 2y - 1).
// c25 to c28 are the directions in which the corners are seen.
const std::string light_vertex = R"(vs_3_0
def c0, 1, 0, -1, 2
dcl_position v0
dcl_position o0
dcl_texcoord o1
dcl_texcoord1 o2
mad o0.x, v0.x, -c0.w, c0.x
mad o0.y, v0.y, c0.w, c0.z
mov o0.z, c0.y
mov o0.w, c0.x
sub o1.xy, c0.x, v0
mov o1.zw, c0.y
lrp r0, v0.x, c26, c25
lrp r1, v0.x, c28, c27
lrp o2, v0.y, r1, r0)";

// r1.x is the depth, r3 the normal, r4.x how much the surface faces the sun.
const std::string light_start = R"(ps_3_0
def c0, 2, -1, 0, 1
def c1, 0.015625, 0.33333333, 0.125, 0.5
def c2, 0.66666667, 0.85, 0.15, 40
def c3, 1.442695, 0, 0, 1.5
dcl_texcoord v0
dcl_texcoord1 v1
dcl vPos
dcl_2d s0
dcl_2d s1
dcl_2d s2
dcl_2d s3
dcl_2d s4
dcl_2d s5
dcl_2d s6
texldl r0, v0, s3
mov oDepth.x, r0.x
texldl r10, v0, s0
texldl r11, v0, s1
// the G-buffer holds colours as on the screen; light is linear
mul r10.xyz, r10, r10
mov r10.w, c0.w
if_gt r11.w, c1.w
 mul oC0, r10, c24.w
else
 mad r1.x, r0.x, c24.x, c24.y
 rcp r1.x, r1.x
 // rounded to 8 bits, the normal is not quite as long as it was: in what shines, that would show as bands
 mov r3, r11_bx2
 nrm r3.xyz, r3
 dp3 r4.x, r3, -c22
 slt r9.x, c0.z, r4.x
)";

// r9.x becomes the share of the sun's light that arrives. The map holds three bands, for near, middle and far. It is
// read in eight places round the right one; noise turns them from pixel to pixel.
std::string sunlight_in_shadow() {
    std::string text = R"(
 if_gt r4.x, c0.z
  mad r2.xyz, v1, r1.x, c15
  mov r2.w, c0.w
  if_lt r1.x, c40.x
   dp4 r5.x, r2, c41
   dp4 r5.y, r2, c42
   dp4 r5.z, r2, c43
   mov r5.w, c0.z
  else
   if_lt r1.x, c40.y
    dp4 r5.x, r2, c45
    dp4 r5.y, r2, c46
    dp4 r5.z, r2, c47
    mov r5.w, c1.y
   else
    dp4 r5.x, r2, c49
    dp4 r5.y, r2, c50
    dp4 r5.z, r2, c51
    mov r5.w, c2.x
   endif
  endif
  mad r5.y, r5.y, c1.y, r5.w
  mul r6, vPos, c1.x
  mov r6.zw, c0.z
  texldl r6, r6, s5
  mad r6.xy, r6, c0.x, c0.y
  mov r6.z, c0.z
  nrm r6.xyz, r6
  mul r6.xy, r6, c39.x
  mov r7.zw, c0.z
  mov r9.x, c0.z
)";
    for (int tap = 31; tap <= 38; ++tap) {
        const std::string c = "c" + std::to_string(tap);
        text += "  mul r7.x, " + c + ".x, r6.x\n";
        text += "  mad r7.x, " + c + ".y, -r6.y, r7.x\n";
        text += "  mul r7.y, " + c + ".x, r6.y\n";
        text += "  mad r7.y, " + c + ".y, r6.x, r7.y\n";
        text += "  mul r7.y, r7.y, c1.y\n";
        text += "  add r7.xy, r7, r5\n";
        text += "  texldl r8, r7, s6\n";
        text += "  sge r8.x, r8.x, r5.z\n";
        text += "  mad r9.x, r8.x, c1.z, r9.x\n";
    }
    return text + R"(
  // shadows fade out where the map ends
  mad_sat r8.x, r1.x, c25.z, c25.w
  lrp r9.x, r8.x, c0.w, r9.x
  mul r4.x, r4.x, r9.x
 endif
)";
}

// Colours by how much the surface faces the sun, a little darker from below; the sun in what shines; and what the
// surface mirrors, as bright as the sky.
const std::string light_colour = R"(
 mad_sat r6.x, r4.x, c1.w, c1.w
 mov r6.y, c1.w
 mov r6.zw, c0.z
 texldl r6, r6, s4
 mad r6.w, r3.y, c2.z, c2.y
 mul r6.xyz, r6, r6.w
 mul r6.xyz, r6, r10
 texldl r7, v0, s2
 if_gt r7.x, c0.z
  nrm r5.xyz, v1
  dp3 r5.w, r5, r3
  mul r5.w, r5.w, c0.x
  mad r5.xyz, r3, -r5.w, r5
  dp3_sat r5.x, r5, -c23
  pow r5.x, r5.x, c2.w
  mul r5.x, r5.x, r7.x
  mul r5.x, r5.x, r9.x
  mad r6.xyz, c21, r5.x, r6
 endif
 mul r7, r7, r7
 mad r6.xyz, r7.yzww, c3.w, r6
)";

// The air takes light away with the distance (c27: what is left after a metre) and adds its own: c28 towards the sun,
// c29 away from it; c30 says how fast, how bright, how close to the sun, and from which distance on.
const std::string light_haze = R"(
 if_gt c27.w, c0.z
  dp3 r5.x, v1, v1
  rsq r5.y, r5.x
  mul r5.x, r5.x, r5.y
  mul r5.x, r5.x, r1.x
  sub r7.xyz, c27, c0.w
  mul r7.xyz, r7, r5.x
  mul r7.xyz, r7, c3.x
  exp r8.x, r7.x
  exp r8.y, r7.y
  exp r8.z, r7.z
  mul r6.xyz, r6, r8
  sub r5.x, r5.x, c30.w
  max r5.x, r5.x, c0.z
  mul r5.x, r5.x, -c30.x
  mul r5.x, r5.x, c3.x
  exp r5.x, r5.x
  sub r5.x, c0.w, r5.x
  mul r5.x, r5.x, c30.y
  nrm r7.xyz, v1
  dp3_sat r7.x, r7, -c22
  pow r7.x, r7.x, c30.z
  lrp r7.xyz, r7.x, c28, c29
  mad r6.xyz, r7, r5.x, r6
 endif
)";

ShaderPair light(const std::string& name, bool has_shadows, bool has_haze) {
    std::string pixel = light_start;
    if (has_shadows) pixel += sunlight_in_shadow();
    pixel += light_colour;
    if (has_haze) pixel += light_haze;
    return {name, {light_vertex}, {pixel + "\n mov r6.w, c0.w\n mov oC0, r6\nendif"}};
}

}  // namespace

std::vector<ShaderPair> lights() {
    return {light("0x83866436", true, true), light("0xf7902e33", false, true), light("0xff0e4b65", true, false),
            light("0x6ad80284", false, false)};
}

}  // namespace demo::shaders
