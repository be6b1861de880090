/*
 * Reads node definitions through a fake server that records each path asked. It covers single
 * requests, a name that can't stand in a path, and a server without single routes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readNodeDefinitions } from './node-definitions.ts';

test('ComfyUI is asked for the nodes that are needed, and for all where it can tell of no single one', async () => {
  const nodes: Record<string, unknown> = {
    KSampler: { a: 1 },
    'Load Image (new)': { b: 2 },
    'a/b': { c: 3 },
  };
  const server = (knowsSingle: boolean) => {
    const asked: string[] = [];
    const ask = async (path: string) => {
      asked.push(path);
      // The path for all nodes is shorter than the prefix, so slicing leaves an empty type.
      const type = decodeURIComponent(path.slice('/object_info/'.length));
      if (!type) return nodes;
      if (!knowsSingle) throw new Error('comfy_http_404');
      return Object.hasOwn(nodes, type) ? { [type]: nodes[type] } : {};
    };
    return { ask, asked };
  };
  const { 'a/b': _, ...plain } = nodes;
  const full = server(true);
  const types = ['KSampler', 'Load Image (new)', 'Missing', 'KSampler'];
  assert.deepEqual(await readNodeDefinitions(full.ask, types), plain);
  assert.deepEqual(full.asked, [
    '/object_info/KSampler',
    '/object_info/Load%20Image%20(new)',
    '/object_info/Missing',
  ]);
  assert.deepEqual(await readNodeDefinitions(server(true).ask, ['a/b']), nodes);
  // One refusal is enough to fetch everything, so even `a/b`, which nobody asked for, comes back.
  assert.deepEqual(await readNodeDefinitions(server(false).ask, types), nodes);
});
