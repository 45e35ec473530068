// How bright a picture is on the whole: the mean of the logarithm, first in 16 x 16 cells and then over all of them.

@group(0) @binding(0) var source: texture_2d<f32>;  // the lit scene, or the cells

fn luma(colour: vec3f) -> f32 { return dot(colour, vec3f(0.2126, 0.7152, 0.0722)); }

@fragment fn fs_cells(in: Corner) -> @location(0) vec4f {
    let size = vec2f(textureDimensions(source));
    let cell = floor(in.position.xy);
    var sum = 0.0;
    for (var y = 0; y < 8; y++) {
        for (var x = 0; x < 8; x++) {
            let at = (cell + (vec2f(f32(x), f32(y)) + 0.5) / 8.0) / 16.0;
            let colour = textureLoad(source, vec2i(min(at * size, size - 1.0)), 0).rgb;
            sum += log(luma(max(colour, vec3f(0.0))) + 0.0001);
        }
    }
    return vec4f(sum / 64.0, 0.0, 0.0, 1.0);
}

@fragment fn fs_average(in: Corner) -> @location(0) vec4f {
    var sum = 0.0;
    for (var y = 0; y < 16; y++) {
        for (var x = 0; x < 16; x++) { sum += textureLoad(source, vec2i(x, y), 0).r; }
    }
    return vec4f(exp(sum / 256.0), 0.0, 0.0, 1.0);
}
