// Large JSON values of a project, each written once into a file named by its digest. The database holds a short
// reference in place of the body. A body is on disk before the transaction that refers to it commits, and never
// changes: older images of the database keep resolving theirs.
import { hash } from 'node:crypto';
import {
  closeSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  statSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isNonEmptyText, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import {
  flushFolder,
  placeFileSync,
  renameSyncWithSharingRetry,
  replaceFileSync,
} from '../../files/atomic-file.ts';
import { passesLink } from '../../files/contained-path.ts';
import { rewritePathsInJson } from '../../files/project-paths.ts';
import {
  findPackedStep,
  MAX_PAYLOAD_BYTES,
  PACKED_FOLDER,
  readPackedStep,
  STEPS_FOLDER,
} from './packed-steps.ts';

export const FORMAT = 'fabrio-file-payload.v1';

/** What a database column holds in place of a body; fields copied for queries may stand before it. */
export interface PayloadFileReference {
  filePayload: { format: typeof FORMAT; path: string; sha256: string; writtenAt?: ProjectPlace };
  [copiedField: string]: unknown;
}

/** Where a project lay, and what it was called, when a body was written that names its files so. Who reads it gets what holds now. */
export interface ProjectPlace {
  directory: string;
  projectId: string;
}

const PAYLOAD_PATH = /^[a-z][a-z0-9-]*\/[a-zA-Z0-9_./-]+\.(json|jsonl)$/;
const NAMESPACE = /^[a-z][a-z0-9-]*$/;
const ACTIVE_SESSIONS = 'sessions/active/';
const ARCHIVED_SESSIONS = 'sessions/archived/';
const REMEMBERED_DOCUMENTS = 64;
const PART_BYTES = 64 * 1024;

/** Fresh memory for a large file costs more than reading it, so all projects read into the same. */
const MOST_REUSED_BYTES = 16 * 1024 * 1024;
let reused = Buffer.alloc(0);

export class PayloadFiles {
  readonly directory: string;
  readonly namespaces: readonly string[];
  /** Conversations and runs whose journals are behind the database, in the order in which they changed. */
  readonly pendingConversationIds = new Set<string>();
  readonly pendingRunIds = new Set<string>();
  /** Where `putDocument` last wrote each of the latest documents, by digest, and the state of the file when it was proven. */
  readonly #validDocuments = new Map<string, { path: string; proven?: string }>();
  #latestDocument: { sha256: string; bytes: Uint8Array } | undefined;
  readonly #changedFolders = new Set<string>();

  constructor(directory: string, options: { namespaces?: readonly string[] } = {}) {
    const { namespaces = ['sessions', 'canvases'] } = options;
    if (!Array.isArray(namespaces) || namespaces.length === 0 || !namespaces.every(isNamespace)) {
      throw new Error('project_payload_namespace_invalid');
    }
    this.directory = resolve(directory);
    this.namespaces = [...namespaces];
  }

  /** The absolute path of a payload file, which need not exist yet. */
  target(relativePath: string): string {
    const segments = PAYLOAD_PATH.test(relativePath) ? relativePath.split('/') : [];
    if (!this.namespaces.includes(segments[0] ?? '') || segments.some(isEmptyOrDots)) {
      throw new Error('project_payload_path_invalid');
    }
    return this.folder(relativePath);
  }

  /** The absolute path of a folder that this class names itself. */
  folder(relativePath: string): string {
    const path = join(this.directory, relativePath);
    if (passesLink(this.directory, path)) throw new Error('project_payload_symlink_forbidden');
    return path;
  }

  /** Stores JSON text and answers the reference for a database column. */
  putText(text: string, folder: string, copiedFields: JsonObject = {}): string {
    return this.#write(text, folder, copiedFields, JSON.parse);
  }

  /** Stores a value as compact JSON text. */
  put(value: unknown, folder: string, copiedFields: JsonObject = {}): string {
    return this.#write(JSON.stringify(value), folder, copiedFields);
  }

  /** Stores a value whose compact JSON is at hand. */
  putBytes(bytes: Uint8Array, folder: string, copiedFields: JsonObject = {}): string {
    return this.#write(bytes, folder, copiedFields);
  }

  /** Refers once more to what was stored a moment ago. */
  referAgain({ path, sha256 }: PayloadFileReference['filePayload'], copiedFields: JsonObject): string {
    this.#changedFolders.add(dirname(this.target(path)));
    return referenceTo(path, sha256, copiedFields);
  }

  /** Stores the JSON of a canvas document that is valid. It is neither parsed here nor validated by the save. */
  putDocument(bytes: Uint8Array, folder: string, copiedFields: JsonObject = {}): string {
    const reference = this.#write(bytes, folder, copiedFields);
    const { filePayload } = JSON.parse(reference) as PayloadFileReference;
    this.#latestDocument = { sha256: filePayload.sha256, bytes };
    this.#validDocuments.delete(filePayload.sha256);
    this.#validDocuments.set(filePayload.sha256, { path: filePayload.path });
    const [oldest] = this.#validDocuments.keys();
    if (this.#validDocuments.size > REMEMBERED_DOCUMENTS && oldest) this.#validDocuments.delete(oldest);
    return reference;
  }

  /**
   * Gives a document that is stored already another place, without its text. Nothing when its file is not the one that
   * was proven, or there is something at that place.
   */
  linkDocument(sha256: string, folder: string, copiedFields: JsonObject = {}): string | undefined {
    const known = this.#validDocuments.get(sha256);
    if (!known?.proven) return undefined;
    const path = `${folder}/${sha256}.json`;
    const target = this.target(path);
    try {
      const twin = this.target(known.path);
      if (stateOf(twin) !== known.proven) return undefined;
      mkdirSync(dirname(target), { recursive: true });
      linkSync(twin, target);
    } catch {
      return undefined;
    }
    this.#changedFolders.add(dirname(target));
    return referenceTo(path, sha256, copiedFields);
  }

  /** Reads back what `putDocument` stored, and fails unless it is whole. */
  proveDocument(column: string): void {
    const value: unknown = JSON.parse(column);
    if (!isPayloadReference(value)) return;
    const { sha256, path } = value.filePayload as PayloadFileReference['filePayload'];
    const before = stateOf(this.target(path));
    // What was stored last is still known by its bytes, which are compared in a fraction of the time that a digest takes.
    const latest = this.#latestDocument?.sha256 === sha256 ? this.#latestDocument : undefined;
    if (!latest || !holds(this.target(path), latest.bytes)) this.#readBytes(value);
    this.#latestDocument = undefined;
    const known = this.#validDocuments.get(sha256);
    if (known?.path === path) known.proven = before;
  }

  #write(
    content: string | Uint8Array | undefined,
    folder: string,
    copiedFields: JsonObject,
    check?: (text: string) => unknown,
  ): string {
    // The text's length alone settles most cases without encoding a text that is far too long.
    if (content === undefined || content.length > MAX_PAYLOAD_BYTES)
      throw new Error('project_payload_too_large');
    const bytes = typeof content === 'string' ? Buffer.from(content) : content;
    if (bytes.length > MAX_PAYLOAD_BYTES) throw new Error('project_payload_too_large');
    const sha256 = hash('sha256', bytes);
    const path = `${folder}/${sha256}.json`;
    const target = this.target(path);
    if (!holds(target, bytes)) {
      if (typeof content === 'string') check?.(content);
      mkdirSync(dirname(target), { recursive: true });
      // A damaged file is replaced, so a second name for the content is made only where there is none.
      if (existsSync(target) || !this.#linkTwin(sha256, bytes, target)) placeFileSync(target, bytes);
    }
    // Also for a file that was there: the process that wrote it may have ended before it came to this.
    this.#changedFolders.add(dirname(target));
    return referenceTo(path, sha256, copiedFields);
  }

  /** The canvas that an undo step keeps stands on disk already, as the current one: a second name for it costs nothing. */
  #linkTwin(sha256: string, bytes: Uint8Array, target: string): boolean {
    const path = this.#validDocuments.get(sha256)?.path;
    if (path === undefined) return false;
    try {
      const twin = this.target(path);
      // Both names show one content for ever: damage must not pass from the one to the other.
      if (!holds(twin, bytes)) return false;
      linkSync(twin, target);
      return true;
    } catch {
      // Some file systems know no second names.
      return false;
    }
  }

  /**
   * Makes the names of new payload files outlast a power cut; their content does already. To be called before an
   * image that refers to them takes its place: once for all of them, since each flush waits for the disk.
   */
  flush(): void {
    for (const folder of this.#changedFolders) {
      if (existsSync(folder)) flushFolder(folder);
      this.#changedFolders.delete(folder);
    }
  }

  /** The text that a column stands for, proven to be the one that was stored; an inline column is its own. */
  readText(column: string): string {
    const value: unknown = JSON.parse(column);
    return isPayloadReference(value) ? this.#readFile(value) : column;
  }

  /** The same as it was stored, until the next reading; nothing for an inline column. */
  readBytes(column: string): Buffer | undefined {
    const value: unknown = JSON.parse(column);
    return isPayloadReference(value) ? this.#readBytes(value) : undefined;
  }

  /** When the file that a column refers to was written; null for an inline column. */
  storedAt(column: string): number | null {
    const value: unknown = JSON.parse(column);
    const { path } = isPayloadReference(value) && isObject(value.filePayload) ? value.filePayload : {};
    return typeof path === 'string' ? Math.round(statSync(this.#locate(path)).mtimeMs) : null;
  }

  /** In bytes, of what a column stands for. */
  sizeOf(column: string): number {
    const value: unknown = JSON.parse(column);
    const { path } = isPayloadReference(value) && isObject(value.filePayload) ? value.filePayload : {};
    return typeof path === 'string' ? statSync(this.#locate(path)).size : column.length;
  }

  /** Keeps a damaged file under another name, where nothing replaces or removes it. */
  setAside(column: string): void {
    const value: unknown = JSON.parse(column);
    const { path } = isPayloadReference(value) && isObject(value.filePayload) ? value.filePayload : {};
    if (typeof path !== 'string' || !existsSync(this.target(path))) return;
    renameSyncWithSharingRetry(this.target(path), `${this.target(path)}.corrupt-${Date.now()}`);
  }

  read(column: string): unknown {
    return this.resolve(JSON.parse(column));
  }

  /** As `read`, for a column that is parsed already. */
  resolve(value: unknown): unknown {
    return isPayloadReference(value) ? JSON.parse(this.#readFile(value)) : value;
  }

  #readFile(reference: { filePayload: unknown }): string {
    return this.#readBytes(reference).toString('utf8');
  }

  #readBytes({ filePayload }: { filePayload: unknown }): Buffer {
    const { format, path, sha256, writtenAt } = isObject(filePayload) ? filePayload : {};
    const isValid =
      format === FORMAT &&
      typeof sha256 === 'string' &&
      /^[a-f0-9]{64}$/.test(sha256) &&
      typeof path === 'string' &&
      path.endsWith(`/${sha256}.json`);
    if (!isValid) throw new Error('project_payload_reference_invalid');
    const target = this.#locate(path);
    const found = lstatSync(target);
    if (!found.isFile() || found.size > MAX_PAYLOAD_BYTES) throw new Error('project_payload_file_invalid');
    const isPacked = !target.endsWith('.json');
    const bytes = isPacked ? readPackedStep(target) : readWhole(target, found.size);
    if (hash('sha256', bytes) !== sha256) throw new Error('project_payload_integrity_failed');
    return isPlace(writtenAt) ? this.#asItLiesNow(bytes, writtenAt) : bytes;
  }

  #asItLiesNow(bytes: Buffer, { directory, projectId }: ProjectPlace): Buffer {
    return rewritePathsInJson(bytes, directory, this.directory, projectId, basename(this.directory));
  }

  /**
   * A conversation's folder moves when it is archived or taken up again, and steps of undo are packed; references keep the older
   * path.
   */
  #locate(path: string): string {
    const target = this.target(path);
    if (existsSync(target)) return target;
    if (path.startsWith(`${STEPS_FOLDER}/`))
      return findPackedStep(this.folder(PACKED_FOLDER), basename(path, '.json')) ?? target;
    const moved = path.startsWith(ACTIVE_SESSIONS)
      ? ARCHIVED_SESSIONS + path.slice(ACTIVE_SESSIONS.length)
      : path.startsWith(ARCHIVED_SESSIONS)
        ? ACTIVE_SESSIONS + path.slice(ARCHIVED_SESSIONS.length)
        : path;
    return this.target(moved);
  }

  /** Whether `putDocument` stored what a column refers to, so that a save need not validate it again. */
  holdsValidDocument(column: string): boolean {
    const value: unknown = JSON.parse(column);
    return (
      isPayloadReference(value) &&
      isObject(value.filePayload) &&
      this.#validDocuments.has(String(value.filePayload.sha256))
    );
  }

  /** The journal folder of a conversation that is not archived. */
  sessionDirectory(conversationId: string): string {
    return `${ACTIVE_SESSIONS}s-${hash('sha256', conversationId)}`;
  }

  archivedSessionDirectory(conversationId: string): string {
    return `${ARCHIVED_SESSIONS}s-${hash('sha256', conversationId)}`;
  }

  /** Where new files of a conversation go. */
  writeSessionDirectory(conversationId: string): string {
    const archived = this.archivedSessionDirectory(conversationId);
    return existsSync(this.folder(archived)) ? archived : this.sessionDirectory(conversationId);
  }

  /** Replaces a file that is no payload, unless it holds the value already. */
  writeMetadata(relativePath: string, value: unknown): void {
    const target = this.target(relativePath);
    const text = JSON.stringify(value);
    if (existsSync(target) && readFileSync(target, 'utf8') === text) return;
    mkdirSync(dirname(target), { recursive: true });
    replaceFileSync(target, text);
  }
}

function referenceTo(path: string, sha256: string, copiedFields: JsonObject): string {
  const { filePayload: _, ...fields } = copiedFields;
  return JSON.stringify({ ...fields, filePayload: { format: FORMAT, path, sha256 } });
}

/** The answer is good until the next file is read. */
function readWhole(path: string, size: number): Buffer {
  if (size > MOST_REUSED_BYTES) return readFileSync(path);
  if (reused.length < size) reused = Buffer.allocUnsafeSlow(size);
  const file = openSync(path, 'r');
  try {
    let length = 0;
    for (let read = -1; read !== 0 && length < size; length += read)
      read = readSync(file, reused, length, size - length, null);
    return reused.subarray(0, length);
  } finally {
    closeSync(file);
  }
}

/** Another text whenever the file was written or replaced. */
function stateOf(path: string): string {
  const { ino, size, mtimeMs, ctimeMs } = statSync(path);
  return `${ino}:${size}:${mtimeMs}:${ctimeMs}`;
}

/** Read in parts, since fresh memory for a large file costs more than the reading. */
function holds(path: string, bytes: Uint8Array): boolean {
  let file: number | undefined;
  try {
    if (statSync(path).size !== bytes.length) return false;
    file = openSync(path, 'r');
    const part = Buffer.allocUnsafe(Math.min(PART_BYTES, bytes.length));
    for (let start = 0; start < bytes.length; ) {
      const length = readSync(file, part);
      if (length === 0 || part.compare(bytes, start, start + length, 0, length) !== 0) return false;
      start += length;
    }
    return true;
  } catch {
    return false;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const isPlace = (value: unknown): value is ProjectPlace =>
  isObject(value) && isNonEmptyText(value.directory) && isNonEmptyText(value.projectId);

/** Whether a stored value only names the file that holds it. */
export function isPayloadReference(value: unknown): value is { filePayload: unknown } {
  return isObject(value) && Object.hasOwn(value, 'filePayload');
}

function isNamespace(name: unknown): boolean {
  return typeof name === 'string' && NAMESPACE.test(name);
}

function isEmptyOrDots(segment: string): boolean {
  return segment === '' || segment === '.' || segment === '..';
}
