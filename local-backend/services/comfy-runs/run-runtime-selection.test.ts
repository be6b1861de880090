/*
 * Checks which ComfyUI folder the runtime selection settles on and which folders it will start
 * again for a recorded run. The first case uses real files in a temporary folder; the second uses
 * plain path strings within a test home. Both go through resolveStoredManagedRoot, which also
 * notes the folder it returns as one of the user's own.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { configuredManagedRoot } from '../../comfy/comfy-settings-files.ts';
import { writeManagedRoot } from '../../comfy/settings/launch-settings.ts';
import { openTestHome } from '../../files/test-home.ts';
import { createComfyRunRuntimeSelection } from './run-runtime-selection.ts';

test('the folder into which a portable ComfyUI was unpacked stands for that ComfyUI', async (t) => {
  // The real path is taken because the temporary folder may be a symbolic link and the paths are
  // compared as text below.
  const unpacked = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-unpacked-')));
  t.after(() => rmSync(unpacked, { recursive: true, force: true }));
  const portable = join(unpacked, 'ComfyUI_windows_portable');
  for (const file of ['python_embeded/python.exe', 'ComfyUI/main.py']) {
    mkdirSync(dirname(join(portable, file)), { recursive: true });
    writeFileSync(join(portable, file), '');
  }
  const rootFor = (root: string) =>
    createComfyRunRuntimeSelection({
      getManagedRoot: () => root,
      getLaunchArgs: () => '',
    }).resolveStoredManagedRoot();
  assert.deepEqual(
    [await rootFor(unpacked), await rootFor(portable), await rootFor('/nowhere')],
    [portable, portable, '/nowhere'],
  );
  // What is written is the outer folder, yet what is read back must be the portable folder inside
  // it.
  writeManagedRoot(unpacked, unpacked);
  assert.equal(configuredManagedRoot(unpacked), portable);
});

test('the record of a run that came with somebody else’s projects has no program of his started', async () => {
  using _ = openTestHome();
  const getManagedRoot = () => '/own/ComfyUI';
  const selection = createComfyRunRuntimeSelection({ getManagedRoot, getLaunchArgs: () => '' });
  const started = (managedRuntimeRoot: string) => selection.savedRuntimeOptions({ managedRuntimeRoot });
  // Needed for its side effect: it notes /own/ComfyUI. Without it the last assertion would get an
  // empty object, as an unnoted folder is treated like none.
  await selection.resolveStoredManagedRoot();
  assert.deepEqual(started('/proc/self/cwd/theirs'), {});
  assert.deepEqual(started('/own/ComfyUI'), { managedRoot: '/own/ComfyUI', enforceRoot: true });
});
