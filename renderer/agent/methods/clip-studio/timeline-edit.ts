// Carries out edits of a timeline on a canvas that holds it as the data of one card. The canvas stays as it was: another one is
// answered. Nothing is written here.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import type {
  DezuDezuruTimeline,
  TimelineOperationLogEntry,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  durationOf,
  type EditIdentity,
  randomMark,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import {
  newestKept,
  timelineHistoryProjection,
  withAgentStep,
} from '../../../../config/contracts/plugins/clip-project/timeline-history.ts';
import { CLIP_OPERATION_FIELDS } from '../../../../config/contracts/plugins/clip-studio-methods.ts';
import { mediaSourceFor } from './canvas-media-source.ts';
import { dropPartedTransitions, endWithFilm } from './film-track.ts';
import { normalizeTimelineOperation, operationName } from './normalize-operation.ts';
import { TIMELINE_OPERATIONS } from './timeline-operations.ts';

/** What cards of clip editors are here, whatever they are on the canvas. */
export const CLIP_NODE = 'clip_studio';
/**
 * 50 itself is still allowed.
 */
const MAX_OPERATIONS = 50;
/** The host writes it, once the sound has been listened to. */
const HOST_FIELDS = ['ranges'];

/** A batch of nothing else is no step of its own in the history. What it has changed isn't lost by taking back another one. */
export const nonUndoableTimelineOperations: readonly string[] = Object.freeze([
  'set_text',
  'set_subtitle_style',
  'set_color_grading',
  'add_marker',
  'remove_marker',
  'remove_text_clip',
  'set_speed',
  'import_media',
]);

/**
 * import_media is on the list, yet it counts as a step unless `addToTimeline` is exactly false.
 * Leaving the field out therefore counts as placing a clip.
 */
const isStep = (operation: JsonObject): boolean => {
  const name = operationName(operation);
  const places = name === 'import_media' && operation.addToTimeline !== false;
  return places || !nonUndoableTimelineOperations.includes(name);
};

/**
 * Without a `nodeId` the first card of this type is taken. With one, the type has to fit as well
 * as the id.
 */
export const clipNodeIn = ({ nodes }: CanvasDocument, nodeId?: string): CanvasNode | undefined =>
  nodes.find(({ id, type }) => type === CLIP_NODE && (nodeId === undefined || id === nodeId));

/**
 * Answers a new copy with each call, which callers may change in place. To compare before and
 * after, call it twice.
 */
export const timelineIn = (document: CanvasDocument): DezuDezuruTimeline =>
  workingCopy(objectOf(clipNodeIn(document)?.data));

function withTimeline(document: CanvasDocument, timeline: JsonObject): CanvasDocument {
  const node = clipNodeIn(document);
  if (!node) throw failure('CLIP_SURFACE_NODE_MISSING');
  const data = timeline as CanvasNode['data'];
  // Swaps the card by identity; the other cards are shared with the canvas before, not copied.
  return {
    ...document,
    nodes: document.nodes.map((each) => (each === node ? ({ ...node, data } as CanvasNode) : each)),
  };
}

/**
 * Collects faults instead of throwing, so that a caller hears of them at once and not one by one.
 */
export function validateTimelineOperations(
  document: CanvasDocument,
  operations: unknown,
): { valid: boolean; errors: string[] } {
  const list = listOf(operations);
  // With a wrong number of operations none of them is looked at: 51 bad ones give one error.
  const errors = [
    ...(clipNodeIn(document) ? [] : ['the canvas has no timeline']),
    ...(list.length >= 1 && list.length <= MAX_OPERATIONS
      ? list.flatMap((each, index) => faultsOf(objectOf(each)).map((fault) => `timeline[${index}] ${fault}`))
      : [`operations must be 1 to ${MAX_OPERATIONS}`]),
  ];
  return { valid: errors.length === 0, errors };
}

