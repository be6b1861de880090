/*
 * Each test puts run records into a temporary folder of its own and checks what the repository
 * reads back, writes and decides from them. Some records go in through `create`, others are
 * written or altered directly on disk, as damage or another hand would leave them. What a
 * repository has learnt of finished runs stays in its memory, so a second one opened over the same
 * folder knows only what the files tell.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { createComfyRunRepository } from './run-repository.ts';

const runId = '00000000-0000-4000-8000-000000000000';

test('a damaged or older record is read as far as it can be, and loses nothing when it is written', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const runs = createComfyRunRepository(root);
  t.after(runs.dispose);
  const folder = join(root, '.quillion', 'comfy-runs', 'film');
  const file = join(folder, `${runId}.json`);
  mkdirSync(folder, { recursive: true });

  const whole = { schemaVersion: 1, runId, projectId: 'film', status: 'running', outputs: [], updatedAt: 1 };
  const film = { nodeId: '9', kind: 'gifs', filename: 'a.mp4', subfolder: '', type: 'output' };
  // The text '0' must come back as NaN and not as 0, like the numbers that are missing. Strict
  // `deepEqual` takes NaN as equal to NaN.
  const lost = { start: Number.NaN, duration: Number.NaN, fps: Number.NaN };
  const cases: [stored: object, read: Partial<ComfyRunReceipt>][] = [
    [{ later: [1], executionSnapshot: { 9: { class_type: 'A', inputs: {}, _meta: 1 } } }, {}],
    [{ status: 'paused' }, { status: 'unknown' }],
    [
      { promptId: 3, endpoint: 'here', sourceReferences: {} },
      { promptId: undefined, endpoint: undefined },
    ],
    [{ outputs: null }, { outputs: [] }],
    // An older version didn't say what a file is.
    [{ outputs: [film, null] }, { outputs: [{ ...film, mediaType: 'video' }] }],
    // Results stand in the order of the outputs.
    [{ materializedOutputs: [null, { assetId: 'b' }] }, {}],
    // A region must not become a whole film, nor a use with an unknown LoRA one without.
    [
      { productExecutionSnapshot: { videoRegionMask: { start: '0' }, loras: [null], productId: 4 } },
      { productExecutionSnapshot: { videoRegionMask: lost, loras: [{}], productId: undefined } },
    ],
  ];
  for (const [damage, expected] of cases) {
    const stored = { ...whole, ...damage };
    writeFileSync(file, JSON.stringify(stored));
    const run = await runs.get('film', runId);
    // Laying the expected fields over the run must change nothing, so a case names only the fields
    // it is about. An expected `undefined` needs its key to be present too, as the strict
    // comparison tells it from a missing one.
    assert.deepEqual({ ...run, ...expected }, run);
    if (run.materializedOutputs) {
      // The null keeps its place with an empty `assetId`; if it were dropped, 'b' would move to
      // the first output.
      assert.deepEqual(
        run.materializedOutputs.map(({ assetId }) => assetId),
        ['', 'b'],
      );
    }
    assert.equal((await runs.list('film')).length, 1);
    // Fields that the change hands back untouched are taken from the stored record by
    // `withUnread`: 'paused' was read as 'unknown', yet the file must still say 'paused'.
    await runs.update('film', runId, (known) => ({ ...known, updatedAt: 2 }));
    assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { ...stored, updatedAt: 2 });
  }
  // Valid JSON, but no object: `get` throws, while `list` passes over the file.
  writeFileSync(file, '[]');
  await assert.rejects(runs.get('film', runId), /^Error: comfy_run_record_invalid$/);
  assert.deepEqual(await runs.list('film'), []);
});

test('no result comes to a node by itself because somebody else has written of it', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  // A new repository for each step works as after a restart, without the sets of finished and
  // settled runs that would let it skip the file.
  const open = () => {
    const runs = createComfyRunRepository(root);
    t.after(runs.dispose);
    return runs;
  };
  const output = { nodeId: '9', kind: 'images', filename: 'mine.png', subfolder: '', type: 'output' };
  const run = { schemaVersion: 1, runId, projectId: 'film', status: 'succeeded', sourceNodeId: 'fox' };
  const awaited = async () => (await open().listAwaited('film')).map(({ outputs }) => outputs[0]?.filename);
  await open().create('film', { ...run, outputs: [output] } as unknown as ComfyRunReceipt);
  await open().update('film', runId, (known) => ({ ...known, updatedAt: 2 }));
  assert.deepEqual(await awaited(), ['mine.png']);
  const file = join(root, '.quillion/comfy-runs/film', `${runId}.json`);
  // The edit goes past `signedJson`, so the record no longer counts as written here.
  writeFileSync(file, readFileSync(file, 'utf8').replace('mine.png', 'secret.png'));
  assert.deepEqual(await awaited(), []);
  // Nor once its record was written anew.
  await open().update('film', runId, (known) => ({ ...known, updatedAt: 3 }));
  // `update` carries `isOwn: false` along and writes without signing; a signature at this point
  // would make the foreign filename count as our own.
  assert.deepEqual(await awaited(), []);
  assert.equal((await open().list('film')).length, 1);
});

test('a project without runs is opened only when it may have left some under another id', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  let opened = 0;
  const runs = createComfyRunRepository(root, {
    projects: {
      projectDirectory: (projectId) => join(root, projectId),
      async listFormerProjectIds() {
        opened += 1;
        return ['former'];
      },
    },
  });
  t.after(runs.dispose);
  const looks = async () => {
    // The second look shows whether the first one's answer was remembered.
    const found = [await runs.listUnfinished('film'), await runs.listUnfinished('film')];
    return [found.map(({ length }) => length), opened];
  };
  assert.deepEqual(await looks(), [[0, 0], 0]);
  // A folder of runs whose project has no database may be one left behind. The ids are asked for
  // once; 'former' isn't among the folders, so the second look finds the same list and doesn't ask
  // again.
  mkdirSync(join(root, '.quillion', 'comfy-runs', 'deleted'), { recursive: true });
  assert.deepEqual(await looks(), [[0, 0], 1]);
  const run = { runId, projectId: 'former', status: 'queued' } as ComfyRunReceipt;
  await createComfyRunRepository(root).create('former', run);
  // The list of folders has changed, so the ids are asked for once more. The folder then becomes
  // that of 'film', and the second look stops at its existence.
  assert.deepEqual(await looks(), [[1, 1], 2]);
});

test('a graph is repeated when it has brought something or is about to, also before the last start', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-runs-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const before = createComfyRunRepository(root);
  const states = { made: 'succeeded', working: 'running', broken: 'failed' } as const;
  // Each key serves as the digest, and the index becomes the last digit of the run's id.
  for (const [index, [snapshotSha256, status]] of Object.entries(states).entries()) {
    const run = { runId: runId.replace(/0$/, String(index)), projectId: 'film', status, snapshotSha256 };
    await before.create('film', run as ComfyRunReceipt);
  }
  const runs = createComfyRunRepository(root);
  t.after(runs.dispose);
  const repeated: boolean[] = [];
  for (const digest of ['made', 'working', 'broken', 'new', 'new']) {
    repeated.push(await runs.isRepeated('film', digest));
  }
  // 'broken' failed and may go again. The first 'new' is noted as leaving, which makes the second
  // one a repetition although no record of it exists.
  assert.deepEqual(repeated, [true, true, false, false, true]);
});
