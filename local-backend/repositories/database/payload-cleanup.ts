// Every edit writes the canvas into a file of its own, and undo reaches back a hundred of them. What no image of the
// database names any more goes after a day, or earlier when it takes more room than the canvases: in small steps, each
// under the project's lock and none while somebody waits.
import { existsSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setImmediate as pause } from 'node:timers/promises';
import { ensureContained } from '../../files/contained-path.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { DATABASE_NAME, openProjectDatabase, RECOVERY_FOLDER, signatureOf } from './database-image.ts';
import type { ProjectDatabase } from './engine.ts';
import { PACKED_FOLDER, partsOfPacked, STEPS_FOLDER } from './packed-steps.ts';

export interface CleanupTurn {
  /** Runs a few milliseconds of work while nobody else works on the project. */
  exclusively(work: () => void): Promise<void>;
  /** Asked between the steps: whoever needs the project goes first. */
  isWanted(): boolean;
  now?(): number;
  /** In bytes: less than this may always stay for its day. */
  leastRoom?: number;
}

/** The folders whose files are named by the database alone; journals look after those of conversations. */
const FOLDERS = [
  'canvases/current/checkpoints',
  STEPS_FOLDER,
  PACKED_FOLDER,
  'sessions/project/operations/objects',
];
/** A payload file, or what a killed process left of one. */
const OWN_FILE = /^(?:[0-9a-f]{64}\.json|[0-9a-f.]+\.zst)(?:\.tmp-[0-9a-f-]{36})?$/;
const PAYLOAD_PATH = /(?:canvases|sessions)\/[a-zA-Z0-9_./-]+\/[0-9a-f]{64}\.json/g;
const KEPT_MS = 24 * 60 * 60 * 1000;
const KEPT_WITHOUT_ROOM_MS = 60 * 1000;
const LEAST_ROOM = 64 * 1024 * 1024;
const FILES_PER_STEP = 20;

/** Answers whether it came to its end; else it begins anew the next time. */
export async function removeUnusedPayloads(projectDirectory: string, turn: CleanupTurn): Promise<boolean> {
  const { exclusively, isWanted } = turn;
  // Whoever names a file again saves the database, and then nothing more is removed.
  const basis = imagesAsTheyAre(projectDirectory);
  const unused = await unusedFiles(projectDirectory, turn).catch((error) => {
    // A save replaces images while they are read here.
    if (imagesAsTheyAre(projectDirectory) === basis) throw error;
    return undefined;
  });
  if (!unused) return false;
  for (let start = 0; start < unused.length; start += FILES_PER_STEP) {
    await pause();
    if (isWanted()) return false;
    let isCurrent = false;
    await exclusively(() => {
      isCurrent = imagesAsTheyAre(projectDirectory) === basis;
      if (!isCurrent) return;
      for (const path of unused.slice(start, start + FILES_PER_STEP)) rmSync(path, { force: true });
    });
    if (!isCurrent) return false;
  }
  return true;
}

interface PayloadFile {
  path: string;
  /** The same for all names of one file, which takes its room once. */
  ino: number;
  size: number;
  mtimeMs: number;
}

/** In bytes, of all that cleaning and packing look after. */
export async function roomOfPayloads(projectDirectory: string): Promise<number> {
  return roomOf(await payloadFilesOf(projectDirectory));
}

async function payloadFilesOf(projectDirectory: string): Promise<PayloadFile[]> {
  const files: PayloadFile[] = [];
  for (const folder of FOLDERS) {
    ensureContained(projectDirectory, join(projectDirectory, folder));
    for (const [index, name] of optionalNames(join(projectDirectory, folder)).entries()) {
      if (index % 500 === 0) await pause();
      const path = join(projectDirectory, folder, name);
      const found = OWN_FILE.test(name) && statSync(path, { throwIfNoEntry: false });
      if (!found) continue;
      const { ino, size, mtimeMs } = found;
      files.push({ path: `${folder}/${name}`, ino, size, mtimeMs });
    }
  }
  return files;
}

