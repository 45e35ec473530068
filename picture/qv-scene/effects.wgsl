// What a lens does to the lit scene: depth of field and motion blur.

@group(0) @binding(1) var src: texture_2d<f32>;
@group(0) @binding(2) var src2: texture_2d<f32>;
@group(0) @binding(3) var depth_lin: texture_2d<f32>;
@group(0) @binding(4) var samp: sampler;

fn stored_depth(in: Corner) -> f32 { return textureLoad(depth_lin, vec2i(in.position.xy), 0).x; }

@fragment fn fs_copy(in: Corner) -> @location(0) vec4f { return textureSampleLevel(src, samp, in.uv, 0.0); }

// ---- A soft picture: nine taps along a line

struct Blur {
    step: vec2f,  // from one tap to the next
}
@group(0) @binding(0) var<uniform> blur: Blur;

const tap_weights = array<f32, 5>(0.2270270, 0.1945946, 0.1216216, 0.0540541, 0.0162162);

@fragment fn fs_blur(in: Corner) -> @location(0) vec4f {
    var sum = textureSampleLevel(src, samp, in.uv, 0.0) * tap_weights[0];
    for (var k = 1; k < 5; k++) {
        let offset = f32(k) * blur.step;
        sum += (textureSampleLevel(src, samp, in.uv + offset, 0.0) + textureSampleLevel(src, samp, in.uv - offset, 0.0)) *
               tap_weights[k];
    }
    return sum;
}

// ---- Depth of field: the soft picture shows through where the scene is out of focus

struct DepthOfField {
    ends: vec2f,         // distances where the near blur ends and the far blur begins
    slopes: vec2f,       // how fast they grow beyond
    depth_terms: vec2f,  // from stored depth to distance
    strength: f32,
}
@group(0) @binding(0) var<uniform> dof: DepthOfField;

@fragment fn fs_dof(in: Corner) -> @location(0) vec4f {
    let distance = 1.0 / (stored_depth(in) * dof.depth_terms.x + dof.depth_terms.y);
    let unsharp = clamp((distance - dof.ends) * dof.slopes, vec2f(0.0), vec2f(1.0));
    let sharp = textureSampleLevel(src, samp, in.uv, 0.0);
    let soft = textureSampleLevel(src2, samp, in.uv, 0.0);
    return vec4f(mix(sharp.rgb, soft.rgb, max(unsharp.x, unsharp.y) * dof.strength), sharp.a);
}

// ---- Motion blur: the picture streams away from a point as the camera moves forward, and sideways as it turns

struct MotionBlur {
    velocity: vec4f,        // x and y in pixels, forward, and its scale
    focus: vec2f,           // the point from which the picture streams
    size: vec2f,            // of the picture, in pixels
    depth_scale: f32,
    lateral_scale: f32,
    z_scale: vec3f,         // factor, offset and scale of a depth, for how much it holds its pixel still
}
@group(0) @binding(0) var<uniform> motion: MotionBlur;

const exponents = array<f32, 4>(-1.25, 1.5625, -1.953125, 2.44140625);
const shifts = array<f32, 4>(-1.0, -0.5, 0.5, 1.0);

@fragment fn fs_mb(in: Corner) -> @location(0) vec4f {
    let zoom = log2(max(1.0 - motion.velocity.z * motion.depth_scale * motion.velocity.w, 0.0001));
    let shift = motion.velocity.xy * vec2f(1.0, -1.0) * motion.lateral_scale / motion.size;
    let from_focus = in.uv - motion.focus;
    let still = clamp((stored_depth(in) * motion.z_scale.x + motion.z_scale.y) * motion.z_scale.z, 0.0, 1.0);
    var sum = vec3f(0.0);
    for (var k = 0; k < 4; k++) {
        let tap = exp2(zoom * exponents[k]) * from_focus + motion.focus + shifts[k] * shift;
        sum += textureSampleLevel(src, samp, in.uv + (1.0 - still) * (tap - in.uv), 0.0).rgb;
    }
    return vec4f(sum * 0.25, textureSampleLevel(src, samp, in.uv, 0.0).a);
}
