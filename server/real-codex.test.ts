// The real Codex program, where it is installed, with a service on this machine behind it.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { placeOfProgram } from '../local-backend/processes/search-path.ts';
import { startResponsesEndpoint } from '../stand-ins/codex/responses-endpoint.ts';
import { dataOf, type StreamOptions, saidIn, streamRun } from './test-agent-stream.ts';
import { startTestServer } from './test-server.ts';

/** The newest models write programs that call the tools; this one calls them itself. */
const MODEL = /^gpt-5\.5$/;
const operations = { type: 'array', items: { type: 'object' } };
const inputSchema = { type: 'object', properties: { operations }, required: ['operations'] };
const EDIT = { method: 'canvas.edit', description: 'Edits the canvas', inputSchema };
/**
 * The minute covers the whole test, with both starts of the server.
 */
const options = { skip: placeOfProgram('codex') === undefined, timeout: 60_000 };

test('Codex itself answers, calls a tool, and goes on after a restart', options, async (t) => {
  // A home of its own keeps Codex away from the settings of whoever runs the test. The
  // configuration written into it comes from the local endpoint.
  const home = mkdtempSync(join(tmpdir(), 'fabrio-real-codex-'));
  const endpoint = await startResponsesEndpoint();
  writeFileSync(join(home, 'config.toml'), endpoint.configuration);
  const server = await startTestServer({ CODEX_HOME: home });
  // The order matters: the server is stopped before the endpoint and the home folder that its
  // Codex uses are taken away.
  t.after(async () => {
    await server.stop();
    server.remove();
    endpoint.close();
    rmSync(home, { recursive: true });
  });
  const { providers } = await server.ask('/api/agent/providers');
  const { models } = providers.find(({ id }: { id: string }) => id === 'codex-cli');
  // Where no listed model matches, the last one of the list is used.
  const model = models.find((name: string) => MODEL.test(name)) ?? models.at(-1);
  const codex = { id: 'codex-cli', kind: 'cli', enabled: true, model, enabledModels: [model] };
  assert.equal((await server.ask('/api/agent/providers', codex)).selectedProviderId, codex.id);

  // Each call has the same thread key, so the prompts form one conversation. The last answer
  // depends on that.
  const say = (prompt: string, more: StreamOptions = {}) =>
    streamRun(server, { provider: 'codex-cli', threadKey: 'chat_real', prompt, tools: [EDIT] }, more);
  assert.equal(saidIn(await say('a cat')), 'You said: a cat');
  // Looks at the newest request that reached the endpoint. A tool without a name is listed by its
  // type, so it can't slip past the check below.
  const known = endpoint.requests
    .at(-1)
    .tools.map(({ name, type }: { name?: string; type: string }) => name ?? type);
  // Without a shell nothing is changed by a patch either.
  assert.deepEqual(
    known.filter((name: string) => !/canvas_edit|^(apply_patch|tool_search)$/.test(name)),
    [],
  );
  // The test plays the page here: it answers the tool request while the stream is still open, and
  // the run goes on with that result.
  const edited = await say('use canvas.edit {"operations":[]}', {
    onEvent(event, { invocationId }) {
      const result = { invocationId, success: true, content: 'added' };
      if (event === 'toolrequest') void server.ask('/agent/tool-result', result);
    },
  });
  assert.deepEqual(dataOf(edited, 'toolrequest').params, { operations: [] });
  assert.equal(saidIn(edited), 'The tool said "added"');
  await server.stop();
  await server.start();
  // The answer repeats the earlier prompts, so the conversation of before the restart was taken up
  // again and not begun anew.
  assert.match(saidIn(await say('a dog')), /^You said: a cat, .*, a dog$/);
});
