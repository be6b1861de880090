/*
 * Looks for an enlarger in a chosen folder whose path starts with two slashes, first as the system
 * is and then with the platform set to win32. The first search merely finds no enlarger, while the
 * second must refuse the folder itself. The real platform is put back in finally, because the
 * process object is shared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestHome } from '../../../files/test-home.ts';
import { findUpscaler } from './upscaler-files.ts';

test('on Windows no enlarger is taken from a server that a card names', {
  skip: process.platform === 'win32',
}, async () => {
  using home = openTestHome();
  const file = { fileName: 'enlarger' };
  const pinned = { installationDirectories: [], executable: file, param: file, weights: file };
  // Here it is the same folder, on Windows one of a server.
  const find = () => findUpscaler(`/${home.path}`, pinned, {});
  const missing = { message: 'VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE' };
  await assert.rejects(find(), missing);
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    await assert.rejects(find(), { message: 'VIDEO_SUPER_RESOLUTION_RUNTIME_ROOT_INVALID' });
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
});
