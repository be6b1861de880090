// How long an answer of 10,000 pieces takes through the server, to a relay that only hands on its bytes.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { startTestServer } from '../server/test-server.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';

const PIECES = 10_000;
const ROUNDS = 7;

/**
 * The endpoint starts first because the relay and the registered provider both need its `baseUrl`.
 * Both routes therefore fetch the same played answer.
 */
const endpoint = await startChatEndpoint();
const server = await startTestServer();
/**
 * The request body is collected whole before it is passed on, but the answer is streamed back as
 * it arrives. Nothing is parsed on the way, which makes this the floor for the server.
 */
const relay = createServer(async (req, res) => {
  const answer = await fetch(`${endpoint.baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: Buffer.concat(await req.toArray()),
  });
  res.writeHead(200, { 'Content-Type': 'text/event-stream' });
  // `fetch` gives a web stream, while `pipe` belongs to Node streams, hence the conversion. `pipe`
  // also ends `res` when the answer ends, and without that end the reading loop in `timed` would
  // not finish.
  Readable.fromWeb(answer.body as never).pipe(res);
});
// Port 0 lets the system choose a free port, so `address()` has a port to give only after the
// `listening` event.
await once(relay.listen(0, '127.0.0.1'), 'listening');
const relayed = `http://127.0.0.1:${(relay.address() as AddressInfo).port}/`;
const provider = { id: 'bench', kind: 'local-http', label: 'Bench', baseUrl: endpoint.baseUrl };
// The provider must be registered before the rounds, since the run requests name it by the id
// `bench`.
await server.ask('/api/agent/providers', { ...provider, model: 'stand-in', models: ['stand-in'] });

async function timed(url: string, body: object): Promise<number> {
  // The pieces are built and handed over before the clock starts, so making 10,000 strings is not
  // counted.
  endpoint.play({ pieces: Array.from({ length: PIECES }, (_, index) => `word ${index} `) });
  const begun = performance.now();
  const headers = { 'X-Quillion-Token': server.token, 'Content-Type': 'application/json' };
  const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(body) });
  // The empty loop reads the body to its end. Without it the time would stop at the response
  // headers.
  for await (const _ of answer.body!);
  return performance.now() - begun;
}

const times: { bare: number[]; whole: number[] } = { bare: [], whole: [] };
// The two routes take turns within a round, so a slow spell of the machine touches both and not
// just one.
for (let round = 0; round < ROUNDS; round += 1) {
  times.bare.push(await timed(relayed, { stream: true, messages: [] }));
  times.whole.push(await timed(`${server.origin}/agent/run-stream`, { provider: 'bench', prompt: 'go' }));
}
/**
 * Sorts the given array in place and takes the middle: with 7 rounds, index 3, the fourth
 * smallest.
 */
const median = (values: number[]) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)]!;
const [bare, whole] = [median(times.bare), median(times.whole)];
console.log(
  `an answer of ${PIECES} pieces: ${whole.toFixed(0)} ms, bare relay ${bare.toFixed(0)} ms, ratio ${(whole / bare).toFixed(2)} (aim 2)`,
);

relay.close();
endpoint.close();
await server.stop();
server.remove();
