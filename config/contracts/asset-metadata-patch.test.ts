/*
 * Checks which metadata patches are let through and which fault is named for the others. A table
 * pairs each patch with its expected code, and a helper turns both outcomes, a returned patch or a
 * thrown error, into one short string to compare.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assetMetadataUpdateFrom } from './asset-metadata-patch.ts';

function codeOf(patch: unknown, assetId = 'a'): string {
  try {
    // Strict equality on objects compares identity, so this also holds the function to returning
    // the very patch it was given, not a copy.
    assert.equal(assetMetadataUpdateFrom({ assetId, patch }).patch, patch);
    return 'ok';
  } catch (error) {
    return (error as Error).message.replace('asset_metadata_', '');
  }
}

test('which metadata may be patched, and the first fault of a patch', () => {
  const render = { source: 'model-fixed-camera-render', sourceSha256: 'A'.repeat(64) };
  // Patches with two faults pin the order of checks: 8001 characters of prompt beside a blank
  // classification must give `prompt_invalid`.
  const cases: [string, unknown][] = [
    ['ok', {}],
    ['ok', { label: null, prompt: '', attachments: [], classification: ' x ' }],
    ['patch_invalid', []],
    ['patch_forbidden', { prompt: null, artifactPath: '/x' }],
    ['patch_forbidden', JSON.parse('{"__proto__":1}')],
    ['ok', { provenance: { source: 'agent.suggestion' } }],
    ['ok', { provenance: render }],
    ['provenance_invalid', { provenance: { ...render, sourceSha256: 'A'.repeat(63) } }],
    ['provenance_invalid', { provenance: { source: 'project-copy', sourceSha256: 'A'.repeat(64) } }],
    ['provenance_invalid', { provenance: { source: 'toString' }, prompt: null }],
    ['provenance_invalid', { provenance: { source: 'project-copy', sourceAssetId: ' ' } }],
    ['ok', { coverCollage: ['asset:.a', 'asset:b:c'] }],
    ['cover_collage_invalid', { coverCollage: ['asset:a'] }],
    ['cover_collage_invalid', { coverCollage: ['asset:a', 'asset:a/b'] }],
    ['attachments_invalid', { attachments: Array(33).fill('a') }],
    ['prompt_invalid', { prompt: 'a'.repeat(8001), classification: ' ' }],
    ['classification_invalid', { classification: 'a'.repeat(41) }],
  ];
  for (const [code, patch] of cases) assert.equal(codeOf(patch), code, JSON.stringify(patch).slice(0, 80));
  // Id and patch are both wrong here, and the id is named first.
  assert.equal(codeOf([], 'a b'), 'asset_id_invalid');
});
