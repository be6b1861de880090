/*
 * Checks how much of a tool's result reaches the model, by passing answers of known size with the
 * call that they answer. Small results pass unchanged, source windows and canvases have wider
 * limits of their own, and the rest comes as a preview or as a pointer to a smaller read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { DRAWING_ANIMATION_PRESET, defaultDrawingScene } from '../drawing/drawing-scene.ts';
import { objectOf, parsedJson } from '../json-values.ts';
import { boundedProviderToolContent } from './provider-feedback.ts';

const answer = (result: object) => JSON.stringify({ ok: true, result });
const said = (content: string) => objectOf(parsedJson(content));

test('a result of 12 KiB passes, one byte more comes as a preview that holds whole characters', () => {
  assert.equal(boundedProviderToolContent('a'.repeat(12 * 1024)).length, 12 * 1024);
  // Each emoji takes four bytes but two UTF-16 units, so 16,000 bytes exceed the limit and a cut
  // by length could split a pair.
  const preview = boundedProviderToolContent('🙂'.repeat(4000));
  assert.ok(new TextEncoder().encode(preview).length <= 12 * 1024);
  assert.ok(String(said(preview).preview).isWellFormed());
});

test('a window of a longer text passes only when it tells the truth of its place', () => {
  // The text has 5 × 4000 = 20,000 characters, which agrees with `end`; as that is below
  // `totalLength`, `truncated` must be true.
  const window = { id: 'child', result: 'line\n'.repeat(4000), offset: 0, end: 20_000, totalLength: 90_000 };
  const nextRead = { method: 'agent.child_status', params: { childId: 'child' } };
  const whole = { ...window, truncated: true, nextOffset: 20_000, nextRead };
  const read = (result: object, childId = 'child') =>
    boundedProviderToolContent(answer(result), { method: 'agent.wait', params: { childId } });
  assert.equal(read(whole), answer(whole));
  const untrue = [{ truncated: false }, { nextOffset: 30_000 }, { nextRead: { method: 'agent.wait' } }];
  for (const change of untrue) assert.equal(said(read({ ...whole, ...change })).truncated, true);
  assert.ok(said(read(whole, 'another')).preview);
  // Raw, this is 20,000 bytes and a valid window, but JSON writes each character as six, and
  // 120,000 bytes exceed the 96 KiB for reads.
  const escaped = { ...whole, result: '\u0001'.repeat(20_000) };
  const { error, nextRead: smaller } = said(read(escaped));
  assert.equal(error, 'SOURCE_FEEDBACK_TOO_LARGE');
  assert.deepEqual(smaller, { ...nextRead, params: { childId: 'child', offset: 0, length: 4096 } });
});

test('a large canvas comes without its connections, and drawings that were asked for come whole', () => {
  const call = { method: 'canvas.get', params: { nodeIds: ['a'] } };
  const nodes = (text: string) =>
    Array.from({ length: 100 }, (_, id) => ({ id: `${id}`, type: 'text', data: { text, assetId: 'x' } }));
  // A hundred texts of 1000 characters, with the JSON around them, pass 96 KiB and force the
  // compacted form.
  const summary = { projection: 'canvas-node-summary', nodes: nodes('a'.repeat(1000)), edges: [{}, {}] };
  const compacted = objectOf(said(boundedProviderToolContent(answer(summary), call)).result);
  assert.deepEqual([compacted.edgeScope, compacted.returnedEdgeCount], ['full-canvas', 2]);
  assert.deepEqual((compacted.nodes as object[])[1], { id: '1', type: 'text', assetId: 'x' });

  // The long note puts both drawings over the limit, so only the scene decides whether the answer
  // comes whole.
  const drawing = (drawingScene: object) => {
    const data = { customNodeTypeId: DRAWING_ANIMATION_PRESET.id, drawingScene, note: 'a'.repeat(200_000) };
    const result = { ...summary, partial: true, nodes: [{ id: 'a', type: 'file', data }] };
    return boundedProviderToolContent(answer(result), call);
  };
  assert.ok(drawing(defaultDrawingScene()).length > 200_000);
  assert.ok(drawing({ version: 9 }).length < 2000);
});
