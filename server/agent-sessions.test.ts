// The steps of an agent's run over the real server, for clients that follow them.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import {
  controllerContextDigest,
  controllerContextPrompt,
  SECTION_IDS,
} from '../config/contracts/agents/controller-context.ts';
import { until } from '../journeys/until.ts';
import type { AgentSessionStore } from '../local-backend/agents/sessions/agent-session-service.ts';
import { createAgentSessionService } from '../local-backend/agents/sessions/agent-session-service.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const projectId = 'film';
let server: TestServer;
let revision: number;
before(async () => {
  server = await startTestServer();
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  ({ revision } = await server.ask('/api/projects', { projectId, initialDocument }));
});
after(() => server.remove());

const run = (requestId: string, sequence: number) => ({
  kind: 'agent-controller',
  requestId,
  projectId,
  threadKey: 'chat',
  provider: 'local',
  userText: 'Write',
  sequence,
  status: 'running',
  stage: 'executor',
  events: Array.from({ length: sequence }, (_, index) => ({
    sequence: index + 1,
    at: 100 + index,
    type: 'step',
  })),
});
const checkpoint = (requestId: string, sequence: number, expectedSequence = sequence - 1): Promise<Answer> =>
  server.ask('/api/agent/sessions/checkpoint', {
    projectId,
    run: run(requestId, sequence),
    expectedSequence,
  });

test('who follows a run gets what is new to him, and begins anew with another run', async () => {
  const first = await checkpoint('run', 1);
  assert.match(first.sessionEpoch, /^[0-9a-f]{24}$/);
  assert.equal((await checkpoint('run', 2)).sessionEpoch, first.sessionEpoch);
  const stale = await checkpoint('run', 2, 0);
  assert.deepEqual([stale.error, stale.current.sequence], ['agent_sequence_conflict', 2]);
  const follow = (query: string) =>
    server.ask(`/api/agent/sessions/run/events?projectId=${projectId}&${query}`);
  const cases: [query: string, sequences: number[], reset: boolean][] = [
    ['', [1, 2], false],
    [`after_seq=1&event_epoch=${first.sessionEpoch}`, [2], false],
    ['after_seq=2', [], false],
    ['after_seq=3', [], true],
    ['after_seq=1&event_epoch=other', [], true],
  ];
  for (const [query, sequences, reset] of cases) {
    const { events, resetRequired } = await follow(query);
    assert.deepEqual(
      [events.map((event: Answer) => event.sequence), resetRequired],
      [sequences, reset],
      query,
    );
  }
  assert.equal((await follow('after_seq=1.5')).error, 'agent_event_cursor_invalid');

  const request = { kind: 'provider-request', requestId: 'turn', projectId, provider: 'local' };
  const upsert = { projectId, run: { ...request, threadKey: 'chat', status: 'running' } };
  await server.ask('/api/agent/runs/upsert', { ...upsert, expectedRevision: revision });
  const listed = async (path: string) => (await server.ask(`/api/agent/${path}`)).length;
  assert.equal(await listed(`sessions?projectId=${projectId}`), 1);
  assert.equal(await listed(`runs?projectId=${projectId}&summary=identity`), 2);
  assert.equal(await listed(`runs?projectId=${projectId}&limit=1`), 1);
  assert.equal(await server.ask(`/api/agent/sessions/turn?projectId=${projectId}`), null);
  assert.equal((await server.ask(`/api/agent/runs?projectId=${projectId}&callIds=x`)).ok, false);
});

test('a step that was acknowledged is there, whole, after a kill in mid-write', async () => {
  let acknowledged = 0;
  const writing = (async () => {
    for (let sequence = 1; sequence < 1000; sequence += 1) {
      if ((await checkpoint('cut', sequence)).ok) acknowledged = sequence;
    }
  })().catch(() => {});
  await until(() => acknowledged >= 20, 'twenty acknowledged steps');
  process.kill(server.pid, 'SIGKILL');
  await writing;
  await server.start();
  const { sequence, events } = await server.ask(`/api/agent/sessions/cut?projectId=${projectId}`);
  assert.ok(sequence === acknowledged || sequence === acknowledged + 1);
  assert.deepEqual(events, run('cut', sequence).events);
  assert.equal((await checkpoint('cut', sequence + 1)).ok, true);
});

test('a turn goes out only with the words that its run prepared', async () => {
  const sections = Object.fromEntries(SECTION_IDS.map((id) => [id, ''])) as never;
  const snapshot = {
    format: 'agent-controller-context.v1',
    rootRequestId: 'run',
    projectId,
    threadKey: 'chat:1',
    stage: 'executor',
    startedAt: '100',
    providerTurnCount: 1,
    humanMessages: [{ id: 'initial', text: 'Write' }],
    sections: { ...(sections as object), request: 'Write', continuation: 'Write', stage: 'Now' } as never,
  };
  const prompt = controllerContextPrompt(snapshot.sections);
  const digest = await controllerContextDigest(snapshot, 'You', prompt);
  const prepared = {
    sequence: 2,
    at: 101,
    type: 'provider.context.prepared',
    stage: 'executor',
    detail: { digest, providerTurnCount: 1 },
  };
  const stored = { ...run('run', 2), threadKey: 'chat:1', providerTurnCount: 1 };
  const own = { ...stored, events: [stored.events[0], prepared] };
  const store = { getAgentRun: async () => own } as unknown as AgentSessionStore;
  const service = createAgentSessionService({ store, publish: () => {} });
  const turn = { projectId, threadKey: 'chat_1', provider: 'local', systemPrompt: 'You', prompt };
  const controllerContext = { ...snapshot, sequence: 2 };
  const verify = (changes: object) =>
    service.verifyControllerProviderContext({ ...turn, controllerContext, ...changes });
  assert.deepEqual(await verify({}), controllerContext);
  const mismatch = 'AGENT_CONTROLLER_CONTEXT_BINDING_MISMATCH';
  const refused: [changes: object, message: string][] = [
    [{ provider: 'other' }, mismatch],
    [{ systemPrompt: 'They' }, mismatch],
    [{ prompt: 'Write' }, 'AGENT_CONTROLLER_CONTEXT_INVALID'],
    [{ controllerContext: { ...controllerContext, sequence: 1 } }, mismatch],
    [
      { controllerContext: { ...controllerContext, humanMessages: [{ id: 'initial', text: 'Delete' }] } },
      'AGENT_CONTROLLER_HUMAN_CONTEXT_MISMATCH',
    ],
  ];
  for (const [changes, message] of refused) await assert.rejects(verify(changes), { message });
});
