// Reads the dramatic tension of a story, shot by shot, and names the weaknesses of the curve.

import { type FailureValues, filledText } from '../../contracts/failure.ts';
import {
  type AgentTensionSuggestion,
  STORY_CONFLICTS,
  STORY_EMOTIONS,
  type StoryReview,
  type StoryWarning,
  type TensionPoint,
} from '../../contracts/story-vocabulary.ts';
import { isOneOf } from '../kinds/data-rules.ts';
import {
  assessmentFits,
  isPercentage,
  storyIdList,
  validTensionPoint,
  validTensionSuggestion,
} from './story-review.ts';

export type TensionArc = StoryReview['tensionArc'];

/** As many as a review keeps. */
export const MAX_SHOTS = 500;

/**
 * No suggestion at all is valid too, which lets isValidTensionPoint and requirePoints pass the
 * optional field without testing for it first.
 */
export function isValidTensionSuggestion(value: unknown): value is AgentTensionSuggestion | undefined {
  // A suggestion becomes a point when it is accepted, and a point names each conflict once.
  return (
    value === undefined || (validTensionSuggestion(value) && value.conflicts.length <= STORY_CONFLICTS.length)
  );
}

/**
 * The order matters: the first check narrows the unknown value to a point, and after that its
 * agentSuggestion can be read.
 */
export function isValidTensionPoint(value: unknown): value is TensionPoint {
  return validTensionPoint(value) && isValidTensionSuggestion(value.agentSuggestion);
}

/** Throws the code of the first rule that the points break. */
export function buildTensionArc(shotIds: readonly string[], points: readonly TensionPoint[]): TensionArc {
  // Has to come first: with no points the maximum would be -Infinity, indexOf would give -1, and
  // reading the climax would fail with a TypeError instead of a rule's code.
  requirePoints(shotIds, points);
  const intensities = points.map(({ intensity }) => intensity);
  const max = Math.max(...intensities);
  // The points are cloned, so later changes to the caller's objects do not reach the arc. Of
  // several shots with the highest intensity the first is the climax, the same choice that
  // tensionFindings makes with findIndex.
  return {
    schema: 'dramatic-tension-arc.v1',
    points: structuredClone([...points]),
    warnings: [...tensionFindings(points)].map(warningOf),
    maxIntensity: max,
    climaxShotId: points[intensities.indexOf(max)]!.shotId,
  };
}

/** The named points become the user's own, with what the agent suggested for them. */
export function acceptTensionSuggestions(arc: TensionArc, shotIds: readonly string[]): TensionArc {
  const known = new Set(arc.points.map(({ shotId }) => shotId));
  // One unknown id refuses the whole call before a point is touched, so there is no partial
  // acceptance.
  if (!storyIdList(shotIds, MAX_SHOTS) || !shotIds.every((id) => known.has(id))) {
    throw new Error('TENSION_ACCEPT_IDS_INVALID');
  }
  // Points that are not named keep their pending suggestion. The arc is then built anew, since one
  // changed intensity can move the climax, the maximum and the warnings: raising the second of two
  // shots from 60 to 95 makes it the climax.
  const points = arc.points.map((point) => (shotIds.includes(point.shotId) ? accepted(point) : point));
  return buildTensionArc(
    points.map(({ shotId }) => shotId),
    points,
  );
}

/**
 * Taking agentSuggestion out of the parameter drops it from the result, so the same suggestion
 * cannot be accepted twice. A named point without a suggestion keeps its rating and becomes the
 * user's reviewed point.
 */
function accepted({ agentSuggestion, ...point }: TensionPoint): TensionPoint {
  const reviewed: TensionPoint = { ...point, source: 'user', reviewStatus: 'reviewed' };
  if (!agentSuggestion) return reviewed;
  // The suggestion's own source, status and createdAt are left behind. A suggestion without a note
  // or an assessment leaves the point's own in place, while an empty note replaces it. An accepted
  // assessment is marked as the user's and stamped with the current time.
  const { intensity, emotion, conflicts, setupIds, payoffIds, note, assessment } = agentSuggestion;
  return {
    ...reviewed,
    intensity,
    emotion,
    conflicts,
    setupIds,
    payoffIds,
    ...(note !== undefined && { note }),
    ...(assessment && { assessment: { ...assessment, source: 'user', updatedAt: Date.now() } }),
  };
}

