import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { installedBrowser } from '../../desktop/runtime/installed-browser.mjs';
import { buildScript } from '../../scripts/build-bridge.ts';
import type * as TestScene from './test-scene.ts';

let browser: Browser;
let page: Page;
const folder = mkdtempSync(join(tmpdir(), 'frames-'));
// Decoding animated pictures needs a secure page.
const server = createServer((_request, answer) =>
  answer.setHeader('content-type', 'text/html').end('<body>'),
);

before(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  browser = await puppeteer.launch({
    executablePath: installedBrowser()!,
    args: ['--enable-unsafe-swiftshader', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
  });
  page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  await page.evaluate(
    `${await buildScript('motion-runtime/composition/test-scene.ts')};window.parts = script`,
  );
});
after(async () => {
  await browser?.close();
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

declare global {
  interface Window {
    parts: typeof TestScene;
  }
}

function moving(name: string, colours: readonly [string, number][]): string {
  const inputs = colours.flatMap(([colour, duration]) => [
    ...['-f', 'lavfi', '-i'],
    `color=${colour}:s=32x32:d=${duration}:r=10`,
  ]);
  const joined = `${colours.map((_colour, index) => `[${index}]`).join('')}concat=n=${colours.length}`;
  const path = join(folder, name);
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
  const seen = await page.evaluate(
    async (film, picture) => {
      const { createElement: h, useRef, openTestScene, GpuCanvas, Video, Image } = window.parts;
      const address = (type: string, base64: string) => `data:${type};base64,${base64}`;
      const found: Record<string, HTMLVideoElement & HTMLImageElement & HTMLCanvasElement> = {};
      const keep = (name: string) => (element: unknown) => {
        found[name] = element as never;
      };
      const darken = `#version 300 es
        precision highp float;
        uniform sampler2D title;
        uniform float strength;
        in vec2 vUv;
        out vec4 color;
        void main() { vec4 c = texture(title, vUv); color = vec4(c.rgb * strength, c.a); }`;
      const scene = openTestScene(
        () => {
          const title = useRef(null);
          const background = 'linear-gradient(rgb(255,0,0) 50%, rgb(0,0,255) 50%)';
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
        },
        { film: address('video/mp4', film), picture: address('image/gif', picture) },
      );
      const colourAt = (source: CanvasImageSource, y: number) => {
        const context = new OffscreenCanvas(40, 40).getContext('2d')!;
        context.drawImage(source, 0, 0);
        const [red = 0, green = 0, blue = 0] = context.getImageData(5, y, 1, 1).data;
        return [red, green, blue].map((value) => (value > 200 ? 'x' : value > 100 ? 'o' : '.')).join('');
      };
      const frames: string[] = [];
      for (const time of [0.05, 0.15, 1.5, 0.25, 0.05]) {
        await scene.frame(time);
        const { shader, film, picture } = found;
        frames.push(
          `${colourAt(film!, 5)} ${colourAt(picture!, 5)} ${colourAt(shader!, 2)} ${colourAt(shader!, 17)}`,
        );
      }
      scene.close();
      return frames;
    },
    film,
    picture,
  );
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
  const said = await page.evaluate(async () => {
    const { createElement: h, useRef, openTestScene, Canvas, GpuCanvas } = window.parts;
    type Options = Parameters<Parameters<Parameters<typeof Canvas>[0]['draw']>[0]['texture']>[1];
    const answers: Record<string, string> = {};
    async function draw(name: string, view: Parameters<typeof openTestScene>[0]) {
      const scene = openTestScene(view);
      answers[name] = await scene.frame(0).then(
        () => 'drawn',
        (error: Error) => error.message,
      );
      scene.close();
    }
    const reading =
      (content: string | undefined, options: Options, isInside = false) =>
      () => {
        const source = useRef<HTMLDivElement>(null);
        const canvas = h(Canvas, {
          width: 9,
          height: 9,
          draw: async ({ texture, element }) => {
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
    await draw('itself', reading(undefined, {}, true));
    await draw('without itself', reading(undefined, { exclude: [] }, true));
    await draw('too large', reading(undefined, { width: 8000, height: 8000 }));
    await draw('a page', reading('iframe', {}));
    const pass = (id: string, read: string) => ({
      id,
      fragmentShader: '',
      textures: { picture: { pass: read } },
    });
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
