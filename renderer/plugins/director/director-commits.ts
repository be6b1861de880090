// How a change of the stage is stored: checked first, written whole, and kept for the way back. Agents get the proof of it.
import { clone, isText, type JsonObject, listOf, textOf } from '../../../config/contracts/json-values.ts';
import { requireRunning, SurfaceAbortError } from '../../../config/contracts/plugins/director/captures.ts';
import { type CodeModelPlan, planCodeModel } from '../../../config/contracts/plugins/director/code-model.ts';
import { type DirectorScene, summaryOf } from '../../../config/contracts/plugins/director/scene.ts';
import {
  EMPTY_HISTORY,
  pushHistory,
  type SceneDocument,
  type SceneEditResult,
  type SceneHistory,
  STAGE_NODE,
  sceneEditBatch,
  stepSceneHistory,
} from '../../../config/contracts/plugins/director/scene-edit.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

/**
 * One write as it goes to the store: `data` is the whole new scene, not the operations that led to
 * it, and `expectedRevision` is the revision it was worked out on.
 */
export interface SceneCommit {
  readonly nodeId: string;
  readonly expectedRevision: number;
  readonly data: DirectorScene;
  readonly action: 'director.scene.edit' | 'director.scene.history';
  readonly summary: string;
  readonly payload: JsonObject;
}
/**
 * A refusal may bring `current`. Where that holds `data`, the callers here take it that the stored
 * scene is no longer the one they worked on.
 */
export type SceneCommitted =
  | {
      readonly ok: true;
      readonly data?: DirectorScene;
      readonly revision: number;
      readonly ledgerId: number | undefined;
    }
  | {
      readonly ok: false;
      readonly error: string;
      readonly current?: { readonly revision?: number; readonly data?: DirectorScene | undefined };
    };

/**
 * The session object is shared and only its `history` is swapped for a new value, so whoever holds
 * the same session sees the steps that a commit adds or drops.
 */
export interface DirectorEditorSession {
  history: SceneHistory;
}

/**
 * What the commits here start from. `document` and `currentRevision` have to be read at the same
 * moment, since the revision checks speak for the document beside them.
 */
export interface SceneCommitContext {
  readonly document: SceneDocument;
  readonly nodeId: string;
  readonly currentRevision: number;
  readonly signal: AbortSignal;
  readonly session: DirectorEditorSession;
  commit(request: SceneCommit): Promise<SceneCommitted>;
  acceptCommitted?(data: DirectorScene, revision: number): void;
}

const EDITED =
  'Structural scene edit committed. Visual claims require scene.snapshot and inspection of its staged JPEG.';
const GENERATED = 'Structural generation succeeded; visual quality requires capture and human inspection.';
const CONFLICT = 'revision_conflict';

/**
 * Both the id and the node type must match; a node with the right id and another type counts as
 * missing. The cast checks nothing about the shape of the data.
 */
const sceneIn = ({ nodes }: SceneDocument, nodeId: string): DirectorScene | undefined =>
  nodes.find(({ id, type }) => id === nodeId && type === STAGE_NODE)?.data as DirectorScene | undefined;
/**
 * Without a text id this gives an empty object, so the spread into a payload adds no `actionId`
 * key at all.
 */
const actionOf = ({ __agentActionId: actionId }: JsonObject): JsonObject =>
  isText(actionId) ? { actionId } : {};

/** The change stands; its caller only doesn't learn of it. */
function requireHeard(signal: AbortSignal): void {
  if (signal.aborted)
    throw new SurfaceAbortError('aborted after the write', 'SURFACE_ABORTED_AFTER_AUTHORITY_WRITE');
}

/**
 * Gives a refusal the same shape as a batch in which its one operation failed, so that callers
 * read `results` and `detail` the same way in both cases. The document goes back as it came in.
 */
