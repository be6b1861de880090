/*
 * Sends two large outputs of a provider task through the import, with a store and a probe reduced
 * to the calls that it needs. The store notes the size of what reaches it, which shows that
 * nothing was refused or shortened on the way. The last check compares the request with the body
 * limit of its operation.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ASSET_FILES } from '../../../config/contracts/operations/assets.ts';
import { createGeneratedBytesImport } from './generated-bytes.ts';

test('what was paid for is stored however large it is, as it could be fetched', async (t) => {
  const project = mkdtempSync(join(tmpdir(), 'film-'));
  t.after(() => rmSync(project, { recursive: true }));
  const imported: number[] = [];
  const repository = {
    openProject: async () => ({ revision: 1, document: { nodes: [], edges: [] } }),
    // No asset is known yet, so both deliveries are settled as new.
    getAsset: async () => null,
    captureGeneratedOutputBasis: async () => ({}),
    async importGeneratedAsset(_: string, _basis: object, { byteSize }: { byteSize: number }) {
      imported.push(byteSize);
      return { ok: true, revision: 2 };
    },
  };
  const write = createGeneratedBytesImport(repository as never, {
    storage: { roots: () => ({ project }) } as never,
    mediaProbe: { inspect: async () => ({ extension: '.mp4', mimeType: 'video/mp4' }) as never },
  });
  // That is 125,829,120 bytes, far above the 25 MiB allowed without a task.
  const size = 120 * 1024 ** 2;
  const base64 = Buffer.alloc(size).toString('base64');
  // The task id raises the size limit; together with its source node it also gives the output a
  // receipt.
  const task = { providerId: 'p', modelId: 'm', providerTaskId: 't', providerTaskSourceNodeId: 'n' };
  const request = { projectId: 'film', canvasId: 'c', kind: 'video', ...task, base64 };
  assert.equal((await write(request)).ok, true);
  // A workflow may enlarge a picture beyond what any model paints, and gives out sounds as they are.
  const picture = { ...request, kind: 'image', base64: Buffer.alloc(size / 4).toString('base64') };
  // A quarter is 30 MiB, still above the lower limit.
  assert.equal((await write(picture)).ok, true);
  assert.deepEqual(imported, [size, size / 4]);
  // In base64 the video alone takes 167,772,160 characters, so the body limit must lie above that.
  const { maxBodyBytes } = ASSET_FILES.projectMaterializeGeneratedBytes;
  assert.ok(maxBodyBytes! > JSON.stringify(request).length, 'it reaches the server');
});
