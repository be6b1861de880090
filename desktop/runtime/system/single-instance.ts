// One running application for each folder of user data; a second start hands over its arguments and ends.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Claim {
  /** False when another instance is running and has received the arguments. */
  isFirst: boolean;
  /** What the other one has to say to its user. */
  answer: string;
}

export interface SingleInstance {
  claim(args: readonly string[]): Promise<Claim>;
  release(): void;
}

const HANDOVER_MS = 20_000;
const MAX_MESSAGE = 1 << 20;
const RECEIVED = 'received\n';
const SQLITE_BUSY = 5;

/** `started` hears the arguments of every later start and answers it; null has it wait for this instance's end. */
export function createSingleInstance(
  userData: string,
  started: (args: string[]) => string | null,
): SingleInstance {
  const keyFile = join(userData, 'instance-key');
  let lock: DatabaseSync | null = null;
  let server: Server | null = null;

  return Object.freeze({
    async claim(args: readonly string[]) {
      const first: Claim = { isFirst: true, answer: '' };
      if (lock) return first;
      mkdirSync(userData, { recursive: true });
      const deadline = performance.now() + HANDOVER_MS;
      for (;;) {
        lock = lockIn(userData);
        if (lock) break;
        const answer = await handOver(keyFile, args);
        // Without one, the other instance is just starting, or just ending.
        if (answer !== null || performance.now() > deadline) return { isFirst: false, answer: answer ?? '' };
        await sleep(100);
      }
      // One that was killed has left it, and anybody may listen in its place by now.
      rmSync(keyFile, { force: true });
      const key = randomBytes(32);
      server = await listen(addressOf(key));
      server.on('connection', (socket) => receive(socket, key, started));
      writeFileSync(keyFile, key, { mode: 0o600 });
      return first;
    },
    release() {
      if (server) rmSync(keyFile, { force: true });
      server?.close();
      lock?.close();
      server = null;
      lock = null;
    },
  });
}

/** Held until its process ends, however it does. Who can't write into the folder can't take it. */
function lockIn(userData: string): DatabaseSync | null {
  const { DatabaseSync: Database } = process.getBuiltinModule('node:sqlite');
  const file = join(userData, 'instance-lock');
  try {
    // Who can read it could hold it, too.
    writeFileSync(file, '', { mode: 0o600, flag: 'wx' });
  } catch {
    // An earlier start has made it.
  }
  const lock = new Database(file);
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null;
    throw error;
  }
}

/** Only who has the key can tell it: another user of the machine could listen there first. It vanishes with its process. */
function addressOf(key: Buffer): string {
  const id = createHash('sha256').update(key).digest('hex').slice(0, 32);
  return process.platform === 'win32' ? `\\\\.\\pipe\\instance-${id}` : `\0instance-${id}`;
}

function listen(address: string): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true });
    server.once('error', reject);
    server.listen(address, () => resolve(server.unref()));
  });
}
function receive(socket: Socket, key: Buffer, started: (args: string[]) => string | null): void {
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
    const args = argumentsIn(message);
    const answer = args && started(args);
    if (answer === null) socket.destroy();
    else socket.end(`${RECEIVED}${answer}`);
  });
}

/** Nothing for those of a start that was killed while it sent them. */
function argumentsIn(message: string): string[] | null {
  try {
    const args: unknown = JSON.parse(message);
    return Array.isArray(args) ? args.map(String) : [];
  } catch {
    return null;
  }
}

function handOver(keyFile: string, args: readonly string[]): Promise<string | null> {
  return new Promise((resolve) => {
    let key: Buffer;
    try {
      key = readFileSync(keyFile);
    } catch {
      return resolve(null);
    }
    const socket = connect(addressOf(key), () =>
      socket.end(`${key.toString('hex')}\n${JSON.stringify(args)}`),
    );
    socket.setTimeout(2000, () => socket.destroy());
    let answer = '';
    socket.setEncoding('utf8');
    socket.on('data', (piece: string) => {
      answer += piece;
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(answer.startsWith(RECEIVED) ? answer.slice(RECEIVED.length) : null));
  });
}