export function sceneEditFailure(document: SceneDocument, code: string, detail: string) {
  const stage = document.nodes.find(({ type }) => type === STAGE_NODE);
  const result: SceneEditResult = {
    ok: false,
    validateOnly: false,
    applied: 0,
    failed: 1,
    rolledBack: false,
    results: [{ index: 0, type: '?', ok: false, code, detail }],
    affectedIds: [],
    summary: summaryOf(stage?.data as DirectorScene | undefined),
    revision: document.lastModified ?? 0,
    note: `${detail}; the scene was not changed.`,
  };
  return { document, result };
}

/**
 * `committedData` and `ledgerId` are there after a stored edit. `canonicalData` is filled only
 * where the store refused and sent along the scene it holds.
 */
export interface SceneEdited {
  readonly execution: { readonly document: SceneDocument; readonly result: SceneEditResult };
  readonly session: DirectorEditorSession;
  readonly committedData?: DirectorScene;
  readonly revision?: number;
  readonly ledgerId?: number | undefined;
  readonly canonicalData?: DirectorScene | undefined;
}

/**
 * Runs the operations on a copy of the state in memory first and writes only if the whole batch
 * went well. Refusals come back as results; an abort is thrown. The order is batch, revision,
 * abort, write, history.
 */
export async function commitSceneEdit(
  context: SceneCommitContext & { params: JsonObject },
): Promise<SceneEdited> {
  const { document, nodeId, params, currentRevision, signal, session, commit, acceptCommitted } = context;
  const { expectedRevision, description } = params;
  const isRevision = Number.isInteger(expectedRevision);
  // The batch runs before the revision is looked at, which lets a call with `validateOnly` do
  // without one. With an expected revision of 7 the batch is told 8 as the revision after it.
  const execution = sceneEditBatch(document, listOf(params.operations), {
    validateOnly: params.validateOnly === true,
    description: isText(description) ? description : undefined,
    requireDescription: true,
    revisionAfterApply: isRevision ? (expectedRevision as number) + 1 : undefined,
  });
  // A failed batch and a mere validation both end here, before anything is written and with the
  // history untouched.
  if (!execution.result.ok || execution.result.validateOnly) return { execution, session };
  const refuse = (code: string, detail: string) => ({
    execution: sceneEditFailure(document, code, detail),
    session,
  });
  if (!isRevision) return refuse('INVALID_PARAMS', 'expectedRevision is required for scene.edit writes');
  // The operations were meant for another state of the document, so they aren't tried on this one:
  // expected 0 against current 1 is a conflict.
  if (expectedRevision !== currentRevision) {
    const detail = `expected revision ${expectedRevision} does not match current revision ${currentRevision}`;
    return refuse(CONFLICT, detail);
  }
  // Nothing is written yet, so this is the last point at which an abort can simply end the call.
  // After the write, `requireHeard` reports it with a code of its own.
  requireRunning(signal, 'scene edit aborted');
  const before = sceneIn(document, nodeId);
  const data = sceneIn(execution.document, nodeId);
  // Both scenes are needed: `before` is what an undo returns to, `data` is what gets written.
  if (!before || !data) {
    return refuse('INVALID_PARAMS', 'mounted Director node is missing from the surface document');
  }
  const summary = textOf(description).trim();
  const { affectedIds, results } = execution.result;
  const answer = await commit({
    nodeId,
    expectedRevision: expectedRevision as number,
    data,
    action: 'director.scene.edit',
    summary,
    payload: { operationCount: results.length, affectedIds, ...actionOf(params) },
  });
  if (!answer.ok) {
    const { current } = answer;
    // The recorded steps belong to a scene that is no longer the stored one; undoing them would
    // overwrite what is there now. A refusal without a scene leaves the history as it is.
    if (current?.data) session.history = EMPTY_HISTORY;
    // Only a conflict keeps its code. Other errors go under `ACTION_FAILED`, with the store's own
    // word for them in `detail`.
    const failed = refuse(answer.error === CONFLICT ? CONFLICT : 'ACTION_FAILED', answer.error);
    return { ...failed, canonicalData: current?.data, revision: current?.revision ?? currentRevision };
  }
  const { revision, ledgerId } = answer;
  // If the store answers with its own reading of the scene, that one goes into the history and to
  // the caller, so the end of the step matches what is stored.
  const committedData = answer.data ?? data;
  const byAgent = isText(params.__agentActionId);
  const step = { before, after: committedData, description: summary, byAgent };
  // History and shown scene are brought up to date before the abort is looked at. The other way
  // round, an aborted call would leave a stored change that nobody could undo.
  session.history = pushHistory(session.history, step);
  acceptCommitted?.(committedData, revision);
  requireHeard(signal);
  // The store's revision replaces the predicted one. If someone else's write came in between, an
  // edit made on revision 1 predicts 2 while the store answers 3.
  const result = { ...execution.result, revision, note: EDITED };
  return { execution: { ...execution, result }, session, committedData, revision, ledgerId };
}

