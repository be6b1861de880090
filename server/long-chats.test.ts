// Long conversations with an endpoint that keeps none itself, over the real server.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import {
  type ChatAnswer,
  type ChatEndpoint,
  type Piece,
  startChatEndpoint,
} from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { callIdOf, dataOf, namesOf, saidIn, streamRun } from './test-agent-stream.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const tool = (method: string) => ({ method, description: method, inputSchema: { type: 'object' } });
const TOOLS = ['canvas.edit', 'canvas.get', 'workspace.read'].map(tool);
/**
 * Builds an answer in which the endpoint asks for tools. The calls are numbered by position and
 * carry their parameters as a JSON string, so ['a', 'canvas.edit'] becomes call 0 with id 'a' and
 * the arguments '{}'. The method is put through providerToolName, which gives the name used
 * towards an endpoint.
 */
const calling = (...calls: readonly [id: string, method: string, params?: object][]): ChatAnswer => ({
  pieces: calls.map(
    ([id, method, params = {}], index): Piece => ({
      call: { index, id, name: providerToolName(method), arguments: JSON.stringify(params) },
    }),
  ),
  finish: 'tool_calls',
});

/**
 * Both are shared by all tests here, so endpoint.requests keeps growing. Tests look at its last
 * entry or compare its length before and after, and keep apart by using thread keys of their own.
 */
let endpoint: ChatEndpoint;
let server: TestServer;
// The endpoint comes first because addProvider needs its address, and the server must be up before
// a provider can be saved in it.
before(async () => {
  endpoint = await startChatEndpoint();
  server = await startTestServer();
  await addProvider('test');
});
after(() => {
  endpoint.close();
  server.remove();
});

/**
 * Fields in more come last and can replace or extend the rest, such as a contextLength. A saved
 * provider also becomes the selected one, and the server's error is shown if it doesn't.
 */
async function addProvider(id: string, more: object = {}): Promise<void> {
  const own = { id, kind: 'local-http', label: id, baseUrl: endpoint.baseUrl, model: 'stand-in' };
  const saved = await server.ask('/api/agent/providers', { ...own, models: ['stand-in'], ...more });
  assert.equal(saved.selectedProviderId, id, saved.error);
}

const stream = (request: object) => streamRun(server, { provider: 'test', ...request });
/**
 * The messages of the latest request that reached the endpoint. If the server refuses a turn
 * before sending it, this still gives the request before that one.
 */
const sent = (): Answer[] => endpoint.requests.at(-1)!.body.messages;

test('each request begins with the one before, also after a restart; changed rules come behind it', async () => {
  const threadKey = 'chat_prefix';
  const requests: Answer[][] = [];
  for (const [prompt, systemPrompt] of [
    ['one', 'Be brief.'],
    ['two', 'Be brief.'],
    ['three', 'Be kind.'],
  ]) {
    await stream({ threadKey, prompt, systemPrompt });
    requests.push(sent());
    // The restart after each turn forces the server to take the conversation from disk, so nothing
    // held in memory can make the test pass.
    await server.stop();
    await server.start();
  }
  // Slicing off the first request shifts the index by one: index 0 stands for the second request,
  // and requests[0] is the one before it. The later request must repeat the earlier one message by
  // message and may only add to its end.
  for (const [index, messages] of requests.slice(1).entries()) {
    const earlier = requests[index]!;
    assert.deepEqual(messages.slice(0, earlier.length), earlier);
  }
  // The new rules stand right before the new prompt, and the old ones keep their place at the
  // beginning. Replacing the old ones there would break the check above.
  assert.deepEqual(requests.at(-1)!.slice(-2), [
    { role: 'system', content: 'Be kind.' },
    { role: 'user', content: 'three' },
  ]);
});

test('every call is answered: of what got lost the outcome is unknown', async () => {
  const threadKey = 'chat_lost';
  endpoint.play(calling(['a', 'canvas.edit'], ['b', 'canvas.get'], ['c', 'canvas.edit']));
  const asked = await stream({ threadKey, tools: TOOLS });
  // Only b gets a result, although the endpoint asked for a, b and c. The id is looked up in the
  // streamed events, since a result must name the call as the client was told of it.
  const toolResults = [{ callId: callIdOf(asked, 'b'), content: '{"ok":true}' }];
  await stream({ threadKey, tools: TOOLS, prompt: '', toolResults });
  // The endpoint still gets three answers, in the order of its calls, with the gaps filled in by
  // the server.
  const answers = sent().slice(-3);
  assert.deepEqual(
    answers.map(({ tool_call_id: id }) => id),
    ['a', 'b', 'c'],
  );
  assert.equal(answers[1].content, '{"ok":true}');
  // The error for a and c says that the outcome is unknown, not that the action failed: an edit
  // may have happened even though its result was lost.
  for (const { content } of [answers[0], answers[2]]) {
    const { error, outcome } = JSON.parse(content);
    assert.deepEqual([error, outcome], ['HOST_TOOL_RESULT_MISSING', 'unknown']);
  }
  // Sent a second time, the same result belongs to no call that is still open, so it is refused as
  // orphaned.
  const stray = await stream({ threadKey, toolResults });
  assert.equal(stray.events.at(-1)?.data.error, 'AGENT_PROVIDER_TOOL_RESULT_ORPHANED');
});

