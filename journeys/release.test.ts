// A release on a machine that has no Python and no ffmpeg of its own, and where nobody has set anything.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, globSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { buildRelease } from '../scripts/release.ts';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { removeFolder } from './remove-folder.ts';
import { until } from './until.ts';

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
type Answer = any;

const media = createTestMedia({ after });
const folder = mkdtempSync(join(tmpdir(), 'fabrio-release-'));
const home = join(folder, 'home');
/** It works in the machine's own temporary folder, where another one may draw the same at the same time. */
const projectId = `film-${randomUUID()}`;
/**
 * A mount namespace of one's own needs rights that not every machine grants, so it is tried out
 * with `true`. Where that fails, the setup returns at once and both tests are skipped.
 */
const isAllowed = process.platform === 'linux' && spawnSync('unshare', ['-m', 'true']).status === 0;
/** Nothing of these is left for whoever runs in there. */
const HIDDEN = [
  ...globSync('/usr/{bin,local/bin}/{python,ffmpeg,ffprobe,node}*'),
  ...globSync('/usr/lib/python3*'),
  ...globSync('/usr/lib/*/libav*'),
];
/**
 * `for p; do` walks the positional parameters of the shell. A folder gets an empty tmpfs laid over
 * it, a file gets /dev/null. The mounts exist in the namespace of `unshare -m`, so the machine's
 * own files stay visible to everyone else.
 */
const HIDE =
  'for p; do if [ -d "$p" ]; then mount -t tmpfs none "$p"; else mount --bind /dev/null "$p"; fi; done';

let application: ChildProcess;
let ask: (path: string, body?: object) => Promise<Answer>;

// Builds the release, starts it with the programs hidden and prepares `ask`. The steps depend on
// each other: the session file appears once the release runs, it holds the token, and `ask` sends
// that token with each request.
before(async () => {
  if (!isAllowed) return;
  const out = join(folder, 'release');
  assert.deepEqual(
    await buildRelease({ out, target: { platform: 'linux', arch: process.arch as 'x64' } }),
    [],
  );
  const port = await freePort();
  // `env -i` drops everything inherited, so the release sees these three variables and no setting
  // of this machine can help it along.
  const environment = `env -i HOME="${home}" PATH=/usr/bin:/bin QUILLION_AGENT_PORT=${port}`;
  // The hiding must be done before the release starts. `exec` then puts the release in the place
  // of the shell, so the `kill` of the teardown does not stop at a shell in between.
  const start = `mkdir -p "${home}" && ${HIDE} && exec ${environment} "${join(out, 'Fabrio')}"`;
  // The `sh` after the script becomes `$0`, and the paths follow from `$1` on. Without it the
  // first path would be taken for the name of the script and would stay visible.
  application = spawn('unshare', ['-m', 'sh', '-c', start, 'sh', ...HIDDEN], { stdio: 'inherit' });
  const credential = join(home, `.local/state/Fabrio/bridge-sessions/${port}.json`);
  await until(() => existsSync(credential), 'the server');
  const { sessionToken } = JSON.parse(readFileSync(credential, 'utf8'));
  ask = async (path, body) => {
    const headers = { 'X-Quillion-Token': sessionToken, 'Content-Type': 'application/json' };
    // Without a body this is undefined, and spreading undefined adds nothing, so the request stays
    // a GET.
    const sent = body && { method: 'POST', body: JSON.stringify(body) };
    return (await fetch(`http://127.0.0.1:${port}${path}`, { headers, ...sent })).json();
  };
  // As long as nothing listens on the port, `fetch` rejects; the catch turns that into undefined,
  // which means to go on waiting.
  await until(async () => (await ask('/api/projects').catch(() => undefined)) !== undefined, 'an answer');
});
after(async () => {
  // Undefined when the setup returned early. Otherwise the exit is awaited, so that the release no
  // longer writes into the folder being removed.
  if (application) {
    application.kill();
    await once(application, 'exit');
  }
  removeFolder(folder);
});

