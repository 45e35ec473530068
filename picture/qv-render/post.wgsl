// All passes of the post-processing. Each reads its own settings from binding 0, as `pack()` in post.cpp lays them out.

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

// (Without a limit: min() would turn what is no number into the brightest light there is.)
fn tap(t: texture_2d<f32>, uv: vec2f) -> vec4f { return textureSampleLevel(t, samp, uv, 0.0); }

fn texel(t: texture_2d<f32>, at: vec2i) -> vec4f {
    return textureLoad(t, clamp(at, vec2i(0), vec2i(textureDimensions(t)) - 1), 0);
}

fn point(t: texture_2d<f32>, uv: vec2f) -> vec4f {
    return texel(t, vec2i(floor(uv * vec2f(textureDimensions(t)))));
}

fn centre(t: texture_2d<f32>) -> f32 { return textureLoad(t, vec2i(textureDimensions(t) / 2), 0).x; }

// What the scene is multiplied with. `exposure` is its key, and how much of the adapted exposure counts.
fn exposed(exposure: vec2f, adapted: f32) -> f32 { return exposure.y * (exposure.x * adapted - 1.0) + 1.0; }

fn luma(v: vec3f) -> f32 { return dot(v, LW); }

fn smooth_step(t: f32) -> f32 { return (3.0 - 2.0 * t) * t * t; }

// ---- Copy

@fragment fn fs_copy(in: Corner) -> @location(0) vec4f {
    let v = tap(tex_a, in.uv);
    if (UNPACK) { return vec4f(0.5 * v.rgb / (1.0001 - v.rgb), v.a); }
    return v;
}

// ---- Gaussian blur along one direction

struct Tap {
    offset: vec2f,  // in texture coordinates
    weight: f32,
}
struct Gauss { taps: array<Tap, 13> }
@group(0) @binding(0) var<uniform> gauss: Gauss;

@fragment fn fs_gauss(in: Corner) -> @location(0) vec4f {
    var sum = vec4f(0.0);
    for (var i = 0; i < 13; i++) { sum += tap(tex_a, in.uv + gauss.taps[i].offset) * gauss.taps[i].weight; }
    return sum;
}

// ---- Measuring the scene

struct LogLum {
    offsets_01: vec4f,  // of the samples that are averaged, two by two
    offsets_23: vec4f,
    @size(16) limits: vec2f,  // smallest and largest luminance
    origin: vec2f,            // of the measured part of the scene
    scale: vec2f,
}
@group(0) @binding(0) var<uniform> log_lum: LogLum;

@fragment fn fs_log_lum(in: Corner) -> @location(0) vec4f {
    let uv = log_lum.origin + in.uv * log_lum.scale;
    let sum = point(tex_a, uv + log_lum.offsets_01.xy) + point(tex_a, uv + log_lum.offsets_01.zw) +
              point(tex_a, uv + log_lum.offsets_23.xy) + point(tex_a, uv + log_lum.offsets_23.zw);
    let y = clamp(luma(sum.rgb * 0.25), log_lum.limits.x, log_lum.limits.y);
    return vec4f(log(y + 0.0001) + LOG_BIAS, 0.0, 0.0, 1.0);
}

struct LumBox { direction: vec2f }  // whole texels
@group(0) @binding(0) var<uniform> lum_box: LumBox;

@fragment fn fs_lum_box(in: Corner) -> @location(0) vec4f {
    let at = vec2i(in.position.xy);
    var sum = 0.0;
    for (var k = -6; k <= 6; k++) { sum += texel(lum_a, at + vec2i(lum_box.direction) * k).x; }
    return vec4f(sum / 13.0, 0.0, 0.0, 1.0);
}

// ---- Adapting to it

struct ExpLum {
    rate: f32,
    @size(12) pull: f32,
    scale: f32,
    offset: f32,
}
@group(0) @binding(0) var<uniform> exp_lum: ExpLum;

// The eye moves part of the way from the last luminance to the measured one. What is kept is what the scene is to be
// multiplied with.
@fragment fn fs_exp_lum(in: Corner) -> @location(0) vec4f {
    let measured = exp(point(lum_a, in.uv).x - LOG_BIAS);
    let wanted = log(0.5 + exp_lum.pull * (measured - 0.5));
    let last = point(lum_b, in.uv).x;
    var current = LOG_BIAS;
    if (last > 0.0001) { current = -log(last); }
    let adapted = exp(current + exp_lum.rate * (wanted - current));
    let s = clamp(adapted * exp_lum.scale + exp_lum.offset, 0.0, 1.0);
    if (s <= 0.0001) { return vec4f(10000.0, 0.0, 0.0, 1.0); }
    return vec4f(1.0 / s, 0.0, 0.0, 1.0);
}

