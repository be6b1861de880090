// What a review of dramatic tension rates, and how it is told in words and in a chart.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { finding } from '../../contracts/failure.ts';
import type { Said } from '../../contracts/messages/said.ts';
import type {
  AgentTensionSuggestion,
  StoryEmotion,
  StoryTensionFactor,
  TensionPoint,
} from '../../contracts/story-vocabulary.ts';
import { STORY_TENSION_FACTORS } from '../../contracts/story-vocabulary.ts';
import { toMilliseconds } from '../../contracts/values/number-grid.ts';
import {
  readCanvasNodeText,
  readCanvasNodeTitle,
  resolveConnectedInputSources,
} from '../links/connected-inputs.ts';
import { parseShotScript } from './shot-marks.ts';
import {
  authoritativeShots,
  buildStoryTimelineProjection,
  type StoryTimelineItem,
  type TimelineAuthority,
} from './story-timeline.ts';
import type { TensionArc } from './tension-arc.ts';

/**
 * One stretch of story to be rated: either a shot of the timeline or a segment cut from the text
 * of a connected card. Times are in seconds.
 */
export interface TensionReviewItem {
  readonly shotId: string;
  readonly nodeId: string;
  readonly title: string;
  readonly startSec: number;
  readonly durationSec: number;
  readonly endSec: number;
  readonly source: string;
}

export interface TensionReviewInputs {
  readonly items: readonly TensionReviewItem[];
  readonly inputNodeIds: readonly string[];
  /** The whole story, or what is connected to the card of the review. */
  readonly mode: 'timeline' | 'connected';
  readonly warnings: readonly Said[];
}

export const EMOTION_LABELS: Readonly<Record<StoryEmotion, string>> = {
  neutral: '平静',
  warmth: '温暖',
  joy: '喜悦',
  sadness: '悲伤',
  fear: '恐惧',
  anger: '愤怒',
  surprise: '惊讶',
  suspense: '悬疑',
  triumph: '胜利',
};

export const TENSION_FACTOR_LABELS: Readonly<Record<StoryTensionFactor, string>> = {
  stakes: '利害',
  uncertainty: '悬念',
  opposition: '阻力',
  urgency: '紧迫',
  informationGap: '信息差',
  investment: '情感投入',
};

/**
 * Text carries no timing of its own, so each segment counts as five seconds.
 */
const SEGMENT_SECONDS = 5;
const SEGMENT_TITLE = 48;
const NOTHING_CONNECTED = '请先把需要审阅的剧本、文本或镜头节点连接到戏剧张力节点';

/**
 * Without a review card the whole authoritative sequence is returned. With one, its connected
 * cards are walked in turn: a card that carries shots gives those, another gives segments of its
 * text, placed after the time reached so far.
 */
export function tensionReviewInputs(
  document: CanvasDocument,
  tensionNodeId: string | undefined,
  authority: TimelineAuthority,
): TensionReviewInputs {
  const projection = buildStoryTimelineProjection(document);
  const sequence = authoritativeShots(projection, authority);
  if (!tensionNodeId) return { items: sequence, inputNodeIds: [], mode: 'timeline', warnings: [] };

  const sources = resolveConnectedInputSources(document, tensionNodeId);
  // The set makes a card that is connected more than once count once, at the place of its first
  // link.
  const inputs = new Set(sources.map(({ node }) => node));
  const inputNodeIds = [...inputs].map(({ id }) => id);
  if (inputNodeIds.length === 0) {
    return { items: [], inputNodeIds, mode: 'connected', warnings: [NOTHING_CONNECTED] };
  }
  // The chosen authority decides which shots belong; their order and data come from the
  // projection.
  const inSequence = new Set(sequence.map(({ shotId }) => shotId));
  const shots = projection.items.filter(({ shotId }) => inSequence.has(shotId));
  const items: TensionReviewItem[] = [];
  const seen = new Set<string>();
  const warnings: Said[] = [];
  let time = 0;
  for (const node of inputs) {
    // Shots already taken from an earlier card are left out of the items but stay in carried. The
    // card therefore still counts as one with shots and is not read as text.
    const carried = shots.filter(({ nodeId }) => nodeId === node.id);
    for (const shot of carried.filter(({ shotId }) => !seen.has(shotId))) {
      seen.add(shot.shotId);
      items.push(shot);
    }
    if (carried.length > 0) {
      // Moves the clock to the latest end so far and never back. After shots that end at 12, a
      // text of two segments takes 12 to 17 and 17 to 22, and the next text begins at 22.
      time = Math.max(time, ...carried.map(({ endSec }) => endSec));
      continue;
    }
    const name = readCanvasNodeTitle(node);
    const text = readCanvasNodeText(node);
    const segments = segmentsOf(node, text, time);
    // A blank card and a card whose text yields no segments are told apart, so that the user
    // learns which it is. Neither stops the review, and without segments the clock stays where it
    // was.
    if (text.trim() === '') warnings.push(finding('story_input_empty', { name }));
    else if (segments.length === 0) warnings.push(finding('story_input_without_words', { name }));
    items.push(...segments);
    time = segments.at(-1)?.endSec ?? time;
  }
  return { items, inputNodeIds, mode: 'connected', warnings };
}

