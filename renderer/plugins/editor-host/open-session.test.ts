/*
 * Checks when an editor session offers to bring back a stored draft. A stub canvas holds one card
 * and a test backend answers with one draft; the session is opened, and its store then tells
 * whether recovery is available.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createOpenSession } from './open-session.ts';
import { PLUGIN_DRAFT_SCHEMA } from './session-rules.ts';

/** An editor whose card holds one state, and whose last saved one was another or the same. */
async function isRecoveryOffered(saved: object): Promise<boolean> {
  const data = {
    model: 'plugin',
    pluginId: '3d-director-stage',
    legacyPluginNodeType: 'director_stage',
    legacyPluginState: { steps: 7 },
  };
  const document = { nodes: [{ id: 'card', type: 'file', data }], edges: [], lastModified: 2000 };
  // Opening a session reads just these three members of a canvas, hence the cast further down.
  const canvas = { projectId: 'film', canvasId: 'film', getDocument: () => document };
  const backend = testBackend({
    projectPluginDraftRead: async () => ({
      draft: { schema: PLUGIN_DRAFT_SCHEMA, savedAt: 1000, state: saved },
      draftRevision: 1,
    }),
  });
  const session = createOpenSession({
    canvas: canvas as unknown as EditorCanvas,
    backend,
    nodeId: 'card',
    pluginId: '3d-director-stage',
  });
  await session.open();
  return session.state.getState().recoveryAvailable;
}

// The card holds 7 steps both times: a draft with 4 differs and is offered, while one with 7 would
// change nothing.
test('what was saved last is offered once the card holds something else', async () => {
  assert.equal(await isRecoveryOffered({ steps: 4 }), true);
  assert.equal(await isRecoveryOffered({ steps: 7 }), false);
});
