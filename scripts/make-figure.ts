// Makes the figure that stands on the 3D stage: a body without a face, and 17 joints. Another one may take the place of the file,
// as long as its joints have these names. `node scripts/make-figure.ts`
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Bone, MathUtils, Matrix4, type Object3D, Vector3 } from 'three';
import { FIGURE_BONES } from '../renderer/media/references/human-figure.ts';

const FILE = join(import.meta.dirname, '../renderer/public/assets/director/figure.glb');
/** Of the hips, so that the soles touch the ground. */
const HIPS = 0.955;
/** While the body is shaped the arms are away from it. */
const ARMS_OUT = MathUtils.degToRad(62);
/**
 * The edge of a grid cell, in the unit of the joints' positions. A smaller one gives a finer skin
 * but many more samples; the number of points must stay within what the 16-bit indices below can
 * name.
 */
const CELL = 0.021;
/**
 * The body in its shaping pose must lie wholly inside, with free samples around it. Where it
 * touched the border the skin would stay open, because faces are only made between inner samples.
 */
const ROOM = { from: [-0.78, -0.02, -0.2], to: [0.78, 1.95, 0.3] } as const;
/**
 * Two limbs melt together where their distances differ by less than this. The skin is pushed out
 * by at most a quarter of it, 0.01375.
 */
const SOFT = 0.055;
/**
 * The file stores joints and weights as groups of four, so this number and the VEC4 below belong
 * together.
 */
const MOST_JOINTS = 4;

/**
 * The order of insertion is the numbering of the joints. The names, inverse matrices, weights and
 * nodes further down all rely on it.
 */
const bones = new Map<string, Bone>();
// A parent must come before its children in the list, since it is looked up here as soon as a
// child names it. The one without a parent comes first and is the root.
for (const [name, parent, [left, back, down]] of FIGURE_BONES) {
  const bone = new Bone();
  bone.name = name;
  // The figure looks along z, so its left is x.
  bone.position.set(left, -down + (parent ? 0 : HIPS), -back);
  if (parent) bones.get(parent)!.add(bone);
  bones.set(name, bone);
}
const joints = [...bones.values()];
const [root] = joints as [Bone];
// Limbs that come near each other melt together, so arms hanging at the sides would grow onto the
// trunk. Turned by 62 degrees, they point outwards and somewhat down.
bones.get('leftShoulder')!.rotation.z = ARMS_OUT;
bones.get('rightShoulder')!.rotation.z = -ARMS_OUT;
root.updateMatrixWorld(true);
/**
 * Taken while the arms are out, because the skin is made in this pose. These matrices lead from
 * the finished skin back into the space of each joint, so they must be read before the shoulders
 * are turned back.
 */
const inverse = joints.map((bone) => new Matrix4().copy(bone.matrixWorld).invert());
/**
 * Turns a place given from a joint into one in the room, with the pose of this moment. The limbs
 * below are therefore laid along the arms as they are held out.
 */
const at = (name: string, x = 0, y = 0, z = 0) => bones.get(name)!.localToWorld(new Vector3(x, y, z));

/**
 * A rounded rod that may taper from one end to the other. Its joint is the one that the skin near
 * it follows, which need not be the joint it starts from.
 */
interface Limb {
  joint: string;
  from: Vector3;
  to: Vector3;
  /** At both ends. */
  thick: readonly [number, number];
  /** How deep it is for its width. */
  depth: number;
}
const limb = (joint: string, from: Vector3, to: Vector3, thick: Limb['thick'], depth = 1): Limb => ({
  joint,
  from,
  to,
  thick,
  depth,
});
/**
 * The trunk's second rod starts at the pelvis but belongs to the chest, so the waist bends between
 * the two. Each knee has two rods; the shorter one lies a little further back and fills out the
 * lower leg.
 */
