// Blurs a picture in one direction.

struct Blur {
    step: vec4f,              // in xy: from one tap to the next
    w: array<vec4f, 2>,       // the middle tap, then those on both sides of it
}
@group(0) @binding(0) var<uniform> blur: Blur;
@group(0) @binding(1) var source: texture_2d<f32>;
@group(0) @binding(2) var samp: sampler;

fn tap(uv: vec2f) -> vec4f { return textureSampleLevel(source, samp, uv, 0.0); }

@fragment fn fs_blur(in: Corner) -> @location(0) vec4f {
    var sum = blur.w[0][0] * tap(in.uv);
    for (var k = 1; k <= 6; k++) {
        let off = f32(k) * blur.step.xy;
        sum += blur.w[k / 4][k % 4] * (tap(in.uv + off) + tap(in.uv - off));
    }
    return sum;
}
