// A provider on this machine for tests: an https server that answers as told and remembers what it was sent.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingHttpHeaders, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Agent } from 'undici';
import { createHttpsServer, LOOPBACK_CERTIFICATE } from '../../../stand-ins/https/loopback.ts';
import type { MediaProviderProfile, MediaProviderSettings } from './provider-settings.ts';

export interface SeenRequest {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}

type Reply = (request: SeenRequest, response: ServerResponse) => void;

/** Until its test ends, or the file of tests that opened it. */
interface Lifetime {
  after(close: () => Promise<void>): void;
}

export async function openTestProvider(context: Lifetime, reply: Reply) {
  const seen: SeenRequest[] = [];
  const server = createHttpsServer(async (request, response) => {
    // The whole body is read before the reply is made, so a test sees complete requests only.
    const chunks = await request.toArray();
    const { method = '', url = '', headers } = request;
    // Latin1 turns each byte into one character, so the bytes of an uploaded file survive in the
    // text and can be compared.
    const got = { method, url, headers, body: Buffer.concat(chunks).toString('latin1') };
    // Remembered before the reply runs, so a reply that looks at seen finds its own request there.
    seen.push(got);
    reply(got, response);
  });
  // Port 0 lets the system choose a free one, which is why baseUrl can only be built after
  // listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // Only requests sent through this dispatcher accept the certificate of the loopback server; the
  // trust of the rest of the process stays as it was.
  const dispatcher = new Agent({ connect: { ca: readFileSync(LOOPBACK_CERTIFICATE) } });
  context.after(async () => {
    server.close();
    // Connections that are kept alive would hold the server open after close, so they are ended
    // too.
    server.closeAllConnections();
    await dispatcher.destroy();
  });
  const baseUrl = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const send: typeof fetch = (input, init) => fetch(input, { ...init, dispatcher } as RequestInit);
  // The given profile is spread last, so a test can replace the address, the key or the id.
  const settingsFor = (profile: Partial<MediaProviderProfile>): Pick<MediaProviderSettings, 'provider'> => ({
    provider: (providerId) => ({ providerId: String(providerId), baseUrl, apiKey: 'the-key', ...profile }),
  });
  return { baseUrl, seen, send, settingsFor };
}

export function answerJson(response: ServerResponse, body: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
