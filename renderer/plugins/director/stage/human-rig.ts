// The figure of the stage: what its file must hold, how it gets the look of a person, and how it takes a pose.
import {
  Box3,
  Color,
  type Material,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  SkinnedMesh,
  Vector3,
} from 'three';
import { clone as cloneWithSkeleton } from 'three/addons/utils/SkeletonUtils.js';
import {
  directorPoseBaseline,
  type PoseAngles,
  type PoseBaseline,
} from '../../../../config/contracts/directorPoseBaselines.ts';
import { type DirectorActor, DirectorError } from '../../../../config/contracts/plugins/director/scene.ts';
import { FIGURE_JOINTS, posedJoints, turnBy } from '../../../media/references/human-figure.ts';
import { markShared } from './shared-resources.ts';

export interface RigSummary {
  readonly skinnedMeshes: number;
  readonly joints: number;
}

export interface HumanBody {
  readonly scene: Object3D;
  /** In metres. */
  readonly height: number;
  readonly materials: Map<string, Material>;
}

const HEIGHT = { least: 1.4, most: 2.1 };
/** Each side of a body for its height. */
const BODY_TYPES: Readonly<Record<string, readonly [width: number, height: number, depth: number]>> = {
  mannequin: [1, 1, 1],
  slim: [0.88, 1, 0.88],
  athletic: [1.1, 1, 1.06],
  heavy: [1.26, 1, 1.34],
  child: [1.12, 1, 1.12],
};
export const BODY_TYPE_NAMES = Object.keys(BODY_TYPES);
const SKIN = { roughness: 0.72, metalness: 0 };

export function summarizeRig(scene: Object3D): RigSummary {
  const joints = new Set<Object3D>();
  let skinnedMeshes = 0;
  scene.traverse((part) => {
    if (!(part instanceof SkinnedMesh)) return;
    skinnedMeshes += 1;
    for (const bone of part.skeleton.bones) joints.add(bone);
  });
  return { skinnedMeshes, joints: joints.size };
}

/** Refuses what couldn't stand on the stage. */
export function prepareHumanBody(scene: Object3D): HumanBody {
  scene.updateMatrixWorld(true);
  const { y: height } = new Box3().setFromObject(scene).getSize(new Vector3());
  if (!(height >= HEIGHT.least && height <= HEIGHT.most)) {
    throw new DirectorError('HUMAN_BASEMESH_INVALID', `MakeHuman basemesh height is invalid: ${height}`);
  }
  const summary = summarizeRig(scene);
  if (summary.skinnedMeshes < 1 || summary.joints !== FIGURE_JOINTS.length) {
    throw new DirectorError('HUMAN_RIG_INVALID', `MakeHuman rig is incomplete: ${JSON.stringify(summary)}`);
  }
  scene.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    part.castShadow = true;
    part.receiveShadow = true;
    // Its box would be that of the pose in which it was made.
    part.frustumCulled = false;
  });
  markShared(scene);
  return { scene, height, materials: new Map() };
}

export const cloneHumanBody = ({ scene }: HumanBody): Object3D => markShared(cloneWithSkeleton(scene));

/** Figures of one colour share what they are painted with. */
function skinOf({ materials }: HumanBody, color: string): Material {
  let material = materials.get(color);
  if (!material) {
    material = new MeshStandardMaterial({ ...SKIN, color: new Color().setStyle(color) });
    materials.set(color, material);
  }
  return material;
}

export function applyActor(body: HumanBody, instance: Object3D, actor: DirectorActor): void {
  const size = Math.max(0.6, actor.height || 1.75) * Math.max(0.1, actor.uniformScale || 1);
  const scale = size / body.height;
  const [width, height, depth] = BODY_TYPES[actor.bodyType ?? 'mannequin'] ?? BODY_TYPES.mannequin!;
  instance.scale.set(scale * width, scale * height, scale * depth);
  const skin = skinOf(body, actor.color ?? '#6d6cff');
  instance.traverse((part) => {
    if (part instanceof SkinnedMesh) part.material = skin;
  });
  poseFigure(instance, actor.pose);
}

const STILL: PoseAngles = [0, 0, 0];
const SOLE = 0.065;

/** A motion turns some joints; the others stay as the figure stands. */
export function poseFigure(instance: Object3D, pose: string, motion: PoseBaseline = {}): void {
  const angles: PoseBaseline = { ...directorPoseBaseline(pose), ...motion };
  const places = posedJoints(angles);
  instance.traverse((part) => {
    if (!FIGURE_JOINTS.includes(part.name)) return;
    part.quaternion.setFromRotationMatrix(turnOf(angles[part.name] ?? STILL));
    // Somebody who sits or lies comes down to the ground.
    if (part.name === FIGURE_JOINTS[0])
      part.position.y = SOLE + Math.max(...places.map(([, , down]) => down));
  });
}

function turnOf(angles: PoseAngles): Matrix4 {
  const turn = turnBy(angles);
  const axis = (left: number, back: number, down: number) => {
    const [x, z, y] = turn([left, back, down]);
    return new Vector3(x, -y, -z);
  };
  return new Matrix4().makeBasis(axis(1, 0, 0), axis(0, 0, -1), axis(0, -1, 0));
}
