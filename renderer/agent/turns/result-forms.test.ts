import assert from 'node:assert/strict';
import { test } from 'node:test';
import { memorySearchProjection, toolSearchProjection } from './found-lists.ts';
import { canvasArrangementProjection } from './tidied-canvas.ts';

test('of many tools a model reads the names, and schemas as far as they fit', () => {
  const tool = (method: string, length: number) => ({
    method,
    nature: 'read',
    source: 'core-canvas',
    description: 'd'.repeat(600),
    inputSchema: { text: 'x'.repeat(length) },
  });
  const tools = [
    tool('long', 9000),
    tool('short', 50),
    ...Array.from({ length: 23 }, (_, at) => tool(`t${at}`, 10)),
  ];
  const text = toolSearchProjection({ query: 'q'.repeat(300), tools }, 6000);
  const answer = JSON.parse(text);
  assert.ok(Buffer.byteLength(text) <= 6000);
  assert.deepEqual([answer.total, answer.query.length], [20, 200]);
  assert.deepEqual(answer.omittedSchemaMethods, ['long']);
  assert.ok(answer.tools[1].inputSchema && answer.tools[0].inputSchema === undefined);
  assert.equal(JSON.parse(toolSearchProjection({ tools }, 100)).truncated, true);
});

test('a tidied canvas and what is remembered stay short enough to be read', () => {
  const ids = Array.from({ length: 100 }, (_, index) => `node_${index}`);
  const issues = ids.map((id) => ({
    code: 'node_overlap',
    nodeIds: Array(20).fill(`${id}${'x'.repeat(60)}`),
  }));
  const report = { ok: true, errors: ids, warnings: ids, layout: { ok: false, issues } };
  const result = { ok: true, changedNodeIds: ids, canonicalRevision: 4 };
  const plain = canvasArrangementProjection(result);
  assert.partialDeepStrictEqual(plain, { revision: 4, changedNodeCount: 100, changedNodeIdsTruncated: true });
  assert.equal('checks' in plain, false);
  const checked = canvasArrangementProjection({ ...result, diagnostics: { before: report, after: report } });
  assert.ok(JSON.stringify(checked).length <= 6000);
  assert.partialDeepStrictEqual(checked.checks, {
    before: { layout: { issuesTruncated: true, issueCount: 100 } },
  });

  const entry = { id: 'a', name: 'n', body: 'b'.repeat(5000), secret: 1 };
  const memory = memorySearchProjection({ enabled: true, entries: [entry, entry, entry, { id: 'z' }] });
  assert.ok(memory.length <= 12_000);
  assert.deepEqual(
    JSON.parse(memory).entries.map(({ id }: { id: string }) => id),
    ['a', 'a', 'z'],
  );
  assert.equal(memory.includes('secret'), false);
  assert.deepEqual(JSON.parse(memorySearchProjection({ enabled: false, entries: [entry] })), {
    enabled: false,
    entries: [],
    truncated: false,
  });
});
