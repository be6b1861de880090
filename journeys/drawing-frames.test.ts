// What a drawing looks and sounds like, pixel by pixel and sample by sample, in the installed browser.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { type CanvasPages, openCanvasPages } from '../bench/canvas-page/open-canvas-page.ts';
import type {} from '../bench/drawing-page/main.ts';
import { normalizeDrawingScene } from '../config/contracts/drawingAnimation.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createDrawingAnimationRuntime } from '../local-backend/media/runtimes/films/drawing-animation.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { countedPython } from '../stand-ins/workers/counted-python.ts';

let pages: CanvasPages;
let page: Page;
before(async () => {
  pages = await openCanvasPages(join(import.meta.dirname, '../bench/drawing-page'));
  page = await pages.open('');
});
after(() => pages?.close());

/**
 * This is handed to the browser as an argument, so it holds plain data only. What is left out
 * means time 0, no paper, nothing selected and an opaque frame.
 */
interface Shown {
  layers: object[];
  time?: number;
  paper?: 'warm-grain';
  selected?: string;
  isTransparent?: boolean;
}

/** The colours at some places, as "rrggbbaa". */
const colorsAt = (shown: Shown, places: readonly (readonly [x: number, y: number])[]) =>
  page.evaluate(
    ({ layers, time = 0, paper, selected, isTransparent }, points) => {
      // This function runs in the browser and sees its arguments and `window.drawing`, but none of
      // this file's constants or imports.
      const { drawDrawingSceneFrame, normalizeDrawingScene } = window.drawing;
      const scene = normalizeDrawingScene({
        version: 1,
        width: 200,
        height: 100,
        fps: 24,
        duration: 2,
        background: '#ffffff',
        layers,
        ...(paper && { paper }),
      });
      // Twice as wide as high, in one colour.
      const picture = new OffscreenCanvas(20, 10);
      const pen = picture.getContext('2d')!;
      pen.fillStyle = '#00ff00';
      pen.fillRect(0, 0, 20, 10);
      const surface = document.createElement('canvas');
      // Only `asset:wide` has a picture, so a layer that asks for another asset stands for a
      // missing one.
      const pictures = new Map([['asset:wide', picture.transferToImageBitmap()]]);
      drawDrawingSceneFrame(surface, scene, time, pictures, selected, isTransparent);
      return points.map(([x, y]) => {
        const { data } = surface.getContext('2d')!.getImageData(x, y, 1, 1);
        // Each channel takes two digits, so a zero must be padded: opaque red is "ff0000ff".
        return [...data].map((part) => part.toString(16).padStart(2, '0')).join('');
      });
    },
    shown,
    places,
  );

/**
 * Placed at 100, 50 by `still`, this box covers x from 80 to 120 and y from 40 to 60. The places
 * in the cases below are reckoned from that.
 */
const box = { id: 'box', name: '', type: 'rect', width: 40, height: 20, color: '#ff0000' };
const still = [{ time: 0, x: 100, y: 50 }];
const [WHITE, RED, GREEN, NOTHING] = ['ffffffff', 'ff0000ff', '00ff00ff', '00000000'];

