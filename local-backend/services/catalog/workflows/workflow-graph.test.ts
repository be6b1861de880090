/*
 * Covers one case: bytes that start with a byte order mark parse to the same graph as without.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseGraph } from './workflow-graph.ts';

test('a workflow that an editor has saved with a byte order mark is read', () => {
  const graph = { 1: { class_type: 'KSampler', inputs: {} } };
  assert.deepEqual(parseGraph(Buffer.from(`\uFEFF${JSON.stringify(graph)}`)), graph);
});
