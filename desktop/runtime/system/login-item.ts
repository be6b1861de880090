// Has the system start the application with the user's session. Only Windows is served; elsewhere there is no such item.
import { execFile } from 'node:child_process';
import { windowsProgram } from './windows-program.ts';

const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

export function createLoginItem(
  name: string,
  command: readonly string[],
  platform: string = process.platform,
): ((on: boolean) => void) | undefined {
  if (platform !== 'win32') return undefined;
  const line = command.map((part) => `"${part}"`).join(' ');
  return (on) => {
    const change = on
      ? ['add', RUN_KEY, '/v', name, '/t', 'REG_SZ', '/d', line]
      : ['delete', RUN_KEY, '/v', name];
    // Taking away what is not there fails, and is no fault.
    execFile(windowsProgram('reg'), [...change, '/f'], { windowsHide: true }, (error) => {
      if (error && on)
        console.warn('The application could not be added to the start of the session:', error.message);
    });
  };
}
