// Halves a picture, for its next mip level.

@group(0) @binding(0) var source: texture_2d<f32>;
@group(0) @binding(1) var samp: sampler;

@fragment fn fs_halve(in: Corner) -> @location(0) vec4f { return textureSampleLevel(source, samp, in.uv, 0.0); }
