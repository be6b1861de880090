// Which commands an agent may check a project with: its own scripts, its package scripts and programs, and looking into Git. It
// is judged by the words alone; whoever runs it still looks where the paths lead.
import { failure, finding } from '../failure.ts';
import { isText, type JsonObject, listOf, objectOf, textOf } from '../json-values.ts';

export interface WorkspaceVerificationCommand {
  readonly command: string;
  /** In small letters, without the ending that Windows gives it. */
  readonly base: string;
  /**
   * Kept in the order and letter case in which they came; non-text values have been turned into
   * strings.
   */
  readonly args: readonly string[];
  readonly cwdInput: string;
  /** Of an interpreter. */
  readonly script?: string;
  /** A program that the project has installed. */
  readonly localBinary?: string;
  /**
   * Lies between 1000 and 120,000, whatever was asked for.
   */
  readonly timeoutMs: number;
}

/**
 * The small-letter name is looked up with its ending still on, so "python3.exe" and a path such as
 * "/usr/bin/node" are refused.
 */
const COMMANDS = [
  ...['node', 'node.exe', 'python', 'python.exe', 'python3', 'pnpm', 'pnpm.cmd', 'npm', 'npm.cmd'],
  ...['git', 'git.exe'],
];
/**
 * The keys are names without ending and also decide which commands count as interpreters. A new
 * interpreter needs an entry here as well as in COMMANDS.
 */
const INTERPRETER_FLAGS: Readonly<Record<string, readonly string[]>> = {
  node: ['--no-warnings', '--enable-source-maps'],
  python: ['-B', '-u'],
  python3: ['-B', '-u'],
};
const GIT_COMMANDS = ['status', 'diff', 'log', 'show', 'rev-parse'];
/**
 * Anchored at both ends, so an option must match as a whole: "-5" and "--max-count=5" pass, while
 * "-n" and the bundle "-sb" don't.
 */
const GIT_OPTION =
  /^(?:-\d+|-(?:s|b|p|q|uno|unormal|uall)|--(?:short|branch|stat|numstat|name-only|name-status|oneline|cached|staged|check|no-patch|summary|show-toplevel|verify|abbrev-ref|no-ext-diff|no-textconv)|--(?:porcelain(?:=v?[12])?|untracked-files=(?:no|normal|all)|short=\d+|pretty(?:=[a-z-]+)?|format=.+|max-count=\d+))$/;
const MAX_ARGUMENTS = 64;
const MAX_ARGUMENT = 2048;
const TIMEOUT = { usual: 60_000, shortest: 1000, longest: 120_000 };

const refusedAs = (reason: string, code = 'WORKSPACE_COMMAND_NOT_ALLOWED') =>
  failure(code, { reason: finding(reason) });

export const isAbsolutePath = (path: string): boolean => /^(?:[A-Za-z]:)?[\\/]/.test(path);
/**
 * Compares whole path segments: "sub/../x" leads up even though it ends inside, but "main..next"
 * is one segment and passes.
 */
export const leadsUp = (path: string): boolean => path.split(/[\\/]+/).includes('..');

/**
 * Throws at the first rule broken: name and size, then directory, then what the command itself may
 * do. A returned object has therefore passed them all.
 */
