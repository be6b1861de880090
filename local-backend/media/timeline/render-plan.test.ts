import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { withQuieting } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { pixelsOf, samplesOf } from '../recipes/test-recipe.ts';
import { createTestMedia } from '../test-media.ts';
import { clipEffectFilters } from './clip-picture.ts';
import { atempoFilters } from './clip-sound.ts';
import { buildAudioPlan, buildFramePlan, buildPlan } from './render-plan.ts';
import { assetPathsOf, testTimeline } from './test-timeline.ts';

/**
 * There is no `temporaryPicture` here, so photos are read as they are unless a test adds one.
 */
const places = (timeline: ReturnType<typeof testTimeline>) => ({
  assetPaths: assetPathsOf(timeline),
  assetFolder: '/projects/film/assets',
  audioStreams: new Map([['asset:v', 2]]),
  colors: new Map(),
  temporaryAss: '/tmp/a.ass',
  temporaryGraph: '/tmp/graph',
  outputPath: '/tmp/out.mp4',
});
/**
 * The apostrophe in the folder is there on purpose: the test of inputs below checks how it is
 * escaped in the graph.
 */
const fonts = {
  nativeCaptionFontDirectory: () => "/opt/O'Brien/fonts",
  resolveCaptionFont: () => ({ family: 'A', assFamily: 'A', assSize: 20 }),
};
/**
 * Empty settings mean the usual 640x360 at 24 frames a second, on which the times expected below
 * rest.
 */
const planned = (tracks: Record<string, object[]>, state: object = {}) => {
  const timeline = testTimeline(tracks, state);
  return buildPlan(timeline, places(timeline), {}, fonts);
};
/**
 * Works up to 16 inputs only. Beyond that the graph goes to a file and the arguments hold
 * `-filter_complex_script` instead.
 */
const graphOf = ({ args }: { args: readonly string[] }) => args[args.indexOf('-filter_complex') + 1]!;
/**
 * `more` is spread last, so it can also replace the media id.
 */
const clip = (id: string, startTime: number, duration: number, more = {}) => ({
  id,
  mediaId: 'v',
  startTime,
  duration,
  ...more,
});

test('clips with a transition become one sequence; without, they are layers', () => {
  const transitions = [{ clipAId: 'one', clipBId: 'two', type: 'crossfade', duration: 1 }];
  // The later clip is listed first, so the order must come from the start times.
  const together = { v1: [clip('two', 5, 5), clip('one', 0, 5)] };
  const faded = planned(together, { transitions });
  // Times end half a frame early, 1/48 s: the fade lasts 1 - 0.0208 = 0.979 s, and the layer is
  // seen from -0.0208 to 9.979. The fade begins at 5 - 1 = 4, ahead of the cut. The first picture
  // of the second clip is held for 24 frames to fill that second, so the pair still lasts 10 s.
  assert.match(graphOf(faded), /xfade=transition=fade:duration=0.979\d*:offset=4,/);
  assert.match(graphOf(faded), /tpad=start_mode=clone:start=24,/);
  assert.match(graphOf(faded), /enable='between\(t,-0.02\d*,9.97\d*\)'/);
  assert.deepEqual(faded.renderedTransitions, ['crossfade']);
  assert.equal(graphOf(planned(together)).match(/overlay=/g)?.length, 2);

  // One clip ends at 5 and the next begins at 6: across a gap the transition is dropped without an
  // error.
  const apart = { v1: [clip('one', 0, 5), clip('two', 6, 5)] };
  assert.equal(planned(apart, { transitions }).renderedTransitions.length, 0);
  // The joined pair ends at 10 and the third clip is a layer of its own from 12, again half a
  // frame early: 11.979 to 16.979.
  const later = planned({ v1: [...together.v1, clip('three', 12, 5)] }, { transitions });
  assert.deepEqual(later.renderedTransitions, ['crossfade']);
  assert.match(
    graphOf(later),
    /enable='between\(t,11.97\d*,16.97\d*\)'/,
    'what lies below is seen in the gap',
  );
  // A transition may also stand on the clip itself, for the cut to the next one. An unknown name
  // throws rather than turning into a plain cut.
  const spin = { v1: [clip('one', 0, 5, { transition: 'spin' }), clip('two', 5, 5)] };
  assert.throws(() => planned(spin), { message: 'clip_transition_unsupported:spin' });
  // Without a given length the wipe takes 8 frames: 8/24 less half a frame is 0.3125 s, and it
  // begins at 3 - 8/24 = 2.667. The third clip follows by a plain cut, hence the concat of two
  // parts.
  const own = { v1: [clip('one', 0, 3, { transition: 'wipe' }), clip('two', 3, 3), clip('three', 6, 3)] };
  assert.match(graphOf(planned(own)), /transition=wipeleft:duration=0.3125:offset=2.66\d*,.*concat=n=2/);
});

