/*
 * Runs scripts from source to finished film and checks the picture, the sound and the errors that
 * a caller gets. The page script is built once, while each test opens its own host, whose imports
 * therefore start empty and whose film cannot keep another test's host busy. ffmpeg makes the
 * media and measures the result, so it must be on the path. Each test also checks that no work
 * folder of this process stays behind, whether its film was made, failed or was cancelled.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { after, before, test } from 'node:test';
import { createTestMedia } from '../../../local-backend/media/test-media.ts';
import { buildScript } from '../../../scripts/build-bridge.ts';
import { colourAt, openTestMotionHost, packMotion, reaching, textBytes } from './test-motion-host.ts';

const media = createTestMedia({ after });
const closing = new AbortController();
let script = '';
before(async () => {
  script = await buildScript('motion-runtime/page/motion-page.ts');
});

function openHost() {
  const host = openTestMotionHost({ pageScript: () => script, closing: closing.signal });
  after(host.close);
  return host;
}

const settings = { width: 320, height: 180, fps: 10, duration: 2 };
/**
 * The values in more are spread last, so they can replace any of the others.
 */
const config = (more: object = {}) =>
  textBytes(
    JSON.stringify({
      version: 3,
      runtimeVersion: 1,
      projectType: 'standard',
      entry: 'src/motion.js',
      ...settings,
      ...more,
    }),
  );
/**
 * The process id in the name keeps folders of other test processes out of the count.
 */
const leftBehind = () =>
  readdirSync(tmpdir()).filter((name) => name.startsWith(`Fabrio-motion-render-${process.pid}-`));

test('a package with a picture, a film and a sound becomes a film beside its drawing', async () => {
  const host = openHost();
  const make = (name: string, ...args: string[]) => readFileSync(media.make(name, ...args));
  // The picture fills the left half and the film the right. In a frame 320 wide, x = 80 and x =
  // 240 are the middles of the two, where the colours are read below.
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
  const archive = packMotion({
    'work/zv.json': config({ audio: [{ src: 'src/beep.wav', start: 1, fadeOut: 0.5 }] }),
    'work/src/motion.js': textBytes(source),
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
  // volumedetect reports on the error stream, which execFileSync does not return, so a shell joins
  // the two streams. The second sh only fills $0, and the arguments pass through "$@" unparsed.
  // Without a match the result is -99, which reads as silence: it meets the first bound below and
  // fails the second.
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
  // The beep lasts one second and starts at 1. The window from 0.3 to 0.6 lies before it, and the
  // one from 1.1 to 1.4 ends before the fade begins at 1.5.
  assert.ok(volumeAt(0.3) < -60 && volumeAt(1.1) > -30);
  assert.deepEqual(leftBehind(), []);
});

test('what a script does that it may not, and what never ends, ends with its sentence', async () => {
  const host = openHost();
  const heard: string[] = [];
  // Both connections and requests are noted, so an empty list at the end means that no script even
  // opened a socket.
  const server = createServer((request, response) => {
    heard.push(String(request.url));
    response.end();
  });
  server.on('connection', () => heard.push('connection'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  after(() => server.close());
  const address = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  const scene = (body: string) => `export default () => ({ async prepareFrame(time) { ${body} } });`;
  // An empty expectation means that the film is made although its script tries to reach the
  // server. The endless loop lets early frames pass and then blocks the page's own thread, so only
  // a limit kept outside the page can end it.
  const cases: [string, string | RegExp][] = [
    [
      scene(`
        ${reaching(address)}`),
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
  // Whether this film succeeds does not matter, only that the download never reaches the server,
  // so either outcome is accepted.
  await Promise.allSettled([
    host.render({ source: scene(download), ...settings, duration: 0.3, preview: true }),
  ]);
  assert.deepEqual(heard, []);
  assert.deepEqual(leftBehind(), []);
});

test('one film a window, and none once it has gone', async () => {
  const host = openHost();
  // Sixty seconds at 10 frames a second are long enough to be still under way when the window
  // leaves after 1.5 seconds.
  const long = { source: 'export default () => ({ prepareFrame() {} });', ...settings, duration: 60 };
  const made = host.render(long);
  await assert.rejects(host.render(long), { code: 'motion_render_busy' });
  setTimeout(host.leave, 1500);
  await assert.rejects(made, { code: 'motion_cancelled' });
  assert.deepEqual(leftBehind(), []);
  assert.deepEqual(host.imports, []);
  host.nodes.pop();
  // The error is about the node and not motion_render_busy, so the cancelled film has given up its
  // place.
  await assert.rejects(host.render(long), { code: 'motion_node_missing' });
});
