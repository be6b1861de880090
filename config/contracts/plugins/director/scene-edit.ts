// A batch of operations on a scene: it applies whole, or not at all.
import { clone, equalJson, isObject, isText, type JsonObject } from '../../json-values.ts';
import { sha256Hex } from '../../values/sha256.ts';
import { primaryCameraCampath } from './camera-paths.ts';
import { type OperationContext, SCENE_OPERATIONS, type WorkingScene } from './operations.ts';
import {
  DirectorError,
  type DirectorScene,
  type DirectorSceneSummary,
  PRIMARY_CAMERA,
  summaryOf,
} from './scene.ts';

/**
 * One entry for each operation that was tried, so a batch that fails at its third operation gives
 * three entries and those after it give none. The open index signature lets an operation add
 * fields of its own, because its whole return value is spread into the entry.
 */
export interface SceneOperationResult {
  readonly index: number;
  readonly type: string;
  readonly ok: boolean;
  readonly code?: string;
  readonly detail?: string;
  readonly candidates?: readonly string[];
  readonly id?: string;
  readonly [more: string]: unknown;
}

/**
 * After a failure, data is the very object that was passed in, affectedIds is empty, and the last
 * result tells what went wrong.
 */
export interface SceneBatch {
  readonly ok: boolean;
  readonly data: DirectorScene;
  readonly results: readonly SceneOperationResult[];
  readonly affectedIds: readonly string[];
}

/**
 * failed is 0 or 1, because a batch stops at its first failure. applied is the number of
 * operations after a real run, and 0 after a trial run or a refusal.
 */
export interface SceneEditResult {
  readonly ok: boolean;
  readonly validateOnly: boolean;
  readonly applied: number;
  readonly failed: number;
  readonly rolledBack: false;
  readonly results: readonly SceneOperationResult[];
  readonly affectedIds: readonly string[];
  readonly summary: DirectorSceneSummary;
  /**
   * The revision of the document returned beside this result: the old one, or 0 if it had none,
   * unless the batch was applied.
   */
  readonly revision: number;
  readonly note?: string;
}

/** The stage as a canvas shows it: its card is a node of this type, and the node's data is the scene. */
export interface SceneDocument {
  readonly nodes: readonly { readonly id: string; readonly type: string; readonly data: object }[];
  /** The revision that the document belongs to. */
  readonly lastModified?: number;
}

export const STAGE_NODE = 'director_stage';
const MOST_OPERATIONS = 50;
/**
 * Limits two separate lists: the operationHistory kept in the scene, and the undo entries of
 * pushHistory.
 */
const MOST_HISTORY = 100;
/**
 * Only these top-level fields may hold a "$" reference; in other fields such text is passed on as
 * it stands.
 */
const NAMED = ['id', 'targetId', 'lookAtTarget', 'pathId', 'motionId'] as const;

const stageOf = (document: SceneDocument) => document.nodes.find(({ type }) => type === STAGE_NODE);
const sceneOf = (document: SceneDocument) => stageOf(document)?.data as DirectorScene | undefined;
const isBatch = (operations: unknown): operations is unknown[] =>
  Array.isArray(operations) && operations.length >= 1 && operations.length <= MOST_OPERATIONS;
/**
 * '?' marks an operation without a usable type. runSceneOperations tests for that mark, so the two
 * must stay in step.
 */
const typeOf = (operation: unknown): string =>
  isObject(operation) && isText(operation.type) ? operation.type : '?';

/**
 * Fills in each list that a scene may lack, so that operations can search and extend them without
 * checking first. contentOf relies on this too: a missing list and an empty one come out alike.
 */
function workingCopy(data: DirectorScene): WorkingScene {
  // The optional fields are taken out before the spread, so a field present but null or undefined
  // gets its default as well. Spreading the scene over a set of defaults would let such a value
  // win.
  const {
    models,
    cameras,
    codeModels,
    camPaths,
    camTimeline,
    customMotions,
    characterGroups,
    environment,
    ...scene
  } = clone(data);
  return {
    ...scene,
    models: models ?? [],
    cameras: cameras ?? [],
    codeModels: codeModels ?? [],
    camPaths: camPaths ?? [],
    camTimeline: camTimeline ?? { tracks: [] },
    customMotions: customMotions ?? [],
    characterGroups: characterGroups ?? [],
    environment: environment ?? {},
  };
}

