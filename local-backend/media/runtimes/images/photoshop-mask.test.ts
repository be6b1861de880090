/*
 * Drives the mask runtime against a simulated Photoshop, with a runner in place of PowerShell that
 * decodes the command and runs the prepared script. One test goes through a good mask, a second
 * try in the same folder, a Photoshop that can't be switched to its device mode, and another
 * platform. The steps share one simulated application, so their order matters: its state is
 * checked after the first mask, before it is fixed.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startPhotoshop } from '../../../../stand-ins/photoshop/photoshop.ts';
import { pixelsOf } from '../../recipes/test-recipe.ts';
import { createTestMedia } from '../../test-media.ts';
import type { MaskRequest } from './operation-adapter.ts';
import { createPhotoshopMaskRuntime, type RunPowerShell } from './photoshop-mask.ts';

test('Photoshop selects the subject on this machine, once for each work folder', async (t) => {
  const media = createTestMedia(t);
  const source = media.picture('a.png', 'color=red:s=64x32');
  const photoshop = startPhotoshop();
  const run: RunPowerShell = async (_command, args, { env }) => {
    // The command is the last argument, in base64 over UTF-16LE, as PowerShell's EncodedCommand
    // wants it.
    const command = Buffer.from(args.at(-1)!, 'base64').toString('utf16le');
    assert.match(command, /DoJavaScriptFile\(\$env:FABRIO_PS_MASK_SCRIPT\)/);
    return { stdout: photoshop.run(env.FABRIO_PS_MASK_SCRIPT!) };
  };
  const application = { id: 'photoshop', available: true, executablePath: 'C:\\Photoshop.exe' };
  const hostApplications = { discover: async () => ({ applications: [application] }) as never };
  const runtime = createPhotoshopMaskRuntime({ hostApplications, platform: 'win32', run });
  const request = (workDir: string) => {
    const dimensions = { width: 64, height: 32 };
    // Any other output path would be refused before the script is written.
    return { source, dimensions, workDir, output: join(workDir, 'selection-alpha.png') } as MaskRequest;
  };
  const folder = () => mkdtempSync(join(media.folder, 'run-'));

  const workDir = folder();
  const { path, method } = await runtime.prepareMask!(request(workDir));
  const pixels = pixelsOf(path);
  // One point must be inside the selection and one outside it: a mask that is all opaque or all
  // clear would fail here.
  assert.deepEqual(
    [method, pixels.at(10, 10)[3], pixels.at(50, 10)[3]],
    ['photoshop-select-subject', 255, 0],
  );
  assert.deepEqual([photoshop.open, photoshop.mode], [0, 'imageProcessingModeCloud'], 'all is as it was');
  // The job script of the first run still lies in this folder, and it is written only where there
  // is none.
  await assert.rejects(runtime.prepareMask!(request(workDir)), { code: 'EEXIST' });

  photoshop.isFixed = true;
  // A new folder is needed, or the leftover script would fail the call before Photoshop is asked.
  await assert.rejects(runtime.prepareMask!(request(folder())), {
    message: 'PHOTOSHOP_DEVICE_PROCESSING_REQUIRED',
  });
  const elsewhere = createPhotoshopMaskRuntime({ hostApplications, platform: 'linux', run });
  assert.deepEqual(await elsewhere.describe({} as never), { available: false, runtimeVerified: false });
});
