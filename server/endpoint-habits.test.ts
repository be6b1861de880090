// Turns with endpoints as people have them: each has a habit of its own, and answers like the best one.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { AGENT_FINAL_OUTPUT_SCHEMA } from '../config/contracts/agents/final-verdict.ts';
import { messageFor } from '../config/contracts/messages/message-for.ts';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { type ChatEndpoint, SILENCE, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { HABITS, type Habit, type HabitName } from '../stand-ins/chat-endpoint/habits.ts';
import { dataOf, namesOf, saidIn, streamRun } from './test-agent-stream.ts';
import { startTestServer, type TestServer } from './test-server.ts';

/**
 * The server doesn't run this tool: the call reaches the test as an event, and the test sends the
 * result with its next turn.
 */
const TOOLS = [{ method: 'canvas.get', description: 'Reads cards', inputSchema: { type: 'object' } }];

/**
 * Both are shared by all tests here. What a test sets with `behave` stays on the endpoint until it
 * is set again.
 */
let endpoint: ChatEndpoint;
let server: TestServer;
before(async () => {
  endpoint = await startChatEndpoint();
  server = await startTestServer();
});
after(() => {
  endpoint.close();
  server.remove();
});

/** By a model of its own: what one has refused counts for no other. */
async function turnsWith(name: string, more: object = {}) {
  // 'has no tools' becomes 'has-no-tools'. The same id names provider, model and thread, so the
  // turns made with one returned function continue one chat, unless the request names another
  // thread.
  const id = name.replaceAll(/\W+/g, '-');
  const provider = {
    id,
    kind: 'local-http',
    label: id,
    baseUrl: endpoint.baseUrl,
    model: id,
    models: [id],
    ...more,
  };
  const saved = await server.ask('/api/agent/providers', provider);
  // Saving a provider also selects it; an error of the server is shown as the reason when it
  // doesn't.
  assert.equal(saved.selectedProviderId, id, saved.error);
  return (request: object) => streamRun(server, { provider: id, threadKey: id, ...request });
}

/**
 * One answer of the model that calls the tool once for each card. The ids start at read_0 every
 * time, so two such answers use the same ones.
 */
const reading = (...cards: string[]) => ({
  pieces: cards.map((card, index) => ({
    call: {
      index,
      id: `read_${index}`,
      name: providerToolName('canvas.get'),
      arguments: `{"nodeId":"${card}"}`,
    },
  })),
  finish: 'tool_calls',
});

for (const habit of Object.keys(HABITS) as HabitName[]) {
  test(`an endpoint that ${habit} is talked to like any other`, async () => {
    endpoint.behave(habit);
    const { settings }: Habit = HABITS[habit];
    // A habit may bring provider settings of its own, which replace the members above.
    const turn = await turnsWith(habit, settings);
    assert.equal(
      saidIn(await turn({ systemPrompt: 'Be brief.', tools: TOOLS })).trim(),
      'Hello from the stand-in.',
    );
    const known = new Set<string>();
    for (const round of ['one', 'two']) {
      // Without tools there is nothing to call, so both rounds are left out and `known` stays
      // empty.
      if (habit === 'has no tools') break;
      // Two answers are laid ready: the calls for this turn, and the words for the turn that
      // brings the results.
      endpoint.play(reading(`${round} a`, `${round} b`), { pieces: ['Both', ' are there.'] });
      const { events } = await turn({
        systemPrompt: `Rules for ${round}.`,
        tools: TOOLS,
        prompt: `Read ${round}`,
      });
      const calls = events.filter(({ event }) => event === 'toolcall').map(({ data }) => data);
      assert.deepEqual(
        calls.map(({ params }) => params),
        [{ nodeId: `${round} a` }, { nodeId: `${round} b` }],
      );
      for (const { callId } of calls) known.add(callId);
      const toolResults = calls.map(({ callId, params }) => ({ callId, content: `${params.nodeId} is red` }));
      // The results are handed in reversed, yet the endpoint must get them in the order of its
      // calls.
      const answer = await turn({
        tools: TOOLS,
        prompt: 'The results are there.',
        toolResults: toolResults.reverse(),
      });
      assert.equal(saidIn(answer).trim(), 'Both are there.', JSON.stringify(answer.events.at(-1)));
      const { messages } = endpoint.requests.at(-1)!.body;
      // The chat may still carry the results of round one, so the last two are taken.
      const results = messages.filter(({ role }: { role: string }) => role === 'tool').slice(-2);
      assert.deepEqual(
        results.map(({ content }: { content: string }) => content),
        [`${round} a is red`, `${round} b is red`],
      );
    }
    // The endpoint used read_0 and read_1 in both rounds, but the page must see four different
    // ids, or a result could be matched to a call of the earlier round.
    assert.equal(known.size, habit === 'has no tools' ? 0 : 4);
    // The JSON is cut in the middle, so neither piece can be parsed alone.
    endpoint.play({ pieces: ['{"kind":', '"final"}'] });
    const verdict = await turn({
      prompt: 'Judge it.',
      tools: TOOLS,
      outputSchema: AGENT_FINAL_OUTPUT_SCHEMA,
    });
    // Compares the text after replacements: a chunk with `replace` discards what came before it.
    assert.equal(lastText(verdict), '{"kind":"final"}');
    assert.equal(namesOf(verdict).at(-1), 'done');
    // Takes the habit off again, because the tests after this loop expect an endpoint without one.
    endpoint.behave();
  });
}

/** As the page has it in the end. */
const lastText = ({ events }: Awaited<ReturnType<typeof streamRun>>): string =>
  events
    .filter(({ event }) => event === 'chunk')
    .reduce((text, { data }) => (data.replace ? data.text : text + data.text), '');

test('an answer without words is told with its reason, and not paid for again', async () => {
  const turn = await turnsWith('silent');
  // `requests` is how often the endpoint may be asked. An empty 'stop' is tried once more, while
  // 'length' and 'content_filter' are final after the first.
  const cases: [finish: string, code: string, requests: number][] = [
    ['length', 'AGENT_PROVIDER_LENGTH_USED_UP', 1],
    ['content_filter', 'AGENT_PROVIDER_CONTENT_FILTERED', 1],
    ['stop', 'AGENT_PROVIDER_EMPTY_RESPONSE', 2],
  ];
  for (const [finish, code, requests] of cases) {
    const before = endpoint.requests.length;
    // Reasoning doesn't count as an answer, so this is still silence.
    const silence = { pieces: [{ reasoning: 'Hm, let me think.' }], finish };
    endpoint.play(...Array(requests).fill(silence));
    assert.equal(dataOf(await turn({}), 'error').code, code);
    assert.equal(endpoint.requests.length - before, requests, finish);
  }
});

test('a window of 8,192 holds a long chat, with the tools that count most', async () => {
  const turn = await turnsWith('small', { contextLength: 8192, maxOutputTokens: 1024 });
  const long = 'What it is and how it is used. '.repeat(12);
  // `long` has 31 × 12 = 372 characters, so the twelve arguments of a tool take about 4,460.
  // Twenty tools come to some 89,000 characters, or nearly 30,000 tokens at three characters each,
  // far beyond the window.
  const properties = Object.fromEntries(
    Array.from({ length: 12 }, (_, at) => [`argument${at}`, { type: 'string', description: long }]),
  );
  const tools = Array.from({ length: 20 }, (_, at) => ({
    method: `tool.t${at}`,
    description: 'Does something',
    inputSchema: { type: 'object', properties },
  }));
  // The rounds share a thread, so the chat grows with each of them while the window stays the
  // same.
  for (let round = 1; round <= 20; round += 1) {
    const answer = await turn({
      tools,
      systemPrompt: 'Be brief. '.repeat(60),
      prompt: `Word ${round}. ${long}`,
    });
    assert.equal(namesOf(answer).at(-1), 'done', JSON.stringify(answer.events.at(-1)));
    const { body } = endpoint.requests.at(-1)!;
    const named = body.tools.map((tool: { function: { name: string } }) => tool.function.name);
    // Some tools must have been left out, but not the first of the list.
    assert.ok(named.includes(providerToolName('tool.t0')) && named.length < 20);
    // Three characters are reckoned as one token. The request and the room kept for the answer
    // must fit into the window together.
    assert.ok(JSON.stringify(body).length / 3 + body.max_completion_tokens < 8192);
  }
});

test('a service that isn’t there is told as such, at once', async () => {
  // Nothing is expected to listen on this port, so the connection itself fails.
  const turn = await turnsWith('away', { baseUrl: 'http://127.0.0.1:59871/v1' });
  const { events } = await turn({});
  assert.equal(events.at(-1)?.data.code, 'AGENT_PROVIDER_UNREACHABLE', JSON.stringify(events));
  assert.ok(!events.some(({ event }) => event === 'diagnostic'));
});

test('whoever gets no answer reads what has happened and what to do, in his language', async () => {
  const away = await turnsWith('gone', { baseUrl: 'http://127.0.0.1:59871/v1' });
  const silent = await turnsWith('mute');
  // The address of `away` is not this endpoint's, so the count below concerns `silent` alone.
  const before = endpoint.requests.length;
  // The endpoint takes the request and says nothing, so the turn ends by its `timeoutMs`.
  endpoint.play({ pieces: [SILENCE] });
  const cases: [turn: typeof away, says: RegExp][] = [
    [away, /can’t be reached\. Check that it has been started/],
    [silent, /has said nothing for too long.* Try again/],
  ];
  for (const [turn, says] of cases) {
    const { code } = (await turn({ timeoutMs: 5000 })).events.at(-1)!.data;
    assert.match(messageFor(code, 'en'), says);
    // A Latin letter in the Chinese text would betray a bare code or an untranslated message.
    assert.doesNotMatch(messageFor(code, 'zh'), /[a-z]/i);
  }
  // A request that ran out of time is not sent a second time.
  assert.equal(endpoint.requests.length - before, 1);
});
