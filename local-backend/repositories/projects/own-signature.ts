// By its signature a project is known as written on this machine, wherever its folder has been meanwhile: one that comes back from
// somebody who has changed it holds other canvases, conversations, texts or drafts. The signature stands in the database itself, so
// that no crash parts the two, and copies and backups keep theirs. Its key never leaves the machine.
import { createHmac, hash } from 'node:crypto';
import { ownKey } from '../../files/own-key.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { bringMetaIntoForm, readMeta, writeMeta } from '../database/meta-table.ts';

const SIGNATURE = 'written_here';
/** Who else has written in a project. */
export const OTHER_WRITERS = 'other_writers';
/** Nothing where nobody else has. Once other people have, agents and phones make no difference. */
export type Writers = 'agent' | 'phone' | '1';

/** Before each save. What others have written stays theirs. */
export function signWritten(db: ProjectDatabase): void {
  if (readMeta(db, OTHER_WRITERS) === '1') return;
  const signature = signatureFor(db);
  if (signature && readMeta(db, SIGNATURE) !== signature) writeMeta(db, SIGNATURE, signature);
}

/** The first version whose databases were signed. One that says it is older would take over canvases that lie beside it. */
const FIRST_SIGNED = 12;

/** Where no key can be kept, nobody is asked about everything. */
export function isWrittenHere(db: ProjectDatabase): boolean {
  if (!ownKey()) return true;
  if (Number(readMeta(db, 'schema_version')) < FIRST_SIGNED) return false;
  const signature = readMeta(db, SIGNATURE);
  // One that was never signed may lack some of the tables.
  return signature !== undefined && FORMS.some((whole) => signature === signatureFor(db, whole));
}

/** Of what was just read from the disk. `isKnown` tells of one that was begun here before there were signatures. */
export function noteUnknownWriter(db: ProjectDatabase, isKnown: () => boolean): void {
  bringMetaIntoForm(db);
  if (!isWrittenHere(db) && !isKnown()) writeMeta(db, OTHER_WRITERS, '1');
}

const MOST_AT_END = 100;
const IN_FILE = /,"writtenHere":"([\da-f]{64})"\}$/;
/** Of a file, when it was written. */
const WRITERS = [undefined, 'agent', 'phone'] as const;
const fileSignature = (key: Buffer, content: string, writers: string | undefined): string =>
  createHmac('sha256', key)
    .update(`${writers ?? ''}\n${content}`)
    .digest('hex');

/** A project file, and so a backup, is known by its own signature when it comes back. `noted` are those who have written in it. */
export function signedFile(noted: string | undefined, content: string): string {
  const key = WRITERS.some((writers) => writers === noted) && ownKey();
  return key ? `${content.slice(0, -1)},"writtenHere":"${fileSignature(key, content, noted)}"}` : content;
}

/** Who has written in it besides its user; nothing where nobody has. */
export function writersOfFile(file: string): Writers | undefined {
  const [end = '', signature] = IN_FILE.exec(file.slice(-MOST_AT_END)) ?? [];
  const content = `${file.slice(0, file.length - end.length)}}`;
  const key = signature === undefined ? undefined : ownKey();
  const at = WRITERS.findIndex((writers) => key && fileSignature(key, content, writers) === signature);
  return at < 0 ? '1' : WRITERS[at];
}

/** With each save, so it has to be short: canvases, steps of undo and conversations stand there by the digests of their files. */
const SIGNED = [
  ['snapshots', 'document_json'],
  ['canvas_snapshots', 'canvas_id, document_json, past_json, future_json'],
  ['agent_conversations', 'conversation_id, conversation_json'],
] as const;

const SCHEMA_OF_SIGNED = `sqlite_schema WHERE type = 'table' AND lower(name) IN ('snapshots', 'canvas_snapshots',
  'agent_conversations', 'assets', 'plugin_node_storage_entries', 'text_documents', 'text_document_versions', 'agent_runs',
  'agent_controller_events', 'agent_controller_tools')`;

/**
 * These hold the words and programs themselves: they are read again only once something in such tables was changed. In the order of
 * their keys, which no row has to be sorted for.
 */
const SIGNED_WHOLE = [
  ['assets', 'assets', 'asset_id', ['asset_id', 'metadata_json']],
  [
    'plugin_node_storage',
    'plugin_node_storage_entries',
    'node_id, storage_key',
    ['node_id', 'storage_key', 'value_json'],
  ],
  ['text_document', 'text_documents', 'document_id', ['document_id', 'text_content']],
  // The text of a version is read only where it has this digest.
  [
    'text_document',
    'text_document_versions',
    'id',
    ['document_id', 'version', 'content_hash', 'title', 'note'],
  ],
  // What agents have done: a model hears of it as its own, and it tells whether that has read anything of others. Steps and results
  // are written with their run only.
  ['agent_runs', 'agent_runs', 'request_id', ['request_id', 'run_json']],
  [
    'agent_runs',
    'agent_controller_events',
    'request_id, sequence',
    ['request_id', 'sequence', 'object_hash'],
  ],
  [
    'agent_runs',
    'agent_controller_tools',
    'request_id, result_index',
    ['request_id', 'result_index', 'object_hash'],
  ],
  // How these tables are made: a default or a rule of somebody else would write his words into them later.
  ['sqlite_schema', SCHEMA_OF_SIGNED, 'name', ['sql']],
] as const;
type Whole = readonly (typeof SIGNED_WHOLE)[number][];

/** Earlier signatures were of fewer tables. The next save replaces them. */
const FORMS: readonly Whole[] = [SIGNED_WHOLE, SIGNED_WHOLE.slice(0, -1), SIGNED_WHOLE.slice(0, 4), []];

const digests = new WeakMap<ProjectDatabase, Map<string, { changes: number; digest: string }>>();

function digestOf(db: ProjectDatabase, [family, table, key, columns]: Whole[number]): string {
  const known = digests.get(db) ?? new Map();
  digests.set(db, known);
  const changes = db.changesTo(family);
  if (known.get(table)?.changes === changes) return known.get(table).digest;
  // With its length, no part of a value can pass for one of the next.
  const row = columns.map((name) => `coalesce(octet_length(${name}), -1) || ':' || coalesce(${name}, '')`);
  const { whole } = db.get<{ whole: Uint8Array | null }>(
    `SELECT CAST(group_concat(${row.join(' || ')}, '') AS BLOB) AS whole FROM (SELECT * FROM ${table} ORDER BY ${key})`,
  )!;
  const digest = hash('sha256', whole ?? '');
  known.set(table, { changes, digest });
  return digest;
}

function signatureFor(db: ProjectDatabase, whole: Whole = SIGNED_WHOLE): string | undefined {
  const key = ownKey();
  if (!key) return undefined;
  const tables = db
    .all("SELECT lower(name) AS name FROM sqlite_master WHERE type = 'table'")
    .map(({ name }) => name);
  const content = SIGNED.map(([table, columns]) =>
    tables.includes(table) ? db.all(`SELECT ${columns} FROM ${table} ORDER BY 1`) : [],
  );
  return createHmac('sha256', key)
    .update(
      JSON.stringify([
        readMeta(db, OTHER_WRITERS) ?? '',
        content,
        ...whole.map((each) => digestOf(db, each)),
      ]),
    )
    .digest('hex');
}
