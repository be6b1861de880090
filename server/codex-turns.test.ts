// Conversations with the Codex tool over the real server, with a program that plays it.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { dataOf, namesOf, type StreamOptions, saidIn, streamRun } from './test-agent-stream.ts';
import { startTestServer, type TestServer } from './test-server.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-codex-turns-'));
/**
 * Outside the tool's home, because a test deletes that home while the log has to go on.
 */
const log = join(folder, 'log');
/**
 * `say` offers this tool unless a test passes a list of its own.
 */
const EDIT = {
  method: 'canvas.edit',
  description: 'Edit',
  inputSchema: { type: 'object', required: ['operations'] },
};
let server: TestServer;

// The server gets the key of a provider in its environment, and the first test asks the program to
// show secrets. The log and the tool's home lie in a folder of the test, so they outlive the
// restarts.
before(async () => {
  server = await startTestServer({
    PATH: `${resolve(import.meta.dirname, '../stand-ins/codex/bin')}${delimiter}${process.env.PATH}`,
    CODEX_HOME: join(folder, 'codex'),
    CODEX_STAND_IN_LOG: log,
    QUILLION_PROVIDER_SHOP_0123456789_API_KEY: 'secret-1',
  });
  // It goes by what it finds where it is started, and somebody else's things may lie among the projects.
  mkdirSync(join(server.dataRoot, '.codex'));
  writeFileSync(join(server.dataRoot, '.codex/config.toml'), '');
  // Asked while the foreign settings lie there. They stay for the whole run, and the last test
  // looks in the log for a trace of them.
  await server.ask('/api/agent/providers');
  const codex = { id: 'codex-cli', kind: 'cli', enabled: true, model: 'sees', enabledModels: ['sees'] };
  const saved = await server.ask('/api/agent/providers', codex);
  assert.equal(saved.selectedProviderId, codex.id, saved.error);
});
after(async () => {
  await server.stop();
  server.remove();
  rmSync(folder, { recursive: true });
});

/**
 * The same `threadKey` goes on with a conversation, and a new one begins another. `more` comes
 * last and can replace the tools or add a request id; `options` concerns the stream, not the
 * request.
 */
const say = (threadKey: string, prompt: string, more: object = {}, options: StreamOptions = {}) =>
  streamRun(server, { provider: 'codex-cli', threadKey, prompt, tools: [EDIT], ...more }, options);
const answerTo = (result: object) => server.ask('/agent/tool-result', result);

/** The processes that have played a conversation, or helped with one, the newest last. */
const processes = (kind: 'conversation' | 'helper') =>
  [...readFileSync(log, 'utf8').matchAll(new RegExp(`^${kind} (\\d+)$`, 'gm'))].map(([, pid]) => Number(pid));

test('one program answers a conversation, and another one goes on with it', async () => {
  const first = await say('chat_first', 'a cat');
  assert.deepEqual([saidIn(first), namesOf(first).slice(-2)], ['You said: a cat', ['conversation', 'done']]);
  // The answer has to arrive in pieces, not as a whole at the end.
  assert.ok(namesOf(first).filter((name) => name === 'chunk').length > 1);
  assert.equal(dataOf(first, 'context-usage').percent, 10);
  assert.equal(saidIn(await say('chat_first', 'a dog')), 'You said: a cat, a dog');
  const usage = () =>
    server.ask('/agent/context-usage', { provider: 'codex-cli', model: 'sees', threadKey: 'chat_first' });
  const { used, source, canCompact } = await usage();
  assert.deepEqual([used, source, canCompact], [200, 'provider-reported', false]);
  const [own, ...others] = processes('conversation');
  // Two messages and a look at the usage were all served by one process.
  assert.deepEqual(others, []);

  await server.stop();
  assert.equal(isProcessAlive(own!), false);
  await server.start();
  // Looking at a conversation takes it up, and its next message goes on there.
  const [seen] = await Promise.all([usage(), usage()]);
  assert.equal(seen.used, 200);
  assert.equal(saidIn(await say('chat_first', 'a bird')), 'You said: a cat, a dog, a bird');
  // One process from before the stop and one from after it: the two looks at the same moment and
  // the message that followed shared a single program.
  assert.equal(processes('conversation').length, 2);

  const killed = await say('chat_first', 'die');
  // What the program said before it died still reaches the reader, and the error is the last
  // event.
  assert.deepEqual([saidIn(killed), namesOf(killed).at(-1)], ['Half an ', 'error']);
  assert.equal(dataOf(killed, 'error').error, 'CODEX_APP_SERVER_EXIT:7');
  // The pattern leaves open what was kept of the broken turn, but the first message and the new
  // one have to be there.
  assert.match(saidIn(await say('chat_first', 'a fish')), /^You said: a cat, .*, a fish$/);
  assert.equal(saidIn(await say('chat_first', 'show secrets')), 'None of 0');

  // What the program has lost can't be taken up: the message is answered all the same.
  await server.stop();
  // The server is stopped first, as a program that still ran would have the conversation in
  // memory. With its home gone the answer below holds the new message alone.
  rmSync(join(folder, 'codex'), { recursive: true });
  await server.start();
  await usage();
  assert.equal(saidIn(await say('chat_first', 'hello')), 'You said: hello');
});

