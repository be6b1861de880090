// The moments of some movements, from the poses that they begin and end in.
import { directorPoseBaseline } from '../../../../config/contracts/directorPoseBaselines.ts';
import { FIGURE_JOINTS, poseBetween, posedJoints } from '../human-figure.ts';

/**
 * Frames of a clip count from 1, and `joints` holds all coordinates in one flat row, as whole
 * hundredths.
 */
type Frame = readonly [clip: string, frame: number, joints: readonly number[]];

/**
 * A clip's first member has to stay unique: `Object.fromEntries` keeps the last of two equal keys,
 * while `poses` would hold the frames of both.
 */
const MOVEMENTS: readonly (readonly [
  clip: string,
  category: string,
  keywords: string,
  poses: readonly string[],
])[] = [
  ['01', '行走', 'walk stride step', ['stand', 'walk', 'stand']],
  ['02', '跑步', 'run jog sprint', ['walk', 'run', 'walk']],
  ['03', '跳跃', 'jump hop', ['squat', 'jump', 'squat']],
  ['04', '坐下', 'sit chair', ['stand', 'sit']],
  ['05', '下蹲', 'squat crouch', ['stand', 'squat']],
  ['06', '挥手', 'wave greet', ['stand', 'wave']],
  ['07', '举手', 'raise hand arms up', ['stand', 'hands_up']],
  ['08', '鞠躬', 'bow greet', ['stand', 'bow']],
  ['09', '拿取', 'pick reach bend', ['bow', 'squat']],
  ['10', '跳舞', 'dance ballet', ['tpose', 'akimbo', 'spell', 'hands_up']],
  ['11', '篮球', 'basketball throw', ['squat', 'jump', 'hands_up']],
  ['12', '挥剑', 'sword swing', ['fight', 'sword', 'aim']],
];
/**
 * Each pair of neighbouring poses gives this many frames: three poses make 6, four make 9.
 */
const FRAMES_BETWEEN = 3;

const framesOf = (clip: string, poses: readonly string[]): Frame[] =>
  poses.slice(1).flatMap((pose, index) => {
    // As `slice(1)` leaves out the first pose, `index` points at the one before `pose`. Both must
    // be known baselines: the `!` checks nothing at run time.
    const [from, to] = [poses[index]!, pose].map((id) => directorPoseBaseline(id)!);
    return Array.from({ length: FRAMES_BETWEEN }, (_, step): Frame => {
      // The share runs 1/3, 2/3, 1 and never 0, so a pose in the middle of a clip isn't given
      // twice.
      const joints = posedJoints(poseBetween(from!, to!, (step + 1) / FRAMES_BETWEEN));
      // The second pair has `index` 1, so its first frame is 1 * 3 + 0 + 1 = 4, right after the
      // pair before. A coordinate of 0.256 is kept as 26.
      return [clip, index * FRAMES_BETWEEN + step + 1, joints.flat().map((place) => Math.round(place * 100))];
    });
  });

export default {
  joints: FIGURE_JOINTS,
  clips: Object.fromEntries(
    MOVEMENTS.map(([clip, category, keywords]) => [clip, [category, keywords] as const]),
  ),
  poses: MOVEMENTS.flatMap(([clip, , , poses]) => framesOf(clip, poses)),
};
