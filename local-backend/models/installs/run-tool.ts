import { isAbsolute, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { type CaptureOptions, runCaptured } from '../../processes/captured-run.ts';
import { withoutPrivateText } from '../../processes/private-text.ts';

const SHOWN_CHARACTERS = 1000;

/** Unpacks archives. Another of that name on the path of Windows may not know its paths. */
export function tarTool(env: Readonly<NodeJS.ProcessEnv> = process.env): string {
  const windows = env.SystemRoot || env.WINDIR || '';
  if (isAbsolute(windows)) return join(windows, 'System32', 'tar.exe');
  if (process.platform === 'win32') throw failure('MODEL_RUNTIME_WINDOWS_DIRECTORY_MISSING');
  return 'tar';
}

/** What the program printed. Whatever keeps it from a good end ends the installation. */
export async function runTool(
  command: string,
  args: readonly string[],
  options: CaptureOptions,
): Promise<string> {
  const { stdout, stderr, exit, endedBy } = await runCaptured(command, args, options);
  if (exit.code === 0 && !endedBy) return stdout.toString('utf8');
  const words = exit.error?.message ?? (endedBy ? `ended by ${endedBy}` : stderr.trim());
  throw failure('MODEL_INSTALL_TOOL_FAILED', {
    reason: withoutPrivateText(words).slice(-SHOWN_CHARACTERS) || `exit ${exit.code ?? exit.signal}`,
  });
}
