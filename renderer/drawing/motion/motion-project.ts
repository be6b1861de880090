// A motion project in memory. Nothing here changes what it is given: each edit answers a new project.
import { zipSync } from 'fflate';
import { type Failure, failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  archivePath,
  isMotionArchiveSize,
  isMotionTextMember,
  MOTION_CONFIG,
  MOTION_MANIFEST,
  MOTION_TEXT_BYTES,
  type MotionFiles,
  type MotionPackageManifest,
  maxExtractedBytes,
  maxMotionArchiveBytes,
  motionArchiveSha256,
  motionConfigOf,
  readMotionArchiveMembers,
} from '../../../config/contracts/motion/motion-archive.ts';
import { extensionOf } from '../../../config/contracts/motion/motion-program.ts';
import { controlStatePath } from '../../../config/contracts/motion/pro-controls.ts';
import {
  documentPath,
  type MotionProDocument,
  validateProDocument,
} from '../../../config/contracts/motion/pro-document.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';

export interface MotionProject {
  readonly name: string;
  readonly manifest: MotionPackageManifest;
  /** By their paths, in their order; without the manifest. */
  readonly files: MotionFiles;
}

export interface DescribedMotionProject extends MotionProject, Readonly<MotionGeometry> {
  readonly type: MotionPackageManifest['projectType'];
  /** The whole path of the script with which it begins. */
  readonly entry: string;
}

interface Range {
  least: number;
  most: number;
  isWhole?: true;
  /** Of a composition that doesn't say. */
  usual: number;
}

/**
 * Both bounds are allowed values. `usual` stands in twice: for a field that a `pro` config leaves
 * out, and for all four when readStoredMotionProject can't use the settings.
 */
const PREVIEW: Readonly<Record<keyof MotionGeometry, Range>> = {
  width: { least: 1, most: 8192, isWhole: true, usual: 1280 },
  height: { least: 1, most: 8192, isWhole: true, usual: 720 },
  fps: { least: 1, most: 240, usual: 30 },
  duration: { least: 0.001, most: 3600, usual: 3 },
};
const PACKAGE_JSON = 'work/package.json';
/** They need nothing of the desktop. */
const HOUSEKEEPING = [MOTION_CONFIG, PACKAGE_JSON, 'work/README.md', 'work/.gitignore', 'work/.ignore'];
const COMPRESSION = 3;

export const prettyJson = (value: unknown): Uint8Array =>
  new TextEncoder().encode(`${JSON.stringify(value, null, 2)}\n`);

/**
 * Reads the settings out of the files and checks them in order: the config is there, it parses for
 * this project type, its entry is a member, and the four measures fit. The first check that fails
 * throws, so the caller learns of one fault at a time.
 */
export function describeMotionProject({ name, manifest, files }: MotionProject): DescribedMotionProject {
  const written = files.get(MOTION_CONFIG);
  if (!written) throw failure('motion_config_missing');
  const config = motionConfigOf(written, manifest.projectType);
  if (!config) throw failure('motion_config_unsupported');
  // The config names its entry relative to `work/`, while the files are keyed by whole paths:
  // `src/motion.js` becomes `work/src/motion.js`.
  const entry = `work/${config.entry}`;
  if (!archivePath(entry) || !files.has(entry) || !isMotionTextMember(entry))
    throw failure('motion_entry_invalid');
  const measure = (field: keyof MotionGeometry): number => {
    const { least, most, isWhole, usual } = PREVIEW[field];
    // Only a `pro` project may leave a measure out: without `fps` it gets 30, while a `standard`
    // one keeps undefined and fails the check below. A null isn't undefined, so it fails for both.
    const value = config[field] === undefined && manifest.projectType === 'pro' ? usual : config[field];
    // Only width and height must be whole: 29.97 passes as `fps`, but 1280.5 is refused as a
    // width.
    const isFitting =
      isFiniteNumber(value) && value >= least && value <= most && (!isWhole || Number.isInteger(value));
    if (!isFitting) throw failure('motion_preview_range', { field });
    return value;
  };
  const [width, height, fps, duration] = (['width', 'height', 'fps', 'duration'] as const).map(measure) as [
    number,
    number,
    number,
    number,
  ];
  return { name, manifest, files, type: manifest.projectType, entry, width, height, fps, duration };
}

export const readMotionProjectFile = async (file: Blob, name: string): Promise<DescribedMotionProject> =>
  describeMotionProject(await unpackedProject(file, name));