/** A trial run and the run itself give the same ids: they come of the scene and of what is asked, not of the hour. */
function idsFor(
  data: DirectorScene,
  operations: readonly unknown[],
  nodeId: string,
): (kind: string) => string {
  // The length of operationHistory is part of the seed: with 3 entries and later with 4, the same
  // batch gets different ids.
  const seed = JSON.stringify([
    nodeId,
    data.operationHistory?.length ?? 0,
    data.actors.length,
    data.props.length,
    operations,
  ]);
  // One counter serves all kinds within a batch and follows the digest directly: with digest
  // 0123456789, the first call for "a" gives a_01234567891 and the next for "b" gives
  // b_01234567892.
  const digest = sha256Hex(seed).slice(0, 10);
  let count = 0;
  return (kind) => {
    count += 1;
    return `${kind}_${digest}${count}`;
  };
}

/** "$2" means what the third operation of the batch has made. */
function withResults(operation: JsonObject, ids: readonly (string | null)[]): JsonObject {
  const named = NAMED.filter(
    (name) => isText(operation[name]) && (operation[name] as string).startsWith('$'),
  );
  if (named.length === 0) return operation;
  const resolved = named.map((name) => {
    // "$2" becomes 2 and reads ids[2]. The list holds only operations already done, so a reference
    // to the operation itself or to a later one finds nothing, as does "$x", which turns into NaN.
    // An earlier operation that made no id has null there and is refused too.
    const id = ids[Number((operation[name] as string).slice(1))];
    if (!id) throw new DirectorError('INVALID_REFERENCE', `${operation[name]} names no earlier result`);
    return [name, id];
  });
  // A new object, so the caller's operation keeps its "$" text; idsFor and the operation history
  // work from the operations as they were asked.
  return { ...operation, ...Object.fromEntries(resolved) };
}

export function runSceneOperations(
  data: DirectorScene,
  operations: readonly unknown[],
  nodeId: string,
): SceneBatch {
  const scene = workingCopy(data);
  // set_camera counts even without an id, since it then means the main camera.
  const touchesCamera = operations.some(
    (operation) =>
      isObject(operation) &&
      (operation.type === 'set_camera' || [operation.id, operation.targetId].includes(PRIMARY_CAMERA)),
  );
  // A scene may describe its main camera only by cameraPos, cameraTarget and fov. An entry is
  // built from these and put first, so that operations find it by id like any other camera.
  // Batches that leave the main camera alone do not add it.
  if (touchesCamera && !scene.cameras.some(({ id }) => id === PRIMARY_CAMERA)) {
    const { cameraPos: position, cameraTarget: lookAt, fov } = scene;
    scene.cameras = [
      { id: PRIMARY_CAMERA, label: '主摄像机', position, lookAt, cameraRotation: [0, 0, 0], fov },
      ...scene.cameras,
    ];
  }
  // One context for the whole batch: each operation sees what the earlier ones changed, and newId
  // goes on counting.
  const context: OperationContext = { scene, newId: idsFor(data, operations, nodeId) };
  const results: SceneOperationResult[] = [];
  const ids: (string | null)[] = [];
  const affected = new Set<string>();
  for (const [index, operation] of operations.entries()) {
    const type = typeOf(operation);
    try {
      if (!isObject(operation) || type === '?') {
        throw new DirectorError('INVALID_PARAMS', 'operation must be an object with type');
      }
      // The own-property check keeps a type such as "constructor" from finding a member inherited
      // from Object.prototype; it is reported as unknown instead.
      const apply = Object.hasOwn(SCENE_OPERATIONS, type) ? SCENE_OPERATIONS[type] : undefined;
      if (!apply) {
        const known = Object.keys(SCENE_OPERATIONS).join(', ');
        throw new DirectorError('UNKNOWN_OPERATION', `unknown operation ${type}; known are ${known}`);
      }
      const made = apply(context, withResults(operation, ids));
      // null holds the place of an operation that made nothing. Without it the later ids would
      // move up and "$2" would name the wrong result.
      ids.push(made.id ?? null);
      // These are the ids as asked, before references were resolved. A "$0" can be skipped because
      // the id it stands for was added when its own operation ran.
      for (const id of [made.id, operation.id, operation.targetId]) {
        if (isText(id) && !id.startsWith('$')) affected.add(id);
      }
      // The operation's fields come last, so a detail of its own replaces 'valid'.
      results.push({ index, type, ok: true, detail: 'valid', ...made });
    } catch (error) {
      // Only a DirectorError carries a code and candidates for the caller; whatever else is thrown
      // is reported as ACTION_FAILED with its message.
      const isOwn = error instanceof DirectorError;
      const { message } = error as Error;
      results.push({
        index,
        type,
        ok: false,
        code: isOwn ? error.code : 'ACTION_FAILED',
        detail: message,
        ...(isOwn && error.candidates && { candidates: error.candidates }),
      });
      // The working copy, perhaps half changed, is dropped here, and the scene that came in is
      // handed back.
      return { ok: false, data, results, affectedIds: [] };
    }
  }
  return { ok: true, data: scene, results, affectedIds: [...affected] };
}