function faultsOf(operation: JsonObject): string[] {
  const name = operationName(operation);
  // An own key is asked for, or a name such as "constructor" would be found on the prototype.
  const row = Object.hasOwn(TIMELINE_OPERATIONS, name) ? TIMELINE_OPERATIONS[name] : undefined;
  if (!row) {
    return [`不支持 operation ${name}; use one of ${Object.keys(TIMELINE_OPERATIONS).join(', ')}`];
  }
  // Each entry of `needs` lists alternatives, and one of them is enough. Only undefined counts as
  // missing, so null passes here.
  const missing = row.needs.filter((names) => names.every((field) => operation[field] === undefined));
  // Checked against one list for the operations together, not one for each.
  const unknown = Object.keys(operation).filter(
    (field) => !CLIP_OPERATION_FIELDS.includes(field) && !HOST_FIELDS.includes(field),
  );
  // The operation's own check sees normalized fields and may count on the needed ones being there.
  const fault = missing.length === 0 ? row.fault?.(normalizeTimelineOperation(operation)) : undefined;
  return [
    ...missing.map((names) => `${name} needs ${names.join(' or ')}`),
    ...unknown.map((field) => `${name} knows no ${field}`),
    ...(fault ? [fault] : []),
  ];
}

/** One operation, which nothing has written down yet. */
export function carryOutOperation(
  document: CanvasDocument,
  operation: JsonObject,
  identity: EditIdentity | undefined,
): CanvasDocument {
  // `apply` changes this copy in place. The lookup below expects an operation that has a row, so
  // validation has to come first.
  const timeline = timelineIn(document);
  const resolved = normalizeTimelineOperation(operation);
  TIMELINE_OPERATIONS[resolved.op]!.apply(timeline, resolved, {
    identity,
    // Media are looked up on the canvas as the operations before have left it.
    sourceOf: (wanted) => mediaSourceFor(document, wanted),
  });
  // A second copy, since the first has been changed by now. Both steps below compare the two, to
  // drop transitions whose clips have parted and to let music end with the film.
  const before = timelineIn(document);
  dropPartedTransitions(before, timeline);
  endWithFilm(before, timeline);
  return withTimeline(document, timeline);
}

/** What a batch is taken back to. Fails for a timeline that could not be kept. */
export const stateBefore = (document: CanvasDocument): JsonObject =>
  timelineHistoryProjection(timelineIn(document));

/** Writes a batch that was carried out into the timeline's own log and history, as one step. */
export function recordBatch(
  document: CanvasDocument,
  changed: CanvasDocument,
  operations: readonly JsonObject[],
  before: JsonObject,
  identity: EditIdentity | undefined,
): CanvasDocument {
  // With an identity, time and ids are given and a run can be repeated exactly. Without one, clock
  // and chance decide.
  const appliedAt = identity?.appliedAt ?? Date.now();
  const mark = identity?.seed ?? `${appliedAt}_${randomMark(6)}`;
  const timeline = timelineIn(changed);
  // Set before the projection below is taken, so that the step in the history holds the new
  // length.
  timeline.totalDuration = durationOf(timeline);
  const summary = operations.map(operationName).join(', ');
  // `afterRevision` equals the `lastModified` that the canvas gets at the end: a canvas of
  // revision 7 edited at 9 logs 7 and 9. The operations are cloned so that later changes to them
  // don't reach the log.
  const logged: TimelineOperationLogEntry = {
    id: `project_tx_${mark}`,
    createdAt: appliedAt,
    beforeRevision: document.lastModified,
    afterRevision: appliedAt,
    summary,
    operations: structuredClone(operations),
  };
  timeline.operationHistory = newestKept([...listOf(timeline.operationHistory), logged]);
  // One operation that counts as a step is enough for the batch to become one. The log above is
  // written either way.
  if (operations.some(isStep)) {
    const after = timelineHistoryProjection(timeline);
    const step = { id: `timeline_undo_${mark}`, summary, createdAt: appliedAt, before, after };
    // Builds on the history from before the batch, not on that of the changed timeline.
    timeline.timelineHistory = withAgentStep(timelineIn(document), step);
  }
  return { ...withTimeline(changed, timeline), lastModified: appliedAt };
}

/**
 * All or nothing: a fault throws before the first edit, and a failure halfway leaves `document` as
 * it was.
 */
export function applyClipTimelineOperations(
  document: CanvasDocument,
  operations: readonly JsonObject[],
  identity?: EditIdentity,
): CanvasDocument {
  const { valid, errors } = validateTimelineOperations(document, operations);
  if (!valid) throw failure('INVALID_PARAMS', { text: errors.join('; ') });
  // Taken first, so that a timeline that can't be kept fails before any operation is carried out.
  const before = stateBefore(document);
  // Each operation works on what the one before has left, so their order matters.
  const changed = operations.reduce<CanvasDocument>(
    (current, operation) => carryOutOperation(current, operation, identity),
    document,
  );
  return recordBatch(document, changed, operations, before, identity);
}
