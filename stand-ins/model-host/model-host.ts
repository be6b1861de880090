// Answers like the host that models are fetched from: search, files at a revision, parts of them, and a redirect to where
// the bytes lie. It can be slow, silent, short or wrong.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

export const REVISION = '0123456789abcdef0123456789abcdef01234567';

/** The bytes of a file, made as they are asked for. */
export interface HostedFile {
  readonly size: number;
  read(start: number, end: number): Buffer;
}

export interface ModelHost {
  /** For `HF_ENDPOINT`. */
  readonly origin: string;
  readonly requests: { url: string; range?: string; authorization?: string; host: string }[];
  /** Changes how files are sent from now on. */
  behave(change: Partial<Behaviour>): void;
  close(): void;
}

interface Behaviour {
  /** Bytes in a second on each connection. */
  pace: number;
  /** Stops sending after so many bytes of each answer, and keeps the connection. */
  silentAfter: number;
  /** Ends each answer after so many bytes. */
  cutAfter: number;
  ignoresRanges: boolean;
}

const CHUNK = 1024 ** 2;

export const hostedBytes = (bytes: Buffer): HostedFile => ({
  size: bytes.length,
  read: (start, end) => bytes.subarray(start, end),
});

export async function startModelHost(
  files: Readonly<Record<string, HostedFile>>,
  models: readonly object[] = [],
): Promise<ModelHost> {
  const behaviour: Behaviour = {
    pace: Number.POSITIVE_INFINITY,
    silentAfter: Number.POSITIVE_INFINITY,
    cutAfter: Number.POSITIVE_INFINITY,
    ignoresRanges: false,
  };
  const requests: ModelHost['requests'] = [];
  const note = ({ url = '', headers }: IncomingMessage) => {
    const { range, authorization, host = '' } = headers;
    requests.push({ url, host, ...(range && { range }), ...(authorization && { authorization }) });
  };

  async function send(request: IncomingMessage, response: ServerResponse) {
    note(request);
    const file = files[decodeURIComponent(request.url ?? '')];
    if (!file) return response.writeHead(404).end();
    const asked = behaviour.ignoresRanges ? null : /^bytes=(\d+)-(\d+)$/.exec(request.headers.range ?? '');
    const [start, end] = asked ? [Number(asked[1]), Number(asked[2]) + 1] : [0, file.size];
    response.writeHead(asked ? 206 : 200, {
      'content-length': end - start,
      ...(asked && { 'content-range': `bytes ${start}-${end - 1}/${file.size}` }),
    });
    const closed = once(response, 'close');
    const last = Math.min(end, start + behaviour.silentAfter, start + behaviour.cutAfter);
    for (let position = start; position < last && !response.destroyed; position += CHUNK) {
      const chunk = file.read(position, Math.min(last, position + CHUNK));
      if (!response.write(chunk)) await Promise.race([once(response, 'drain'), closed]);
      if (behaviour.pace < Number.POSITIVE_INFINITY) await sleep((chunk.length / behaviour.pace) * 1000);
    }
    if (last === end) return response.end();
    if (behaviour.cutAfter < Number.POSITIVE_INFINITY) response.destroy();
    return response;
  }

  const store = createServer((request, response) => void send(request, response)).listen(0, '127.0.0.1');
  await once(store, 'listening');
  const bytesOrigin = `http://127.0.0.1:${(store.address() as AddressInfo).port}`;
  const host = createServer((request, response) => {
    note(request);
    const url = new URL(request.url ?? '', 'http://host');
    const exact = models.find((model) => url.pathname === `/api/models/${(model as { id?: string }).id}`);
    if (url.pathname === '/api/models') return response.end(JSON.stringify(models));
    if (exact) return response.end(JSON.stringify(exact));
    if (!url.pathname.includes('/resolve/')) return response.writeHead(404).end();
    return response.writeHead(302, { location: bytesOrigin + url.pathname }).end();
  }).listen(0, '127.0.0.1');
  await once(host, 'listening');
  return {
    origin: `http://127.0.0.1:${(host.address() as AddressInfo).port}`,
    requests,
    behave: (change) => void Object.assign(behaviour, change),
    close() {
      for (const server of [host, store]) {
        server.close();
        server.closeAllConnections();
      }
    },
  };
}