const MISSING = '当前画布没有 Director Stage 节点';
const COUNT = 'scene operations 必须包含 1–50 项';

export function applySceneOperations<Document extends SceneDocument>(
  document: Document,
  operations: unknown,
  revisions: { before?: number; after?: number } = {},
): Document {
  // Unlike sceneEditBatch, this function throws on a missing stage, a bad batch or a failed
  // operation. On success it returns a new document and leaves the other nodes as the same
  // objects.
  const stage = stageOf(document);
  if (!stage) throw new Error(MISSING);
  if (!isBatch(operations)) throw new Error(COUNT);
  const batch = runSceneOperations(stage.data as DirectorScene, operations, stage.id);
  const failed = batch.results.find(({ ok }) => !ok);
  if (failed) throw new Error(`${failed.code}: ${failed.detail}`);
  // Read once, so that createdAt, lastModified and, unless the caller gives another number,
  // afterRevision all agree.
  const now = Date.now();
  const { sceneHistory: _, ...scene } = batch.data;
  // Worked out after the operations have run, so that compiledDsl follows the cameras and paths as
  // they are now.
  const { fov, dsl } = primaryCameraCampath(scene);
  const entry = {
    id: `scene_tx_${now.toString(36)}${Math.random().toString(36).slice(2, 8)}`,
    createdAt: now,
    beforeRevision: revisions.before ?? document.lastModified,
    afterRevision: revisions.after ?? now,
    summary: operations.map(typeOf).join(', '),
    operations: clone(operations),
  };
  // The scene's own fov goes before the derived one. A 101st history entry pushes out the oldest.
  const data = {
    ...scene,
    compiledDsl: dsl,
    fov: scene.fov ?? fov,
    operationHistory: [...(scene.operationHistory ?? []), entry].slice(-MOST_HISTORY),
  };
  // Compared by identity, so only the node that stageOf found is replaced.
  const nodes = document.nodes.map((node) => (node === stage ? { ...node, data } : node));
  return { ...document, nodes, lastModified: now };
}

export interface SceneEditOptions {
  validateOnly?: boolean;
  description?: string | undefined;
  requireDescription?: boolean;
  revisionAfterApply?: number | undefined;
}

export function sceneEditBatch<Document extends SceneDocument>(
  document: Document,
  operations: unknown,
  {
    validateOnly = false,
    description,
    requireDescription = false,
    revisionAfterApply,
  }: SceneEditOptions = {},
): { document: Document; result: SceneEditResult } {
  // May be undefined when there is no stage; summaryOf then counts zeros, which lets the refusals
  // below share one shape.
  const before = sceneOf(document);
  const revision = document.lastModified ?? 0;
  const told = { validateOnly, rolledBack: false as const };
  const unchanged = { ...told, applied: 0, affectedIds: [], summary: summaryOf(before), revision };
  const fail = (results: readonly SceneOperationResult[], note: string) => ({
    document,
    result: { ...unchanged, ok: false, failed: 1, results, note },
  });
  const refuse = (detail: string, code = 'INVALID_PARAMS', type = '?', note = UNCHANGED) =>
    fail([{ index: 0, type, ok: false, code, detail }], note);
  if (requireDescription && !description?.trim()) return refuse('description is required');
  const stage = stageOf(document);
  if (!stage) return refuse('Director Stage surface is required');
  if (!isBatch(operations)) return refuse('operations must contain 1-50 items');
  // A trial run comes before anything is applied. applySceneOperations then runs the same
  // operations again on the same scene, and the results reported are those of the trial, which
  // holds because idsFor gives both runs the same ids.
  const batch = runSceneOperations(stage.data as DirectorScene, operations, stage.id);
  const { results, affectedIds } = batch;
  if (!batch.ok) return fail(results, UNCHANGED);
  const done = { ...told, ok: true, failed: 0, results, affectedIds };
  // The summary shows the scene as it would become, while the document and its revision stay as
  // they are.
  if (validateOnly) {
    return { document, result: { ...done, applied: 0, summary: summaryOf(batch.data), revision } };
  }
  try {
    // Without revisionAfterApply the object stays empty and applySceneOperations takes its own
    // defaults.
    const revisions = revisionAfterApply === undefined ? {} : { before: revision, after: revisionAfterApply };
    const next = applySceneOperations(document, operations, revisions);
    const summary = summaryOf(sceneOf(next));
    return {
      document: next,
      result: { ...done, applied: operations.length, summary, revision: next.lastModified ?? revision },
    };
  } catch (error) {
    // Applying does more than the trial, such as working out the camera path, so it can still
    // throw. The fault is then put on index 0 with the type of the first operation, and the old
    // document is returned.
    const { message } = error as Error;
    return refuse(message, 'ACTION_FAILED', typeOf(operations[0]), message);
  }
}

