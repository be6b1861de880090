// Turns files on the disk into voices: recordings to imitate, and trained weights with what belongs to them.
import { closeSync, type Dirent, openSync, readdirSync, readSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { MAX_VOICE_NAME_LENGTH } from '../../../config/contracts/identifiers.ts';
import type { VoiceFileEntry, VoiceFormat } from '../../../config/contracts/media/voice-library.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { errorCode } from '../../files/error-code.ts';
import { referenceTextBeside } from '../../repositories/voices/reference-text.ts';

export const VOICE_EXTENSIONS: ReadonlySet<string> = new Set(['.pth', '.wav', '.flac', '.mp3']);

const MAX_DEPTH = 20;
/**
 * A scan that reaches this number ends early and gives what it has; it does not fail.
 */
const MAX_ENTRIES = 10_000;
const MAX_PICKED = 1000;
const SMALLEST_WEIGHT = 1024 ** 2;
/**
 * Only this much of a weight is read, however large the file is.
 */
const WEIGHT_START = 64 * 1024;
const WEIGHT_WORDS = ['weight', 'config', 'f0'];
const PICKED_GROUP = '单独添加';
/** Where programs keep sounds and weights of their own. */
const SKIPPED_FOLDER =
  /^(?:runtime|site-packages|node_modules|_internal|python\d*|pretrained(?:_v\d+)?|pretrained_models|test|tests|test_data)$/i;
/**
 * Matches whole folder names inside a path, so a file that is itself called rmvpe.pth is not
 * caught by its name.
 */
const HELPER_WEIGHTS = /(?:^|[\\/])(?:uvr5_weights|pretrained_models|pretrained|rmvpe|hubert)[\\/]/i;

/** `isKnown` tells whether voices of a folder are in use: one that can't be read must not look empty then. */
export function scanVoiceDirectory(
  directory: string,
  isKnown: (folder: string) => boolean = () => false,
): VoiceFileEntry[] {
  if (!isAbsolute(directory)) throw failure('voice_directory_must_be_absolute');
  const root = resolve(directory);
  if (!statSync(root).isDirectory()) throw failure('voice_directory_not_directory');
  const found: VoiceFileEntry[] = [];
  // Holds real paths, so a folder that is reached under two names is read once and can't lead the
  // walk in circles.
  const visited = new Set<string>();

  const walk = (folder: string, depth: number) => {
    for (const entry of entriesOf(folder)) {
      // Checked before each entry, so once the list is full the outer levels of the walk stop at
      // their next entry too.
      if (found.length >= MAX_ENTRIES) return;
      if (entry.name.startsWith('.')) continue;
      const path = join(folder, entry.name);
      // Symbolic links count as neither directory nor file in these entries, so they are passed
      // over.
      if (entry.isDirectory()) {
        if (depth < MAX_DEPTH && !SKIPPED_FOLDER.test(entry.name)) walk(path, depth + 1);
      } else if (entry.isFile() && isVoiceName(path) && !isHelperWeight(path)) {
        // A file that vanishes or can't be read between the listing and this call is left out, and
        // the scan goes on.
        const voice = entryOrNothing(path, root);
        if (voice) found.push(voice);
      }
    }
  };

  const entriesOf = (folder: string): Dirent[] => {
    try {
      const real = realpathSync.native(folder);
      if (visited.has(real)) return [];
      visited.add(real);
      return readdirSync(folder, { withFileTypes: true });
    } catch (error) {
      // Systems keep closed folders of their own at the top of a disk.
      const isClosed = ['EACCES', 'EPERM'].includes(errorCode(error) ?? '');
      // The chosen folder itself must be readable, and so must one whose voices are in use: an
      // empty answer would look as if those voices had been deleted. Any other error, such as a
      // folder removed during the walk, ends the whole scan.
      if (isClosed && folder !== root && !isKnown(folder)) return [];
      throw error;
    }
  };

  // Must come after entriesOf has been assigned, since walk calls it.
  walk(root, 0);
  const { compare } = new Intl.Collator('zh-CN');
  return found.sort((one, other) => compare(one.group, other.group) || compare(one.name, other.name));
}

/**
 * All or nothing: one path that is relative, missing or of another format fails the whole
 * selection. The rules for skipped folders and helper weights don't apply here, because the user
 * has named each file.
 */
export function describeVoiceFiles(paths: readonly string[]): VoiceFileEntry[] {
  if (paths.length > MAX_PICKED) throw failure('voice_file_selection_invalid');
  return paths.map((path) => {
    if (!isAbsolute(path)) throw failure('voice_file_must_be_absolute');
    const file = resolve(path);
    // The file's own folder serves as root, so relativePath is just the file name.
    const voice = voiceEntry(file, dirname(file), 'file');
    if (!voice) throw failure('voice_file_format_unsupported');
    return { ...voice, group: PICKED_GROUP };
  });
}

/** The file that a trained weight needs beside it. One of another weight is never taken in its place. */
export function pairedVoiceIndex(weight: string): string | undefined {
  const name = basename(weight, extname(weight));
  const folder = dirname(weight);
  // For /m/assets/weights/singer.pth this is /m/logs.
  const logs = join(dirname(dirname(folder)), 'logs');
  for (const place of [folder, logs, join(logs, 'imported-indexes')]) {
    // For singer.pth both singer.index and singer_a.index match, but singers.index does not. The
    // case of the extension is ignored, that of the name is not.
    const [index, ...others] = namesIn(place).filter(
      (file) =>
        extname(file).toLowerCase() === '.index' &&
        (file.slice(0, -'.index'.length) === name || file.startsWith(`${name}_`)),
    );
    // A place with several matches is as good as one with none: the next is tried, and without a
    // single match anywhere the weight goes without an index.
    if (index && others.length === 0) return join(place, index);
  }
  return undefined;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // Most weights have no logs folder near them, so a place that can't be listed counts as empty.
    return [];
  }
}