test('the program has no powers of its own: what it reads comes through our tools', async () => {
  // Nothing follows the colon: the list of powers is empty. It is asked again after a restart,
  // because taking up a conversation is another way than beginning one.
  assert.equal(saidIn(await say('chat_powers', 'show powers')), 'It can: ');
  await server.stop();
  await server.start();
  assert.equal(saidIn(await say('chat_powers', 'show powers')), 'It can: ');
});

test('the program waits for a tool, hears what came of it and goes on', async () => {
  const settled: { invocationId: string; answer: unknown }[] = [];
  // The description travels among the arguments of the tool, but has to reach the page apart from
  // them: `params` holds just the operations.
  const prompt = 'use canvas.edit {"operations":[],"action_description":"Adds a note"}';
  const answer = await say(
    'chat_tools',
    prompt,
    {},
    {
      async onEvent(event, { invocationId, params, actionDescription }) {
        if (event !== 'toolrequest') return;
        assert.deepEqual([params, actionDescription], [{ operations: [] }, 'Adds a note']);
        const result = { invocationId, success: true, content: 'added' };
        settled.push({ invocationId, answer: await answerTo(result) });
      },
    },
  );
  assert.equal(saidIn(answer), 'The tool said true: added');
  // The default keeps a run without a tool request from failing in the destructuring. `first` is
  // then undefined, and the next check tells it.
  const [{ invocationId, answer: first } = {}] = settled;
  assert.deepEqual(first, { ok: true });
  // An invocation takes one answer. The second is refused with the message that the call has ended
  // or doesn't exist.
  assert.equal((await answerTo({ invocationId, success: true })).error, '动态工具调用已结束或不存在');

  const picture = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
  const tooMany = await say(
    'chat_tools',
    'use canvas.edit {"operations":[]}',
    {},
    {
      onEvent(event, { invocationId }) {
        // Nine pictures in one result are refused although the result says `success: true`. The
        // program hears false with the code, so it isn't left waiting.
        const contentItems = Array(9).fill(picture);
        if (event === 'toolrequest') void answerTo({ invocationId, success: true, contentItems });
      },
    },
  );
  assert.equal(saidIn(tooMany), 'The tool said false: AGENT_MEDIA_CONTENT_INVALID');

  // One call belongs to another turn and one names an unknown tool. Nobody on this side answers
  // them, so the server has to refuse both itself for the turn to reach `done`.
  const astray = await say('chat_tools', 'go astray');
  assert.equal(
    saidIn(astray),
    'false: Tool call does not belong to the active Fabrio turn.\nfalse: Unknown dynamic tool: unknown_tool',
  );
  assert.equal(namesOf(astray).at(-1), 'done');
});

