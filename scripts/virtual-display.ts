// A display of our own with a window manager, so that tests open real windows without touching the user's.
import { type ChildProcess, spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import type { Readable } from 'node:stream';

export interface VirtualDisplay {
  env: Record<string, string>;
  close(): void;
}

const NUMBERS = { first: 100, last: 30_000 };
const TRIES = 5;

export async function openVirtualDisplay(): Promise<VirtualDisplay> {
  if (process.platform !== 'linux') return { env: {}, close: () => {} };
  const { server, number } = await startServer();
  const env = { DISPLAY: `:${number}`, XDG_SESSION_TYPE: 'x11' };
  // A window that is older than its manager never gets the keyboard.
  const manager = spawn('openbox', ['--startup', 'echo ready'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, ...env },
  });
  await untilReady(manager, manager.stdout).catch((error) => {
    server.kill();
    throw error;
  });
  return {
    env,
    close() {
      manager.kill();
      server.kill();
    },
  };
}

/**
 * The number is chosen here. A server that looks for a free one by itself takes that of a display which it can't see from a
 * network of its own, and with it the socket in the folder that both share: browsers without a window then can't draw in 3D.
 */
async function startServer(): Promise<{ server: ChildProcess; number: number }> {
  for (let attempt = 1; ; attempt += 1) {
    const number = randomInt(NUMBERS.first, NUMBERS.last);
    const options = ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp'];
    const server = spawn('Xvfb', [`:${number}`, ...options], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    try {
      await untilReady(server, server.stdio[3] as Readable);
      return { server, number };
    } catch (error) {
      if (attempt === TRIES) throw error;
    }
  }
}

/** Either says a word once it is. */
function untilReady(program: ChildProcess, word: Readable): Promise<void> {
  return new Promise((resolve, reject) => {
    program.once('error', reject);
    program.once('exit', (code) => reject(new Error(`${program.spawnfile} ended with ${code}`)));
    word.once('data', () => resolve());
  });
}
