/*
 * Runs the registered channel handlers without a desktop: a fake registry keeps each handler by
 * channel, and the tests call them as a page would. The manager is a plain object holding just the
 * methods a test needs, so whatever else is answered or refused comes from the code in front of
 * it. The last test also plays the sending page, whose address and touch decide whether a grant
 * goes through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Sender } from '../runtime/desktop-runtime.ts';
import { registerProjectAuthorityIpc } from './project-authority-ipc.ts';

const workspacePage = 'file:///app/dist/page/index.html';

function openHost(manager: object = {}) {
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const ipc = {
    handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown) {
      handlers.set(channel, handler);
      return () => {};
    },
  };
  const registered = registerProjectAuthorityIpc({ ipc, manager, projectsRoot: '/projects', workspacePage });
  // Being async, it turns a handler's direct throw into a rejection, which assert.rejects needs.
  const call = async (channel: string, payload: unknown, page: object = {}) =>
    handlers.get(channel)?.({ page } as Sender, payload);
  return { registered, handlers, call };
}

test('each operation has one channel and reaches the manager with its own checks', async () => {
  const conflict = { ok: false, error: 'revision_conflict', current: {} };
  const { registered, handlers, call } = openHost({ transact: () => conflict });
  assert.ok(registered.length > 80);
  // The map keeps one handler per channel, so a channel registered twice would make it smaller
  // than the list.
  assert.equal(registered.length, handlers.size, 'no channel is served twice');
  // A conflict comes back as the same object; it is not thrown.
  assert.equal(await call('project:transact', { projectId: 'p' }), conflict);
  await assert.rejects(call('project:transact', null), /project_authority_payload_invalid/);
});

test('a copy that can not be made is an answer', async () => {
  const copy = { sourceProjectId: 'p', targetProjectId: 'p', assetId: 'a' };
  assert.deepEqual(await openHost().call('project:asset-copy-to-project', copy), {
    ok: false,
    error: 'ASSET_PROJECT_COPY_TARGET_INVALID',
  });
});

test("only the user's own hand in the workspace grants the verifier more", async () => {
  const granted: unknown[] = [];
  const { call } = openHost({ authorizeAgentVerifierSupplement: (...args: unknown[]) => granted.push(args) });
  const page = (change: object = {}) => ({
    destroyed: false,
    address: `${workspacePage}?project=p#x`,
    touched: async () => true,
    ...change,
  });
  const grant = (payload: unknown, from: object) =>
    call('project:agent-verifier-supplement-authorize', payload, from);

  // Closes itself while being asked and still says yes, so only the check after the answer can
  // refuse it.
  const leaving = page({
    async touched() {
      leaving.destroyed = true;
      return true;
    },
  });
  const refused = [
    page({ touched: async () => false }),
    page({ address: 'http://127.0.0.1:5173/' }),
    page({ touched: () => Promise.reject(new Error('gone')) }),
    leaving,
  ];
  for (const from of refused) await assert.rejects(grant({}, from), /USER_INPUT_REQUIRED/);
  // In turn: no object, no project id, and a member that is not allowed.
  for (const payload of [null, {}, { projectId: 'p', other: 1 }]) {
    await assert.rejects(grant(payload, page()), /AGENT_VERIFIER_SUPPLEMENT_INVALID/);
  }
  await grant({ projectId: 'p', requestId: 'r', additionalHttp: 2 }, page());
  const supplement = { requestId: 'r', threadKey: undefined, expectedSequence: undefined };
  // The single entry shows that no refused call got through. Members left out arrive as undefined,
  // while amendment, which was not sent, is absent altogether; the strict comparison tells these
  // apart.
  assert.deepEqual(granted, [['p', { ...supplement, additionalHttp: 2, model: undefined }]]);
});
