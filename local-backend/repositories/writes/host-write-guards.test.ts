/*
 * Checks the two uses of the guards: letting a clip write with an older revision through, and
 * crossing to the worker as a plain name that is turned back into the symbol there. The first test
 * varies one condition at a time around a passing late write. The second follows a guard out
 * through encoding and back through restoring, with forged input at both ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { documentHash } from '../canvases/canvas-snapshots.ts';
import { canvas } from '../database/test-project.ts';
import {
  auditAuthorization,
  CLIP_IMPORT_AUDIT_GUARD,
  CLIP_STATE_AUDIT_GUARD,
  encodeAuditCapability,
  GENERATED_OUTPUT_RUN_GUARD,
  pluginImportRevisionMatches,
  restoreAuditCapability,
  withAuditAuthorization,
} from './host-write-guards.ts';

test('only a late clip write with its own guard and the unchanged document passes', () => {
  const snapshot = { revision: 5, document: canvas() };
  const hash = documentHash(snapshot.document, 'film');
  const action = 'plugin.clip-studio.attach-media';
  // Each row holds the expected result, then revision, document hash, action and guard. The canvas
  // is at 5: a basis of 5 needs nothing more, 3 needs all the rest to match, and 6 fails even with
  // them.
  const cases: [boolean, unknown, unknown?, unknown?, unknown?][] = [
    [true, 5],
    [true, 3, hash, action, CLIP_IMPORT_AUDIT_GUARD],
    [false, 3, hash, action],
    [false, 3, hash, action, CLIP_STATE_AUDIT_GUARD],
    [false, 3, hash, 'canvas.save', CLIP_IMPORT_AUDIT_GUARD],
    [false, 3, hash.toUpperCase(), action, CLIP_IMPORT_AUDIT_GUARD],
    [false, 3, documentHash(canvas(), 'other'), action, CLIP_IMPORT_AUDIT_GUARD],
    [false, 6, hash, action, CLIP_IMPORT_AUDIT_GUARD],
    [false, -1, hash, action, CLIP_IMPORT_AUDIT_GUARD],
    [false, 4.5, hash, action, CLIP_IMPORT_AUDIT_GUARD],
  ];
  for (const [expected, ...rest] of cases) {
    const [revision, ...guarded] = rest;
    // Symbols must pass through String first, since join throws on them.
    assert.equal(
      pluginImportRevisionMatches('film', snapshot, revision, ...guarded),
      expected,
      rest.map(String).join(),
    );
  }
});

test('a guard crosses to the worker by name only, and no payload can make one', () => {
  const request = withAuditAuthorization({ action: 'x' }, CLIP_STATE_AUDIT_GUARD);
  // A structured clone drops symbol keys, so the name has to be taken from the original request
  // before it is copied.
  assert.equal(auditAuthorization(structuredClone(request)), undefined);
  assert.equal(encodeAuditCapability('transact', ['film', request]), 'clip-state');
  assert.equal(encodeAuditCapability('transact', ['film', { auditCapability: 'clip-import' }]), undefined);
  assert.equal(encodeAuditCapability('canonicalPatch', ['film', request]), undefined);

  const [, restored] = restoreAuditCapability('transact', ['film', { action: 'x' }], 'clip-state');
  assert.equal(auditAuthorization(restored as object), CLIP_STATE_AUDIT_GUARD);
  const method = 'validateGeneratedOutputState';
  assert.equal(
    encodeAuditCapability(method, ['film', 1, 2, GENERATED_OUTPUT_RUN_GUARD]),
    'generated-output-run',
  );
  // The fourth argument is rebuilt from the capability alone, so whatever the caller put there is
  // dropped.
  assert.equal(restoreAuditCapability(method, ['film', 1, 2, 'forged'], undefined)[3], undefined);
  assert.equal(
    restoreAuditCapability(method, ['film', 1, 2], 'generated-output-run')[3],
    GENERATED_OUTPUT_RUN_GUARD,
  );
});