function segmentsOf({ id, type }: CanvasNode, text: string, from: number): TensionReviewItem[] {
  // The id of the card goes into a shot id, so other characters become hyphens and the length is
  // cut to 100: "scene/3 a" gives "input:scene-3-a:1" for its first segment. The number follows
  // the position, so inserting text earlier in the card shifts the ids after it.
  const safeId = id.replaceAll(/[^A-Za-z0-9:._-]/g, '-').slice(0, 100);
  return parseShotScript(text).map(({ text: segment }, index) => {
    const startSec = toMilliseconds(from + index * SEGMENT_SECONDS);
    return {
      shotId: `input:${safeId}:${index + 1}`,
      nodeId: id,
      title: segment.length > SEGMENT_TITLE ? `${segment.slice(0, SEGMENT_TITLE)}…` : segment,
      startSec,
      durationSec: SEGMENT_SECONDS,
      endSec: startSec + SEGMENT_SECONDS,
      source: type,
    };
  });
}

/** Until somebody has rated it. */
export const defaultTensionPoint = (shotId: string): TensionPoint => ({
  shotId,
  intensity: 50,
  emotion: 'neutral',
  conflicts: [],
  setupIds: [],
  payoffIds: [],
  reviewStatus: 'draft',
  source: 'user',
});

/** As the next card reads it. */
export function tensionReviewText(
  items: readonly Pick<TensionReviewItem, 'shotId' | 'title'>[],
  { points, maxIntensity, climaxShotId }: Pick<TensionArc, 'points' | 'maxIntensity' | 'climaxShotId'>,
): string {
  // Titles are looked up by shot id, so the items may come in another order than the points. A
  // missing or empty title falls back to the id.
  const titles = new Map(items.map(({ shotId, title }) => [shotId, title]));
  return [
    `戏剧张力审阅（${points.length} 段）`,
    `最高张力 ${maxIntensity}｜高潮 ${titles.get(climaxShotId) || climaxShotId || '未识别'}`,
    ...points.map((point, index) => {
      const { shotId, intensity, emotion, assessment } = point;
      const conflicts = point.conflicts.filter((conflict) => conflict !== 'none').join('、') || '无';
      // Stays undefined without an assessment, and the line then ends after the conflicts.
      // Confidence is a fraction: 0.82 is told as 82%.
      const factors = assessment && [
        `六维 ${STORY_TENSION_FACTORS.map((factor) => `${TENSION_FACTOR_LABELS[factor]} ${assessment.factors[factor]}`).join('、')}`,
        `置信度 ${Math.round(assessment.confidence * 100)}%`,
      ];
      const parts = [`${index + 1}. ${titles.get(shotId) || shotId}`, `张力 ${intensity}`];
      return [...parts, `情绪 ${EMOTION_LABELS[emotion]}`, `冲突 ${conflicts}`, ...(factors ?? [])].join(
        '｜',
      );
    }),
  ].join('\n');
}

/** What a suggestion would change. */
export function tensionSuggestionDiff(point: TensionPoint): string {
  const { agentSuggestion: wanted } = point;
  if (!wanted) return '';
  const ids = (list: readonly string[]) => list.join(',') || '无';
  // Each reader works on the point and on the suggestion alike, and the resulting texts are
  // compared. The order of a list therefore counts as a change, while a missing note equals an
  // empty one. An intensity going from 60 to 95 reads "强度 60 → 95".
  const parts: [string, (reading: TensionPoint | AgentTensionSuggestion) => string][] = [
    ['强度', ({ intensity }) => String(intensity)],
    ['情绪', ({ emotion }) => EMOTION_LABELS[emotion]],
    ['冲突', ({ conflicts }) => conflicts.join(',')],
    ['伏笔', ({ setupIds }) => ids(setupIds)],
    ['回收', ({ payoffIds }) => ids(payoffIds)],
    ['备注', ({ note }) => note || '无'],
  ];
  const changes = parts.flatMap(([name, read]) =>
    read(point) === read(wanted) ? [] : `${name} ${read(point)} → ${read(wanted)}`,
  );
  return changes.join('；') || '建议与当前值相同';
}

export interface TensionChartPoint {
  readonly x: number;
  readonly y: number;
  readonly time: number;
  readonly point: TensionPoint;
}

/**
 * The margins leave a plotting area of 608 by 132.
 */
export const TENSION_CHART = { width: 640, height: 160, left: 16, right: 16, top: 14, bottom: 14 } as const;

/**
 * Unlike tensionReviewText, this pairs items and points by position, so both lists must be in the
 * same order.
 */
export function tensionChartPoints(
  items: readonly Pick<StoryTimelineItem, 'startSec' | 'durationSec' | 'endSec'>[],
  points: readonly TensionPoint[],
): TensionChartPoint[] {
  const { width, height, left, right, top, bottom } = TENSION_CHART;
  // Looks through all the items for the earliest start and the latest end, so they need not be
  // sorted by time. With no items the range is 0 to 1.
  const start = items.reduce((first, { startSec }) => Math.min(first, startSec), items[0]?.startSec ?? 0);
  const end = items.reduce(
    (last, { endSec }) => Math.max(last, endSec),
    items.length > 0 ? start : start + 1,
  );
  // Keeps the division below from being by zero when start and end coincide.
  const span = Math.max(0.001, end - start);
  return points.map((point, index) => {
    const item = items[index];
    // A point stands at the middle of its shot. Without an item it is spread evenly by index:
    // three points and no items give the times 0, 0.5 and 1, and x of 16, 320 and 624. Math.max(1,
    // …) covers a single point, whose divisor would be 0.
    const time = item
      ? item.startSec + item.durationSec / 2
      : start + (span * index) / Math.max(1, points.length - 1);
    const across = points.length === 1 ? 0.5 : (time - start) / span;
    // The y axis points downwards, so higher tension has a smaller y: intensity 100 lies at 14, 50
    // at 80 and 0 at 146.
    return {
      x: left + across * (width - left - right),
      y: height - bottom - (point.intensity / 100) * (height - top - bottom),
      time,
      point,
    };
  });
}
