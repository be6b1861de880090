// A real server of tools for tests, over each of the ways: "stdio", or "http" and "sse" on a port that it prints. With a key as its
// second argument it answers only who names that.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import {
  CallToolRequestSchema,
  ListResourcesRequestSchema,
  ListToolsRequestSchema,
  ReadResourceRequestSchema,
} from '@modelcontextprotocol/sdk/types.js';

/**
 * Serves four tools and one note over the transport that the first argument names. `toolServer`
 * makes a new server with the same handlers for each connection: one for stdio, one per request
 * over HTTP, one per stream over SSE. Only SSE keeps state between requests, in `streams`, because
 * its messages arrive apart from the stream that answers them.
 */
const inputSchema = { type: 'object' as const, properties: { text: { type: 'string' } }, required: ['text'] };
const NOTE = { uri: 'note://one', name: 'One', mimeType: 'text/plain' };

function toolServer(): Server {
  const capabilities = { tools: {}, resources: {} };
  const server = new Server({ name: 'test-tools', version: '1.0.0' }, { capabilities });
  server.setRequestHandler(ListToolsRequestSchema, async () => ({
    tools: [
      { name: 'echo', description: 'Says it again', inputSchema, annotations: { readOnlyHint: true } },
      { name: 'fail', inputSchema: { type: 'object' as const } },
      { name: 'write_note', description: 'Writes a note anew', inputSchema },
      {
        name: 'delete_page',
        inputSchema: { type: 'object' as const },
        annotations: { destructiveHint: true },
      },
    ],
  }));
  // Nothing is written or deleted: whatever the tool, its `text` comes back. Only `fail` differs:
  // with `why` set to `NO_DISK` it answers that as an error, and without it `MISSING_FILE`.
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    const isError = params.name === 'fail';
    const why = params.arguments?.why ?? 'MISSING_FILE';
    const text = String(isError ? why : params.arguments?.text);
    return { content: [{ type: 'text', text }], isError };
  });
  server.setRequestHandler(ListResourcesRequestSchema, async () => ({ resources: [NOTE] }));
  server.setRequestHandler(ReadResourceRequestSchema, async () => ({
    contents: [{ ...NOTE, text: 'a note' }],
  }));
  return server;
}

/**
 * Without a generator of session ids the transport is stateless, so each request gets a server and
 * transport of its own.
 */
async function answerHttp(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await toolServer().connect(transport as never);
  await transport.handleRequest(request, response);
}

const streams = new Map<string, SSEServerTransport>();

async function answerSse(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const sessionId = new URL(request.url!, 'http://localhost').searchParams.get('sessionId');
  // A request that names a session is a message for a stream opened before; one without opens a
  // new stream.
  if (sessionId !== null) return streams.get(sessionId)?.handlePostMessage(request, response);
  const transport = new SSEServerTransport('/messages', response);
  // Stored before connecting, since that tells the client its session id and a message may follow
  // at once.
  streams.set(transport.sessionId, transport);
  await toolServer().connect(transport);
}

const [, , way, key] = process.argv;
if (way === 'stdio') {
  // Standard output also carries the protocol, so a client meets this line before any message.
  console.log('a line that is no message');
  await toolServer().connect(new StdioServerTransport());
} else {
  const server = createServer((request, response) => {
    // Without a key everybody is answered; with `abc` the header must be exactly `Bearer abc`.
    if (key && request.headers.authorization !== `Bearer ${key}`) return void response.writeHead(401).end();
    void (way === 'sse' ? answerSse : answerHttp)(request, response);
  });
  // The system picks a free port, printed only once the server listens, so its reader can connect
  // immediately.
  server.listen(0, '127.0.0.1', () => console.log((server.address() as AddressInfo).port));
}
