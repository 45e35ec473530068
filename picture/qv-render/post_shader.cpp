/*
 * Holds the WGSL text of the post-processing passes as one string, in which each fragment entry is
 * a pass and the entries share one set of bindings. The exposure travels through textures:
 * fs_log_lum writes biased logarithms, fs_lum_box averages them along a line, and fs_exp_lum
 * undoes bias and logarithm and writes a factor, which fs_bright and fs_tonemap expect in the
 * centre texel of lum_a. The colour path takes its second picture from tex_b: the bloom in
 * fs_tonemap, the second cube in fs_cube_blend and the cube to look up in fs_grade.
 */
#include "qv-render/post_shader.hpp"

namespace qv_render {

// The slots of u.c mean something different in each entry, so packing and reading must change
// together. Luminance is read with textureLoad, because R32Float cannot be filtered on every
// device. fs_exp_lum keeps 1 / s, hence -log(last) brings back the old logarithm; a last value of
// 0 starts from LOG_BIAS. With rate 0.5, pull 1, scale 1, offset 0, last 1 and measured 0.25, s is
// 0.5 and 2 is stored. In fs_grade, scaled blue of 10.25 / 32 with width 1 / 32 reads slices 10
// and 11 and takes a quarter of the latter.
const char* const post_shader = R"(
struct Uniforms { c: array<vec4f, 16> }

@group(0) @binding(0) var<uniform> u: Uniforms;
@group(0) @binding(1) var samp: sampler;
@group(0) @binding(2) var tex_a: texture_2d<f32>;
@group(0) @binding(3) var tex_b: texture_2d<f32>;
@group(0) @binding(4) var lum_a: texture_2d<f32>;
@group(0) @binding(5) var lum_b: texture_2d<f32>;

override FILMIC: bool = false;
override BLOOM: bool = false;
override GAMMA: bool = false;
override UNPACK: bool = false;

const LW = vec3f(0.2125, 0.7154, 0.0721);
const LOG_BIAS = 9.21034;  // makes the darkest luminance 0

fn tap(t: texture_2d<f32>, uv: vec2f) -> vec4f { return textureSampleLevel(t, samp, uv, 0.0); }

fn texel(t: texture_2d<f32>, at: vec2i) -> vec4f {
    return textureLoad(t, clamp(at, vec2i(0), vec2i(textureDimensions(t)) - 1), 0);
}

fn point(t: texture_2d<f32>, uv: vec2f) -> vec4f {
    return texel(t, vec2i(floor(uv * vec2f(textureDimensions(t)))));
}

fn centre(t: texture_2d<f32>) -> f32 { return textureLoad(t, vec2i(textureDimensions(t) / 2), 0).x; }

fn exposure(adapted: f32) -> f32 { return u.c[0].y * (u.c[0].x * adapted - 1.0) + 1.0; }

fn luma(v: vec3f) -> f32 { return dot(v, LW); }

fn smooth_step(t: f32) -> f32 { return (3.0 - 2.0 * t) * t * t; }

@fragment fn fs_copy(in: Corner) -> @location(0) vec4f {
    let v = tap(tex_a, in.uv);
    if (UNPACK) { return vec4f(0.5 * v.rgb / (1.0001 - v.rgb), v.a); }
    return v;
}

@fragment fn fs_gauss(in: Corner) -> @location(0) vec4f {
    var sum = vec4f(0.0);
    for (var i = 0; i < 13; i++) { sum += tap(tex_a, in.uv + u.c[i].xy) * u.c[i].z; }
    return sum;
}

@fragment fn fs_log_lum(in: Corner) -> @location(0) vec4f {
    let uv = u.c[3].xy + in.uv * u.c[3].zw;
    let sum = point(tex_a, uv + u.c[0].xy) + point(tex_a, uv + u.c[0].zw) + point(tex_a, uv + u.c[1].xy) +
              point(tex_a, uv + u.c[1].zw);
    let y = clamp(luma(sum.rgb * 0.25), u.c[2].x, u.c[2].y);
    return vec4f(log(y + 0.0001) + LOG_BIAS, 0.0, 0.0, 1.0);
}

@fragment fn fs_lum_box(in: Corner) -> @location(0) vec4f {
    let at = vec2i(in.position.xy);
    var sum = 0.0;
    for (var k = -6; k <= 6; k++) { sum += texel(lum_a, at + vec2i(u.c[0].xy) * k).x; }
    return vec4f(sum / 13.0, 0.0, 0.0, 1.0);
}

// The eye moves part of the way from the last luminance to the measured one. What is kept is what the scene is to be
// multiplied with.
@fragment fn fs_exp_lum(in: Corner) -> @location(0) vec4f {
    let measured = exp(point(lum_a, in.uv).x - LOG_BIAS);
    let wanted = log(0.5 + u.c[0].y * (measured - 0.5));
    let last = point(lum_b, in.uv).x;
    var current = LOG_BIAS;
    if (last > 0.0001) { current = -log(last); }
    let adapted = exp(current + u.c[0].x * (wanted - current));
    let s = clamp(adapted * u.c[1].x + u.c[1].y, 0.0, 1.0);
    if (s <= 0.0001) { return vec4f(10000.0, 0.0, 0.0, 1.0); }
    return vec4f(1.0 / s, 0.0, 0.0, 1.0);
}

@fragment fn fs_bright(in: Corner) -> @location(0) vec4f {
    let c = tap(tex_a, in.uv).rgb * exposure(centre(lum_a));
    let y = max(luma(c), 0.0001);
    let above = y - u.c[0].z;
    if (above < 0.0) { return vec4f(0.0, 0.0, 0.0, 1.0); }
    return vec4f(c * above / y * u.c[1].rgb, 1.0);
}

@fragment fn fs_tonemap(in: Corner) -> @location(0) vec4f {
    let v = tap(tex_a, in.uv);
    var c = v.rgb * exposure(centre(lum_a));
    let y = luma(c);
    if (FILMIC) {
        let curve = pow(max(y, 0.0), u.c[0].z);
        c = select(vec3f(0.0), c * (u.c[1].x * curve / (curve + u.c[0].w) / y), y > 0.0);  // black stays black
    } else {
        c = c * ((1.0 + y / u.c[0].z) / (1.0 + y));
    }
    if (BLOOM) {
        let glow = pow(tap(tex_b, in.uv).rgb, vec3f(u.c[2].x));
        c = c * (1.0 - clamp(glow, vec3f(0.0), vec3f(1.0))) + glow;
    }
    if (GAMMA) {
        let k = clamp(c, vec3f(0.0), vec3f(1.0));
        c = select(1.055 * pow(k, vec3f(1.0 / 2.4)) - 0.055, 12.92 * k, k <= vec3f(0.0031308));
    }
    return vec4f(c, v.a);
}

@fragment fn fs_cube_blend(in: Corner) -> @location(0) vec4f {
    let a = tap(tex_a, in.uv).rgb;
    return vec4f(a + u.c[0].x * (tap(tex_b, in.uv).rgb - a), 1.0);
}

@fragment fn fs_grade(in: Corner) -> @location(0) vec4f {
    let src = clamp(tap(tex_a, in.uv).rgb, vec3f(0.0), vec3f(1.0));
    let width = u.c[0].z;  // of one slice of the cube
    let scale = u.c[1].x;

    // Blue picks the slices. Half a texel is added across but not down, so green is read up to 1.6 % low: this is how
    // the game's own colour cubes are meant to be read.
    let blue = src.b * scale;
    let between = fract(blue / width);
    let at = vec2f(src.r * scale * width + blue - between * width + u.c[0].w, src.g * scale);
    let cubed = src + u.c[0].x * (mix(tap(tex_b, at).rgb, tap(tex_b, at + vec2f(width, 0.0)).rgb, between) - src);

    // The tint fades from the top of the window down.
    var untinted = 1.0;
    if (u.c[3].x > 0.0) {
        let down = clamp((in.uv.y - u.c[6].y) / u.c[6].w / u.c[3].x, 0.0, 1.0);
        untinted = pow(smooth_step(down), u.c[3].y);
    }
    let graded = mix(mix(cubed, u.c[2].rgb, u.c[2].w), cubed, untinted);

    let from_middle = length(((in.uv - u.c[6].xy) / u.c[6].zw - 0.5) * u.c[5].xy);
    let vignette = smooth_step(clamp((from_middle - u.c[5].z) / (u.c[5].w - u.c[5].z), 0.0, 1.0));
    return vec4f(mix(graded, u.c[4].rgb, vignette), 1.0);
}
)";

}  // namespace qv_render
