// The application itself, closed with an edit that nobody has saved yet.
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { scheduleStorageMigration } from '../desktop/storage/storage-migration.ts';
import { buildScript } from '../scripts/build-bridge.ts';
import { until } from './until.ts';
import { openWindowSetup, type WindowSetup } from './window-setup.ts';

let setup: WindowSetup;
let page: string;
let host: ChildProcess | undefined;

before(async () => {
  setup = await openWindowSetup();
  const script = await buildScript('journeys/saving-page.ts');
  page = setup.file(
    'page.html',
    `<meta charset="utf-8"><div id="root"><p>Title</p><input></div><script>${script}</script>`,
  );
});
after(async () => {
  host?.kill('SIGKILL');
  await setup.close();
});

async function start(title: string): Promise<ChildProcess> {
  const started = spawn(
    process.execPath,
    ['dist/programs/desktop.js', `--user-data-dir=${join(setup.folder, 'data')}`],
    {
      cwd: join(import.meta.dirname, '..'),
      env: {
        ...process.env,
        HOME: setup.folder,
        FABRIO_DEVELOPMENT: '1',
        FABRIO_RENDERER_URL: pathToFileURL(page).href,
      },
      stdio: ['ignore', 'inherit', 'inherit'],
      // A process group of its own, as a terminal gives to what is started in it.
      detached: true,
    },
  );
  host = started;
  await setup.inFront(title);
  return started;
}

/** Answers the title of the window, which shows what was typed. */
async function type(): Promise<string> {
  // While the page still rests behind a dialog, it takes no key.
  await until(async () => {
    await setup.press('x');
    return (await setup.activeTitle()).endsWith('x');
  }, 'the typed text');
  // Keys arrive in their order.
  await setup.press('y');
  return until(async () => /.*y$/.exec(await setup.activeTitle())?.[0] ?? '', 'the last key');
}

test('an edit is there at the next start, also when the projects move meanwhile, after a session that ended cleanly', async () => {
  const first = await start('first');
  await type();
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Escape');
  const title = await type();
  // It may be over before the last look at the question.
  const firstEnd = once(first, 'exit');
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  assert.deepEqual(await firstEnd, [0, null]);
  const session = join(setup.folder, 'data/runtime-diagnostics/crashes/desktop-session.json');
  assert.match(readFileSync(session, 'utf8'), /"state": "clean"/);

  const data = join(setup.folder, 'data');
  const place = join(setup.folder, 'another disk', 'projects');
  scheduleStorageMigration(join(data, 'storage-migration.json'), join(data, 'Fabrio', 'projects'), place);
  const second = await start(title);
  await type();
  assert.ok(existsSync(join(place, 'film')), 'it opened from where the projects were moved to');
  const secondEnd = once(second, 'exit');
  // Ctrl+C reaches the whole group, and the host once more through its parents.
  process.kill(-second.pid!, 'SIGINT');
  second.kill('SIGINT');
  await setup.answer('退出 Fabrio', 'Return');
  assert.deepEqual(await secondEnd, [0, null]);
});
