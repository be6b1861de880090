// A batch of edits is done whole or not at all, and tells of each edit what became of it.
import { failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { toMilliseconds } from '../../../../config/contracts/values/number-grid.ts';
import { allClips, clipNamed, durationOf, type EditIdentity, workingCopy } from './timeline.ts';
import { timelineHistoryProjection, withHistoryEntry } from './timeline-history.ts';
import {
  type MediaSource,
  operationName,
  TIMELINE_OPERATIONS,
  timelineFaults,
} from './timeline-operations.ts';

const MAX_LOGGED = 100;
const ROLLED_BACK =
  'Batch stopped at the failed operation and applied changes were rolled back. Fix it and resend the whole batch.';
const NOTHING_DONE = 'Batch stopped at the failed operation; nothing needed rollback.';

export interface EditOutcome {
  /** Absent where nothing was changed. */
  readonly state?: DezuDezuruTimeline;
  readonly result: JsonObject & { readonly ok: boolean };
}

export function clipTimelineSummary(state: DezuDezuruTimeline): JsonObject {
  return {
    projectName: textOf(state.title) || 'Dezu Dezuru',
    durationSec: toMilliseconds(durationOf(state)),
    trackCount: Object.keys(state.tracks).length,
    clipCount: allClips(state).length,
    mediaCount: state.mediaLibrary.length,
    playheadSec: toMilliseconds(finite(state.currentTime)),
  };
}

/** What is wrong with a batch, all of it at once; nothing for one that can be tried. */
export function refusedBatch(given: JsonObject, operations: readonly unknown[]): EditOutcome | undefined {
  const faults = timelineFaults(operations);
  if (faults.length === 0) return undefined;
  const results = operations.map((each, index) => {
    const operation = objectOf(each);
    const own = faults.filter((fault) => fault.startsWith(`timeline[${index}]`));
    if (own.length === 0) return { index, type: operationName(operation), ok: true };
    const isUnknown = own.some((fault) => fault.includes('不支持 operation'));
    const error = isUnknown ? 'UNKNOWN_OPERATION' : 'INVALID_PARAMS';
    return { index, type: operationName(operation), ok: false, error, detail: own.join('; ') };
  });
  const failed = results.filter(({ ok }) => !ok).length;
  const summary = clipTimelineSummary(workingCopy(given));
  const note = faults.join('; ');
  return {
    result: { ok: false, validateOnly: true, applied: 0, failed, rolledBack: false, results, summary, note },
  };
}

export function runClipEditBatch(
  given: JsonObject,
  operations: readonly JsonObject[],
  sources: readonly MediaSource[],
  { appliedAt, seed }: Pick<EditIdentity, 'appliedAt' | 'seed'>,
): EditOutcome {
  const [old, state] = [workingCopy(given), workingCopy(given)];
  const context = { identity: { appliedAt, seed, counter: 0 }, sources };
  const results: JsonObject[] = [];
  const affected = new Set<unknown>();
  for (const [index, operation] of operations.entries()) {
    const type = operationName(operation);
    const tracks = Object.fromEntries(Object.entries(state.tracks).map(([key, clips]) => [key, [...clips]]));
    try {
      TIMELINE_OPERATIONS[type]!.apply(state, operation, context);
    } catch (error) {
      const detail = messageOf(error);
      results.push({ index, type, ok: false, error: 'ACTION_FAILED', reason: failureOf(error).code, detail });
      const note = index > 0 ? ROLLED_BACK : NOTHING_DONE;
      const summary = clipTimelineSummary(old);
      return {
        result: { ok: false, applied: index, failed: 1, rolledBack: index > 0, results, summary, note },
      };
    }
    const ids = affectedClips({ tracks }, state, operation);
    for (const id of ids) affected.add(id);
    results.push({ index, type, ok: true, ...effectOf(state, operation), affectedClipIds: ids });
  }
  state.totalDuration = durationOf(state);
  const left = new Set(allClips(state).map(({ clip }) => clip.id));
  state.transitions = listOf(state.transitions)
    .filter(isObject)
    .filter(({ clipAId, clipBId }) => left.has(clipAId) && left.has(clipBId));
  const summary = operations.map(operationName).join(', ');
  const logged = { id: `project_tx_${seed}`, createdAt: appliedAt, summary, operations };
  state.operationHistory = [...listOf(state.operationHistory), structuredClone(logged)].slice(-MAX_LOGGED);
  const [before, after] = [timelineHistoryProjection(old), timelineHistoryProjection(state)];
  const entry = { id: `timeline_undo_${seed}`, summary, createdAt: appliedAt, before, after };
  state.timelineHistory = withHistoryEntry(old, entry);
  return {
    state,
    result: {
      ok: true,
      applied: operations.length,
      failed: 0,
      rolledBack: false,
      results,
      summary: clipTimelineSummary(state),
      affectedClipIds: [...affected],
    },
  };
}

function affectedClips(
  before: Pick<DezuDezuruTimeline, 'tracks'>,
  after: Pick<DezuDezuruTimeline, 'tracks'>,
  { clipId, clipIds, clipAId, clipBId }: JsonObject,
): unknown[] {
  const idsOf = (state: Pick<DezuDezuruTimeline, 'tracks'>) =>
    new Set(allClips(state).map(({ clip }) => clip.id));
  const [old, now] = [idsOf(before), idsOf(after)];
  const named = [clipId, ...listOf(clipIds), clipAId, clipBId]
    .map((each) => (clipNamed(before, each) ?? clipNamed(after, each))?.clip.id)
    .filter(isText);
  return [...new Set([...old.difference(now), ...now.difference(old), ...named])];
}

function effectOf(state: DezuDezuruTimeline, operation: JsonObject): JsonObject {
  const { assetId, mediaId } = operation;
  const type = operationName(operation);
  if (type === 'import_media') {
    const media = state.mediaLibrary.find((each) => each.id === mediaId || each.assetId === assetId);
    return { detail: 'applied', ...(media && { mediaId: media.id }) };
  }
  if (type !== 'cut_silences') return { detail: 'applied' };
  const ranges = listOf(operation.ranges).filter(isObject).map(objectOf);
  const removed = ranges.reduce(
    (sum, { fromSec, toSec }) => sum + Math.max(0, finite(toSec) - finite(fromSec)),
    0,
  );
  return { detail: `cut ${ranges.length} silence(s), ${Math.round(removed * 10) / 10}s removed` };
}