export function readWorkspaceVerificationCommand(raw: unknown): WorkspaceVerificationCommand {
  const given: JsonObject = objectOf(raw);
  const command = textOf(given.command).trim();
  const name = command.toLowerCase();
  const base = name.replace(/\.(?:exe|cmd)$/, '');
  const args = listOf(given.args).map(String);
  const cwdInput = textOf(given.cwd).trim();
  // A bare command is refused too; node or python without arguments would open an interactive
  // session.
  const isBounded =
    args.length > 0 &&
    args.length <= MAX_ARGUMENTS &&
    args.every((argument) => argument.length <= MAX_ARGUMENT);
  if (!COMMANDS.includes(name) || !isBounded) throw refusedAs('workspace_command_unknown');
  if (isAbsolutePath(cwdInput) || leadsUp(cwdInput)) {
    throw refusedAs('workspace_path_relative', 'WORKSPACE_PATH_INVALID');
  }
  const own: { script?: string; localBinary?: string } = {};
  // One branch judges the arguments. The "run" and "test" tasks pass without adding a field; for
  // "exec", args[1] is known to be there because its name was matched first.
  if (Object.hasOwn(INTERPRETER_FLAGS, base)) own.script = interpreterScript(base, args);
  else if (base === 'git') requireReadOnlyGit(args);
  else if (requirePackageTask(base, args) === 'exec') own.localBinary = args[1]!;
  // A missing, unreadable or zero wish becomes 60,000 before the limits apply, so 0 gives 60,000
  // but 500 gives 1000.
  const wished = Number(given.timeoutMs) || TIMEOUT.usual;
  const timeoutMs = Math.min(Math.max(wished, TIMEOUT.shortest), TIMEOUT.longest);
  return { command, base, args, cwdInput, ...own, timeoutMs };
}

/** The scripts of a package that such a task runs, one after the other. */
export function packageScripts([task = '', name = '']: readonly string[]): string[] {
  // "run build" gives prebuild, build and postbuild; "test" is its own script name and gives
  // pretest, test and posttest.
  const script = task === 'run' ? name : task;
  return [`pre${script}`, script, `post${script}`];
}

/** Code on the command line is nobody's to read before it runs. */
function interpreterScript(base: string, args: readonly string[]): string {
  // The first argument without a dash is taken as the script. If there is none, all arguments are
  // judged as flags: "python -B -u" passes that test and then fails for want of a script, while
  // "node -e 1" already fails at "-e".
  const at = args.findIndex((argument) => !argument.startsWith('-'));
  const flags = at < 0 ? args : args.slice(0, at);
  if (!flags.every((flag) => INTERPRETER_FLAGS[base]!.includes(flag))) {
    throw refusedAs('workspace_command_inline');
  }
  const script = args[at];
  if (!isText(script)) {
    throw refusedAs('workspace_command_script_missing', 'WORKSPACE_COMMAND_SCRIPT_REQUIRED');
  }
  if (isAbsolutePath(script)) throw failure('WORKSPACE_COMMAND_PATH_INVALID');
  return script;
}

function requirePackageTask(base: string, [task = '', name = '', ...more]: readonly string[]): string {
  if (!['run', 'test', 'exec'].includes(task)) throw refusedAs('workspace_command_package_task');
  // The name must begin with a word character, so an option like "-C" can't slip into its place.
  if (task === 'run' && !/^\w[\w.:-]*$/.test(name)) throw refusedAs('workspace_command_package_script');
  if (base === 'npm') {
    // After "run" the name has been checked already; after the other tasks its place may hold an
    // option and is searched too.
    const given = task === 'run' ? more : [name, ...more];
    // npm takes options before "--" for itself and hands on what follows. So "npm run build
    // --silent" is refused and "npm run build -- --silent" passes.
    const end = given.indexOf('--');
    const options = end < 0 ? given : given.slice(0, end);
    if (options.some((option) => option.startsWith('-'))) throw refusedAs('workspace_command_npm_option');
    if (task === 'exec') throw refusedAs('workspace_command_npm_exec');
  } else if (task === 'exec' && !/^\w[\w.-]*$/.test(name)) throw refusedAs('workspace_command_not_installed');
  return task;
}

function requireReadOnlyGit([task = '', ...more]: readonly string[]): void {
  if (!GIT_COMMANDS.includes(task)) throw refusedAs('workspace_command_git_task');
  // Behind "--" Git reads paths, so a dash there makes no option.
  const end = more.indexOf('--');
  const options = (end < 0 ? more : more.slice(0, end)).filter((argument) => argument.startsWith('-'));
  // Comparing files, Git also reads those beside the project.
  const leavesProject = task === 'diff' && more.some((path) => isAbsolutePath(path) || leadsUp(path));
  if (leavesProject || !options.every((option) => GIT_OPTION.test(option))) {
    throw refusedAs('workspace_command_git_option');
  }
}
