// Reads the records of turns and actions.

import { boundedAdaptationIdentity } from '../../../config/contracts/agents/adaptation-identity.ts';
import type { RunWriteAnswer } from '../../../config/contracts/agents/run-records.ts';
import {
  isAbsentOr,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isText,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { reloadIfStale } from '../database/database-image.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import type { StoredRecord } from './controllers/controller-objects.ts';
import { hydrateAgentRun } from './controllers/controller-storage.ts';
import {
  controllerReadbackRecovery,
  controllerRunPlan,
  withVerifierRecoverySource,
} from './controllers/recovery-hints.ts';

/** What the rules make of a write: the record to store, or the answer of a write that came twice. */
export type JudgedWrite = { store: JsonObject } | { answer: RunWriteAnswer };

/**
 * Conditions that are given must all hold, and those left out don't restrict anything. Without a
 * single one, the latest runs of all kinds are listed.
 */
export interface RunQuery {
  limit?: number;
  kind?: string;
  requestId?: string;
  /**
   * Looked up on the record itself, while the thread of an action is looked up in its identity.
   */
  threadKey?: string;
  actionThreadKey?: string;
  callIds?: readonly string[];
  /** Without reading the records themselves. */
  summary?: unknown;
}

const MAX_KEY = 240;
const MAX_CALLS = 50;
const KINDS = ['agent-controller', 'provider-request', 'agent-action'];

interface RunRow {
  request_id: string;
  run_json: string;
}

/** Of each project, the runs that are at work: their next step would read every earlier one again. */
const lately = new WeakMap<ProjectStore, Map<string, { content: string; run: unknown }>>();
/**
 * Counted for each project. The weak map lets go of a project's runs together with its store.
 */
const MAX_LATELY = 8;

/**
 * Makes sure of the snapshot before it reads, which the function below leaves to its caller. A run
 * that doesn't exist is answered as null.
 */
export function getAgentRun(store: ProjectStore, requestId: unknown): unknown {
  requireSnapshot(store);
  if (!isNonBlank(requestId)) throw new Error('agent_run_identity_invalid');
  return withVerifierRecoverySource(storedRun(store, requestId) ?? null);
}

/** Without what is only added for readers. The caller has looked whether the database is the newest. */
export function storedRun(store: ProjectStore, requestId: string): unknown {
  // The row is read even for a remembered run, as only its content tells whether that memory still
  // holds.
  const row = rowOf(store, requestId);
  if (!row) return undefined;
  const known = lately.get(store)?.get(requestId);
  // What is remembered saves putting the run together again. A run read here isn't remembered:
  // only a write does that.
  return known && known.content === contentOf(row) ? known.run : readRun(store, row);
}

const rowOf = ({ image }: ProjectStore, requestId: string): RunRow | undefined =>
  image.db.get<RunRow>('SELECT request_id, run_json FROM agent_runs WHERE request_id = ?', requestId);

/**
 * Works in two stages: the column is resolved through the payload files, then the run is completed
 * from the database.
 */
const readRun = ({ payloadFiles, image, projectId }: ProjectStore, { run_json }: RunRow): unknown =>
  hydrateAgentRun(image.db, payloadFiles.read(run_json), projectId);

/** Two rows with the same state and as many steps stand for the same run, whatever was counted meanwhile. */
function contentOf({ run_json }: RunRow): string {
  const { stateHash, eventCount, toolCount } = objectOf(
    (JSON.parse(run_json) as StoredRecord).controllerStorage,
  );
  // A hash "abc" with 12 events and 3 tools gives "abc,12,3". One more event changes the text, and
  // the remembered run is passed over.
  return [stateHash, eventCount, toolCount].join();
}

/** As it was just written. */
export function rememberRun(store: ProjectStore, run: { readonly requestId: string }): void {
  const runs = lately.get(store) ?? new Map<string, { content: string; run: unknown }>();
  lately.set(store, runs);
  // A map keeps the place of a key that is set again. Deleting it first moves the run to the end,
  // and leaves it forgotten if its row is gone.
  runs.delete(run.requestId);
  const row = rowOf(store, run.requestId);
  // The content comes from the row as stored, so that it equals what a later read will compute
  // from the same row.
  if (row) runs.set(run.requestId, { content: contentOf(row), run });
  // The first key is the run whose last write lies furthest back. Each call adds at most one, so
  // with a ninth run dropping one is enough. Reading a run doesn't renew its place.
  const [oldest] = runs.keys();
  if (runs.size > MAX_LATELY && oldest !== undefined) runs.delete(oldest);
}

export function listAgentRuns(store: ProjectStore, wanted?: unknown): unknown[] {
  // Anything that isn't an object is taken as the limit, so a bare number will do.
  const query: RunQuery = isObject(wanted) ? wanted : { limit: wanted as number };
  // A summary of identities needs only the newest database, all else a snapshot as well.
  if (query.summary === 'identity') reloadIfStale(store);
  else requireSnapshot(store);
  const { where, values } = conditionsOf(query);
  // A limit of 900 becomes 500, and a missing or broken one becomes 100. It is a number by now, so
  // it can stand in the SQL text itself.
  const limit = isWholeNumber(query.limit) ? Math.min(Math.max(query.limit, 1), 500) : 100;
  const rows = store.image.db.all<RunRow>(
    `SELECT request_id, run_json FROM agent_runs ${where} ORDER BY updated_at DESC LIMIT ${limit}`,
    ...values,
  );
  // Any other summary than that of identities also brings hints for failed controllers.
  if (query.summary) return rows.map((row) => summaryOf(store, row, query.summary === 'identity'));
  // A damaged run becomes an empty list and vanishes in the flattening, so fewer runs than the
  // limit may come back.
  return rows.flatMap((row) =>
    unlessDamaged(row, () => [withVerifierRecoverySource(readRun(store, row))], []),
  );
}

/**
 * Works from the column alone, without the payload files or the full run.
 */
function summaryOf({ image, projectId }: ProjectStore, row: RunRow, isIdentityOnly: boolean): JsonObject {
  const record = JSON.parse(row.run_json) as StoredRecord;
  const { kind, requestId, threadKey, provider, status, stage, sequence } = record;
  const identity = record.modelAdaptationIdentity;
  // An adaptation identity that is present but can't be bounded is reported as null, which sets it
  // apart from one that was never there.
  const members = {
    kind,
    requestId,
    projectId: record.projectId,
    threadKey,
    provider,
    status,
    stage,
    sequence,
    modelAdaptationIdentity: identity && (boundedAdaptationIdentity(identity, projectId) ?? null),
  };
  // The hints ask the database again for each run, so they are kept to failed controllers.
  const hasHints = kind === 'agent-controller' && status === 'failed' && !isIdentityOnly;
  // A function and not a value, so that it runs inside the guard. If it fails, the run is still
  // listed, only without hints.
  const hints = (): JsonObject => ({
    readbackRecovery: controllerReadbackRecovery(image.db, record),
    plan: controllerRunPlan(image.db, record),
  });
  return withoutAbsent({ ...members, ...(hasHints && unlessDamaged(row, hints, {})) });
}

/** One run that can't be read hides none of the others. */
function unlessDamaged<Answer>({ request_id }: RunRow, read: () => Answer, otherwise: Answer): Answer {
  try {
    return read();
  } catch (error) {
    // The id goes into the warning because the answer itself shows nothing of the damage.
    console.warn('[projects] a run of an agent can no longer be read', request_id, error);
    return otherwise;
  }
}

/**
 * Checks every member before any SQL is built. The values are bound and never written into the
 * text.
 */
function conditionsOf({ kind, requestId, threadKey, actionThreadKey, callIds }: RunQuery) {
  const isKey = (value: unknown) => isTextUpTo(value, MAX_KEY);
  if (kind !== undefined && !KINDS.includes(kind)) throw new Error('agent_run_kind_invalid');
  if (!isAbsentOr(requestId, isNonBlank)) throw new Error('agent_run_identity_invalid');
  // An absent key is measured as an empty text, so one length check serves both.
  if (!isAbsentOr(threadKey, isText) || ![threadKey ?? '', actionThreadKey ?? ''].every(isKey)) {
    throw new Error('agent_run_thread_invalid');
  }
  // An empty list is refused. It would have no value to bind, its condition would be dropped
  // below, and the query would match every run.
  const areCalls =
    callIds === undefined ||
    (Array.isArray(callIds) &&
      callIds.length > 0 &&
      callIds.length <= MAX_CALLS &&
      callIds.every((id) => isNonEmptyText(id) && isKey(id)));
  if (!areCalls) throw new Error('agent_run_call_ids_invalid');
  // An array in a template is joined by commas, so two call ids give "IN (?,?)".
  const rows: [condition: string, values: readonly (string | undefined)[]][] = [
    ['request_id = ?', [requestId]],
    ["json_extract(run_json, '$.kind') = ?", [kind]],
    ["json_extract(run_json, '$.threadKey') = ?", [threadKey]],
    ["json_extract(run_json, '$.identity.threadKey') = ?", [actionThreadKey]],
    [`json_extract(run_json, '$.identity.callId') IN (${(callIds ?? []).map(() => '?')})`, callIds ?? []],
  ];
  // A condition stays if it has a value. This also drops the list of calls when none was asked
  // for.
  const given = rows.filter(([, values]) => values.some((value) => value !== undefined));
  // Conditions and values come from the same rows in the same order, which keeps each placeholder
  // with its value. A kind and two call ids give two conditions joined by AND, and three values.
  return {
    where: given.length > 0 ? `WHERE ${given.map(([condition]) => condition).join(' AND ')}` : '',
    values: given.flatMap(([, values]) => values as string[]),
  };
}
