import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { zipSync } from 'fflate';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { DRAWING_ANIMATION_PRESET } from '../../../config/contracts/drawing/drawing-scene.ts';
import { sha256BytesHexNow } from '../../../config/contracts/values/sha256.ts';
import { createTestMedia } from '../../../local-backend/media/test-media.ts';
import { buildScript } from '../../../scripts/build-bridge.ts';
import { registerMotionScriptIpc } from './motionScriptIpc.ts';

const media = createTestMedia({ after });
const text = (value: string) => new TextEncoder().encode(value);
const closing = new AbortController();
let script = '';
before(async () => {
  script = await buildScript('motion-runtime/page/motion-page.ts');
});

const drawing = {
  id: 'drawing',
  type: 'file',
  position: { x: 10, y: 20 },
  size: { width: 100, height: 80 },
  data: { customNodeTypeId: DRAWING_ANIMATION_PRESET.id },
} as CanvasNode;
const place = { projectId: 'film', canvasId: 'film', sourceNodeId: 'drawing' };

/** One window, and a store that keeps what comes in. */
function openHost() {
  const imports: { path: string; items: { sourcePath: string; position: object }[] }[] = [];
  let handle: (sender: never, request: unknown) => Promise<Record<string, unknown>> = async () => ({});
  const nodes = [drawing];
  registerMotionScriptIpc({
    ipc: {
      handle(_channel, answer) {
        handle = answer as typeof handle;
        return () => {};
      },
    },
    projectStore: {
      openProject: async () => ({ document: { nodes, edges: [] } }),
      getAsset: async () => null,
      async importAssets(_id: string, { items }: never) {
        const [item] = items as { sourcePath: string; position: object }[];
        const path = join(media.folder, `film-${imports.length}.mp4`);
        copyFileSync(item!.sourcePath, path);
        imports.push({ path, items });
        return { ok: true, revision: 2, ledgerId: 3, placements: [] };
      },
    } as never,
    storage: { resolveAsset: () => '' } as never,
    ffmpeg: () => 'ffmpeg',
    pageScript: () => script,
    closing: closing.signal,
  });
  const listeners: (() => void)[] = [];
  const page = {
    destroyed: false,
    on(_name: string, listener: () => void) {
      listeners.push(listener);
      return () => {};
    },
  };
  return {
    imports,
    nodes,
    render: (request: object) => handle({ page } as never, { ...place, ...request }),
    leave() {
      for (const listener of listeners) listener();
    },
  };
}

function pack(members: Record<string, Uint8Array>, projectType = 'standard'): Uint8Array {
  const files = Object.entries(members).map(([path, bytes]) => ({
    path,
    size: bytes.length,
    sha256: sha256BytesHexNow(bytes),
  }));
  const manifest = { format: 'fabrio-motion-project', version: 2, projectType, files };
  return zipSync({ ...members, 'manifest.json': text(JSON.stringify(manifest)) });
}

const settings = { width: 320, height: 180, fps: 10, duration: 2 };
const config = (more: object = {}) =>
  text(
    JSON.stringify({
      version: 3,
      runtimeVersion: 1,
      projectType: 'standard',
      entry: 'src/motion.js',
      ...settings,
      ...more,
    }),
  );
const colourAt = (film: string, time: number, x = 160, y = 90): number[] => {
  const filters = `crop=1:1:${x}:${y},format=rgb24`;
  const args = ['-v', 'error', '-ss', String(time), '-i', film, '-frames:v', '1', '-vf', filters];
  return [...execFileSync('ffmpeg', [...args, '-f', 'rawvideo', '-'])];
};
const leftBehind = () =>
  readdirSync(tmpdir()).filter((name) => name.startsWith(`Fabrio-motion-render-${process.pid}-`));

