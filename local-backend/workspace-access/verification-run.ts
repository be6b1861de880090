// Runs what checks a project: without a shell, within the project, and with hardly anything that it could use elsewhere.
import { existsSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { readWorkspaceVerificationCommand } from '../../config/contracts/agents/verification-command.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import {
  packageManagerFlags,
  packageManagerScript,
  programNamed,
  verificationEnvironment,
} from './command-programs.ts';
import { runCommand } from './command-run.ts';
import { requireApproval } from './file-operations.ts';
import { requireOwnHistory, withoutOwnPrograms } from './git-settings.ts';
import type { LeftProcesses } from './left-processes.ts';
import {
  refusedFor,
  shownFrom,
  statOf,
  type WorkspacePaths,
  type WorkspaceScope,
} from './workspace-paths.ts';

const MAX_OUTPUT = 1024 * 1024;
/**
 * Git tasks that print differences and could start a diff or text conversion program named in
 * settings; programFor gives only these the options against that.
 */
const SHOWS_DIFFERENCES = ['diff', 'log', 'show'];

export async function runVerification(
  paths: WorkspacePaths,
  scope: WorkspaceScope,
  left: LeftProcesses,
  raw: JsonObject,
  approved: unknown,
  signal?: AbortSignal,
) {
  // Comes before the command is read or the disk is looked at, so that an unapproved request
  // learns nothing about either.
  requireApproval(approved, 'WORKSPACE_COMMAND_APPROVAL_REQUIRED', 'workspace_run_unapproved');
  const { base, args, cwdInput, script, localBinary, timeoutMs } = readWorkspaceVerificationCommand(raw);
  const { root } = scope;
  // An empty folder means the project root here, which target would refuse without allowRoot.
  const cwd = paths.target(scope, cwdInput, { allowRoot: true }).path;
  statOf(cwd, 'directory');
  // The script counts from the working folder, not from the root: "check.mjs" in "tools" is
  // tools/check.mjs.
  if (script !== undefined) requireScript(paths, scope, resolve(cwd, script));
  if (localBinary !== undefined) {
    // Looked for in the root even if the command works in a subfolder. One of the two names is
    // enough, since Windows has launchers that end in .cmd.
    const places = [localBinary, `${localBinary}.cmd`].map((name) =>
      join(root, 'node_modules', '.bin', name),
    );
    if (!places.some(existsSync)) {
      throw refusedFor('WORKSPACE_COMMAND_NOT_ALLOWED', 'workspace_command_not_installed');
    }
  }
  const [program, given] = programFor(base, args, root);
  const usual = verificationEnvironment(root);
  // No other one, as of a subfolder.
  const repository = { GIT_DIR: join(root, '.git'), GIT_WORK_TREE: root };
  if (base === 'git') requireOwnHistory(repository.GIT_DIR);
  const env = base === 'git' ? await withoutOwnPrograms(program, { ...usual, ...repository }, cwd) : usual;
  const ended = await runCommand(
    {
      program,
      args: given,
      cwd,
      env,
      timeoutMs,
      timeoutCode: 'WORKSPACE_COMMAND_TIMEOUT',
      maxOutput: MAX_OUTPUT,
      signal,
    },
    left,
  );
  // The arguments are told as they were asked for, without the options that programFor adds.
  return { command: base, args, cwd: shownFrom(root, cwd), ...ended };
}

function requireScript(paths: WorkspacePaths, scope: WorkspaceScope, path: string): void {
  try {
    // Made relative to the root again, so that target judges it: "../../x" from the folder "a"
    // becomes "../x" and is refused.
    statOf(paths.target(scope, relative(scope.root, path)).path, 'file');
  } catch (error) {
    // Only a missing script or one that is no file gets the new code. Refusals for links or closed
    // places keep theirs.
    if (!['WORKSPACE_PATH_NOT_FOUND', 'WORKSPACE_PATH_NOT_FILE'].includes(failureOf(error).code)) throw error;
    throw refusedFor('WORKSPACE_COMMAND_SCRIPT_REQUIRED', 'workspace_command_script_gone');
  }
}

function programFor(base: string, args: readonly string[], root: string): [string, readonly string[]] {
  if (base === 'node') return [process.execPath, args];
  if (base === 'npm' || base === 'pnpm') {
    // The package manager's script comes first, as Node would take options before it for its own.
    return [process.execPath, [packageManagerScript(base, root), ...packageManagerFlags(base), ...args]];
  }
  const program = programNamed(base, root);
  if (base !== 'git') return [program, args];
  const [task = '', ...more] = args;
  const isCompared = SHOWS_DIFFERENCES.includes(task);
  const plain = [
    ...(isCompared ? ['--no-ext-diff', '--no-textconv'] : []),
    // Of a repository within this one it only tells the commit: to look at its files, it would start what that one names.
    ...(isCompared || task === 'status' ? ['--ignore-submodules=dirty'] : []),
  ];
  // Options of git itself must precede the task, those of the task follow it. So "diff --stat"
  // ends in: diff --no-ext-diff --no-textconv --ignore-submodules=dirty --stat. The setting keeps
  // git from starting a file monitor, which may be any program.
  return [program, ['--no-pager', '-c', 'core.fsmonitor=false', task, ...plain, ...more]];
}
