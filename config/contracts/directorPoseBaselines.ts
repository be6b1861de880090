// The poses that a character can stand in. Angles are in radians, three for a joint: forwards, sideways to the left, and turned
// about its own length; each joint goes on from the one before it.

export type PoseAngles = readonly [forwards: number, sideways: number, turned: number];
export type PoseBaseline = Readonly<Record<string, PoseAngles>>;

type Degrees = readonly [forwards: number, sideways?: number, turned?: number];

const POSES: readonly (readonly [
  id: string,
  label: string,
  key: string,
  degrees: Readonly<Record<string, Degrees>>,
])[] = [
  ['stand', 'Stand', 'stand_neutral', { ...arms([3, 8], [10]) }],
  ['tpose', 'T-pose', 'tpose', { ...arms([0, 90], [0]) }],
  [
    ...(['walk', 'Walk', 'walk'] as const),
    {
      leftHip: [28],
      leftKnee: [-8],
      rightHip: [-20],
      rightKnee: [-28],
      leftShoulder: [-25, 6],
      leftElbow: [18],
      rightShoulder: [26, -6],
      rightElbow: [24],
    },
  ],
  [
    ...(['run', 'Run', 'run'] as const),
    {
      chest: [-12],
      leftHip: [68],
      leftKnee: [-80],
      rightHip: [-28],
      rightKnee: [-62],
      leftShoulder: [-50, 8],
      leftElbow: [92],
      rightShoulder: [42, -8],
      rightElbow: [96],
    },
  ],
  ['jump', 'Jump', 'jump', { ...arms([15, 150], [12]), ...legs([42, 10], [-75]) }],
  ['sit', 'Sit', 'sit_chair', { ...arms([28, 6], [48]), ...legs([88, 8], [-88]) }],
  ['squat', 'Squat', 'crouch_stealth', { chest: [-28], ...arms([58, 8], [42]), ...legs([108, 14], [-132]) }],
  [
    ...(['kneel', 'Kneel', 'kneel'] as const),
    { ...arms([12, 8], [30]), leftHip: [88], leftKnee: [-88], rightHip: [0], rightKnee: [-92] },
  ],
  ['lie', 'Lie', 'lie', { pelvis: [0, 90, 90], ...arms([0, 16], [8]), ...legs([0, 6], [0]) }],
  ['drive', 'Drive', 'drive', { ...arms([62, 4], [34]), ...legs([78, 8], [-58]) }],
  [
    ...(['wave', 'Wave', 'wave'] as const),
    { leftShoulder: [3, 8], leftElbow: [10], rightShoulder: [0, -98], rightElbow: [0, -66] },
  ],
  ['hands_up', 'Hands up', 'hands_up', { ...arms([0, 158], [0, 12]) }],
  ['bow', 'Bow', 'bow', { chest: [-58], head: [-16], ...arms([52, 4], [6]) }],
  ['akimbo', 'Akimbo', 'akimbo', { ...arms([-8, 48], [22, -104]) }],
  [
    ...(['think', 'Think', 'think'] as const),
    {
      head: [-10],
      leftShoulder: [22, 6],
      leftElbow: [84, -42],
      rightShoulder: [38, -4],
      rightElbow: [132, 10],
    },
  ],
  [
    ...(['fight', 'Fight', 'fight'] as const),
    {
      chest: [-8, 0, 18],
      leftShoulder: [72, 6],
      leftElbow: [58],
      rightShoulder: [38, -8],
      rightElbow: [118],
      leftHip: [26, 10],
      leftKnee: [-32],
      rightHip: [-14, -12],
      rightKnee: [-24],
    },
  ],
  ['aim', 'Aim', 'aim', { ...arms([88, -12], [4]), leftHip: [14, 6], leftKnee: [-12], rightHip: [-10, -6] }],
  [
    ...(['sword', 'Sword', 'sword'] as const),
    {
      leftShoulder: [118, -22],
      leftElbow: [46],
      rightShoulder: [138, 8],
      rightElbow: [52],
      leftHip: [24, 8],
      leftKnee: [-30],
      rightHip: [-18, -10],
      rightKnee: [-12],
    },
  ],
  ['spell', 'Spell', 'spell', { chest: [6], ...arms([72, 38], [22]), ...legs([6, 8], [-8]) }],
];

/** One side is the other one in a mirror. */
function arms(shoulder: Degrees, elbow: Degrees): Record<string, Degrees> {
  return {
    leftShoulder: shoulder,
    rightShoulder: mirrored(shoulder),
    leftElbow: elbow,
    rightElbow: mirrored(elbow),
  };
}
function legs(hip: Degrees, knee: Degrees): Record<string, Degrees> {
  return { leftHip: hip, rightHip: mirrored(hip), leftKnee: knee, rightKnee: mirrored(knee) };
}
function mirrored([forwards, sideways = 0, turned = 0]: Degrees): Degrees {
  return [forwards, -sideways, -turned];
}

const radians = (degrees = 0): number => (degrees * Math.PI) / 180;

export const DIRECTOR_POSE_OPTIONS = POSES.map(([id, label]) => ({ id, label }));
export const DIRECTOR_POSE_IDS: readonly string[] = POSES.map(([id]) => id);
export const DIRECTOR_POSE_ALIASES: ReadonlyMap<string, string> = new Map(
  POSES.map(([id, , key]) => [id, key]),
);

const BASELINES: ReadonlyMap<string, PoseBaseline> = new Map(
  POSES.map(([, , key, joints]) => [
    key,
    Object.fromEntries(
      Object.entries(joints).map(([joint, [forwards, sideways, turned]]) => [
        joint,
        [radians(forwards), radians(sideways), radians(turned)] as const,
      ]),
    ),
  ]),
);

/** By the id of a pose, or the key of its baseline. */
export const directorPoseBaseline = (pose: string): PoseBaseline | undefined =>
  BASELINES.get(DIRECTOR_POSE_ALIASES.get(pose) ?? pose);
