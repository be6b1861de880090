// Where the command-line tools of agents lie, and whether they are there.
import { existsSync, readdirSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { runCaptured } from '../../processes/captured-run.ts';

type Environment = Readonly<Record<string, string | undefined>>;

const LOOKUP = { timeout: 3000, maxBytes: 1024 * 1024 };

/** On Windows the desktop version of Codex keeps its versions in folders of their own: the newest one is meant. */
export function resolveCliCommand(
  command: string,
  environment: Environment = process.env,
  platform: string = process.platform,
): string {
  if (platform !== 'win32' || !/^codex(?:\.exe)?$/i.test(command)) return command;
  const { QUILLION_CODEX_CLI: named, LOCALAPPDATA: data } = environment;
  if (named && isAbsolute(named) && existsSync(named)) return named;
  if (!data) return command;
  try {
    const folder = join(data, 'OpenAI', 'Codex', 'bin');
    const found = readdirSync(folder)
      .map((name) => join(folder, name, 'codex.exe'))
      .filter((path) => existsSync(path))
      .map((path) => ({ path, changed: statSync(path).mtimeMs }));
    return found.reduce((newest, each) => (each.changed > newest.changed ? each : newest)).path;
  } catch {
    return command;
  }
}

export async function commandAvailableAsync(command: string): Promise<boolean> {
  const resolved = resolveCliCommand(command);
  if (isAbsolute(resolved)) return existsSync(resolved);
  const lookup = process.platform === 'win32' ? 'where.exe' : 'which';
  const { exit, endedBy } = await runCaptured(lookup, [resolved], LOOKUP);
  return exit.code === 0 && !endedBy;
}