test('while only the sound of a clip goes on, its last picture stands', (t) => {
  const media = createTestMedia(t);
  // The picture ends after 0.5 s, the sound after 1 s.
  const picture = ['-f', 'lavfi', '-i', 'color=white:s=64x36:d=0.5:r=10'];
  const film = media.make('film.mp4', ...picture, '-f', 'lavfi', '-i', 'sine=440:d=1');
  const timeline = testTimeline({ v1: [clip('one', 0, 1), clip('two', 1.5, 0.5)] });
  const outputPath = join(media.folder, 'cut.mp4');
  const assetPaths = new Map([['asset:v', film]]);
  const { args } = buildPlan(timeline, { ...places(timeline), assetPaths, outputPath }, { fps: 10 }, fonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  // 0.9 lies past the last picture but within the first clip, so white must still stand. 1 and 1.4
  // lie in the gap before the second clip, where only the black base is left; the end of a clip no
  // longer belongs to it.
  const shown = [0.2, 0.9, 1, 1.4, 1.7].map((time) => pixelsOf(outputPath, time).at(320, 180)[0]! > 128);
  assert.deepEqual(shown, [true, true, false, false, true]);
});

test('a single picture is the one that the film shows at that time', (t) => {
  const media = createTestMedia(t);
  const film = (name: string, color: string) =>
    media.make(name, '-f', 'lavfi', '-i', `color=${color}:s=64x36:d=3:r=10`);
  const files = { 'v-red': film('red.mp4', 'red'), 'v-blue': film('blue.mp4', 'blue') };
  const clips = [
    { id: 'one', mediaId: 'v-red', startTime: 0, duration: 2 },
    { id: 'two', mediaId: 'v-blue', startTime: 2, duration: 2 },
    { id: 'three', mediaId: 'v-red', startTime: 4, duration: 1 },
  ];
  const transitions = [{ clipAId: 'one', clipBId: 'two', type: 'crossfade', duration: 1 }];
  // The rate has to be in the state as well: `buildFramePlan` takes it from there, `buildPlan`
  // from its settings. If they differed, the two would count frames differently.
  const timeline = testTimeline(
    { v1: clips, v2: [{ ...clips[1], id: 'top', startTime: 5.5 }] },
    { transitions, fps: 10 },
  );
  const assetPaths = new Map(Object.entries(files).map(([id, path]) => [`asset:${id}`, path]));
  // Hides the outer `planned` and gives only places, not a plan.
  const planned = (name: string) => ({
    ...places(timeline),
    assetPaths,
    outputPath: join(media.folder, name),
  });
  const size = { width: 320, height: 180 };
  const whole = planned('whole.mp4');
  execFileSync('ffmpeg', ['-v', 'error', ...buildPlan(timeline, whole, { ...size, fps: 10 }, fonts).args]);
  // Between the last cut and what lies above there is nothing to be seen.
  for (const atSec of [0, 1.5, 2.4, 4.2, 5.2, 6.1]) {
    const still = planned(`at-${atSec}.jpg`);
    const { args, sourceCount } = buildFramePlan(timeline, still, { ...size, atSec }, fonts);
    execFileSync('ffmpeg', ['-v', 'error', ...args]);
    // `seenAt` takes of a track at most the running clip and the one after it. At 1.5 s these are
    // red and blue in mid-fade; at 5.2 s nothing is read at all. The clip on the upper track
    // counts only once it has begun.
    assert.ok(sourceCount <= 2, `${sourceCount} files are read for ${atSec} s`);
    const [seen, shown] = [pixelsOf(still.outputPath, 0), pixelsOf(whole.outputPath, atSec)].map((picture) =>
      picture.at(160, 90),
    );
    // Both pictures went through lossy compression, one as JPEG and one as video, so each channel
    // may be off by 12.
    const differs = seen!.some((value, channel) => Math.abs(value - shown![channel]!) > 12);
    assert.ok(!differs, `${atSec} s: ${seen} instead of ${shown}`);
  }
});

test('a clip is turned around its centre, mirrored and seen through', (t) => {
  const media = createTestMedia(t);
  // Left red, right blue.
  const film = media.make(
    'film.mp4',
    ...['-f', 'lavfi', '-i', 'color=red:s=320x180:d=1:r=10', '-f', 'lavfi', '-i', 'sine=440:d=1'],
    ...['-vf', 'drawbox=x=160:w=160:color=blue:t=fill'],
  );
  const layer = { x: 0, y: 0, width: 320, height: 180 };
  const looks = [{ rotationDeg: 90 }, { flipX: true }, { opacity: 0.5 }];
  const clips = looks.map((look, index) =>
    clip(String(index), index, 1, { layerTransform: { ...layer, ...look } }),
  );
  const timeline = testTimeline({ v1: clips }, { brevloProject: { settings: { width: 320, height: 180 } } });
  const outputPath = join(media.folder, 'cut.mp4');
  const assetPaths = new Map([['asset:v', film]]);
  const size = { width: 320, height: 180, fps: 10 };
  const { args } = buildPlan(timeline, { ...places(timeline), assetPaths, outputPath }, size, fonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  // Answers whether the place is red, blue or nearly black, in that order.
  const seen = (time: number, x: number, y: number) => {
    const [red, , blue] = pixelsOf(outputPath, time).at(x, y);
    return [red! > 200, blue! > 200, red! + blue! < 40];
  };
  // Turned by 90 degrees around (160, 90), the picture is 180 wide and covers x from 70 to 250. So
  // red is at the top, blue at the bottom, and x = 20 shows the black base.
  assert.deepEqual(seen(0.5, 160, 20), [true, false, false], 'clockwise: what was left is above');
  assert.deepEqual(seen(0.5, 160, 160), [false, true, false]);
  assert.deepEqual(seen(0.5, 20, 90), [false, false, true]);
  assert.deepEqual(seen(1.5, 20, 90), [false, true, false]);
  // Red at half opacity over black comes to about 128; the range leaves room for compression.
  const [half] = pixelsOf(outputPath, 2.5).at(20, 90);
  assert.ok(half! > 100 && half! < 150, `half of it: ${half}`);
});

test('every picture stands as long as its clip, and what lies on a track of another kind is no obstacle', (t) => {
  const media = createTestMedia(t);
  // Only 0.2 s long, so a moving picture has to be replayed to fill its clip of 1 s.
  const red = ['-f', 'lavfi', '-i', 'color=red:s=64x36:r=10:d=0.2'];
  const moving = ['-f', 'apng', '-plays', '0'];
  const files = {
    'i-gif': media.make('a.gif', ...red),
    'i-avif': media.make('a.avif', ...red, '-frames:v', '1'),
    'i-apng': media.make('a.png', ...red, ...moving),
    'i-png': media.make('b.png', ...red, '-frames:v', '1'),
    'i-jpg': media.make('a.jpg', ...red, '-frames:v', '1'),
    'i-webp': media.make('a.webp', ...red, '-frames:v', '1'),
    'a-tone': media.make('a.wav', '-f', 'lavfi', '-i', 'sine=440:d=1'),
  };
  const pictures = Object.keys(files).filter((id) => id.startsWith('i'));
  const v1 = pictures.map((mediaId, index) => ({ mediaId, startTime: index, duration: 1 }));
  // The tone on a video track must be heard without hiding the pictures below it, and the picture
  // on an audio track must not be drawn.
  const timeline = testTimeline({
    v1,
    v2: [{ mediaId: 'a-tone', startTime: 0, duration: 1 }],
    a1: [{ mediaId: 'i-png', startTime: 0, duration: 1 }],
  });
  const assetPaths = new Map(Object.entries(files).map(([id, path]) => [`asset:${id}`, path]));
  const outputPath = join(media.folder, 'pictures.mp4');
  const { args } = buildPlan(timeline, { ...places(timeline), assetPaths, outputPath }, { fps: 10 }, fonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  for (const [index, id] of pictures.entries()) {
    // 0.8 s into each clip is well past the 0.2 s that the moving files last by themselves.
    const [red] = pixelsOf(outputPath, index + 0.8).at(320, 180);
    assert.ok(red! > 200, `${id}: ${red}`);
  }
  assert.ok(samplesOf(outputPath).some((sample) => sample > 1000));
});

test('the photos of a long film are made small ahead of it, and seen as before', (t) => {
  const media = createTestMedia(t);
  const colors = ['red', 'lime', 'blue'];
  const wide = colors.map((color) => media.picture(`${color}.jpg`, `color=${color}:s=1600x900`));
  const photos = [...wide, media.picture('tall.png', 'color=white:s=300x1200')];
  const files = new Map(photos.map((file, index) => [`asset:i${index}`, file]));
  // 20 photos are more than the 16 usual inputs, which is what makes `buildPlan` shrink them,
  // bound the decoders and put the graph in a file. Four files are used in turn, 0.2 s each.
  const clips = Array.from({ length: 20 }, (_, index) =>
    clip(String(index), index / 5, 0.2, { mediaId: `i${index % 4}` }),
  );
  const small: string[] = [];
  const temporaryPicture = () => {
    small.push(join(media.folder, `small-${small.length}.png`));
    return small.at(-1)!;
  };
  const timeline = testTimeline({ v1: clips });
  const outputPath = join(media.folder, 'film.mp4');
  const temporaryGraph = join(media.folder, 'graph');
  const own = { assetPaths: files, assetFolder: media.folder, outputPath, temporaryGraph, temporaryPicture };
  const size = { width: 320, height: 180, fps: 10 };
  const { before, args, files: texts } = buildPlan(timeline, { ...places(timeline), ...own }, size, fonts);
  // The order matters: the main run reads the small pictures and the graph file, so both must
  // exist first. It also names its inputs relative to the asset folder, hence `cwd`.
  for (const run of before!) execFileSync('ffmpeg', ['-v', 'error', ...run]);
  for (const { path, content } of texts) writeFileSync(path, content);
  execFileSync('ffmpeg', ['-v', 'error', ...args], { cwd: media.folder });
  // 1600x900 fits 320x180 exactly; 300x1200 is scaled by 0.15 to 45x180, keeping its shape.
  const sizes = [small[0]!, small.at(-1)!]
    .map((file) => pixelsOf(file))
    .map((seen) => [seen.width, seen.height]);
  assert.deepEqual(sizes, [
    [320, 180],
    [45, 180],
  ]);
  // `colors` is in the order of the channels, so the index of the strongest channel gives the
  // name.
  const strongest = (time: number) => {
    const seen = pixelsOf(outputPath, time).at(20, 90).slice(0, 3);
    return Math.max(...seen) < 40 ? 'none' : colors[seen.indexOf(Math.max(...seen))];
  };
  // At 3.5 s clip 17 shows file 17 % 4 = 1, lime. At 3.9 s clip 19 shows the tall white one, only
  // 45 wide in the middle, so x = 20 is black.
  assert.deepEqual([0.1, 0.3, 3.5, 3.9].map(strongest), ['red', 'lime', 'lime', 'none']);
});

test('only what is seen or heard becomes an input', () => {
  const trackStates = { v2: { hidden: true }, v3: { hidden: true, muted: true }, t2: { hidden: true } };
  const words = [{ startTime: 0, duration: 1, title: 'words' }];
  const tracks = {
    v1: [{ mediaId: 'i', duration: 2 }],
    v2: [clip('heard', 0, 1)],
    v3: [clip('gone', 0, 1)],
    t1: words,
    t2: words,
  };
  // Two inputs remain: the picture, and the hidden clip that is still heard. The one both hidden
  // and muted is left out, as are the captions of the hidden track.
  const plan = planned(tracks, { trackStates });
  assert.deepEqual([plan.sourceCount, plan.captions, plan.width, plan.height], [2, 1, 640, 360]);
  assert.deepEqual(plan.args.slice(2, 4), ['-i', '/projects/film/assets/asset_i.mp4']);
  // Inputs are numbered after the filtering, so the heard clip is number 1.
  assert.match(graphOf(plan), /\[1:a:0\]\w/);
  // ffmpeg unescapes this twice, once for the graph and once for the options of the filter, so the
  // apostrophe needs a backslash that is itself escaped.
  assert.ok(graphOf(plan).includes("fontsdir='/opt/O'\\\\\\''Brien/fonts'"), graphOf(plan));
  const sound = testTimeline({ a1: [{ mediaId: 'a', startTime: 1.5, duration: 1, volume: 3 }] });
  assert.throws(() => buildPlan(sound, places(sound), {}, fonts), { message: 'clip_video_track_empty' });
  // Volume 3 is held at 2, and the start at 1.5 s becomes a delay of 1500 ms.
  assert.match(graphOf(buildAudioPlan(sound, places(sound))), /volume=2,adelay=1500:all=1/);
});

test('a long timeline fits into the command line of every system', () => {
  const id = '12345678-1234-1234-1234-123456789012';
  const clips = Array.from({ length: 350 }, (_, index) => ({
    ...clip(`clip-${index}`, index, 1),
    mediaId: `v${id}`,
  }));
  const { args, files } = planned({ v1: clips });
  // Windows takes at most 32,767 characters; 1000 are kept in reserve. An input costs about 70
  // characters here, 24,500 for 350 clips. With the folder in each name it would be 92, or 32,200,
  // and too long.
  assert.ok(args.join('" "').length < 32_767 - 1000, `${args.join('" "').length} characters`);
  assert.deepEqual(args.slice(2, 6), ['-threads', '1', '-i', `asset_v${id}.mp4`]);
  assert.equal(files[0]?.content.match(/overlay=/g)?.length, 350);
});

test('effects and speeds stay within what ffmpeg takes', () => {
  const box = { width: 320, height: 60 };
  // A radius of 20 is lowered to 15 for this small box. Effects that are switched off or unknown
  // give no filter, and an amount that is no number falls back to the neutral 1.
  const cases: [effect: object, filters: string[]][] = [
    [{ type: 'blur', params: { radius: 20 } }, ['boxblur=15']],
    [{ type: 'blur', amount: 4, enabled: false }, []],
    [{ type: 'sparkle' }, []],
    [{ type: 'vignette', amount: 0.5 }, ['vignette=PI/6']],
    [{ type: 'temperature', params: { value: 50 } }, ['colorbalance=rs=0.15:bs=-0.15']],
    [{ type: 'temperature', params: { value: 0 } }, ['colorbalance=rs=0:bs=0']],
    [{ type: 'contrast', amount: 'much' }, ['eq=contrast=1']],
  ];
  for (const [effect, filters] of cases) assert.deepEqual(clipEffectFilters([effect], box), filters);
  // One atempo step stays between 0.5 and 2, so speeds become a chain whose product is the speed:
  // 0.5 x 0.6 = 0.3. 25 is held at 20, which is 2 x 2 x 2 x 2 x 1.25.
  const tempos = [4, 0.3, 25, 1].map((speed) => atempoFilters(speed).join().replaceAll('atempo=', ''));
  assert.deepEqual(tempos, ['2,2', '0.5,0.6', '2,2,2,2,1.25', '']);
});

// Only so much of it, and with a transition, makes ffmpeg lose the times of a mix.
test('music that makes room is heard to the end of a film of pictures and films', (t) => {
  const media = createTestMedia(t);
  const film = (name: string) => media.film(name, { size: '64x64', seconds: 4 });
  const sound = (name: string) => media.make(name, '-f', 'lavfi', '-i', 'sine=440:d=14');
  const files = {
    'i-still': media.picture('still.jpg', 'color=green:s=64x48'),
    'v-one': film('one.mp4'),
    'v-two': film('two.mp4'),
    'a-music': sound('music.wav'),
    'a-voice': sound('voice.wav'),
  };
  const stills = Array.from({ length: 6 }, (_, index) =>
    clip(`still-${index}`, index * 1.25, 1.25, { mediaId: 'i-still' }),
  );
  // The stills end at 6 x 1.25 = 7.5 s, where the films take over until 13.5 s. The second film is
  // silent.
  const films = [
    clip('one', 7.5, 3, { mediaId: 'v-one' }),
    clip('two', 10.5, 3, { mediaId: 'v-two', volume: 0 }),
  ];
  const timeline = testTimeline(
    {
      v1: [...stills, ...films],
      a1: [clip('music', 0, 13.5, { mediaId: 'a-music', effects: withQuieting([], true) })],
      a2: [clip('voice', 2, 2, { mediaId: 'a-voice' })],
    },
    { transitions: [{ clipAId: 'still-1', clipBId: 'still-2', type: 'crossfade', duration: 0.5 }] },
  );
  const named = Object.entries(files).map(([id, path]) => [`asset:${id}`, path] as const);
  const outputPath = join(media.folder, 'film.mp4');
  const sources = { assetPaths: new Map(named), audioStreams: new Map(named.map(([id]) => [id, 1])) };
  const size = { width: 32, height: 32, fps: 24 };
  const { args } = buildPlan(timeline, { ...places(timeline), ...sources, outputPath }, size, fonts);
  execFileSync('ffmpeg', ['-v', 'error', ...args]);
  // After 13 s the voice is long over and the film has volume 0, so what sounds there can only be
  // the music. If the mix broke off early, `end` would be empty or silent.
  const end = samplesOf(outputPath).slice(13 * 44_100);
  assert.ok(
    end.some((sample) => sample > 1000),
    `${end.length} samples after 13 s`,
  );
});
