// Lets programs in a sandbox of Windows read and run a new runtime. Rights are only added, and only on that runtime.
import { lstatSync, readdirSync } from 'node:fs';
import { isAbsolute, join, resolve, toNamespacedPath } from 'node:path';
import { failure, messageOf } from '../../config/contracts/failure.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { runCaptured } from '../../local-backend/processes/captured-run.ts';
import { APPLICATION_ARCHIVE, INSTALLER_NAME } from './runtime-layout.ts';
import { assertPlainAncestors, isBeneath, isPlainFile } from './windowsRuntimeFilesystem.ts';

/** All packages of applications, and all restricted ones. */
export const PRINCIPALS = Object.freeze(['S-1-15-2-1', 'S-1-15-2-2']);

/**
 * In the language of icacls: read and execute, with no right to write.
 */
const RIGHTS = 'RX';
/**
 * Ten minutes, or 600,000 ms, because the rights are set on each file of the runtime.
 */
const GRANT_MS = 10 * 60 * 1000;
const MAX_WORDS = 1024 * 1024;

/**
 * `applied` tells the two answers apart. That existing permissions are preserved rests on `/grant`
 * without `:r`, which adds rights and replaces none.
 */
export type SandboxReadAccessGrant =
  | { applied: false; platform: string }
  | {
      applied: true;
      platform: string;
      root: string;
      principals: readonly string[];
      rights: typeof RIGHTS;
      scope: 'application-runtime-only';
      existingPermissionsPreserved: true;
    };

export type GrantReadAccess = (
  root: string,
  options: { allowedParent: string },
) => Promise<SandboxReadAccessGrant>;

/**
 * Every check comes before the one call that changes something, so a refused folder keeps its
 * rights as they were.
 */
export async function grantWindowsRuntimeSandboxReadAccess(
  root: string,
  {
    allowedParent,
    platform = process.platform,
    execute = runCaptured,
  }: { allowedParent: string; platform?: string; execute?: typeof runCaptured },
): Promise<SandboxReadAccessGrant> {
  if (platform !== 'win32') return { applied: false, platform };
  // Has to look at the paths as given: `resolve` would quietly turn a relative one into a path
  // below the working folder.
  if (!isAbsolute(root) || !isAbsolute(allowedParent)) {
    return refuse('SANDBOX_ACL_ABSOLUTE_ROOT_REQUIRED', root);
  }
  const runtime = resolve(root);
  if (!isBeneath(allowedParent, runtime)) return refuse('SANDBOX_ACL_SCOPE_DENIED', runtime);
  requireNoLinks(runtime);
  requireRuntime(runtime);
  // The star says that an identifier follows and not a name, as names differ with the language of
  // Windows. `(OI)(CI)` hands the right on to files and folders inside, which gives
  // `*S-1-15-2-1:(OI)(CI)(RX)`.
  const grants = PRINCIPALS.map((principal) => `*${principal}:(OI)(CI)(${RIGHTS})`);
  // The long form of the path: the files of a runtime lie deep.
  const args = [toNamespacedPath(runtime), '/grant', ...grants, '/T', '/Q', '/L'];
  const { exit, endedBy, stderr } = await execute('icacls.exe', args, {
    timeout: GRANT_MS,
    maxBytes: MAX_WORDS,
    keepsEnd: true,
  });
  // The first reason that says something is taken: the error of the run, its error text, what
  // ended it, and at last the bare exit code.
  if (exit.code !== 0 || endedBy) {
    const reason = exit.error ? messageOf(exit.error) : stderr.trim() || endedBy;
    return refuse('WINDOWS_SANDBOX_RUNTIME_ACL_FAILED', reason || `exit ${exit.code}`);
  }
  return {
    applied: true,
    platform,
    root: runtime,
    principals: PRINCIPALS,
    rights: RIGHTS,
    scope: 'application-runtime-only',
    existingPermissionsPreserved: true,
  };
}

function requireNoLinks(runtime: string): void {
  try {
    assertPlainAncestors(runtime);
  } catch (error) {
    // Only the refusal of a link gets the code of this module; other errors pass unchanged. The
    // path named is the runtime, even if the link lies above it.
    if (errorCode(error) === 'RUNTIME_REPARSE_POINT_DENIED') {
      refuse('SANDBOX_ACL_REPARSE_POINT_DENIED', runtime);
    }
    throw error;
  }
  if (!lstatSync(runtime, { throwIfNoEntry: false })?.isDirectory()) {
    refuse('SANDBOX_ACL_RUNTIME_REQUIRED', runtime);
  }
  // Goes through the whole tree, since one link deep inside is enough to refuse the runtime.
  for (const entry of readdirSync(runtime, { withFileTypes: true, recursive: true })) {
    if (entry.isSymbolicLink()) {
      refuse('SANDBOX_ACL_REPARSE_POINT_DENIED', join(entry.parentPath, entry.name));
    }
  }
}

/**
 * Both files have to be plain ones; the first that isn't is named in the error.
 */
function requireRuntime(runtime: string): void {
  for (const marker of [INSTALLER_NAME, APPLICATION_ARCHIVE]) {
    if (!isPlainFile(join(runtime, marker))) refuse('SANDBOX_ACL_RUNTIME_REQUIRED', marker);
  }
}

function refuse(code: string, detail: string): never {
  throw failure(code, { text: `${code}: ${detail}` });
}