const LIMBS: Limb[] = [
  limb('pelvis', at('pelvis', 0, -0.01), at('pelvis', 0, 0.16), [0.138, 0.112], 0.78),
  limb('chest', at('pelvis', 0, 0.2), at('chest', 0, 0.05), [0.115, 0.145], 0.74),
  limb('chest', at('chest', 0, 0.08), at('chest', 0, 0.12), [0.15, 0.1], 0.68),
  limb('chest', at('chest', 0, 0.15), at('head', 0, 0.02), [0.052, 0.05]),
  limb('head', at('head', 0, 0.085, 0.014), at('head', 0, 0.15, 0), [0.07, 0.084], 1.12),
  ...['left', 'right'].flatMap((side) => [
    limb(`${side}Shoulder`, at(`${side}Shoulder`), at(`${side}Elbow`), [0.056, 0.042]),
    limb(`${side}Elbow`, at(`${side}Elbow`), at(`${side}Forearm`), [0.042, 0.038]),
    limb(`${side}Forearm`, at(`${side}Forearm`), at(`${side}Wrist`), [0.038, 0.027]),
    limb(
      `${side}Wrist`,
      at(`${side}Wrist`, 0, -0.035),
      at(`${side}Wrist`, 0, -0.125, 0.012),
      [0.034, 0.022],
      0.8,
    ),
    limb(`${side}Hip`, at(`${side}Hip`, 0, -0.03), at(`${side}Knee`), [0.088, 0.056]),
    limb(`${side}Knee`, at(`${side}Knee`), at(`${side}Ankle`), [0.056, 0.038]),
    limb(
      `${side}Knee`,
      at(`${side}Knee`, 0, -0.11, -0.014),
      at(`${side}Knee`, 0, -0.2, -0.012),
      [0.05, 0.042],
    ),
    limb(
      `${side}Ankle`,
      at(`${side}Ankle`, 0, -0.035, -0.02),
      at(`${side}Ankle`, 0, -0.045, 0.13),
      [0.036, 0.026],
    ),
  ]),
];

/**
 * These two are reused by each call instead of made anew: filling the grid alone asks about 3.5
 * million times. Their content means nothing outside a call.
 */
const line = new Vector3();
const way = new Vector3();
/** Below 0 inside. */
function distanceTo({ from, to, thick, depth }: Limb, point: Vector3): number {
  line.subVectors(to, from);
  way.subVectors(point, from);
  // Stretching z by the depth makes the rod flatter: at 0.78 it reaches only 78 percent as far to
  // front and back as to the sides. The result is then no exact distance, but its sign is right.
  way.z /= depth;
  line.z /= depth;
  // How far along the rod the nearest place lies. The clamp makes the ends round. Both ends must
  // differ, or this divides by zero.
  const share = MathUtils.clamp(way.dot(line) / line.lengthSq(), 0, 1);
  // The radius runs evenly between the ends: halfway along an upper arm of 0.056 and 0.042 it is
  // 0.049.
  return way.addScaledVector(line, -share).length() - MathUtils.lerp(thick[0], thick[1], share);
}
/** Limbs run into each other without an edge. */
const body = (point: Vector3): number =>
  LIMBS.reduce((least, each) => {
    // A smooth minimum. If both distances are 0.01, the overlap is 1 and the result is 0.01 -
    // 0.01375, which lies inside: the gap between the limbs is filled. From a difference of SOFT
    // on, it is the plain minimum.
    const next = distanceTo(each, point);
    const overlap = Math.max(SOFT - Math.abs(least - next), 0) / SOFT;
    return Math.min(least, next) - (overlap * overlap * SOFT) / 4;
  }, 1);

/**
 * Samples per axis: 75 across, 94 up and 24 deep with the present room and cell.
 */
const counts = ROOM.to.map((end, axis) => Math.ceil((end - ROOM.from[axis]!) / CELL)) as [
  number,
  number,
  number,
];
const [across, up, deep] = counts;
const placeOf = (x: number, y: number, z: number) =>
  new Vector3(ROOM.from[0] + x * CELL, ROOM.from[1] + y * CELL, ROOM.from[2] + z * CELL);
/**
 * x runs fastest, then y, then z. A cell goes by the index of its lowest corner, so samples and
 * cells share this numbering.
 */
const indexOf = (x: number, y: number, z: number) => (z * up + y) * across + x;
const values = new Float32Array(across * up * deep);
for (let z = 0; z < deep; z += 1)
  for (let y = 0; y < up; y += 1)
    for (let x = 0; x < across; x += 1) values[indexOf(x, y, z)] = body(placeOf(x, y, z));

// Each cell that the skin runs through gets one point, in the middle of where it does; neighbours make the faces.
const CORNERS = Array.from(
  { length: 8 },
  (_, corner) => [corner & 1, (corner >> 1) & 1, corner >> 2] as const,
);
/**
 * A corner's number has one bit per axis. Setting a bit that is still 0 leads to the neighbour on
 * that axis, which gives each of the 12 edges once: corner 0 leads to 1, 2 and 4, corner 7 to
 * none.
 */
