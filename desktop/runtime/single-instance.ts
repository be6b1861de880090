// One running application for each folder of user data; a second start hands over its arguments and ends.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { userInfo } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface SingleInstance {
  /** False when another instance is running and has received the arguments. */
  claim(args: readonly string[]): Promise<boolean>;
  release(): void;
}

const HANDOVER_MS = 10_000;
const MAX_MESSAGE = 1 << 20;

/** `started` hears the arguments of every later start. */
export function createSingleInstance(userData: string, started: (args: string[]) => void): SingleInstance {
  const keyFile = join(userData, 'instance-key');
  const name = addressOf(userData);
  let server: Server | null = null;

  return Object.freeze({
    async claim(args: readonly string[]) {
      if (server) return true;
      mkdirSync(userData, { recursive: true });
      const deadline = Date.now() + HANDOVER_MS;
      for (;;) {
        server = await listen(name);
        if (server) break;
        if (await handOver(name, keyFile, args)) return false;
        // The other instance is just starting, or just ending.
        if (Date.now() > deadline) return false;
        await sleep(100);
      }
      // The address can be reached by other users of the machine, the key can't.
      const key = randomBytes(32);
      writeFileSync(keyFile, key, { mode: 0o600 });
      server.on('connection', (socket) => receive(socket, key, started));
      return true;
    },
    release() {
      server?.close();
      server = null;
    },
  });
}

/** Both kinds of address vanish with the process that holds them, however it ends. */
function addressOf(userData: string): string {
  const owner = process.platform === 'win32' ? userInfo().username : String(process.getuid?.());
  const id = createHash('sha256')
    .update(`${owner}\n${resolve(userData)}`)
    .digest('hex')
    .slice(0, 32);
  return process.platform === 'win32' ? `\\\\.\\pipe\\instance-${id}` : `\0instance-${id}`;
}

function listen(name: string): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' || error.code === 'EACCES' ? resolve(null) : reject(error),
    );
    server.listen(name, () => resolve(server.unref()));
  });
}

function receive(socket: Socket, key: Buffer, started: (args: string[]) => void): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('error', () => {});
  socket.on('data', (piece: string) => {
    text += piece;
    if (text.length > MAX_MESSAGE) socket.destroy();
  });
  socket.on('end', () => {
    const [given = '', message = ''] = text.split('\n');
    const offered = Buffer.from(given, 'hex');
    if (offered.length !== key.length || !timingSafeEqual(offered, key)) return socket.destroy();
    socket.end('received');
    const args: unknown = JSON.parse(message);
    if (Array.isArray(args)) started(args.map(String));
  });
}

function handOver(name: string, keyFile: string, args: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let key: Buffer;
    try {
      key = readFileSync(keyFile);
    } catch {
      return resolve(false);
    }
    const socket = connect(name, () => socket.end(`${key.toString('hex')}\n${JSON.stringify(args)}`));
    socket.setTimeout(2000, () => socket.destroy());
    let answer = '';
    socket.on('data', (piece) => {
      answer += piece;
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(answer === 'received'));
  });
}
