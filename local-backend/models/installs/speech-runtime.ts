// Puts the program that runs a speech model beside its weight. It is unpacked only after its list of files was looked at, and
// takes its place only after every listed file was proven; one that is there already is proven again.
import { randomUUID } from 'node:crypto';
import { copyFile, mkdtemp, readFile, realpath, rm } from 'node:fs/promises';
import { extname, join, posix } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { atomicJson, renameWithSharingRetry } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { flushTree } from '../../files/tree-files.ts';
import type { SpeechRecipe } from '../../inference/reviewed-recipes.ts';
import { workerCopyName } from '../adapters/reviewed-speech.ts';
import type { DownloadFile } from '../sources/pinned-download.ts';
import { realPathWithin } from './real-containment.ts';
import { runTool, tarTool } from './run-tool.ts';

/**
 * Paths inside the finished runtime folder, ready to be passed to the process that speaks.
 */
export interface SpeechRuntime {
  readonly executable: string;
  readonly worker: string;
}

type Runtime = SpeechRecipe['runtime'];

/**
 * Written into the staging folder after the files are proven. Its absence marks a runtime folder
 * as unfinished.
 */
const RECEIPT = 'installation.json';
/**
 * Holds for listing and for unpacking alike: 60 seconds, and 1,048,576 bytes as the limit for what
 * is captured.
 */
const TOOL_LIMITS = { timeout: 60_000, maxBytes: 1024 ** 2 };

/** `packagedWorker` is the script of the application that speaks with the program. */
export async function deploySpeechRuntime(
  packageFolder: string,
  runtime: Runtime,
  packagedWorker: string,
  download: DownloadFile,
): Promise<SpeechRuntime> {
  const folder = join(packageFolder, runtime.id);
  try {
    // Awaited inside the try, as a plain return would let the rejection pass by the catch.
    return await presentRuntime(packageFolder, folder, runtime, packagedWorker);
  } catch (error) {
    // A missing receipt means there is nothing finished to use, so a new runtime is built. A
    // receipt that doesn't fit, or a changed file, is thrown and leaves the folder as it is.
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  const archive = join(packageFolder, runtime.filename);
  await download(runtime.url, archive, { ...runtime, anonymous: true });
  // Made inside the package folder, so that the renames below stay on one file system and move the
  // folder in one step.
  const staging = await mkdtemp(join(packageFolder, '.runtime-'));
  const replaced = `${staging}-replaced`;
  try {
    const executable = await unpack(archive, staging, runtime.executable);
    await verifyFiles(staging, executable, runtime);
    const worker = workerCopyName(packagedWorker);
    await copyFile(packagedWorker, join(staging, worker));
    await atomicJson(join(staging, RECEIPT), { archiveSha256: runtime.sha256, executable });
    // Flushed before the rename, so that a folder under its final name doesn't hold a receipt
    // whose files never reached the disk.
    await flushTree(staging);
    // A folder that an interruption left unfinished stands in the way.
    await renameWithSharingRetry(folder, replaced).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    await renameWithSharingRetry(staging, folder);
    // Only now is the archive of no more use. After an earlier failure it is still there for the
    // next attempt.
    await rm(archive, { force: true });
    return { executable: join(folder, executable), worker: join(folder, worker) };
  } finally {
    // After success the staging folder has its new name, so only the replaced one is left to
    // remove. The force option lets missing folders pass.
    for (const left of [staging, replaced]) await rm(left, { recursive: true, force: true });
  }
}

/**
 * Proves a runtime that is already there, and brings its worker up to date without a download.
 */
async function presentRuntime(
  packageFolder: string,
  folder: string,
  runtime: Runtime,
  packagedWorker: string,
): Promise<SpeechRuntime> {
  const receipt = objectOf(JSON.parse(await readFile(join(folder, RECEIPT), 'utf8')));
  const executable = textOf(receipt.executable);
  // The receipt holds the path in the archive, such as "bin/speak", while the recipe names only
  // "speak", so just the last part is compared.
  if (receipt.archiveSha256 !== runtime.sha256 || posix.basename(executable) !== runtime.executable) {
    throw failure('MODEL_RUNTIME_RECEIPT_INVALID');
  }
  const real = await realPathWithin(packageFolder, folder);
  await verifyFiles(folder, executable, runtime);
  const worker = await realPathWithin(real, join(folder, workerCopyName(packagedWorker)));
  // The worker belongs to the application and may change while the archive doesn't. It is compared
  // byte by byte and replaced if it differs.
  if (!(await readFile(worker)).equals(await readFile(packagedWorker))) {
    // Copied under a random name first and then renamed, so the worker's own name never holds half
    // a script.
    const staged = join(folder, `.worker-${randomUUID()}${extname(packagedWorker)}`);
    try {
      await copyFile(packagedWorker, staged);
      await renameWithSharingRetry(staged, worker);
    } finally {
      await rm(staged, { force: true });
    }
  }
  return { executable: join(folder, executable), worker };
}

/** Answers where in the archive the executable lies. */
async function unpack(archive: string, folder: string, executable: string): Promise<string> {
  const tar = tarTool();
  const listed = (await runTool(tar, ['-tf', archive], TOOL_LIMITS)).split(/\r?\n/).filter(Boolean);
  // Refuses a leading slash, a colon or backslash anywhere, and ".." as a whole part: "../x" and
  // "a/../b" fail, "a..b" passes. This must come before unpacking, which writes wherever the names
  // lead.
  if (listed.some((entry) => /^\/|[:\\]|(?:^|\/)\.\.(?:\/|$)/.test(entry))) {
    throw failure('MODEL_RUNTIME_ARCHIVE_PATH_INVALID');
  }
  // Exactly one entry may have the name. With "bin/speak" and "other/speak" there would be no
  // telling which to run.
  const [found, ...others] = listed.filter((entry) => posix.basename(entry) === executable);
  if (found === undefined || others.length > 0) throw failure('MODEL_RUNTIME_EXECUTABLE_MISSING');
  await runTool(tar, ['-xf', archive, '-C', folder], TOOL_LIMITS);
  return found;
}

/**
 * The listed names lie beside the executable: for "bin/speak", an artifact "speak" is looked for
 * at "bin/speak" in the folder. Used on the staging folder as well as on a runtime in place.
 */
async function verifyFiles(folder: string, executable: string, { artifacts }: Runtime): Promise<void> {
  const real = await realpath(folder);
  for (const [name, sha256] of Object.entries(artifacts)) {
    const file = await realPathWithin(real, join(folder, posix.dirname(executable), name));
    if ((await hashInBlocks(file)).sha256 !== sha256) throw failure('MODEL_RUNTIME_FILE_HASH_MISMATCH');
  }
}
