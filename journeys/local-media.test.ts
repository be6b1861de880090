// Films and sounds of this machine, outside of any project: joined, drawn, chosen by the user and read back.

import assert from 'node:assert/strict';
import {
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { LocalBackend } from '../config/contracts/local-backend-api.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { applicationCanvas } from './canvas-page.ts';
import { action } from './page-actions.ts';
import { storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

// Others use the port of ComfyUI at the same time.
enterSmallInternet({ addresses: [], hosts: [] });

const media = createTestMedia({ after });
// This and the ComfyUI folder below are set before the application is started.
process.env.FABRIO_AVATAR_TOOL = join(import.meta.dirname, '../stand-ins/avatar-tool');
// It is about to start as long as its folder is there.
const comfy = copyComfyFolder();
after(comfy.remove);
// The loop looks for its own file every 0.2 seconds, so removing the folder at the end also ends
// the process. It opens no port in the meantime.
writeFileSync(
  join(comfy.root, 'ComfyUI', 'main.py'),
  'import os, time\nwhile os.path.exists(__file__): time.sleep(0.2)\n',
);
process.env.QUILLION_COMFY_ROOT = comfy.root;
const { setup, page } = await applicationCanvas({ after });

/**
 * 450 MiB, that is 471,859,200 bytes.
 */
const LARGE = 450 * 1024 ** 2;

type AnyBackend = Record<string, (payload: unknown) => unknown>;
/**
 * The methods that `ask` may call. Payloads and answers take their types from the contract, while
 * the call inside the page goes by name through the loose type above.
 */
type Calls = Pick<
  LocalBackend,
  | 'renderTimeline'
  | 'captureFrame'
  | 'selectMediaFiles'
  | 'newWorkspaceWindow'
  | 'projectOpen'
  | 'projectCanonicalPatch'
  | 'projectReadAssetBytes'
>;

/** Calls the backend of the page. */
const ask = <Method extends keyof Calls>(
  method: Method,
  payload?: Parameters<NonNullable<Calls[Method]>>[0],
) =>
  page.evaluate(
    (name, given) => (window as unknown as { localBackend: AnyBackend }).localBackend[name]!(given),
    method,
    payload,
  ) as ReturnType<NonNullable<Calls[Method]>>;

/** A film would not come through the door by which the test looks into the page. */
const readBack = (path: string, reader = page) =>
  reader.evaluate(async (file) => {
    // Sends back four small facts instead: the size told, the bytes received, the four characters
    // from byte 4, which in an MP4 name its first box, and the last byte.
    const { bytes, size } = await window.localBackend!.readMediaBytes!(file);
    return [size, bytes.length, String.fromCharCode(...bytes.subarray(4, 8)), bytes.at(-1)];
  }, path);

/**
 * Expects the refusal by its code, so another failure, such as a missing file, does not pass for
 * one.
 */
const isRefused = (path: string, reader = page) =>
  assert.rejects(readBack(path, reader), /WAVEFORM_MEDIA_NOT_SELECTED/);

test('a timeline becomes a film among the user’s documents, and one that fails leaves nothing', async () => {
  const film = media.film('a.mp4', { seconds: 0.3 });
  const clip = { videoUrl: film, duration: 0.2 };
  const made = await ask('renderTimeline', {
    clips: [clip],
    captions: [{ text: `%{pts} it's 中文`, startTime: 0, duration: 1 }],
  });
  const exports = dirname(made.outputPath);
  assert.ok(exports.endsWith(join('Fabrio', 'exports')));
  // The clip lasts 0.2 seconds; the lower bound leaves room for rounding to whole frames.
  assert.ok(Number(made.probe.format?.duration) > 0.15);
  // One more than the twenty that are allowed.
  const overlays = Array(21).fill(clip);
  await assert.rejects(ask('renderTimeline', { clips: [clip], overlays }), /最多支持 20 条视频覆盖轨/);
  // Only the film made first is there, so the refused one left no file, not even a partial one.
  assert.equal(readdirSync(exports).length, 1);
});

test('twenty pictures that are asked for at once are twenty right pictures', async () => {
  const film = media.film('b.mp4', { seconds: 2 });
  // From 0 to 1.52 seconds, all within the film's two.
  const moments = Array.from({ length: 20 }, (_, index) => index * 0.08);
  const taken = await Promise.all(moments.map((atSec) => ask('captureFrame', { input: film, atSec })));
  // Compares contents, not paths: if two calls had written to the same file, fewer than twenty
  // different pictures would remain.
  assert.equal(new Set(taken.map(({ outputPath }) => readFileSync(outputPath, 'hex'))).size, 20);
  // The answers stand in the order of the calls, so equal moments show that each call got its own
  // answer.
  assert.deepEqual(
    taken.map(({ atSec }) => atSec),
    moments,
  );
});

test('the avatar tool gets one picture, hands back one avatar, and reaches nothing else', async () => {
  const picture = media.picture('face.png');
  await page.locator(action('canvas.assets')).click();
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(picture);
  // The second click closes the panel again before the picture on the canvas is clicked.
  await page.locator(action('canvas.assets')).click();
  await page.locator('.native-canvas [data-node-id] img').click();
  await page.locator(action('canvas.image-node.more')).click();
  await page.locator(action('canvas.external-tool.pellumar-studio')).click();
  await setup.answer('Pellumar Studio', 'Return');
  await setup.inFront('已完成');

  const { document } = await ask('projectOpen', { projectId: 'default' });
  const [image, ...others] = document.nodes;
  // The tool's result is the one node besides the picture, so a second result would fail here.
  assert.deepEqual(
    others.map(({ type }) => type),
    ['file'],
  );
  const [avatar] = others;
  // The result stands to the right of the picture with a gap of 70.
  assert.equal(avatar!.position.x, image!.position.x + image!.size.width + 70);
  const assetId = String(avatar!.data.assetId);
  const archive = await ask('projectReadAssetBytes', { projectId: 'default', assetId });
  const { base64 } = archive as { base64: string };
  // The second argument of `toString` is where to start, so the JSON is read from byte 22 on. It
  // is the tool's own report of what it could reach.
  assert.deepEqual(JSON.parse(Buffer.from(base64, 'base64').toString('utf8', 22)), {
    camera: 'denied',
    opened: false,
    host: 'undefined',
    width: 320,
    told: 'no avatar',
  });
  await setup.press('alt+F4');
});

test('who quits while films are queued is told to stop the queue first', async () => {
  const projectId = 'default';
  const workflowId = 'bundled:text-to-image.json';
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: workflowId, workflowId };
  // Two idle films, 350 wide and 400 apart, so that they don't overlap.
  const patch = ['one', 'two'].map((id, index) => ({
    op: 'add' as const,
    path: '/nodes/-',
    value: {
      id,
      type: 'video',
      position: { x: index * 400, y: 900 },
      size: { width: 350, height: 260 },
      data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0, prompt: 'a fox', mediaRoute },
    },
  }));
  // The patch names the revision that was just read as the one it expects.
  await storeEdit(
    () => ask('projectOpen', { projectId }),
    ({ revision: expectedRevision }) => ask('projectCanonicalPatch', { projectId, expectedRevision, patch }),
  );
  // It leads from a tool back to its card, and only from there away from it.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // The key is pressed again until the second film's card is in the page.
  await until(async () => {
    await page.keyboard.press('f');
    return page.$('[data-node-id="two"]');
  }, 'the films');
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.locator(`${action('canvas.selection.video-queue')}:enabled`).click();
  await page.locator(`${action('canvas.video-queue.confirm')}:enabled`).click();
  // Both films are queued and none is finished, which is the state in which quitting has to be
  // held up.
  await page.waitForSelector(`${action('shell.video-queue')} ::-p-text(0/2)`);
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  const told = '视频队列仍在执行，请先停止队列并等待当前任务结束。';
  await until(async () => {
    // The application's dialogs are pages of the same browser, so the reason is looked for in
    // every page but this one.
    const dialogs = (await page.browser().pages()).filter((each) => each !== page);
    const texts = await Promise.all(dialogs.map((each) => each.evaluate(() => document.body.textContent)));
    return texts.some((text) => text?.includes(told));
  }, 'the reason');
  // Escape turns down quitting; the queue's button, still usable afterwards, shows that the window
  // lives on.
  await setup.answer('退出前保存未完成', 'Escape');
  await page.waitForSelector(`${action('shell.video-queue')} button:enabled`);
});

