// A batch of edits is done whole or not at all, and tells of each edit what became of it.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import { isText, type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../../config/contracts/media/clip-caption-presentation.ts';
import type { DezuDezuruTimeline } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import {
  allClips,
  clipNamed,
  durationOf,
  type EditIdentity,
  namedBy,
  randomMark,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { toMilliseconds } from '../../../../config/contracts/values/number-grid.ts';
import { mediaSourceFor } from './canvas-media-source.ts';
import { normalizeTimelineOperation, operationName } from './normalize-operation.ts';
import {
  carryOutOperation,
  clipNodeIn,
  nonUndoableTimelineOperations,
  recordBatch,
  stateBefore,
  timelineIn,
  validateTimelineOperations,
} from './timeline-edit.ts';

/**
 * Carries out a list of timeline operations on a canvas document and reports on each.
 * `runClipEditBatch` validates everything first, turns away silence cuts that have no ranges yet,
 * then feeds the document from one operation into the next and finally has the steps recorded.
 * `describeOperationEffect` compares the document before and after each operation to tell which
 * clips it touched. All ways out go through one `answer` helper, which hands back the given
 * document unless a changed one is passed to it.
 */
export interface ClipEditOperationResult extends JsonObject {
  readonly index: number;
  readonly type: string;
  readonly ok: boolean;
  readonly error?: 'UNKNOWN_OPERATION' | 'INVALID_PARAMS' | 'ACTION_FAILED';
  readonly detail?: string;
  readonly affectedClipIds?: readonly string[];
  readonly mediaId?: string;
}

export interface ClipTimelineSummary extends JsonObject {
  readonly projectName: string;
  readonly durationSec: number;
  readonly trackCount: number;
  readonly clipCount: number;
  readonly mediaCount: number;
  readonly playheadSec: number;
}

export interface ClipEditBatchResult extends JsonObject {
  readonly ok: boolean;
  /**
   * Also true when a batch fails validation, even if the caller wanted it carried out: it never
   * got further than that.
   */
  readonly validateOnly: boolean;
  /** How many. */
  readonly applied: number;
  /**
   * Names of operations, each once, however often the batch uses it.
   */
  readonly nonUndoable: readonly string[];
  /**
   * After validation this counts every faulty operation. When a batch is refused or breaks off
   * later it is 1, even if several results say `ok: false`.
   */
  readonly failed: number;
  readonly rolledBack: boolean;
  /** Of each operation that was reached. */
  readonly results: readonly ClipEditOperationResult[];
  readonly summary: ClipTimelineSummary;
  readonly affectedClipIds: readonly string[];
  readonly note?: string;
}

export interface ClipEditOutcome {
  /** The given one, unless all was done. */
  readonly document: CanvasDocument;
  readonly result: ClipEditBatchResult;
}

/**
 * Here the ids are required and may be empty; in the result of an operation the field is left out
 * when there are none.
 */
type OperationEffect = Pick<ClipEditOperationResult, 'mediaId' | 'detail'> & {
  readonly affectedClipIds: readonly string[];
};

const ROLLED_BACK =
  'Batch stopped at the failed operation and applied changes were rolled back. Fix it and resend the whole batch.';
const NOTHING_DONE = 'Batch stopped at the failed operation; nothing needed rollback.';
const NOT_LISTENED = 'local silence analysis is required before execution';
/** Seconds. */
const LEAST_LEFT = 0.05;
/**
 * The digits are taken as a time in milliseconds: `agent_1234_x` gives 1234.
 */
const AGENT_SEED = /^agent_(\d+)_/;

export function clipTimelineSummary(document: CanvasDocument): ClipTimelineSummary {
  // The playhead is kept on the card itself, not in its timeline.
  const { currentTime } = objectOf(clipNodeIn(document)?.data);
  const timeline = timelineIn(document);
  return {
    projectName: textOf(timeline.title) || 'Dezu Dezuru',
    durationSec: toMilliseconds(durationOf(timeline)),
    trackCount: Object.keys(timeline.tracks).length,
    clipCount: allClips(timeline).length,
    mediaCount: timeline.mediaLibrary.length,
    playheadSec: toMilliseconds(finite(currentTime)),
  };
}

/** An agent's own one says when it was made. */
export function identityOf(seed = randomMark(8)): EditIdentity {
  // A seed without such digits gives NaN, and one with too many is no safe integer; both fall back
  // to the current time. Only a seed with a usable time leads to the same identity when the batch
  // is run again.
  const time = Number(AGENT_SEED.exec(seed)?.[1] ?? Number.NaN);
  return { appliedAt: Number.isSafeInteger(time) ? time : Date.now(), seed, counter: 0 };
}

/** Silences are cut where the host has heard them, and nowhere else. */
const isPreparedSilenceCut = (operation: JsonObject): boolean =>
  operation.op === 'cut_silences' && isText(operation.clipId) && Array.isArray(operation.ranges);

const isUnheardCut = (operation: JsonObject): boolean =>
  operationName(operation) === 'cut_silences' && !isPreparedSilenceCut(operation);

interface ClipEditOptions {
  readonly validateOnly?: boolean;
  readonly identitySeed?: string;
  /** False for who only wants to know what comes of it: no step is written for that, which takes long with many clips. */
  readonly isKept?: boolean;
}

export function runClipEditBatch(
  document: CanvasDocument,
  operations: readonly JsonObject[],
  { validateOnly = false, identitySeed, isKept = true }: ClipEditOptions = {},
): ClipEditOutcome {
  // The defaults describe a batch that did nothing, so each way out names just what differs. The
  // summary is taken from the document that is returned: after a failure it shows the old
  // timeline.
  const answer = (told: Partial<ClipEditBatchResult>, changed = document): ClipEditOutcome => ({
    document: changed,
    result: {
      ok: false,
      validateOnly: false,
      applied: 0,
      nonUndoable: [],
      failed: 0,
      rolledBack: false,
      results: [],
      summary: clipTimelineSummary(changed),
      affectedClipIds: [],
      ...told,
    },
  });
  const each = (
    tell: (operation: JsonObject, index: number) => Omit<ClipEditOperationResult, 'index' | 'type'>,
  ): ClipEditOperationResult[] =>
    operations.map((operation, index) => ({
      index,
      type: operationName(operation),
      ...tell(operation, index),
    })) as ClipEditOperationResult[];

  const { valid, errors } = validateTimelineOperations(document, operations);
  if (!valid) {
    const results = each((_, index) => {
      // The closing bracket matters: without it, errors of `timeline[10]` would count for
      // operation 1 as well. An error that names no operation reaches the caller through `note`
      // alone.
      const own = errors.filter((error) => error.startsWith(`timeline[${index}]`));
      if (own.length === 0) return { ok: true };
      // This hangs on the wording of the validator's message. If that text changes, unknown
      // operations are reported as INVALID_PARAMS.
      const isUnknown = own.some((error) => error.includes('不支持 operation'));
      return { ok: false, error: isUnknown ? 'UNKNOWN_OPERATION' : 'INVALID_PARAMS', detail: own.join('; ') };
    });
    const failed = results.filter(({ ok }) => !ok).length;
    return answer({ validateOnly: true, failed, results, note: errors.join('; ') });
  }
  // Stands before the check for unheard cuts, so a silence cut without ranges can still be
  // validated.
  if (validateOnly) {
    return answer({ ok: true, validateOnly, results: each(() => ({ ok: true, detail: 'valid' })) });
  }
  // One unheard cut holds back the whole batch before anything is touched. The other operations
  // are marked as failed too, with a detail saying that they were not dispatched.
  if (operations.some(isUnheardCut)) {
    const results = each((operation) => ({
      ok: false,
      error: 'ACTION_FAILED',
      detail: isUnheardCut(operation) ? NOT_LISTENED : 'batch not dispatched',
    }));
    return answer({ failed: 1, results, note: 'cut_silences requires the controlled local analyzer' });
  }

  // One identity serves the whole batch and its recording. A new one for each operation would
  // start the counter at 0 again under the same seed.
  const identity = identityOf(identitySeed);
  const results: ClipEditOperationResult[] = [];
  const affected = new Set<string>();
  let before: JsonObject = {};
  let changed = document;
  for (const [index, operation] of operations.entries()) {
    const type = operationName(operation);
    try {
      // Taken inside the `try`, so that a failure here is reported as a failure of the first
      // operation instead of escaping to the caller.
      if (index === 0) before = stateBefore(document);
      const next = carryOutOperation(changed, operation, identity);
      const { detail = 'applied', ...effect } = describeOperationEffect(changed, next, operation);
      for (const id of effect.affectedClipIds) affected.add(id);
      const { affectedClipIds: ids, mediaId } = effect;
      // Empty fields are left out, not set to undefined or an empty list, and
      // `verifySurfaceEditAck` compares these entries strictly.
      results.push({
        index,
        type,
        ok: true,
        detail,
        ...(ids.length > 0 && { affectedClipIds: ids }),
        ...(mediaId && { mediaId }),
      });
      // Moves on only once the effect has been described; if describing throws, the operation
      // counts as failed.
      changed = next;
    } catch (error) {
      results.push({ index, type, ok: false, error: 'ACTION_FAILED', detail: messageOf(error) });
      // The index is also the number of operations done before. If the third of five fails,
      // `applied` is 2, `results` has three entries and the changes of the first two are dropped;
      // if the first fails, there was nothing to roll back.
      const rolledBack = index > 0;
      const note = rolledBack ? ROLLED_BACK : NOTHING_DONE;
      return answer({ applied: index, failed: 1, rolledBack, results, note });
    }
  }
  try {
    // The steps are the batch: done once more with the same identity, they would make the very same.
    const recorded = isKept ? recordBatch(document, changed, operations, before, identity) : changed;
    const names = new Set(operations.map(operationName));
    return answer(
      {
        ok: true,
        applied: operations.length,
        nonUndoable: [...names].filter((name) => nonUndoableTimelineOperations.includes(name)),
        results,
        affectedClipIds: [...affected],
      },
      recorded,
    );
  } catch (error) {
    const note = messageOf(error);
    // When recording fails, the results gathered so far no longer hold, so every operation is
    // reported as failed with the same message.
    const failed = each(() => ({ ok: false, error: 'ACTION_FAILED', detail: note }));
    return answer({ failed: 1, rolledBack: true, results: failed, note });
  }
}

export function describeOperationEffect(
  before: CanvasDocument,
  after: CanvasDocument,
  operation: JsonObject,
): OperationEffect {
  const resolved = normalizeTimelineOperation(operation);
  const { op, trackItemId, clipBId, clipIds, ranges, path, mediaId } = resolved;
  const timeline = timelineIn(after);
  const [old, now] = [idsOf(timelineIn(before)), idsOf(timeline)];
  // Both sets are needed to resolve names: a deleted clip is only in the old one, a new clip only
  // in the new one.
  const ids = [...old.union(now)];
  const named = [trackItemId, clipBId, ...clipIds]
    .map((each) => namedBy(ids, (id) => id, each))
    .filter(isText);
  // Clips that went, clips that came and clips the operation names. One that merely moved along
  // with others is not listed.
  const affectedClipIds = [...new Set([...old.difference(now), ...now.difference(old), ...named])];
  if (op === 'import_media') {
    const assetId = mediaSourceFor(after, resolved)?.assetId ?? resolved.assetId;
    // With an asset id only that decides; path and media id count only when there is none.
    const media = timeline.mediaLibrary.find((entry) =>
      assetId === undefined ? entry.path === path || entry.id === mediaId : entry.assetId === assetId,
    );
    return { affectedClipIds, ...(media && { mediaId: String(media.id) }) };
  }
  if (op !== 'cut_silences') return { affectedClipIds };
  const removed = ranges.reduce((sum, { fromSec, toSec }) => sum + Math.max(0, toSec - fromSec), 0);
  const detail = `cut ${ranges.length} silence(s), ${inTenths(removed)}s removed`;
  const key = clipNamed(timelineIn(before), trackItemId)?.key;
  // Compares what was to go with how much less media the track plays now. With 2.5 s of ranges and
  // a track that went from 30 s to 28.3 s, 1.7 s are gone and 0.8 s are left. Durations are
  // multiplied by speed, because 4 s at double speed use up 8 s of media.
  const left = removed - (usedOn(timelineIn(before), key) - usedOn(timeline, key));
  const isLeft = left > LEAST_LEFT && `${detail}, but for ${inTenths(left)}s in which something else begins`;
  return { affectedClipIds, detail: isLeft || detail };
}

const inTenths = (seconds: number): number => Math.round(seconds * 10) / 10;

/** How much of its media a track plays. */
const usedOn = ({ tracks }: DezuDezuruTimeline, key = ''): number =>
  (tracks[key] ?? []).reduce((sum, { duration, speed }) => sum + finite(duration) * finite(speed, 1), 0);

const idsOf = (timeline: DezuDezuruTimeline): Set<string> =>
  new Set(allClips(timeline).map(({ clip }) => String(clip.id)));