/** One that is being written may have settings that nobody can run yet: they are still the user's text. */
export async function readStoredMotionProject(file: Blob, name: string): Promise<DescribedMotionProject> {
  const project = await unpackedProject(file, name);
  const { projectType: type, delivery } = project.manifest;
  // The manifest's entry is used because the config may be unreadable at this moment.
  // packMotionProjectArchive writes it there without `work/`, so the prefix is put back.
  const entry = `work/${textOf(objectOf(delivery).entry)}`;
  const isWritten = project.files.has(MOTION_CONFIG) && project.files.has(entry) && isMotionTextMember(entry);
  // A sound project is described as usual. A faulty one whose config or entry is absent goes the
  // same way, so that describeMotionProject throws the exact failure. Only a project with both
  // members present and some other fault reaches the fallback below.
  if (motionProjectFault(project) === undefined || !isWritten) return describeMotionProject(project);
  const { width, height, fps, duration } = PREVIEW;
  // These aren't the sizes that the user wrote: such a project is described as 1280 by 720 at 30
  // fps for 3 seconds until its settings can be read.
  const usual = { width: width.usual, height: height.usual, fps: fps.usual, duration: duration.usual };
  return { ...project, type, entry, ...usual };
}

async function unpackedProject(file: Blob, name: string): Promise<MotionProject> {
  // Checked before arrayBuffer, so that a file of the wrong size is never loaded into memory.
  if (!isMotionArchiveSize(file.size)) throw failure('motion_archive_size');
  const { manifest, files } = await readMotionArchiveMembers(new Uint8Array(await file.arrayBuffer()));
  return { name, manifest, files };
}

/** Why it can't be shown or filmed as it is written. */
export function motionProjectFault(project: MotionProject): Failure | undefined {
  try {
    describeMotionProject(project);
    return undefined;
  } catch (error) {
    return failureOf(error);
  }
}

export function readMotionProjectText({ files }: MotionProject, path: string): string {
  const content = files.get(path);
  if (!isMotionTextMember(path) || !content || content.length > MOTION_TEXT_BYTES) {
    throw failure('motion_text_unreadable');
  }
  // With `fatal` bad bytes throw. Otherwise they would turn into replacement characters, and the
  // next write would store those over the original bytes.
  return new TextDecoder('utf-8', { fatal: true }).decode(content);
}

/** Nothing where writing would destroy what is there: it is too large, or not in UTF-8. */
export function motionMemberText(project: MotionProject, path: string): string | undefined {
  try {
    return readMotionProjectText(project, path);
  } catch {
    return undefined;
  }
}

/**
 * Puts the new bytes where the old ones stood, so the order of the files is kept, and the other
 * members share their arrays with the old project. An unknown path changes nothing, which is why
 * callers check it first. Fields that describeMotionProject derived, such as `width`, are carried
 * over even when the config is replaced: describe the result again to renew them.
 */
const withMember = <Project extends MotionProject>(
  project: Project,
  path: string,
  content: Uint8Array,
): Project => ({
  ...project,
  files: new Map([...project.files].map(([name, bytes]) => [name, name === path ? content : bytes])),
});

export function writeMotionProjectText<Project extends MotionProject>(
  project: Project,
  path: string,
  text: string,
): Project {
  const content = new TextEncoder().encode(text);
  // The limit counts UTF-8 bytes and not characters: a text of 1000 Chinese characters takes about
  // 3000. A path that isn't in the project yet is refused, so this can't add a file.
  if (content.length > MOTION_TEXT_BYTES || !isMotionTextMember(path) || !project.files.has(path)) {
    throw failure('motion_text_unwritable');
  }
  return withMember(project, path, content);
}

/** Its settings with another size or length; nothing while they are half written. */
export function withMotionGeometry<Project extends MotionProject>(
  project: Project,
  change: Partial<MotionGeometry>,
): Project | undefined {
  const settings = parsedJson(motionMemberText(project, MOTION_CONFIG) ?? '');
  // Settings that `change` doesn't mention, such as the entry, stay as they are. The new values
  // aren't checked against PREVIEW here; describeMotionProject does that.
  return isObject(settings)
    ? withMember(project, MOTION_CONFIG, prettyJson({ ...settings, ...change }))
    : undefined;
}

