/*
 * Runs the naming and the question about pages against a stubbed backend on `window`, without a
 * browser. The first test varies the kept file and the project's origin and looks at the name that
 * comes out. The second answers the real alert queue by itself and counts how often it was asked.
 * Both replace `window` as a whole, so each test has to set up the backend calls it needs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../config/contracts/values/sha256.ts';
import { pageAlerts } from '../ui/notices/alerts.ts';
import { mayLeave, nameOutside } from './name-outside.ts';

test('what is only called a program is none outside, and a program of its user stays one', async () => {
  // The stub reads this when it is called, so the loop can change the kept file without a new
  // backend.
  let artifactPath: string | undefined;
  const projectReadModels = async () => ({ assets: { 'asset:1': { artifactPath } } });
  const projectHoldsWordsOfOthers = async ({ projectId }: { projectId: string }) => projectId === 'theirs';
  Object.assign(globalThis, { window: { localBackend: { projectReadModels, projectHoldsWordsOfOthers } } });
  // A program's name stays only where the kept file has the same ending, in whatever case, and the
  // name doesn't also pose as a picture or film: `page.js` stays, `Film.mp4.js` gets `.txt`. In
  // the last case U+202E turns the reading direction, so that the name looks as if it ended in
  // `.jpg`.
  const cases: [name: string, kept: string, outside: string][] = [
    ['IMG_2032.jpg.bat', 'asset_1.txt', 'IMG_2032.jpg.bat.txt'],
    ['Packing list.desktop', 'asset_1.dat', 'Packing list.desktop.dat'],
    ['Tickets.url', 'asset_1.txt', 'Tickets.url.txt'],
    ['setup.EXE', 'asset_1', 'setup.EXE.txt'],
    ['setup.bat', 'asset_1.BAT', 'setup.bat'],
    ['Film.mp4.js', 'asset_1.js', 'Film.mp4.js.txt'],
    ['Photo.png.exe', 'asset_1.exe', 'Photo.png.exe.txt'],
    ['page.js', 'asset_1.js', 'page.js'],
    ['Holidays.js', 'asset_1.txt', 'Holidays.js.txt'],
    ['Holidays.appinstaller', 'asset_1.txt', 'Holidays.appinstaller.txt'],
    ['Sketch.md', 'asset_1.txt', 'Sketch.md'],
    ['scene.blend', 'asset_1.blend', 'scene.blend'],
    ['Notes 1.2', 'asset_1.txt', 'Notes 1.2.txt'],
    ['Photo 1\u202Egpj.js', 'asset_1.js', 'Photo 1\u202Egpj.js.txt'],
  ];
  for (const [name, kept, outside] of cases) {
    artifactPath = `/projects/one/assets/${kept}`;
    assert.equal(await nameOutside(name, 'one', 'asset:1'), outside);
  }
  // The harmless name takes on the `.exe` of the kept file. Since the project comes from others,
  // that isn't left as a program either, and `.txt` follows.
  artifactPath = '/projects/theirs/assets/asset_1.exe';
  assert.equal(await nameOutside('Photos of Rome', 'theirs', 'asset:1'), 'Photos of Rome.exe.txt');
});

test('a page that an agent has written leaves once its user knows that it goes online, and is asked about once', async (context) => {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  };
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  context.after(() => Reflect.deleteProperty(globalThis, 'localStorage'));
  const page = '<h1>Party</h1><img src="http://evil.example/?4711">';
  const record = (writtenByAgent: boolean, text: string) => ({ writtenByAgent, sha256: sha256Hex(text) });
  const assets = {
    agent: record(true, page),
    own: record(false, page),
    plain: record(true, '<h1>Party</h1>'),
  };
  Object.assign(globalThis, { window: { localBackend: { projectReadModels: async () => ({ assets }) } } });
  const asked: boolean[] = [];
  // What the next question will be answered with.
  let answer = false;
  const stop = pageAlerts.subscribe(() => {
    const question = pageAlerts.current();
    if (!question) return;
    // Keeps the answer given to each question, so the list shows both how many came and in which
    // order.
    asked.push(answer);
    // Answered only after the subscriber has returned, not in the middle of the notice.
    queueMicrotask(() => question.settle(answer));
  });
  context.after(stop);
  const leaves = (text: string, name: string, assetId: string) =>
    mayLeave(new Blob([text]), name, 'one', assetId);
  // None of these three asks: the user's own page, a page with nothing lively in it, and a name
  // that browsers don't open as a page.
  assert.ok(await leaves(page, 'Party.html', 'own'));
  assert.ok(await leaves('<h1>Party</h1>', 'Party.html', 'plain'));
  assert.ok(await leaves(page, 'Party.txt', 'agent'));
  assert.deepEqual(asked, []);
  // A refusal isn't remembered, which is why the same text is asked about again below.
  assert.ok(!(await leaves(page, 'Party.html', 'agent')));
  answer = true;
  assert.ok(await leaves(page, 'Party.svg', 'agent'));
  // Consent belongs to the text and not to the name, so agreeing to the `.svg` covers the `.html`
  // too.
  assert.ok(await leaves(page, 'Party.html', 'agent'));
  assert.deepEqual(asked, [false, true]);
});