test('another endpoint hears what was said, and how each action ended', async () => {
  await addProvider('another');
  const projectId = 'film';
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  const { revision } = await server.ask('/api/projects', { projectId, initialDocument });
  // One action is finished, the other is still marked as running when the conversation moves on,
  // and the new endpoint must be able to tell them apart.
  const toolCalls = [
    { method: 'canvas.edit', status: 'succeeded', result: 'added' },
    { method: 'image.generate', status: 'running' },
  ];
  const messages = [
    ...Array.from({ length: 50 }, (_, index) => ({ id: `m${index}`, role: 'user', text: `${index}` })),
    { id: 'done', role: 'assistant', kind: 'tool', data: { toolCalls } },
    { id: 'now', role: 'user', text: 'go on' },
  ];
  const conversation = { id: 'chat_moved', projectId, messages };
  const stored = { projectId, conversation, expectedRevision: revision };
  assert.ok((await server.ask('/api/agent/conversations/upsert', stored)).ok);
  const request = { provider: 'another', projectId, threadKey: 'chat_moved', prompt: 'go on' };
  // The message 'now' is the prompt itself. Seeding stops before it, so 'go on' isn't sent twice.
  await stream({ ...request, seedBeforeMessageId: 'now' });
  const heard = sent();
  // Before 'now' there are 51 messages: m0 to m49 and the one with the tool calls. The last 40 of
  // them are sent, which are m11 to m49 and the tool message, and the prompt makes 41. That is why
  // the first content is '11'.
  assert.equal(heard.length, 41);
  assert.deepEqual([heard[0].content, heard.at(-1).content], ['11', 'go on']);
  // The action left running is told as not confirmed, with the advice neither to assume success
  // nor to repeat it.
  const outcome = '结果未确认（不要假定成功，也不要重复执行）';
  assert.ok(heard.at(-2).content.endsWith(`canvas.edit：已成功 → added；image.generate：${outcome}`));
});

test('a small window never overflows: older messages give way, what counts stays', async () => {
  await addProvider('small', { contextLength: 32_768 });
  const small = (request: object) => stream({ provider: 'small', threadKey: 'chat_small', ...request });
  await small({ prompt: 'First of all: a film about a lighthouse' });
  // The sentence has 23 characters with its space, so a page is about 11,500 characters long, and
  // twelve of them come to some 138,000. That is far more than the small window takes, so older
  // pages have to give way.
  const page = (name: string) => `${name} ${'The sea is grey today. '.repeat(500)}`;
  const compactions: number[] = [];
  for (let round = 1; round <= 12; round += 1) {
    endpoint.play(calling([`call_${round}`, 'canvas.get']));
    const asked = await small({ tools: TOOLS, prompt: `And scene ${round}` });
    const toolResults = [{ callId: callIdOf(asked, `call_${round}`), content: page(`page ${round}`) }];
    const answer = await small({ tools: TOOLS, prompt: '', toolResults });
    // The event is looked for in the second half of the round, where the long page has just been
    // added.
    if (namesOf(answer).includes('compaction')) compactions.push(round);
    assert.equal(namesOf(answer).at(-1), 'done');
    // The newest result must arrive whole even in a round that shortened the conversation. Older
    // messages pay for the room.
    assert.equal(sent().at(-1).content, page(`page ${round}`));
  }
  // Shortening must happen, but in at most half of the twelve rounds: each time it has to free
  // enough room for more than the very next page.
  assert.ok(compactions.length > 0 && compactions.length <= 6, String(compactions));
  assert.ok(JSON.stringify(sent()).includes('a film about a lighthouse'));

  // This prompt has 100,000 characters and can't be shortened, as it is what the user asks right
  // now. It is refused before anything is sent, which the unchanged number of requests shows.
  const asked = endpoint.requests.length;
  const huge = await small({ prompt: 'word '.repeat(20_000) });
  const { code, error } = huge.events.at(-1)!.data;
  assert.equal(code, 'AGENT_ACTIVE_CONTEXT_TOO_LARGE');
  assert.match(error, /^当前用户要求与最新工具回执或图片超过可用上下文预算/);
  assert.equal(endpoint.requests.length, asked);
});

