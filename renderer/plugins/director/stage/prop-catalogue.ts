// Things to put onto the stage. Rough shapes: they say where something stands, and how large it is.
import {
  BoxGeometry,
  type BufferGeometry,
  ConeGeometry,
  CylinderGeometry,
  Group,
  IcosahedronGeometry,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  SphereGeometry,
} from 'three';
import type { DirectorProp, Vector } from '../../../../config/contracts/plugins/director/scene.ts';

/**
 * Keeps a table of prop types, each with a label and a recipe of coloured pieces, and builds a
 * group from a recipe on request. Recipes are functions, so no geometry exists before somebody
 * asks for it, and each call makes new ones; the resource cache is what keeps one template for a
 * type and hands out clones. Heights count from the ground at y = 0.
 */
type Piece = readonly [geometry: BufferGeometry, color: string, at: Vector];

const box = (width: number, height: number, depth: number) => new BoxGeometry(width, height, depth);
const pole = (radius: number, height: number) => new CylinderGeometry(radius, radius, height, 20);
/**
 * Four legs at plus and minus x and z. A box is centred on its origin, so half its height lifts it
 * onto the ground.
 */
const legs = (x: number, z: number, height: number, color: string): Piece[] =>
  [-x, x].flatMap((left) =>
    [-z, z].map((ahead): Piece => [box(0.05, height, 0.05), color, [left, height / 2, ahead]]),
  );

const PROPS: Readonly<Record<string, { label: string; pieces: () => Piece[] }>> = {
  crate: {
    label: '道具箱',
    // The bands are 0.04 wider than the box and so stand out 0.02 on each side; level faces would
    // flicker.
    pieces: () => [
      [box(0.8, 0.8, 0.8), '#a16207', [0, 0.4, 0]],
      [box(0.84, 0.08, 0.84), '#854d0e', [0, 0.06, 0]],
      [box(0.84, 0.08, 0.84), '#854d0e', [0, 0.74, 0]],
    ],
  },
  table: {
    label: '桌子',
    // The legs end where the top begins: 0.735 less half of 0.05 is 0.71.
    pieces: () => [[box(1.4, 0.05, 0.7), '#92400e', [0, 0.735, 0]], ...legs(0.63, 0.28, 0.71, '#78350f')],
  },
  chair: {
    label: '椅子',
    // The back rest stands at negative z, so a chair faces positive z, the direction from which
    // the viewport reads its angle.
    pieces: () => [
      [box(0.44, 0.05, 0.44), '#92400e', [0, 0.45, 0]],
      [box(0.44, 0.48, 0.05), '#92400e', [0, 0.71, -0.2]],
      ...legs(0.18, 0.18, 0.43, '#78350f'),
    ],
  },
  sofa: {
    label: '沙发',
    pieces: () => [
      [box(1.9, 0.42, 0.85), '#475569', [0, 0.21, 0]],
      [box(1.9, 0.42, 0.2), '#334155', [0, 0.62, -0.33]],
      [box(0.18, 0.6, 0.85), '#334155', [-0.88, 0.3, 0]],
      [box(0.18, 0.6, 0.85), '#334155', [0.88, 0.3, 0]],
    ],
  },
  lamp: {
    label: '落地灯',
    // The shade reaches from 1.37 to 1.63 and so covers the end of the pole at 1.4.
    pieces: () => [
      [pole(0.15, 0.03), '#1e293b', [0, 0.015, 0]],
      [pole(0.015, 1.4), '#1e293b', [0, 0.7, 0]],
      [new CylinderGeometry(0.13, 0.2, 0.26, 20), '#fde68a', [0, 1.5, 0]],
    ],
  },
  tree: {
    label: '树',
    // The crowns overlap, from 1.05 to 2.75 and from 2.05 to 3.35, and the trunk ends inside the
    // lower one.
    pieces: () => [
      [pole(0.11, 1.4), '#78350f', [0, 0.7, 0]],
      [new ConeGeometry(0.9, 1.7, 16), '#166534', [0, 1.9, 0]],
      [new ConeGeometry(0.65, 1.3, 16), '#15803d', [0, 2.7, 0]],
    ],
  },
  rock: { label: '石头', pieces: () => [[new IcosahedronGeometry(0.5), '#78716c', [0, 0.35, 0]]] },
  door: {
    label: '门',
    pieces: () => [
      [box(0.9, 2.05, 0.05), '#78350f', [0, 1.025, 0]],
      [new SphereGeometry(0.035, 12, 8), '#fbbf24', [0.36, 1, 0.05]],
    ],
  },
  wall: { label: '墙', pieces: () => [[box(3, 2.6, 0.12), '#94a3b8', [0, 1.3, 0]]] },
  car: {
    label: '汽车',
    // The length runs along z. Cylinders are made upright, so the wheels are turned a quarter onto
    // the x axis and raised by their radius.
    pieces: () => [
      [box(1.8, 0.6, 4.2), '#b91c1c', [0, 0.6, 0]],
      [box(1.6, 0.5, 2.1), '#1e293b', [0, 1.15, -0.2]],
      ...[-0.85, 0.85].flatMap((x) =>
        [-1.35, 1.35].map(
          (z): Piece => [
            new CylinderGeometry(0.33, 0.33, 0.22, 20).rotateZ(Math.PI / 2),
            '#0f172a',
            [x, 0.33, z],
          ],
        ),
      ),
    ],
  },
};

export const PROP_TYPES: readonly { type: string; label: string }[] = Object.entries(PROPS).map(
  ([type, { label }]) => ({ type, label }),
);

/** A thing that nobody has named is called by what it is. */
export const propName = ({ name, type }: DirectorProp, translate: (text: string) => string): string =>
  name && name !== type ? name : translate(PROP_TYPES.find((known) => known.type === type)?.label ?? type);

/** Nothing for a type that there is not. */
export function createPropTemplate(type: string): Object3D | undefined {
  // Without hasOwn a type such as 'constructor' would find what every object inherits.
  const found = Object.hasOwn(PROPS, type) ? PROPS[type] : undefined;
  if (!found) return undefined;
  const template = new Group();
  for (const [geometry, color, at] of found.pieces()) {
    const piece = new Mesh(geometry, new MeshStandardMaterial({ color, roughness: 0.8 }));
    piece.position.set(...at);
    template.add(piece);
  }
  return template;
}
