/*
 * Draws small compositions in a browser page and compares what comes out: colours of single
 * pixels, messages of errors and widths of text. The tests share one page, and each sends a
 * function into it that sees only its arguments and the page's own globals, which is why films,
 * pictures and fonts travel as base64. Inside, a composition is opened on a new stage and
 * `prepareFrame` is awaited before anything is read. Plain values come back, and the assertions
 * run in Node. Making the films needs `ffmpeg` on the path.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openRuntimePage } from './test-runtime.ts';

const held = openRuntimePage();
const folder = mkdtempSync(join(tmpdir(), 'frames-'));
after(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Makes a film or a GIF of plain colours, one after another for the seconds given, and returns it
 * as base64. At 10 frames a second 0.1 is a single frame.
 */
function moving(name: string, colours: readonly [string, number][]): string {
  const inputs = colours.flatMap(([colour, duration]) => [
    ...['-f', 'lavfi', '-i'],
    `color=${colour}:s=32x32:d=${duration}:r=10`,
  ]);
  // For two colours this is `[0][1]concat=n=2`: the inputs in order, then how many to join.
  const joined = `${colours.map((_colour, index) => `[${index}]`).join('')}concat=n=${colours.length}`;
  const path = join(folder, name);
  // The GIF repeats without end, so it has a picture for times beyond its own length too.
  const format = name.endsWith('.mp4') ? ['-pix_fmt', 'yuv420p'] : ['-loop', '0'];
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-filter_complex', joined, ...format, path]);
  return readFileSync(path, 'base64');
}

test('each time shows its own film, picture and shader, also backwards', async () => {
  const film = moving('film.mp4', [
    ['red', 1],
    ['blue', 1],
  ]);
  const picture = moving('picture.gif', [
    ['red', 0.1],
    ['lime', 0.1],
    ['blue', 0.2],
  ]);
  const seen = await held.page.evaluate(
    async (film, picture) => {
      const { React, openComposition, GpuCanvas, Video, Image } = window.runtime;
      const { createElement: h, useRef } = React;
      const address = (type: string, base64: string) => `data:${type};base64,${base64}`;
      const found: Record<string, HTMLVideoElement & HTMLImageElement & HTMLCanvasElement> = {};
      const keep = (name: string) => (element: unknown) => {
        found[name] = element as never;
      };
      // Halves the colour and leaves alpha alone, so full red, 255, comes out near 128.
      const darken = `#version 300 es
        precision highp float;
        uniform sampler2D title;
        uniform float strength;
        in vec2 vUv;
        out vec4 color;
        void main() { vec4 c = texture(title, vUv); color = vec4(c.rgb * strength, c.a); }`;
      const assets: Record<string, string> = {
        film: address('video/mp4', film),
        picture: address('image/gif', picture),
      };
      const component = () => {
        const title = useRef(null);
        // Both stops at 50% make a hard edge: red above, blue below, with nothing mixed between.
        const background = 'linear-gradient(rgb(255,0,0) 50%, rgb(0,0,255) 50%)';
        // Premultiplied, unlike the default, though the title is opaque and so its colours are the
        // same in both forms.
        const pass = {
          id: 'darken',
          fragmentShader: darken,
          uniforms: { strength: 0.5 },
          textures: { title: { input: 'title' } },
          alphaMode: 'premultiplied' as const,
        };
        return h(
          'div',
          null,
          h('div', { ref: title, style: { width: 40, height: 20, margin: 30, background } }),
          h(GpuCanvas, {
            width: 40,
            height: 20,
            ref: keep('shader'),
            inputs: { title },
            graph: { passes: [pass], output: { pass: 'darken' } },
          }),
          h(Video, { asset: 'film', ref: keep('film') }),
          h(Image, { asset: 'picture', ref: keep('picture') }),
        );
      };
      const size = { width: 200, height: 100, fps: 10, duration: 2 };
      const scene = await openComposition({ ...size, component }, window.newStage(), (path) => assets[path]!);
      // Turns a pixel into three signs for red, green and blue: `x` above 200, `o` above 100,
      // otherwise a dot. Full red reads `x..` and halved red `o..`. The wide steps leave room for
      // the small shifts of colour that video compression brings.
      const colourAt = (source: CanvasImageSource, y: number) => {
        const context = new OffscreenCanvas(40, 40).getContext('2d')!;
        context.drawImage(source, 0, 0);
        const [red = 0, green = 0, blue = 0] = context.getImageData(5, y, 1, 1).data;
        return [red, green, blue].map((value) => (value > 200 ? 'x' : value > 100 ? 'o' : '.')).join('');
      };
      const frames: string[] = [];
      // Jumps ahead and back, so a film that only plays forward would fail. The GIF lasts 0.4
      // seconds: 1.5 is three rounds and 0.3, which is blue, like 0.25.
      for (const time of [0.05, 0.15, 1.5, 0.25, 0.05]) {
        await scene.prepareFrame(time);
        // Looked up after the frame is ready, as the refs are filled only once the elements exist.
        const { shader, film, picture } = found;
        frames.push(
          `${colourAt(film!, 5)} ${colourAt(picture!, 5)} ${colourAt(shader!, 2)} ${colourAt(shader!, 17)}`,
        );
      }
      return frames;
    },
    film,
    picture,
  );
  // The title doesn't change with time, so this is the same for all frames. Red is read at row 2
  // and blue at row 17 of 20, which also shows that the picture isn't upside down.
  const shader = 'o.. ..o';
  assert.deepEqual(seen, [
    `x.. x.. ${shader}`,
    `x.. .x. ${shader}`,
    `..x ..x ${shader}`,
    `x.. ..x ${shader}`,
    `x.. x.. ${shader}`,
  ]);
});

