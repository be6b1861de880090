// What is known of ComfyUI without starting it: its nodes, and its model files.
import assert from 'node:assert/strict';
import { mkdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { copyComfyFolder } from '../../stand-ins/comfy/comfy-folder.ts';
import type { RuntimeState } from '../runtime/runtime-state-store.ts';
import { createComfyPrewarm, type PrewarmCollaborators } from './comfy-prewarm.ts';
import { staticModelPresent } from './model-file-presence.ts';
import { captureComfySchema, readComfySchemaCache, runtimeSchemaIdentity } from './node-catalogue-cache.ts';

const { root, remove } = copyComfyFolder();
// The tests share this one folder, so it goes only after the last of them.
after(remove);

test('the nodes of a ComfyUI are kept for the very process that told of them', async () => {
  const state = (generation: number): RuntimeState => ({
    name: 'comfyui',
    ownership: 'managed',
    status: 'ready',
    generation,
    restartCount: 0,
    pid: 7,
    port: 18188,
    updatedAt: 0,
    providers: { runtimeProfile: { id: 'a', manifestSha256: 'b', coreRoot: join(root, 'ComfyUI') } },
  });
  // The identity and the fake fetch read `generation` and `nodes` at each call, so assigning to
  // them later changes what the next capture sees.
  let generation = 1;
  let nodes: object = { KSampler: {} };
  const origin = 'http://127.0.0.1:18188';
  const getRuntimeIdentity = () => runtimeSchemaIdentity(state(generation));
  const fetchNodes = (async () => Response.json(nodes)) as typeof fetch;
  const capture = (more = {}) =>
    captureComfySchema({ projectRoot: root, origin, getRuntimeIdentity, fetch: fetchNodes, ...more });
  assert.equal((await capture()).nodeCount, 1);
  const read = (runtimeIdentity?: object) => readComfySchemaCache(root, { origin, runtimeIdentity });
  assert.deepEqual((await read(getRuntimeIdentity()))?.objectInfo, nodes);
  // An identity that names only profile, manifest and root is enough to find the entry, whereas
  // one from another generation of the process, as in the next line, is not.
  assert.ok(await read({ profileId: 'a', manifestSha256: 'b', managedRoot: root }));
  assert.equal(await read(runtimeSchemaIdentity(state(2))), undefined);
  assert.ok(await read());

  // The process is replaced while its answer is under way: the generation goes from 1 to 2 between
  // the two looks at the identity, so nobody could say which process the nodes belong to.
  const restarts = (async () => {
    generation += 1;
    return Response.json(nodes);
  }) as typeof fetch;
  await assert.rejects(capture({ fetch: restarts }), /COMFY_SCHEMA_RUNTIME_CHANGED/);
  nodes = {};
  await assert.rejects(capture(), /comfy_object_info_invalid/);
  // Another name for the same host, a trailing slash and another scheme are each refused, although
  // the first two would reach the same server.
  for (const other of ['http://localhost:18188', `${origin}/`, 'https://127.0.0.1:18188']) {
    await assert.rejects(capture({ origin: other }), /COMFY_ORIGIN_LOOPBACK_REQUIRED/);
  }
  // The failed captures above have left the first entry in place.
  assert.equal((await read())?.nodeCount, 1);
});

test('a model file is looked for where the run will find it', async () => {
  const models = join(root, 'ComfyUI', 'models');
  // The fourth folder down is still searched and the fifth is not, which the first two cases below
  // rely on.
  mkdirSync(join(models, 'a', 'b', 'c', 'd', 'e'), { recursive: true });
  writeFileSync(join(models, 'a', 'b', 'c', 'd', 'MODEL.safetensors'), '');
  writeFileSync(join(models, 'a', 'b', 'c', 'd', 'e', 'deep.safetensors'), '');
  // A link that leads nowhere; its name alone makes the model count as present.
  symlinkSync('nowhere', join(models, 'linked.safetensors'));
  const filePath = join(root, 'weight');
  writeFileSync(filePath, 'weight');
  // Builds the execution of a run that names its own file for the model.
  const ofRun = (file: object) => ({
    artifacts: [{ files: [{ runtimeName: 'model.safetensors', ...file }] }],
  });
  // In the first case neither the folder `sub` nor the case of the letters matters:
  // `MODEL.safetensors` is found under `a/b/c/d`. In the sixth, a file whose real path differs
  // from the recorded one counts as absent, even though the models folder holds one of that name.
  // So what the run names is not made up for by a search.
  const cases: [name: string, execution: object | undefined, isThere: boolean][] = [
    ['sub\\model.safetensors', undefined, true],
    ['deep.safetensors', undefined, false],
    ['linked.safetensors', undefined, true],
    [' ', undefined, false],
    ['model.safetensors', ofRun({ filePath, realPath: realpathSync(filePath) }), true],
    ['model.safetensors', ofRun({ filePath, realPath: models }), false],
    ['model.safetensors', ofRun({ filePath: 'weight' }), true],
  ];
  for (const [name, execution, isThere] of cases) {
    assert.equal(await staticModelPresent(root, name, execution), isThere, name);
  }
  // The file still exists but is empty now, which is not enough for a file that a run names. The
  // empty files in the models folder did pass.
  writeFileSync(filePath, '');
  assert.equal(await staticModelPresent(root, 'model.safetensors', ofRun({ filePath })), false);
  rmSync(filePath);
});

test('only the ComfyUI that the user has chosen is started ahead of time', async () => {
  const policies: Record<string, object> = {
    a: { runtimePolicy: { disablePinnedMemoryOnWindowsRocm: true } },
    b: { runtimePolicy: { disablePinnedMemoryOnWindowsRocm: false } },
    c: { runtimeSelection: {} },
  };
  const localComfyUrl = 'http://127.0.0.1:18188';
  // The last collaborator hands back what it was asked to start, so a case can compare the launch
  // request itself. `change` comes last and replaces single collaborators.
  const prewarm = (change: Partial<PrewarmCollaborators>, request = {}) =>
    createComfyPrewarm({
      isDesktopServer: true,
      readConnection: () => ({ inferenceServiceMode: 'local-comfyui', localComfyUrl }),
      managedRoot: () => root,
      launchArgs: () => '--lowvram',
      executionProfile: (id) => policies[id],
      prewarm: async (started) => started,
      ...change,
    })(request);
  const external = { inferenceServiceMode: 'local-comfyui', localComfyUrl: 'http://127.0.0.1:8188' };
  // Products `c` and `x` have no runtime policy between them, so there is nothing to prepare; `a`
  // and `b` demand opposite settings for one process. The last case shows that naming a product
  // gets through even where the server isn't the desktop's, and that its policy reaches the
  // launch.
  const cases: [change: Partial<PrewarmCollaborators>, request: object, answer: unknown][] = [
    [{ isDesktopServer: false }, {}, { skipped: 'NOT_DESKTOP_LIFECYCLE' }],
    [{ readConnection: () => external }, {}, { skipped: 'NOT_MANAGED_COMFY_CONNECTION' }],
    [{ managedRoot: () => '' }, {}, { skipped: 'COMFY_MANAGED_ROOT_REQUIRED' }],
    [{}, { productIds: ['c', 'x'] }, { skipped: 'COMFY_PRODUCT_PREPARATION_NOT_APPLICABLE' }],
    [{}, { productIds: ['a', 'b'] }, { skipped: 'COMFY_PREPARATION_POLICY_CONFLICT' }],
    [
      { isDesktopServer: false },
      { productId: 'a' },
      { managedRoot: root, launchArgs: '--lowvram', disablePinnedMemoryOnWindowsRocm: true },
    ],
  ];
  for (const [change, request, answer] of cases) assert.deepEqual(await prewarm(change, request), answer);
  // Seventeen entries are refused although they all name the same product, so repeats count
  // towards the limit.
  await assert.rejects(prewarm({}, { productIds: Array(17).fill('a') }), /SELECTION_INVALID/);
});
