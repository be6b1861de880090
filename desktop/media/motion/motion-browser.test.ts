// What becomes of a film when its browser is slow, ends too early, or is ended. Its browsers are scripts that stand before the real one.
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../../../journeys/until.ts';
import { buildScript } from '../../../scripts/build-bridge.ts';
import { installedBrowser } from '../../runtime/installed-browser.mjs';
import { openTestMotionHost } from './test-motion-host.ts';

/**
 * Looked up while the module loads, before a test sets FABRIO_BROWSER, so the last test can still
 * start the browser that was found here.
 */
const browser = installedBrowser()!;
const script = await buildScript('motion-runtime/page/motion-page.ts');
const folder = mkdtempSync(join(tmpdir(), 'motion-browsers-'));
const usual = process.env.FABRIO_BROWSER;
after(() => {
  if (usual === undefined) delete process.env.FABRIO_BROWSER;
  else process.env.FABRIO_BROWSER = usual;
  rmSync(folder, { recursive: true });
});

/**
 * The text becomes an executable file whose first line names its interpreter. Each call overwrites
 * the same file and leaves the variable set, so the tests must run one after another.
 */
function openHost(program: string, text: string) {
  process.env.FABRIO_BROWSER = join(folder, 'browser');
  writeFileSync(process.env.FABRIO_BROWSER, `#!${program}\n${text}`, { mode: 0o755 });
  const host = openTestMotionHost({ pageScript: () => script, closing: new AbortController().signal });
  after(host.close);
  return host;
}

const film = {
  source: 'export default () => ({ prepareFrame() {} });',
  width: 64,
  height: 64,
  fps: 10,
  duration: 0.2,
  preview: true,
};
const leftBehind = () =>
  readdirSync(tmpdir()).filter((name) => name.startsWith(`Fabrio-motion-render-${process.pid}-`));

test('a browser that ends while its page is taken over ends its film, and nothing else', async () => {
  // Reads requests from descriptor 3 and answers on descriptor 4, each JSON text closed by a zero
  // character. It confirms requests with an empty result until Target.attachToTarget, where it
  // exits without an answer.
  const host = openHost(
    process.execPath,
    `const { createReadStream, writeSync } = require('node:fs');
    const say = (message) => writeSync(4, JSON.stringify(message) + '\\0');
    createReadStream('', { fd: 3 }).on('data', (data) => {
      for (const text of String(data).split('\\0').filter(Boolean)) {
        const { id, method } = JSON.parse(text);
        if (method === 'Target.attachToTarget') process.exit();
        say({ method: 'Target.targetCreated', params: { targetInfo: { targetId: 'only', type: 'page' } } });
        say({ id, result: {} });
      }
    });`,
  );
  await assert.rejects(host.render(film));
  // A rejection that nobody takes would end this process by now.
  await sleep(50);
  assert.deepEqual(leftBehind(), []);
});

test('a cancelled film leaves no folder, though helpers of its browser still write into it', async () => {
  const mark = join(folder, 'writing');
  // The loop runs in the background, so it can outlive the shell that started it. Each round makes
  // the profile folder again with mkdir -p, which would undo a removal made while it still runs.
  const host = openHost(
    '/bin/sh',
    `for option; do case $option in --user-data-dir=*) profile=\${option#*=};; esac; done
    while :; do mkdir -p "$profile/deep" && echo x > "$profile/deep/$(date +%N)"; : > '${mark}'; done &
    wait`,
  );
  const made = host.render(film);
  // Takes a rejection that comes while the test still waits for the mark, which would otherwise
  // count as unhandled.
  made.catch(() => {});
  await until(() => existsSync(mark), 'a helper that writes');
  host.leave();
  await assert.rejects(made, { code: 'motion_cancelled' });
  // They would make it anew.
  rmSync(mark, { force: true });
  await sleep(300);
  assert.equal(existsSync(mark), false);
  assert.deepEqual(leftBehind(), []);
});

test('a script has its ten seconds to load also where the browser takes longer to start', async () => {
  // The 10.2 seconds exceed LOAD_MS, so the film succeeds only if that limit starts after the
  // browser is up. With exec the browser keeps the process id and open descriptors of the shell.
  const host = openHost('/bin/sh', `sleep 10.2; exec '${browser}' "$@"`);
  assert.ok((await host.render(film)).previewBytes);
});
