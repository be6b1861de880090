import assert from 'node:assert/strict';
import { test } from 'node:test';
import { textToken } from '../../config/contracts/agents/composer-tokens.ts';
import { type Failure, failure } from '../../config/contracts/failure.ts';
import { createSteerSender, type SteerSenderHost } from './steer-sender.ts';

test('what is added to a request and can’t be used stays with its writer, and says why', async () => {
  const added: unknown[] = [];
  const sender = (status: string, problem: string) =>
    createSteerSender({
      conversation: {
        state: { getState: () => ({ status }) },
        add: (message: unknown) => added.push(message),
      },
      target: () => ({ run: () => ({ requestId: 'run', status: 'running' }) }),
      prepared: () => Promise.reject(failure(problem)),
      skillNamedIn: async () => undefined,
    } as unknown as SteerSenderHost);
  const message = { tokens: [textToken('and this')], references: [], annotations: [] };
  const codeOf = (send: ReturnType<typeof sender>) => send(message).catch(({ code }: Failure) => code);
  assert.equal(await codeOf(sender('ready', 'REFERENCE_HIDDEN')), 'AGENT_STEER_REFERENCE_INVALID');
  assert.equal(await codeOf(sender('loading', 'REFERENCE_HIDDEN')), 'AGENT_STEER_CONTEXT_NOT_READY');
  // Whatever else keeps it isn't about what it names.
  assert.equal(
    await codeOf(sender('ready', 'PROJECT_AUTHORITY_UNAVAILABLE')),
    'PROJECT_AUTHORITY_UNAVAILABLE',
  );
  assert.deepEqual(added, []);
});
