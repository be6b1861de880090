// In a browser the work on a node is told by its data alone: its progress, its state and its views are noted in the project's
// records too, once the stored canvas shows them. The desktop keeps these records itself.
import { messageOf } from '../../config/contracts/failure.ts';
import { clone, equalJson, type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { pause } from '../persistence/pause.ts';

export interface NodeDataChange {
  readonly projectId: string;
  readonly nodeId: string;
  readonly nodeType: string;
  readonly partial: JsonObject;
}

export type LifecycleResult = { ok: true; revision: number } | { ok: false; error: string };

/**
 * The changes of one node that wait or are being written. The version rises with each change, the
 * update holds all of them merged, and the running promise is shared by the callers, who read the
 * last result after it.
 */
interface PendingChange {
  version: number;
  update: NodeDataChange;
  running?: Promise<void>;
  lastResult?: LifecycleResult;
}

/**
 * These fields lead to the asset record and those of the next list to the task record; a change
 * with fields from both writes both.
 */
const VIEWS = ['frontViewUrl', 'sideViewUrl', 'backViewUrl'];
const PROGRESS = ['progress', 'status', 'finalVideoUrl'];
const REST_MS = 50;
/**
 * Forty looks with 25 ms between them give the stored canvas about one second to catch up, plus
 * the time the opens take.
 */
const LOOKS = 40;
const LOOK_MS = 25;

/**
 * The write loop recognises this result by identity, so an equal copy would not be taken for it.
 */
const SUPERSEDED: LifecycleResult = { ok: false, error: 'ASYNC_LIFECYCLE_SUPERSEDED' };
const refused = (error: string): LifecycleResult => ({ ok: false, error });
const hasAny = (partial: JsonObject, fields: readonly string[]) =>
  fields.some((field) => Object.hasOwn(partial, field));
/** What was stored comes back as another object, without the members that were absent. */
const sameData = (stored: unknown, value: unknown) =>
  Object.is(stored, value) ||
  (typeof value === 'object' && value !== null && equalJson(stored, clone(value)));
const isWeb = ({ runtimeKind }: LocalBackend) => runtimeKind === 'web-local-backend';

export function createWebAsyncLifecycle() {
  const pending = new Map<string, PendingChange>();

  /** Changes of one node that follow each other closely are noted together. Never rejects. */
  async function scheduleWebAsyncLifecyclePersistence(
    authority: LocalBackend,
    update: NodeDataChange,
  ): Promise<LifecycleResult> {
    if (!isWeb(authority)) return refused('WEB_LIFECYCLE_UNAVAILABLE');
    const key = `${update.projectId}:${update.nodeId}`;
    const entry = pending.get(key) ?? { version: 0, update };
    pending.set(key, entry);
    entry.version += 1;
    // Later fields win over earlier ones: progress 10 followed by progress 20 with slots is kept
    // as progress 20 with slots. The entry gets a new object, so an attempt that is already
    // running keeps the update it began with.
    entry.update = { ...update, partial: { ...entry.update.partial, ...update.partial } };
    // The first call starts the loop and later ones join it, which is why callers whose changes
    // were merged get the same answer. The loop works with the backend of that first call.
    entry.running ??= write(authority, key, entry);
    try {
      await entry.running;
    } catch (error) {
      return refused(messageOf(error));
    }
    return entry.lastResult ?? SUPERSEDED;
  }

  async function write(authority: LocalBackend, key: string, entry: PendingChange): Promise<void> {
    // Compares the entry itself, not just its key, so a loop acts on and removes nothing but its
    // own entry.
    const isKept = () => pending.get(key) === entry;
    try {
      await pause(REST_MS);
      while (isKept()) {
        // The version is remembered together with the update. If another change arrives during the
        // attempt, the versions differ, the result is dropped and the loop tries again with the
        // merged update, even when records were already written.
        const { version, update } = entry;
        const isCurrent = () => isKept() && entry.version === version;
        const result = await persistWebAsyncLifecycle(authority, update, isCurrent);
        if (result === SUPERSEDED || !isCurrent()) continue;
        entry.lastResult = result;
        return;
      }
    } finally {
      // Runs on failure too, so a rejected write does not leave an entry whose finished promise
      // later changes would join.
      if (isKept()) pending.delete(key);
    }
  }

  return scheduleWebAsyncLifecyclePersistence;
}

/** One attempt, for as long as it is still wanted. */
export async function persistWebAsyncLifecycle(
  authority: LocalBackend,
  { projectId, nodeId, nodeType, partial }: NodeDataChange,
  isCurrent: () => boolean,
): Promise<LifecycleResult> {
  if (!isWeb(authority) || !authority.offers('projectOpen')) return refused('WEB_LIFECYCLE_UNAVAILABLE');
  if (!hasAny(partial, [...VIEWS, ...PROGRESS])) return refused('NOT_ASYNC_LIFECYCLE');

  // Stays undefined until the change is seen in the stored canvas; then it is the revision that
  // the first write has to expect.
  let expectedRevision: number | undefined;
  for (let look = 0; look < LOOKS && expectedRevision === undefined; look += 1) {
    if (!isCurrent()) return SUPERSEDED;
    const { document, revision } = await authority.projectOpen({ projectId });
    const data = document.nodes.find(({ id }) => id === nodeId)?.data;
    // The whole change must be stored, including fields that belong to neither list. A missing
    // node counts as not shown yet, and an undefined value matches an absent field.
    const isShown =
      data && Object.entries(partial).every(([field, value]) => sameData(objectOf(data)[field], value));
    if (isShown) expectedRevision = revision;
    else await pause(LOOK_MS);
  }
  if (expectedRevision === undefined) return refused('CANONICAL_NODE_UPDATE_NOT_OBSERVED');

  if (hasAny(partial, VIEWS) && authority.offers('projectUpsertAsset')) {
    const metadata = { assetId: nodeId, nodeId, kind: nodeType, ...partial };
    const answer = await authority.projectUpsertAsset({
      projectId,
      assetId: nodeId,
      metadata,
      expectedRevision,
    });
    if (!answer.ok) return refused(answer.error || 'revision_conflict');
    // The asset write raises the revision, so the task must expect the new one: found at 5, asset
    // answered with 6, task sent with 6. If the task is then refused, the asset record stays
    // written.
    expectedRevision = answer.revision;
  }
  if (hasAny(partial, PROGRESS) && authority.offers('projectUpsertGenerationTask')) {
    // The node's id doubles as the task id, so later changes of the node go to the same record.
    const state = { taskId: nodeId, nodeId, ...partial };
    const answer = await authority.projectUpsertGenerationTask({
      projectId,
      taskId: nodeId,
      state,
      expectedRevision,
    });
    if (!answer.ok) return refused(answer.error || 'revision_conflict');
    expectedRevision = answer.revision;
  }
  return { ok: true, revision: expectedRevision };
}
