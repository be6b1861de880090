// What a runtime consists of, file by file. Two folders with the same manifest hold the same application.
import { hash } from 'node:crypto';
import { closeSync, type Dirent, openSync, readdirSync, readSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import { bundledAsrModels } from '../../config/contracts/media/audio-transcription.ts';
import { fail } from '../../config/contracts/release/fail.ts';
import { count, list, type Of, record, text } from '../../config/contracts/schema.ts';
import { hashInBlocks } from '../../local-backend/files/metered-copy.ts';
import { fileIdentity, rememberVerified } from '../../local-backend/files/verified-files.ts';
import { assertPlainAncestors } from './windowsRuntimeFilesystem.ts';

/**
 * Walks a folder and makes a list of path, size and SHA-256 for each file, which can then be
 * compared with an expected list. Small files are hashed during the walk itself. Larger ones, and
 * the known speech models, get a placeholder whose index is queued, and four workers fill these in
 * afterwards. The order of the walk is part of the result, since two lists are compared position
 * by position.
 */
const ENTRY = record({ path: text, bytes: count, sha256: text });
export const RUNTIME_MANIFEST = list(ENTRY);
export type RuntimeManifestEntry = Of<typeof ENTRY>;

const SPEECH_FOLDER = 'resources/asr-windows-x64/';
/** What fits in here is read at once; larger files are read in blocks, while others wait for the disk. */
const SMALL_BYTES = 1024 * 1024;
const AT_A_TIME = 4;
/** An application that is open meanwhile goes on answering. */
const SLICE_MS = 10;

/** By path, each folder at its place. With `registerSpeech`, speech models that are as they ought to be needn't be read again. */
export async function completeRuntimeManifest(
  root: string,
  registerSpeech = false,
): Promise<RuntimeManifestEntry[]> {
  assertPlainAncestors(root);
  const base = resolve(root);
  const speech = registerSpeech ? speechDigests() : {};
  const entries: RuntimeManifestEntry[] = [];
  const others: number[] = [];
  const buffer = Buffer.allocUnsafe(SMALL_BYTES);
  let since = performance.now();
  for (const path of filesBeneath(base)) {
    // A speech model counts as full-sized without being opened here. That sends it to
    // `largeEntry`, which is where its known digest is compared.
    const bytes = speech[path] ? SMALL_BYTES : readStart(join(base, path), buffer);
    // A full buffer can't tell whether the file goes on, so a file of exactly 1,048,576 bytes is
    // queued with the large ones.
    const isSmall = bytes < SMALL_BYTES;
    if (!isSmall) others.push(entries.length);
    // The placeholder keeps the place of a queued file in the order; its size and empty digest are
    // both replaced later.
    entries.push({ path, bytes, sha256: isSmall ? hash('sha256', buffer.subarray(0, bytes)) : '' });
    if (performance.now() - since < SLICE_MS) continue;
    await breathe();
    since = performance.now();
  }
  async function hashOthers(): Promise<void> {
    // Taking an index involves no await, so two workers never get the same one.
    for (let at = others.pop(); at !== undefined; at = others.pop()) {
      const { path } = entries[at]!;
      entries[at] = await largeEntry(base, path, speech[path]);
    }
  }
  await Promise.all(Array.from({ length: AT_A_TIME }, hashOthers));
  return entries;
}

export async function requireSameRuntime(
  root: string,
  expected: readonly RuntimeManifestEntry[],
  registerSpeech = false,
): Promise<void> {
  const found = await completeRuntimeManifest(root, registerSpeech);
  const isSame =
    found.length === expected.length &&
    found.every(({ path, bytes, sha256 }, at) => {
      const other = expected[at]!;
      return path === other.path && bytes === other.bytes && sha256 === other.sha256;
    });
  if (!isSame) fail('COMPLETE_RUNTIME_HASH_MISMATCH', root);
}

async function largeEntry(base: string, path: string, known?: string): Promise<RuntimeManifestEntry> {
  const file = join(base, path);
  const before = known ? fileIdentity(file) : null;
  const { sha256, size } = await hashInBlocks(file);
  // A speech model with another digest isn't refused here. Its real digest goes into the entry,
  // and the comparison with the expected list shows the difference.
  if (sha256 === known) rememberVerified(file, sha256, before);
  return { path, bytes: size, sha256 };
}

/** As many bytes as the buffer holds, or all that there are. */
function readStart(path: string, buffer: Buffer): number {
  const file = openSync(path, 'r');
  try {
    let size = 0;
    for (;;) {
      // One read may bring fewer bytes than asked for, so only a read of 0 bytes or a full buffer
      // ends the loop.
      const read = readSync(file, buffer, size, buffer.length - size, size);
      size += read;
      if (read === 0 || size === buffer.length) return size;
    }
  } finally {
    closeSync(file);
  }
}

function* filesBeneath(folder: string, way = ''): Generator<string> {
  // Names are compared by code unit, so the order doesn't depend on the language of the system. A
  // folder is sorted by its bare name: "a/x" comes before "a.txt", though sorting whole paths
  // would turn them round.
  const byName = (one: Dirent, other: Dirent) => (one.name < other.name ? -1 : 1);
  // An empty folder yields nothing and therefore leaves no trace in the manifest.
  for (const entry of readdirSync(folder, { withFileTypes: true }).sort(byName)) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) fail('RUNTIME_REPARSE_POINT_DENIED', path);
    if (entry.isDirectory()) yield* filesBeneath(path, `${way}${entry.name}/`);
    else if (entry.isFile()) yield `${way}${entry.name}`;
    else fail('RUNTIME_FILE_TYPE_DENIED', path);
  }
}

function speechDigests(): Readonly<Record<string, string>> {
  const models = [...bundledAsrModels.values()].flatMap(({ files }) => Object.entries(files));
  return Object.fromEntries(models.map(([name, digest]) => [`${SPEECH_FOLDER}${name}`, digest]));
}
