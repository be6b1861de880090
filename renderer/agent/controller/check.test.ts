import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentControllerEvent,
  AgentControllerRun,
} from '../../../config/contracts/agents/controller-runs.ts';
import { idleRepairs } from './check.ts';

/** One letter for each thing that happened: a repair, a call that succeeded or failed, a read of the workspace's own, or words. */
function idleAfter(happened: string, artifact = 'canvas.edit'): number {
  const call = (status: string, callId = 'edit') => ({ type: 'tool.result', detail: { callId, status } });
  const events = [...happened].map((letter, sequence) => ({
    ...{ sequence, at: 0, stage: 'executor' },
    ...(letter === 'R'
      ? { type: 'verifier.repair.requested' }
      : letter === 's'
        ? call('succeeded')
        : letter === 'f'
          ? call('failed')
          : letter === 'o'
            ? call('succeeded', 'run:media-readback')
            : { type: 'provider.turn.completed', detail: { text: letter } }),
  }));
  const run = { requestId: 'run', events: events as unknown as AgentControllerEvent[], route: { artifact } };
  return idleRepairs(run as unknown as AgentControllerRun);
}

test('who was told what is missing, and does nothing, is not asked for ever', () => {
  const cases: [happened: string, idle: number, artifact?: string][] = [
    ['sA', 0],
    ['sARB', 1],
    ['sARBRoC', 2],
    ['sARBRfC', 2],
    ['sARBRsC', 0],
    ['sARsBRC', 1],
    ['ARB', 0, 'text.planning'],
    ['ARBRB', 1, 'text.planning'],
  ];
  for (const [happened, idle, artifact] of cases) assert.equal(idleAfter(happened, artifact), idle, happened);
});