const EDGES = CORNERS.flatMap((_, one) =>
  [1, 2, 4].filter((bit) => !(one & bit)).map((bit) => [one, one | bit]),
);
const points: Vector3[] = [];
const pointOf = new Map<number, number>();
for (let z = 0; z < deep - 1; z += 1)
  for (let y = 0; y < up - 1; y += 1)
    for (let x = 0; x < across - 1; x += 1) {
      const corners = CORNERS.map(([dx, dy, dz]) => values[indexOf(x + dx, y + dy, z + dz)]!);
      // The skin does not run through a cell whose corners are all on one side. Exactly 0 counts
      // as outside, here and in the tests below, which have to agree.
      if (corners.every((value) => value < 0) || corners.every((value) => value >= 0)) continue;
      const middle = new Vector3();
      let crossings = 0;
      for (const [one, other] of EDGES as [number, number][]) {
        const [a, b] = [corners[one]!, corners[other]!];
        if (a < 0 === b < 0) continue;
        const place = (corner: number) => new Vector3(...CORNERS[corner]!);
        // The place where the value passes 0 on a straight line between the corners: with -0.006
        // and 0.012 it is a third of the way. The signs differ, so the divisor is never 0.
        middle.add(place(one).lerp(place(other), a / (a - b)));
        crossings += 1;
      }
      middle
        .divideScalar(crossings)
        .multiplyScalar(CELL)
        .add(placeOf(x, y, z));
      pointOf.set(indexOf(x, y, z), points.push(middle) - 1);
    }
const faces: number[] = [];
const AXES = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
] as const;
// An edge of the grid with one end inside and one outside is shared by four cells, and their
// points make two triangles. Counting starts at 1 because three of those cells lie a step back.
for (let z = 1; z < deep - 1; z += 1)
  for (let y = 1; y < up - 1; y += 1)
    for (let x = 1; x < across - 1; x += 1)
      for (const [axis, [dx, dy, dz]] of AXES.entries()) {
        const isInside = values[indexOf(x, y, z)]! < 0;
        if (isInside === values[indexOf(x + dx, y + dy, z + dz)]! < 0) continue;
        // The other two axes in cyclic order, for y first z and then x. This keeps the turn of the
        // corners the same for all three axes.
        const [u, v] = [AXES[(axis + 1) % 3]!, AXES[(axis + 2) % 3]!];
        // All four cells contain the edge that crosses the skin, so each was given a point above
        // and the lookup finds it.
        const corner = (a: number, b: number) =>
          pointOf.get(indexOf(x - u[0] * a - v[0] * b, y - u[1] * a - v[1] * b, z - u[2] * a - v[2] * b))!;
        const [p, q, r, s] = [corner(1, 1), corner(0, 1), corner(0, 0), corner(1, 0)];
        // The order of the corners decides which side is the front. It is reversed when the edge
        // leads into the body, so that all faces look outwards.
        faces.push(...(isInside ? [p, q, r, p, r, s] : [p, r, q, p, s, r]));
      }

const EPSILON = 0.004;
/**
 * The distance grows fastest straight away from the skin, so its slope along the three axes is the
 * normal. Dividing by the step is not needed, since the length is made 1 anyway.
 */
const normals = points.map((point) => {
  const slope = (axis: 0 | 1 | 2) => {
    const probe = point.clone().setComponent(axis, point.getComponent(axis) + EPSILON);
    const after = body(probe);
    probe.setComponent(axis, point.getComponent(axis) - EPSILON);
    return after - body(probe);
  };
  return new Vector3(slope(0), slope(1), slope(2)).normalize();
});
const names = [...bones.keys()];
/** The skin follows the limbs that are nearest. */
const skin = points.map((point) => {
  const pulls = new Map<string, number>();
  for (const each of LIMBS) {
    // The pull falls with the fourth power: a limb at a distance of 0.012 pulls a sixteenth as
    // strongly as one the point lies in. The added 0.012 also keeps the divisor above 0.
    const pull = 1 / (Math.max(0, distanceTo(each, point)) + 0.012) ** 4;
    // The strongest limb counts for a joint, not the sum, so a joint with several limbs gains
    // nothing by their number.
    pulls.set(each.joint, Math.max(pulls.get(each.joint) ?? 0, pull));
  }
  const strongest = [...pulls].sort((one, other) => other[1] - one[1]).slice(0, MOST_JOINTS);
  const whole = strongest.reduce((sum, [, pull]) => sum + pull, 0);
  const weights = strongest.map(([, pull]) => Math.round((pull / whole) * 255));
  // The weights must add up to 255, which rounding can miss. Four equal pulls give 64 each, 256
  // together, so the strongest gives one back and becomes 63.
  weights[0]! += 255 - weights.reduce((sum, weight) => sum + weight, 0);
  return { joints: strongest.map(([joint]) => names.indexOf(joint)), weights };
});

// The arms hang down; the skin knows where they were when it was made.
bones.get('leftShoulder')!.rotation.z = 0;
bones.get('rightShoulder')!.rotation.z = 0;