/**
 * Declared below its use, which works because sceneEditBatch reads it only when called, after the
 * module has been evaluated.
 */
const UNCHANGED = 'Validation failed; the scene was not changed.';

export interface SceneHistory {
  /** Of the entry that was applied last; -1 when there is none. */
  readonly cursor: number;
  readonly entries: readonly SceneStep[];
}

export interface SceneStep {
  readonly before: DirectorScene;
  readonly after: DirectorScene;
  readonly description?: string;
  readonly byAgent?: boolean;
}

export const EMPTY_HISTORY: SceneHistory = { cursor: -1, entries: [] };
const MOST_STEPS = 20;

/** Whoever edits after an undo takes another way: what lay ahead is gone. */
export function pushHistory({ cursor, entries }: SceneHistory, entry: SceneStep): SceneHistory {
  // A list that the scene had not yet is an empty one, or what was put into it would outlast the undo.
  const before = workingCopy(entry.before);
  // With four entries and the cursor at 1, entries 0 and 1 stay, the new one follows, and the
  // cursor becomes 2. At cursor -1 nothing old is kept.
  const kept = [...entries.slice(0, cursor + 1), { ...entry, before }].slice(-MOST_HISTORY);
  return { cursor: kept.length - 1, entries: kept };
}

/** The steps from where the scene stands now: the canvas may have gone back or forward since. Another scene has none. */
export function historyAt({ cursor, entries }: SceneHistory, scene: DirectorScene): SceneHistory {
  const shown = contentOf(scene);
  const isShown = (at: number) => {
    // Place -1 is the scene before the first entry; every other place is the scene after its
    // entry.
    const known = at < 0 ? entries[0]?.before : entries[at]?.after;
    return known !== undefined && equalJson(contentOf(known), shown);
  };
  // The stored cursor is tried first, because the same content can occur twice: after A to B and B
  // to A, scene A fits both 1 and -1, and cursor 1 has to stay.
  const place = [cursor, -1, ...entries.keys()].find(isShown);
  return place === undefined ? EMPTY_HISTORY : { cursor: place, entries };
}

/** Without what is written down beside it. */
function contentOf(scene: DirectorScene) {
  // These three change without the stage looking different, so comparing them would keep historyAt
  // from recognising a scene.
  const { operationHistory: _, compiledDsl: __, sceneHistory: ___, ...content } = workingCopy(scene);
  return content;
}

export interface SceneHistoryResult {
  readonly ok: true;
  readonly action: 'undo' | 'redo';
  readonly stepsTaken: number;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly undoDepth: number;
  readonly redoDepth: number;
  /** Why there were fewer steps than wanted. */
  readonly note?: string;
}

const OF_USER =
  'the user has changed the stage himself there: only he takes that back or does it again, with the buttons of the stage';

/** An agent steps over nothing that its user has done. */
export function stepSceneHistory(
  data: DirectorScene,
  action: 'undo' | 'redo',
  steps: unknown = 1,
  history: SceneHistory = EMPTY_HISTORY,
  isForAgent = false,
): { data: DirectorScene; history: SceneHistory; result: SceneHistoryResult } {
  if (!Number.isInteger(steps) || (steps as number) < 1 || (steps as number) > MOST_STEPS) {
    throw new Error('steps 必须是 1–20 的正整数');
  }
  const { entries } = history;
  let { cursor } = history;
  let restored: DirectorScene | undefined;
  let stepsTaken = 0;
  let isOfUser = false;
  while (stepsTaken < (steps as number)) {
    // Undo takes the entry at the cursor, redo the one after it. Past either end there is no entry
    // and the loop stops, so fewer steps than asked is no error.
    const entry = entries[action === 'undo' ? cursor : cursor + 1];
    // An entry without byAgent counts as the user's.
    isOfUser = isForAgent && entry !== undefined && entry.byAgent !== true;
    if (!entry || isOfUser) break;
    restored = action === 'undo' ? entry.before : entry.after;
    cursor += action === 'undo' ? -1 : 1;
    stepsTaken += 1;
  }
  // The restored scene is laid over the present one, so a field that it lacks keeps its present
  // value. That is why pushHistory fills the lists of before. With no step taken, only
  // sceneHistory is removed.
  const { sceneHistory: _, ...next } = { ...data, ...(restored && clone(restored)) };
  // With three entries and the cursor at 0, two steps can be redone and one undone.
  const redoDepth = entries.length - cursor - 1;
  const result = { ok: true as const, action, stepsTaken, canUndo: cursor >= 0, canRedo: redoDepth > 0 };
  return {
    data: next,
    history: { cursor, entries },
    result: { ...result, undoDepth: cursor + 1, redoDepth, ...(isOfUser && { note: OF_USER }) },
  };
}