test('each kind of layer is drawn in its box', async () => {
  // At second 1 the box is at x 100 and turned by 90 degrees, so it covers x from 90 to 110 and y
  // from 30 to 70. That makes 100, 35 red and 85, 50 white.
  const moving = [
    { time: 0, x: 20, y: 50 },
    { time: 2, x: 180, y: 50, rotation: 180 },
  ];
  // The outer two lie 2 pixels inside the corners of the box. An ellipse misses them, as (18 /
  // 20)² + (8 / 10)² = 1.45 is more than 1, and that tells it from a rectangle.
  const corners = [
    [82, 42],
    [100, 50],
    [118, 58],
  ] as const;
  // Points count from the upper left corner of the box, so this runs from 80, 40 to 120, 40 and
  // down to 120, 60. Open, it leaves 110, 50 white; filled, that place is inside the triangle and
  // 85, 55 is outside.
  const line = [
    [0, 0],
    [40, 0],
    [40, 20],
  ];
  // For the fitted picture the box is 60 high, but a picture twice as wide as high fills only 40
  // by 20 of it, so 100, 38 and 100, 62 stay white. The invisible layer has its outline at 81, 40
  // and nothing in the middle. A transparent frame drops both the paper and the white background.
  const cases: [
    what: string,
    shown: Shown,
    places: readonly (readonly [number, number])[],
    colors: string[],
  ][] = [
    ['a box', { layers: [{ ...box, keyframes: still }] }, corners, [RED, RED, RED]],
    [
      'halfway and upright',
      { layers: [{ ...box, keyframes: moving }], time: 1 },
      [
        [100, 35],
        [100, 65],
        [85, 50],
      ],
      [RED, RED, WHITE],
    ],
    ['an ellipse', { layers: [{ ...box, type: 'ellipse', keyframes: still }] }, corners, [WHITE, RED, WHITE]],
    [
      'an open stroke',
      { layers: [{ ...box, type: 'path', points: line, keyframes: still }] },
      [
        [100, 40],
        [119, 50],
        [110, 50],
        [77, 40],
      ],
      [RED, RED, WHITE, WHITE],
    ],
    [
      'a filled outline',
      { layers: [{ ...box, type: 'path', points: line, fill: true, keyframes: still }] },
      [
        [110, 50],
        [85, 55],
      ],
      [RED, WHITE],
    ],
    [
      'a picture, fitted',
      { layers: [{ ...box, type: 'image', assetId: 'asset:wide', height: 60, keyframes: still }] },
      [
        [82, 42],
        [118, 58],
        [100, 38],
        [100, 62],
      ],
      [GREEN, GREEN, WHITE, WHITE],
    ],
    [
      'a missing picture',
      { layers: [{ ...box, type: 'image', assetId: 'asset:gone', keyframes: still }] },
      [[100, 50]],
      [WHITE],
    ],
    [
      'only the box of what is invisible',
      { layers: [{ ...box, keyframes: [{ ...still[0], opacity: 0 }] }], selected: 'box' },
      [
        [81, 40],
        [100, 50],
      ],
      ['146bd1ff', WHITE],
    ],
    [
      'nothing behind a transparent frame',
      { layers: [{ ...box, keyframes: still }], paper: 'warm-grain', isTransparent: true },
      [
        [100, 50],
        [10, 10],
      ],
      [RED, NOTHING],
    ],
  ];
  for (const [what, shown, places, colors] of cases) {
    assert.deepEqual(await colorsAt(shown, places), colors, what);
  }
});

test('a text stands in the middle and ends at its box', async () => {
  // Full blocks fill the middle with colour, and at this size a row of them is far wider than the
  // box of 40. The box ends at x 120, so 130 must stay white.
  const text = { ...box, type: 'text', text: '████████████', fontSize: 40, keyframes: still };
  const [middle, beside] = await colorsAt({ layers: [text] }, [
    [100, 50],
    [130, 50],
  ]);
  assert.deepEqual([middle, beside], [RED, WHITE]);
});

test('the paper is the one of the film, to the byte', async () => {
  const differing = await page.evaluate(() => {
    const { defaultDrawingScene, drawDrawingSceneFrame, drawingPaperPixels } = window.drawing;
    const surface = document.createElement('canvas');
    const papers = ['#f3eee6', '#204060'].map((background) => {
      const scene = { ...defaultDrawingScene(), background, paper: 'warm-grain' as const };
      drawDrawingSceneFrame(surface, scene, 0, new Map());
      const { data } = surface.getContext('2d')!.getImageData(0, 0, scene.width, scene.height);
      // The paper has three bytes for each pixel and the canvas four, so the index is converted:
      // byte 7 is green of pixel 2, at 2 * 4 + 1 = 9 in the canvas. Only the number of differing
      // bytes goes back to the test.
      return drawingPaperPixels(scene)!.filter(
        (part, index) => part !== data[Math.floor(index / 3) * 4 + (index % 3)],
      ).length;
    });
    return papers;
  });
  assert.deepEqual(differing, [0, 0]);
});