test('a page reads the film that its user has picked, whole, and no other file', async () => {
  const documents = join(setup.folder, 'Documents');
  mkdirSync(documents, { recursive: true });
  const film = join(documents, 'ocean.mp4');
  copyFileSync(media.film('c.mp4'), film);
  // Lengthens the film with zeros, so its beginning is still that of an MP4 and its last byte is
  // 0, as the read below expects.
  truncateSync(film, LARGE);
  await isRefused(film);

  // Not awaited yet, since the answer comes only after the dialog has been dealt with.
  const picking = ask('selectMediaFiles');
  await setup.answer('选择媒体文件', 'o', 'Return');
  assert.deepEqual(await picking, [film]);
  assert.deepEqual(await readBack(film), [LARGE, LARGE, 'ftyp', 0]);

  // The title of the file dialog follows the language of the page, so the next dialog is answered
  // by its English name.
  const speak = (language: string) =>
    page.evaluate((tag) => {
      document.documentElement.lang = tag;
    }, language);
  const chinese = await page.evaluate(() => document.documentElement.lang);
  await speak('en');
  const picksNothing = ask('selectMediaFiles');
  await setup.answer('Choose media files', 'Escape');
  // Cancelling gives an empty list, not an error.
  assert.deepEqual(await picksNothing, []);
  await speak(chinese);

  const moved = join(documents, 'river.mp4');
  renameSync(film, moved);
  // The path and the bytes behind it are the same as before, but a link now stands in the film's
  // place, and that is refused. Once the picked file is back under its name, it can be read again
  // without a new choice.
  symlinkSync(moved, film);
  await isRefused(film);
  rmSync(film);
  renameSync(moved, film);
  assert.deepEqual(await readBack(film), [LARGE, LARGE, 'ftyp', 0]);

  await ask('newWorkspaceWindow');
  // Dialogs are pages too, so the new window is told from them by having the same address as the
  // first.
  const other = await until(async () => {
    const pages = await page.browser().pages();
    return pages.find((each) => each !== page && each.url() === page.url());
  }, 'another window');
  await other!.waitForSelector('.canvas-view');
  // The choice counts for the window in which it was made, not for the whole application.
  await isRefused(film, other);
});

test('a finished task that two windows report is told of once, by the system while its window is behind', async () => {
  // The second window was opened by the test before this one.
  const [other] = (await page.browser().pages()).filter((each) => each !== page && each.url() === page.url());
  const report = (reader: Page, taskId: string) =>
    reader.evaluate((id) => {
      const notice = { kind: 'agent', projectId: 'default', taskId: id, notification: true } as const;
      return window.localBackend!.notifyTaskCompletion!(notice);
    }, taskId) as Promise<{ accepted: boolean; submitted: boolean }>;
  // Each attempt reports a new task, as one already told of is not accepted again. When the wait
  // ends, `run` still names the task that got through, and the other window reports exactly that
  // one.
  let run = 0;
  await until(async () => (await report(page, `run-${++run}`)).submitted, 'a notice of the system');
  assert.equal((await report(other!, `run-${run}`)).accepted, false);
});
