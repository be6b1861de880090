// Windows, pages and dialogs of the desktop runtime, in the real browser.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import puppeteer from 'puppeteer-core';
import type { AppWindow } from '../desktop/runtime/desktop-runtime.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { READING_MS } from './hand.ts';
import { until } from './until.ts';
import { openWindowSetup, type WindowSetup } from './window-setup.ts';

/**
 * Drives the desktop runtime in a real browser: calls between page and host, sizes before a window
 * is shown, dialogs answered by pressed keys, and the end of windows and browser. The hook before
 * the tests starts a small site, then opens the setup and loads a test page into the window they
 * share. Order matters among the tests: that window stays hidden until the painting test shows it,
 * the dialog tests need it in front, and the last test closes it. Keys, and the waiting for a
 * window in front, come through `setup`.
 */
let setup: WindowSetup;
let window: AppWindow;
/**
 * Holds each call of the echo handler with the id of the window it came from. The first test
 * compares the whole list after one call, so no echo may come before it.
 */
const calls: unknown[][] = [];
const site = createServer((_, response) => {
  response.setHeader('content-type', 'text/html');
  response.end('<title>site</title><script>top.postMessage(typeof localBackend, "*")</script>');
});
const bridgeScript = 'window.localBackend = desktopBridge;';
let port: number;

before(async () => {
  site.listen(0, '127.0.0.1');
  await once(site, 'listening');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // Chosen before the setup because the runtime takes the debugging port when it is created; the
  // tests later connect to the browser through it.
  port = await freePort();
  setup = await openWindowSetup(String(port));
  const { ipc, windows } = setup.runtime;
  ipc.handle('echo', (sender, ...args) => {
    calls.push([sender.window.id, ...args]);
    return args;
  });
  ipc.handle('fail', () => {
    throw Object.assign(new Error('保存失败'), { code: 'save_failed', values: { nodes: 2 } });
  });
  ipc.value('origin', () => address);
  // `atStart` is taken while the document is still being parsed, so 'object' shows that the bridge
  // is there before the page's first script. One frame comes from another origin, the other is
  // sandboxed without an origin of its own, and both report into `seen`.
  const page = setup.file(
    'page.html',
    `<title>Test page</title><script>
      seen = []; atStart = typeof localBackend;
      reachable = Object.getOwnPropertyNames(window).filter((name) => /^host_/.test(name));
      addEventListener('message', (event) => seen.push(event.data));
    </script>
    <iframe src="${address}"></iframe>
    <iframe sandbox="allow-scripts" srcdoc="<script>top.postMessage(typeof localBackend, '*')</script>"></iframe>
    <textarea id="text"></textarea><a id="link" href="https://example.test/a">link</a>`,
  );
  window = await windows.create({ place: () => ({ width: 1000, height: 700 }), show: false, bridgeScript });
  await window.page.load(pathToFileURL(page).href);
});
after(async () => {
  site.close();
  await setup.close();
});

/**
 * `sizes` is assigned without a declaration, so it becomes a global that later calls can read,
 * while `size` stays inside the block. The first entry is the size at the time of the call; each
 * resize adds one.
 */
const recordSizes = ({ page }: AppWindow) =>
  page.evaluate(`{
    const size = () => innerWidth + ' ' + innerHeight;
    sizes = [size()];
    addEventListener('resize', () => sizes.push(size()));
  }`);

