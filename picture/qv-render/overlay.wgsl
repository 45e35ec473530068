@group(0) @binding(0) var samp: sampler;
@group(0) @binding(1) var layer: texture_2d<f32>;

@fragment fn fs(in: Corner) -> @location(0) vec4f { return textureSampleLevel(layer, samp, in.uv, 0.0); }
