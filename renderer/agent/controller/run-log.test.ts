import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../../local-backend/repositories/manager/manager.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { createCheckpointWriter } from '../journal/controller-checkpoints.ts';
import { createRunLog } from './run-log.ts';

const FIRST: AgentControllerRun = {
  kind: 'agent-controller',
  requestId: 'run_1',
  projectId: 'film',
  threadKey: 'chat_1',
  provider: 'local',
  userText: 'Go',
  status: 'running',
  stage: 'executor',
  sequence: 0,
  events: [],
  toolResults: [],
};

/** A request above a stored project whose answers, or whose writes, can be lost. */
async function openLog(context: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  const manager = createProjectStoreManager(root);
  context.after(() => {
    manager.close();
    rmSync(root, { recursive: true, force: true });
  });
  await manager.createProject('film', canvas());
  let lost: 'nothing' | 'answers' | 'writes' = 'nothing';
  const stored = () => manager.getAgentRun('film', 'run_1') as Promise<AgentControllerRun>;
  const backend = {
    projectAgentRun: stored,
    async projectCheckpointAgentController(request: never) {
      if (lost === 'writes') throw new Error('ENOSPC: no space left');
      const answer = await manager.checkpointAgentController('film', request);
      if (lost === 'answers') throw new Error('ECONNRESET');
      return answer;
    },
  } as unknown as LocalBackend;
  const log = createRunLog(
    FIRST,
    createCheckpointWriter(() => backend),
  );
  return {
    log,
    stored,
    lose(what: typeof lost) {
      lost = what;
    },
  };
}

const result = (callId: string) => ({ callId, method: 'canvas.get', status: 'succeeded' });

test('steps that were made at once are stored one after the other, each once', async (context) => {
  const { log, stored, lose } = await openLog(context);
  const add = (callId: string) =>
    log.event('tool.result', result(callId), ({ toolResults = [] }) => ({
      toolResults: [...toolResults, result(callId)],
    }));
  await Promise.all([log.event('run.started'), add('one'), add('two')]);
  lose('answers');
  await add('three');
  const run = await stored();
  assert.deepEqual(
    run.events.map(({ sequence, type }) => [sequence, type]),
    [
      [1, 'run.started'],
      [2, 'tool.result'],
      [3, 'tool.result'],
      [4, 'tool.result'],
    ],
  );
  assert.deepEqual(
    run.toolResults?.map(({ callId }) => callId),
    ['one', 'two', 'three'],
  );
});

test('what cannot be written stops the request until it is', async (context) => {
  const { log, stored, lose } = await openLog(context);
  await log.event('run.started');
  lose('writes');
  const code = (step: Promise<unknown>) =>
    step.then(
      () => 'taken',
      (error) => failureOf(error).code,
    );
  assert.equal(await code(log.event('tool.started')), 'AGENT_CONTROLLER_CHECKPOINT_FAILED');
  const { status, checkpointFailure } = log.run();
  assert.deepEqual([status, checkpointFailure?.diagnosticCode], ['outcome-unknown', 'ENOSPC']);
  lose('nothing');
  assert.equal(await code(log.event('tool.result')), 'AGENT_CONTROLLER_CHECKPOINT_FAILED');
  assert.equal((await stored()).sequence, 1);
  assert.ok(await log.retry());
  assert.deepEqual([(await stored()).sequence, log.run().status], [2, 'running']);
});
