/*
 * Plays the states that reach an editor's card in the order of their revisions, and checks which
 * of them make the editor redraw. The first test carries one state object through a save, its
 * echo, its answer and the work of others, so each step builds on the revisions before it. The
 * second looks at owner keys alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createComfyEditorGraphState, createComfyWorkflowSource } from './editor-graph-state.ts';

const workflow = (steps: number, x = 0) => ({
  workflowFormat: 'api',
  apiPrompt: { 1: { class_type: 'Sampler', inputs: { steps } } },
  graphNodes: [{ id: 1, x, y: 0 }],
});
const source = (steps: number, revision: number, x = 0, session = 'one') =>
  createComfyWorkflowSource('film', 'flow', workflow(steps, x), revision, session);

test('own saves and old states redraw nothing, the work of others does', () => {
  const state = createComfyEditorGraphState(source(20, 10));
  const steps = () => state.current.nodes[0]!.inputs.steps;
  const saved = state.rememberSave(source(30, 10));
  // Built on revision 10 and back as 12 with the same content, so it is known as the pending save.
  assert.equal(state.restore(source(30, 12)), false, 'the save itself, before its answer');
  state.acknowledgeSave(saved, 12);
  assert.equal(state.restore(source(20, 11)), false);
  // Other content, but 12 is already acknowledged, so it counts as old.
  assert.equal(state.restore(source(40, 12)), false);
  assert.equal(state.restore(source(40, 13)), true);
  assert.equal(steps(), 40);
  assert.equal(state.restore(source(40, 14, 60)), true, 'somebody moved a node');
  assert.equal(state.current.nodes[0]!.x, 60);

  const lost = state.rememberSave(source(50, 14, 60));
  state.forgetSave(lost);
  assert.equal(state.restore(source(50, 15, 60)), true);
  assert.equal(state.restore(source(50, 1, 60, 'two')), true, 'another session begins anew');
  assert.equal(state.latestRevision, 1);
});

test('ids of projects and cards never run into each other', () => {
  // The lengths keep them apart: '3:a:1:1:b:' and '1:a:3:1:b:'.
  const owner = (project: string, node: string) => createComfyWorkflowSource(project, node, {}).owner;
  assert.notEqual(owner('a:1', 'b'), owner('a', '1:b'));
});
