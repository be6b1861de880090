/*
 * Runs the sender that createSteerSender returns against small hand-made hosts, which hold just
 * the members that a case reaches, hence the casts. A send asks for its target, prepares the
 * message, asks for the target again, then appends the message, steers and settles its status. The
 * tests differ in how far it gets: the first runs through, the second fails before anything is
 * appended, and in the third the request ends while steer is at work.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { textToken } from '../../config/contracts/agents/composer-tokens.ts';
import type { AgentControllerRun } from '../../config/contracts/agents/controller-runs.ts';
import { type Failure, failure } from '../../config/contracts/failure.ts';
import type { ControllerSteeringInput } from './controller/steering.ts';
import { createSteerSender, type SteerSenderHost } from './steer-sender.ts';

test('what is added is written down with the settings and the skill that it was meant for', async () => {
  const heard: ControllerSteeringInput[] = [];
  const run = () => ({ requestId: 'run', status: 'running' });
  // Keeps the input that the request is given, which is what this test is about; the
  // conversation's own methods do nothing here.
  const steer = async (_: string, input: ControllerSteeringInput) => void heard.push(input);
  const send = createSteerSender({
    conversation: {
      state: { getState: () => ({ status: 'ready' }) },
      appendMessage() {},
      change() {},
      flush: async () => {},
    },
    target: async () => ({ run, steer, answerId: 'answer' }),
    prepared: async () => ({ providerPrompt: 'and this', references: [] }),
    skillNamedIn: async (_: string, skillId?: string) => skillId,
  } as unknown as SteerSenderHost);
  const tokens = [textToken('and this')];
  // The key is there to be missed: of these two settings the expected selection holds only
  // agentProvider, so a snapshot that copied them whole would fail the test.
  const settings = { agentProvider: 'first', apiKey: 'secret' };
  assert.ok(await send({ tokens, references: [], annotations: [], skillId: 'mv', settings }));
  const { selection, skillId } = heard[0]!;
  assert.deepEqual(
    [skillId, selection],
    [
      'mv',
      { schema: 'agent-queued-request.v1', settings: { agentProvider: 'first' }, skillId: 'mv', tokens },
    ],
  );
});

test('what is added to a request and can’t be used stays with its writer, and says why', async () => {
  const added: unknown[] = [];
  // The status is the conversation's, the problem is the code with which the preparation fails.
  // There is no steer, so a send that got past the preparation could not end as expected.
  const sender = (status: string, problem: string) =>
    createSteerSender({
      conversation: {
        state: { getState: () => ({ status }) },
        appendMessage: (message: unknown) => added.push(message),
      },
      target: () => ({ run: () => ({ requestId: 'run', status: 'running' }) }),
      prepared: () => Promise.reject(failure(problem)),
      skillNamedIn: async () => undefined,
    } as unknown as SteerSenderHost);
  const message = { tokens: [textToken('and this')], references: [], annotations: [] };
  const codeOf = (send: ReturnType<typeof sender>) => send(message).catch(({ code }: Failure) => code);
  assert.equal(await codeOf(sender('ready', 'REFERENCE_HIDDEN')), 'AGENT_STEER_REFERENCE_INVALID');
  // The same fault in the reference, but the conversation's status is looked at before the message
  // is prepared, so its code wins.
  assert.equal(await codeOf(sender('loading', 'REFERENCE_HIDDEN')), 'AGENT_STEER_CONTEXT_NOT_READY');
  // Whatever else keeps it isn't about what it names.
  assert.equal(
    await codeOf(sender('ready', 'PROJECT_AUTHORITY_UNAVAILABLE')),
    'PROJECT_AUTHORITY_UNAVAILABLE',
  );
  assert.deepEqual(added, []);
});

test('what is taken in the moment in which its request breaks off isn’t told as heard', async () => {
  const shown = new Map<string, AgentChatMessage>();
  let run = { requestId: 'run', status: 'running' } as AgentControllerRun;
  const send = createSteerSender({
    conversation: {
      state: { getState: () => ({ status: 'ready' }) },
      appendMessage: (message: AgentChatMessage) => void shown.set(message.id, message),
      change: (id: string, change: (message: AgentChatMessage) => AgentChatMessage) =>
        void shown.set(id, change(shown.get(id)!)),
      flush: async () => {},
    },
    target: async () => ({
      run: () => run,
      answerId: 'answer',
      async steer() {
        // Replaces the run during the call. The sender reads run() again afterwards, finds no
        // applied id and a run that has ended, and so settles on 'failed' and not on 'accepted'.
        run = { ...run, status: 'outcome-unknown' };
      },
    }),
    prepared: async () => ({ providerPrompt: 'and this', references: [] }),
    skillNamedIn: async () => undefined,
  } as unknown as SteerSenderHost);
  // Still true, since steer did not throw: false would mean that the message is yet to be sent.
  assert.equal(await send({ tokens: [textToken('and this')], references: [], annotations: [] }), true);
  assert.deepEqual(
    [...shown.values()].map(({ status }) => status),
    ['failed'],
  );
});
