// The folder of this user on this machine that moves with no project and no backup.
import { homedir } from 'node:os';
import { join } from 'node:path';

export function machineFolder(): string {
  const state =
    process.platform === 'win32'
      ? process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local')
      : join(homedir(), '.local', 'state');
  return join(state, 'Fabrio');
}
