// Things are followed through a video, over HTTP: effects stay on them, and other programs get their places.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { sha256 } from '../local-backend/files/catalog-files.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { type CountedPython, countedPython } from '../stand-ins/workers/counted-python.ts';
import { type ImportedMedia, startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;
let tracker: CountedPython;

before(async () => {
  tracker = countedPython();
  host = await startTestMediaServer({ FABRIO_VIDEO_TRACKING_PYTHON: tracker.python });
});
after(async () => {
  await host.server.stop();
  host.remove();
  tracker.remove();
});

const transform = (source: object, actionId: string, settings: object = {}): Promise<Answer> =>
  host.server.ask('/api/media/transform', { ...source, actionId, settings });

/** A picture of 80 × 60 that goes 40 pixels to the right in each of two seconds, from 40 on. */
function movingPicture(): string {
  const ground = ['-f', 'lavfi', '-i', 'color=gray:s=320x180:r=10:d=2'];
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=80x60:r=1:d=2,trim=end_frame=1,loop=-1:1,fps=10'];
  const sound = ['-f', 'lavfi', '-i', 'sine=440:d=2', '-c:a', 'pcm_s16le'];
  const moved = [
    '-filter_complex',
    "[0][1]overlay=x='40+40*t':y=60:shortest=1[v]",
    '-map',
    '[v]',
    '-map',
    '2:a',
  ];
  return host.media.make('moving.mov', ...ground, ...picture, ...sound, ...moved, '-t', '2');
}

const at = (left: number, top: number, width: number, height: number) =>
  [
    [left, top],
    [left + width, top],
    [left + width, top + height],
    [left, top + height],
  ].map(([x, y]) => [x! / 320, y! / 180]);

const recipeOf = (layer: object, more: object = {}) => ({
  version: 1,
  targets: [
    {
      id: 'sign',
      label: 'A & B',
      mode: 'plane',
      keyframes: [{ time: 0, quad: at(40, 60, 80, 60) }],
      layers: [layer],
    },
  ],
  ...more,
});
const red = { type: 'mask', color: '#ff0000' };

async function withSubtitles({ source }: ImportedMedia): Promise<{ assetId: string; sourceNodeId: string }> {
  const lines = join(host.media.folder, 'lines.srt');
  writeFileSync(lines, '1\n00:00:00,000 --> 00:00:02,000\n██\n');
  const { assetId: subtitleAssetId } = await host.imported('file', lines);
  const settings = { subtitleAssetId, subtitleRenderMode: 'editable' };
  const { assetId, nodeId, error } = await transform(source, 'video.subtitle-generate', settings);
  assert.ok(assetId, error);
  return { ...source, assetId, sourceNodeId: nodeId };
}

test('an effect stays on what moves, and its places go to other programs', async () => {
  const film = await host.imported('video', movingPicture());
  const source = await withSubtitles(film);
  const tracked = await transform(source, 'video.track-composite', { trackingRecipe: recipeOf(red) });
  assert.ok(tracked.ok, tracked.error);
  const frame = pixelsOf(tracked.outputPath, 1.85);
  const isRed = (x: number, y: number) => frame.at(x, y)[0]! > 200 && frame.at(x, y)[1]! < 60;
  assert.deepEqual(
    [isRed(124, 70), isRed(182, 110), isRed(100, 90), isRed(205, 90)],
    [true, true, false, false],
  );
  const trace = JSON.parse(readFileSync(tracked.outputs[1].outputPath, 'utf8'));
  assert.equal(trace.frames.length, 20);
  const [left] = trace.frames[19].targets[0].quad[0];
  assert.ok(Math.abs(left * 320 - 116) < 2, `${left * 320}`);

  const result = { ...source, assetId: tracked.assetId, sourceNodeId: tracked.nodeId };
  const starts = tracker.starts();
  const exported = (trackingExportFormat?: string) =>
    transform(result, 'video.tracking-export', { ...(trackingExportFormat && { trackingExportFormat }) });
  const pins = await exported('ae-corner-pin');
  assert.ok(pins.ok, pins.error);
  const text = readFileSync(pins.outputPath, 'utf8');
  const blocks = text.split('\n\n').filter((block) => block.startsWith('Effects\tADBE Corner Pin #1'));
  assert.deepEqual(
    blocks.map((block) => block.split('\n').length),
    [22, 22, 22, 22],
  );
  assert.match(blocks[2]!, /Pin-0003\n.*\n\t0\t40\t120$/m);
  const chinese = readFileSync((await exported()).outputPath, 'utf8');
  assert.match(
    chinese,
    /Effects\t边角定位 #1\t左上 #2\r\n\tFrame\tX pixels\tY pixels\t\r\n\t0\t40\t60\t\r\n/,
  );
  const shapes = readFileSync((await exported('mocha-sfx')).outputPath, 'utf8');
  assert.match(
    shapes,
    /label="A &amp; B".*<Key frame="0"><Path closed="True"><Point weight="1.0">\(-0.66666667, 0.16666667\)/,
  );
  const whole = await exported('json');
  assert.equal(readFileSync(whole.outputPath, 'utf8'), readFileSync(tracked.outputs[1].outputPath, 'utf8'));
  assert.equal(tracker.starts(), starts, 'nothing is followed again');
  assert.match(
    (await transform(source, 'video.tracking-export')).error,
    /^请在已完成跟踪与局部合成的视频节点上导出/,
  );
});

test('a saved recipe belongs to its video, and the camera can go with an object', async () => {
  const { source, path: film } = await host.imported('video', movingPicture());
  const saved = async (name: string, sourceSha256?: string) => {
    const path = join(host.media.folder, name);
    const motion = { mode: 'follow', targetId: 'sign', zoom: 1, aspect: '1:1' };
    writeFileSync(
      path,
      JSON.stringify({ recipe: recipeOf({ type: 'blur', amount: 3 }, { motion, sourceSha256 }) }),
    );
    return { trackingRecipeAssetId: (await host.imported('file', path)).assetId };
  };
  const track = (settings: object) => transform(source, 'video.track-composite', settings);
  const followed = await track(await saved('own.json', sha256(readFileSync(film))));
  assert.ok(followed.ok, followed.error);
  const { width, height } = pixelsOf(followed.outputPath);
  assert.deepEqual([width, height], [180, 180]);
  assert.match((await track(await saved('free.json'))).error, /^引用的跟踪方案必须绑定原视频 SHA256。$/);
  assert.match((await track(await saved('other.json', '0'.repeat(64)))).error, /^跟踪方案对应的原视频已改变/);
});

test('what is lost ends the work with the moment where it was lost, or is hidden', async () => {
  const grey = await host.imported(
    'video',
    host.media.make('grey.mp4', '-f', 'lavfi', '-i', 'color=gray:s=320x180:r=10:d=1'),
  );
  const track = (more: object) =>
    transform(grey.source, 'video.track-composite', { trackingRecipe: recipeOf(red, more) });
  assert.match((await track({})).error, /^视频跟踪处理失败：CPU: 在 0.10 秒跟丢“A & B”/);
  const hidden = await track({ lostPolicy: 'hide' });
  assert.ok(hidden.ok, hidden.error);
  assert.ok(pixelsOf(hidden.outputPath, 0.5).at(80, 90)[1]! > 100);
});
