// The one record of how an update ended. It stands in the folder that the update was prepared in, and is written once.
import { type Dirent, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isObject } from '../../../config/contracts/json-values.ts';
import { holds, type Of, oneOf, optional, record, text } from '../../../config/contracts/schema.ts';
import { assertPlainAncestors, publishMarker } from '../windowsRuntimeFilesystem.ts';

export const RESULT_FILE = 'runtime-update-result.json';
/** While it is there, the folder belongs to the process that installs the update. */
export const HANDOFF_FILE = 'runtime-update.json';

const RESULT = record({
  status: oneOf('installed', 'unconfirmed', 'failed'),
  version: text,
  archiveSha256: optional(text),
  error: optional(text),
  rollbackError: optional(text),
});
export type RuntimeUpdateResult = Of<typeof RESULT>;

const COUNTS = record({ status: RESULT.members.status, version: text });

const MAX_RECORD_BYTES = 64 * 1024;
const CANDIDATE = /^candidate-[A-Za-z\d]+$/;

export interface SmallRecord<Content = unknown> {
  path: string;
  /** When it was written, in milliseconds. */
  time: number;
  content: Content;
}

/** Nothing for what is no small file; fails when there is none, or when it holds no JSON. */
export function readSmallRecord(path: string): SmallRecord | undefined {
  assertPlainAncestors(path);
  const found = lstatSync(path);
  if (!found.isFile() || found.size >= MAX_RECORD_BYTES) return undefined;
  return { path, time: found.mtimeMs, content: JSON.parse(readFileSync(path, 'utf8')) };
}

/** The newest first. */
export function listCompletedUpdates(parent: string): SmallRecord<RuntimeUpdateResult>[] {
  try {
    assertPlainAncestors(parent);
    return candidateFolders(parent)
      .flatMap((stage) => readResult(join(stage, RESULT_FILE)) ?? [])
      .sort((one, other) => other.time - one.time);
  } catch {
    return [];
  }
}

/** A second result for the same update fails, and the first stays. */
export function writeUpdateResult(stage: string, value: RuntimeUpdateResult): void {
  assertPlainAncestors(stage);
  publishMarker(join(stage, RESULT_FILE), JSON.stringify(value));
}

/** Where updates were prepared, in the folder of them all. */
export function candidateFolders(parent: string): string[] {
  const isCandidate = (entry: Dirent) => entry.isDirectory() && isCandidateName(entry.name);
  return readdirSync(parent, { withFileTypes: true })
    .filter(isCandidate)
    .map(({ name }) => join(parent, name));
}

export const isCandidateName = (name: string): boolean => CANDIDATE.test(name);

export const stageOf = ({ path }: SmallRecord): string => dirname(path);

function readResult(path: string): SmallRecord<RuntimeUpdateResult> | undefined {
  try {
    const found = readSmallRecord(path);
    return found && isResult(found) ? found : undefined;
  } catch {
    return undefined;
  }
}

const isResult = (found: SmallRecord): found is SmallRecord<RuntimeUpdateResult> =>
  isObject(found.content) && holds(COUNTS, found.content);
