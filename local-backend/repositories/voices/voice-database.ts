/*
 * The database of the voice library: one file, which is always replaced whole, with the full record of each voice in a file of
 * its own. Host and server, and every call within them, take turns; whoever only reads an unchanged library waits for nobody.
 */
import { copyFileSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { clone, equalJson, type JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  VoiceLibraryEntry,
  VoiceLibrarySnapshot,
} from '../../../config/contracts/media/voice-library.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { comparablePath, ensureContained, isSamePath } from '../../files/contained-path.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { isFile } from '../../files/path-facts.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { PayloadFiles } from '../database/payload-files.ts';
import { createProjectFileLock, type ProjectFileLock } from '../projects/project-lock.ts';

export interface VoiceConversionRoots {
  readonly roots: readonly string[];
  readonly updatedAt: number;
}

/** What a change may do with the rows. */
export interface VoiceRows {
  readonly db: ProjectDatabase;
  read(column: string): VoiceLibraryEntry;
  /** Stores the full record, and answers what the row holds of it. */
  store(entry: VoiceLibraryEntry): string;
}

export interface VoiceRow {
  readonly file_key: string;
  readonly entry_json: string;
}

interface Cached {
  readonly signature: string | undefined;
  readonly roots: VoiceConversionRoots;
  /** Unread while only the folders were asked for. */
  snapshot?: VoiceLibrarySnapshot;
}

const VERSION = 2;
const MAX_ROOTS = 32;
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS voices (file_key TEXT PRIMARY KEY, entry_json TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS directories (path TEXT PRIMARY KEY);
  CREATE TABLE IF NOT EXISTS meta (id INTEGER PRIMARY KEY, revision INTEGER NOT NULL);
  INSERT OR IGNORE INTO meta VALUES (1, 0);`;

export function createVoiceDatabase(dataRoot: string) {
  const folder = join(dataRoot, '.quillion', 'voices');
  const file = join(folder, 'voices.sqlite');
  const ownFolders = openOwnValues('own-voice-folders', file, () => foldersIn(file));
  let payloads: PayloadFiles | undefined;
  let lock: ProjectFileLock | undefined;
  let cached: Cached | undefined;

  /** Another text whenever the library was written; nothing while there is none. */
  function signature(): string | undefined {
    const found = statSync(file, { bigint: true, throwIfNoEntry: false });
    return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join(':');
  }

  const current = () => (cached && cached.signature === signature() ? cached : undefined);

  async function inTurn<Answer>(work: () => Answer): Promise<Answer> {
    ensureContained(dataRoot, folder);
    mkdirSync(folder, { recursive: true });
    lock ??= createProjectFileLock(folder);
    payloads ??= new PayloadFiles(folder, { namespaces: ['entries'] });
    const release = await lock.acquire(['shared-voice-library']);
    try {
      return work();
    } finally {
      release();
    }
  }

  function open<Answer>(change?: (rows: VoiceRows) => JsonObject, answer?: (rows: VoiceRows) => Answer) {
    const bytes = existsSync(file) ? readFileSync(file) : undefined;
    const db = new ProjectDatabase(bytes);
    try {
      db.exec(SCHEMA);
      const rows: VoiceRows = { db, read: readEntry, store: storeEntry };
      const isMigrated = prepare(rows, bytes);
      const isMoved = followFolder(rows);
      const more = change ? db.transaction(() => change(rows)) : {};
      if (change || isMigrated || isMoved) {
        db.run('UPDATE meta SET revision = revision + 1');
        if (isMigrated) db.exec('VACUUM');
        payloads!.flush();
        replaceFileSync(file, db.serialize());
      }
      cached = { signature: signature(), roots: rootsOf(db) };
      return { more, answer: answer?.(rows) };
    } finally {
      db.close();
    }
  }

  function read(): Cached {
    open();
    return cached!;
  }

  /**
   * Whether the library was moved with its folder since it was written: it names its own recordings where they lay before. The
   * nodes that name them there still find their voices.
   */
  function followFolder({ db, read, store }: VoiceRows): boolean {
    const references = join(folder, 'references');
    const placeOf = (path: string) => join(references, basename(path));
    const moved = db
      .all<VoiceRow & { path: string }>(
        `SELECT file_key, entry_json, json_extract(entry_json, '$.filePath') AS path FROM voices
          WHERE json_extract(entry_json, '$.format') != 'pth'`,
      )
      .filter(({ path }) => !isSamePath(dirname(path), references) && isFile(placeOf(path)));
    db.transaction(() => {
      for (const { file_key, entry_json, path } of moved) {
        const entry = read(entry_json);
        const filePath = placeOf(path);
        const next = {
          ...entry,
          filePath,
          root: isSamePath(entry.root, dirname(path)) ? references : entry.root,
          originalPaths: [...new Set([...(entry.originalPaths ?? []), path])],
        };
        // Who missed it may have added the recording once more: the first one has its name and its words.
        db.run('DELETE FROM voices WHERE file_key = ?', comparablePath(filePath));
        const changes = [comparablePath(filePath), store(next), file_key];
        db.run('UPDATE voices SET file_key = ?, entry_json = ? WHERE file_key = ?', ...changes);
      }
    });
    return moved.length > 0;
  }

  /** Whether the database came from an earlier version. */
  function prepare(rows: VoiceRows, bytes: Uint8Array | undefined): boolean {
    const { db } = rows;
    const version = Number(Object.values(db.get('PRAGMA user_version') ?? {})[0]);
    if (version > VERSION) throw failure('voice_library_newer');
    const isOlder = version < VERSION && bytes !== undefined;
    if (isOlder) {
      const backup = join(folder, '.migration', 'file-payloads-v2');
      mkdirSync(backup, { recursive: true });
      const copy = join(backup, 'voices.sqlite');
      if (!existsSync(copy)) copyFileSync(file, copy);
      db.transaction(() => migrate(rows));
    }
    db.exec(`PRAGMA user_version = ${VERSION}`);
    db.exec("CREATE INDEX IF NOT EXISTS voice_identity ON voices (json_extract(entry_json, '$.id'))");
    return isOlder;
  }

  function readEntry(column: string): VoiceLibraryEntry {
    try {
      return payloads!.read(column) as VoiceLibraryEntry;
    } catch (error) {
      throw failure('voice_library_entry_damaged', {}, { cause: error });
    }
  }

  function storeEntry(entry: VoiceLibraryEntry): string {
    const { id, name, group, format, source, root, filePath } = entry;
    return payloads!.put(entry, 'entries/objects', { id, name, group, format, source, root, filePath });
  }

  function readSnapshot({ db, read }: VoiceRows): VoiceLibrarySnapshot {
    return {
      entries: rowsOf(db).map(({ entry_json }) => read(entry_json)),
      directories: directoriesOf(db),
      updatedAt: revisionOf(db),
    };
  }

  function readAll(change?: (rows: VoiceRows) => JsonObject) {
    const { more, answer } = open(change, readSnapshot);
    cached!.snapshot = answer!;
    return { ...clone(answer!), ...more };
  }

  return Object.freeze({
    folder,

    async snapshot(): Promise<VoiceLibrarySnapshot> {
      const known = current()?.snapshot;
      return known ? clone(known) : inTurn(() => clone(current()?.snapshot ?? readAll()));
    },

    /**
     * Needs no record of a voice, so it answers also when one is damaged. Programs are looked for there and started: a library that
     * came with somebody else's projects names none.
     */
    async conversionRoots(): Promise<VoiceConversionRoots> {
      const { roots, updatedAt } = (current() ?? (await inTurn(() => current() ?? read()))).roots;
      return { roots: roots.filter(ownFolders.has), updatedAt };
    },
    /** The same ones, for whoever can't wait. */
    storedConversionRoots: () => foldersIn(file).filter(ownFolders.has),
    noteOwnFolder: ownFolders.add,
    isOwnFolder: ownFolders.has,

    /** The library after the change, with what that answered. */
    write: (change: (rows: VoiceRows) => JsonObject): Promise<VoiceLibrarySnapshot> =>
      inTurn(() => readAll(change)),

    async acquire(key: string): Promise<() => void> {
      await inTurn(() => {});
      return lock!.acquire([key]);
    },
  });
}

function migrate({ db, read, store }: VoiceRows): void {
  for (const { file_key, entry_json } of rowsOf(db)) {
    const entry = read(entry_json);
    const reference = store(entry);
    if (!equalJson(read(reference), entry)) throw failure('voice_library_migration_failed');
    db.run('UPDATE voices SET entry_json = ? WHERE file_key = ?', reference, file_key);
  }
}

const rowsOf = (db: ProjectDatabase) =>
  db.all<VoiceRow>('SELECT file_key, entry_json FROM voices ORDER BY rowid');

export const directoriesOf = (db: ProjectDatabase) =>
  db.all<{ path: string }>('SELECT path FROM directories ORDER BY path').map(({ path }) => path);

const revisionOf = (db: ProjectDatabase) =>
  Number(db.get('SELECT revision FROM meta WHERE id = 1')?.revision);

function foldersIn(file: string): readonly string[] {
  if (!existsSync(file)) return [];
  const db = new ProjectDatabase(readFileSync(file));
  try {
    db.exec(SCHEMA);
    return rootsOf(db).roots;
  } finally {
    db.close();
  }
}

function rootsOf(db: ProjectDatabase): VoiceConversionRoots {
  const weights = db.all<{ path: string }>(
    `SELECT json_extract(entry_json, '$.filePath') AS path FROM voices
      WHERE json_extract(entry_json, '$.format') = 'pth' ORDER BY rowid`,
  );
  const folders = [...directoriesOf(db), ...weights.map(({ path }) => dirname(path))];
  const roots = [...new Set(folders)].filter((path) => isAbsolute(path)).slice(0, MAX_ROOTS);
  return { roots, updatedAt: revisionOf(db) };
}
