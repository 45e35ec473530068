// The depth of each pixel, as a colour that other shaders can read.

@group(0) @binding(0) var depth: texture_depth_2d;

@fragment fn fs_depth_copy(in: Corner) -> @location(0) vec4f {
    return vec4f(textureLoad(depth, vec2i(in.position.xy), 0), 0.0, 0.0, 1.0);
}
