/*
 * Runs `readProductRun` against a backend made up for one product and looks at the selection that
 * comes out: which nodes feed it in the first test, which prompt it carries in the second.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { backendOfProduct, mode, picture, slot } from '../../media-actions/inputs/example-inputs.ts';
import { readProductRun } from './product-run.ts';

test('an edit works on the picture of the node; what it was made from comes along where there is a place', async () => {
  const node = { id: 'n', type: 'image', data: { assetId: 'asset:n' } } as unknown as CanvasNode;
  // `maximum` is how many pictures the one slot takes. The node's own picture is put before the
  // connected ones, and what exceeds the slot is dropped from the end, so with one place `a` goes
  // and never `n`.
  const fedBy = async (maximum: number) => {
    const change = { ...mode('change', slot('reference', maximum, 1)), operation: 'edit' };
    const backend = backendOfProduct('paint', 'image', [change]);
    const { selection } = await readProductRun(backend, 'paint', { node, operation: 'edit' }, [picture('a')]);
    return selection.inputs?.map(({ sourceNodeId }) => sourceNodeId);
  };
  assert.deepEqual(await fedBy(1), ['n']);
  assert.deepEqual(await fedBy(2), ['n', 'a']);
});

test('connected texts say what is made where the node says nothing, but for a mode that needs no words', async () => {
  const control = {
    id: 'prompt',
    label: 'prompt',
    type: 'string',
    nodeField: 'prompt',
    required: true,
  } as const;
  const words = { ...mode('words'), controls: [control] };
  const promptOf = async (data: object, modes = [words]) => {
    // The first line only names the node that the text comes from; the expected prompt is without
    // it.
    const referenceText = '[上游节点：a]\na fox';
    const node = { id: 'n', type: 'image', data: { referenceText, ...data } } as unknown as CanvasNode;
    const backend = backendOfProduct('paint', 'image', modes);
    const { selection } = await readProductRun(backend, 'paint', { node, operation: 'generate' }, []);
    return selection.parameters?.prompt;
  };
  assert.equal(await promptOf({ prompt: '' }), 'a fox');
  assert.equal(await promptOf({ prompt: 'an owl' }), 'an owl');
  // An empty prompt is a valid choice for this mode, so the connected text must not slip in.
  assert.equal(await promptOf({ prompt: '' }, [{ ...words, allowEmptyPrompt: true }]), '');
});
