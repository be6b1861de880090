// One running application for each folder of user data; a second start hands over its arguments and ends.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { userInfo } from 'node:os';
import { join, resolve } from 'node:path';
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

/** `started` hears the arguments of every later start and answers it; null has it wait for this instance's end. */
export function createSingleInstance(
  userData: string,
  started: (args: string[]) => string | null,
): SingleInstance {
  const keyFile = join(userData, 'instance-key');
  const name = addressOf(userData);
  let server: Server | null = null;

  return Object.freeze({
    async claim(args: readonly string[]) {
      const first: Claim = { isFirst: true, answer: '' };
      if (server) return first;
      mkdirSync(userData, { recursive: true });
      const deadline = Date.now() + HANDOVER_MS;
      for (;;) {
        server = await listen(name);
        if (server) break;
        const answer = await handOver(name, keyFile, args);
        // Without one, the other instance is just starting, or just ending.
        if (answer !== null || Date.now() > deadline) return { isFirst: false, answer: answer ?? '' };
        await sleep(100);
      }
      // The address can be reached by other users of the machine, the key can't.
      const key = randomBytes(32);
      writeFileSync(keyFile, key, { mode: 0o600 });
      server.on('connection', (socket) => receive(socket, key, started));
      return first;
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

function handOver(name: string, keyFile: string, args: readonly string[]): Promise<string | null> {
  return new Promise((resolve) => {
    let key: Buffer;
    try {
      key = readFileSync(keyFile);
    } catch {
      return resolve(null);
    }
    const socket = connect(name, () => socket.end(`${key.toString('hex')}\n${JSON.stringify(args)}`));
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
