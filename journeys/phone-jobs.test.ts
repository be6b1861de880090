// What a phone has the desktop do: by one window, once, and whatever happens to the line or to the desktop meanwhile.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import type { RemoteNodeActionCommand } from '../config/contracts/remote/remote-node-actions.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { newNodeGeometry } from '../renderer/canvas-engine/edits/node-factory.ts';
import { installCosyVoice } from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { openCloudSetup, saveCloudKey } from './cloud-setup.ts';
import { action, fileDialog, openAnotherWindow, takeShot } from './page-actions.ts';
import { doorForPhones, openPhone, type Phone, pairingLink, takeUpCard } from './phone-page.ts';
import { changeCanvas, nodesOf, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
/**
 * Shared by the cards `boat` and `tower`. The last test saves a key for this same provider, so
 * neither can be made before that.
 */
const ROUTE = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
let setup: ApplicationSetup;
let phone: Phone;
let desktop: Page;
let hand: Page;

before(async () => {
  setup = await openCloudSetup();
  // Put into the profile before the application starts. The audition of `local:cosyvoice` depends
  // on it.
  await installCosyVoice(join(setup.folder, 'profile/Fabrio/models/program'));
  Object.assign(setup.environment, await doorForPhones());
  [desktop, phone] = await Promise.all([setup.start(), openPhone()]);
  await desktop.waitForSelector('.canvas-view');
  await changeCanvas(desktop, () => ({
    nodes: [
      newNodeGeometry('text', { x: 0, y: 0 }, { text: '清晨' }, { id: 'words' }),
      newNodeGeometry('audio', { x: 0, y: 200 }, {}, { id: 'sound' }),
      newNodeGeometry('story_timeline', { x: 0, y: 500 }, { view: 'timeline' }, { id: 'story' }),
      newNodeGeometry('image', { x: 400, y: 500 }, {}, { id: 'photo' }),
      newNodeGeometry('image', { x: 400, y: 0 }, { prompt: '一只船', mediaRoute: ROUTE }, { id: 'boat' }),
    ],
    edges: [],
  }));
  hand = await phone.open(pairingLink(await pair()));
  await hand.waitForSelector('[data-node-id="sound"]');
});
after(async () => {
  await phone?.close();
  await setup.close();
});

const shot = (name: string) => takeShot(hand, name);

/**
 * A body decides the method: `{}` counts as given and is posted, while a call without one is a
 * GET. Path and body go in as arguments because the function runs in the page and cannot see
 * variables of this process.
 */
const server = (path: string, body?: object) =>
  desktop.evaluate(
    async (asked, given) => {
      const { agentBridgeOrigin, getAgentBridgeSessionToken } = window.localBackend!;
      const answer = await fetch(agentBridgeOrigin + asked, {
        method: given ? 'POST' : 'GET',
        headers: {
          'X-Quillion-Token': String(await getAgentBridgeSessionToken!()),
          'Content-Type': 'application/json',
        },
        ...(given && { body: JSON.stringify(given) }),
      });
      return answer.json();
    },
    path,
    body,
  );

/** As the dialog of the desktop does. */
const pair = (): Promise<RemoteMobileStatus> => server('/api/remote-mobile/open-pairing', {});

/** Answers why the desktop did not do it. */
const refusalOf = (command: Omit<RemoteNodeActionCommand, 'projectId'>): Promise<string> =>
  hand.evaluate(
    (asked) =>
      window.localBackend!.remoteDesktopNodeAction!({ projectId: 'default', ...asked }).then(
        () => 'done',
        (error: Error) => error.message,
      ),
    command,
  );

const takeUp = (nodeId: string) => takeUpCard(hand, nodeId);
/**
 * Closes the sheet that is open, so a test must know that there is one: the photo test begins by
 * closing the sheet that the sound test left behind.
 */
const putDown = () => hand.locator('.mobile-node-sheet-header > .ui-icon-button').click();

test('a sound is made, heard and kept from the phone, unless it has changed on the desktop', async () => {
  await takeUp('sound');
  await hand.locator(`.mobile-card ${action('canvas.audio-node.create-effect')}`).click();
  await hand.locator(action('canvas.audio-node.sound-description')).fill('海浪');
  await shot('phone-sound');
  await hand.locator(action('canvas.audio-node.make-sound')).click();
  // The locator waits until the button can be pressed, which covers the time in which the sound is
  // made.
  await hand.locator(action('canvas.audio-node.keep-edit')).click();
  // Yields the id itself as soon as the card has one. The calls below need it to say which sound
  // they mean.
  const assetId = await until(
    async () => (await nodesOf(desktop)).find(({ id }) => id === 'sound')!.data.assetId,
    'the sound in its card',
  );
  await hand.waitForSelector('.mobile-card .node-toolbar');
  await shot('phone-sound-kept');
  // With the current id the adjustment is answered with audio, which is what the type checked
  // below shows.
  const changed = await hand.evaluate(
    (payload) =>
      window.localBackend!.remoteDesktopNodeAction!({
        projectId: 'default',
        nodeId: 'sound',
        action: 'voice-adjustment',
        payload,
      }),
    { assetId, settings: { pitch: 3 } },
  );
  assert.match(String((changed as { mimeType?: string }).mimeType), /^audio\//);
  // One letter more makes an id that the card does not hold: for `a1` it sends `a1x`. This stands
  // for a phone whose tool was opened on an older sound, and all three actions have to refuse it
  // alike.
  const stale = { nodeId: 'sound', payload: { assetId: `${assetId}x`, basisAssetId: null, settings: {} } };
  for (const name of ['voice-adjustment', 'sound-effect-save', 'audio-candidate-save'] as const) {
    assert.equal(await refusalOf({ ...stale, action: name }), '音频素材已变化，请重新打开工具。');
  }
  // The card exists but is a text, so the refusal has to come from its kind and not from a missing
  // id.
  assert.equal(
    await refusalOf({ nodeId: 'words', action: 'voice-adjustment' }),
    '当前画布找不到该音频节点。',
  );
  assert.equal(
    await refusalOf({ nodeId: 'words', action: 'open-node-editor' }),
    '当前节点没有可打开的桌面工具。',
  );
});

test('a voice is heard on the phone before it speaks a whole text', async () => {
  const sample = await hand.evaluate(
    (payload) => {
      // No node is named: an audition belongs to a voice and a text, not to a card.
      const command = { projectId: 'default', action: 'voice-audition', payload };
      return window.localBackend!.remoteDesktopNodeAction!(command);
    },
    { modelId: 'local:cosyvoice', prompt: '晚上好', data: { speakerVoice: 'Anna' } },
  );
  const { base64, mimeType } = sample as { base64: string; mimeType: string };
  // 10,000 characters of base64 are about 7,500 bytes, so an empty sound or a bare file header
  // does not pass.
  assert.ok(mimeType.startsWith('audio/') && base64.length > 10_000, mimeType);
});

test('a photo of the phone goes into a card, and what wants a large screen opens there', async () => {
  const photo = media.picture('photo.png', 'color=blue:s=300x200');
  await putDown();
  await takeUp('photo');
  // The click is handed over as a function because a file chooser has to be awaited before the
  // press that opens it.
  const chooser = await fileDialog(hand, () => hand.locator('.mobile-card ::-p-text(上传图片)').click());
  await chooser.accept([photo]);
  await desktop.waitForSelector('.native-canvas-active[data-node-id="photo"] img');
  await hand.locator('.mobile-card [data-action-ui-id$=".promote"]').click();
  const assets = () => desktop.$$eval('.native-canvas-active img', (pictures) => pictures.length);
  // The photo card already shows one picture, so only a second one proves that it was kept.
  await until(async () => (await assets()) > 1, 'the kept picture');
  await putDown();
  await takeUp('story');
  await hand.locator('.mobile-card ::-p-text(打开故事时间线)').click();
  await desktop.waitForSelector('.story-review');
  await hand.waitForSelector('::-p-text(已在电脑上打开。)');
  await putDown();
});

test('with two windows a picture is made once, also when the line breaks; a job that was cut off never runs again', async (context) => {
  const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
  // Once set, orders are received and counted but get no answer, which keeps the last job open
  // until the kill.
  let isHeld = false;
  const provider = await openTestProvider(context, async (_request, response) => {
    await sleep(2000);
    if (!isHeld) answerJson(response, { data: [{ b64_json: picture }] });
  });
  const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
  // The key is saved only here because the address of this provider exists only within this test.
  await saveCloudKey(desktop, provider.baseUrl, ROUTE.providerId);
  const second = await openAnotherWindow(desktop);
  // The second window must show the card before the order, or it could not compete for the job.
  await second.waitForSelector('[data-node-id="boat"]');

  const made = refusalOf({ nodeId: 'boat', action: 'generate' });
  await until(() => orders() === 1, 'the order');
  await hand.setOfflineMode(true);
  // The provider answers after two seconds and the line is gone for six, so the picture is
  // finished while the phone cannot hear of it. The request must still end with `done`.
  await sleep(6000);
  await hand.setOfflineMode(false);
  assert.equal(await made, 'done');
  for (const page of [desktop, second!, hand]) await page.waitForSelector('[data-node-id="boat"] img');
  assert.equal(orders(), 1);

  // On a canvas that no window shows.
  await server('/api/projects/default/canvases', { canvasId: 'other', displayName: 'Other' });
  const node = newNodeGeometry(
    'image',
    { x: 0, y: 0 },
    { prompt: '灯塔', mediaRoute: ROUTE },
    { id: 'tower' },
  );
  const place = { projectId: 'default', canvasId: 'other' };
  // The first function reads the canvas, and the second writes with the revision found there, so
  // the edit states which version it builds on.
  await storeEdit(
    () => server('/api/projects/default/open?canvasId=other'),
    ({ revision }) => server('/api/canvas/add-node', { ...place, expectedRevision: revision, node }),
  );
  assert.equal(await refusalOf({ canvasId: 'other', nodeId: 'tower', action: 'generate' }), 'done');
  // No page shows this canvas, so the result is looked up in the stored document.
  const { document } = await server('/api/projects/default/open?canvasId=other');
  assert.ok(document.nodes.find(({ id }: { id: string }) => id === 'tower').data.assetId);
  // The desktop must not have changed to the other canvas in order to do the job.
  assert.equal(await desktop.$('[data-node-id="tower"]'), null);
  assert.equal(orders(), 2);

  // Set before the order goes out. The earlier jobs have both been answered by now, so nothing
  // else is held.
  isHeld = true;
  const cut = refusalOf({ nodeId: 'boat', action: 'generate' });
  // Two orders were paid before. The third must have reached the provider, so that the kill cuts
  // off a running job and not a waiting one.
  await until(() => orders() === 3, 'the last order');
  await setup.kill();
  desktop = await setup.start();
  await desktop.waitForSelector('.canvas-view');
  await pair();
  assert.equal(await cut, '桌面端操作记录已失效，请先核对画布和运行记录。');
  // Gives a job that wrongly starts again time to order. The count staying at 3 is the proof.
  await sleep(1500);
  assert.equal(orders(), 3);
});
