// Particles as soft round spots that face the camera.

struct View {
    view_proj: mat4x4f,
    right: vec4f,          // the camera's axes
    up: vec4f,
    forward: vec4f,
    depth_terms: vec2f,    // from stored depth to distance
    size: vec2f,           // of the picture
}
@group(0) @binding(0) var<uniform> view: View;
@group(0) @binding(1) var depth_lin: texture_2d<f32>;

override COVERS: bool = false;  // else it glows

struct Sprite {
    @location(0) position_rotation: vec4f,
    @location(1) size_soft_kind: vec4f,
    @location(2) colour: vec4f,
    @location(3) velocity: vec4f,
}

struct Spot {
    @builtin(position) position: vec4f,
    @location(0) corner: vec2f,         // from -1 to 1 each way
    @location(1) colour: vec4f,
    @location(2) soft_size: vec2f,      // the fade's factor, and the larger side
    @location(3) distance: f32,
}

const corners = array<vec2f, 6>(vec2f(-1.0, -1.0), vec2f(1.0, -1.0), vec2f(1.0, 1.0),
                                vec2f(-1.0, -1.0), vec2f(1.0, 1.0), vec2f(-1.0, 1.0));

const slowest = 0.0001;  // what moves less has no direction

// Where a corner lies from the sprite's middle.
fn offset(sprite: Sprite, c: vec2f) -> vec3f {
    let size = sprite.size_soft_kind.xy;
    let kind = sprite.size_soft_kind.w;
    let velocity = sprite.velocity.xyz;
    if (kind > 1.5) {  // stretched along its way over the screen
        let seen = vec2f(dot(velocity, view.right.xyz), dot(velocity, view.up.xyz));
        let along = select(vec2f(0.0, 1.0), seen / max(length(seen), 0.000001), length(seen) > slowest);
        let q = (vec2f(along.y, -along.x) * c.x * size.x + along * c.y * size.y) * 0.5;
        return view.right.xyz * q.x + view.up.xyz * q.y;
    }
    if (kind > 0.5) {  // stretched along its way through the world
        let along = select(view.up.xyz, velocity / max(length(velocity), 0.000001), length(velocity) > slowest);
        let across = cross(along, view.forward.xyz);
        return along * (c.y * size.y * 0.5) + across / max(length(across), 0.000001) * (c.x * size.x * 0.5);
    }
    let angle = sprite.position_rotation.w;
    let q = vec2f(c.x * cos(angle) - c.y * sin(angle), c.x * sin(angle) + c.y * cos(angle)) * 0.5 * size;
    return view.right.xyz * q.x + view.up.xyz * q.y;
}

@vertex fn vs(@builtin(vertex_index) i: u32, sprite: Sprite) -> Spot {
    let c = corners[i];
    let size = sprite.size_soft_kind;
    let position = view.view_proj * vec4f(sprite.position_rotation.xyz + offset(sprite, c), 1.0);
    return Spot(position, c, sprite.colour, vec2f(size.z, max(size.x, size.y)), position.w);
}

@fragment fn fs(spot: Spot) -> @location(0) vec4f {
    let r2 = dot(spot.corner, spot.corner);
    var alpha = exp(-3.0 * r2) * (1.0 - smoothstep(0.7, 1.0, sqrt(r2)));
    let soft = spot.soft_size.x;
    if (soft > 0.0) {  // fades where it comes close to the scene behind it
        let depth = textureLoad(depth_lin, vec2i(spot.position.xy), 0).x;
        let scene = 1.0 / (depth * view.depth_terms.x + view.depth_terms.y);
        alpha *= clamp((scene - spot.distance) / max(soft * spot.soft_size.y, 0.001), 0.0, 1.0);
    }
    alpha *= spot.colour.a;
    if (COVERS) { alpha = min(alpha, 1.0); }  // nothing hides more than all; classes of particles go up to 2
    return vec4f(spot.colour.rgb * alpha, alpha);
}