// ---- What is bright enough to glow

struct Bright {
    exposure: vec2f,
    threshold: f32,
    tint: vec3f,
}
@group(0) @binding(0) var<uniform> bright: Bright;

@fragment fn fs_bright(in: Corner) -> @location(0) vec4f {
    let c = tap(tex_a, in.uv).rgb * exposed(bright.exposure, centre(lum_a));
    let y = max(luma(c), 0.0001);
    let above = y - bright.threshold;
    if (above < 0.0) { return vec4f(0.0, 0.0, 0.0, 1.0); }
    return vec4f(c * above / y * bright.tint, 1.0);
}

// ---- Into the range of a screen

struct Tone {
    exposure: vec2f,
    white: f32,  // the power of the filmic curve
    filmic_denominator: f32,
    @size(16) filmic_scale: f32,
    bloom_power: f32,
}
@group(0) @binding(0) var<uniform> tone: Tone;

@fragment fn fs_tonemap(in: Corner) -> @location(0) vec4f {
    let v = tap(tex_a, in.uv);
    var c = v.rgb * exposed(tone.exposure, centre(lum_a));
    let y = luma(c);
    if (FILMIC) {
        let curve = pow(max(y, 0.0), tone.white);
        let mapped = tone.filmic_scale * curve / (curve + tone.filmic_denominator);
        c = select(vec3f(0.0), c * (mapped / y), y > 0.0);  // black stays black
    } else {
        c = c * ((1.0 + y / tone.white) / (1.0 + y));
    }
    if (BLOOM) {
        let glow = pow(tap(tex_b, in.uv).rgb, vec3f(tone.bloom_power));
        c = c * (1.0 - clamp(glow, vec3f(0.0), vec3f(1.0))) + glow;
    }
    if (GAMMA) {
        let k = clamp(c, vec3f(0.0), vec3f(1.0));
        c = select(1.055 * pow(k, vec3f(1.0 / 2.4)) - 0.055, 12.92 * k, k <= vec3f(0.0031308));
    }
    return vec4f(c, v.a);
}

// ---- Colours

struct CubeBlend { amount: f32 }
@group(0) @binding(0) var<uniform> cube_blend: CubeBlend;

@fragment fn fs_cube_blend(in: Corner) -> @location(0) vec4f {
    let a = tap(tex_a, in.uv).rgb;
    return vec4f(a + cube_blend.amount * (tap(tex_b, in.uv).rgb - a), 1.0);
}

struct Grade {
    cube_amount: f32,
    cube_side: f32,
    slice_width: f32,  // of the cube, in texture coordinates
    half_texel: f32,
    @size(16) cube_scale: f32,
    tint: vec3f,
    tint_amount: f32,
    gradient_extent: f32,
    @size(12) gradient_power: f32,
    vignette_colour: vec3f,
    @align(16) vignette_scale: vec2f,
    vignette_inner: f32,
    vignette_outer: f32,
    window_origin: vec2f,
    window_size: vec2f,
}
@group(0) @binding(0) var<uniform> grade: Grade;

@fragment fn fs_grade(in: Corner) -> @location(0) vec4f {
    let src = clamp(tap(tex_a, in.uv).rgb, vec3f(0.0), vec3f(1.0));
    let width = grade.slice_width;
    let scale = grade.cube_scale;

    // Blue picks the slices. Half a texel is added across but not down, so green is read up to 1.6 % low: this is how
    // the game's own colour cubes are meant to be read.
    let blue = src.b * scale;
    let between = fract(blue / width);
    let at = vec2f(src.r * scale * width + blue - between * width + grade.half_texel, src.g * scale);
    let cube = mix(tap(tex_b, at).rgb, tap(tex_b, at + vec2f(width, 0.0)).rgb, between);
    let cubed = src + grade.cube_amount * (cube - src);

    // The tint fades from the top of the window down.
    let in_window = (in.uv - grade.window_origin) / grade.window_size;
    var untinted = 1.0;
    if (grade.gradient_extent > 0.0) {
        let down = clamp(in_window.y / grade.gradient_extent, 0.0, 1.0);
        untinted = pow(smooth_step(down), grade.gradient_power);
    }
    let graded = mix(mix(cubed, grade.tint, grade.tint_amount), cubed, untinted);

    let from_middle = length((in_window - 0.5) * grade.vignette_scale);
    let ring = grade.vignette_outer - grade.vignette_inner;
    let vignette = smooth_step(clamp((from_middle - grade.vignette_inner) / ring, 0.0, 1.0));
    return vec4f(mix(graded, grade.vignette_colour, vignette), 1.0);
}