test('after a kill the conversation goes on from its last whole turn', async () => {
  const threadKey = 'chat_killed';
  await stream({ threadKey, prompt: 'one' });
  const whole = sent();
  // The long wait after the first piece leaves the turn half done, so the kill at the first chunk
  // surely falls in the middle of the answer.
  endpoint.play({ pieces: ['Half', { wait: 60_000 }, 'an answer'] });
  const broken = streamRun(
    server,
    { provider: 'test', threadKey, prompt: 'two' },
    { onEvent: (event) => event === 'chunk' && process.kill(server.pid, 'SIGKILL') },
  );
  await assert.rejects(broken);
  await server.start();
  await stream({ threadKey, prompt: 'three' });
  const contents = sent().map(({ content }) => content);
  // What remains is the first request, its complete answer and the new prompt. Neither 'two' nor
  // the 'Half' that had already been streamed comes back.
  assert.deepEqual(contents, [...whole.map(({ content }) => content), saidInUsual, 'three']);
});
/**
 * The text the endpoint gives when no other answer was set by play. The test above may use it
 * before this line because its body reads it long after the module has been loaded.
 */
const saidInUsual = 'Hello from the stand-in.';

test('a conversation is shortened by hand, but never under a turn at work', async () => {
  const asked = { provider: 'test', model: 'stand-in', threadKey: 'chat_manual' };
  // Before the first turn the thread has no context, so there is nothing to shorten, and that is
  // reported as an error.
  const missing = await server.ask('/agent/compact', asked);
  assert.equal(missing.error, '当前对话还没有可压缩的 Provider 上下文。');
  for (let count = 0; count < 6; count += 1) await stream({ ...asked, prompt: `question ${count}` });
  // The second between the two pieces keeps the turn at work while the request to compact is made.
  endpoint.play({ pieces: ['One', { wait: 1000 }, 'two'] });
  let refused: Answer;
  await streamRun(
    server,
    { ...asked, prompt: 'slowly' },
    {
      async onEvent(event) {
        // The refusal is kept from the first chunk. Once it is there, a later chunk asks no more,
        // so an answer given near the end of the turn can't replace it.
        if (event === 'chunk') refused ??= await server.ask('/agent/compact', asked);
      },
    },
  );
  assert.equal(refused.code, 'AGENT_PROVIDER_CONVERSATION_BUSY');
  assert.equal(refused.error, '当前对话仍在生成，请稍后再压缩上下文。');
  // The count is read first, as the exact start doesn't matter: one compaction by hand must raise
  // it by exactly one, and the usage must report the same number afterwards.
  const before = await server.ask('/agent/context-usage', asked);
  const { ok, compactionCount } = await server.ask('/agent/compact', asked);
  assert.deepEqual([ok, compactionCount], [true, before.compactionCount + 1]);
  assert.equal((await server.ask('/agent/context-usage', asked)).compactionCount, compactionCount);
  assert.equal(saidIn(await stream({ ...asked, prompt: 'more' })), saidInUsual);
  // The first question must still be found somewhere in what is sent, even though the conversation
  // was shortened.
  assert.ok(JSON.stringify(sent()).includes('question 0'));
});

test('how much of a result comes is decided by the call, not by what the result says of itself', async () => {
  const threadKey = 'chat_results';
  const content = 'line\n'.repeat(6000);
  // The fields agree with the content: 6000 lines of 5 characters are 30,000, so the window says
  // that it is complete.
  const window = { path: 'a.txt', root: 'project', content, offset: 0, end: 30_000, totalLength: 30_000 };
  const result = { ok: true, result: { ...window, truncated: false, nextOffset: null } };
  endpoint.play(calling(['read', 'workspace.read'], ['other', 'canvas.get'], ['long', 'canvas.get']));
  const asked = await stream({ threadKey, tools: TOOLS });
  // The first two results are the same text under different calls, so a difference in how they
  // arrive can come from nothing but the call. The third is far above the limit and made of
  // characters that take several bytes.
  const toolResults = [
    { callId: callIdOf(asked, 'read'), content: JSON.stringify(result) },
    { callId: callIdOf(asked, 'other'), content: JSON.stringify(result) },
    { callId: callIdOf(asked, 'long'), content: '长'.repeat(350_000) },
  ];
  await stream({ threadKey, tools: TOOLS, prompt: '', toolResults });
  const [read, other, long] = sent().slice(-3);
  // What workspace.read returned arrives untouched. The same text from canvas.get is cut to at
  // most 12,288 bytes and marked as truncated, although the result itself says truncated: false.
  assert.deepEqual(JSON.parse(read.content), result);
  for (const { content: preview } of [other, long]) {
    assert.ok(Buffer.byteLength(preview) <= 12 * 1024);
    assert.equal(JSON.parse(preview).truncated, true);
  }
  // The character takes 3 bytes in UTF-8, so 350,000 of them are 1,050,000 bytes. The size is told
  // in bytes, not in characters.
  assert.equal(JSON.parse(long.content).originalByteLength, 1_050_000);
});

