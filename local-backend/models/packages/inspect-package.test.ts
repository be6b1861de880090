/*
 * Inspects a package through a link and directly, and expects the same fingerprint from both. The
 * folder holds one weight and a link back to its own parent, which would add files if it were
 * followed.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { inspectPackage } from './inspect-package.ts';

test('a package may be a link to a folder; links inside it are left out', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'packages-'));
  t.after(() => rmSync(root, { recursive: true }));
  const [folder, link] = [join(root, 'painter'), join(root, 'linked')];
  mkdirSync(folder);
  writeFileSync(join(folder, 'painter.safetensors'), 'weights');
  // Leads to the parent folder, so following it would come back to this package.
  symlinkSync(root, join(folder, 'others'), 'junction');
  symlinkSync(folder, link, 'junction');
  const found = await inspectPackage(link);
  // The root is given back as the link that was passed, not as the folder behind it.
  assert.deepEqual([found.shape, found.files, found.packageRoot], ['checkpoint', 1, link]);
  assert.equal(found.fingerprint, (await inspectPackage(folder)).fingerprint);
  await assert.rejects(inspectPackage(join(root, 'gone')), { code: 'model_package_root_invalid' });
});
