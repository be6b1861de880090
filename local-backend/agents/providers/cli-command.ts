// Where the command-line tools of agents lie, and whether they are there.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { runCaptured } from '../../processes/captured-run.ts';
import { environmentWithKeys } from '../../processes/own-keys.ts';
import { programsNamed } from '../../processes/search-path.ts';
import type { ProcessTurnPlan } from '../drivers/provider-driver.ts';

type Environment = Readonly<Record<string, string | undefined>>;

const SHIM = /"%(?:~dp0|dp0%)\\([^"%]+\.(?:exe|[cm]?js))"\s+%\*/i;
const LOOKUP = { timeout: 3000, maxBytes: 1024 * 1024 };

/** On Windows the desktop version of Codex keeps its versions in folders of their own: the newest one is meant. */
export function resolveCliCommand(
  command: string,
  environment: Environment = process.env,
  platform: string = process.platform,
): string {
  if (platform !== 'win32') return command;
  const installed = /^codex(?:\.exe)?$/i.test(command) ? installedCodex(environment) : undefined;
  return installed ?? behindShim(command, environment) ?? command;
}

function installedCodex({ QUILLION_CODEX_CLI: named, LOCALAPPDATA: data }: Environment): string | undefined {
  if (named && isAbsolute(named) && existsSync(named)) return named;
  if (!data) return undefined;
  try {
    const folder = join(data, 'OpenAI', 'Codex', 'bin');
    const found = readdirSync(folder)
      .map((name) => join(folder, name, 'codex.exe'))
      .filter((path) => existsSync(path))
      .map((path) => ({ path, changed: statSync(path).mtimeMs }));
    return found.reduce((newest, each) => (each.changed > newest.changed ? each : newest)).path;
  } catch {
    return undefined;
  }
}

/** What npm installs there is a script for the console, which can't be started without one: the program that it starts is meant. */
function behindShim(command: string, environment: Environment): string | undefined {
  if (isAbsolute(command) || programsNamed(`${command}.exe`, environment).length > 0) return undefined;
  const [shim] = programsNamed(`${command}.cmd`, environment);
  const [, program] = (shim && SHIM.exec(readFileSync(shim, 'utf8'))) || [];
  return shim && program ? join(dirname(shim), ...program.split('\\')) : undefined;
}

/** Where the Codex tool keeps what is its own. */
export const codexHome = (env: Environment): string =>
  env.CODEX_HOME || join(env.USERPROFILE || env.HOME || homedir(), '.codex');

export async function commandAvailableAsync(command: string): Promise<boolean> {
  const resolved = resolveCliCommand(command);
  if (isAbsolute(resolved)) return existsSync(resolved);
  // On Windows a name also stands for scripts, which can't be started like a program.
  if (process.platform === 'win32')
    return programsNamed(resolved.replace(/(?:\.exe)?$/i, '.exe'), process.env).length > 0;
  const { exit, endedBy } = await runCaptured('which', [resolved], LOOKUP);
  return exit.code === 0 && !endedBy;
}

/** Of all keys it gets that of its own provider. */
export function environmentFor({
  credential,
  env,
}: Pick<ProcessTurnPlan, 'credential' | 'env'>): NodeJS.ProcessEnv {
  const keys = environmentWithKeys();
  const own = [credential?.variable, credential?.fallbackVariable].flatMap((name) =>
    name && keys[name] ? [[name, keys[name]]] : [],
  );
  return { ...process.env, ...Object.fromEntries(own), ...env };
}
