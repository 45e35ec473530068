// Fills the whole target: one triangle covers it, and each pixel gets a Corner.
struct Corner {
    @builtin(position) position: vec4f,
    @location(0) uv: vec2f,  // from the top left
}

@vertex fn vs(@builtin(vertex_index) i: u32) -> Corner {
    let p = vec2f(f32((i << 1) & 2), f32(i & 2)) * 2.0 - 1.0;
    return Corner(vec4f(p, 0.0, 1.0), vec2f(p.x * 0.5 + 0.5, 0.5 - p.y * 0.5));
}
