// The timeline of a clip editor becomes films, sounds, documents and drafts: over HTTP, with real files and ffmpeg.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { request as httpRequest } from 'node:http';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../journeys/until.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import type { TestMedia } from '../local-backend/media/test-media.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer, TestServer } from './test-server.ts';

let host: TestMediaServer;
let server: TestServer;
let media: TestMedia;
let projectId: string;
let exportRoot: string;

before(async () => {
  host = await startTestMediaServer();
  ({ server, media, projectId } = host);
  // The exports are looked at on disk too, not only through the answers, so the tests need the
  // folder of the project.
  const { projectDirectory } = await server.ask(`/api/projects/${projectId}/diagnostics`);
  exportRoot = join(projectDirectory, 'exports');
});
after(() => host.remove());

/** A film of one colour with a tone. */
const coloured = (colour: string, seconds: number) =>
  media.make(
    `${colour}.mp4`,
    ...['-f', 'lavfi', '-i', `color=${colour}:s=320x180:d=${seconds}`],
    ...['-f', 'lavfi', '-i', `sine=440:d=${seconds}`],
  );

/** Puts a clip editor with this timeline on the canvas, or another plug-in, and answers its node. */
async function timeline(state: object, pluginId = 'clip-studio'): Promise<string> {
  // The patch has to name the current revision. The same number goes into the id, which keeps
  // apart the editors that one test after another adds to the shared project.
  const { revision } = await host.open();
  const id = `editor-${revision}`;
  const node = {
    id,
    type: 'file',
    position: { x: 0, y: 0 },
    size: { width: 350, height: 400 },
    data: {
      status: 'ready',
      model: 'plugin',
      name: 'clips',
      pluginId,
      pluginVersion: '0.10.2',
      pluginEntry: 'index.html',
      pluginDisplayMode: 'launcher',
      viewMode: 'preview',
      legacyPluginState: state,
    },
  };
  const patch = [{ op: 'add', path: '/nodes/-', value: node }];
  const answer = await server.ask('/api/canvas/patch', { projectId, expectedRevision: revision, patch });
  assert.ok(answer.ok, JSON.stringify(answer));
  return id;
}

const exported = (nodeId: string, format: string, more = {}) =>
  server.ask('/api/clip/export', { projectId, nodeId, format, ...more });

/**
 * Lists hidden names as well, since those would betray unfinished work. Sorting lets two listings
 * be compared as a whole.
 */
const exportsFolder = () => (existsSync(exportRoot) ? readdirSync(exportRoot).sort() : []);

/**
 * The id doubles as the id of the medium, so clip('red', 0) plays the entry red of the library. A
 * test that uses one medium several times passes its own id in more.
 */
const clip = (id: string, startTime: number, more = {}) => ({
  id,
  mediaId: id,
  startTime,
  duration: 5,
  ...more,
});
/**
 * The keys become the ids that clips refer to. Each entry is called a video of five seconds; tests
 * with pictures replace the type.
 */
const library = (videos: Record<string, { assetId: string }>) =>
  Object.entries(videos).map(([id, { assetId }]) => ({
    id,
    assetId,
    type: 'video',
    name: `${id}.mp4`,
    duration: 5,
  }));

const WIDTH = 320;

