// The older way over HTTP: the server tells on a stream of events where messages go, and answers on that stream.
import { isObject, parsedJson } from '../../../../../config/contracts/json-values.ts';
import { eventFrames, readEventFrame } from '../../../../../config/contracts/values/event-frames.ts';
import type { HttpTarget } from './http-channel.ts';
import { createPendingRequests, MAX_OUTPUT, type McpChannel, messageOf } from './mcp-channel.ts';

export async function openSseChannel({ url, headers, send, signal }: HttpTarget): Promise<McpChannel> {
  const closing = new AbortController();
  const stopped = AbortSignal.any([signal, closing.signal]);
  const response = await send(url, { headers: { accept: 'text/event-stream', ...headers }, signal: stopped });
  if (!response.ok) throw new Error(`connector_transport_error:${response.status}`);
  if (!response.body) throw new Error('connector_transport_error:invalid_sse');
  const pending = createPendingRequests();
  const first = Promise.withResolvers<void>();
  first.promise.catch(() => {});
  let endpoint = '';

  const fail = (error: Error) => {
    first.reject(error);
    pending.fail(error);
  };
  const receive = (frame: string) => {
    const { event, data } = readEventFrame(frame);
    if (event === 'endpoint') {
      const address = URL.parse(data, url);
      const isOwn = address?.origin === new URL(url).origin && /^https?:$/.test(address.protocol);
      // The credentials go there too.
      if (!isOwn) throw new Error('connector_sse_endpoint_invalid');
      endpoint = address.href;
      first.resolve();
      return;
    }
    const message = parsedJson(data);
    if (isObject(message)) pending.settle(message);
  };
  void readFrames(response.body, receive).then(
    () => fail(new Error('connector_sse_closed')),
    (error) => fail(stopped.aborted ? new Error('connector_sse_closed') : error),
  );

  async function post(body: string): Promise<void> {
    await first.promise;
    const sent = await send(endpoint, {
      method: 'POST',
      body,
      signal: stopped,
      headers: { 'content-type': 'application/json', accept: 'application/json', ...headers },
    });
    await sent.body?.cancel();
    if (!sent.ok) throw new Error(`connector_transport_error:${sent.status}`);
  }

  return {
    async request(method, params) {
      const { id, answer } = pending.next();
      await post(messageOf(method, params, id));
      return answer;
    },
    notify: (method) => post(messageOf(method)),
    async close() {
      closing.abort();
    },
    diagnostic: () => '',
  };
}

async function readFrames(body: ReadableStream<Uint8Array>, receive: (frame: string) => void): Promise<void> {
  for await (const frames of eventFrames(bounded(body))) frames.forEach(receive);
}

async function* bounded(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_OUTPUT) throw new Error('connector_output_limit');
    yield chunk;
  }
}
