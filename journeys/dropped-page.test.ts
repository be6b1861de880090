// A file that falls where nobody takes it opens as a page of its own, which could read all others.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startBrowser } from '../desktop/runtime/browser.ts';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';
import { openVirtualDisplay } from '../scripts/virtual-display.ts';
import { removeFolder } from './remove-folder.ts';

test('a web page that falls on the window runs nothing, also where the browser is slow to close it', async (t) => {
  const display = await openVirtualDisplay();
  Object.assign(process.env, display.env);
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-dropped-'));
  const heard: string[] = [];
  const site = createServer(({ url }, response) => {
    heard.push(url!);
    response.end();
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const profile = join(folder, 'profile');
  const browser = await startBrowser({
    executable: installedBrowser()!,
    profile,
    name: 'Fabrio',
    gpu: false,
  });
  t.after(async () => {
    await browser.stop();
    site.close();
    display.close();
    removeFolder(folder);
  });
  const { session } = await browser.openWindow();
  await session.send('Runtime.runIfWaitingForDebugger');
  // The real method is taken before it is replaced; fetched inside the replacement it would be the
  // mock, which would call itself without end.
  const { write } = Socket.prototype;
  // The closing command is recognised by its text on the way to the socket and held back for a
  // second, so a dropped page would have time to run its script. Other writes pass at once. It is
  // a plain function because `this` has to be the socket that is written to, and `true` tells the
  // writer to go on.
  t.mock.method(Socket.prototype, 'write', function (this: Socket, text: string) {
    if (!String(text).includes('Target.closeTarget')) return write.call(this, text);
    setTimeout(() => write.call(this, text), 1000);
    return true;
  });

  const file = join(folder, 'menu.html');
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/ran`;
  writeFileSync(file, `<script>navigator.sendBeacon('${address}')</script>`);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
    await sleep(100);
  }
  // This outlasts the second by which the closing is delayed, so a beacon from the page would have
  // arrived by now. Any request to the site, whatever its path, ends up in `heard` and fails the
  // test.
  await sleep(1500);
  assert.deepEqual(heard, []);
});
