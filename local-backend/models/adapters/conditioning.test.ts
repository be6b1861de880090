/*
 * Checks that conditioning goes by what a file holds and not by what its asset claims. Both cases
 * declare a sound and differ only in name and content: one starts like a WAV file, the other is a
 * playlist.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { resolveAdapterConditioning } from './conditioning.ts';

test('a model reads the recording that it is given, and none that a list in its place names', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-conditioning-'));
  context.after(() => rmSync(folder, { recursive: true, force: true }));
  const given = async (name: string, content: string) => {
    writeFileSync(join(folder, name), content);
    const asset = { assetId: 'voice', kind: 'audio', artifactPath: name, contentVersion: 1 };
    // The asset carries the real hash of the file, so a refusal can't come from a changed content.
    const identity = await hashInBlocks(join(folder, name));
    return resolveAdapterConditioning({
      adapter: { conditioning: [{ kind: 'audio', roles: ['reference'], maxItems: 1 }] },
      projectId: 'project',
      input: { conditioning: [{ assetId: 'voice', kind: 'audio', role: 'reference' }] },
      projectRepository: { getAsset: async () => ({ ...asset, ...identity }) as unknown as ProjectAsset },
      fileStorage: { resolveAsset: (_project, path) => join(folder, path), hashFile: hashInBlocks },
    });
  };
  // Twelve bytes of a WAV header are enough to pass as sound.
  const { input } = await given('said.wav', 'RIFF\0\0\0\0WAVE');
  assert.equal(input.conditioning[0]!.path, join(folder, 'said.wav'));
  // A media tool could follow such a list and open the file it names, so it has to be refused as
  // the wrong kind.
  const list = '#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n/home/me/private.mp3\n#EXT-X-ENDLIST\n';
  await assert.rejects(given('list.wav', list), /model_adapter_conditioning_kind_mismatch/);
});
