// Values of an agent's run, cut into parts that never change: each large part is stored once, under the digest of its text. A
// step that changes little of a run so writes little.
import { hash } from 'node:crypto';
import type { VerifierSupplementGrant } from '../../../../config/contracts/agents/controller-runs.ts';
import { isDigest, isObject, type JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ProjectDatabase } from '../../database/engine.ts';

export const OBJECTS_FOLDER = 'sessions/project/controller-objects';
export const MAX_FRAGMENT_BYTES = 4 * 1024 ** 2;

const INLINE_BYTES = 1024;
const MAX_DEPTH = 100;
/** On the way back each level of a value may lie in a part of its own. */
const MAX_READ_DEPTH = 2 * MAX_DEPTH + 1;

/** The text of a value, which must have one, and not too long a one. */
export function bounded(value: unknown): string {
  const text = JSON.stringify(value) as string | undefined;
  if (text === undefined || Buffer.byteLength(text) > MAX_FRAGMENT_BYTES) {
    throw new Error('agent_controller_fragment_too_large');
  }
  return text;
}

/** Answers the digest under which the value can be read again. */
export function putObject(db: ProjectDatabase, value: unknown): string {
  return storedPart(db, textOfNode(db, JSON.parse(bounded(value)), 0));
}

function textOfNode(db: ProjectDatabase, value: unknown, depth: number): string {
  if (depth > MAX_DEPTH) throw new Error('agent_controller_fragment_depth_invalid');
  const inside = (member: unknown) => {
    const text = textOfNode(db, member, depth + 1);
    return Buffer.byteLength(text) < INLINE_BYTES ? text : `["ref","${storedPart(db, text)}"]`;
  };
  if (Array.isArray(value)) return `["array",[${value.map(inside).join()}]]`;
  if (!isObject(value)) return `["value",${JSON.stringify(value)}]`;
  const members = Object.entries(value).map(
    ([name, member]) => `[${JSON.stringify(name)},${inside(member)}]`,
  );
  return `["object",[${members.join()}]]`;
}

function storedPart(db: ProjectDatabase, text: string): string {
  const digest = hash('sha256', text);
  const column = columnOf(db, digest);
  if (column !== undefined) {
    if (textIn(db, column) !== text) throw new Error('agent_controller_object_collision');
    return digest;
  }
  db.run(
    'INSERT INTO agent_controller_objects (hash, payload_json) VALUES (?, ?)',
    digest,
    db.payloadFiles?.putText(text, OBJECTS_FOLDER) ?? text,
  );
  return digest;
}

const columnOf = (db: ProjectDatabase, digest: string): string | undefined =>
  db.get<{ payload_json: string }>('SELECT payload_json FROM agent_controller_objects WHERE hash = ?', digest)
    ?.payload_json;

const textIn = (db: ProjectDatabase, column: string): string => db.payloadFiles?.readText(column) ?? column;

/** `known` serves all reads of one run, whose parts may share others. */
export function readObject(db: ProjectDatabase, digest: string, known = new Map<string, unknown>()): unknown {
  return decoded(db, ['ref', digest], 0, known);
}

function decoded(db: ProjectDatabase, node: unknown, depth: number, known: Map<string, unknown>): unknown {
  const invalid = () => new Error('agent_controller_archive_invalid');
  if (!Array.isArray(node) || node.length !== 2 || depth > MAX_READ_DEPTH) throw invalid();
  const [tag, body] = node as [unknown, unknown];
  const inside = (member: unknown) => decoded(db, member, depth + 1, known);
  if (tag === 'value') return body;
  if (tag === 'array' && Array.isArray(body)) return body.map(inside);
  if (tag === 'object' && Array.isArray(body)) {
    return Object.fromEntries((body as [string, unknown][]).map(([name, member]) => [name, inside(member)]));
  }
  if (tag !== 'ref' || !isDigest(body)) throw invalid();
  if (!known.has(body)) {
    const column = columnOf(db, body);
    const text = column && textIn(db, column);
    if (!text || hash('sha256', text) !== body) throw new Error('agent_controller_archive_integrity_failed');
    known.set(body, inside(JSON.parse(text)));
  }
  return known.get(body);
}

export type StoredRecord = JsonObject & { readonly controllerStorage?: ControllerStorage };

/** Where the content of a run is. */
export interface ControllerStorage {
  readonly verifierSupplement?: SupplementRecord;
  readonly verifierSupplementHistory?: readonly SupplementRecord[];
  readonly schema: 'agent-controller-storage.v1';
  readonly stateHash: string;
  readonly eventCount: number;
  readonly toolCount: number;
  readonly verifierRecoveryEvidenceEligible: boolean;
  readonly verifierUnconsumedEligible: boolean;
  readonly verifierRetryRequested?: true;
  readonly providerHttpDispatches?: number;
  readonly dispatchBudgetRootRequestId?: string;
}

/** Leave for more verification, and what was spent of it. */
export interface SupplementRecord {
  readonly authorization: VerifierSupplementGrant;
  readonly dispatches: readonly SupplementDispatch[];
  readonly amendments?: readonly SupplementAmendment[];
}

export interface SupplementDispatch {
  readonly requestId: string;
  /** Requests of the run so far, this one counted. */
  readonly consumed: number;
  readonly sequence: number;
  /** At which the first answer was sent back. */
  readonly correctionSequence?: number;
  readonly at: number;
}

/** Leave that was never used holds for the program as it is now. */
export interface SupplementAmendment {
  readonly grantId: string;
  readonly baseSequence: number;
  readonly sequence: number;
  readonly previousSourceBinding: string;
  readonly sourceBinding: string;
  readonly expectedRevision: number;
  readonly model: string | undefined;
  readonly additionalHttp: 0;
  readonly consumedPhysicalHttp: number;
  readonly grantDispatchCount: 0;
  readonly providerRecordsAfterAuthorization: 0;
}

/** The row of a run as it stands, without what it refers to. */
export function storedRecord(db: ProjectDatabase, requestId: string): StoredRecord | undefined {
  const row = db.get<{ run_json: string }>('SELECT run_json FROM agent_runs WHERE request_id = ?', requestId);
  return row && (JSON.parse(row.run_json) as StoredRecord);
}