/**
 * Undo and redo are writes like any other: the scene of the wanted step is stored whole on the
 * current revision, and the history moves only once the store has taken it.
 */
export async function commitSceneHistory(
  context: SceneCommitContext & { action: 'undo' | 'redo'; steps?: unknown; actionId?: unknown },
) {
  const {
    document,
    nodeId,
    action,
    steps = 1,
    currentRevision,
    signal,
    session,
    commit,
    acceptCommitted,
  } = context;
  const scene = sceneIn(document, nodeId);
  if (!scene) throw new Error('mounted Director node is missing');
  const isForAgent = isText(context.actionId);
  // Works out the step without touching the session; `history` is the new position, held back
  // until the write stands. `isForAgent` lets the step function tell an agent's call from the
  // user's.
  const { data, history, result } = stepSceneHistory(scene, action, steps, session.history, isForAgent);
  const { stepsTaken } = result;
  // With no step to take nothing is written and the revision stays. Only a `note` turns this into
  // an error; an empty history is an ordinary answer with `stepsTaken` 0.
  if (stepsTaken === 0) {
    return {
      ...result,
      summary: summaryOf(scene),
      data: scene,
      history,
      revision: currentRevision,
      committed: false as const,
      ...(result.note && { error: 'SCENE_HISTORY_OF_USER' }),
    };
  }
  requireRunning(signal, 'scene history aborted');
  const answer = await commit({
    nodeId,
    expectedRevision: currentRevision,
    data,
    action: 'director.scene.history',
    summary: `${action} ${stepsTaken} Director scene edit(s)`,
    payload: {
      action,
      stepsRequested: steps,
      stepsTaken,
      ...actionOf({ __agentActionId: context.actionId }),
    },
  });
  if (!answer.ok) {
    const { error, current } = answer;
    // As after a refused edit: steps of a scene that has been replaced are dropped.
    if (current?.data) session.history = EMPTY_HISTORY;
    return {
      ...result,
      summary: summaryOf(scene),
      data: current?.data ?? scene,
      history: session.history,
      revision: current?.revision ?? currentRevision,
      committed: false as const,
      error,
    };
  }
  // Had this been set before the answer, a refused write would leave the history one step away
  // from the stored scene.
  session.history = history;
  const { revision, ledgerId } = answer;
  const committed = answer.data ?? data;
  acceptCommitted?.(committed, revision);
  requireHeard(signal);
  return {
    ...result,
    summary: summaryOf(committed),
    data: committed,
    history,
    revision,
    ledgerId,
    committed: true as const,
  };
}

/**
 * `changed: false` is a success without a write: the revision is the old one and there is no
 * ledger entry to point to.
 */
export type SceneMutated =
  | { ok: true; changed: boolean; data: DirectorScene; revision: number; ledgerId?: number | undefined }
  | { ok: false; error: string; current?: unknown };

/**
 * The way for changes given as a function instead of operations. Nothing is validated here; what
 * `mutate` returns is written as it is, apart from `sceneHistory`.
 */
