/*
 * Sends single calls through throughGates and checks which refusal comes back, and whether the
 * approval step was reached. Several of the calls have more than one reason to be refused, so the
 * code that wins shows the order of the gates. judge builds a request and a call that pass by
 * default; a case spoils them through its run and its replaced members.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { agentControllerConfig, type RoleTexts } from '../controller/roles.ts';
import type { AgentMethod } from '../methods/agent-method.ts';
import { type JudgedCall, type JudgedRequest, throughGates } from './gates.ts';
import { createToolLoopGuard } from './tool-loop-guard.ts';

/**
 * Answers any property name with a text, so the configuration can be built without the real role
 * texts.
 */
const named = () => new Proxy({}, { get: () => '' });
const configuration = agentControllerConfig(
  { roles: named(), contracts: named() } as unknown as RoleTexts,
  0,
);
const call = (method: string, params: object | null = {}) =>
  ({ callId: 'c', method, params, argsDelta: '', validation: { ok: true } }) as JudgedCall['call'];
const film = { sourceNodeId: 'card', prompt: 'A boat' };
const ordered = { callId: 'c', method: 'image.generate', params: film, status: 'outcome-unknown' };

/** Why a call isn't made, and whether its user was asked. */
async function judge(asked: JudgedCall['call'], run: object = {}, more: Partial<JudgedCall> = {}) {
  let wasAsked = false;
  // A new guard for each call keeps the counts apart, so the repetition limit can't take the place
  // of the reason a case expects.
  const guard = createToolLoopGuard();
  const record = { stage: 'executor', status: 'running', userText: '', events: [], configuration, ...run };
  const request: JudgedRequest = {
    run: () => record as unknown as AgentControllerRun,
    tools: { isVisible: (method) => method !== 'scene.edit' },
    settled: async () => undefined,
    prompted: async ({ params }) => ({ params }),
    agreed: async () => ({}),
  };
  // The members of a case are spread last, so they replace these defaults; a method given as
  // undefined does so too, since a spread copies that key.
  const passed = await throughGates({
    ...{ call: asked, request, signal: new AbortController().signal },
    method: { mutates: true } as AgentMethod,
    stopped: () => undefined,
    count: ({ method, params }) => guard.check(method, params),
    forbidden: (method) => (method === 'asset.remove' ? { code: 'FORBIDDEN', message: '' } : undefined),
    // Refusing here with a code of its own ends the way through the gates, so ASKED proves that
    // each gate before it let the call pass.
    async approved() {
      wasAsked = true;
      return { refused: { code: 'ASKED', message: '' } };
    },
    ...more,
  });
  return ['refused' in passed && passed.refused.code, wasAsked];
}

test('a call is refused for the first reason that there is, and its user is asked last', async () => {
  const events = [
    { type: 'tool.started', sequence: 1, at: 0, detail: ordered },
    { type: 'tool.result', sequence: 2, at: 0, detail: ordered },
  ];
  const stopped = () => ({ code: 'STOPPED', message: '' });
  // Null params on asset.remove give INVALID_PARAMS and not FORBIDDEN, since the arguments are
  // checked before the user's words.
  const cases: readonly (readonly [string, JudgedCall['call'], object?, Partial<JudgedCall>?])[] = [
    ['STOPPED', call('scene.edit'), {}, { stopped }],
    // Not of the way of this request, and not for whoever checks it.
    ['AGENT_TASK_TOOL_FORBIDDEN', call('scene.edit', null)],
    ['AGENT_TASK_TOOL_FORBIDDEN', call('canvas.edit'), { stage: 'verifier' }],
    // Other words make no other order.
    ['AGENT_MEDIA_OUTCOME_UNKNOWN', call('image.generate', { ...film, prompt: 'A ship' }), { events }],
    ['AGENT_TOOL_UNAVAILABLE', call('asset.remove', null), {}, { method: undefined }],
    ['INVALID_PARAMS', call('asset.remove', null)],
    ['FORBIDDEN', call('asset.remove')],
    ['INVALID_PARAMS', call('canvas.edit', { text: 'key: [redacted]' })],
  ];
  for (const [code, asked, run, more] of cases)
    assert.deepEqual(await judge(asked, run, more), [code, false], `${code} ${asked.method}`);
  assert.deepEqual(await judge(call('canvas.edit')), ['ASKED', true]);
});
