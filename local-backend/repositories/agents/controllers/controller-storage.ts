// The runs of agents in a project's database: of each a short record, its state, and a row for every step and every result.
import { hash } from 'node:crypto';
import { modelAdaptationIdentity } from '../../../../config/contracts/agents/adaptation-identity.ts';
import { type AgentControllerRun, lastEvent } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  unconsumedVerifierSupplementCandidate,
  verificationRecoveryEvidence,
} from '../../../../config/contracts/agents/verifier-supplement.ts';
import {
  isCount,
  isObject,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../../database/engine.ts';
import { createAgentControllerSchema } from '../agent-controller-schema.ts';
import {
  bounded,
  type ControllerStorage,
  putObject,
  readObject,
  type StoredRecord,
  storedRecord,
} from './controller-objects.ts';

/**
 * Written into each record by storeController and demanded back by hydrateAgentRun, so a record
 * with another schema string is refused there, not read.
 */
const SCHEMA = 'agent-controller-storage.v1';
/**
 * Table and column names are put into the SQL text from here, while values are bound. The first
 * place differs: the third event has sequence 3, the third tool result has index 2. Writing and
 * reading both take the start from this table.
 */
const HISTORIES = {
  events: { table: 'agent_controller_events', position: 'sequence', first: 1 },
  toolResults: { table: 'agent_controller_tools', position: 'result_index', first: 0 },
} as const;

/** What only the store may say of a run: no writer's word counts for it. */
export const countedDispatches = (record: StoredRecord | undefined): unknown =>
  record?.controllerStorage?.providerHttpDispatches ?? record?.providerHttpDispatches;
/**
 * The nested value wins. The flat one serves runs that inlineControllerArchives has written back
 * whole, which have no controllerStorage.
 */
export const budgetRoot = (record: StoredRecord | undefined): unknown =>
  record?.controllerStorage?.dispatchBudgetRootRequestId ?? record?.dispatchBudgetRootRequestId;

/**
 * Writes a run whose history goes on from the one that is stored. Within the caller's transaction; the caller has checked
 * what is written.
 */
export function storeController(
  db: ProjectDatabase,
  run: AgentControllerRun,
  prior: AgentControllerRun | undefined,
  now: number,
): void {
  // Comes before the first object is put, since everything after it writes to or reads from these
  // tables.
  createAgentControllerSchema(db);
  const { events, toolResults = [], ...rest } = run;
  // These two members are dropped from the state, so they neither enter its hash nor come back
  // when the run is read. Supplement data in the record is taken from the earlier record below,
  // not from the run.
  const {
    verifierRecoverySourceBinding: _,
    verifierSupplementAdmission: _admission,
    ...state
  } = rest as typeof rest & { verifierSupplementAdmission?: unknown };
  const stateHash = putObject(db, state);
  // Must be read before writeRecord replaces the row: the supplement, its history, the dispatch
  // count and the budget root are all carried over from it.
  const record = storedRecord(db, run.requestId);
  // The counts let hydrateAgentRun notice missing or surplus rows. A run without a stored record
  // starts at 0 dispatches; otherwise the stored count stands, whatever the run itself says. A
  // budget root is looked up only for a run with neither a stored root nor a prior version.
  const storage = {
    verifierSupplement: record?.controllerStorage?.verifierSupplement,
    verifierSupplementHistory: record?.controllerStorage?.verifierSupplementHistory,
    schema: SCHEMA,
    stateHash,
    eventCount: events.length,
    toolCount: toolResults.length,
    verifierRecoveryEvidenceEligible: verificationRecoveryEvidence(run),
    verifierUnconsumedEligible: unconsumedVerifierSupplementCandidate(run),
    verifierRetryRequested: events.some(({ type }) => type === 'verifier.retry.requested') || undefined,
    providerHttpDispatches: record ? countedDispatches(record) : 0,
    dispatchBudgetRootRequestId: budgetRoot(record) ?? (prior ? undefined : sourceOfBudget(db, run)),
  };
  // Repeated outside the hashed state so that a run can be listed and judged without reading its
  // objects. hydrateAgentRun compares most of them with the state again.
  const { kind, requestId, projectId, canvasId, threadKey, provider, sequence, status, stage } = run;
  writeRecord(
    db,
    requestId,
    {
      kind,
      requestId,
      projectId,
      canvasId: canvasId || undefined,
      threadKey,
      provider,
      sequence,
      status,
      stage,
      modelAdaptationIdentity: modelAdaptationIdentity(run),
      controllerStorage: withoutAbsent(storage),
    },
    now,
  );
  // Takes the full lists and adds just the tail that has no row yet, so storing the same run twice
  // adds nothing here.
  appendHistory(db, requestId, 'events', events);
  appendHistory(db, requestId, 'toolResults', toolResults);
}

/** A run that goes on for another spends of what the first of them had. */
function sourceOfBudget(db: ProjectDatabase, run: AgentControllerRun): unknown {
  // Roots don't chain: if B goes on from A and C from B, B stores A as its root, and C finds that
  // A through B's record. A source without a root is itself the root.
  if (!run.dispatchBudgetPolicy || !run.continuedFrom) return undefined;
  const source = run.continuedFrom.requestId;
  return budgetRoot(storedRecord(db, source)) ?? source;
}

/** The record alone, as after counting something in it. */
export function writeRecord(db: ProjectDatabase, requestId: string, record: JsonObject, now: number): void {
  // The upsert replaces the whole record, so a caller who changes one count has to pass all the
  // other members too.
  db.run(
    `INSERT INTO agent_runs (request_id, run_json, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (request_id) DO UPDATE SET run_json = excluded.run_json, updated_at = excluded.updated_at`,
    requestId,
    bounded(record),
    now,
  );
  db.payloadFiles?.pendingRunIds.add(requestId);
}

/** What stands there is never written again. */
function appendHistory(
  db: ProjectDatabase,
  requestId: string,
  name: keyof typeof HISTORIES,
  items: readonly unknown[],
): void {
  const { table, position, first } = HISTORIES[name];
  const { count } = db.get<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} WHERE request_id = ?`,
    requestId,
  )!;
  // With 3 rows stored and 5 events given, items 3 and 4 are left and get sequences 1 + 3 + 0 = 4
  // and 1 + 3 + 1 = 5. A list no longer than what is stored inserts nothing. Earlier items are not
  // compared, so the caller must pass a list that begins with the stored ones.
  for (const [index, item] of items.slice(count).entries()) {
    db.run(
      `INSERT INTO ${table} (request_id, ${position}, object_hash) VALUES (?, ?, ?)`,
      requestId,
      first + count + index,
      putObject(db, item),
    );
  }
}

function readHistory(
  db: ProjectDatabase,
  requestId: string,
  name: keyof typeof HISTORIES,
  known: Map<string, unknown>,
): unknown[] {
  const { table, position, first } = HISTORIES[name];
  const rows = db.all<{ place: number; object_hash: string }>(
    `SELECT ${position} AS place, object_hash FROM ${table} WHERE request_id = ? ORDER BY ${position}`,
    requestId,
  );
  // Places must run on without a gap from the first one: events at 1, 2 and 4 fail, because index
  // 2 expects 3. Rows missing at the end don't show here; hydrateAgentRun finds those by the
  // counts.
  if (rows.some(({ place }, index) => place !== first + index)) throw misnumbered();
  return rows.map(({ object_hash }) => readObject(db, object_hash, known));
}

/** A digest of all that a run is; two that differ anywhere have different ones. */
export function contentOfController(db: ProjectDatabase, requestId: string): string | undefined {
  // Built from hashes and places alone, so no stored object is opened. Counts kept in the record,
  // such as dispatches, are not part of it. Without a record, or for a run stored whole, there is
  // no digest.
  const record = storedRecord(db, requestId);
  if (!record?.controllerStorage) return undefined;
  const histories = Object.values(HISTORIES).map(({ table, position }) =>
    db.all(
      `SELECT ${position}, object_hash FROM ${table} WHERE request_id = ? ORDER BY ${position}`,
      requestId,
    ),
  );
  return hash('sha256', JSON.stringify([record.controllerStorage.stateHash, ...histories]));
}

const misnumbered = () => new Error('agent_controller_archive_sequence_invalid');
/**
 * Members held both in the record and in the hashed state, which must agree. The canvas is checked
 * apart from them, because the record leaves out an empty one.
 */
const IDENTITY = ['kind', 'requestId', 'projectId', 'threadKey', 'sequence', 'status', 'stage'] as const;

/** The whole run that a record stands for; any other record is what it is. */
export function hydrateAgentRun(db: ProjectDatabase, record: unknown, projectId: string): unknown {
  if (!isObject(record) || !record.controllerStorage) return record;
  const { requestId, canvasId } = record;
  const { schema, eventCount, toolCount, stateHash } = objectOf(
    record.controllerStorage,
  ) as Partial<ControllerStorage>;
  const mismatch = () => new Error('agent_controller_archive_identity_invalid');
  // Checked before any object is read. The event count must equal the run's sequence, as events
  // are numbered from 1: a run at sequence 5 has five of them.
  const isOwn =
    record.kind === 'agent-controller' &&
    record.projectId === projectId &&
    schema === SCHEMA &&
    eventCount === record.sequence &&
    isCount(toolCount);
  if (!isOwn) throw mismatch();
  // One map is handed to every object read of this run, the state as well as both histories.
  const known = new Map<string, unknown>();
  const state = objectOf(readObject(db, String(stateHash), known));
  const isSame =
    IDENTITY.every((name) => state[name] === record[name]) && (!canvasId || state.canvasId === canvasId);
  if (!isSame) throw mismatch();
  const events = readHistory(db, String(requestId), 'events', known);
  const toolResults = readHistory(db, String(requestId), 'toolResults', known);
  // Completes the check in readHistory: rows 1 to 4 are free of gaps, yet fail here if the record
  // counts 5. Each event's own sequence must also match its place.
  const isWhole =
    events.length === eventCount &&
    toolResults.length === toolCount &&
    events.every((event, index) => objectOf(event).sequence === index + 1);
  if (!isWhole) throw misnumbered();
  return { ...state, events, toolResults };
}

/** The last event of a run whose other events stay unread. */
export function lastStoredEvent(db: ProjectDatabase, record: StoredRecord): JsonObject {
  // A run stored whole carries its events in the record; for the others a single row and a single
  // object are read.
  if (!record.controllerStorage) return objectOf(lastEvent((record.events ?? []) as []));
  const row = db.get<{ object_hash: string }>(
    'SELECT object_hash FROM agent_controller_events WHERE request_id = ? ORDER BY sequence DESC LIMIT 1',
    String(record.requestId),
  );
  // Without any row the result is an empty object, so a caller comparing its type simply finds no
  // match.
  return row ? objectOf(readObject(db, row.object_hash)) : {};
}

/** Before paths and ids in them are rewritten, runs become whole again. One that can't be read stays as it is. */
export function inlineControllerArchives(db: ProjectDatabase, projectId: string): void {
  const rows = db.all<{ request_id: string; run_json: string }>(
    'SELECT request_id, run_json FROM agent_runs',
  );
  let isAllRead = true;
  for (const { request_id, run_json } of rows) {
    const record = JSON.parse(run_json) as StoredRecord;
    if (!record.controllerStorage) continue;
    let run: unknown;
    try {
      run = hydrateAgentRun(db, record, projectId);
    } catch (error) {
      console.warn('[projects] the steps of an agent can no longer be read', request_id, error);
      isAllRead = false;
      continue;
    }
    // The hydrated run lacks what the store itself counted. It is written flat beside the run's
    // members, where countedDispatches and budgetRoot look once controllerStorage is gone.
    const counted = withoutAbsent({
      providerHttpDispatches: countedDispatches(record),
      dispatchBudgetRootRequestId: budgetRoot(record),
    });
    const whole = JSON.stringify({ ...objectOf(run), ...counted });
    db.run('UPDATE agent_runs SET run_json = ? WHERE request_id = ?', whole, request_id);
    // The rows go only after the whole run is written. Left behind, they would be counted by
    // appendHistory as already stored if the run were split up again.
    for (const { table } of Object.values(HISTORIES)) {
      db.run(`DELETE FROM ${table} WHERE request_id = ?`, request_id);
    }
  }
  // Objects are found by hash and not by run, so they are cleared all together or not at all. One
  // run that stayed as it was still needs its own.
  if (isAllRead) db.run('DELETE FROM agent_controller_objects');
}