export async function commitSceneMutation(
  context: SceneCommitContext & {
    description: string;
    mutate(scene: DirectorScene): DirectorScene;
    actionId?: unknown;
  },
): Promise<SceneMutated> {
  const { document, nodeId, description, currentRevision, signal, session, commit, mutate, acceptCommitted } =
    context;
  const before = sceneIn(document, nodeId);
  if (!before) return { ok: false, error: 'DIRECTOR_SURFACE_NODE_MISSING' };
  // `mutate` gets a clone, so it may change its argument in place while `before` stays fit for
  // comparison and undo. `sceneHistory` is taken out and doesn't reach the store.
  const { sceneHistory: _, ...data } = mutate(clone(before));
  // Compares the text of both scenes, so the order of keys counts too. Equal scenes cost neither a
  // revision nor a step in the history.
  if (JSON.stringify(data) === JSON.stringify(before)) {
    return { ok: true, changed: false, data: before, revision: currentRevision };
  }
  requireRunning(signal, 'scene mutation aborted');
  const answer = await commit({
    nodeId,
    expectedRevision: currentRevision,
    data,
    action: 'director.scene.edit',
    summary: description,
    payload: { source: 'director.manual', ...actionOf({ __agentActionId: context.actionId }) },
  });
  if (!answer.ok) {
    const { error, current } = answer;
    if (current?.data) session.history = EMPTY_HISTORY;
    return { ok: false, error, ...(current && { current }) };
  }
  const { revision, ledgerId } = answer;
  const committed = answer.data ?? data;
  const step = { before, after: committed, description, byAgent: isText(context.actionId) };
  session.history = pushHistory(session.history, step);
  acceptCommitted?.(committed, revision);
  requireHeard(signal);
  return { ok: true, changed: true, data: committed, revision, ledgerId };
}

/**
 * Plans the model first and stores it through `commitSceneMutation`, so that it can be undone like
 * any edit.
 */
export async function generateCodeModel(
  context: SceneCommitContext & { params: JsonObject; measure(plan: CodeModelPlan): unknown },
): Promise<SceneMutated | JsonObject> {
  const { document, nodeId, params, currentRevision, measure } = context;
  const scene = sceneIn(document, nodeId);
  if (!scene) return { ok: false, error: 'DIRECTOR_SURFACE_NODE_MISSING' };
  const plan = planCodeModel(scene, params, () => `model_${randomUUID().slice(0, 8)}`);
  const { model, replaced, warnings } = plan;
  // A validation returns the plan before a revision is asked for; nothing is measured or written.
  if (params.validateOnly === true) {
    return { ok: true, validateOnly: true, data: { model, replaced, warnings }, revision: currentRevision };
  }
  const { expectedRevision } = params;
  if (!Number.isInteger(expectedRevision)) return { ok: false, error: 'INVALID_PARAMS' };
  if (expectedRevision !== currentRevision) return { ok: false, error: CONFLICT };
  const mutated = await commitSceneMutation({
    ...context,
    description: textOf(params.description) || 'Generate code model',
    actionId: params.__agentActionId,
    // A model with the same id is replaced at its place, a new one goes to the end: for ids a and
    // b, a model b gives a and the new b, a model c gives a, b, c. Both ways make a new array.
    mutate(before) {
      const models = before.codeModels ?? [];
      const at = models.findIndex(({ id }) => id === model.id);
      return { ...before, codeModels: at < 0 ? [...models, model] : models.with(at, model) };
    },
  });
  if (!mutated.ok) return mutated;
  const { id, label, parts } = model;
  // Built only after the write, because it carries the revision that the write produced.
  const output = {
    ok: true,
    id,
    label,
    replaced,
    parts: parts.map((part) => part.id),
    partDetails: parts,
    bbox: measure(plan),
    stats: { partCount: parts.length, blockoutParts: parts.filter(({ blockout }) => blockout).length },
    warnings,
    revision: mutated.revision,
    hint: GENERATED,
  };
  return { ...mutated, output };
}
