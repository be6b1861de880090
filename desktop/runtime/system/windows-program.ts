// The programs that Windows brings along.
import { isAbsolute, join } from 'node:path';

const PROGRAMS = {
  explorer: 'explorer.exe',
  powershell: 'System32/WindowsPowerShell/v1.0/powershell.exe',
  reg: 'System32/reg.exe',
  rundll32: 'System32/rundll32.exe',
} as const;

/** By its whole path: a bare name is looked for in the working folder first, which somebody else may have filled. */
export function windowsProgram(name: keyof typeof PROGRAMS): string {
  const { SystemRoot = '' } = process.env;
  return join(isAbsolute(SystemRoot) ? SystemRoot : 'C:\\Windows', PROGRAMS[name]);
}
