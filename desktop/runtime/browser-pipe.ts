// The debugging protocol over the browser's pipe: JSON messages, each ended by a zero byte.
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts';
import { createEvents, type EventSource, type Off } from './events.ts';

type Commands = ProtocolMapping.Commands;
type ProtocolEvents = ProtocolMapping.Events;

/** One attached page, or the browser itself. */
export interface BrowserSession {
  /** Rejects when the page or the browser is gone. A rejection that nobody waits for is dropped. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>;
  on<Name extends keyof ProtocolEvents>(name: Name, listener: (event: ProtocolEvents[Name][0]) => void): Off;
}

export interface BrowserPipe extends BrowserSession {
  session(id: Protocol.Target.SessionID): BrowserSession;
  /** Forgets a session's listeners and rejects what it still waits for. */
  forget(id: Protocol.Target.SessionID): void;
  /** Rejects everything that still waits: the browser is gone. */
  close(): void;
}

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Waiting {
  session: string;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

const BROWSER = '';

export function createBrowserPipe(output: Writable, input: Readable): BrowserPipe {
  const waiting = new Map<number, Waiting>();
  const sessions = new Map<string, EventSource<Record<string, unknown>>>();
  let lastId = 0;
  let closed = false;

  readMessages(input, receive);
  // Writing to a browser that has just died is no fault of the host; its exit is reported on its own.
  output.on('error', () => {});
  input.on('error', () => {});

  function receive(text: string): void {
    const message = JSON.parse(text) as Message;
    if (message.id !== undefined) {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result);
      return;
    }
    sessions.get(message.sessionId ?? BROWSER)?.emit(message.method ?? '', message.params);
  }

  function call(session: string, method: string, params: unknown): Promise<unknown> {
    const answer = new Promise((resolve, reject) => {
      if (closed) return reject(new Error('The browser is gone'));
      const id = ++lastId;
      waiting.set(id, { session, resolve, reject });
      output.write(`${JSON.stringify({ id, method, params, ...(session && { sessionId: session }) })}\0`);
    });
    answer.catch(() => {});
    return answer;
  }

  function rejectWaiting(which: (call: Waiting) => boolean, reason: string): void {
    for (const [id, call] of [...waiting]) {
      if (!which(call)) continue;
      waiting.delete(id);
      call.reject(new Error(reason));
    }
  }

  function session(id: string): BrowserSession {
    const events = sessions.get(id) ?? createEvents<Record<string, unknown>>();
    sessions.set(id, events);
    return {
      send: (method, ...params) => call(id, method, params[0] ?? {}) as Promise<never>,
      on: (name, listener) => events.on(name, listener as (event: unknown) => void),
    };
  }

  return Object.freeze({
    ...session(BROWSER),
    session,
    forget(id: string) {
      sessions.delete(id);
      rejectWaiting((call) => call.session === id, 'The page is gone');
    },
    close() {
      closed = true;
      sessions.clear();
      rejectWaiting(() => true, 'The browser is gone');
    },
  });
}

/** Messages can be tens of megabytes: their pieces are joined once, at the end of each. */
function readMessages(input: Readable, receive: (text: string) => void): void {
  let pieces: Buffer[] = [];
  input.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      pieces.push(data.subarray(start, end));
      const text = Buffer.concat(pieces).toString('utf8');
      pieces = [];
      start = end + 1;
      receive(text);
    }
    if (start < data.length) pieces.push(data.subarray(start));
  });
}
