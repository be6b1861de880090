// The program of a plug-in: which file it is, and how little it is told of this machine. It is started for one call.
import { statSync } from 'node:fs';
import { isAbsolute, normalize, resolve } from 'node:path';
import { withoutCopies } from '../../files/programs-among.ts';
import type { LineProgram, LineProgramCodes } from '../../processes/json-lines.ts';
import type { ParsedPluginPackage } from './package-manifest.ts';

export interface PluginRuntimeContext {
  readonly projectId: string;
  /** Absolute. */
  readonly projectRoot: string;
}

export type PluginProgram = Pick<ParsedPluginPackage, 'id' | 'command' | 'args' | 'rootDirectory'>;

/** How long a program may take to end by itself. */
export const GRACE_MS = 1000;
const TAIL = 1000;

/** What programs need to find the system's own. Everything else of ours stays here: it may hold keys. */
const PASSED_ON = [
  'SystemRoot',
  'WINDIR',
  'PATH',
  'Path',
  'PATHEXT',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'APPDATA',
  'LOCALAPPDATA',
  'ProgramFiles',
  'ProgramFiles(x86)',
  'COMSPEC',
];

export const codesOf = (kind: 'discovery' | 'tool'): LineProgramCodes => ({
  exited: `plugin_${kind}_exited`,
  inputFailed: `plugin_${kind}_stdin_failed`,
  outputLimit: 'plugin_tool_output_limit',
  tail: TAIL,
});

export function pluginProgram(plugin: PluginProgram, context: PluginRuntimeContext): LineProgram {
  const { id, rootDirectory } = plugin;
  const { projectId, projectRoot } = context;
  return {
    ...runtimeCommand(plugin, projectRoot),
    cwd: rootDirectory,
    env: {
      ...Object.fromEntries(
        PASSED_ON.flatMap((name) => (name in process.env ? [[name, process.env[name]]] : [])),
      ),
      ...withoutCopies(),
      FABRIO_PROJECT_ID: projectId,
      FABRIO_PROJECT_ROOT: projectRoot,
      FABRIO_PLUGIN_ID: id,
    },
  };
}

function filledWords({ command, args, rootDirectory }: PluginProgram, projectRoot: string): string[] {
  const places: readonly [placeholder: string, value: string][] = [
    [PLACES.plugin, rootDirectory],
    [PLACES.project, projectRoot],
    [PLACES.node, process.execPath],
  ];
  const filled = (text: string) =>
    places.reduce((result, [placeholder, value]) => result.replaceAll(placeholder, () => value), text);
  return [command, ...args].map(filled);
}

/** What it may be started from. */
export const programFilesOf = (plugin: PluginProgram, projectRoot: string): string[] =>
  filledWords(plugin, projectRoot).map((word) => resolve(plugin.rootDirectory, word));

/** A bare name would run whatever stands first on the path. */
function runtimeCommand(plugin: PluginProgram, projectRoot: string) {
  const [given = '', ...args] = filledWords(plugin, projectRoot);
  if (!isAbsolute(given)) throw new Error('plugin_command_must_be_absolute');
  const path = normalize(given);
  if (!isProgram(path)) throw new Error('plugin_command_unavailable');
  return { command: path, args };
}

const placeholder = (name: string) => `\${${name}}`;
const PLACES = {
  plugin: placeholder('PLUGIN_ROOT'),
  project: placeholder('PROJECT_ROOT'),
  node: placeholder('NODE_EXECUTABLE'),
};

function isProgram(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The work with a program, under a limit. The answer doesn't wait longer than the grace for the program to end. */
export async function withinCall<Answer>(
  timeoutMs: number,
  timeoutCode: string,
  work: () => Promise<Answer>,
  end: () => Promise<unknown>,
): Promise<Answer> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(timeoutCode)), timeoutMs);
  try {
    const working = work();
    working.catch(() => {});
    return await Promise.race([working, late.promise]);
  } finally {
    clearTimeout(timer);
    await Promise.race([end(), new Promise((resolve) => setTimeout(resolve, GRACE_MS))]);
  }
}