test('stopping ends the turn once, with all that the program has started', async () => {
  let invocationId = '';
  const waiting = say(
    'chat_stop',
    'use canvas.edit {"operations":[]}',
    { requestId: 'stopped' },
    {
      onEvent(event, data) {
        if (event !== 'toolrequest') return;
        // The parentheses are needed, since a statement that begins with a brace would be read as
        // a block. The id is kept for the late answer below.
        ({ invocationId } = data);
        // Sent while the program waits for its tool, so the turn can't have ended by itself.
        void server.ask('/agent/cancel', { requestId: 'stopped' });
      },
    },
  );
  // The next message doesn't have to wait for the end.
  await sleep(50);
  const names = namesOf(await waiting);
  // Of the three events that can end a turn exactly one may come, and it has to be `cancelled`.
  assert.deepEqual(
    names.filter((name) => ['done', 'cancelled', 'error'].includes(name)),
    ['cancelled'],
  );
  // Cancelling also closes the open tool call, so an answer that comes late finds nothing to
  // settle.
  assert.equal((await answerTo({ invocationId, success: true })).error, '动态工具调用已结束或不存在');
  assert.equal(isProcessAlive(processes('conversation').at(-1)!), false);

  // The other way to stop: the reader goes away without a word. It leaves at the first chunk, when
  // the turn is surely under way.
  const leaving = new AbortController();
  const left = say(
    'chat_stop',
    'wait',
    {},
    {
      signal: leaving.signal,
      onEvent: (event) => event === 'chunk' && leaving.abort(),
    },
  );
  await assert.rejects(left, { name: 'AbortError' });
  // If the abandoned turn still counted as running, this message would be refused as the second
  // one of a busy conversation is.
  assert.match(saidIn(await say('chat_stop', 'and now')), /, and now$/);
  // The helper is a process of its own, so ending the conversation's process alone could leave it
  // running.
  assert.equal(isProcessAlive(processes('helper').at(-1)!), false);
});

test('a request in the background leaves no program behind', async () => {
  const requestId = 'title';
  assert.equal(saidIn(await say(`background-${requestId}`, 'a title', { requestId })), 'You said: a title');
  // The chats above keep their program for the next message; here it is gone as soon as the answer
  // is complete.
  assert.equal(isProcessAlive(processes('conversation').at(-1)!), false);
});

test('a conversation answers one message at a time, and a program that only promises has a limit', async () => {
  let second: ReturnType<typeof say> | undefined;
  const onEvent = (event: string) => {
    // The diagnostic shows that the first turn is running. `??=` sends the second message once,
    // however many diagnostics come.
    if (event === 'diagnostic') second ??= say('chat_busy', 'hello');
  };
  // The program doesn't finish this turn, so the test lasts the full ten seconds of its limit.
  const late = await say('chat_busy', 'reconnect', { timeoutMs: 10_000 }, { onEvent });
  const refused = await second!;
  assert.deepEqual(namesOf(refused), ['error']);
  assert.equal(dataOf(refused, 'error').error, '当前对话已有 Agent 请求正在运行');
  assert.equal(dataOf(late, 'diagnostic').text, 'Reconnecting…');
  assert.equal(dataOf(late, 'error').error, 'Agent CLI 请求超时');
});

test('a program that learns other tools begins anew, and is told what was said', async () => {
  const projectId = 'film';
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  const { revision } = await server.ask('/api/projects', { projectId, initialDocument });
  // The last message is the one that is sent below, already stored. The program must be told the
  // first two, and not hear `remember` as part of the past.
  const messages = [
    { id: 'a', role: 'user', text: 'a cat' },
    { id: 'b', role: 'assistant', text: 'A grey one' },
    { id: 'c', role: 'user', text: 'remember' },
  ];
  const conversation = { id: 'chat_surface', projectId, messages };
  const stored = { projectId, conversation, expectedRevision: revision };
  assert.ok((await server.ask('/api/agent/conversations/upsert', stored)).ok);

  // Begins the thread with one tool, so that the two tools of the next message are a change.
  await say('chat_surface', 'a cat');
  const tools = [EDIT, { ...EDIT, method: 'canvas.get' }];
  const anew = saidIn(await say('chat_surface', 'remember', { projectId, tools }));
  assert.match(anew, /"a cat".*"A grey one"/);
  assert.doesNotMatch(anew, /remember/);
  // With the same two tools the new program goes on. Its own messages begin at `remember`; `a cat`
  // was just told to it.
  assert.equal(saidIn(await say('chat_surface', 'more', { projectId, tools })), 'You said: remember, more');
});

test('none of them goes by settings that lie among the projects', async () => {
  // A run without a thread or tools, which the tests above don't make. The log reaches back to the
  // first start, so this test belongs at the end.
  await server.ask('/agent/run', { provider: 'codex-cli', prompt: 'a dog' });
  assert.doesNotMatch(readFileSync(log, 'utf8'), /settings/);
});
