// The voices that belong to no project. The same recording from two places is one voice, and what the user has said of it
// outlasts its being found again.
import { hash, randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { voiceName } from '../../../config/contracts/identifiers.ts';
import {
  isDigest,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isTextUpTo,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type {
  VoiceLibraryEntry,
  VoiceLibrarySnapshot,
  VoiceReferenceTranscriptionProof,
} from '../../../config/contracts/media/voice-library.ts';
import { isInside, isSamePath } from '../../files/contained-path.ts';
import { hashFile } from '../../files/file-identity.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { isFile, realPathOf } from '../../files/path-facts.ts';
import { MAX_REFERENCE_TEXT } from './reference-text.ts';
import { createVoiceDatabase, directoriesOf, type VoiceRow, type VoiceRows } from './voice-database.ts';
import { fileKeyOf, isRecording, type PreparedVoice, prepareVoice } from './voice-entry.ts';

/** A recording of which somebody is to write down what it says. */
export interface VoiceReferenceContext {
  readonly entry: VoiceLibraryEntry;
  readonly root: string;
  /**
   * The library's own copy of the recording, not the file the user once chose.
   */
  readonly source: string;
  /**
   * Computed when the context was made. `saveReferenceTranscription` compares it with the file
   * again, so a result for other content is refused.
   */
  readonly sourceSha256: string;
  /** One at a time works on a recording. */
  acquire(): Promise<() => void>;
}

export type VoiceLibraryRepository = ReturnType<typeof createVoiceLibraryRepository>;

/**
 * A limit for one request, not for the size of the library.
 */
const MAX_ENTRIES = 5000;
const MAX_ID = 160;
const LIST_ACTIONS: readonly unknown[] = ['upsert', 'replace-directory', 'import-legacy'];

export function createVoiceLibraryRepository(dataRoot: string) {
  const database = createVoiceDatabase(resolve(dataRoot));
  // `followFolder` in the database builds the same path for recordings that moved with the
  // library; both have to name the same folder.
  const references = join(database.folder, 'references');

  // Files are checked, hashed and copied before the library's turn is taken, so slow copying
  // doesn't hold up other processes. The rows are then changed together in one transaction.
  async function update(request: unknown): Promise<VoiceLibrarySnapshot> {
    if (!isObject(request)) throw failure('voice_library_request_invalid');
    const { action, id, entries } = request;
    if (action === 'rename') {
      return database.write((rows) =>
        change(rows, id, (entry) => ({ ...entry, name: voiceName(request.name) })),
      );
    }
    if (action === 'reference-text') return database.write((rows) => change(rows, id, withText(request)));
    if (!LIST_ACTIONS.includes(action) || !Array.isArray(entries)) {
      throw failure('voice_library_request_invalid');
    }
    if (entries.length > MAX_ENTRIES) {
      throw action === 'replace-directory'
        ? failure('voice_folder_too_full', { count: entries.length, max: MAX_ENTRIES })
        : failure('voice_library_request_invalid');
    }
    const isLegacy = action === 'import-legacy';
    const directory = action === 'replace-directory' ? folderOf(request) : undefined;
    const prepared: PreparedVoice[] = [];
    // One after the other, in the order given. Outside an import, the first bad entry rejects the
    // whole request before any row has changed; in an import it is left out and counted.
    for (const entry of entries) {
      const voice = prepareVoice(entry, references);
      const ready = await (isLegacy ? voice.catch(() => undefined) : voice);
      if (ready) prepared.push(ready);
    }
    if (directory) database.noteOwnFolder(directory);
    for (const { source, root, format, filePath } of prepared) {
      if (source === 'directory') database.noteOwnFolder(resolve(root));
      // `conversionRoots` derives the same folder from the weight's path and returns only marked
      // ones, so without this mark the folder would never be listed.
      if (format === 'pth') database.noteOwnFolder(dirname(filePath));
    }
    return database.write((rows) => {
      // Before the new voices are put in. Rows whose files are still in the folder stay, so `put`
      // finds their id, name and text.
      if (directory) forgetOthers(rows, directory, prepared, database.isOwnFolder);
      for (const voice of prepared) {
        put(rows, voice, isLegacy);
        if (voice.source === 'directory') register(rows, voice.root);
      }
      return { skipped: entries.length - prepared.length };
    });
  }

  // Gives out a recording only after proving that it is the library's own unchanged copy. Each
  // check rests on the one before, and the hash comes last because it reads the whole file.
  async function referenceContext(id: unknown): Promise<VoiceReferenceContext> {
    if (!isNonEmptyText(id) || id.length > MAX_ID) throw failure('VOICE_REFERENCE_ID_INVALID');
    const { entries } = await database.snapshot();
    const entry = entries.find((voice) => voice.id === id);
    if (!entry || !isRecording(entry.format)) throw failure('VOICE_REFERENCE_AUDIO_REQUIRED');
    const source = entry.filePath;
    // The copy must lie directly in `references`. An entry can name any path, and one from
    // elsewhere is refused without being opened.
    const real = isSamePath(dirname(source), references) ? realPathOf(source) : undefined;
    const isOurs = real !== undefined && lstatSync(source).isFile() && isSamePath(real, source);
    if (!isOurs) throw failure('VOICE_REFERENCE_SOURCE_FORBIDDEN');
    const { sha256: sourceSha256 } = await hashInBlocks(source);
    // The copy was named after its hash, so a file whose bytes changed later no longer fits its
    // own name.
    if (basename(source) !== `${sourceSha256}.${entry.format}`) {
      throw failure('VOICE_REFERENCE_SOURCE_IDENTITY_CHANGED');
    }
    // Keyed by content and not by voice id, so work on the same bytes shares one turn.
    const acquire = () => database.acquire(`voice-reference-transcription:${sourceSha256}`);
    return { entry, root: database.folder, source, sourceSha256, acquire };
  }

  return Object.freeze({
    folder: database.folder,
    list: database.snapshot,
    conversionRoots: database.conversionRoots,
    storedConversionRoots: database.storedConversionRoots,
    update,
    referenceContext,

    /** Only for the recording and the text that the writer has seen. */
    saveReferenceTranscription: (payload: unknown): Promise<VoiceLibrarySnapshot> =>
      database.write((rows) => saveTranscription(rows, objectOf(payload))),
  });
}

/**
 * The expression is the one in the `voice_identity` index; SQLite can use that index only while
 * the two agree.
 */
function rowOf({ db }: VoiceRows, id: unknown): VoiceRow | undefined {
  return db.get<VoiceRow>(
    "SELECT file_key, entry_json FROM voices WHERE json_extract(entry_json, '$.id') = ?",
    textOf(id),
  );
}

/**
 * Replaces the record of one voice and leaves its key, and so its place in the list, alone. If
 * `edited` throws, the row has not been touched.
 */
function change(
  rows: VoiceRows,
  id: unknown,
  edited: (entry: VoiceLibraryEntry) => VoiceLibraryEntry,
): JsonObject {
  const row = rowOf(rows, id);
  if (!row) throw failure('voice_unknown');
  const stored = rows.store(edited(rows.read(row.entry_json)));
  rows.db.run('UPDATE voices SET entry_json = ? WHERE file_key = ?', stored, row.file_key);
  return {};
}

/** Written by hand: nobody vouches for it any more. */
function withText(request: JsonObject): (entry: VoiceLibraryEntry) => VoiceLibraryEntry {
  const { referenceText } = request;
  // The mere presence of the field is refused, whatever its value: a proof can only come in
  // through `saveTranscription`.
  if ('referenceTranscription' in request) throw failure('VOICE_REFERENCE_TRANSCRIPTION_PROOF_INTERNAL_ONLY');
  if (!isTextUpTo(referenceText, MAX_REFERENCE_TEXT)) throw failure('voice_reference_text_invalid');
  return ({ referenceTranscription: _, ...entry }) => ({ ...entry, referenceText });
}

function folderOf({ directory }: JsonObject): string {
  if (typeof directory !== 'string' || !isAbsolute(directory)) throw failure('voice_folder_invalid');
  return resolve(directory);
}

/**
 * What is no longer in the folder leaves the library, unless another of its folders has the same recording. One that somebody else has
 * named isn't looked into: it may lie on his server.
 */
function forgetOthers(
  rows: VoiceRows,
  directory: string,
  prepared: readonly PreparedVoice[],
  isOwn: (folder: string) => boolean,
): void {
  // Compared by the stored file and not by the original name. A recording renamed within its
  // folder has the same hash, so its voice stays.
  const kept = new Set(prepared.map(({ filePath }) => fileKeyOf(filePath)));
  // The folder being read is excluded: `prepared` already tells what is in it.
  const folders = directoriesOf(rows.db).filter((folder) => isOwn(folder) && !isSamePath(folder, directory));
  // Voices added as single files are not selected, so reading a folder never removes them. The
  // root comes from the row, so full records are read only for voices about to leave.
  const found = rows.db.all<VoiceRow & { root: string }>(
    `SELECT file_key, entry_json, json_extract(entry_json, '$.root') AS root FROM voices
      WHERE json_extract(entry_json, '$.source') = 'directory'`,
  );
  for (const { file_key, entry_json, root } of found) {
    if (!isSamePath(root, directory) || kept.has(file_key)) continue;
    const elsewhere = inOtherFolder(rows.read(entry_json), folders);
    if (elsewhere) {
      rows.db.run('UPDATE voices SET entry_json = ? WHERE file_key = ?', rows.store(elsewhere), file_key);
    } else rows.db.run('DELETE FROM voices WHERE file_key = ?', file_key);
  }
  // Also when the folder turned out empty, so it stays among the named ones.
  register(rows, directory);
}

/**
 * Takes the first remembered path that lies in one of these folders and still exists. The order of
 * the checks matters: the disk is asked only about paths inside `folders`, which holds none that
 * the user hasn't named.
 */
function inOtherFolder(entry: VoiceLibraryEntry, folders: readonly string[]): VoiceLibraryEntry | undefined {
  for (const originalPath of entry.originalPaths ?? []) {
    const root = folders.find((folder) => isInside(folder, originalPath));
    if (root && isFile(originalPath)) {
      return {
        ...entry,
        originalPath,
        root,
        relativePath: relative(root, originalPath).replaceAll('\\', '/'),
      };
    }
  }
  return undefined;
}

const register = ({ db }: VoiceRows, folder: string) =>
  db.run('INSERT OR IGNORE INTO directories VALUES (?)', resolve(folder));

/**
 * Adds a voice, or finds it again by its file key. Facts about the file come from the new reading,
 * while id, name, text and proof come from the stored entry.
 */
function put(rows: VoiceRows, voice: PreparedVoice, keepsExisting: boolean): void {
  const key = fileKeyOf(voice.filePath);
  const row = rows.db.get<VoiceRow>('SELECT file_key, entry_json FROM voices WHERE file_key = ?', key);
  if (row && keepsExisting) return;
  const known = row && rows.read(row.entry_json);
  const { name, referenceText, referenceTranscription } = known ?? {};
  // The set keeps first occurrences in order: stored `[a]` with original `a`, found again at `b`,
  // gives `[a, b]`. Older places must stay, since `inOtherFolder` searches them.
  const paths = [...(known?.originalPaths ?? []), known?.originalPath, voice.originalPath];
  // Later spreads win, so what is stored has to follow `voice`. The text is tested against
  // `undefined`, so one that was emptied on purpose also outlasts a text that comes with the new
  // reading.
  const entry: VoiceLibraryEntry = {
    id: known?.id ?? randomUUID(),
    ...voice,
    originalPaths: [...new Set(paths.filter((path) => path !== undefined))],
    ...(name && { name }),
    ...(referenceText !== undefined && { referenceText }),
    ...(referenceTranscription && { referenceTranscription }),
  };
  // Replacing deletes the old row and inserts a new one, so a voice found again moves to the end
  // of the list, which is ordered by `rowid`.
  rows.db.run('INSERT OR REPLACE INTO voices VALUES (?, ?)', key, rows.store(entry));
}

/**
 * Stores a recognised text with its proof if neither the text nor the recording has changed since
 * the writer looked. It all runs within one turn of the library, so no other library write can
 * come between check and change.
 */
function saveTranscription(rows: VoiceRows, payload: JsonObject): JsonObject {
  const { id, sourceSha256, expectedReferenceText, referenceText } = payload;
  const row = rowOf(rows, id);
  const entry = row && rows.read(row.entry_json);
  // A missing or null expectation means that there was no text. The file is hashed anew because
  // the writer's hash may be out of date.
  const isSame =
    entry &&
    entry.referenceText === (expectedReferenceText ?? undefined) &&
    hashFile(entry.filePath).sha256 === sourceSha256;
  if (!isSame) throw failure('VOICE_REFERENCE_SOURCE_CHANGED');
  // The cast checks nothing by itself; the conditions below do. They tie the proof to this
  // recording and, by its hash, to exactly this text.
  const proof = objectOf(payload.referenceTranscription) as VoiceReferenceTranscriptionProof;
  const isProven =
    isNonBlank(referenceText) &&
    referenceText.length <= MAX_REFERENCE_TEXT &&
    proof.source === 'local-audio-transcription' &&
    proof.sourceSha256 === sourceSha256 &&
    isDigest(proof.modelSha256) &&
    proof.textSha256 === hash('sha256', referenceText) &&
    typeof proof.engine === 'string';
  if (!isProven) throw failure('VOICE_REFERENCE_TRANSCRIPTION_INVALID');
  return change(rows, id, (voice) => ({ ...voice, referenceText, referenceTranscription: proof }));
}