test('a package with a picture, a film and a sound becomes a film beside its drawing', async () => {
  const host = openHost();
  const make = (name: string, ...args: string[]) => readFileSync(media.make(name, ...args));
  const source = `
    import picture from './red.png';
    import film from './blue.mp4';
    export default async ({ root, media }) => {
      const image = new Image();
      image.src = picture;
      await image.decode();
      const video = await media.video(film);
      for (const [element, left] of [[image, 0], [video.element, '50%']]) {
        Object.assign(element.style, { position: 'absolute', left, width: '50%', height: '100%', objectFit: 'fill' });
        root.append(element);
      }
      return { prepareFrame: (time) => video.prepareFrame(time) };
    };`;
  const archive = pack({
    'work/zv.json': config({ audio: [{ src: 'src/beep.wav', start: 1, fadeOut: 0.5 }] }),
    'work/src/motion.js': text(source),
    'work/src/red.png': make('red.png', '-f', 'lavfi', '-i', 'color=red:s=64x64', '-frames:v', '1'),
    'work/src/blue.mp4': make(
      'blue.mp4',
      '-f',
      'lavfi',
      '-i',
      'color=blue:s=64x64:d=2',
      '-pix_fmt',
      'yuv420p',
    ),
    'work/src/beep.wav': make('beep.wav', '-f', 'lavfi', '-i', 'sine=d=1'),
  });
  const answer = await host.render({ archive });
  assert.partialDeepStrictEqual(answer, { ok: true, revision: 2 });
  const { path, items } = host.imports[0]!;
  assert.partialDeepStrictEqual(items[0], {
    sourceNodeId: 'drawing',
    position: { x: 150, y: 20 },
    metadata: { width: 320, height: 180, duration: 2 },
  });
  const [red] = colourAt(path, 1, 80);
  const [, , blue] = colourAt(path, 1, 240);
  assert.ok(red! > 200 && blue! > 200, `${red} ${blue}`);
  const volumeAt = (start: number) => {
    const args = [
      '-hide_banner',
      '-ss',
      String(start),
      '-t',
      '0.3',
      '-i',
      path,
      '-af',
      'volumedetect',
      '-f',
      'null',
      '-',
    ];
    const told = execFileSync('sh', ['-c', 'ffmpeg "$@" 2>&1', 'sh', ...args], { encoding: 'utf8' });
    return Number(/mean_volume: (-?[\d.]+)/.exec(told)?.[1] ?? -99);
  };
  assert.ok(volumeAt(0.3) < -60 && volumeAt(1.1) > -30);
  assert.deepEqual(leftBehind(), []);
});

test('what a script does that it may not, and what never ends, ends with its sentence', async () => {
  const host = openHost();
  const heard: string[] = [];
  const server = createServer((request, response) => {
    heard.push(String(request.url));
    response.end();
  });
  server.on('connection', () => heard.push('connection'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  after(() => server.close());
  const address = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  const scene = (body: string) => `export default () => ({ async prepareFrame(time) { ${body} } });`;
  const cases: [string, string | RegExp][] = [
    [
      scene(`
        const tries = [
          () => fetch('${address}/fetch'),
          () => new WebSocket('${address.replace('http', 'ws')}'),
          () => new RTCPeerConnection(),
          () => { const frame = document.createElement('iframe'); frame.src = '${address}/frame'; document.body.append(frame); },
          () => { const image = new Image(); image.src = '${address}/image'; },
          () => window.open('${address}/window'),
          () => navigator.sendBeacon('${address}/beacon'),
        ];
        for (const attempt of tries) try { await attempt(); } catch {}`),
      '',
    ],
    [scene('while (time > 0.1) ;'), 'motion_call_late'],
    [scene(`location.href = '${address}/elsewhere'; await new Promise(() => {});`), 'motion_script_left'],
    [scene("throw new Error('own words');"), /own words/],
    ['export default 3;', /入口需要 export default 函数。/],
  ];
  for (const [source, expected] of cases) {
    const made = host.render({ source, ...settings, duration: 0.3, preview: true });
    if (expected === '') assert.ok((await made).previewBytes);
    else await assert.rejects(made, typeof expected === 'string' ? { code: expected } : expected);
  }
  const download = `Object.assign(document.createElement('a'), { href: '${address}/x', download: 'x' }).click();`;
  await Promise.allSettled([
    host.render({ source: scene(download), ...settings, duration: 0.3, preview: true }),
  ]);
  assert.deepEqual(heard, []);
  assert.deepEqual(leftBehind(), []);
});

test('one film a window, and none once it has gone', async () => {
  const host = openHost();
  const long = { source: 'export default () => ({ prepareFrame() {} });', ...settings, duration: 60 };
  const made = host.render(long);
  await assert.rejects(host.render(long), { code: 'motion_render_busy' });
  setTimeout(host.leave, 1500);
  await assert.rejects(made, { code: 'motion_cancelled' });
  assert.deepEqual(leftBehind(), []);
  assert.deepEqual(host.imports, []);
  host.nodes.pop();
  await assert.rejects(host.render(long), { code: 'motion_node_missing' });
});
