// Takes the application out of its installer without running it, and compares what comes out with what was listed.
import { lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import { runCaptured } from '../../../local-backend/processes/captured-run.ts';
import {
  CANDIDATE_RUNTIME,
  CURRENT,
  INSTALLER_NAME,
  RELEASE_LAUNCHER,
  VERIFIED_LAUNCHER,
} from '../runtime-layout.ts';
import { readOwnership } from '../updates/update-plan.ts';
import { isPlainFile } from '../windowsRuntimeFilesystem.ts';
import { IGNORED_FOLDERS, inventoryFromListing } from './payload-listing.ts';

const COMMAND_TIMEOUT = 10 * 60 * 1000;
const MAX_LISTING = 32 * 2 ** 20;
const PAYLOADS: Readonly<Record<string, string>> = { x64: 'app-64.7z', arm64: 'app-arm64.7z' };
/**
 * Makes the archive program write its output in UTF-8, as run decodes it, and keeps progress lines
 * out of the listing.
 */
const QUIETLY = ['-sccUTF-8', '-bsp0'];

/** Answers the folder of the runtime, beside the installer. */
export async function extractWindowsInstallerPayload({
  installer,
  stage,
  arch,
  version,
  extractor,
  verifyInstaller,
}: {
  installer: string;
  stage: string;
  arch: string;
  version: string;
  extractor: string;
  verifyInstaller(path: string): Promise<unknown>;
}): Promise<string> {
  // Own keys only: an arch such as "constructor" must not find an inherited member.
  const payload = Object.hasOwn(PAYLOADS, arch) ? PAYLOADS[arch] : undefined;
  const isComplete = [installer, stage, extractor].every(
    (path) => typeof path === 'string' && isAbsolute(path),
  );
  if (!payload || !isComplete || typeof verifyInstaller !== 'function') {
    return fail('UPDATE_RUNTIME_INPUT_INVALID');
  }
  // The installer may already lie in the stage, but nothing else may. The archive program is told
  // to answer yes to its questions, so a leftover file could be overwritten without notice.
  const others = readdirSync(stage).filter((name) => name !== basename(installer));
  if (others.length > 0) return fail('UPDATE_RUNTIME_STAGE_NOT_EMPTY');

  async function run(command: string, args: string[]): Promise<string> {
    const { stdout, stderr, exit, endedBy } = await runCaptured(extractor, [command, ...QUIETLY, ...args], {
      cwd: dirname(extractor),
      timeout: COMMAND_TIMEOUT,
      maxBytes: MAX_LISTING,
    });
    // A program that couldn't be run throws its own error. One that ran fails on a nonzero code,
    // or when it was ended early, even if the code is 0.
    if (exit.error) throw exit.error;
    if (exit.code === 0 && !endedBy) return stdout.toString('utf8');
    throw failure('UPDATE_EXTRACTOR_FAILED', { text: `UPDATE_EXTRACTOR_FAILED:${endedBy ?? stderr.trim()}` });
  }

  // Comes before the archive program opens the file for the first time, and is repeated after the
  // extraction to show that the installer is still the same.
  await verifyInstaller(installer);
  // The program takes only its system's own way to write a path, and ends well when it has found nothing.
  await run('e', ['-tNsis', '-y', `-o${stage}`, '--', installer, join('$PLUGINSDIR', payload)]);
  const archive = join(stage, payload);
  if (!isPlainFile(archive)) return fail('UPDATE_RUNTIME_PAYLOAD_MISSING');
  // The listing is judged before anything is unpacked: a refused path, link or size throws here,
  // and the "x" command below never runs.
  const expected = inventoryFromListing(await run('l', ['-t7z', '-slt', '-ba', '--', archive]));
  const runtime = join(stage, CANDIDATE_RUNTIME);
  mkdirSync(runtime);
  // Uses the same list that inventoryFromListing skips. If the two differed, requireListed would
  // find files that were not in the inventory, or miss some that were.
  const ignored = IGNORED_FOLDERS.map((name) => `-x!${name}`);
  await run('x', ['-t7z', '-y', ...ignored, `-o${runtime}`, '--', archive]);
  requireListed(runtime, expected);
  const found = readOwnership(runtime);
  const isOurs =
    found.version === version &&
    found.currentDirectory === CURRENT &&
    found.application === `${CURRENT}/${INSTALLER_NAME}` &&
    found.launcher === INSTALLER_NAME;
  if (!isOurs) return fail('UPDATE_RUNTIME_IDENTITY_MISMATCH');
  await verifyInstaller(installer);
  // Has to follow requireListed, which expects the launcher at its listed place in the runtime.
  // From here on the runtime no longer contains it.
  await rename(join(runtime, RELEASE_LAUNCHER), join(stage, VERIFIED_LAUNCHER));
  await rm(archive);
  return runtime;
}

/** Exactly the files that were listed came out. */
function requireListed(runtime: string, expected: Map<string, number>): void {
  // Each file found is struck off the map, so whatever remains at the end was listed but never
  // came out. Folders are passed over.
  for (const entry of readdirSync(runtime, { withFileTypes: true, recursive: true })) {
    if (entry.isDirectory()) continue;
    const path = join(entry.parentPath, entry.name);
    const name = relative(runtime, path).split(sep).join('/');
    const { size, nlink } = lstatSync(path);
    // A link is no plain file here, and a link count above 1 means that the content has a second
    // name. An unlisted path gives undefined, which equals no size.
    const isListed = entry.isFile() && nlink === 1 && expected.get(name) === size;
    if (!isListed) fail('UPDATE_RUNTIME_OUTPUT_MISMATCH');
    expected.delete(name);
  }
  if (expected.size > 0) fail('UPDATE_RUNTIME_OUTPUT_MISMATCH');
}
