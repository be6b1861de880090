/*
 * A handful of made-up backends, alike but for priority, domains and availability, is put before
 * selectOperationBackend. The first test covers the automatic choice and a named one that can
 * serve, the second a named one that can't.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ImageOperationBackendDeclaration, selectOperationBackend } from './operation-backends.ts';

const backend = (id: string, changes: object = {}): ImageOperationBackendDeclaration => ({
  id,
  actions: ['image.remove-bg'],
  output: 'source-mask',
  domains: ['general'],
  available: true,
  ...changes,
});
/**
 * 'first' and 'equal' tie at 10, and the stable sort keeps the earlier one, so their order here
 * matters. 'plain' counts as 0.
 */
const BACKENDS = [
  backend('plain'),
  backend('first', { priority: 10 }),
  backend('equal', { priority: 10 }),
  backend('hair', { priority: 50, domains: ['portrait'] }),
  backend('gone', { priority: 99, available: false }),
];
const REQUEST = { actionId: 'image.remove-bg' };

test('the best one that can serve is taken; a specialist only for its subject', () => {
  // 'hair' has the higher priority, 50 against 10, but serves portraits only and drops out while
  // the subject is unknown. Naming it, as two lines below, skips that filter.
  assert.equal(selectOperationBackend(BACKENDS, { ...REQUEST, domain: 'unknown' })?.id, 'first');
  assert.equal(selectOperationBackend(BACKENDS, { ...REQUEST, domain: 'portrait' })?.id, 'hair');
  assert.equal(selectOperationBackend(BACKENDS, REQUEST, 'hair')?.id, 'hair');
  assert.equal(selectOperationBackend(BACKENDS, { ...REQUEST, preservesSourceRgb: true }), undefined);
  // The need for a mask is waived only when request and backend both have sparse selection.
  const sparse = { requiresExistingMask: true, sparseObjectSelection: true };
  const refiner = [backend('refiner', sparse)];
  assert.equal(selectOperationBackend(refiner, REQUEST), undefined);
  assert.equal(selectOperationBackend(refiner, { ...REQUEST, sparseObjectSelection: true })?.id, 'refiner');
});

test('a choice that cannot serve is refused, not replaced', () => {
  for (const [id, issue] of [
    ['gone', 'backend-unavailable'],
    ['nobody', 'action-not-declared'],
  ] as const) {
    assert.throws(
      () => selectOperationBackend(BACKENDS, REQUEST, id),
      (error: { code?: string; values?: object }) => {
        // The text match also fixes that backendId stands directly before issue.
        assert.equal(error.code, 'MEDIA_OPERATION_BACKEND_UNAVAILABLE');
        return JSON.stringify(error.values).includes(`"backendId":"${id}","issue":"${issue}"`);
      },
    );
  }
});