const parts: Buffer[] = [];
const views: object[] = [];
const accessors: object[] = [];
let length = 0;
const FLOAT = 5126;
/**
 * Appends an array to the binary part, describes it with a view and an accessor, and returns the
 * accessor's number. Offsets come from the running length, so the description can only be written
 * after the last call.
 */
function store(
  values: ArrayLike<number> & ArrayBufferView,
  componentType: number,
  type: string,
  more: object = {},
): number {
  const bytes = Buffer.from(values.buffer, values.byteOffset, values.byteLength);
  // Fills up to a multiple of four, so that the next array starts aligned: 10 bytes get 2 more.
  // The view keeps the length without the filling.
  const padded = Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
  views.push({ buffer: 0, byteOffset: length, byteLength: bytes.length });
  parts.push(padded);
  length += padded.length;
  const size = { SCALAR: 1, VEC3: 3, VEC4: 4, MAT4: 16 }[type]!;
  return (
    accessors.push({
      bufferView: views.length - 1,
      componentType,
      count: values.length / size,
      type,
      ...more,
    }) - 1
  );
}
const flat = (vectors: readonly Vector3[]) => new Float32Array(vectors.flatMap((vector) => vector.toArray()));
/**
 * Rounded to 32 bits like the stored positions, so the limits match them exactly. The small
 * wrapper matters: reduce also passes an index and the array, which would turn Math.min into NaN.
 */
const bounds = (pick: (a: number, b: number) => number) =>
  [0, 1, 2].map((axis) =>
    points.map((point) => Math.fround(point.getComponent(axis))).reduce((a, b) => pick(a, b)),
  );
const attributes = {
  POSITION: store(flat(points), FLOAT, 'VEC3', { min: bounds(Math.min), max: bounds(Math.max) }),
  NORMAL: store(flat(normals), FLOAT, 'VEC3'),
  JOINTS_0: store(new Uint8Array(skin.flatMap((each) => each.joints)), 5121, 'VEC4'),
  WEIGHTS_0: store(new Uint8Array(skin.flatMap((each) => each.weights)), 5121, 'VEC4', { normalized: true }),
};
/**
 * Holds numbers up to 65535; a larger one would wrap round and point to a wrong place.
 */
const indices = store(new Uint16Array(faces), 5123, 'SCALAR');
const inverseBindMatrices = store(
  new Float32Array(inverse.flatMap((matrix) => matrix.elements)),
  FLOAT,
  'MAT4',
);
/**
 * The joints come first, so a joint's number is also its node's number. The body follows at
 * `names.length` and the figure that holds both is last, which the scene relies on. Only
 * translations are written, so the joints start unturned and the arms hang.
 */
const nodes = [
  ...joints.map((bone: Object3D) => ({
    name: bone.name,
    translation: bone.position.toArray(),
    ...(bone.children.length > 0 && { children: bone.children.map((child) => names.indexOf(child.name)) }),
  })),
  { name: 'body', mesh: 0, skin: 0 },
  { name: 'figure', children: [0, names.length] },
];
const material = {
  name: 'skin',
  pbrMetallicRoughness: { baseColorFactor: [1, 1, 1, 1], metallicFactor: 0, roughnessFactor: 0.75 },
};
const description = JSON.stringify({
  asset: { version: '2.0' },
  scene: 0,
  scenes: [{ nodes: [nodes.length - 1] }],
  nodes,
  meshes: [{ name: 'body', primitives: [{ attributes, indices, material: 0 }] }],
  materials: [material],
  skins: [{ joints: names.map((_, index) => index), skeleton: 0, inverseBindMatrices }],
  buffers: [{ byteLength: length }],
  bufferViews: views,
  accessors,
});
/**
 * A part of the file: its length, a kind of exactly four characters, then the content. The length
 * does not count these 8 bytes.
 */
const chunk = (kind: string, content: Buffer) => {
  const head = Buffer.alloc(8);
  head.writeUInt32LE(content.length, 0);
  head.write(kind, 4, 'latin1');
  return Buffer.concat([head, content]);
};
/**
 * The text is filled with spaces to a multiple of four, which JSON ignores. Counted in bytes,
 * because a character can take more than one.
 */
const json = Buffer.from(description + ' '.repeat(-Buffer.byteLength(description) & 3));
const content = Buffer.concat([chunk('JSON', json), chunk('BIN\0', Buffer.concat(parts))]);
const head = Buffer.alloc(12);
head.write('glTF', 0, 'latin1');
head.writeUInt32LE(2, 4);
// The total includes these 12 bytes of the head itself.
head.writeUInt32LE(content.length + 12, 8);
mkdirSync(join(FILE, '..'), { recursive: true });
writeFileSync(FILE, Buffer.concat([head, content]));
console.log(`${points.length} points, ${faces.length / 3} faces, ${content.length >> 10} KB`);
