// Takes away from the sun's picture what stands in front of it.

@group(0) @binding(0) var depth: texture_2d<f32>;

@fragment fn fs_hide(in: Corner) -> @location(0) vec4f {
    let nothing_in_front = 1.0;
    let at = vec2i(in.uv * vec2f(textureDimensions(depth)));
    return vec4f(select(0.0, 1.0, textureLoad(depth, at, 0).r >= nothing_in_front));
}
