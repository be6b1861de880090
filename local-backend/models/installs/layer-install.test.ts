// The runtime that takes pictures apart is downloaded code: only what has the pinned digests is ever installed or run.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { copyComfyFolder } from '../../../stand-ins/comfy/comfy-folder.ts';
import { hostedBytes, REVISION, startModelHost } from '../../../stand-ins/model-host/model-host.ts';
import type { LayerRecipe } from '../../inference/reviewed-recipes.ts';
import { createPinnedDownload } from '../sources/pinned-download.ts';
import { installReviewedLayerModel } from './layer-install.ts';

/**
 * Runs the installer against a local host, with a tiny wheel and a copied ComfyUI folder. The
 * steps share that one folder and depend on their order: each failing attempt has one more
 * condition met than the last, until an installation succeeds. After that a repeat must find
 * everything in place, and a damaged weight must be refused.
 */
const WHEEL = 'tiny-1-py3-none-any.whl';
const MAKE_WHEEL = `import sys, zipfile
with zipfile.ZipFile(sys.argv[1], "w") as wheel:
    wheel.writestr("tiny.py", "")
    wheel.writestr("tiny-1.dist-info/METADATA", "Metadata-Version: 2.1\\nName: tiny\\nVersion: 1\\n")
    wheel.writestr("tiny-1.dist-info/WHEEL", "Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n")
    wheel.writestr("tiny-1.dist-info/RECORD", "")
`;
/**
 * Stands for the real worker in its check. It fails if the package cannot be imported, and its
 * exit status is 0 only when the source file holds "see", since False exits as 0 and True as 1.
 */
const WORKER = `import sys
_, check, source, packages = sys.argv
sys.path.append(packages)
import tiny
sys.exit(open(source + "/lib/see.py").read() != "see")
`;
const digest = (bytes: string | Buffer) => createHash('sha256').update(bytes).digest('hex');
/**
 * The length of the text equals its bytes only for ASCII, which all the texts here are.
 */
const pinned = (name: string, text: string) => ({ name, bytes: text.length, sha256: digest(text) });

test('a layer runtime counts as installed once every part of it was proven', async (t) => {
  const comfy = copyComfyFolder();
  const { root } = comfy;
  const write = (path: string, content: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  };
  const parts = `/some/parts/resolve/${REVISION}`;
  const host = await startModelHost({
    [`${parts}/model_index.json`]: hostedBytes(Buffer.from('{}')),
    [`${parts}/unet/a b.bin`]: hostedBytes(Buffer.from('weight')),
    '/code/resolve/lib/see.py': hostedBytes(Buffer.from('see')),
  });
  const before = { ...process.env };
  // Lets pip look for packages only in the root folder, where the wheel is written below, so the
  // test needs no package index.
  Object.assign(process.env, { HF_ENDPOINT: host.origin, PIP_NO_INDEX: '1', PIP_FIND_LINKS: root });
  // The environment belongs to the whole process, so it is put back even when an assertion fails.
  t.after(() => {
    process.env = before;
    host.close();
    comfy.remove();
  });
  execFileSync('python3', ['-c', MAKE_WHEEL, join(root, WHEEL)]);
  const require = (sha256: string) =>
    write('config/see-through-requirements.txt', `tiny==1 --hash=sha256:${sha256}\n`);

  const recipe = {
    id: 'see-through',
    sourceRevision: 'r1',
    packageParts: [
      {
        repoId: 'some/parts',
        revision: REVISION,
        files: [pinned('model_index.json', '{}'), pinned('unet/a b.bin', 'weight')],
      },
    ],
    runtime: {
      id: 'layers',
      kind: 'image-layer-python',
      platform: process.platform,
      arch: process.arch,
      sourceBase: `${host.origin}/code/resolve/`,
      sourceFiles: [pinned('lib/see.py', 'see')],
    },
  } as unknown as LayerRecipe;
  const own = join(root, 'own-models');
  const install = () =>
    installReviewedLayerModel(recipe, {
      download: createPinnedDownload(fetch),
      managedRoot: root,
      modelRoots: [own],
      configRoot: join(root, 'config'),
      resourceRoot: root,
    });
  const receipt = join(root, 'ComfyUI/models/.fabrio/see-through/installation.json');

  // Neither the worker nor the list of requirements exists yet.
  await assert.rejects(install(), { code: 'SEE_THROUGH_RUNTIME_REQUIRED' });
  write('workers/image-processing/see_through.py', 'raise SystemExit("not today")');
  // A list without any digest counts as no list, so the error stays the same although the worker
  // is there now.
  write('config/see-through-requirements.txt', 'tiny==1\n');
  await assert.rejects(install(), { code: 'SEE_THROUGH_RUNTIME_REQUIRED' });
  // The digest is well formed but belongs to other bytes, so the installer gets as far as pip,
  // which refuses the wheel.
  require(digest('another wheel'));
  await assert.rejects(install(), { code: 'MODEL_INSTALL_TOOL_FAILED' });
  // With the right digest pip succeeds, and the worker's check is what fails. Its message has to
  // reach the values of the error.
  require(digest(readFileSync(join(root, WHEEL))));
  await assert.rejects(install(), (error: Error & { values: object }) =>
    /not today/.test(JSON.stringify(error.values)),
  );
  // No failed attempt may leave a receipt.
  assert.ok(!existsSync(receipt));
  // The weights are requested only after the check of the runtime, so none of these attempts may
  // have asked for them.
  assert.ok(!host.requests.some(({ url }) => url.startsWith('/some/parts')));

  write('workers/image-processing/see_through.py', WORKER);
  // Where an earlier attempt was killed.
  write('ComfyUI/models/.fabrio/see-through/site-packages/tiny.py', 'half = (');
  // An index file in the user's own folder is enough for the installer to choose that folder and
  // add only the missing weight.
  write(`own-models/some--parts/${REVISION}/model_index.json`, '{}');
  // Succeeds only if pip replaces the half-written module, since "half = (" is a syntax error on
  // import.
  const installed = await install();
  const folder = join(own, 'some--parts', REVISION);
  assert.deepEqual([installed.status, installed.path], ['downloaded', folder]);
  assert.equal(readFileSync(join(folder, 'unet', 'a b.bin'), 'utf8'), 'weight');
  assert.deepEqual(JSON.parse(readFileSync(receipt, 'utf8')).paths, [folder]);
  // The number of requests must not change, which shows that the second call downloads nothing
  // from the host.
  const { length } = host.requests;
  assert.equal((await install()).status, 'already-present');
  assert.equal(host.requests.length, length);
  // Five bytes where six are pinned. The installation no longer counts as present, and the file is
  // refused instead of being overwritten.
  writeFileSync(join(folder, 'unet', 'a b.bin'), 'short');
  await assert.rejects(install(), { code: 'MODEL_SOURCE_EXISTING_FILE_INVALID' });
});
