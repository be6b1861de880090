// A server of tools at an address: each message is a POST, and its answer the body or an event in it.
import { isObject, type JsonObject, parsedJson } from '../../../../../config/contracts/json-values.ts';
import { MAX_OUTPUT, type McpAnswer, type McpChannel, messageOf } from './mcp-channel.ts';

const NEWLINE = 10;

export interface HttpTarget {
  url: string;
  /** With their credentials put in. */
  headers: Record<string, string>;
  /** Follows a redirect only where the credentials may go. */
  send: typeof fetch;
  signal: AbortSignal;
}

export function openHttpChannel({ url, headers, send, signal }: HttpTarget): McpChannel {
  let session: string | null = null;
  let lastId = 0;

  async function post(body: string): Promise<Response> {
    const response = await send(url, {
      method: 'POST',
      body,
      signal,
      headers: {
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
        ...headers,
        ...(session !== null && { 'mcp-session-id': session }),
      },
    });
    if (!response.ok) throw new Error(`connector_transport_error:${response.status}`);
    return response;
  }

  return {
    async request(method, params) {
      lastId += 1;
      const response = await post(messageOf(method, params, lastId));
      if (method === 'initialize') session = response.headers.get('mcp-session-id');
      const isStream = response.headers.get('content-type')?.includes('text/event-stream') === true;
      const answer = await readAnswer(response, isStream, lastId);
      if (!answer) throw new Error('connector_transport_error:invalid_response');
      return answer;
    },
    async notify(method) {
      const response = await post(messageOf(method));
      await response.body?.cancel();
    },
    async close() {},
    diagnostic: () => '',
  };
}

/** A stream is read only until the answer is there: some servers keep it open. */
async function readAnswer(response: Response, isStream: boolean, id: number): Promise<McpAnswer | undefined> {
  if (Number(response.headers.get('content-length')) > MAX_OUTPUT) {
    await response.body?.cancel();
    throw new Error('connector_output_limit');
  }
  const decoder = new TextDecoder();
  let size = 0;
  let text = '';
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_OUTPUT) throw new Error('connector_output_limit');
    text += decoder.decode(chunk, { stream: true });
    // An answer of megabytes is one line: it is looked through once, not with each of its pieces.
    if (!isStream || !chunk.includes(NEWLINE)) continue;
    const lines = text.split('\n');
    text = lines.pop()!;
    const answer = lines.map((line) => eventAnswer(line, id)).find(Boolean);
    if (answer) return answer;
  }
  text += decoder.decode();
  return isStream ? eventAnswer(text, id) : messageIn(text);
}

function eventAnswer(line: string, id: number): McpAnswer | undefined {
  const message = line.startsWith('data:') ? messageIn(line.slice(5)) : undefined;
  // The server's own requests count their ids too.
  return message?.id === id && !('method' in message) ? message : undefined;
}

function messageIn(text: string): (McpAnswer & JsonObject) | undefined {
  const message = parsedJson(text);
  return isObject(message) ? message : undefined;
}
