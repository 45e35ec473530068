// Brings a frame to the screen, or shows what one of its parts holds.

struct Mode {
    v: u32,    // one of qv_world::Shown
    key: f32,  // the brightness that the picture comes out with
}
@group(0) @binding(0) var rt0: texture_2d<f32>;
@group(0) @binding(1) var rt1: texture_2d<f32>;
@group(0) @binding(2) var rt2: texture_2d<f32>;
@group(0) @binding(3) var<uniform> mode: Mode;
@group(0) @binding(4) var hdr: texture_2d<f32>;
@group(0) @binding(5) var avg: texture_2d<f32>;

fn on_screen(light: vec3f) -> vec3f { return pow(light, vec3f(1.0 / 2.2)); }

@fragment fn fs_resolve(in: Corner) -> @location(0) vec4f {
    let at = vec2i(in.position.xy);
    let colour = textureLoad(rt0, at, 0);
    let light = max(textureLoad(hdr, at, 0).rgb, vec3f(0.0));
    switch mode.v {
        case 1: { return vec4f(textureLoad(rt1, at, 0).rgb, 1.0); }
        case 2: { return vec4f(textureLoad(rt2, at, 0).rgb, 1.0); }
        case 3: { return vec4f(colour.aaa, 1.0); }
        case 4: {
            let brightness = clamp(textureLoad(avg, vec2i(0), 0).r, 0.045, 5.0);
            return vec4f(on_screen(light * (mode.key / brightness)), 1.0);
        }
        case 5: { return vec4f(min(colour.rgb + light, vec3f(1.0)), 1.0); }
        case 6: { return vec4f(on_screen(light * mode.key), 1.0); }
        default: { return vec4f(colour.rgb, 1.0); }
    }
}
