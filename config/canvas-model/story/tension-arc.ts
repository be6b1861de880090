// Reads the dramatic tension of a story, shot by shot, and names the weaknesses of the curve.

import {
  type AgentTensionSuggestion,
  STORY_CONFLICTS,
  STORY_EMOTIONS,
  type StoryReview,
  type StorySource,
  type StoryWarning,
  type TensionAssessment,
  type TensionPoint,
} from '../../contracts/story-vocabulary.ts';
import { isOneOf } from '../kinds/data-rules.ts';
import {
  assessmentFits,
  isPercentage,
  storyIdList,
  validTensionAssessment,
  validTensionPoint,
  validTensionSuggestion,
} from './story-review.ts';

export type TensionArc = StoryReview['tensionArc'];

const MAX_SHOTS = 500;

export const isValidTensionAssessment = (value: unknown, source?: StorySource): value is TensionAssessment =>
  validTensionAssessment(value, source);

export function isValidTensionSuggestion(value: unknown): value is AgentTensionSuggestion | undefined {
  // A suggestion becomes a point when it is accepted, and a point names each conflict once.
  return (
    value === undefined || (validTensionSuggestion(value) && value.conflicts.length <= STORY_CONFLICTS.length)
  );
}

export function isValidTensionPoint(value: unknown): value is TensionPoint {
  return validTensionPoint(value) && isValidTensionSuggestion(value.agentSuggestion);
}

/** Throws the code of the first rule that the points break. */
export function buildTensionArc(shotIds: readonly string[], points: readonly TensionPoint[]): TensionArc {
  requirePoints(shotIds, points);
  const intensities = points.map(({ intensity }) => intensity);
  const max = Math.max(...intensities);
  return {
    schema: 'dramatic-tension-arc.v1',
    points: structuredClone([...points]),
    warnings: [...warningsOf(points, max, Math.min(...intensities))],
    maxIntensity: max,
    climaxShotId: points[intensities.indexOf(max)]!.shotId,
  };
}

/** The named points become the user's own, with what the agent suggested for them. */
export function acceptTensionSuggestions(arc: TensionArc, shotIds: readonly string[]): TensionArc {
  const known = new Set(arc.points.map(({ shotId }) => shotId));
  if (!storyIdList(shotIds, MAX_SHOTS) || !shotIds.every((id) => known.has(id))) {
    throw new Error('TENSION_ACCEPT_IDS_INVALID');
  }
  const points = arc.points.map((point) => (shotIds.includes(point.shotId) ? accepted(point) : point));
  return buildTensionArc(
    points.map(({ shotId }) => shotId),
    points,
  );
}

function accepted({ agentSuggestion, ...point }: TensionPoint): TensionPoint {
  const reviewed: TensionPoint = { ...point, source: 'user', reviewStatus: 'reviewed' };
  if (!agentSuggestion) return reviewed;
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

function requirePoints(shotIds: readonly string[], points: readonly TensionPoint[]): void {
  const refuseUnless = (holds: boolean, code: string) => {
    if (!holds) throw new Error(code);
  };
  refuseUnless(storyIdList(shotIds, MAX_SHOTS) && shotIds.length > 0, 'TENSION_SHOT_IDS_INVALID');
  refuseUnless(points.length === shotIds.length, 'TENSION_POINT_COUNT_MISMATCH');
  for (const [index, shotId] of shotIds.entries()) {
    const point = points[index];
    if (point?.shotId !== shotId) throw new Error('TENSION_SHOT_ORDER_INVALID');
    refuseUnless(isPercentage(point.intensity), 'TENSION_INTENSITY_INVALID');
    refuseUnless(isOneOf(STORY_EMOTIONS, point.emotion), 'TENSION_EMOTION_INVALID');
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
    refuseUnless(point.source !== 'agent' || point.reviewStatus === 'draft', 'AGENT_TENSION_MUST_BE_DRAFT');
  }
}

function* warningsOf(points: readonly TensionPoint[], max: number, min: number): Generator<StoryWarning> {
  const ids = points.map(({ shotId }) => shotId);
  const pairs = points.slice(1).map((point, index) => {
    const before = points[index]!;
    const hasSetup = before.setupIds.length + point.setupIds.length > 0;
    return { shotIds: [before.shotId, point.shotId], rise: point.intensity - before.intensity, hasSetup };
  });
  const warn = (
    code: StoryWarning['code'],
    shotIds: string[],
    message: string,
    explanation: string,
  ): StoryWarning => ({ code, shotIds, message, explanation });

  if (points.length >= 3 && max - min < 15) {
    const text = `全段最大与最小强度仅相差 ${max - min}，观众难以感知推进。`;
    yield warn('ARC_FLAT', ids, '张力变化不足', text);
  }
  for (const { shotIds, rise } of pairs) {
    if (Math.abs(rise) <= 50) continue;
    const text = `相邻镜头强度变化 ${Math.abs(rise)}，需要转折或因果铺垫。`;
    yield warn('ARC_ABRUPT', shotIds, '张力突变', text);
  }
  const climax = points.findIndex(({ intensity }) => intensity === max);
  if (max < 60) {
    const text = `最高强度为 ${max}，未达到可辨识高潮阈值 60。`;
    yield warn('CLIMAX_WEAK', [ids[climax]!], '高潮强度偏弱', text);
  }
  const isHigh = (point?: TensionPoint) => point !== undefined && point.intensity >= 75;
  const run = points.findIndex(
    (point, index) => isHigh(point) && isHigh(points[index + 1]) && isHigh(points[index + 2]),
  );
  if (run >= 0) {
    const text = '连续至少三个段落保持在 75 以上，缺少释放会削弱后续高潮的辨识度。';
    yield warn('HIGH_TENSION_FATIGUE', ids.slice(run, run + 3), '高张力持续过久', text);
  }
  const after = points.slice(climax + 1);
  if (after.length > 0 && after.every(({ intensity }) => intensity >= Math.max(60, max - 15))) {
    const text = `高潮 ${max} 之后的张力始终未明显下降，结尾可能缺少余韵或解决阶段。`;
    yield warn('POST_CLIMAX_NO_RELEASE', ids.slice(climax), '高潮后缺少释放', text);
  }
  for (const { shotIds, rise, hasSetup } of pairs) {
    if (rise <= 35 || hasSetup) continue;
    const text = `张力上升 ${rise}，但相邻段落没有记录伏笔或铺垫依据。`;
    yield warn('ESCALATION_UNPREPARED', shotIds, '升压缺少铺垫', text);
  }
  const setups = new Map(points.flatMap(({ shotId, setupIds }) => setupIds.map((id) => [id, shotId])));
  const payoffs = new Map(points.flatMap(({ shotId, payoffIds }) => payoffIds.map((id) => [id, shotId])));
  for (const [id, shotId] of setups) {
    if (payoffs.has(id)) continue;
    const text = `镜头 ${shotId} 设置的伏笔在当前镜头序列中没有对应 payoff。`;
    yield warn('SETUP_UNRESOLVED', [shotId], `伏笔 ${id} 未回收`, text);
  }
  for (const [id, shotId] of payoffs) {
    if (setups.has(id)) continue;
    const text = `镜头 ${shotId} 的 payoff 在此前或当前序列中找不到同 ID setup。`;
    yield warn('PAYOFF_ORPHAN', [shotId], `回收 ${id} 缺少伏笔`, text);
  }
}
