// Drawings become films, over HTTP: drawn once, saved beside the drawing, and not lost when saving fails.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { lockWrites } from '../local-backend/files/test-write-lock.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { type CountedPython, countedPython } from '../stand-ins/workers/counted-python.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

/**
 * One server and one project serve all tests of this file, so what a test saves is there for the
 * next.
 */
let host: TestMediaServer;
/**
 * Stands in the place of the server's Python and counts its starts, which shows whether something
 * was drawn again.
 */
let artist: CountedPython;
const projectId = 'drawings';
/**
 * The members common to the requests; a test adds its settings and may replace a member.
 */
const drawing = { projectId, sourceNodeId: 'drawing', actionId: 'video.draw-animation' };

before(async () => {
  artist = countedPython();
  host = await startTestMediaServer({ FABRIO_DRAWING_PYTHON: artist.python });
  const node = (id: string, customNodeTypeId: string) => ({
    id,
    type: 'file',
    position: { x: 0, y: 0 },
    data: { status: 'missing', customNodeTypeId },
  });
  // The second card is of another type, for the case in which the source is no drawing.
  const nodes = [node('drawing', 'builtin-drawing-animation'), node('other', 'something-else')];
  await host.server.ask('/api/projects', { projectId, initialDocument: { nodes, edges: [] } });
});
// The server goes first, as it may still use the folders that are then removed.
after(async () => {
  await host.server.stop();
  host.remove();
  artist.remove();
});

/**
 * `more` is spread after `drawing`, so it can name another source card.
 */
const exported = (settings: object, more: object = {}): Promise<Answer> =>
  host.server.ask('/api/media/transform', { ...drawing, ...more, settings });

