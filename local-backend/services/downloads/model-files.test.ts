// The large file of a model comes into ComfyUI's folder, and goes on where it was broken off.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ModelProductConfiguration } from '../../../config/contracts/models/model-product.ts';
import { exampleRegistry } from '../../../config/contracts/models/registry/example-registry.ts';
import { REVISION, startModelHost } from '../../../stand-ins/model-host/model-host.ts';
import { createModelFileSource } from './model-files.ts';

/**
 * Drives one download through three lives against a local model host: stopped past its middle,
 * resumed to the end, then stopped at once and discarded. Before that, the same plan is asked
 * three times for its notice while memory and ComfyUI's presence change. The order matters, since
 * the resumed fetch lives on what the stopped one left in the temporary folder.
 */
const SIZE = 512 * 1024 ** 2 + 5;
const RANGE = 32 * 1024 ** 2;

test('a large file goes on where it was, and says before where its bytes are', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-model-files-'));
  const hash = createHash('sha256');
  // The content is zeros, hashed in blocks so that half a gigabyte is never held at once: 16 full
  // blocks, then one of 5 bytes. It has to match what the host serves below, or the digest check
  // would refuse the file.
  for (let left = SIZE; left > 0; left -= RANGE) hash.update(Buffer.alloc(Math.min(left, RANGE)));
  const path = '/owner/name/resolve/';
  const host = await startModelHost(
    {
      [`${path}${REVISION}/split/a.safetensors`]: {
        size: SIZE,
        read: (start, end) => Buffer.alloc(end - start),
      },
    },
    [{ id: 'owner/name', sha: REVISION }],
  );
  // Kept for the cleanup, which deletes the variable if it was unset: assigning undefined to an
  // environment variable would store the word "undefined".
  const endpoint = process.env.HF_ENDPOINT;
  process.env.HF_ENDPOINT = host.origin;
  t.after(() => {
    host.close();
    if (endpoint === undefined) delete process.env.HF_ENDPOINT;
    else process.env.HF_ENDPOINT = endpoint;
    rmSync(folder, { recursive: true, force: true });
  });
  const registry = exampleRegistry() as unknown as ModelProductConfiguration;
  // The digest stands only under `inspection`, and the path has no folder. So the place comes from
  // the first category that is known: '../..' is passed over and the file goes to
  // vae/a.safetensors.
  const file = {
    relativePath: 'a.safetensors',
    bytes: SIZE,
    runtimeCategories: ['../..', 'vae'],
    inspection: { format: 'safetensors', contentSha256: hash.digest('hex') },
    source: { repoId: 'owner/name', path: 'split/a.safetensors', license: { name: 'Apache-2.0' } },
  };
  const [product] = registry.products;
  const artifacts = registry.artifacts.map((each) =>
    each.id === product!.primaryArtifactId ? { ...each, files: [file] } : each,
  ) as ModelProductConfiguration['artifacts'];
  let hasComfy = true;
  let memory = SIZE;
  const source = createModelFileSource({
    readConfiguration: () => ({ ...registry, artifacts }),
    readModels: async () => [],
    folder: () => folder,
    onArrived: () => {},
    hasComfy: async () => hasComfy,
    // A getter, because the source reads `options.memory` anew for each plan. A plain value would
    // freeze what `memory` was at creation.
    get memory() {
      return memory;
    },
  });
  const step = async () => (await source.plan(product!.id))!.steps[0]!;
  const noticeCode = async () => (await source.plan(product!.id))!.notice?.code;
  // A model exactly as large as the memory brings no notice; one byte less does. Missing ComfyUI
  // goes before missing memory, as the third check shows with both true.
  assert.equal(await noticeCode(), undefined);
  memory = SIZE - 1;
  assert.equal(await noticeCode(), 'model_needs_memory');
  hasComfy = false;
  assert.equal(await noticeCode(), 'model_needs_comfy', 'nobody fetches gigabytes that nothing runs');

  const stop = new AbortController();
  const first = await step();
  assert.deepEqual(
    [first.name, first.heldBytes, first.license?.name],
    ['a.safetensors', undefined, 'Apache-2.0'],
  );
  host.behave({ pace: 64 * 1024 ** 2 });
  // Stops after more than 256 MiB were told, so parts are left on the disk and others are still to
  // come.
  await assert.rejects(first.fetch(stop.signal, (received) => received > SIZE / 2 && stop.abort()));
  host.behave({ pace: Number.POSITIVE_INFINITY });
  // Emptied so that the count below covers the second attempt alone.
  host.requests.length = 0;

  const second = await step();
  assert.ok(second.heldBytes! > SIZE / 4);
  await second.fetch(new AbortController().signal, () => {});
  const ranges = host.requests.filter(({ range }) => range).length / 2;
  // The whole file is 17 parts, the last of 5 bytes. Fewer than 17 proves that something was kept,
  // more than 0 that something was still lacking.
  assert.ok(ranges > 0 && ranges < Math.ceil(SIZE / RANGE), `${ranges} parts came again`);
  assert.equal(statSync(join(folder, 'vae', 'a.safetensors')).size, SIZE);
  assert.deepEqual(readdirSync(join(folder, 'vae')), ['a.safetensors']);
  assert.equal(existsSync(join(folder, 'checkpoints')), false);

  rmSync(join(folder, 'vae', 'a.safetensors'));
  const third = await step();
  const again = new AbortController();
  await assert.rejects(third.fetch(again.signal, () => again.abort()));
  await third.discard!();
  // Neither the partial file nor its record of ranges is left, though the folder itself stays.
  assert.deepEqual(readdirSync(join(folder, 'vae')), []);
});
