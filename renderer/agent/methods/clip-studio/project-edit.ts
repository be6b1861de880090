// An agent's edit of a timeline, from what it asks for to what the project has stored. One call writes once at most.

import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { messageOf } from '../../../../config/contracts/failure.ts';
import {
  clone,
  isBoolean,
  isNonBlank,
  isObject,
  isPositiveWhole,
  isText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { withEditorProject } from '../../../../config/contracts/plugins/clip-project/editor-project.ts';
import { randomMark } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { copyPlainJson, strictJsonEqual } from '../../../../config/contracts/values/plain-data.ts';
import { type ClipEditBatchResult, runClipEditBatch } from './edit-batch.ts';
import { prepareSilenceCuts, type SilenceAnalyser } from './silence-cuts.ts';
import { clipNodeIn, timelineIn } from './timeline-edit.ts';

/**
 * What `commit` gets to store. `data` is the timeline after the edit, not a list of changes;
 * `payload` tells which operations led to it.
 */
export interface ClipEditCommit {
  readonly nodeId: string;
  /** That the edit was made on, where it is known. */
  readonly expectedRevision: number | undefined;
  readonly data: JsonObject;
  readonly action: 'clip.project.edit';
  readonly summary: string;
  readonly payload: JsonObject;
}

/**
 * `revision` and `ledgerId` are unknown because executeClipProjectEdit checks them before it
 * believes them. On failure, `error` becomes both the code and the message of the answer.
 */
export type ClipEditCommitted =
  | { readonly ok: true; readonly revision: unknown; readonly ledgerId: unknown; readonly data: JsonObject }
  | { readonly ok: false; readonly error: string };

export interface ClipEditRequest {
  /** With the one timeline that it is about. */
  readonly document: CanvasDocument;
  readonly nodeId: string;
  /** The agent's own, and those of the host, which begin with "__". */
  readonly params: JsonObject;
  readonly signal: AbortSignal;
  readonly analyzeSilences?: SilenceAnalyser | undefined;
  /**
   * A dry run does without it. An edit that is to be stored is refused with
   * PROJECT_AUTHORITY_UNAVAILABLE where it is missing.
   */
  readonly commit?: (change: ClipEditCommit) => Promise<ClipEditCommitted>;
  readonly fallbackRevision?: number;
}

/**
 * `committedData` is there once a commit has been confirmed, so refusals and dry runs carry none.
 */
export interface ClipEditAnswer {
  readonly response: {
    readonly ok: boolean;
    readonly data?: ClipEditBatchResult;
    readonly error?: { readonly code: string; readonly message: string };
  };
  /** The timeline as the project has stored it. */
  readonly committedData?: JsonObject;
}

/**
 * "agent_a1" fits; "agent_" alone and "agent_a-b" don't.
 */
const SEED = /^agent_\w{1,80}$/;
const REJECTED = 'Dezu Dezuru surface rejected project.edit';
const EDITOR_KEY = 'clip-project';

const refused = (code: string, message: string, data?: ClipEditBatchResult): ClipEditAnswer => ({
  response: { ok: false, error: { code, message }, ...(data && { data }) },
});
const rejected = (result: ClipEditBatchResult): ClipEditAnswer =>
  refused('SURFACE_EDIT_REJECTED', result.note ?? REJECTED, result);

/**
 * Runs the batch twice on the same document: first as a trial, then, once silences have been
 * measured, for the commit. Refusals come back as answers, whereas an abort is thrown.
 */
export async function executeClipProjectEdit(request: ClipEditRequest): Promise<ClipEditAnswer> {
  const { document, nodeId, params, signal, analyzeSilences, commit, fallbackRevision } = request;
  const { description, validateOnly, __timelineIdentitySeed, __agentAuthorityRevision } = params;
  signal.throwIfAborted();
  if (!isNonBlank(description)) return refused('INVALID_PARAMS', 'project.edit description is required');
  if (validateOnly !== undefined && !isBoolean(validateOnly)) {
    return refused('INVALID_PARAMS', 'project.edit validateOnly must be boolean');
  }
  const operations = listOf(params.operations).map(objectOf);
  const isSeed = isText(__timelineIdentitySeed) && SEED.test(__timelineIdentitySeed);
  // One seed serves the trial, the preparation of the cuts and the final run, so that ids made
  // from it agree. A seed that doesn't fit the pattern is replaced by a random one, not refused.
  const seed = isSeed ? __timelineIdentitySeed : randomMark(8);
  const identity = { identitySeed: seed };
  // Faults show here, before any sound is analysed. A cut_silences passes this trial although its
  // ranges are still unknown.
  const trial = runClipEditBatch(document, operations, { validateOnly: true, ...identity });
  if (!trial.result.ok) return rejected(trial.result);
  if (validateOnly) return { response: { ok: true, data: trial.result } };

  let cuts: Awaited<ReturnType<typeof prepareSilenceCuts>>;
  try {
    cuts = await prepareSilenceCuts(document, nodeId, operations, seed, signal, analyzeSilences);
  } catch (error) {
    // An abort isn't a refusal of the edit, so it goes on to the caller as it was thrown.
    if (signal.aborted) throw error;
    const message = messageOf(error);
    const known = isObject(error) && 'result' in error ? (error.result as ClipEditBatchResult) : undefined;
    // The code is what stands before the first colon: "SILENCE_SOURCE_UNAVAILABLE: clipId has to…"
    // gives SILENCE_SOURCE_UNAVAILABLE. A message without a colon is its own code.
    return refused(message.split(':', 1)[0]!, message, known);
  }
  const { prepared, evidence } = cuts;
  // Starts from `document` again, not from the state that the preparation reached, so that
  // `result` covers the batch from its first operation. The agent's cuts have their ranges by now.
  const { document: edited, result } = runClipEditBatch(document, prepared, identity);
  if (!result.ok) return rejected(result);
  if (!commit) {
    return refused('PROJECT_AUTHORITY_UNAVAILABLE', 'timeline edit requires canonical project commit');
  }
  if (!clipNodeIn(edited, nodeId)) {
    return refused('CLIP_SURFACE_NODE_MISSING', 'Dezu Dezuru node disappeared before commit');
  }
  const whole = withEditorProject(timelineIn(document), timelineIn(edited), EDITOR_KEY);
  // As it will be read again: a text knows no -0.
  const data = clone(copyPlainJson<JsonObject>(whole));
  // The host's revision goes first. If it is no whole number, `fallbackRevision` steps in, which
  // may be undefined too.
  const expectedRevision = isWholeNumber(__agentAuthorityRevision)
    ? __agentAuthorityRevision
    : fallbackRevision;
  const committed = await commit({
    nodeId,
    expectedRevision,
    data,
    action: 'clip.project.edit',
    summary: description.trim(),
    payload: {
      operationCount: operations.length,
      operationTypes: result.results.map(({ type }) => type),
      result,
      nodeId,
      ...(isText(params.__agentActionId) && { actionId: params.__agentActionId }),
    },
  });
  if (!committed.ok) return refused(committed.error, committed.error);
  const { revision, ledgerId, data: stored } = committed;
  // Success needs both numbers and the very data that was sent. The commit has already been called
  // here, so this refusal doesn't say that nothing was stored.
  if (!isPositiveWhole(revision) || !isPositiveWhole(ledgerId) || !strictJsonEqual(stored, data)) {
    return refused(
      'PROJECT_AUTHORITY_ACK_MISMATCH',
      'canonical project transaction did not echo the exact committed timeline',
    );
  }
  // It is done, whoever has given up waiting meanwhile.
  const proof = { revision, ledgerId, historyRef: `project-ledger:${ledgerId}` };
  // Spread last in the answer, so these fields win over any of the same name in `result`.
  const told = { ...(evidence.length > 0 && { __silenceEvidence: evidence }), __authorityData: stored };
  return { response: { ok: true, data: { ...result, ...proof, ...told } }, committedData: stored };
}