/**
 * The order of the checks decides which code is thrown when several rules are broken: first the
 * ids, then the count, then shot by shot. Within a shot, its id comes before its intensity,
 * emotion and remaining fields.
 */
function requirePoints(shotIds: readonly string[], points: readonly TensionPoint[]): void {
  const refuseUnless = (holds: boolean, code: string) => {
    if (!holds) throw new Error(code);
  };
  refuseUnless(storyIdList(shotIds, MAX_SHOTS) && shotIds.length > 0, 'TENSION_SHOT_IDS_INVALID');
  refuseUnless(points.length === shotIds.length, 'TENSION_POINT_COUNT_MISMATCH');
  for (const [index, shotId] of shotIds.entries()) {
    const point = points[index];
    // Thrown here rather than through refuseUnless so that TypeScript knows the point to be
    // defined in the lines below.
    if (point?.shotId !== shotId) throw new Error('TENSION_SHOT_ORDER_INVALID');
    refuseUnless(isPercentage(point.intensity), 'TENSION_INTENSITY_INVALID');
    refuseUnless(isOneOf(STORY_EMOTIONS, point.emotion), 'TENSION_EMOTION_INVALID');
    // Array.isArray stands before every, so a value that is no list is refused with the code and
    // not with a TypeError.
    refuseUnless(
      Array.isArray(point.conflicts) &&
        point.conflicts.every((conflict) => isOneOf(STORY_CONFLICTS, conflict)) &&
        storyIdList(point.setupIds) &&
        storyIdList(point.payoffIds) &&
        isOneOf(['draft', 'reviewed'], point.reviewStatus) &&
        isOneOf(['user', 'agent'], point.source) &&
        isValidTensionSuggestion(point.agentSuggestion) &&
        assessmentFits(point.assessment, point.intensity),
      'TENSION_POINT_INVALID',
    );
    // An agent's own rating may not count as reviewed. The function accepted satisfies this by
    // changing source and reviewStatus together.
    refuseUnless(point.source !== 'agent' || point.reviewStatus === 'draft', 'AGENT_TENSION_MUST_BE_DRAFT');
  }
}

/** A weakness of the curve: two sentences with places for their values, so that they can be told in any language. */
export interface TensionFinding {
  readonly code: StoryWarning['code'];
  readonly shotIds: readonly string[];
  readonly values: FailureValues;
}

/**
 * The first sentence becomes the message and the second the explanation. The names in braces must
 * match the keys of values that tensionFindings yields for the same code, such as span for
 * ARC_FLAT.
 */
export const TENSION_SENTENCES: Readonly<Record<StoryWarning['code'], readonly [string, string]>> = {
  ARC_FLAT: ['张力变化不足', '全段最大与最小强度仅相差 {span}，观众难以感知推进。'],
  ARC_ABRUPT: ['张力突变', '相邻镜头强度变化 {rise}，需要转折或因果铺垫。'],
  CLIMAX_WEAK: ['高潮强度偏弱', '最高强度为 {max}，未达到可辨识高潮阈值 60。'],
  HIGH_TENSION_FATIGUE: [
    '高张力持续过久',
    '连续至少三个段落保持在 75 以上，缺少释放会削弱后续高潮的辨识度。',
  ],
  POST_CLIMAX_NO_RELEASE: [
    '高潮后缺少释放',
    '高潮 {max} 之后的张力始终未明显下降，结尾可能缺少余韵或解决阶段。',
  ],
  ESCALATION_UNPREPARED: ['升压缺少铺垫', '张力上升 {rise}，但相邻段落没有记录伏笔或铺垫依据。'],
  SETUP_UNRESOLVED: ['伏笔 {id} 未回收', '镜头 {shot} 设置的伏笔在当前镜头序列中没有对应 payoff。'],
  PAYOFF_ORPHAN: ['回收 {id} 缺少伏笔', '镜头 {shot} 的 payoff 在此前或当前序列中找不到同 ID setup。'],
  SHOT_MISSING: ['镜头不存在', '镜头 {shot} 已不在当前镜头序列中。'],
};

