// The sun's lens flare: from a picture of the visible sun to ghosts of it across the lens.

@group(0) @binding(1) var src: texture_2d<f32>;
@group(0) @binding(2) var samp: sampler;

fn source(at: vec2f) -> vec3f { return textureSampleLevel(src, samp, at, 0.0).rgb; }

// Dark towards the rim of the picture: scale and offset of the distance from its middle.
fn radial_mask(uv: vec2f, scale_offset: vec2f) -> f32 {
    return 1.0 - clamp(length(uv - 0.5) * scale_offset.x + scale_offset.y, 0.0, 1.0);
}

struct Mask {
    scale_offset: vec2f,
}
@group(0) @binding(0) var<uniform> mask: Mask;

@fragment fn fs_mask(in: Corner) -> @location(0) vec4f { return vec4f(radial_mask(in.uv, mask.scale_offset)); }

struct Blur {
    weights: array<vec4f, 7>,  // in x: the middle tap, then those on both sides of it
    step: vec2f,               // from one tap to the next
}
@group(0) @binding(0) var<uniform> blur: Blur;

@fragment fn fs_blur(in: Corner) -> @location(0) vec4f {
    var sum = vec4f(0.0);
    for (var k = -6; k <= 6; k++) {
        sum += textureSampleLevel(src, samp, in.uv + f32(k) * blur.step, 0.0) * blur.weights[abs(k)].x;
    }
    return sum;
}

// Seven copies of the source, spread about the sun and each in its colour.
struct Ghosts {
    taps: array<vec4f, 7>,     // in x and y: how much larger the copy is than the source
    colours: array<vec4f, 7>,
    sun: vec2f,                // where it stands in the picture
    turn: vec2f,               // cosine and sine of the copies' rotation
    mask: vec2f,               // scale and offset
    is_masked: u32,
}
@group(0) @binding(0) var<uniform> ghosts: Ghosts;

@fragment fn fs_ghost(in: Corner) -> @location(0) vec4f {
    let q = in.uv - 0.5;
    let turned = vec2f(q.x * ghosts.turn.x - q.y * ghosts.turn.y, q.x * ghosts.turn.y + q.y * ghosts.turn.x) + 0.5;
    var sum = vec3f(0.0);
    for (var k = 0; k < 7; k++) {
        sum += source(ghosts.sun + ghosts.taps[k].xy * (turned - ghosts.sun)) * ghosts.colours[k].rgb;
    }
    if (ghosts.is_masked != 0) { sum *= radial_mask(in.uv, ghosts.mask); }
    return vec4f(sum, 1.0);
}

struct Final {
    exposure: f32,
}
@group(0) @binding(0) var<uniform> last: Final;

const too_dark = 0.00392157;  // 1/255

@fragment fn fs_final(in: Corner) -> @location(0) vec4f {
    let flare = source(in.uv) * last.exposure;
    if (flare.r + flare.g + flare.b < too_dark) { discard; }
    return vec4f(flare, 0.0);
}
