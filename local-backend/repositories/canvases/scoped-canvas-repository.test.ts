/*
 * Each operation of this manager answers the arguments it was called with, so an assertion on an
 * answer is one on what the proxy passed on. Calls for 'film' come out bound to canvas 'b', calls
 * for another project come out as they went in, and naming another canvas of 'film' throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scopedCanvasRepository } from './scoped-canvas-repository.ts';

test('calls for the project reach the bound canvas, and no call another one', () => {
  const record = (...args: unknown[]) => args;
  const projects = {
    openProject: record,
    transact: record,
    readCanvasAssets: record,
    captureGeneratedOutputBasis: record,
    importGeneratedAsset: record,
  };
  // Its target is empty, so an operation turns up only when asked for by name; a spread copy would
  // hold none.
  const manager = new Proxy({} as typeof projects, { get: (_, name) => Reflect.get(projects, name) });
  const scoped = scopedCanvasRepository(manager, 'film', 'b');
  const wanted = new Set(['asset']);
  // A plain object, as a request is: only the operation's name keeps it from being copied.
  const token = Object.freeze({});
  assert.deepEqual(scoped.openProject('film'), ['film', { canvasId: 'b' }]);
  assert.deepEqual(scoped.transact('film', { action: 'x' }), ['film', { action: 'x', canvasId: 'b' }]);
  assert.equal(scoped.readCanvasAssets('film', wanted)[1], wanted);
  assert.equal(scoped.importGeneratedAsset('film', token, {})[1], token);
  assert.deepEqual(scoped.captureGeneratedOutputBasis('film', 1, 2), ['film', 1, 2, 'b']);
  assert.deepEqual(scoped.transact('other', { canvasId: 'c' }), ['other', { canvasId: 'c' }]);
  const elsewhere = { message: 'canvas_scope_mismatch' };
  assert.throws(() => scoped.transact('film', { canvasId: 'c' }), elsewhere);
  assert.throws(() => scoped.captureGeneratedOutputBasis('film', 1, 2, 'c'), elsewhere);
  assert.throws(() => scopedCanvasRepository(manager, 'film', '../b'), { message: 'canvas_id_invalid' });
  assert.equal(scopedCanvasRepository(manager, 'film'), manager);
});
