// The service behind the real Codex program: it answers what the user says, and calls a tool when he says "use". What Codex sends
// is kept.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';

// biome-ignore lint/suspicious/noExplicitAny: whatever Codex sends
type Sent = any;

export interface ResponsesEndpoint {
  /** For the file "config.toml" in the home of Codex. */
  readonly configuration: string;
  /**
   * The same array the server goes on filling, so a reader sees later requests without asking
   * again.
   */
  readonly requests: readonly Sent[];
  close(): void;
}

/**
 * Each POST is recorded, turned into a single item by `answerTo`, and streamed as server-sent
 * events. Nothing else is remembered between requests: the conversation is read from the input
 * that each one brings.
 */
export async function startResponsesEndpoint(): Promise<ResponsesEndpoint> {
  const requests: Sent[] = [];
  const server = createServer(async (req, res) => {
    if (req.method !== 'POST') return void res.writeHead(404).end('{}');
    const body: Sent = await json(req);
    // Recorded before the ids are made, so they count from 1: the first request gets "response_1".
    requests.push(body);
    const id = `response_${requests.length}`;
    const item = answerTo(body, requests.length);
    res.writeHead(200, { 'Content-Type': 'text/event-stream' });
    const tell = (type: string, more: object) =>
      res.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...more })}\n\n`);
    tell('response.created', { response: { id } });
    // Only a message is sent in pieces, starting from empty content. A function call goes out
    // whole in the "done" event below.
    if (item.type === 'message') {
      const [{ text }] = item.content;
      tell('response.output_item.added', { output_index: 0, item: { ...item, content: [] } });
      for (const delta of text.split(/(?<= )/)) {
        tell('response.output_text.delta', { item_id: item.id, output_index: 0, content_index: 0, delta });
      }
    }
    tell('response.output_item.done', { output_index: 0, item });
    const usage = { input_tokens: 100, output_tokens: 10, total_tokens: 110 };
    tell('response.completed', { response: { id, status: 'completed', output: [item], usage } });
    res.end();
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens; the
  // configuration needs it.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    configuration: `model_provider = "stand-in"
[model_providers.stand-in]
name = "stand-in"
base_url = "http://127.0.0.1:${port}/v1"
wire_api = "responses"
requires_openai_auth = false
request_max_retries = 0
stream_max_retries = 0
`,
    requests,
    close() {
      // Connections that are kept alive would otherwise delay the end of the server.
      server.closeAllConnections();
      server.close();
    },
  };
}

function answerTo({ input, tools }: Sent, count: number): Sent {
  const last = input.at(-1);
  // Texts of the user that begin with "<" are left out, so they are neither echoed nor taken for
  // the latest request.
  const said = input
    .filter(({ role }: Sent) => role === 'user')
    .map(({ content }: Sent) => content.map(({ text = '' }: Sent) => text).join(' '))
    .filter((text: string) => !text.startsWith('<'));
  const [, method = '', given = ''] = /^use (\S+) (.*)$/s.exec(said.at(-1) ?? '') ?? [];
  // The check of the last entry ends the exchange. If request 1 ends with "use notes.add {}", the
  // answer is the call "call_1"; request 2 ends with the tool's output and gets "message_2".
  // Without it the same call would be made again and again.
  if (method && last.type !== 'function_call_output') {
    const { name = method } = tools.find((tool: Sent) => tool.name?.includes(method.replace('.', '_'))) ?? {};
    return { type: 'function_call', id: `call_${count}`, call_id: `call_${count}`, name, arguments: given };
  }
  const text = method ? `The tool said ${JSON.stringify(last.output)}` : `You said: ${said.join(', ')}`;
  const content = [{ type: 'output_text', text, annotations: [] }];
  return { type: 'message', id: `message_${count}`, role: 'assistant', phase: 'final_answer', content };
}
