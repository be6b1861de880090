/*
 * Binds actions first, then changes the open surface, the plug-in switch and the list of cards,
 * and checks what each binding answers. The host reads these three variables afresh at each call,
 * so a check made earlier meets the later state. The steps build on each other and can't be
 * reordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { createApprovalBinding } from './approved-dispatch.ts';

test('what the user has agreed to is done in its own place, or not at all', async () => {
  let surface: string | undefined = 'one';
  let enabled = true;
  let nodes = ['stage'];
  const bind = createApprovalBinding({
    surfaces: { currentSurfaceId: () => surface },
    pluginOf: (id) =>
      id === 'core-canvas' ? undefined : { enabled, editorSurface: id !== 'model-adapters' },
    hasNode: async ({ nodeId = '' }) => nodes.includes(nodeId),
  });
  const asked = (pluginId: string, method: string) =>
    bind({ pluginId, method, projectId: 'film', nodeId: 'stage' } as AgentAction);
  const code = async (check: ReturnType<typeof asked>) => (await check())?.code;

  const edit = asked('plugin:3d-director-stage', 'scene.edit');
  const commit = asked('plugin:clip-studio', 'project.export');
  assert.equal(await code(edit), undefined);
  surface = 'two';
  // Both were bound to 'one'. The edit now finds 'two' and is refused; the export returns before
  // cards and surfaces are compared.
  assert.deepEqual([await code(edit), await code(commit)], ['STALE_SURFACE', undefined]);
  surface = undefined;
  assert.equal(await code(asked('plugin:3d-director-stage', 'scene.edit')), undefined);
  enabled = false;
  assert.equal(await code(asked('model-adapters', 'model.remove')), 'PLUGIN_DISABLED');
  assert.equal(await code(asked('plugin:comfyui', 'backend.configure')), 'PLUGIN_DISABLED');
  assert.equal(await code(asked('core-canvas', 'canvas.edit')), undefined);
  nodes = [];
  // The plug-in is still off, but the card is looked up first, so STALE_NODE wins over
  // PLUGIN_DISABLED.
  assert.equal(await code(edit), 'STALE_NODE');
});
