/*
 * Checks when written parameters reach the save function and what happens to text that can't be
 * read. Each test gets its own store from open, which records saves and unreadable nodes in lists
 * instead of touching a workflow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodePatch } from '../../model-routes/workflow-graph/graph-edits.ts';
import { createWrittenParameters } from './written-parameters.ts';

function open() {
  const saved: [string, NodePatch][] = [];
  const shown: string[] = [];
  const written = createWrittenParameters({
    waiting: { texts: new Map(), keep() {} },
    save: async (id, patch) => saved.push([id, patch]),
    // A failure in a save set off by the timer would otherwise go unnoticed.
    onFailure: (error) => assert.fail(String(error)),
    onUnreadable: (id) => shown.push(id),
  });
  return { saved, shown, written };
}

test('what stands in a field is stored without a press, and at the latest when the workflow is read', async (context) => {
  // Has to come before the first write, or that one would set a real timer.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { saved, written } = open();
  written.write('sampler', { parameters: '{"steps": 4}' });
  written.write('sampler', { parameters: '{"steps": 7}' });
  context.mock.timers.tick(1000);
  // The second write replaced the text and restarted the timer, so 4 is never saved.
  assert.deepEqual(saved, [['sampler', { inputs: { steps: 7 } }]]);
  written.write('sampler', { parameters: '{"steps": 8}', widgets: '[8]' });
  await written.settle();
  assert.deepEqual(saved[1], ['sampler', { inputs: { steps: 8 }, widgetValues: [8] }]);
  // Settling has cleared the timer, so no third save follows.
  context.mock.timers.tick(1000);
  assert.equal(saved.length, 2);
});

test('a half-written text runs nothing, is shown, and waits', async () => {
  const { saved, shown, written } = open();
  written.write('sampler', { parameters: '{"steps": ' });
  written.write('size', { parameters: '{}' });
  await written.keep();
  // The broken text is passed over in silence and doesn't hold up the node after it.
  assert.deepEqual([saved.map(([id]) => id), shown], [['size'], []]);
  await assert.rejects(written.settle(), { code: 'comfy_editor_parameters_invalid' });
  assert.deepEqual(shown, ['sampler']);
  assert.equal(written.waitingOf('sampler')?.parameters, '{"steps": ');
  written.forget();
  // Resolves only because forget has dropped the broken text.
  await written.settle();
});
