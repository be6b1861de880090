// A repository can name programs that Git starts while it only reads: filters, signatures, ways to fetch what is missing. One that
// came from somebody else would so run what it likes. Its own settings of that kind are switched off; those of the user stay.
import { runCaptured } from '../processes/captured-run.ts';

const OF_REPOSITORY = ['local', 'worktree'];
const STARTS_PROGRAM =
  /\.(?:clean|smudge|process|program|command|textconv|external|sshcommand|fsmonitor|hookspath|askpass|gitproxy|alternaterefscommand|helper|uploadpack|pager|editor|cmd|driver|vcs)$/i;
const FILTER = /^filter\..*\.(?:clean|process)$/i;
const MAX_BYTES = 1024 * 1024;
const TIMEOUT_MS = 10_000;

/** For the environment of a command that reads a repository. */
export async function withoutOwnPrograms(
  git: string,
  environment: NodeJS.ProcessEnv,
  cwd: string,
): Promise<NodeJS.ProcessEnv> {
  const env = { ...environment, GIT_ALLOW_PROTOCOL: '', GIT_NO_LAZY_FETCH: '1' };
  const list = ['config', '--list', '--show-scope', '--name-only', '-z'];
  const { stdout } = await runCaptured(git, list, { cwd, env, timeout: TIMEOUT_MS, maxBytes: MAX_BYTES });
  const words = stdout.toString('utf8').split('\0');
  const own = words.filter((_, at) => at % 2 === 1 && OF_REPOSITORY.includes(words[at - 1]!));
  const settings = [
    ['log.showSignature', 'false'],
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
