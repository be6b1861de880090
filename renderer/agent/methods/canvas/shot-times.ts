// When the shots of a story begin and end, where an agent has changed or added some: as if its user had done it on the timeline.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { titleOfShot } from '../../../../config/canvas-model/story/shot-script.ts';
import {
  authoritativeShots,
  buildStoryTimelineProjection,
  type StoryTimelineItem,
} from '../../../../config/canvas-model/story/story-timeline.ts';
import { applyStoryTimelineEdits } from '../../../../config/canvas-model/story/story-timeline-edits.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { dataOf, withData } from '../../../../config/contracts/node-data/node-data.ts';

/**
 * The length of a new shot for which none was given.
 */
const SECONDS = 5;
const SHOT = 'clip';

/** `written` is what was given of each card's data. */
export function withShotTimes(
  before: CanvasDocument,
  changed: CanvasDocument,
  written: ReadonlyMap<string, JsonObject>,
): CanvasDocument {
  // One card after the other, each on the result of the one before. If the story ends at 12, two
  // new shots without a length get 12 to 17 and 17 to 22; worked out from the same document, both
  // would begin at 12.
  return [...written].reduce((document, [id, { startTime, endTime, ...given }]) => {
    const node = nodesById(document).get(id);
    // Whoever gives a start or an end has placed the shot himself, so nothing is worked out for
    // it.
    if (node?.type !== SHOT || startTime !== undefined || endTime !== undefined) return document;
    // The first usable length wins: with `durationSeconds` 0 and `duration` 8 it is 8.
    const seconds = [given.durationSeconds, given.duration].find(isLength);
    const stored = nodesById(before).get(id);
    if (!stored) return withNode(document, atTheEnd(document, node, seconds));
    return seconds === undefined ? document : lasting(document, node, stored, seconds);
  }, changed);
}

const isLength = (value: unknown): value is number => isFiniteNumber(value) && value > 0;
const withNode = (document: CanvasDocument, node: CanvasNode): CanvasDocument => ({
  ...document,
  nodes: document.nodes.map((each) => (each.id === node.id ? node : each)),
});

function atTheEnd(document: CanvasDocument, node: CanvasNode, seconds = SECONDS): CanvasNode {
  // The new card is left out, so that its own values count neither for the end of the story nor
  // for the highest index.
  const others = { ...document, nodes: document.nodes.filter(({ id }) => id !== node.id) };
  // Films that only lie on the canvas have no time in its story.
  const isPlaced = ({ nodeId }: StoryTimelineItem) =>
    isFiniteNumber(dataOf(nodesById(others).get(nodeId)).startTime);
  const shots = authoritativeShots(buildStoryTimelineProjection(others), 'canvas').filter(isPlaced);
  // Begins at 0 where no shot has a time yet.
  const startTime = Math.max(0, ...shots.map(({ endSec }) => endSec));
  // One above the highest on the canvas, and gaps stay: 1, 2 and 7 give 8.
  const clipIndex = Math.max(0, ...others.nodes.map((each) => dataOf(each).clipIndex ?? 0)) + 1;
  const times = { startTime, endTime: startTime + seconds, duration: seconds, durationSeconds: seconds };
  const { title, clipTitle, prompt = '' } = dataOf(node);
  // A title that the card has is kept; only a nameless shot gets one from its index and prompt.
  const isNamed = Boolean(title || clipTitle);
  const name = isNamed ? {} : { clipTitle: titleOfShot({ index: clipIndex, text: prompt }) };
  return withData(node, { clipIndex, ...times, ...name });
}

/** What comes later moves along, so the shot first has its old length again. */
function lasting(
  document: CanvasDocument,
  node: CanvasNode,
  stored: CanvasNode,
  seconds: number,
): CanvasDocument {
  const { duration, durationSeconds } = dataOf(stored);
  // The card already carries the new length here. Measured from that, a change from 5 to 8 seconds
  // would look like 8 to 8, and later shots would have no reason to move by 3.
  const asBefore = withNode(document, withData(node, { duration, durationSeconds }));
  const shot = buildStoryTimelineProjection(asBefore).items.find(({ nodeId }) => nodeId === node.id);
  // A shot outside the story has nothing behind it to move: the document goes back with the new
  // length as written, not with the old one.
  if (!shot) return document;
  return applyStoryTimelineEdits(asBefore, shot.source, [
    { kind: 'update', shotId: shot.shotId, durationSec: seconds },
  ]);
}
