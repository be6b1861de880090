// Reads the records of turns and actions.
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
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';

/** What the rules make of a write: the record to store, or the answer of a write that came twice. */
export type JudgedWrite = { store: JsonObject } | { answer: RunWriteAnswer };

export interface RunQuery {
  limit?: number;
  kind?: string;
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
  run_json: string;
}

export function getAgentRun(store: ProjectStore, requestId: unknown): unknown {
  requireSnapshot(store);
  if (!isNonBlank(requestId)) throw new Error('agent_run_identity_invalid');
  const row = store.image.db.get<RunRow>('SELECT run_json FROM agent_runs WHERE request_id = ?', requestId);
  return row ? store.payloadFiles.read(row.run_json) : null;
}

export function listAgentRuns(store: ProjectStore, wanted?: unknown): unknown[] {
  const query: RunQuery = isObject(wanted) ? wanted : { limit: wanted as number };
  requireSnapshot(store);
  const { where, values } = conditionsOf(query);
  const limit = isWholeNumber(query.limit) ? Math.min(Math.max(query.limit, 1), 500) : 100;
  const rows = store.image.db.all<RunRow>(
    `SELECT run_json FROM agent_runs ${where} ORDER BY updated_at DESC LIMIT ${limit}`,
    ...values,
  );
  if (!query.summary) return rows.map(({ run_json }) => store.payloadFiles.read(run_json));
  return rows.map(({ run_json }) => {
    const { kind, requestId, projectId, threadKey, status, stage, sequence } = JSON.parse(
      run_json,
    ) as JsonObject;
    return withoutAbsent({ kind, requestId, projectId, threadKey, status, stage, sequence });
  });
}

function conditionsOf({ kind, threadKey, actionThreadKey, callIds }: RunQuery) {
  const isKey = (value: unknown) => isTextUpTo(value, MAX_KEY);
  if (kind !== undefined && !KINDS.includes(kind)) throw new Error('agent_run_kind_invalid');
  if (!isAbsentOr(threadKey, isText) || ![threadKey ?? '', actionThreadKey ?? ''].every(isKey)) {
    throw new Error('agent_run_thread_invalid');
  }
  const areCalls =
    callIds === undefined ||
    (Array.isArray(callIds) &&
      callIds.length > 0 &&
      callIds.length <= MAX_CALLS &&
      callIds.every((id) => isNonEmptyText(id) && isKey(id)));
  if (!areCalls) throw new Error('agent_run_call_ids_invalid');
  const rows: [condition: string, values: readonly (string | undefined)[]][] = [
    ["json_extract(run_json, '$.kind') = ?", [kind]],
    ["json_extract(run_json, '$.threadKey') = ?", [threadKey]],
    ["json_extract(run_json, '$.identity.threadKey') = ?", [actionThreadKey]],
    [`json_extract(run_json, '$.identity.callId') IN (${(callIds ?? []).map(() => '?')})`, callIds ?? []],
  ];
  const given = rows.filter(([, values]) => values.some((value) => value !== undefined));
  return {
    where: given.length > 0 ? `WHERE ${given.map(([condition]) => condition).join(' AND ')}` : '',
    values: given.flatMap(([, values]) => values as string[]),
  };
}