test('a page calls the host, its frames and other pages do not', async () => {
  const { page } = window;
  assert.deepEqual(await page.evaluate('[atStart, reachable]'), ['object', []]);
  const answer = await page.evaluate(`localBackend.invoke('echo', undefined, new Uint8Array([7]), '文')
    .then(([none, bytes, text]) => [none === undefined, bytes instanceof Uint8Array, bytes[0], text])`);
  assert.deepEqual(answer, [true, true, 7, '文']);
  assert.deepEqual(calls, [[window.id, undefined, new Uint8Array([7]), '文']]);
  const told = `localBackend.invoke('fail').catch(({ message, code, values }) => [message, code, values])`;
  assert.deepEqual(await page.evaluate(told), ['保存失败', 'save_failed', { nodes: 2 }]);
  assert.match(String(await page.evaluate('localBackend.values.origin')), /^http:/);
  // Nonsense from a page that has broken its own language does not reach the host.
  const nonsense = `{ const { stringify } = JSON; JSON.stringify = () => '{'; localBackend.send('any'); JSON.stringify = stringify; }`;
  await page.evaluate(nonsense);
  assert.deepEqual(await page.evaluate(`localBackend.invoke('echo', 1)`), [1]);
  // An answer that the page can't read is none to wait for, however it comes.
  const unread = (given: string) => `{
    const { parse } = JSON;
    JSON.parse = () => { throw new Error('too long'); };
    localBackend.invoke('echo', ${given}).catch(({ code }) => code).finally(() => { JSON.parse = parse; });
  }`;
  // A short answer and one of 3,000,000 bytes must fail alike. `JSON.parse` is put back before the
  // promise settles, so the next round starts with a working one.
  for (const given of ['1', 'new Uint8Array(3_000_000)'])
    assert.equal(await page.evaluate(unread(given)), 'host_answer_unreadable');
  assert.deepEqual(await page.evaluate(`localBackend.invoke('echo', 1)`), [1]);
  await until(async () => (await page.evaluate('seen.length')) === 2, 'both frames');
  assert.deepEqual(await page.evaluate('seen'), ['undefined', 'undefined']);

  // Connects to the same browser from outside and opens the same address in a tab that the runtime
  // did not create. The bridge belongs to the window, not to the address, so the type there is
  // 'undefined'.
  const visitor = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
  const foreign = await visitor.newPage();
  await foreign.goto(page.address);
  assert.equal(await foreign.evaluate('typeof localBackend'), 'undefined');
  await foreign.close();
  // Disconnecting leaves the browser running for the next tests; closing it from here would end
  // it.
  await visitor.disconnect();
});

test('long bytes arrive in their turn, also where the page can be lent no file', async () => {
  const { page } = window;
  // A message without bytes or text gives undefined for their lengths, which turns into null on
  // the way back from the page.
  await page.evaluate(`{
    got = [];
    localBackend.on('long', ({ name, bytes, text }) => got.push([name, bytes?.length, bytes?.at(-1), text?.length]));
  }`);
  const lent = join(setup.folder, 'user-data', 'chromium', 'lent');
  const long = (last: number) => new Uint8Array(3_000_000).fill(last);
  for (const round of [1, 2]) {
    page.send('long', { name: 'first', bytes: long(round), text: '文'.repeat(2_000_000) });
    page.send('long', { name: 'second', bytes: new Uint8Array([round]) });
    page.send('long', { name: 'third' });
    await until(async () => (await page.evaluate('got.length')) === 3, 'all of them');
    assert.deepEqual(await page.evaluate('got.splice(0)'), [
      ['first', 3_000_000, round, 2_000_000],
      ['second', 1, round, null],
      ['third', null, null, null],
    ]);
    // Round 2 can't ask this: a plain file then stands in place of the folder, and reading it as a
    // folder throws.
    if (round === 1) await until(() => readdirSync(lent).length === 0, 'the file to be gone');
    // Nothing can be written there any more.
    rmSync(lent, { recursive: true });
    // A plain file under the folder's name lets no file be created below it, so round 2 has to
    // pass the bytes in another way.
    writeFileSync(lent, '');
  }
});

