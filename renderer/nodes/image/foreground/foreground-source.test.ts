/*
 * Checks how masks, hand marks and kept evidence are tied to one picture by asset id and
 * fingerprint. The tests share a photo, two PNG files derived from it and a third whose recorded
 * source fingerprint differs. Settings returned by one call are fed into the next. Where nothing
 * may change, the strict comparison demands the very same object, not just an equal one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import {
  BY_MARKS,
  chooseForegroundMaskSource,
  foregroundEvidenceAsset,
  foregroundMasks,
  isForegroundVerified,
  withMarksBegun,
} from './foreground-source.ts';

/**
 * Has 64 characters, the length of a SHA-256 hash in hex; another letter stands for other content.
 */
const digest = (letter: string) => letter.repeat(64);
const photo = { assetId: 'asset:photo', sha256: digest('a'), mimeType: 'image/png' };
/**
 * The given provenance is spread after the source fields and can overwrite them, which is how
 * `foreign` gets a source fingerprint that isn't the photo's.
 */
const made = (assetId: string, provenance: object, more = {}): ProjectAsset => ({
  assetId,
  sha256: digest('b'),
  mimeType: 'image/png',
  provenance: { sourceAssetId: photo.assetId, sourceSha256: photo.sha256, ...provenance },
  ...more,
});
const mask = made('asset:mask', { internalForegroundMask: true });
const cutOut = made('asset:cut', { outputRole: 'foreground' });
const foreign = made('asset:other', { internalForegroundMask: true, sourceSha256: digest('c') });
const source = { picture: photo, assets: [photo, mask, cutOut, foreign] };

test('a mask is bound to exactly the picture that it was made of', () => {
  assert.deepEqual(
    foregroundMasks(source).map(({ assetId }) => assetId),
    ['asset:mask', 'asset:cut'],
  );
  const bound = chooseForegroundMaskSource({}, source, mask.assetId);
  assert.partialDeepStrictEqual(bound.foregroundCorrections, {
    sourceSha256: photo.sha256,
    maskKind: 'continuous-mask',
    strokes: [],
  });
  const ofResult = chooseForegroundMaskSource({}, source, cutOut.assetId);
  assert.equal(ofResult.foregroundCorrections?.maskKind, 'existing-result-alpha');
  assert.ok(isForegroundVerified(bound, source));
  // The asset id is still the same; the changed fingerprint alone has to break the binding.
  assert.ok(!isForegroundVerified(bound, { ...source, picture: { ...photo, sha256: digest('d') } }));
  assert.equal(chooseForegroundMaskSource(bound, source, undefined).foregroundCorrections, undefined);
  // The mask can still be found by its id here, so it is the missing fingerprint that leaves the
  // settings untouched.
  const unread = { ...source, assets: [{ ...mask, sha256: undefined }] } as unknown as typeof source;
  assert.equal(chooseForegroundMaskSource(bound, unread, mask.assetId), bound);
});

test('the mask that is chosen already keeps what was painted on it', () => {
  const { foregroundCorrections, ...others } = chooseForegroundMaskSource({}, source, mask.assetId);
  const strokes = [{ mode: 'keep' as const, size: 20, points: [{ x: 1, y: 1 }] }];
  const painted = { ...others, foregroundCorrections: { ...foregroundCorrections!, strokes } };
  assert.deepEqual(
    chooseForegroundMaskSource(painted, source, mask.assetId).foregroundCorrections?.strokes,
    strokes,
  );
  // Strokes belong to the mask they were painted on, so another mask starts with none.
  const other = chooseForegroundMaskSource(painted, source, cutOut.assetId);
  assert.deepEqual(other.foregroundCorrections?.strokes, []);
});

test('who marks the subject by hand works without the mask that was chosen before', () => {
  const bound = chooseForegroundMaskSource({}, source, mask.assetId);
  const { foregroundCorrections, foregroundRefine, foregroundSelection } = chooseForegroundMaskSource(
    bound,
    source,
    BY_MARKS,
  );
  assert.deepEqual([foregroundCorrections, foregroundRefine], [undefined, true]);
  assert.deepEqual(foregroundSelection?.points, []);
});

test('who chooses to mark the subject before the picture is known begins once it is', () => {
  const unread = { picture: undefined, assets: [] };
  const chosen = chooseForegroundMaskSource({}, unread, BY_MARKS);
  // Without a picture the wish to mark has to survive untouched until `withMarksBegun` runs again.
  assert.equal(withMarksBegun(chosen, unread), chosen);
  const begun = withMarksBegun(chosen, source);
  assert.deepEqual(begun.foregroundSelection?.points, []);
  // A second run must not begin anew, or hints already set would be lost.
  assert.equal(withMarksBegun(begun, source), begun);
  const automatic = chooseForegroundMaskSource(begun, source, undefined);
  assert.equal(withMarksBegun(automatic, source), automatic);
});

test('only what the same run has kept is evidence', () => {
  const kept = (batch: string) =>
    made(`asset:transform_${batch}_1`, { internalImageProcessingEvidence: true, evidenceRole: 'mask' });
  const picture = { ...photo, provenance: { foregroundContinuation: { batchId: 'now' } } };
  // The file of the earlier run comes first, so a search by role alone would pick the wrong one.
  const assets = [kept('before'), kept('now')];
  assert.equal(foregroundEvidenceAsset({ picture, assets }, 'mask')?.assetId, 'asset:transform_now_1');
  // The plain photo names no run, so nothing can count as its evidence.
  assert.equal(foregroundEvidenceAsset({ picture: photo, assets }, 'mask'), undefined);
  assert.equal(foregroundEvidenceAsset({ picture, assets }, 'state'), undefined);
});