export async function replaceMotionProjectAsset<Project extends MotionProject>(
  project: Project,
  path: string,
  file: File,
): Promise<Project> {
  // The path stays the same while the content changes, so the extension has to match: a PNG can't
  // take the place of an MP3 under its name.
  const isFitting =
    project.files.has(path) &&
    file.size > 0 &&
    file.size <= maxMotionArchiveBytes &&
    extensionOf(file.name) === extensionOf(path);
  if (!isFitting) throw failure('motion_asset_differs');
  return withMember(project, path, new Uint8Array(await file.arrayBuffer()));
}

/** The controls of older packages are part of the document now. */
export function replaceProDocument(
  project: DescribedMotionProject,
  document: MotionProDocument,
): DescribedMotionProject {
  if (project.type !== 'pro') throw failure('motion_without_controls');
  const files = new Map(project.files);
  // Setting a path that exists keeps its place in the order; a new one goes to the end.
  files.set(documentPath, new TextEncoder().encode(JSON.stringify(validateProDocument(document))));
  files.delete(controlStatePath);
  return { ...project, files };
}

/** Whether it takes more than the frame in which a single script runs. */
export function motionProjectNeedsDesktop(project: DescribedMotionProject): boolean {
  try {
    const own = [project.entry, ...HOUSEKEEPING];
    // One member besides the entry and the housekeeping files is enough, such as a second script
    // or a picture.
    if ([...project.files.keys()].some((path) => !own.includes(path))) return true;
    const config = JSON.parse(readMotionProjectText(project, MOTION_CONFIG));
    if (config.audio) return true;
    if (!project.files.has(PACKAGE_JSON)) return false;
    const { dependencies } = JSON.parse(readMotionProjectText(project, PACKAGE_JSON));
    // Only `dependencies` counts here; a package.json that lists nothing but `devDependencies`
    // still runs in the frame.
    return Object.keys(objectOf(dependencies)).length > 0;
  } catch {
    // Settings or a package.json that can't be read or parsed count as needing the desktop.
    return true;
  }
}

/** Also with settings that are half written: they are kept as they are, and what they said last holds for the package. */
export async function packMotionProjectArchive(project: DescribedMotionProject): Promise<File> {
  // A sound config decides the entry and type anew, since it may have been edited after the
  // project was described. With a fault, the values already in `project` are kept.
  const { entry, type } = motionProjectFault(project) ? project : describeMotionProject(project);
  const { manifest, files, name } = project;
  let size = 0;
  const listed: MotionPackageManifest['files'] = [];
  for (const [path, content] of files) {
    // Adds up the uncompressed sizes and stops before hashing the member that goes over the limit.
    size += content.length;
    if (size > maxExtractedBytes) throw failure('motion_archive_large');
    listed.push({ path, size: content.length, sha256: await motionArchiveSha256(content) });
  }
  const delivery = objectOf(manifest.delivery);
  // A copy, because the hash is assigned into it below and the manifest passed in must stay
  // unchanged.
  const dependencies: JsonObject = isObject(delivery.dependencies)
    ? { ...delivery.dependencies }
    : { required: type === 'pro' };
  if (dependencies.required === true && typeof dependencies.lockfile === 'string') {
    // The lockfile is named relative to `work/` too: `package-lock.json` is looked up as
    // `work/package-lock.json`, and its fresh hash replaces an older one.
    const lock = listed.find(({ path }) => path === `work/${dependencies.lockfile}`);
    if (!lock) throw failure('motion_lockfile_missing');
    Object.assign(dependencies, { sha256: lock.sha256 });
  }
  // The later keys override those of the old manifest, so sizes and hashes describe the files as
  // they are now. The manifest isn't in its own list.
  const written = prettyJson({
    ...manifest,
    workState: 'unverified',
    files: listed,
    delivery: {
      ...delivery,
      config: MOTION_CONFIG.slice('work/'.length),
      entry: entry.slice('work/'.length),
      runtimeVersion: 1,
      dependencies,
    },
  });
  if (written.length > 2 * MOTION_TEXT_BYTES || size + written.length > maxExtractedBytes) {
    throw failure('motion_archive_large');
  }
  const archive = zipSync(
    { ...Object.fromEntries(files), [MOTION_MANIFEST]: written },
    { level: COMPRESSION },
  );
  // The compressed size is known only now, so this limit comes after the one on the extracted
  // bytes.
  if (archive.length > maxMotionArchiveBytes) throw failure('motion_archive_full');
  // An ending that is there already isn't doubled: `clip.VMG` and `clip` both become `clip.vmg`.
  const fileName = `${textOf(name).replace(/\.vmg$/i, '')}.vmg`;
  return new File([archive as Uint8Array<ArrayBuffer>], fileName, { type: 'application/zip' });
}
