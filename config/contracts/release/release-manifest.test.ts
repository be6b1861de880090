/*
 * Runs the manifest check and the version comparison over tables of examples. The first test
 * changes one sound announcement row by row and expects either acceptance or the code of the first
 * broken rule. The second compares the versions of a sorted list with one another, then feeds the
 * parser text that it has to refuse.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateManifestShape } from './release-manifest.ts';
import { compareVersions, parseVersion } from './release-version.ts';

const [FIELDS, IDENTITY, VERSION, CHANNEL, ARTIFACT, SIGNATURE] = [
  'RELEASE_MANIFEST_FIELDS_INVALID',
  'RELEASE_IDENTITY_MISMATCH',
  'RELEASE_VERSION_INVALID',
  'RELEASE_CHANNEL_MISMATCH',
  'RELEASE_ARTIFACT_MANIFEST_INVALID',
  'RELEASE_SIGNATURE_METADATA_INVALID',
] as const;

/**
 * Sound in every member. Its file name ends in arm64, which is where the processor expected of
 * accepted rows comes from.
 */
const manifest = {
  schemaVersion: 1,
  appId: 'com.quillion.app',
  productName: 'Fabrio',
  version: '2.0.0',
  channel: 'stable',
  artifact: { fileName: 'Fabrio-2.0.0-arm64.exe', size: 7, sha256: 'a'.repeat(64) },
  signature: {
    algorithm: 'sha256',
    publisher: 'Quillion Studio',
    certificateThumbprint: 'A'.repeat(40),
    signedAt: '2025-03-01T10:00:00.000Z',
  },
};

test('an announcement is accepted whole, or refused by the first rule that it breaks', () => {
  const { artifact, signature } = manifest;
  // A row without a code has to pass. Rows with two faults fix the order of the rules: a foreign
  // `appId` beside version "x" gives the identity code, since the version is parsed later.
  const cases: [object, string?][] = [
    [{}],
    [{ signature: { ...signature, signedAt: null, certificateThumbprint: 'F'.repeat(64) } }],
    [{ extra: 1, appId: 'other' }, FIELDS],
    [{ appId: 'other', version: 'x' }, IDENTITY],
    [{ schemaVersion: 2 }, IDENTITY],
    [{ version: '02.0.0' }, VERSION],
    [{ version: '2.0.0-rc.1' }, CHANNEL],
    [{ artifact: { ...artifact, fileName: 'Fabrio-2.0.0-x86.exe' } }, ARTIFACT],
    [{ artifact: { ...artifact, fileName: 'Fabrio-2.0.1-x64.exe' } }, ARTIFACT],
    [{ artifact: { ...artifact, size: 0 } }, ARTIFACT],
    [{ artifact: { ...artifact, size: 1.5 } }, ARTIFACT],
    [{ artifact: { ...artifact, sha256: 'A'.repeat(64) } }, ARTIFACT],
    [{ artifact: { ...artifact, url: 'https://elsewhere.test' }, signature: null }, ARTIFACT],
    [{ signature: { ...signature, certificateThumbprint: 'A'.repeat(39) } }, SIGNATURE],
    [{ signature: { ...signature, certificateThumbprint: 'a'.repeat(40) } }, SIGNATURE],
    [{ signature: { ...signature, signedAt: '2025-03-01T10:00:00Z' } }, SIGNATURE],
    [{ signature: { ...signature, publisher: 'Somebody' } }, SIGNATURE],
  ];
  for (const [change, code] of cases) {
    // The spread is shallow, so a row that changes one member of the artifact or signature has to
    // bring the others along.
    const check = () => validateManifestShape({ ...manifest, ...change });
    if (code) assert.throws(check, { code, message: code }, JSON.stringify(change));
    else assert.equal(check().artifact.arch, 'arm64');
  }
  // A spread can replace a member but not take one away, so the announcement without a channel is
  // built apart.
  const { channel: _, ...shorter } = manifest;
  assert.throws(() => validateManifestShape(shorter), { code: FIELDS });
  assert.throws(() => validateManifestShape(null), { code: FIELDS });
});

test('versions are ordered by their numbers, then by how finished they are', () => {
  // Neighbours differ by one rule each: alpha.9 comes before alpha.10 because numbers are not
  // compared as text, and a label without a number comes before the same label with 0.
  const ordered = [
    '1.0.0-alpha.9',
    '1.0.0-alpha.10',
    '1.0.0-beta',
    '1.0.0-beta.0',
    '1.0.0-beta.1',
    '1.0.0-rc.9',
    '1.0.0',
    '1.0.0-stable.1',
    '1.9.0-alpha',
    '1.9.0',
    '1.10.0',
  ];
  for (const [at, version] of ordered.entries()) {
    for (const [other, against] of ordered.entries()) {
      // The distance between two places gives the expected sign, so both directions and equality
      // with itself are covered.
      assert.equal(compareVersions(version, against), Math.sign(at - other), `${version} ${against}`);
    }
  }
  const refused = { '1.2.3-preview.1': CHANNEL, '01.2.3': VERSION, '1.2.3-Beta': VERSION, '1.2': VERSION };
  for (const [version, code] of Object.entries({ ...refused, '1.2.3-rc.01': VERSION, '1.2.3\n': VERSION })) {
    assert.throws(() => parseVersion(version), { code }, version);
  }
  // One more than 2^53: it fits the pattern, but would silently become 9007199254740992 as a
  // number.
  assert.throws(() => parseVersion('9007199254740993.0.0'), { code: VERSION });
});
