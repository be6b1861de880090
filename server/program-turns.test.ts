// Conversations with a command-line agent that speaks line by line, over the real server.
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { dataOf, namesOf, type StreamOptions, saidIn, streamRun } from './test-agent-stream.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * The folder is made while the module loads, because the path of the log in it has to be known
 * when `before` hands it to the server.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-program-turns-'));
const log = join(folder, 'log');
/**
 * The server gets this variable with a value, so that the answer `none` to the prompt `keys`
 * further down means something was withheld.
 */
const KEY = 'QUILLION_PROVIDER_SHOP_0123456789_API_KEY';
let server: TestServer;

before(async () => {
  server = await startTestServer({
    PATH: `${resolve(import.meta.dirname, '../stand-ins/antigravity/bin')}${delimiter}${process.env.PATH}`,
    ANTIGRAVITY_STAND_IN_LOG: log,
    QUILLION_RESOURCE_ROOT: resolve(import.meta.dirname, '..'),
    [KEY]: 'secret-1',
  });
  await server.ask('/api/agent/providers');
  const program = {
    id: 'antigravity-cli',
    kind: 'cli',
    enabled: true,
    model: 'swift',
    enabledModels: ['swift'],
  };
  const saved = await server.ask('/api/agent/providers', program);
  assert.equal(saved.selectedProviderId, program.id, saved.error);
});
// The server goes before the folder, since what it has started may still write to the log in
// there.
after(async () => {
  await server.stop();
  server.remove();
  rmSync(folder, { recursive: true });
});

const provider = 'antigravity-cli';
/**
 * An undefined `threadKey` is left out of the request altogether, which makes a message without a
 * conversation. `more` is spread last and so wins over the other fields.
 */
const say = (threadKey: string | undefined, prompt: string, more: object = {}, options: StreamOptions = {}) =>
  streamRun(server, { provider, ...(threadKey && { threadKey }), prompt, ...more }, options);
/**
 * The log is read again at each call, one JSON note per line. Without `trim`, the newline at its
 * end would give an empty last line, which `JSON.parse` rejects.
 */
