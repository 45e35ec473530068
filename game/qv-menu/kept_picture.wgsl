// Enlarges a picture to fill the whole target.
@group(0) @binding(0) var picture: texture_2d<f32>;
@group(0) @binding(1) var smooth_sampler: sampler;

@fragment fn fs_enlarge(corner: Corner) -> @location(0) vec4f {
    return textureSample(picture, smooth_sampler, corner.uv);
}