test('the film shows what the workspace shows', async (t) => {
  const place = { x: 160, y: 90, rotation: 0, scale: 1, opacity: 1 };
  // The lines of this star cross each other, so its middle also shows whether both sides fill
  // overlapping areas alike.
  const star = [
    [4, 76],
    [40, 4],
    [76, 76],
    [4, 28],
    [76, 28],
  ];
  const layer = (id: string, type: string, width: number, height: number, color: string, more: object) => ({
    id,
    name: '',
    type,
    width,
    height,
    color,
    keyframes: [{ time: 0, ...place, ...more }],
  });
  // The same normalized scene goes to the film and to the page. It has a single keyframe for each
  // layer, so nothing moves, and 0.2 seconds at 10 frames a second make a very short film.
  const scene = normalizeDrawingScene({
    version: 1,
    width: 320,
    height: 180,
    fps: 10,
    duration: 0.2,
    background: '#f3eee6',
    layers: [
      layer('box', 'rect', 120, 60, '#cc3322', { x: 90, y: 60, rotation: 30, scale: 1.5 }),
      layer('dot', 'ellipse', 90, 50, '#2255cc', { opacity: 0.5, scale: 0.4 }),
      { ...layer('star', 'path', 80, 80, '#228844', { x: 260, y: 50 }), points: star, fill: true },
      {
        ...layer('line', 'path', 80, 80, '#aa44aa', { x: 260, y: 130, rotation: 10 }),
        points: star,
        strokeWidth: 9,
      },
      { ...layer('text', 'text', 150, 60, '#112211', { x: 100, y: 140 }), text: 'Hxg', fontSize: 48 },
      {
        ...layer('picture', 'image', 60, 60, '#000000', { x: 200, y: 30, opacity: 0.5 }),
        assetId: 'asset:wide',
      },
    ],
  });
  const workDir = mkdtempSync(join(tmpdir(), 'fabrio-film-'));
  const artist = countedPython();
  t.after(() => {
    artist.remove();
    rmSync(workDir, { recursive: true });
  });
  // Asks the system which font file it uses for Arial, and the film gets that file through its
  // environment.
  const font = execFileSync('fc-match', ['-f', '%{file}', 'Arial'], { encoding: 'utf8' });
  const env = { ...process.env, FABRIO_DRAWING_PYTHON: artist.python, FABRIO_DRAWING_FONT: font };
  const output = join(workDir, 'film.mp4');
  const picture = join(workDir, 'wide.png');
  // The same green picture of 20 by 10 that the page paints for itself below, here as a file for
  // the film.
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    'color=0x00ff00:s=20x10',
    '-frames:v',
    '1',
    picture,
  ]);
  const images = { 'asset:wide': picture };
  await createDrawingAnimationRuntime({ env }).render({ scene, images, output, workDir, alpha: false });
  const shown = await page.evaluate((drawn) => {
    const wide = new OffscreenCanvas(20, 10);
    const pen = wide.getContext('2d')!;
    pen.fillStyle = '#00ff00';
    pen.fillRect(0, 0, 20, 10);
    const surface = document.createElement('canvas');
    const pictures = new Map([['asset:wide', wide.transferToImageBitmap()]]);
    window.drawing.drawDrawingSceneFrame(surface, drawn, 0, pictures);
    return [...surface.getContext('2d')!.getImageData(0, 0, drawn.width, drawn.height).data];
  }, scene);
  const { at } = pixelsOf(output);
  // Turns a running number into a place, for example 325 into 5, 1 at a width of 320. A pixel
  // counts as apart once one channel is off by more than 64, which leaves room for soft edges and
  // for compression.
  const isApart = (pixel: number) =>
    at(pixel % scene.width, Math.floor(pixel / scene.width)).some(
      (part, channel) => Math.abs(part - shown[pixel * 4 + channel]!) > 64,
    );
  const apart = Array.from({ length: scene.width * scene.height }, (_, pixel) => pixel).filter(isApart);
  // Of the 320 * 180 = 57,600 pixels fewer than 288 may differ.
  assert.ok(apart.length < 0.005 * scene.width * scene.height, `${apart.length} pixels differ`);
});

