// Which program a command of an agent means, and what it gets to know. Programs are looked for on the search path alone: one that
// lies in the project under the name of another is never taken for it.
import { delimiter, dirname, isAbsolute, join, win32 } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { isObject, isText } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { isFile, realPathOf } from '../files/path-facts.ts';
import { withoutCopies } from '../files/programs-among.ts';
import { programsNamed } from '../processes/search-path.ts';

const ON_WINDOWS = process.platform === 'win32';
const PACKAGE_MANAGERS: Readonly<Record<string, readonly string[]>> = {
  npm: ['node_modules/npm/bin/npm-cli.js'],
  pnpm: ['node_modules/corepack/dist/pnpm.js', 'node_modules/pnpm/bin/pnpm.cjs'],
};
const VERIFICATION_VARIABLES = {
  CI: '1',
  NO_COLOR: '1',
  COREPACK_ENABLE_NETWORK: '0',
  COREPACK_ENABLE_DOWNLOAD_PROMPT: '0',
  NPM_CONFIG_UPDATE_NOTIFIER: 'false',
  NPM_CONFIG_AUDIT: 'false',
  NPM_CONFIG_FUND: 'false',
  GIT_PAGER: 'cat',
  PAGER: 'cat',
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  PYTHONIOENCODING: 'utf-8',
  PYTHONUTF8: '1',
};
const VERIFICATION_COPIES = [
  ...['PATHEXT', 'SystemRoot', 'SYSTEMROOT', 'TEMP', 'TMP', 'APPDATA', 'LOCALAPPDATA', 'COREPACK_HOME'],
];
const POWERSHELL = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe';
const UTF8_OUTPUT = '[Console]::OutputEncoding = $OutputEncoding = [System.Text.UTF8Encoding]::new($false)';
const SHELL_COPIES = ['PATHEXT', 'SYSTEMROOT', 'TEMP', 'TMP', 'LANG', 'LC_ALL'];
/** These would change which programs run, or how. */
const REFUSED_VARIABLE = /^(?:PATH|PATHEXT|SYSTEMROOT|NODE_OPTIONS|(?:QUILLION|FABRIO|LD|DYLD)_.*)$/i;

const systemRoot = (): string => process.env.SystemRoot ?? 'C:\\Windows';

/** The folders of the search path, without those that lie in the project. */
function programFolders(projectRoot: string): string[] {
  const path = process.env.PATH ?? process.env.Path ?? '';
  return path.split(delimiter).filter((folder) => isAbsolute(folder) && !isInside(projectRoot, folder));
}

export function programNamed(name: string, projectRoot: string): string {
  const PATH = programFolders(projectRoot).join(delimiter);
  const names = ON_WINDOWS && !/\.(?:exe|com)$/i.test(name) ? [`${name}.exe`, `${name}.com`] : [name];
  const [found] = names.flatMap((each) => programsNamed(each, { PATH }));
  if (!found) throw failure('WORKSPACE_COMMAND_PROGRAM_MISSING', { program: name });
  return found;
}

/** By its whole path: a bare name is looked for in the folder of the command first, which somebody else may have filled. */
export function shellFor(script: string, onWindows = ON_WINDOWS): [program: string, args: string[]] {
  if (!onWindows) return ['/bin/sh', ['-lc', script]];
  const encoded = Buffer.from(`${UTF8_OUTPUT}\n${script}`, 'utf16le').toString('base64');
  const flags = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-EncodedCommand'];
  return [win32.join(systemRoot(), POWERSHELL), [...flags, encoded]];
}

/** Its script, which runs in the Node of this process: Windows has it beside its command, other systems link to it. */
export function packageManagerScript(base: string, projectRoot: string): string {
  for (const folder of programFolders(projectRoot)) {
    const linked = realPathOf(join(folder, base));
    const candidates = PACKAGE_MANAGERS[base]!.map((script) => join(folder, script));
    const found = [...candidates, ...(linked && /\.[cm]?js$/.test(linked) ? [linked] : [])].find(isFile);
    if (found) return found;
  }
  throw failure('WORKSPACE_PACKAGE_MANAGER_UNAVAILABLE');
}

/** What lies beside a package may name another shell, code that is loaded first, or another package manager: nobody reads that. */
export function packageManagerFlags(base: string): string[] {
  const shell = ON_WINDOWS ? win32.join(systemRoot(), 'System32', 'cmd.exe') : '/bin/sh';
  if (base === 'npm') return [`--script-shell=${shell}`, '--node-options='];
  const unread = ['verify-deps-before-run=false', 'manage-package-manager-versions=false'];
  return [`script-shell=${shell}`, 'node-options=', 'ignore-pnpmfile=true', ...unread].map(
    (setting) => `--config.${setting}`,
  );
}

/** Scripts find the Node that runs this, where the user has none of his own. */
const searchPathFor = (projectRoot: string): string =>
  [...programFolders(projectRoot), dirname(process.execPath)].join(delimiter);

export function verificationEnvironment(projectRoot: string): NodeJS.ProcessEnv {
  const copies = VERIFICATION_COPIES.filter((name) => process.env[name]).map((name) => [
    name,
    process.env[name],
  ]);
  return {
    ...Object.fromEntries(copies),
    ...VERIFICATION_VARIABLES,
    ...withoutCopies(),
    QUILLION_PROJECT_ROOT: projectRoot,
    PATH: searchPathFor(projectRoot),
  };
}

export function workspaceShellEnvironment(given: unknown, projectRoot: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => SHELL_COPIES.includes(name.toUpperCase()));
  const own = Object.entries(isObject(given) ? given : {}).filter(
    ([name, value]) =>
      /^[A-Za-z_]\w*$/.test(name) && !REFUSED_VARIABLE.test(name) && isText(value) && !value.includes('\0'),
  );
  return {
    ...Object.fromEntries([...inherited, ...own]),
    PATH: searchPathFor(projectRoot),
    NO_COLOR: '1',
    CI: '1',
  };
}
