// A request whose window closes at any moment goes on in the next one where it was: nothing is done or asked twice.

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../../local-backend/repositories/manager/manager.ts';
import { createConversation, createModel, type Death, openWindow } from './test-windows.ts';

const RUN = 'the_run';

async function inProject<Answer>(
  nodeIds: readonly string[],
  work: (manager: ReturnType<typeof createProjectStoreManager>) => Promise<Answer>,
) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-closing-'));
  const manager = createProjectStoreManager(root);
  try {
    await manager.createProject('film', canvas(...nodeIds.map((id) => textNode(id))));
    const answer = await work(manager);
    const { document } = await manager.openProject('film');
    return { answer, titles: document.nodes.map(({ data }) => objectOf(data).title).sort() };
  } finally {
    manager.close();
    rmSync(root, { recursive: true, force: true });
  }
}

async function afterClosing(death: Death) {
  const { answer, titles } = await inProject(['a', 'b'], async (manager) => {
    const conversation = createConversation('chat');
    const think = createModel(manager, RUN, { named: 'a', deleted: 'b' });
    const first = openWindow(manager, conversation, think);
    const ended = first.answer(RUN, death);
    assert.equal(await Promise.race([ended, first.closed]), 'closed', death.join(' '));
    await openWindow(manager, conversation, think).goOn();
    return (await manager.getAgentRun('film', RUN)) as AgentControllerRun;
  });
  const { status, events } = answer;
  return { status, titles, asked: events.filter(({ type }) => type === 'question.requested').length };
}

test('wherever its window closes, a request goes on, and nothing is done or asked twice', async () => {
  const deaths: Death[] = [
    ['after', 'run.started'],
    ['after', 'media-agent.route.resolved'],
    ['before', 'provider.turn.completed'],
    ['after', 'tool.started'],
    ['before', 'edit'],
    ['after', 'edit'],
    ['before', 'tool.result'],
    ['after', 'tool.awaiting-approval'],
    ['before', 'tool.approval.resolved'],
    ['after', 'question.requested'],
    ['after', 'question.answered'],
    ['after', 'executor.completion.prose-normalized'],
    ['before', 'run.completed'],
  ];
  const expected = { status: 'completed', titles: ['Ink', 'New'], asked: 1 };
  const found = await Promise.all(deaths.map(afterClosing));
  for (const [at, death] of deaths.entries()) assert.deepEqual(found[at], expected, death.join(' '));
});

test('six conversations of one project work at once, and none hinders another', async () => {
  const requests = ['one', 'two', 'three', 'four', 'five', 'six'];
  const { answer, titles } = await inProject(requests, async (manager) => {
    let isOver = false;
    // Somebody types in a seventh one all the time.
    const typing = (async () => {
      const conversation = { id: 'typed', projectId: 'film', messages: [] };
      for (let baseBodyHash = ''; !isOver; await setImmediate()) {
        const written = await manager.upsertAgentConversation('film', { conversation, baseBodyHash });
        baseBodyHash = 'bodyHash' in written ? written.bodyHash : '';
      }
    })();
    const ended = requests.map(async (id) => {
      const think = createModel(manager, id, { named: id });
      await openWindow(manager, createConversation(`chat_${id}`), think).answer(id);
      return (await manager.getAgentRun('film', id)) as AgentControllerRun;
    });
    return Promise.all(ended).finally(() => {
      isOver = true;
      return typing;
    });
  });
  assert.deepEqual(
    answer.map(({ status }) => status),
    requests.map(() => 'completed'),
  );
  assert.deepEqual(titles, [...requests.map(() => 'Ink'), ...requests.map(() => 'New')]);
});