const still = { x: 160, y: 90, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
const box = { name: '', type: 'rect', width: 80, height: 40, color: '#cc3322' };
/**
 * The box moves in a straight line from x 160 to x 280 over the whole duration, at 24 frames a
 * second. `more` is spread last and can replace any member, `layers` included.
 */
const sceneOf = (duration: number, more: object = {}) => ({
  version: 1,
  width: 320,
  height: 180,
  fps: 24,
  duration,
  background: '#ffffff',
  layers: [
    {
      id: 'box',
      ...box,
      keyframes: [
        { time: 0, ...still },
        { time: duration, ...still, x: 280 },
      ],
    },
  ],
  ...more,
});
/**
 * The cue gives the film a sound, which the first test looks for as an aac stream.
 */
const scene = sceneOf(3, { cues: [{ kind: 'chime', time: 1, gain: 1 }] });

/**
 * Gives one line for each stream, such as 'h264,yuv420p,72'. With `-count_frames` the frames are
 * really decoded and counted, not taken from the file's header. Sound has no pixel format, so its
 * line goes straight from codec to count.
 */
function streams(file: string): string[] {
  const shown = 'stream=codec_name,pix_fmt,nb_read_frames';
  const args = ['-v', 'error', '-count_frames', '-show_entries', shown, '-of', 'csv=p=0', file];
  return execFileSync('ffprobe', args, { encoding: 'utf8' }).trim().split('\n');
}

test('a drawing of three seconds is a film of 72 frames, or a transparent one', async () => {
  const film = await exported({ scene });
  assert.ok(film.ok, film.error);
  assert.deepEqual(
    film.outputs.map(({ role }: Answer) => role),
    ['drawing-animation', 'drawing-scene'],
  );
  // Three seconds at 24 frames a second make 72.
  const [picture, sound] = streams(film.outputPath);
  assert.equal(picture, 'h264,yuv420p,72');
  assert.match(sound!, /^aac,/);
  const { at } = pixelsOf(film.outputPath, 2.9);
  // At 2.9 seconds x has reached 160 + 120 × 2.9 / 3 = 276. Green, at index 1, is 51 in the box's
  // #cc3322 and 255 in the white behind it, so the two limits tell box from background.
  assert.ok(at(275, 90)[1]! < 100 && at(160, 90)[1]! > 240, 'it has moved');
  assert.equal(JSON.parse(readFileSync(film.outputs[1].outputPath, 'utf8')).layers[0].id, 'box');
  const { document } = await host.server.ask(`/api/projects/${projectId}`);
  // Two cards came with the project and the film adds one. The count holds only while this is the
  // first export of the file, since later tests save films too.
  assert.equal(document.nodes.length, 3, 'only the film has a card');

  // 0.1 seconds would be 2.4 frames; the film has 3, so a part of a frame counts as a whole one.
  const clear = await exported({ scene: sceneOf(0.1), format: 'mov-alpha' });
  assert.ok(clear.ok, clear.error);
  assert.match(streams(clear.outputPath).join(), /^prores,yuva444p\d+le,3$/);
  const shown = pixelsOf(clear.outputPath);
  // The corner is fully transparent although the scene has a white background: this format leaves
  // the background out.
  assert.deepEqual([shown.at(5, 5)[3], shown.at(160, 90)[3]], [0, 255]);
});

test('a film that could not be saved is saved by the same request, without drawing it again', async () => {
  const settings = { scene: sceneOf(0.5) };
  const { projectDirectory } = await host.server.ask(`/api/projects/${projectId}/diagnostics`);
  const assets = join(projectDirectory, 'assets');
  const before = artist.starts();
  lockWrites(assets, true);
  // The lock is taken off even when the request rejects, or the next export and the clean-up would
  // meet it.
  const unsaved = await exported(settings).finally(() => lockWrites(assets, false));
  assert.ok(unsaved.error);
  const saved = await exported(settings);
  assert.ok(saved.ok, saved.error);
  // Two requests, one start: the film drawn for the first was kept and found by the second, which
  // had the same settings.
  assert.equal(artist.starts() - before, 1);
});

test('one export of a drawing runs at a time, and ends with its request', async () => {
  // 60 seconds in full size are 1,440 large frames, so the export is still running when the second
  // request comes.
  const long = { scene: sceneOf(60, { width: 1920, height: 1080, paper: 'warm-grain' }) };
  const { operation } = await host.server.ask('/api/media/transform/start', { ...drawing, settings: long });
  const named = { projectId, operationId: operation.operationId };
  const status = async () => (await host.server.ask('/api/media/transform/status', named)).operation;
  // Waits until the drawing is under way, so that the refusal and the cancelling meet a running
  // export.
  await until(async () => (await status()).progress >= 9, 'its progress');
  assert.equal((await exported(long)).error, '该动画正在导出，请等待原任务结束。');
  await host.server.ask('/api/media/transform/cancel', named);
  // Cancelling takes time, so the end is waited for. This also keeps the export from running on
  // into the next test.
  await until(async () => (await status()).status !== 'cancelling', 'its end');
  assert.equal((await status()).status, 'cancelled');
});

test('what is no drawing, or none that can be drawn, is refused', async () => {
  const large = { ...box, width: 1920, height: 1080, keyframes: [{ time: 0, ...still }] };
  // Nine layers of 1920 × 1080 come to 18,662,400 pixels, over the 16 million that the message
  // names, though the scene itself is just 320 × 180.
  const layers = Array.from({ length: 9 }, (_, index) => ({ id: `layer_${index}`, ...large }));
  const picture = {
    id: 'picture',
    ...box,
    type: 'image',
    assetId: 'asset:gone',
    keyframes: [{ time: 0, ...still }],
  };
  const cases: [settings: object, more: object, error: RegExp][] = [
    [{}, {}, /^绘图动画：/],
    [{ scene }, { sourceNodeId: 'other' }, /^MEDIA_TRANSFORM_SOURCE_MISMATCH$/],
    [{ scene: { ...scene, layers } }, {}, /不能超过 1600 万像素/],
    [{ scene: { ...scene, layers: [picture] } }, {}, /^动画使用的项目图片已不可用。$/],
  ];
  const before = artist.starts();
  for (const [settings, more, error] of cases) assert.match((await exported(settings, more)).error, error);
  // The refusals come before Python is started, so none of these cases costs a drawing.
  assert.equal(artist.starts(), before);
});
