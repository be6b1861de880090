// Films are enlarged by the user's own program, over HTTP, unless the disk has no room for them.
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { installUpscaler, type UpscalerInstallation } from '../stand-ins/upscaler/upscaler-installation.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;
let installed: UpscalerInstallation;
/** A disk with little room, where this user may mount one. */
let disk: string;
let isSmall: boolean;

before(async () => {
  installed = installUpscaler();
  disk = mkdtempSync(join(tmpdir(), 'fabrio-disk-'));
  isSmall = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=12m', 'tmpfs', disk]).status === 0;
  host = await startTestMediaServer({ ...installed.env, TMPDIR: disk });
});
after(async () => {
  await host.server.stop();
  host.remove();
  if (isSmall) spawnSync('umount', [disk]);
  rmSync(disk, { recursive: true });
  installed.remove();
});

const settings = { processingEngine: 'local-vulkan', resolution: '1080p' };
const request = (source: object, more: object = {}) => ({
  ...source,
  actionId: 'video.nimbra-upscale',
  settings: { ...settings, ...more },
});
const enlarge = (source: object, more?: object): Promise<Answer> =>
  host.server.ask('/api/media/transform', request(source, more));

test('a film is enlarged with all its frames, by the reviewed program alone', async () => {
  const { source } = await host.imported(
    'video',
    host.media.film('small.mp4', { size: '90x160', seconds: 0.5 }),
  );
  const large = await enlarge(source);
  assert.ok(large.ok, large.error);
  const { width, height } = pixelsOf(large.outputPath);
  assert.deepEqual([width, height], [1080, 1920]);
  const counted = ['-count_frames', '-show_entries', 'stream=nb_read_frames', '-of', 'csv=p=0'];
  const framesOf = (file: string) =>
    execFileSync('ffprobe', ['-v', 'error', '-select_streams', 'v', ...counted, file], { encoding: 'utf8' });
  assert.equal(framesOf(large.outputPath), framesOf(join(host.media.folder, 'small.mp4')));

  const cases: [settings: object, error: string][] = [
    [{ resolution: '8K' }, 'VIDEO_SUPER_RESOLUTION_RESOLUTION_INVALID'],
    [{ tileSize: 16 }, 'VIDEO_SUPER_RESOLUTION_TILE_SIZE_INVALID'],
    [{ threadCounts: '5:1:1' }, 'VIDEO_SUPER_RESOLUTION_THREAD_COUNTS_INVALID'],
    [{ gpuId: '16' }, 'VIDEO_SUPER_RESOLUTION_GPU_ID_INVALID'],
    [{ runtimeRoot: 'here' }, 'VIDEO_SUPER_RESOLUTION_RUNTIME_ROOT_INVALID'],
    [{ processingEngine: 'comfy' }, 'VIDEO_SUPER_RESOLUTION_NODE_MODEL_REQUIRED'],
  ];
  for (const [more, error] of cases) assert.equal((await enlarge(source, more)).error, error);

  installed.hold();
  const { operation } = await host.server.ask('/api/media/transform/start', request(source));
  const named = { projectId: source.projectId, operationId: operation.operationId };
  await until(() => installed.starts().length >= 2, 'the second start');
  await host.server.ask('/api/media/transform/cancel', named);
  const status = async () => (await host.server.ask('/api/media/transform/status', named)).operation.status;
  await until(async () => (await status()) !== 'cancelling', 'its end');
  assert.equal(await status(), 'cancelled');
  assert.equal(isProcessAlive(installed.starts()[1]!), false);
  installed.hold(false);
});

test('without room for the large frames none is made, and the missing space is told', async (t) => {
  if (!isSmall) return t.skip('this user may mount no disk');
  const noise = ['-f', 'lavfi', '-i', 'color=gray:s=320x180:r=10:d=1,noise=alls=90:allf=t'];
  const { source } = await host.imported('video', host.media.make('noise.mp4', ...noise, '-crf', '10'));
  const starts = installed.starts().length;
  assert.match((await enlarge(source)).error, /^磁盘空间不足：视频超分还需要 \d+ MB 可用空间。$/);
  appendFileSync(installed.weights, '.');
  assert.equal((await enlarge(source)).error, 'VIDEO_SUPER_RESOLUTION_IDENTITY_MISMATCH');
  assert.equal(installed.starts().length, starts);
});
