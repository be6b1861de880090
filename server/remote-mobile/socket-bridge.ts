// Joins a phone's event socket to the one of the local server.
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer } from 'ws';
import type { AgentBridgeCredential } from '../../local-backend/runtime/agent-bridge-credential.ts';
import { TOKEN_PROTOCOL, tokenOf, tokenProtocolOf } from '../event-socket.ts';
import { readTarget } from '../request-target.ts';
import { type PhoneClients, pairingClientOf } from './phone-clients.ts';

export interface SocketBridgeOptions {
  clients: PhoneClients;
  isPaired(token: unknown): boolean;
  findServer(): AgentBridgeCredential | null;
  /** Whether the phone came in from another network. */
  isRemoteClient(req: IncomingMessage): boolean;
}

export interface SocketBridge {
  upgrade(req: IncomingMessage, connection: Duplex, head: Buffer): void;
  close(): void;
}

/** A phone listens here and has little to say. */
const MAX_PHONE_FRAME_BYTES = 1024 * 1024;
/** A phone that sleeps reads nothing. It is let go, and catches up when it wakes. */
const MAX_UNSENT_BYTES = 16 * 1024 * 1024;
/** One that left without a word is noticed by this. */
const KEEP_ALIVE_MS = 30_000;
const GOODBYE_MS = 1000;
const HANDSHAKE_MS = 10_000;
/** Stand for the lack of a code, and can't be sent. */
const UNSENDABLE_CODES = [1005, 1006, 1015];

export function createSocketBridge(options: SocketBridgeOptions): SocketBridge {
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MAX_PHONE_FRAME_BYTES,
    handleProtocols: tokenProtocolOf,
  });
  return Object.freeze({
    upgrade(req, connection, head) {
      connection.on('error', () => connection.destroy());
      const { path, url } = readTarget(req.url);
      const server = path === '/api/events' && options.isPaired(tokenOf(req)) ? options.findServer() : null;
      // Closed without an answer: the reason is nobody's business.
      if (!server) return void connection.destroy();
      req.socket.setKeepAlive(true, KEEP_ALIVE_MS);
      sockets.handleUpgrade(req, connection, head, (phone) => {
        join(phone, connectTo(server, path + url.search), options.clients);
        const isRemote = options.isRemoteClient(req);
        phone.once('close', options.clients.connect(pairingClientOf(req) ?? phone, isRemote));
      });
    },
    close() {
      for (const phone of sockets.clients) phone.close(1001, 'gateway shutdown');
      // One that sleeps never says goodbye.
      setTimeout(() => {
        for (const phone of sockets.clients) phone.terminate();
      }, GOODBYE_MS).unref();
      sockets.close();
    },
  } satisfies SocketBridge);
}

function connectTo({ port, sessionToken }: AgentBridgeCredential, path: string): WebSocket {
  return new WebSocket(`ws://127.0.0.1:${port}${path}`, [TOKEN_PROTOCOL + sessionToken], {
    origin: `http://127.0.0.1:${port}`,
    perMessageDeflate: false,
    handshakeTimeout: HANDSHAKE_MS,
    // The largest canvas passes whole.
    maxPayload: 0,
  });
}

function join(phone: WebSocket, server: WebSocket, clients: PhoneClients): void {
  const end = (code: number, reason: Buffer | string) => {
    for (const socket of [phone, server]) socket.close(code, reason);
  };
  const pass = (code: number, reason: Buffer) => end(sendableCode(code), reason);
  phone.on('close', pass);
  server.on('close', pass);
  phone.on('error', () => end(1011, 'client error'));
  server.on('error', () => end(1011, 'upstream error'));

  // What the phone says before the way is open waits in its connection.
  phone.pause();
  server.once('open', () => phone.resume());
  phone.on('message', (data: Buffer, isBinary) => {
    clients.noteFrame();
    if (server.readyState === WebSocket.OPEN) server.send(data, { binary: isBinary });
  });
  server.on('message', (data: Buffer, isBinary) => {
    if (phone.readyState !== WebSocket.OPEN) return;
    if (phone.bufferedAmount > MAX_UNSENT_BYTES) phone.terminate();
    else phone.send(data, { binary: isBinary });
  });
}

function sendableCode(code: number): number {
  return code >= 1000 && code <= 4999 && !UNSENDABLE_CODES.includes(code) ? code : 1000;
}