test('a page paints before it is shown, and does not leave what it shows', async () => {
  const { page } = window;
  assert.equal(window.visible, false);
  const permission = `navigator.permissions.query({ name: 'clipboard-read' }).then(({ state }) => state)`;
  assert.equal(await page.evaluate(permission), 'granted');
  // A start looks at each document that comes, and on a busy machine two come at once.
  const seen = await Promise.all([page.capture(), page.capture()]);
  assert.deepEqual(
    seen.map(({ width, height }) => [width, height]),
    [
      [1000, 700],
      [1000, 700],
    ],
  );
  // Recording starts before the window is shown, so a resize caused by showing it would add a
  // second entry and fail the check.
  await recordSizes(window);
  await window.show();
  assert.deepEqual(await page.evaluate('sizes'), ['1000 700'], 'the page has its size all along');
  await page.setBackgroundThrottling(true);
  await setup.inFront('Test page');

  const opened: string[] = [];
  page.on('open', ({ address }) => opened.push(address));
  // Three ways to leave: the link and `window.open` must each be reported as an address, while the
  // assignment to `location` must neither be reported nor move the page.
  await page.evaluate(
    `link.click(); window.open('https://example.test/b'); location.href = 'https://example.test/c'`,
  );
  await until(() => opened.length === 2, 'both addresses');
  await page.evaluate('location.reload()');
  await setup.press('F5');
  // Nothing can be awaited here, as the check is that no further address arrives; the pause gives
  // one time to come.
  await sleep(200);
  assert.deepEqual(opened, ['https://example.test/a', 'https://example.test/b']);
  assert.equal(await page.evaluate('location.href + typeof atStart'), `${page.address}string`);
});

test('a page that is loaded anew has left before its successor says a word, and leaves with its window', async () => {
  const { ipc, windows } = setup.runtime;
  const order: string[] = [];
  ipc.on('begun', () => order.push('begun'));
  const own = await windows.create({ place: () => ({ width: 600, height: 400 }), show: false, bridgeScript });
  const file = setup.file('begins.html', `<title>Begins</title><script>localBackend.send('begun')</script>`);
  await own.page.load(pathToFileURL(file).href);
  // Listens only after the first load. Reloading then gives 'left' and the second 'begun', and
  // destroying gives the last 'left', four entries with the first 'begun'.
  own.page.on('left', () => order.push('left'));
  await own.page.reload();
  own.destroy();
  await until(() => order.length === 4, 'the end of the window');
  assert.deepEqual(order, ['begun', 'left', 'begun', 'left']);
});

test('a window that takes no size while it is hidden has its page laid out all the same', async () => {
  const { windows } = setup.runtime;
  const small = await windows.create({ place: () => ({ width: 600, height: 400 }), show: false });
  await small.page.load(pathToFileURL(setup.file('small.html', '<title>Small</title>')).href);
  // With the page's own `resizeTo` doing nothing, the new size can't come by that way, yet the
  // layout must still reach a width of 900.
  await small.page.evaluate('resizeTo = () => {}');
  await small.setBounds({ width: 900, height: 650 });
  await until(async () => (await small.page.evaluate('innerWidth')) === 900, 'the size');
  await recordSizes(small);
  await small.show();
  const inSight = () => small.page.evaluate(`innerWidth + ' ' + innerHeight`);
  await until(async () => (await inSight()) === '900 650', 'the size in sight');
  const sizes = (await small.page.evaluate('sizes')) as string[];
  // Only widths are compared: '900 650' gives '900', and the set must hold nothing else. Heights
  // may differ while the window comes into sight.
  assert.deepEqual([...new Set(sizes.map((size) => size.split(' ')[0]))], ['900']);
  small.destroy();
  await setup.inFront('Test page');
});

/** What has just come into sight takes no key for a moment; a person presses the last one again while it is there. */
async function pressUntilAnswered<Answer>(
  title: string,
  answer: Promise<Answer>,
  keys: readonly string[],
): Promise<Answer> {
  let isAnswered = false;
  void answer.finally(() => {
    isAnswered = true;
  });
  // Each key but the last is pressed once, since a repeated Left would move the choice further;
  // for 'Left', 'Return' only Return is repeated.
  for (const key of keys.slice(0, -1)) {
    await setup.press(key);
    await sleep(60);
  }
  await until(async () => {
    // Pressed only while the dialog is the active window, so that a repeated key doesn't land in
    // the window behind it.
    if (!isAnswered && (await setup.activeTitle()) === title) await setup.press(keys.at(-1)!);
    await sleep(READING_MS);
    return isAnswered;
  }, 'the answer');
  return answer;
}