async function unusedFiles(
  projectDirectory: string,
  { isWanted, now = Date.now, leastRoom = LEAST_ROOM }: CleanupTurn,
): Promise<string[] | undefined> {
  const files = await payloadFilesOf(projectDirectory);
  const isOld = ({ mtimeMs }: PayloadFile) => mtimeMs < now() - KEPT_MS;
  if (!files.some(isOld) && roomOf(files) <= leastRoom) return [];
  const named = new Set<string>();
  for (const image of imagesOf(projectDirectory)) {
    await pause();
    if (isWanted()) return undefined;
    // One that can't be read fails here: it might name what nothing else does.
    const db = openProjectDatabase(readFileSync(image));
    try {
      for (const path of namedPayloads(db, projectDirectory)) named.add(path);
    } finally {
      db.close();
    }
  }
  const isNamed = ({ path }: PayloadFile) => {
    const { step } = partsOfPacked(basename(path));
    return named.has(step ? `${STEPS_FOLDER}/${step}.json` : path);
  };
  // Without its base a packed step can't be read.
  const bases = new Set(files.filter(isNamed).map(({ path }) => partsOfPacked(basename(path)).base));
  const isInUse = (file: PayloadFile) => {
    const { step, base } = partsOfPacked(basename(file.path));
    return base && !step ? bases.has(base) : isNamed(file);
  };
  const [used, unused] = [true, false].map((isUsed) => files.filter((file) => isInUse(file) === isUsed));
  const excess = beyondRoom(unused!, used!, leastRoom);
  const isTooMuch = (file: PayloadFile) =>
    excess.has(file.ino) && file.mtimeMs < now() - KEPT_WITHOUT_ROOM_MS;
  return unused!
    .filter((file) => isOld(file) || isTooMuch(file))
    .map(({ path }) => join(projectDirectory, path));
}

/** Of the files that nothing names, the oldest: the others may take as much room as the canvases and their steps of undo. */
function beyondRoom(
  unused: readonly PayloadFile[],
  used: readonly PayloadFile[],
  leastRoom: number,
): Set<number> {
  const isUsed = new Set(used.map(({ ino }) => ino));
  const sizes = new Map(
    unused
      .filter(({ ino }) => !isUsed.has(ino))
      .sort((one, other) => other.mtimeMs - one.mtimeMs)
      .map(({ ino, size }) => [ino, size]),
  );
  let room = Math.max(leastRoom, roomOf(used.filter(({ path }) => path.startsWith('canvases/'))));
  const excess = new Set<number>();
  for (const [ino, size] of sizes) {
    room -= size;
    if (room < 0) excess.add(ino);
  }
  return excess;
}

function roomOf(files: readonly PayloadFile[]): number {
  const sizes = new Map(files.map(({ ino, size }) => [ino, size]));
  return sizes.values().reduce((sum, size) => sum + size, 0);
}

function* namedPayloads(db: ProjectDatabase, projectDirectory: string): Generator<string> {
  const columns = db.all<{ name: string; column: string }>(
    `SELECT tables.name AS name, columns.name AS column
     FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`,
  );
  for (const { name, column } of columns) {
    const texts = db.all<{ text: string }>(
      `SELECT "${column}" AS text FROM "${name}" WHERE typeof("${column}") = 'text' AND instr("${column}", 'filePayload')`,
    );
    for (const { text } of texts) yield* text.match(PAYLOAD_PATH) ?? [];
  }
  // A deleted canvas stays within reach, and so does one that could not be read: its entry in the ledger names its
  // document and its steps.
  if (!columns.some(({ name }) => name === 'ledger')) return;
  for (const { text } of db.all<{ text: string }>(
    "SELECT payload_json AS text FROM ledger WHERE action IN ('canvas.remove', 'canvas.restore')",
  )) {
    for (const path of text.match(PAYLOAD_PATH) ?? []) {
      const entry = join(projectDirectory, path);
      if (existsSync(entry)) yield* readFileSync(entry, 'utf8').match(PAYLOAD_PATH) ?? [];
    }
  }
}

/** The database, the copies that stand by for a damaged one, and those from before a migration. */
function imagesOf(projectDirectory: string): string[] {
  const copies = [RECOVERY_FOLDER, '.migration'].flatMap((folder) =>
    optionalNames(join(projectDirectory, folder), { recursive: true }).map((name) =>
      join(projectDirectory, folder, name),
    ),
  );
  return [join(projectDirectory, DATABASE_NAME), ...copies.filter((path) => path.endsWith('.sqlite'))];
}

function imagesAsTheyAre(projectDirectory: string): string {
  return JSON.stringify(imagesOf(projectDirectory).map((path) => [path, signatureOf(path)]));
}
