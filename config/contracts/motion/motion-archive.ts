// A motion package (".vmg"): one ZIP with an editable motion project. It may come from a stranger, so each name and size is
// judged before anything is unpacked, and every file is held against the list that the package brings.
import { unzipSync } from 'fflate';
import { failure } from '../failure.ts';
import { isNonEmptyText, isObject, type JsonObject, listOf, objectOf } from '../json-values.ts';
import { sha256BytesHex } from '../values/sha256.ts';

/**
 * The ZIP as it arrives, 33,554,432 bytes at most.
 */
export const maxMotionArchiveBytes = 32 * 1024 * 1024;
/**
 * For all members together, the manifest included, by the sizes that the ZIP states.
 */
export const maxExtractedBytes = 96 * 1024 * 1024;
/** Of a member that is opened or saved as text. */
export const MOTION_TEXT_BYTES = 1024 * 1024;
/**
 * The one member that may lie outside "work/".
 */
export const MOTION_MANIFEST = 'manifest.json';
export const MOTION_CONFIG = 'work/zv.json';

export type MotionProjectType = 'standard' | 'pro';

export interface MotionFileEntry {
  /**
   * The full name in the ZIP, "work/" included.
   */
  path: string;
  /**
   * Of the unpacked content, in bytes.
   */
  size: number;
  sha256: string;
}

/**
 * The type guard below checks only the head and that there is a list. The entries are judged one
 * by one while the archive is read.
 */
export interface MotionPackageManifest extends JsonObject {
  format: 'fabrio-motion-project';
  version: 2;
  projectType: MotionProjectType;
  files: MotionFileEntry[];
}

export interface MotionProjectConfig extends JsonObject {
  version: 3;
  runtimeVersion: 1;
  projectType: MotionProjectType;
  /** Below "work/". */
  entry: string;
}

export type MotionFiles = ReadonlyMap<string, Uint8Array>;

export interface MotionArchive {
  manifest: MotionPackageManifest;
  /**
   * Without the manifest, which stands beside it.
   */
  files: Map<string, Uint8Array>;
}

/**
 * The end record that closes every ZIP takes 22 bytes by itself, so nothing shorter can be one.
 */
const SHORTEST_ARCHIVE = 22;
const MAX_MEMBERS = 2048;
const MAX_MANIFEST_BYTES = 2 * 1024 * 1024;
const MAX_PATH_LENGTH = 512;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no system takes them in a name
const FORBIDDEN = /[<>:"|?*\\\u0000-\u001f]/;
/**
 * Windows reserves these names in any case and with any extension: "con.png" is caught,
 * "console.png" is not.
 */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?:\.|$)/i;
const TEXT_NAME =
  /(?:^|\/)(?:[^/]+\.(?:js|mjs|cjs|jsx|ts|tsx|mts|json|css|md|txt|ya?ml)|\.gitignore|\.ignore)$/i;
/**
 * Scripts in these folders aren't treated as the project's own text, whatever their extension.
 */
const FOREIGN_FOLDER = /\/(?:node_modules|\.git)\//;

export const isMotionArchiveSize = (bytes: number): boolean =>
  bytes >= SHORTEST_ARCHIVE && bytes <= maxMotionArchiveBytes;

/** Whether a member may have this name, on every system that might unpack it. */
export function archivePath(path: string): boolean {
  if (path === MOTION_MANIFEST) return true;
  if (!path.startsWith('work/') || path.length > MAX_PATH_LENGTH) return false;
  // An empty part means a doubled or trailing slash, so entries for folders are refused as well.
  // The rule against a final dot also stops "." and "..", which keeps a path from climbing out of
  // "work/".
  return path
    .split('/')
    .every((part) => part !== '' && !FORBIDDEN.test(part) && !/[. ]$/.test(part) && !DEVICE.test(part));
}

export const isMotionTextMember = (path: string): boolean =>
  path.startsWith('work/') && TEXT_NAME.test(path) && !FOREIGN_FOLDER.test(path);