test('a frame says why an element or a graph of shaders cannot be drawn', async () => {
  const said = await held.page.evaluate(async () => {
    const { React, openComposition, Canvas, GpuCanvas } = window.runtime;
    const { createElement: h, useRef } = React;
    // Taken from the `draw` property of `Canvas`, so it follows that signature when it changes.
    type Options = Parameters<Parameters<Parameters<typeof Canvas>[0]['draw']>[0]['texture']>[1];
    const answers: Record<string, string> = {};
    // Notes a failed frame as its message instead of letting it end the whole run, so the cases
    // that follow are still drawn.
    async function draw(name: string, component: () => React.ReactNode) {
      const size = { width: 200, height: 100, fps: 10, duration: 2 };
      const scene = await openComposition({ ...size, component }, window.newStage(), (path) => path);
      answers[name] = await scene.prepareFrame(0).then(
        () => 'drawn',
        (error: Error) => error.message,
      );
    }
    // Builds a component whose canvas reads a box of 50 by 50. With `isInside` the canvas is part
    // of the very box that it reads.
    const reading =
      (content: string | undefined, options: Options, isInside = false) =>
      () => {
        const source = useRef<HTMLDivElement>(null);
        const canvas = h(Canvas, {
          width: 9,
          height: 9,
          draw: async ({ texture, element }) => {
            // The canvas element is known only here, so the empty list given by a case is just a
            // sign to leave out the canvas itself.
            const exclude = options?.exclude ? [element] : undefined;
            await texture(source.current, { ...options, exclude });
          },
        });
        const style = { width: 50, height: 50 };
        return h(
          'div',
          null,
          h('div', { ref: source, style }, content && h(content), isInside && canvas),
          !isInside && canvas,
        );
      };
    await draw('plain', reading(undefined, {}));
    // The same arrangement twice: reading a box that holds the canvas fails, and works once the
    // canvas is excluded.
    await draw('itself', reading(undefined, {}, true));
    await draw('without itself', reading(undefined, { exclude: [] }, true));
    await draw('too large', reading(undefined, { width: 8000, height: 8000 }));
    await draw('a page', reading('iframe', {}));
    // An empty shader is enough, because the circle is found before anything is compiled.
    const pass = (id: string, read: string) => ({
      id,
      fragmentShader: '',
      textures: { picture: { pass: read } },
    });
    // The walk goes from a to b and back to a, so the message names a.
    const graph = { passes: [pass('a', 'b'), pass('b', 'a')], output: { pass: 'a' } };
    await draw('a circle', () => h(GpuCanvas, { width: 9, height: 9, graph }));
    return answers;
  });
  assert.deepEqual(said, {
    plain: 'drawn',
    itself: '动效纹理不能读取自身，也不能循环引用画布。',
    'without itself': 'drawn',
    'too large': '动效纹理的像素尺寸无效或超出画布容量。',
    'a page': 'DOM 纹理不能读取嵌入页面或自定义 Shadow DOM 元素。',
    'a circle': 'GPU 特效图不能循环读取通道 a',
  });
});

test('the first frame already has the packaged font', async () => {
  const font = readFileSync(
    'node_modules/@expo-google-fonts/caveat/400Regular/Caveat_400Regular.ttf',
    'base64',
  );
  const widths = await held.page.evaluate(async (font) => {
    const { React, defineComponent, defineFont, openComposition, Canvas } = window.runtime;
    const { createElement: h } = React;
    // Filled by `draw` in the page, two widths at a time: the packaged font, then `monospace`.
    const drawn: number[] = [];
    const component = defineComponent({
      id: 'title',
      fonts: [
        defineFont({ family: 'Hand', faces: [{ asset: 'hand.ttf' }], cssVariable: '--motion-font-hand' }),
      ],
      component: () =>
        h(Canvas, {
          width: 200,
          height: 50,
          style: { fontFamily: 'var(--motion-font-hand)' },
          draw({ context, element }) {
            const pen = context as CanvasRenderingContext2D;
            // The canvas doesn't resolve `var()` in a font, so the family is read from the
            // computed style.
            for (const family of [getComputedStyle(element).fontFamily, 'monospace']) {
              pen.font = `40px ${family}`;
              drawn.push(Math.round(pen.measureText('Title').width));
            }
          },
        }),
    });
    const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
    // Answers with the font whatever asset is asked for.
    const address = () => `data:font/ttf;base64,${font}`;
    const scene = await openComposition(definition, window.newStage(), address);
    await scene.prepareFrame(0);
    await scene.prepareFrame(1);
    return drawn;
  }, font);
  // The widths of the first frame serve as the measure for the second. Differing from `monospace`
  // shows that the family had an effect, and a font that came only after the first frame would
  // make the third number differ from the first.
  const [first, usual] = widths as [number, number];
  assert.notEqual(first, usual);
  assert.deepEqual(widths, [first, usual, first, usual]);
});
