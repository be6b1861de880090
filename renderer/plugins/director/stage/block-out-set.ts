// The place in which a scene plays, as a few plain shapes.
import { BoxGeometry, DodecahedronGeometry, Group, Mesh, MeshStandardMaterial } from 'three';
import type { Vector } from '../../../../config/contracts/plugins/director/scene.ts';

/**
 * The position is the centre of the box, so a piece that stands on the floor has half its height
 * as y: a wall 3 high sits at 1.5.
 */
type Piece = readonly [size: Vector, at: Vector, color: string];

const SETS: Readonly<Record<string, readonly Piece[]>> = {
  film_studio: [
    [[0.12, 3, 0.12], [-4, 1.5, -3], '#475569'],
    [[0.12, 3, 0.12], [4, 1.5, -3], '#475569'],
    [[8, 0.12, 0.12], [0, 3, -3], '#475569'],
  ],
  cyberpunk_street: [
    [[1.1, 4.5, 6], [-3.5, 2.25, -1], '#1E293B'],
    [[0.06, 2.2, 1.2], [-2.93, 2.2, 0], '#06B6D4'],
    [[1.1, 4.5, 6], [3.5, 2.25, -1], '#1E293B'],
    [[0.06, 2.2, 1.2], [2.93, 2.2, 0], '#EC4899'],
  ],
  sci_fi_corridor: [-5, -3, -1, 1, 3].flatMap((z): Piece[] => [
    [[5, 0.08, 0.12], [0, 3, z], '#94A3B8'],
    [[0.12, 3, 0.12], [-2.5, 1.5, z], '#64748B'],
    [[0.12, 3, 0.12], [2.5, 1.5, z], '#64748B'],
  ]),
  wasteland_ruins: [
    [[2.2, 1.7, 0.35], [-2.8, 0.85, -2], '#78716C'],
    [[0.8, 2.8, 0.8], [2.4, 1.4, -3], '#57534E'],
  ],
};
/**
 * Used for every preset name that SETS doesn't list.
 */
const ROOM: readonly Piece[] = [
  [[7, 3, 0.15], [0, 1.5, -3.5], '#292524'],
  [[0.15, 3, 7], [-3.5, 1.5, 0], '#1C1917'],
  [[1.1, 2.1, 0.08], [1.8, 1.05, -3.4], '#78350F'],
];

/**
 * Builds new meshes on each call, every one with its own geometry and material, so a set can be
 * disposed of without touching another. The preset is also kept in userData, where it can be read
 * back from the group.
 */
export function buildBlockOutSet(scenePreset = 'film_studio'): Group {
  const set = new Group();
  set.name = `scene-set:${scenePreset}`;
  Object.assign(set.userData, { scenePreset, blockingSet: true });
  const add = (mesh: Mesh, at: Vector) => {
    mesh.position.set(...at);
    mesh.receiveShadow = true;
    set.add(mesh);
  };
  const painted = (color: string) => new MeshStandardMaterial({ color, roughness: 0.85 });
  const pieces = Object.hasOwn(SETS, scenePreset) ? SETS[scenePreset]! : ROOM;
  for (const [size, at, color] of pieces) add(new Mesh(new BoxGeometry(...size), painted(color)), at);
  // The boulder is no box and so can't stand in the table, whose pieces all become box geometries.
  if (scenePreset === 'wasteland_ruins') {
    add(new Mesh(new DodecahedronGeometry(0.8, 0), painted('#92400E')), [1.5, 0.55, 1.8]);
  }
  return set;
}