test('a message box is answered by keys, and keeps its owner from input', async () => {
  const { dialogs } = setup.runtime;
  const ask = async (...keys: string[]) => {
    // Return is already down when the box appears and is let go only after the box has been in
    // front for a while.
    const release = await setup.hold('Return');
    const answer = dialogs.message(window, {
      type: 'question',
      title: '退出',
      message: '保存吗？',
      buttons: ['保存', '不保存', '取消'],
      defaultId: 0,
      cancelId: 2,
    });
    await setup.inFront('退出');
    await sleep(READING_MS);
    // A key that was meant for the page is no answer.
    await release();
    const index = await pressUntilAnswered('退出', answer, keys);
    await setup.inFront('Test page');
    return index;
  };
  await window.page.evaluate('text.focus()');
  // Return takes `defaultId` 0, Left moves on to button 1, and both Escape and alt+F4 give
  // `cancelId` 2.
  assert.equal(await ask('Return'), 0);
  assert.equal(await ask('Left', 'Return'), 1);
  assert.equal(await ask('Escape'), 2);
  assert.equal(await ask('alt+F4'), 2);
  await until(async () => {
    await setup.press('x');
    return window.page.evaluate(`text.value.includes('x')`);
  }, 'typing in the owner');
});

test('files are chosen, and saved without replacing one unasked', async () => {
  const { dialogs } = setup.runtime;
  const folder = join(setup.folder, 'media');
  mkdirSync(join(folder, 'inner'), { recursive: true });
  for (const name of ['a.png', 'b.png', 'notes.txt']) writeFileSync(join(folder, name), name);
  const filters = [{ name: '图片', extensions: ['png'] }];
  const answered = async <Answer>(title: string, answer: Promise<Answer>, ...keys: string[]) => {
    await setup.inFront(title);
    await sleep(READING_MS);
    const paths = await pressUntilAnswered(title, answer, keys);
    await setup.inFront('Test page');
    return paths;
  };
  const many = dialogs.openFiles(window, { title: '导入', path: folder, filters, multiple: true });
  assert.deepEqual(await answered('导入', many, 'a', 'shift+Down', 'Return'), [
    join(folder, 'a.png'),
    join(folder, 'b.png'),
  ]);
  const inner = dialogs.openFolder(window, { title: '文件夹', path: folder });
  assert.equal(await answered('文件夹', inner, 'Down', 'Return'), join(folder, 'inner'));
  const path = join(folder, 'a.png');
  // The file exists, so the first Return leads to a question about replacing it. Escape there
  // gives null, a second Return gives the path.
  assert.equal(
    await answered('导出', dialogs.saveFile(window, { title: '导出', path }), 'Return', 'Escape'),
    null,
  );
  assert.equal(
    await answered('导出', dialogs.saveFile(window, { title: '导出', path }), 'Return', 'Return'),
    path,
  );
});

test('a close can be held, and differs from a browser that died', async () => {
  const { app, windows } = setup.runtime;
  const events: string[] = [];
  app.on('all-windows-closed', () => events.push('all closed'));
  app.on('windows-lost', ({ windows: lost }) => events.push(`lost ${lost}`));
  let held = 0;
  const allow = window.on('close', (event) => {
    held++;
    event.prevent();
  });
  for (const times of [1, 2]) {
    await setup.press('alt+F4');
    await until(() => held === times, 'the question');
  }
  assert.equal(await window.page.evaluate('1'), 1);
  allow();
  await setup.press('alt+F4');
  await until(() => window.destroyed, 'the end of the window');
  await until(() => events.length, 'the last window');
  // Whoever still talks to the page gets a refusal, and nobody has to listen for it.
  window.page.send('any', 1);
  window.page.reload();
  await assert.rejects(window.page.evaluate('1'));

  const next = await windows.create({ place: () => ({ width: 900, height: 700 }), bridgeScript });
  const visitor = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
  // A session on the browser itself, not on a page, can list its processes; the one of type
  // 'browser' is then killed without a chance to clean up.
  const session = await visitor.target().createCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  process.kill(processInfo.find((each) => each.type === 'browser')!.id, 'SIGKILL');
  await until(() => next.destroyed, 'the end of the browser');
  // The killed browser had one window, hence 'lost 1', and its end isn't counted as another 'all
  // closed'.
  assert.deepEqual(events, ['all closed', 'lost 1']);
  const again = await windows.create({ place: () => ({ width: 900, height: 700 }) });
  assert.equal(await again.page.evaluate('1'), 1);
});
