// A repository can name programs that Git starts while it only reads: filters, signatures, ways to fetch what is missing. One that
// came from somebody else would so run what it likes. Its own settings of that kind are switched off; those of the user stay.
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { runCaptured } from '../processes/captured-run.ts';
import { refusedFor } from './workspace-paths.ts';

const OF_REPOSITORY = ['local', 'worktree'];
const STARTS_PROGRAM =
  /\.(?:clean|smudge|process|program|command|textconv|external|sshcommand|fsmonitor|askpass|gitproxy|alternaterefscommand|helper|uploadpack|pager|editor|cmd|driver|vcs)$/i;
const FILTER = /^filter\..*\.(?:clean|process)$/i;
/** Ours, which Git tells behind all others. */
const LAST = 'fabrio.last';
const MAX_BYTES = 1024 * 1024;
const TIMEOUT_MS = 10_000;

const ELSEWHERE = ['commondir', 'objects/info/alternates'];

/** One that only points to another repository would show the history of that: files that are no part of the project. */
export function requireOwnHistory(repository: string): void {
  const found = lstatSync(repository, { throwIfNoEntry: false });
  if (!found) return;
  const isLinked = (folder: string) =>
    readdirSync(join(repository, folder), { withFileTypes: true }).some((entry) => entry.isSymbolicLink());
  const isOwn =
    found.isDirectory() &&
    !ELSEWHERE.some((name) => existsSync(join(repository, name))) &&
    !['', 'objects', 'refs'].some((folder) => existsSync(join(repository, folder)) && isLinked(folder));
  if (!isOwn) throw refusedFor('WORKSPACE_COMMAND_NOT_ALLOWED', 'workspace_command_git_elsewhere');
}

/** For the environment of a command that reads a repository. */
export async function withoutOwnPrograms(
  git: string,
  environment: NodeJS.ProcessEnv,
  cwd: string,
): Promise<NodeJS.ProcessEnv> {
  const env = { ...environment, GIT_ALLOW_PROTOCOL: '', GIT_NO_LAZY_FETCH: '1' };
  const list = ['config', '--list', '--show-scope', '--name-only', '-z'];
  const { stdout } = await runCaptured(git, list, {
    cwd,
    env: { ...env, GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: LAST, GIT_CONFIG_VALUE_0: '' },
    timeout: TIMEOUT_MS,
    maxBytes: MAX_BYTES,
  });
  const words = stdout.toString('utf8').split('\0');
  // What wasn't read to its end may name any program, and an old Git would take none of what follows.
  if (words.at(-2) !== LAST)
    throw refusedFor('WORKSPACE_COMMAND_NOT_ALLOWED', 'workspace_command_git_settings');
  const own = words.filter((_, at) => at % 2 === 1 && OF_REPOSITORY.includes(words[at - 1]!));
  const settings = [
    ['log.showSignature', 'false'],
    // Those that lie in the repository need no setting: Git runs one of them whenever it has looked at the files anew.
    ['core.hooksPath', '/dev/null'],
    // A repository within this one has settings of its own.
    ['diff.submodule', 'short'],
    ['status.submoduleSummary', 'false'],
    ...own.filter((name) => STARTS_PROGRAM.test(name)).map((name) => [name, '']),
    // Without its program a filter changes nothing.
    ...own.filter((name) => FILTER.test(name)).map((name) => [name.replace(/[^.]*$/, 'required'), 'false']),
  ];
  const variables = settings.flatMap(([name, value], at) => [
    [`GIT_CONFIG_KEY_${at}`, name],
    [`GIT_CONFIG_VALUE_${at}`, value],
  ]);
  return { ...env, ...Object.fromEntries(variables), GIT_CONFIG_COUNT: String(settings.length) };
}
