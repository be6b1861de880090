import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newControllerRun } from './new-request.ts';
import type { RoleTexts } from './roles.ts';
import { createRunLog } from './run-log.ts';
import { startRequest } from './starting.ts';

/**
 * Any role or contract asked for reads as empty text, so no real texts are needed to create a run.
 */
const TEXTS = {
  roles: new Proxy({}, { get: () => '' }),
  contracts: new Proxy({}, { get: () => '' }),
} as unknown as RoleTexts;

async function start(text: string, more: object = {}) {
  const place = { projectId: 'film', canvasId: 'film', threadKey: 'chat' };
  const first = newControllerRun({ place, text, context: '', ...more }, 'local', TEXTS);
  // Each write is acknowledged with its own projectId and sequence, without any storage behind it.
  const log = createRunLog(first, async ({ projectId, sequence }) => ({ ok: true, projectId, sequence }));
  const asked: string[] = [];
  const told = await startRequest({
    log,
    ends: { fail: async () => undefined },
    asking: {
      async ask({ callId }) {
        asked.push(callId);
        return undefined;
      },
      record: async () => {},
      hear: async () => undefined,
    },
    skill: {
      // Writes the event itself, so that the order of the skill's event among the others can be
      // checked.
      async begin() {
        await log.event('creative-skill.resolved');
        return { status: 'none', candidates: [], reason: 'no-semantic-match' };
      },
      ask: async () => false,
    },
    // Nothing is made directly, so every start goes on to look for its way.
    makeDirectly: async () => undefined,
  });
  const { events, stage, route } = log.run();
  return { told, asked, stage, route, events: events.map(({ type }) => type), id: first.requestId };
}

const FIRST = ['run.started', 'creative-skill.resolved', 'workflow.resolved'];

test('whatever needs no question begins with the way that its words say', async () => {
  const plain = await start('Change the title');
  assert.deepEqual(plain.events, [...FIRST, 'media-agent.route.resolved', 'route.selected']);
  assert.deepEqual([plain.stage, plain.route?.routeOwner], ['executor', 'direct']);
  assert.equal(plain.told, 'Change the title');

  // Here the decision names no owned route, so route.selected is missing and the stage is still
  // the router's.
  const film = await start('做一支关于灯塔的短剧');
  assert.deepEqual([film.events.at(-1), film.stage], ['media-agent.route.resolved', 'router']);

  // Semantic routing returns before any route is decided, so route.requested is the last event.
  const semantic = await start('Change the title', { routingMode: 'semantic' });
  assert.deepEqual(semantic.events, [...FIRST, 'route.requested']);
  assert.deepEqual([semantic.stage, semantic.told], ['router', 'Change the title']);
});

// The callId of the question is the request's id and the kind of opening, and the route is left as
// 'ask'. A requested skill skips that step.
test('a video of which nothing is said is asked about, unless the user has named a skill for it', async () => {
  const bare = await start('做一个视频');
  assert.deepEqual(bare.asked, [`${bare.id}:bare-video-route`]);
  assert.deepEqual([bare.route?.routeKind, bare.route?.artifact], ['ask', 'video']);
  assert.deepEqual((await start('写一个短视频方案')).route?.artifact, 'short-video-plan');
  assert.deepEqual((await start('做一个视频', { requestedSkillId: 'koc-video' })).asked, []);
});
