// Where the application looks for newer versions of itself, and what it says of them.
import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { UpdateStatus } from '../config/contracts/release/update-status.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { openReleaseFeed, type ReleaseFeed, releaseManifest } from '../stand-ins/releases/release-feed.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';

let setup: ApplicationSetup;
let feed: ReleaseFeed;
/**
 * The handler that answers the feed's next request. The feed opens once with a wrapper that reads
 * this variable at each request, so a test changes the server's answer by assigning here, without
 * reopening anything.
 */
let announce: RequestListener;

/**
 * Gives back a function and assigns nothing yet. The table of cases can therefore hold several
 * announcements side by side, and each takes effect when its turn comes and it is called.
 */
const announced = (manifest: object) => () => {
  announce = (_request, response) => response.end(JSON.stringify(manifest));
};

before(async () => {
  setup = await openApplicationSetup();
  feed = await openReleaseFeed((request, response) => announce(request, response));
  // Node reads this variable once, as a process starts, so it has to be in the environment before
  // a test calls start.
  setup.environment.NODE_EXTRA_CA_CERTS = LOOPBACK_CERTIFICATE;
});
after(async () => {
  feed.close();
  await setup.close();
});

async function openUpdates(page: Page): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.locator('[data-action-ui-id="settings-softwareUpdate"]').click();
}
const told = (page: Page, text: string) => page.waitForSelector(`.software-update ::-p-text(${text})`);

test('a newer version is offered, the same one is current, and a wrong announcement is told', async () => {
  setup.environment.FABRIO_UPDATE_FEED_URL = feed.url;
  const page = await setup.start();
  await openUpdates(page);
  await told(page, '尚未检查更新');
  const look = '[data-action-ui-id="settings.softwareUpdate.check"]';
  const cases: [() => void, string, string][] = [
    [announced(releaseManifest('99.0.0')), '有新版本可用', '发布版本 99.0.0'],
    [announced(releaseManifest('0.1.0')), '已是最新版本', '发布版本 0.1.0'],
    [
      () => {
        announce = (_request, response) => response.writeHead(503).end();
      },
      '无法检查更新',
      'HTTP 503',
    ],
    [announced({ ...releaseManifest('99.0.0'), more: 1 }), '无法检查更新', '更新信息无法识别'],
    [
      () => {
        // The place pointed to would serve a valid 99.0.0, so a client that followed the redirect
        // would offer a new version and this case would fail.
        announce = (request, response) => {
          if (request.url === '/elsewhere') return response.end(JSON.stringify(releaseManifest('99.0.0')));
          return response.writeHead(302, { location: '/elsewhere' }).end();
        };
      },
      '无法检查更新',
      '更新地址转向了别处',
    ],
  ];
  for (const [prepare, state, more] of cases) {
    prepare();
    await page.locator(`${look}:enabled`).click();
    await told(page, state);
    // Three cases in a row expect the same 无法检查更新, which may still stand there from the case
    // before. This second text is what tells their answers apart.
    await told(page, more);
  }
  await takeShot(page, 'software-update');

  // Only Windows can be updated from here, whoever asks.
  announced(releaseManifest('99.0.0'))();
  await page.locator(`${look}:enabled`).click();
  await told(page, '有新版本可用');
  assert.equal(await page.$('[data-action-ui-id="settings.softwareUpdate.download"]'), null);
  // The missing button alone would prove little, so the backend is called directly. It has to
  // refuse by itself and still report the version it found as available.
  const answer = await page.evaluate(() => window.localBackend?.downloadUpdateArtifact?.());
  assert.equal(answer?.error, 'UPDATE_ARTIFACT_DOWNLOAD_UNAVAILABLE');
  assert.equal(answer?.status, 'available');
  // The next test starts the application with another feed address, and a process that is already
  // running would not notice a change to its environment.
  await setup.kill();
});

test('with a wrong address for updates the application starts, and says so where one looks for them', async () => {
  // Replaces the first https in the address and leaves host, port and path alone, so the scheme is
  // what is wrong with it.
  setup.environment.FABRIO_UPDATE_FEED_URL = feed.url.replace('https', 'http');
  const page = await setup.start();
  await openUpdates(page);
  await told(page, 'UPDATE_FEED_URL_INVALID');
});

test('where updates can be installed, one is fetched, installed, and its failure told', async () => {
  const browser = await openBrowserSetup();
  try {
    const page = await browser.open();
    await page.waitForSelector('.canvas-view');
    // What the desktop application answers on Windows.
    await page.evaluate((failed) => {
      let now: UpdateStatus = {
        ...{ currentVersion: '1.0.0', downloadSupported: true, status: 'idle', checkedAt: null },
        lastInstall: { status: 'failed', version: '1.5.0', error: failed },
      };
      // Each answer is laid over the one before and kept, so updateStatus agrees with the last
      // step taken. After check the status is available, and after download it is downloaded with
      // installSupported, while lastInstall stays as it was.
      const become = (change: Partial<UpdateStatus>) => async () => {
        now = { ...now, latestVersion: '2.0.0', ...change };
        return now;
      };
      window.localBackend = {
        ...window.localBackend,
        updateStatus: async () => now,
        checkForUpdates: become({ status: 'available' }),
        downloadUpdateArtifact: become({ status: 'downloaded', installSupported: true }),
        applyUpdateArtifact: become({ status: 'install-scheduled' }),
      } as typeof window.localBackend;
    }, 'UPDATE_NEW_RUNTIME_EXITED_BEFORE_READY');
    // Opened after the backend has been replaced, so that the view finds the failed installation
    // of 1.5.0 when it first asks.
    await openUpdates(page);
    await told(page, '上次安装失败 · 1.5.0 · 新版本未能启动，已恢复原来的版本。');
    const press = (name: string) =>
      page.locator(`[data-action-ui-id="settings.softwareUpdate.${name}"]:enabled`).click();
    await press('check');
    await press('download');
    await told(page, '安装包已下载并通过验证');
    await takeShot(page, 'downloaded');
    await press('apply');
    await told(page, '退出应用后将安装更新');
  } finally {
    await browser.close();
  }
});
