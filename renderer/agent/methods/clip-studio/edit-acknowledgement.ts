// Whether an edit was done as it was meant to be: whoever did it says what became of it, and on what its cuts rest. Both are derived
// once more from the timeline as it was, and nothing else is believed.
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  hasOnly,
  isPositiveWhole,
  isText,
  type JsonObject,
  listOf,
  pick,
} from '../../../../config/contracts/json-values.ts';
import {
  hasExactKeys,
  isDenseList,
  strictJsonEqual,
} from '../../../../config/contracts/values/plain-data.ts';
import { isPlainObject } from '../../../../config/contracts/values/plain-json.ts';
import type { ClipEditBatchResult } from './edit-batch.ts';
import {
  checkSilenceAnalysis,
  isAgentSilenceCut,
  preparedCut,
  preparedEdits,
  silenceAnalysisRequest,
} from './silence-cuts.ts';

/**
 * Two checks replay an edit and compare the reply with the replay. `verifySilenceEvidence` goes
 * through the operations in order, matches every agent silence cut with its own evidence entry and
 * returns the prepared batch. `verifySurfaceEditAck` then holds the reported outcome against a
 * given `ClipEditBatchResult`, field by field and operation by operation. Both stop at the first
 * mismatch by throwing INVALID_SURFACE_ACK, so a returned value means that no check failed.
 * Revision, ledger id and history reference cannot be derived from the replay, which is why they
 * are what `EditProof` hands on.
 */
export interface EditProof {
  readonly revision: number;
  readonly ledgerId: number;
  readonly historyRef: string;
}

const SETTINGS = ['thresholdDb', 'minSilenceSec', 'padSec'];
const EVIDENCE = ['index', 'clipId', 'path', 'cropStart', 'cropEnd', 'duration', ...SETTINGS, 'ranges'];
const PROOF = ['revision', 'ledgerId', 'historyRef'];
const ANSWER = [
  ...['ok', 'validateOnly', 'applied', 'nonUndoable', 'failed', 'rolledBack', 'results', 'summary'],
  ...['affectedClipIds', 'note', ...PROOF],
];
const SUMMARY = ['projectName', 'durationSec', 'trackCount', 'clipCount', 'mediaCount', 'playheadSec'];
/**
 * `error` is left out on purpose of the match: a result that carries one is refused by `hasOnly`,
 * even if it also says `ok: true`.
 */
const RESULT = ['index', 'type', 'ok', 'detail', 'affectedClipIds', 'mediaId'];
/**
 * One letter or digit, then up to 255 more characters, so 256 at most. `node:a-1` passes; an id
 * with a space or a slash, or one that begins with a dash, does not.
 */
const IDENTIFIER = /^[A-Za-z0-9][\w.:-]{0,255}$/;

/**
 * The `asserts` signature lets the compiler narrow what was checked, so the lines after a call can
 * use the value without casts. That works only as long as the function keeps its explicit
 * signature.
 */
function require(isSound: boolean, text: string): asserts isSound {
  if (!isSound) throw failure('INVALID_SURFACE_ACK', { text: `INVALID_SURFACE_ACK: ${text}` });
}

const isIdentifier = (value: unknown): boolean => isText(value) && IDENTIFIER.test(value);

/** The batch as it was carried out, with the cuts that the evidence speaks for. */
export function verifySilenceEvidence(
  document: CanvasDocument,
  nodeId: string,
  operations: readonly JsonObject[],
  evidence: unknown,
  seed: string,
): readonly JsonObject[] {
  require(Array.isArray(evidence), 'silence evidence must be an array');
  const edits = preparedEdits(document, seed);
  // Counts the evidence entries taken so far. Entries stand in the order of the cuts, not of the
  // operations: with cuts at operations 1 and 4, `evidence[0]` must say index 1 and `evidence[1]`
  // index 4.
  let used = 0;
  for (const [index, operation] of operations.entries()) {
    let next = operation;
    if (isAgentSilenceCut(operation)) {
      const entry: unknown = evidence[used];
      const name = `silence evidence[${used}]`;
      require(hasExactKeys(entry, EVIDENCE, EVIDENCE) &&
        entry.index === index, `${name} does not match operation ${index}`);
      // The request is built from the document as the replay has it at this point, not from the
      // one passed in, because an earlier operation of the batch may have changed the clip that is
      // to be cut.
      const { clip, request } = silenceAnalysisRequest(edits.document(), nodeId, operation);
      const { videoUrl, cropStart, cropEnd, duration } = request;
      const source = { clipId: clip.id, path: videoUrl, cropStart, cropEnd, duration };
      require(strictJsonEqual(pick(entry, Object.keys(source)), source), `${name} targets another source`);
      const ranges = heardRanges(entry, request);
      require(ranges !== undefined, `${name} does not match the requested analysis`);
      // From here on the cut carries the ranges that were checked against the request, in place of
      // the bare operation.
      next = preparedCut(operation, String(clip.id), ranges);
      used += 1;
    }
    // `add` answers undefined when the operation went through. It has to run for every operation,
    // cuts or not, since the next cut is looked up in what the earlier ones left.
    require(edits.add(next) === undefined, `operation ${index} cannot be reproduced`);
  }
  // Too few entries already fail inside the loop, where the missing entry has no matching keys;
  // this catches those left over.
  require(used === evidence.length, 'silence evidence contains extra entries');
  return edits.prepared;
}