test('a conversation that is deleted for good leaves nothing of what its model was told', async () => {
  const threadKey = 'chat_forgotten';
  // Reads the file anew on each call, so the checks see what is on disk at that moment.
  const transcripts = () =>
    readFileSync(join(server.dataRoot, '.quillion', 'agent-provider-http-conversations.json'), 'utf8');
  await stream({ threadKey, prompt: 'Xylophon am Strand' });
  await stream({ threadKey: 'chat_kept', prompt: 'Geige im Wald' });
  // Shows that the words do get stored. Without this, their absence after the deletion would prove
  // nothing.
  assert.ok(transcripts().includes('Xylophon'));
  assert.equal((await server.ask('/agent/forget', { threadKey })).ok, true);
  assert.ok(!transcripts().includes('Xylophon') && transcripts().includes('Geige'));
  await stream({ threadKey, prompt: 'Anew' });
  // The same thread key starts afresh, so the text is gone from what the running server remembers
  // as well as from the file.
  assert.ok(!JSON.stringify(sent()).includes('Xylophon'));
});

test('a project that comes back after it was deleted knows nothing of its conversations', async () => {
  const threadKey = 'chat_main';
  await stream({ threadKey, projectId: 'film', prompt: 'Trommel im Keller' });
  // Both projects use the same thread key, so the conversations must be told apart by project.
  // Forgetting 'film' without naming a thread takes its conversation and leaves that of 'book'.
  await stream({ threadKey, projectId: 'book', prompt: 'Orgel im Dom' });
  assert.equal((await server.ask('/agent/forget', { projectId: 'film' })).ok, true);
  await stream({ threadKey, projectId: 'film', prompt: 'Anew' });
  assert.ok(!JSON.stringify(sent()).includes('Trommel'));
  await stream({ threadKey, projectId: 'book', prompt: 'On' });
  assert.ok(JSON.stringify(sent()).includes('Orgel'));
});

test('a picture is looked at once', async () => {
  const threadKey = 'chat_pictures';
  const picture = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
  // Plays one round: the endpoint asks for a tool, and the result comes back with the given
  // pictures. That makes two requests if the result is accepted.
  const look = async (contentItems: object[]) => {
    endpoint.play(calling(['look', 'canvas.get']));
    const asked = await stream({ threadKey, tools: TOOLS });
    const toolResults = [{ callId: callIdOf(asked, 'look'), content: 'seen', contentItems }];
    return stream({ threadKey, tools: TOOLS, prompt: '', toolResults });
  };
  await look([picture]);
  // A result with a picture is sent as a list of parts, the text first and the picture behind it.
  const parts = sent().at(-1).content;
  assert.deepEqual(
    parts.map(({ type }: Answer) => type),
    ['text', 'image_url'],
  );
  const asked = endpoint.requests.length;
  // Nine pictures are too many for one result. The turn that asks for the tool still reaches the
  // endpoint, but the one with the result is refused before it is sent, hence one more request and
  // not two.
  const tooMany = await look(Array(9).fill(picture));
  assert.equal(tooMany.events.at(-1)?.data.error, 'AGENT_MEDIA_CONTENT_INVALID');
  assert.equal(endpoint.requests.length, asked + 1);
  // The last request is thus the one that opened the second round. In its history the first
  // picture has already given way to a note, so the pixels were sent once.
  assert.ok(!JSON.stringify(sent()).includes('data:image'));
  assert.ok(JSON.stringify(sent()).includes('Media pixels omitted'));
});

test('what an endpoint repeats of a request in its refusal shows nowhere', async () => {
  const address = 'https://gateway.example/v1?key=abc123';
  const repeated = JSON.stringify({ apiKey: 'abc123' });
  endpoint.play({ status: 400, body: { error: { message: `bad request ${repeated} at ${address}` } } });
  const { events } = await stream({});
  // Both ways out are searched together: the events that the client gets and the log that the
  // server writes.
  const told = JSON.stringify(events) + server.log();
  // The status still gets through, so the user learns that the request was refused, without the
  // text that came with it.
  assert.equal(events.at(-1)?.data.httpStatus, 400);
  assert.ok(!told.includes('abc123') && !told.includes('gateway.example'), told);
  assert.equal(dataOf({ status: 400, events }, 'done'), undefined);
});