test('a drawing becomes a film, and an effect follows a thing in a video', { skip: !isAllowed }, async () => {
  const drawing = {
    id: 'drawing',
    type: 'file',
    position: { x: 0, y: 0 },
    data: { status: 'missing', customNodeTypeId: 'builtin-drawing-animation' },
  };
  await ask('/api/projects', { projectId, initialDocument: { nodes: [drawing], edges: [] } });
  const still = { x: 160, y: 90, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
  const box = { id: 'box', name: '', type: 'rect', width: 80, height: 40, color: '#cc3322' };
  const scene = {
    ...{ version: 1, width: 320, height: 180, fps: 24, duration: 1, background: '#ffffff' },
    layers: [{ ...box, keyframes: [{ time: 0, ...still }] }],
  };
  const drawn = { projectId, sourceNodeId: 'drawing', actionId: 'video.draw-animation', settings: { scene } };
  const film = await ask('/api/media/transform', drawn);
  assert.ok(film.ok, JSON.stringify(film));

  // One second of grey at ten frames a second, with a patch of 80 by 60 sliding over it at y = 60.
  // The patch is at x = 40 in the first frame and at 76 in the last, where t = 0.9. It is a single
  // frame of the test pattern held in a loop, so nothing but its place changes.
  const path = media.make(
    'moving.mov',
    ...['-f', 'lavfi', '-i', 'color=gray:s=320x180:r=10:d=1'],
    ...['-f', 'lavfi', '-i', 'testsrc2=s=80x60:r=1:d=1,trim=end_frame=1,loop=-1:1,fps=10'],
    ...['-filter_complex', "overlay=x='40+40*t':y=60:shortest=1", '-t', '1'],
  );
  // Asked for right before the import, which names the revision it expects; the steps above may
  // have moved the project on.
  const { revision: expectedRevision } = await ask(`/api/projects/${projectId}`);
  const item = { projectId, expectedRevision, kind: 'video', nodeId: 'moving', sourcePath: path };
  const { assetId } = await ask('/api/assets/import', item);
  // The corners of the patch at t = 0, clockwise from the top left, as shares of the frame. (40,
  // 60) becomes (0.125, 0.333), and (120, 120) becomes (0.375, 0.667). The first two corners take
  // the upper edge, the others the lower one.
  const quad = [40, 120, 120, 40].map((x, at) => [x / 320, (at < 2 ? 60 : 120) / 180]);
  const target = {
    ...{ id: 'sign', label: 'Sign', mode: 'plane', keyframes: [{ time: 0, quad }] },
    layers: [{ type: 'mask', color: '#ff0000' }],
  };
  const tracked = await ask('/api/media/transform', {
    ...{ projectId, assetId, sourceNodeId: 'moving', actionId: 'video.track-composite' },
    settings: { trackingRecipe: { version: 1, targets: [target] } },
  });
  assert.ok(tracked.ok, JSON.stringify(tracked));
});

test('the release finds all that it ought to bring', { skip: !isAllowed }, async (context) => {
  const display = await openVirtualDisplay();
  context.after(() => display.close());
  const profile = join(folder, 'checked');
  const env = {
    HOME: home,
    PATH: '/usr/bin:/bin',
    ...display.env,
    QUILLION_AGENT_PORT: String(await freePort()),
  };
  const args = ['--release-smoke', `--user-data-dir=${profile}`];
  // Just ffmpeg and ffprobe are hidden in this run; Python, Node and the libraries of the machine
  // stay visible.
  const programs = HIDDEN.filter((path) => /\/ff(?:mpeg|probe)$/.test(path));
  // The path of the program comes in through the environment and each argument is quoted, so a
  // space in the temporary folder does not split them.
  const start = `${HIDE} && exec "$PROGRAM" ${args.map((each) => `'${each}'`).join(' ')}`;
  const run = spawn('unshare', ['-m', 'sh', '-c', start, 'sh', ...programs], {
    env: { ...env, PROGRAM: join(folder, 'release/Fabrio') },
    stdio: 'inherit',
  });
  // The event hands over code and signal; null says that no signal ended the run.
  assert.deepEqual(await once(run, 'exit'), [0, null]);
  const report = JSON.parse(readFileSync(join(profile, 'release-smoke-report.json'), 'utf8'));
  assert.deepEqual(
    report.plans.map(({ missing }: Answer) => missing),
    [[], [], []],
  );
  // The machine's own ffprobe is hidden, so the report has to name the one inside the release
  // folder.
  assert.equal(report.media.ffprobe, join(folder, 'release/resources/ffmpeg/ffprobe'));
  assert.equal(report.media.phonePhotos, 'shown');
  assert.equal(report.modelPolicy, 'models-are-the-users-own');
  assert.equal(report.rendererSurfaces.surfaces.length, 19);
});
