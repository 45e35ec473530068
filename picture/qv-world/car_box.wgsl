// A box in the place of a car that has no model.

struct Box {
    mvp: mat4x4f,
    half: vec4f,
    center: vec4f,
    color: vec4f,
}
@group(0) @binding(0) var<uniform> box: Box;

const corners = array(vec3f(-1, -1, -1), vec3f(1, -1, -1), vec3f(1, 1, -1), vec3f(-1, 1, -1),
                      vec3f(-1, -1, 1), vec3f(1, -1, 1), vec3f(1, 1, 1), vec3f(-1, 1, 1));
const triangles = array(0, 2, 1, 0, 3, 2, 4, 5, 6, 4, 6, 7, 0, 1, 5, 0, 5, 4,
                        3, 7, 6, 3, 6, 2, 0, 4, 7, 0, 7, 3, 1, 2, 6, 1, 6, 5);

@vertex fn vs(@builtin(vertex_index) i: u32) -> @builtin(position) vec4f {
    var corner = corners;  // an index that is not constant needs a variable
    var triangle = triangles;
    return box.mvp * vec4f(box.center.xyz + corner[triangle[i]] * box.half.xyz, 1.0);
}

struct Surface {
    @location(0) color: vec4f,
    @location(1) normal: vec4f,
    @location(2) shine: vec4f,
}

@fragment fn fs() -> Surface { return Surface(box.color, vec4f(0.0), vec4f(0.0)); }