test('a film has the sounds of the project from their moments on, also over the sound of another film', async (t) => {
  const media = createTestMedia(t);
  const artist = countedPython();
  t.after(() => artist.remove());
  const tone = (name: string, hertz: number) => media.make(name, '-f', 'lavfi', '-i', `sine=${hertz}:d=1`);
  const { folder: workDir } = media;
  const scene = normalizeDrawingScene({
    ...{ version: 1, width: 64, height: 64, fps: 10, duration: 1, background: '#ffffff', layers: [] },
    sounds: [{ assetId: 'asset:high', time: 0.5, gain: 1 }],
  });
  const env = { ...process.env, FABRIO_DRAWING_PYTHON: artist.python };
  const sounds = { 'asset:high': tone('high.wav', 2000) };
  const under = { file: media.film('under.mp4'), start: 0, hasSound: true };
  const silent = { file: media.film('silent.mp4', { silent: true }), start: 0, hasSound: false };
  // With no film below, or a silent one, the first half must be quiet. With a sounding one it must
  // be heard there, so adding the project's sound may not replace it.
  for (const [below, isHeardBefore] of [
    [undefined, false],
    [silent, false],
    [under, true],
  ] as const) {
    const output = join(workDir, 'film.mp4');
    const job = { scene, images: {}, sounds, output, workDir, alpha: false, under: below };
    await createDrawingAnimationRuntime({ env }).render(job);
    // One channel of 16-bit samples at 8,000 a second: 2 bytes a sample, 16,000 bytes a second.
    const pcm = ['-v', 'error', '-i', output, '-ac', '1', '-ar', '8000', '-f', 's16le', '-'];
    const bytes = execFileSync('ffmpeg', pcm);
    const loudest = (from: number, to: number) =>
      Math.max(...Array.from({ length: to - from }, (_, at) => Math.abs(bytes.readInt16LE(2 * (from + at)))));
    // The samples stand for 0.1 to 0.4 and 0.6 to 0.9 seconds, on either side of the start at 0.5
    // and clear of it, so a slight shift from the encoding does not matter.
    assert.deepEqual([loudest(800, 3200) > 500, loudest(4800, 7200) > 500], [isHeardBefore, true]);
    // The tone lasts a second and begins at 0.5, so it would run to 1.5; the film must still end
    // at 1.
    assert.ok(Math.abs(bytes.length / 16_000 - 1) < 0.1, `${bytes.length} bytes`);
  }
});

test('the sounds begin at the moment shown and come round again', async () => {
  const { heard, written } = await page.evaluate(async () => {
    const { defaultDrawingScene, drawingSoundPcm, playDrawingSounds } = window.drawing;
    const scene = {
      ...defaultDrawingScene(),
      cues: [
        { kind: 'chime' as const, time: 0.25, gain: 1 },
        { kind: 'land' as const, time: 2.75, gain: 1 },
      ],
    };
    // The same sound graph, into a list in place of the loudspeakers.
    const listener = Object.assign(new OfflineAudioContext(1, 24_000, 24_000), { close: async () => {} });
    const { AudioContext } = window;
    // The player makes its own AudioContext, so for the length of this call the constructor hands
    // out the offline one. That one has no `close` of its own, hence the empty one added above.
    window.AudioContext = new Proxy(AudioContext, { construct: () => listener });
    playDrawingSounds(scene, 2.5, true);
    window.AudioContext = AudioContext;
    const sound = await listener.startRendering();
    return { heard: [...sound.getChannelData(0)], written: [...drawingSoundPcm(scene)!] };
  });
  // At 24,000 samples a second, playing from 2.5 for one second gives the last half second of the
  // 3, then the first half second again. The cue at 2.75 is thus heard after 0.25 seconds, the one
  // at 0.25 after 0.75.
  const expected = [...written.slice(60_000, 72_000), ...written.slice(0, 12_000)];
  const farthest = heard.reduce((most, sample, at) => Math.max(most, Math.abs(sample - expected[at]!)), 0);
  // Two silent lists would also be equal, so there must be something to hear.
  assert.ok(heard.some((sample) => Math.abs(sample) > 0.5));
  assert.ok(farthest < 1e-4, `differs by ${farthest}`);
});