export const motionArchiveSha256 = (bytes: Uint8Array): Promise<string> =>
  sha256BytesHex(bytes as Uint8Array<ArrayBuffer>);

/**
 * The order matters: size first, then the names and stated sizes while unpacking, then the
 * manifest, and last each file against its entry. Nothing is answered unless all of it agrees.
 */
export async function readMotionArchiveMembers(bytes: Uint8Array): Promise<MotionArchive> {
  if (!isMotionArchiveSize(bytes.length)) throw failure('motion_archive_size');
  const files = unpacked(bytes);
  const written = files.get(MOTION_MANIFEST);
  if (!written) throw failure('motion_manifest_missing');
  files.delete(MOTION_MANIFEST);
  const manifest: unknown = JSON.parse(new TextDecoder().decode(written));
  // Equal counts, together with the ban on repeated paths below, make the list and the files match
  // one to one. Without the count, a file that nobody listed would slip through.
  if (!isManifest(manifest) || manifest.files.length !== files.size) {
    throw failure('motion_manifest_unsupported');
  }
  const listed = new Set<string>();
  for (const entry of listOf(manifest.files)) {
    const { path, size, sha256 } = objectOf(entry);
    // A path that was already listed gets no content and so fails like a missing file. For two
    // files, naming a.txt twice would otherwise hide b.txt.
    const content = isNonEmptyText(path) && !listed.has(path) ? files.get(path) : undefined;
    // The digest is computed only if the size agrees. An empty file passes too, since an array of
    // length 0 still counts as present.
    const isSame = content && size === content.length && sha256 === (await motionArchiveSha256(content));
    if (!isSame) throw failure('motion_manifest_differs');
    listed.add(path as string);
  }
  return { manifest, files };
}

function unpacked(bytes: Uint8Array): Map<string, Uint8Array> {
  const names = new Set<string>();
  let total = 0;
  const members = unzipSync(bytes, {
    // Asked about each member before that member is unpacked; throwing here ends the whole
    // reading.
    filter({ name, originalSize }) {
      // Compared in lower case, because on a system that ignores case "A.png" and "a.png" would
      // overwrite each other.
      const known = name.toLowerCase();
      if (!archivePath(name) || names.has(known) || names.size >= MAX_MEMBERS) {
        throw failure('motion_archive_paths');
      }
      names.add(known);
      total += originalSize;
      // The manifest counts toward the total and has a tighter limit of its own, as it is decoded
      // and parsed in one piece.
      if (total > maxExtractedBytes || (name === MOTION_MANIFEST && originalSize > MAX_MANIFEST_BYTES)) {
        throw failure('motion_archive_large');
      }
      return true;
    },
  });
  return new Map(Object.entries(members));
}

const isManifest = (value: unknown): value is MotionPackageManifest =>
  isObject(value) &&
  value.format === 'fabrio-motion-project' &&
  value.version === 2 &&
  (value.projectType === 'standard' || value.projectType === 'pro') &&
  Array.isArray(value.files);

/** What a package says of itself; nothing where this version can't run it. */
export function motionConfigOf(
  written: Uint8Array,
  projectType: MotionProjectType,
): MotionProjectConfig | undefined {
  // Text that can't be parsed throws, while readable settings of another version, or of another
  // project type than the one passed in, give undefined.
  const config = settingsIn(written);
  const isKnown =
    isObject(config) &&
    config.version === 3 &&
    config.runtimeVersion === 1 &&
    config.projectType === projectType &&
    typeof config.entry === 'string';
  return isKnown ? (config as MotionProjectConfig) : undefined;
}

/** People write them by hand. */
function settingsIn(written: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(written));
  } catch (error) {
    // Passes on the parser's message, so that whoever wrote the settings can find the mistake.
    throw failure('motion_config_unreadable', { text: error instanceof Error ? error.message : '' });
  }
}