function entryOrNothing(path: string, root: string): VoiceFileEntry | undefined {
  try {
    return voiceEntry(path, root, 'directory');
  } catch {
    return undefined;
  }
}

function voiceEntry(
  filePath: string,
  root: string,
  source: VoiceFileEntry['source'],
): VoiceFileEntry | undefined {
  const status = statSync(filePath);
  // Needed for picked files, which reach this point with neither their type nor their extension
  // checked.
  if (!status.isFile() || !isVoiceName(filePath)) return undefined;
  const extension = extname(filePath);
  const format = extension.slice(1).toLowerCase() as VoiceFormat;
  const isWeight = format === 'pth';
  if (isWeight && !isTrainedWeight(filePath, status.size)) return undefined;
  const lastModified = Math.floor(status.mtimeMs);
  // Forward slashes on every system, so that groups taken from this path look the same everywhere.
  const relativePath = relative(root, filePath).replaceAll('\\', '/');
  const indexPath = isWeight ? pairedVoiceIndex(filePath) : undefined;
  const referenceText = isWeight ? undefined : referenceTextBeside(filePath);
  const folder = dirname(relativePath);
  // The id is made of path, size and time in whole milliseconds: an unchanged file keeps it from
  // scan to scan, and a file that is moved or written again gets another.
  return {
    id: `local-voice:${sha256(`${filePath}\0${status.size}\0${lastModified}`).slice(0, 24)}`,
    name: shortName(basename(filePath, extension)),
    fileName: basename(filePath),
    filePath,
    root,
    relativePath,
    group: folder === '.' ? basename(root) : folder,
    format,
    voiceKind: isWeight ? 'rvc-weight' : 'reference-audio',
    ...(indexPath && { indexPath }),
    ...(referenceText && { referenceText }),
    fileSizeBytes: status.size,
    lastModified,
    source,
  };
}

/** Many recordings are named after all that is said in them. No character is cut in half. */
const shortName = (name: string): string =>
  name
    .trim()
    .slice(0, MAX_VOICE_NAME_LENGTH)
    .replace(/[\ud800-\udbff]$/, '');

const isVoiceName = (path: string) => VOICE_EXTENSIONS.has(extname(path).toLowerCase());

/**
 * Recordings in such folders are still taken; only weights are held back.
 */
const isHelperWeight = (path: string) => extname(path).toLowerCase() === '.pth' && HELPER_WEIGHTS.test(path);

/** Path lists of Python and states of a training have the same extension. */
function isTrainedWeight(path: string, size: number): boolean {
  // Saves opening small files, and makes sure that the part read below lies within the file.
  if (size < SMALLEST_WEIGHT) return false;
  const start = Buffer.alloc(WEIGHT_START);
  const file = openSync(path, 'r');
  try {
    readSync(file, start, 0, WEIGHT_START, 0);
  } finally {
    closeSync(file);
  }
  // The words may stand in any order, but all of them must occur in the part that was read.
  return WEIGHT_WORDS.every((word) => start.includes(word, 0, 'latin1'));
}