function heardRanges(entry: JsonObject, request: Parameters<typeof checkSilenceAnalysis>[1]) {
  // A throw from the analysis check becomes undefined, so that the caller can refuse with its own
  // error code and the name of the entry.
  try {
    return checkSilenceAnalysis(pick(entry, ['path', ...SETTINGS, 'ranges']), request);
  } catch {
    return undefined;
  }
}

/** Against what the same batch makes here. */
export function verifySurfaceEditAck(
  acknowledgement: unknown,
  canonical: ClipEditBatchResult,
  revisionBefore: number | undefined,
): EditProof {
  require(isPlainObject(acknowledgement), 'project.edit result must be a plain object');
  const { ok, validateOnly, applied, failed, rolledBack, results, summary } = acknowledgement;
  const { revision, ledgerId, historyRef, nonUndoable, affectedClipIds } = acknowledgement;
  require(hasOnly(acknowledgement, ANSWER), 'project.edit result contains unknown fields');
  const isWhole =
    ok === true &&
    validateOnly === false &&
    applied === canonical.results.length &&
    failed === 0 &&
    rolledBack === false;
  require(isWhole, 'project.edit terminal counts do not match the approved batch');
  // Without a usable earlier revision there is nothing to compare with, and any positive whole one
  // will do. Otherwise it must have grown: after 7, a 7 is stale and an 8 passes.
  const isLater = !Number.isSafeInteger(revisionBefore) || Number(revision) > revisionBefore!;
  require(isPositiveWhole(revision) && isLater, 'canonical revision is missing or stale');
  // The reference must be spelled from the very same ledger id: 12 goes only with
  // `project-ledger:12`.
  require(isPositiveWhole(ledgerId) &&
    historyRef === `project-ledger:${ledgerId}`, 'canonical ledger/history evidence is invalid');
  require(Array.isArray(nonUndoable) &&
    strictJsonEqual(nonUndoable, canonical.nonUndoable), 'nonUndoable differs from the approved batch');
  require(isPlainObject(summary), 'summary is invalid');
  require(hasExactKeys(summary, SUMMARY, SUMMARY) &&
    strictJsonEqual(summary, canonical.summary), 'summary differs from the approved canonical projection');
  // Equal lengths are settled before the loop, as `requireResult` reads the expected entry at the
  // same index without asking whether there is one.
  require(Array.isArray(results) &&
    results.length === canonical.results.length, 'results do not cover every operation');
  for (const [index, result] of listOf(results).entries()) requireResult(result, index, canonical);
  require(strictJsonEqual(
    affectedClipIds,
    canonical.affectedClipIds,
  ), 'affectedClipIds differs from the approved canonical result');
  return { revision, ledgerId, historyRef: `project-ledger:${ledgerId}` };
}

function requireResult(result: unknown, index: number, { results }: ClipEditBatchResult): void {
  const name = `results[${index}]`;
  const expected = results[index]!;
  require(isPlainObject(result), `${name} is invalid`);
  const { type, ok, mediaId, affectedClipIds } = result;
  const isOwn = hasOnly(result, RESULT) && result.index === index && type === expected.type && ok === true;
  require(isOwn, `${name} does not match the approved operation`);
  // Editors of others name their clips as they like: those are known.
  const known = [expected.mediaId, ...(expected.affectedClipIds ?? [])];
  // An id that breaks the pattern still passes if the expected result of this operation has it
  // too.
  const isNamed = (id: unknown) => isIdentifier(id) || known.includes(id as string);
  require(mediaId === undefined || isNamed(mediaId), `${name}.mediaId is invalid`);
  require(affectedClipIds === undefined ||
    (isDenseList(affectedClipIds) && affectedClipIds.every(isNamed)), `${name}.affectedClipIds is invalid`);
  // This comparison decides; the checks before it are there to say more exactly which part is
  // wrong.
  require(strictJsonEqual(result, expected), `${name} differs from the approved canonical result`);
}
