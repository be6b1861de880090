// The joints of a person in a pose, as figures are drawn from them. In metres from the middle of the hips: to the person's left,
// to the back, and down.
import {
  directorPoseBaseline,
  type PoseAngles,
  type PoseBaseline,
} from '../../../config/contracts/directorPoseBaselines.ts';

export type JointPlace = readonly [left: number, back: number, down: number];

/** Each hangs on the one that it names, at a distance that the pose turns. */
export const FIGURE_BONES: readonly (readonly [
  joint: string,
  parent: string | undefined,
  offset: JointPlace,
])[] = [
  ['pelvis', undefined, [0, 0, 0]],
  ['chest', 'pelvis', [0, 0, -0.34]],
  ['head', 'chest', [0, 0, -0.36]],
  ...limb('left', 1),
  ...limb('right', -1),
];

function limb(side: string, sign: number): [string, string, JointPlace][] {
  return [
    [`${side}Shoulder`, 'chest', [0.18 * sign, 0, -0.12]],
    [`${side}Elbow`, `${side}Shoulder`, [0, 0, 0.28]],
    [`${side}Forearm`, `${side}Elbow`, [0, 0, 0.13]],
    [`${side}Wrist`, `${side}Forearm`, [0, 0, 0.12]],
    [`${side}Hip`, 'pelvis', [0.1 * sign, 0, 0.04]],
    [`${side}Knee`, `${side}Hip`, [0, 0, 0.43]],
    [`${side}Ankle`, `${side}Knee`, [0, 0, 0.42]],
  ];
}

export const FIGURE_JOINTS: readonly string[] = FIGURE_BONES.map(([joint]) => joint);

type Turn = (place: JointPlace) => JointPlace;

/** In the order of `FIGURE_JOINTS`. */
export function posedJoints(pose: PoseBaseline): JointPlace[] {
  const turns = new Map<string, Turn>();
  const places = new Map<string, JointPlace>();
  for (const [joint, parent, offset] of FIGURE_BONES) {
    const before = (parent && turns.get(parent)) || ((place: JointPlace) => place);
    const from = (parent && places.get(parent)) || [0, 0, 0];
    const turned = before(offset);
    places.set(joint, [from[0] + turned[0], from[1] + turned[1], from[2] + turned[2]]);
    const own = turnBy(pose[joint]);
    turns.set(joint, (place) => before(own(place)));
  }
  return [...places.values()];
}

export const jointsOfPose = (pose: string): JointPlace[] => posedJoints(directorPoseBaseline(pose) ?? {});

/** What the angles of a joint do to the places that hang on it. */
export function turnBy([forwards, sideways, turned]: PoseAngles = [0, 0, 0]): Turn {
  const rotated = (one: number, other: number, angle: number): [number, number] => [
    one * Math.cos(angle) - other * Math.sin(angle),
    one * Math.sin(angle) + other * Math.cos(angle),
  ];
  return ([left, back, down]) => {
    const [left1, back1] = rotated(left, back, turned);
    const [left2, down2] = rotated(left1, down, -sideways);
    const [back3, down3] = rotated(back1, down2, forwards);
    return [left2, back3, down3];
  };
}

/** Between two poses, for the moments of a movement. */
export function poseBetween(one: PoseBaseline, other: PoseBaseline, share: number): PoseBaseline {
  const joints = new Set([...Object.keys(one), ...Object.keys(other)]);
  const still: PoseAngles = [0, 0, 0];
  const angles = (joint: string) => {
    const [from, to] = [one[joint] ?? still, other[joint] ?? still];
    return from.map((angle, index) => angle + (to[index]! - angle) * share) as unknown as PoseAngles;
  };
  return Object.fromEntries([...joints].map((joint) => [joint, angles(joint)]));
}