/**
 * Mapping the pair gives a plain string array, hence the cast back to two strings. The ids are
 * copied because findings can share one array: ARC_ABRUPT and ESCALATION_UNPREPARED for the same
 * two shots both hold that of the pair.
 */
function warningOf({ code, shotIds, values }: TensionFinding): StoryWarning {
  const [message, explanation] = TENSION_SENTENCES[code].map((text) => filledText(text, values, String)) as [
    string,
    string,
  ];
  return { code, shotIds: [...shotIds], message, explanation };
}

/**
 * Expects at least one point, which buildTensionArc makes sure of. The order of the yields is the
 * order of the warnings in the arc, so moving a block changes what is stored and compared.
 */
export function* tensionFindings(points: readonly TensionPoint[]): Generator<TensionFinding> {
  const ids = points.map(({ shotId }) => shotId);
  const intensities = points.map(({ intensity }) => intensity);
  const max = Math.max(...intensities);
  const span = max - Math.min(...intensities);
  // Because slice(1) shifts the list by one, points[index] is the shot before the current one. The
  // rise keeps its sign, and a setup in either of the two shots counts as preparation.
  const pairs = points.slice(1).map((point, index) => {
    const before = points[index]!;
    const hasSetup = before.setupIds.length + point.setupIds.length > 0;
    return { shotIds: [before.shotId, point.shotId], rise: point.intensity - before.intensity, hasSetup };
  });

  if (points.length >= 3 && span < 15) yield { code: 'ARC_FLAT', shotIds: ids, values: { span } };
  for (const { shotIds, rise } of pairs) {
    // Falls count as well as rises: from 80 to 20 the rise is -60 and is reported as 60. A change
    // of exactly 50 passes.
    if (Math.abs(rise) > 50) yield { code: 'ARC_ABRUPT', shotIds, values: { rise: Math.abs(rise) } };
  }
  const climax = points.findIndex(({ intensity }) => intensity === max);
  if (max < 60) yield { code: 'CLIMAX_WEAK', shotIds: [ids[climax]!], values: { max } };
  const isHigh = (point?: TensionPoint) => point !== undefined && point.intensity >= 75;
  // Finds the first place where three shots in a row reach 75. Beyond the end the neighbours are
  // undefined and count as not high, so a shorter run at the end does not match. A longer run
  // still gives one finding, with its first three shots.
  const run = points.findIndex(
    (point, index) => isHigh(point) && isHigh(points[index + 1]) && isHigh(points[index + 2]),
  );
  if (run >= 0) yield { code: 'HIGH_TENSION_FATIGUE', shotIds: ids.slice(run, run + 3), values: {} };
  const after = points.slice(climax + 1);
  // One later shot below the floor is release enough. The floor is 75 for a climax of 90, and 60
  // rather than 55 for a climax of 70. The length test is needed because every is true for an
  // empty list, which would blame a story that ends on its climax.
  if (after.length > 0 && after.every(({ intensity }) => intensity >= Math.max(60, max - 15))) {
    yield { code: 'POST_CLIMAX_NO_RELEASE', shotIds: ids.slice(climax), values: { max } };
  }
  for (const { shotIds, rise, hasSetup } of pairs) {
    // Here falls do not matter: a rise of 36 without a setup is reported, one of 35 is not.
    if (rise > 35 && !hasSetup) yield { code: 'ESCALATION_UNPREPARED', shotIds, values: { rise } };
  }
  // An id used in several shots keeps the last of them, and that shot is named in the warning.
  // Setups and payoffs are matched by id alone, regardless of which comes first.
  const setups = new Map(points.flatMap(({ shotId, setupIds }) => setupIds.map((id) => [id, shotId])));
  const payoffs = new Map(points.flatMap(({ shotId, payoffIds }) => payoffIds.map((id) => [id, shotId])));
  for (const [id, shot] of setups) {
    if (!payoffs.has(id)) yield { code: 'SETUP_UNRESOLVED', shotIds: [shot], values: { id, shot } };
  }
  for (const [id, shot] of payoffs) {
    if (!setups.has(id)) yield { code: 'PAYOFF_ORPHAN', shotIds: [shot], values: { id, shot } };
  }
}