const noted = (): Answer[] =>
  readFileSync(log, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
/**
 * The log is never emptied between tests. Only the first test can count programs from zero; later
 * ones take the last note or compare with a count made before.
 */
const programs = () => noted().filter(({ pid }) => pid);

test('one program hears all messages of a conversation, and another one goes on with it', async () => {
  const first = await say('chat_first', 'a cat', { systemPrompt: 'Be brief.' });
  assert.equal(saidIn(first), 'You said: a cat');
  assert.deepEqual([namesOf(first)[0], namesOf(first).at(-1)], ['conversation', 'done']);
  assert.equal(dataOf(first, 'reasoning').text, 'Hm.');
  assert.equal(saidIn(await say('chat_first', 'a dog')), 'You said: a cat, a dog');
  // Two messages were answered and still only one program is noted, so the same process heard
  // both.
  assert.deepEqual([programs().length, programs()[0].knowsAgent], [1, true]);
  assert.deepEqual(programs()[0].sees, ['.agents'], 'nothing of its user’s');

  // This prompt makes the program exit. Its last words arrive as a diagnostic, its exit code 3 as
  // the error of the turn.
  const died = await say('chat_first', 'die');
  assert.deepEqual(
    [dataOf(died, 'diagnostic').text, dataOf(died, 'error').error],
    ['out of fuel\n', 'Agent CLI 退出码 3'],
  );
  const refused = await say('chat_first', 'refuse');
  assert.equal(dataOf(refused, 'error').error, 'Agent CLI 返回 QUOTA');
  // The program that died was the first, so the message after it had to start a second one.
  assert.equal(programs().length, 2);
  await server.stop();
  // There is no waiting here: once `stop` has resolved, the program must already be gone.
  assert.equal(isProcessAlive(programs().at(-1).pid), false);
  assert.deepEqual(programs().at(-1).sees, ['.agents']);
  // As an earlier version has begun it, beside the data.
  const bindings = join(server.dataRoot, '.quillion', 'agent-provider-sessions.json');
  // The comma belongs to the pattern, so that the JSON stays valid without the flag. The server is
  // stopped meanwhile and can't write the file over.
  writeFileSync(bindings, readFileSync(bindings, 'utf8').replaceAll(',"isApart":true', ''));
  // Without `force`, this throws if the folder is absent, so it also proves that the folder had
  // been in use.
  rmSync(join(server.dataRoot, '../.local/state/Fabrio/own-provider-conversations'), { recursive: true });
  await server.start();
  assert.match(saidIn(await say('chat_first', 'a bird')), /^You said: a cat, a dog, .*, a bird$/);
  // Before, the program saw `.agents` and nothing else. Without the flag its conversation goes on
  // where `.quillion` is in sight.
  assert.ok(programs().at(-1).sees.includes('.quillion'));
  assert.equal(saidIn(await say('chat_first', 'keys')), 'none');

  const usage = await server.ask('/agent/context-usage', {
    provider,
    model: 'swift',
    threadKey: 'chat_first',
  });
  assert.deepEqual([usage.source, usage.canCompact], ['host-managed', false]);
  const compacted = await server.ask('/agent/compact', { provider, model: 'swift', threadKey: 'chat_first' });
  // The refusal says that the host of a CLI provider looks after compaction itself, which agrees
  // with `canCompact` being false above.
  assert.equal(compacted.error, '当前 CLI Provider 由宿主自行管理上下文压缩。');
});

test('a program that is open forgets what is deleted, a project or a conversation', async () => {
  // Both projects use the same thread key, so only the project id keeps their conversations apart.
  const tell = (projectId: string, prompt: string) => say('chat_main', prompt, { projectId });
  for (const projectId of ['film', 'book']) await tell(projectId, 'a cat');
  assert.equal((await server.ask('/agent/forget', { projectId: 'film' })).ok, true);
  assert.equal(saidIn(await tell('film', 'a dog')), 'You said: a dog');
  assert.equal(saidIn(await tell('book', 'a dog')), 'You said: a cat, a dog');
  // A thread key without a project reaches the conversation in `book` too: its cat and dog are
  // gone, and only the bird is left.
  assert.equal((await server.ask('/agent/forget', { threadKey: 'chat_main' })).ok, true);
  assert.equal(saidIn(await tell('book', 'a bird')), 'You said: a bird');
});

test('a program that can’t be offered tools is told of each once, with what it takes', async () => {
  const inputSchema = { type: 'object', properties: { nodeIds: { type: 'array' } } };
  const tools = [{ method: 'canvas.get', description: 'Reads cards', inputSchema }];
  // `String` turns a missing note into the text "undefined", so that a failed match shows what was
  // there instead of throwing.
  const heard = () => String(noted().findLast((note) => note.heard)?.heard);
  assert.equal(saidIn(await say('chat_tools', 'a cat', { tools })), 'You said: a cat');
  // The `s` flag lets the dots cross line breaks, wherever the schema is wrapped.
  assert.match(heard(), /^Tools of Fabrio .*\n\ncanvas\.get: Reads cards\nparams: .*"nodeIds"/s);
  const more = [...tools, { method: 'tool.search', description: 'Finds tools' }];
  await say('chat_tools', 'a dog', { tools: more });
  // `canvas.get` was told with the first message, so the second one brings only the tool that is
  // new.
  assert.ok(heard().includes('tool.search: Finds tools') && !heard().includes('canvas.get'));
  await say('chat_tools', 'a bird', { tools: more });
  assert.equal(heard(), 'a bird');
});

test('a long message reaches the program whole, and no list of processes shows it', async () => {
  // 40,000 times five characters, less the last space, is 199,999. Linux takes at most 128 KiB in
  // a single argument, so this prompt could not travel as one.
  const prompt = 'word '.repeat(40_000).trim();
  const told = `You said: ${prompt.length} characters`;
  assert.equal(saidIn(await say(undefined, prompt)), told);
  const { ok, text } = await server.ask('/agent/run', { provider, prompt });
  assert.deepEqual([ok, text], [true, told]);
  for (const { args } of programs()) assert.ok(!args.join(' ').includes('word word'));
  // Without a stream, the program's last words become the error itself, trimmed of their newline.
  assert.equal((await server.ask('/agent/run', { provider, prompt: 'die' })).error, 'out of fuel');
});

test('stopping ends the turn once, with all that the program has started', async () => {
  // Once within a conversation and once without, as both have to stop in the same way.
  for (const threadKey of ['chat_stop', undefined]) {
    const stopped = await say(
      threadKey,
      'wait',
      { requestId: 'stopped' },
      {
        // Cancelling waits for the first chunk, when the program is surely at work. More chunks
        // would cancel again, and still only one end may be reported.
        onEvent: (event) => event === 'chunk' && server.ask('/agent/cancel', { requestId: 'stopped' }),
      },
    );
    const ends = namesOf(stopped).filter((name) => ['done', 'cancelled', 'error'].includes(name));
    assert.deepEqual(ends, ['cancelled']);
    const { helper } = noted().at(-1);
    const started = [helper, programs().at(-1).pid];
    // The helper is a process that the program itself started. Both may take a moment to go, hence
    // the waiting.
    await until(() => !started.some(isProcessAlive), 'the end of all that was started');
  }
  // The stopped message stays part of the conversation, so the next answer still lists it.
  assert.equal(saidIn(await say('chat_stop', 'and now')), 'You said: wait, and now');
});

test('a conversation answers one message at a time, and a program that only promises has a limit', async () => {
  const running = say(
    'chat_busy',
    'reconnect',
    { timeoutMs: 5000 },
    {
      async onEvent(event) {
        if (event !== 'reasoning') return;
        // The second message is sent while the first is still unanswered. It is refused at once,
        // not queued.
        const second = await say('chat_busy', 'hello');
        assert.equal(dataOf(second, 'error').error, '当前对话已有 Agent 请求正在运行');
      },
    },
  );
  assert.equal(dataOf(await running, 'error').error, 'Agent CLI 请求超时');
});

test('nothing that a caller sends becomes a switch of the program', async () => {
  const started = programs().length;
  const conversationId = '--dangerously-skip-permissions';
  const refused = await server.ask('/agent/run', { provider, prompt: 'a cat', conversationId });
  assert.equal(refused.error, '对话标识无效');
  // The refusal comes before anything is started, so the count hasn't moved.
  assert.equal(programs().length, started);

  const prompt = '--add-dir=/';
  assert.equal((await server.ask('/agent/run', { provider, prompt })).text, `You said: ${prompt}`);
  // The prompt looks like a switch, yet it comes back as plain text and is no argument of its own.
  assert.ok(!programs().at(-1).args.includes(prompt));
});