/** The mean colour of a film at a time, and how white the whitest point is where captions stand. */
function seen(path: string, at: number): { colour: number[]; whitest: number } {
  // Fetches one frame as bare bytes, three to a point. Scaling to 320 by 180 makes it 172800 bytes
  // whatever the size of the film, so the row numbers below hold for a film 322 wide too.
  const frame = execFileSync('ffmpeg', [
    ...['-v', 'error', '-ss', String(at), '-i', path, '-frames:v', '1'],
    ...['-vf', `scale=${WIDTH}:180`, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-'],
  ]);
  const points = Array.from({ length: frame.length / 3 }, (_, index) => [
    ...frame.subarray(index * 3, index * 3 + 3),
  ]);
  // The top 60 rows, 19200 points, lie above the captions, so white letters don't shift the mean
  // colour.
  const above = points.slice(0, 60 * WIDTH);
  const colour = [0, 1, 2].map((part) => above.reduce((sum, point) => sum + point[part]!, 0) / above.length);
  // A point counts as white only as far as its weakest part: pure red (255, 0, 0) gives 0 and
  // white gives 255. So a bright colour in rows 100 to 159 isn't taken for a caption.
  return {
    colour,
    whitest: Math.max(...points.slice(100 * WIDTH, 160 * WIDTH).map((point) => Math.min(...point))),
  };
}

test('a crossfade with a caption becomes a film, a sound, subtitles and projects of other editors', async () => {
  const red = await host.imported('video', coloured('red', 5));
  const blue = await host.imported('video', coloured('blue', 5));
  // The title is two dots on purpose: it must not turn up as a step upwards in the names inside
  // the draft. Red runs from 0 to 5 and blue from 5 to 10, with a crossfade of one second at the
  // cut.
  const state = {
    title: '..',
    tracks: {
      v1: [clip('red', 0), clip('blue', 5)],
      t1: [{ id: 'hello', startTime: 1, duration: 2, subtitle: '你好 Hi' }],
    },
    mediaLibrary: library({ red, blue }),
    transitions: [{ clipAId: 'red', clipBId: 'blue', type: 'crossfade', duration: 1 }],
  };
  const editor = await timeline(state);
  const film = await exported(editor, 'mp4', { width: 321, height: 180, fps: 10 });
  assert.equal(film.error, undefined);
  // The odd width of 321 becomes 322, the next even number. The crossfade doesn't shorten the
  // film: 5 and 5 seconds stay 10.
  assert.deepEqual([film.probe.duration, film.probe.width, film.captions], [10, 322, 1]);
  // At 4.5 the crossfade is under way and the caption, which stands from 1 to 3, is gone. At 2 the
  // caption is there.
  const [fading, captioned] = [seen(film.outputPath, 4.5), seen(film.outputPath, 2)];
  // Red alone would leave the blue part near 0, and blue alone the red part, so both above 80
  // means a mixture.
  assert.ok(fading.colour[0]! > 80 && fading.colour[2]! > 80, `both clips are seen: ${fading.colour}`);
  assert.ok(captioned.whitest > 200 && fading.whitest < 100, 'the caption stands at its time only');

  const sound = await exported(editor, 'wav');
  assert.deepEqual([sound.probe.duration, sound.probe.mediaType], [10, 'audio']);
  const subtitles = await exported(editor, 'srt');
  assert.match(readFileSync(subtitles.outputPath, 'utf8'), /^1\n00:00:01,000 --> 00:00:03,000\n你好 Hi\n$/);
  for (const [format, ending] of [
    ['fcpxml', 'fcpxml'],
    ['premiere', 'xml'],
  ] as const) {
    const { outputPath, sourceCount, probe } = await exported(editor, format);
    assert.deepEqual([sourceCount, probe.codec, outputPath.endsWith(`.${ending}`)], [2, format, true]);
  }
  const draft = await exported(editor, 'capcut');
  // Counts the entries that lie below the folder of the export and have no two dots in the rest of
  // their name. All but one must be of this kind.
  const inside = draft.entries.filter((name: string) => /^Quillion Export\/(?!.*\.\.)/.test(name));
  assert.equal(inside.length, draft.entries.length - 1);
  // Python ends with an error when it can't open the archive, and execFileSync then throws.
  execFileSync('python3', ['-m', 'zipfile', '-t', draft.outputPath]);
  assert.equal(exportsFolder().filter((name) => name.startsWith('.')).length, 0);

  const before = exportsFolder();
  const spinning = { ...state, transitions: [{ ...state.transitions[0], type: 'spin' }] };
  const refused = await exported(await timeline(spinning), 'mp4');
  assert.equal(refused.error, 'clip_transition_unsupported:spin');
  // Changes the stored file behind the back of the project, so it no longer matches what was
  // imported. The same editor exported well before, so the refusal can only come from this. From
  // here on blue is spoiled; later tests import media of their own.
  appendFileSync(blue.path, 'changed');
  const changed = await exported(editor, 'mp4');
  assert.equal(changed.error, `clip_asset_integrity_mismatch:${blue.assetId}`);
  // Neither refusal may add anything to the folder, not even a hidden or partial file.
  assert.deepEqual(exportsFolder(), before);
});

test('more clips than one run usually takes; subtitles of a video appear where its clip shows them', async () => {
  const cues = ['00:00:01,000 --> 00:00:02,500\nfirst', '00:00:03,000 --> 00:00:04,000\nsecond'];
  const path = join(media.folder, 'lines.srt');
  writeFileSync(path, cues.map((cue, index) => `${index + 1}\n${cue}`).join('\n\n'));
  const lines = await host.imported('file', path);
  const subtitleTrack = { assetId: lines.assetId, kind: 'file', contentVersion: 1 };
  const green = await host.imported('video', coloured('green', 5), { subtitleTrack });
  // Shows seconds 2 to 5 of the source at double speed, hence 3 / 2 = 1.5 seconds on the timeline,
  // from 1 to 2.5.
  const fast = clip('green', 1, { duration: 1.5, cropStart: 2, cropEnd: 5, speed: 2 });
  // Eighteen clips of 0.05 seconds in a row, up to 0.9, all from the one medium. With the clip on
  // v1 they make the 19 sources that are expected below, so each clip is counted, not each file.
  const blinks = Array.from({ length: 18 }, (_, index) =>
    clip('green', index * 0.05, { id: `blink-${index}`, duration: 0.05 }),
  );
  const tracks = { v1: [fast], a1: blinks };
  const editor = await timeline({ tracks, mediaLibrary: library({ green }) });
  const { outputPath } = await exported(editor, 'srt');
  const times = readFileSync(outputPath, 'utf8').match(/.*-->.*/g);
  // The first cue, 1 to 2.5 in the source, is cut to 2 to 2.5 by the crop; at double speed that is
  // 0 to 0.25 of the clip, and 1 to 1.25 on the timeline. The second, 3 to 4, becomes 0.5 to 1 of
  // the clip, so 1.5 to 2.
  assert.deepEqual(times, ['00:00:01,000 --> 00:00:01,250', '00:00:01,500 --> 00:00:02,000']);
  const film = await exported(editor, 'mp4', { width: 320, height: 180, fps: 10 });
  assert.deepEqual([film.sourceCount, film.probe?.duration], [19, 2.5], film.error);
  // The captions burnt into the film must follow the same times: 1.1 and 1.8 lie within a cue, 1.4
  // in the gap between them.
  const captioned = [1.1, 1.4, 1.8].map((at) => seen(film.outputPath, at).whitest > 200);
  assert.deepEqual(captioned, [true, false, true]);
});

test('pictures that ffmpeg reads in its own way are in the film as people see them', async () => {
  // The same red animation without and with an alpha channel, two frames in 0.4 seconds.
  for (const pixels of ['yuv420p', 'yuva420p']) {
    const moving = ['-f', 'lavfi', '-i', 'color=red:s=64x36:r=5:d=0.4', '-pix_fmt', pixels];
    const file = media.make(`${pixels}.webp`, ...moving, '-c:v', 'libwebp_anim');
    const [item] = library({ moving: await host.imported('image', file) });
    const tracks = { v1: [clip('moving', 0, { duration: 0.5 })] };
    const editor = await timeline({ tracks, mediaLibrary: [{ ...item, type: 'image' }] });
    const film = await exported(editor, 'mp4', { width: 320, height: 180, fps: 10 });
    assert.ok(film.ok, film.error);
    // At 0.3 the second frame should show. A frame left empty or black would stay far below 200.
    assert.ok(seen(film.outputPath, 0.3).colour[0]! > 200);
  }
  const upright = await host.imported('image', media.portraitPhoto('png'));
  const [photo] = library({ photo: upright });
  const tracks = { v1: [clip('photo', 0, { duration: 0.5 })] };
  const editor = await timeline({ tracks, mediaLibrary: [{ ...photo, type: 'image' }] });
  const film = await exported(editor, 'mp4', { width: 320, height: 180, fps: 10 });
  assert.ok(film.ok, film.error);
  const { at } = pixelsOf(film.outputPath, 0.2);
  // Looks at five heights of one column and adds red and green only, so the picture has to differ
  // from black in one of these.
  const isBlack = (x: number) => [30, 60, 90, 120, 150].every((y) => at(x, y)[0]! + at(x, y)[1]! < 60);
  // Dark at 60 and 260 but not at 160 means a narrow picture in the middle with bars at both
  // sides, as a photo that stands upright leaves them.
  assert.deepEqual([isBlack(60), isBlack(260), isBlack(160)], [true, true, false], 'it stands upright');
  assert.ok(!exportsFolder().some((name) => name.startsWith('.')));
});

test('what the page has rendered is stored once, and nothing of a stream that breaks off', async () => {
  // An editor without clips will do, since the film arrives finished and the timeline isn't
  // rendered.
  const editor = await timeline({ tracks: {} });
  const bytes = readFileSync(media.film('rendered.mp4'));
  const requestId = '0F0E8A5C-93A1-4B6E-8F53-6C1B7F3A2D10';
  const address = (id: string, kind = 'clip') =>
    `${server.origin}/api/${kind}/finalize-rendered?projectId=${projectId}&nodeId=${editor}&requestId=${id}&format=mp4`;
  const headers = { 'X-Quillion-Token': server.token, 'Content-Type': 'application/octet-stream' };
  const send = async (url: string, body: Uint8Array<ArrayBuffer> | string): Promise<Answer> =>
    (await fetch(url, { method: 'POST', headers, body })).json();

  const first = await send(address(requestId), bytes);
  assert.deepEqual(
    [first.ok, first.idempotent, first.renderMode],
    [true, false, 'brevlo-exact'],
    first.error,
  );
  // The name of the film is built from the request id in small letters, though it was sent in
  // capitals.
  assert.match(first.outputPath, /clip-0f0e8a5c-93a1-4b6e-8f53-6c1b7f3a2d10\.mp4$/);
  // The id decides, not the content: the same id with other bytes gives back the film stored
  // first, with its checksum.
  const again = await send(address(requestId), 'other bytes');
  assert.deepEqual([again.idempotent, again.sha256], [true, first.sha256]);

  const before = exportsFolder();
  const other = requestId.replace('0F', '1F');
  // Each row breaks one thing: no bytes, a UUID whose version digit is 1 and not 4, the address of
  // the other plug-in for this node, and an unknown format. One id can serve for several rows, as
  // a refused request stores nothing under it.
  const refused: [url: string, body: string, error: string][] = [
    [address(other), '', 'clip_rendered_stream_empty'],
    [address(other.replace('-4B', '-1B')), 'x', 'clip_export_request_id_invalid'],
    [address(other, 'director'), 'x', 'director_node_invalid'],
    [address(other).replace('=mp4', '=gif'), 'x', 'clip_rendered_format_invalid'],
  ];
  for (const [url, body, error] of refused) assert.equal((await send(url, body)).error, error);

  // Starts an upload, waits until the server has got as far as isReached says, then breaks the
  // connection and expects the folder to look as before. The request is never ended, so it stays
  // open until it is destroyed.
  const cut = async (url: string, body: Uint8Array, length: number, isReached: () => boolean) => {
    const request = httpRequest(url, { method: 'POST', headers: { ...headers, 'Content-Length': length } });
    // Destroying a request that has no response yet emits an error, which would end the test if
    // nobody listened.
    request.on('error', () => {});
    let isAnswered = false;
    request.once('response', () => {
      isAnswered = true;
    });
    request.write(body);
    while (!isReached()) {
      // An answer at this point would mean that the request had finished, and the cut would then
      // test nothing.
      assert.ok(!isAnswered, 'it was over before it could be cut');
      await sleep(10);
    }
    request.destroy();
    // Clearing up happens after the connection is gone, so it is waited for by number first and
    // then compared by name.
    await until(() => exportsFolder().length <= before.length, 'the clearing up');
    assert.deepEqual(exportsFolder(), before);
  };
  // Finds a converter by its command line, which has to name both the export folder and a
  // .final.mp4.
  const converting = () => {
    const processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\n');
    return processes.some((line) => line.includes(exportRoot) && line.includes('.final.mp4'));
  };
  // Announces a billion bytes and sends only the film, so the server is still waiting for more
  // when a new name in the folder triggers the cut.
  await cut(address(other), bytes, 1e9, () => exportsFolder().length > before.length);
  // Twenty seconds in full HD give the conversion enough work to be caught in the middle;
  // ultrafast keeps the making of this film itself short.
  const still = ['-f', 'lavfi', '-i', 'color=black:s=1920x1080:d=20', '-preset', 'ultrafast'];
  const long = readFileSync(media.make('long.mp4', ...still));
  const stage = await timeline({}, '3d-director-stage');
  // To ask for all processes may take as long as the film on a busy machine.
  const hasBegun = () => exportsFolder().some((name) => name.endsWith('.final.mp4'));
  // Here the announced length is the true one, so the upload is complete and the cut falls into
  // the conversion.
  await cut(address(other, 'director').replace(editor, stage), long, long.length, hasBegun);
  // Clean files aren't enough: the converter itself must have stopped too.
  assert.equal(converting(), false);

  // Takes a new id for each call, because a repeated one would only bring back the first film.
  const film = (lengthMs: number) =>
    send(`${address(randomUUID(), 'director').replace(editor, stage)}&lengthMs=${lengthMs}`, bytes);
  assert.equal((await film(-1)).error, 'director_film_length_invalid');
  // What was recorded too late is cut, and what a slow machine didn't record is filled.
  for (const lengthMs of [400, 3000]) {
    const { probe, error } = await film(lengthMs);
    // If the film is refused, probe is missing, the difference is NaN and the check fails with the
    // error as its message.
    assert.ok(Math.abs(probe?.duration - lengthMs / 1000) < 0.05, error ?? `${lengthMs}: ${probe.duration}`);
  }
});
