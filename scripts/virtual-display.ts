// A display of our own with a window manager, so that tests open real windows without touching the user's.
import { type ChildProcess, spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';

export interface VirtualDisplay {
  env: Record<string, string>;
  close(): void;
}

export async function openVirtualDisplay(): Promise<VirtualDisplay> {
  if (process.platform !== 'linux') return { env: {}, close: () => {} };
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const display = await displayNumber(server);
  const env = { DISPLAY: `:${display}`, XDG_SESSION_TYPE: 'x11' };
  const manager = spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, ...env } });
  await wait(200);
  return {
    env,
    close() {
      manager.kill();
      server.kill();
    },
  };
}

function displayNumber(server: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.once('exit', (code) => reject(new Error(`Xvfb ended with ${code}`)));
    server.stdio[3]?.once('data', (data: Buffer) => resolve(data.toString().trim()));
  });
}
