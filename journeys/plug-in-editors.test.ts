// The editors of plug-ins, opened over the canvas as a person opens them.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { createTestMedia, type TestMedia } from '../local-backend/media/test-media.ts';
import type { Answer } from '../server/test-server.ts';
import { openApplicationSetup } from './application-setup.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { openEditor } from './film-setup.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

const projectId = 'default';
const LAUNCHER = action('canvas.plugin-node.open-launcher');

const ask = (setup: BrowserSetup, path: string, body?: object) =>
  setup.request(path, body) as Promise<Answer>;

/** What the card of the clip editor holds now. */
async function clipCard(setup: BrowserSetup): Promise<Answer> {
  // Reads the project from the server on each call, so a result shows what is stored and not what
  // a page displays. It needs an editor card to exist, since reading the id of a missing one
  // throws.
  const { document } = await ask(setup, `/api/projects/${projectId}`);
  const card = document.nodes.find(({ data }: Answer) => data.pluginId === 'clip-studio');
  // The saved state of the plug-in is spread last, which puts its tracks and mediaLibrary directly
  // on the result.
  return { nodeId: card.id, edges: document.edges, ...card.data.legacyPluginState };
}

/** A film with two lines, as the tool for subtitles makes it. */
async function addSubtitledFilm(setup: BrowserSetup, media: TestMedia): Promise<string> {
  // The id of the node comes from the kind, giving video-of-test and file-of-test. A second file
  // of the same kind would therefore ask for the same id.
  const importFile = (kind: string, sourcePath: string) =>
    setup.edit('/api/assets/import', { kind, nodeId: `${kind}-of-test`, sourcePath }) as Promise<Answer>;
  const film = media.make('film.mp4', '-f', 'lavfi', '-i', 'color=teal:s=320x180:d=3');
  const lines = join(media.folder, 'film.srt');
  // The two lines touch at one second but stay separate entries, so the text track must end up
  // with two clips.
  writeFileSync(lines, '1\n00:00:00,500 --> 00:00:01,000\nOne\n\n2\n00:00:01,000 --> 00:00:02,000\nTwo\n');
  const { assetId } = await importFile('video', film);
  const { assetId: subtitleAssetId } = await importFile('file', lines);
  const told = await ask(setup, '/api/media/transform', {
    projectId,
    assetId,
    sourceNodeId: 'video-of-test',
    actionId: 'video.subtitle-generate',
    settings: { subtitleAssetId, subtitleRenderMode: 'editable' },
  });
  assert.ok(told.ok, told.error);
  // The id is that of the node made by the transform, not of the imported video-of-test, which
  // stays on the canvas beside it.
  return told.outputs[0].nodeId;
}

test('a film goes into the clip editor with its captions, and what is edited there is kept', async (context) => {
  const media = createTestMedia(context);
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const page = await setup.open();
  await page.waitForSelector('.canvas-view');
  const film = await addSubtitledFilm(setup, media);
  // Selecting the card comes first, then its port opens the menu. The search is limited to the
  // menu because the same action id is also used when a clip editor is added from the canvas menu.
  const addToClips = async () => {
    await page.click(`[data-node-id="${film}"] .node-card-header`);
    await page.click(`[data-native-port="${film}"]`);
    await page.locator(`[role="menu"] ${action('canvas.add.plugin:clip-studio')}`).click();
  };
  await page.waitForSelector(`[data-node-id="${film}"]`);
  await page.keyboard.press('f');
  await addToClips();
  await page.waitForSelector(LAUNCHER);
  const first = await until(() => clipCard(setup), 'the card of the clip editor');
  // Counts the edges that end in the editor's card. The first import must give one video clip, two
  // caption clips and one such link.
  const linksOf = ({ edges, nodeId }: Answer) =>
    edges.filter(({ targetNodeId }: Answer) => targetNodeId === nodeId).length;
  assert.deepEqual([first.tracks.v1.length, first.tracks.t1.length, linksOf(first)], [1, 2, 1]);
  // Without a selection the whole canvas is fitted, the film with it.
  await page.keyboard.press('Escape');
  await page.keyboard.press('f');
  await addToClips();
  // The notice in the ledger shows that the second import has been dealt with. Comparing the
  // tracks earlier would prove nothing, as they would still be unchanged.
  await until(async () => {
    const ledger = await ask(setup, `/api/projects/${projectId}/ledger?limit=5`);
    return JSON.stringify(ledger).includes('素材已在剪辑台');
  }, 'the second import');
  assert.deepEqual((await clipCard(setup)).tracks, first.tracks);

  const frame = await openEditor(page);
  assert.equal((await frame.$$('[data-kind="text"] [role="option"]')).length, 2);
  // Selects the video clip and moves it one frame per key press with Alt held down. Twelve presses
  // shift it by half a second, so a frame lasts 1/24 of a second. Alt is released at the end so
  // that later keys are typed without it.
  const later = async (frames: number) => {
    await frame.click('[data-kind="video"] [role="option"]');
    await page.keyboard.down('Alt');
    for (let pressed = 0; pressed < frames; pressed += 1) await page.keyboard.press('ArrowRight');
    await page.keyboard.up('Alt');
  };
  // Times made of frames are fractions, so they are compared within a thousandth of a second.
  const isAt = (clip: Answer, time: number) => Math.abs(clip.startTime - time) < 0.001;

  // Cards move all the time; what the editor makes gets through all the same.
  let isMoving = true;
  // Changes the same project about every 100 ms while the editor saves, so an edit of the clips
  // must survive a document that has changed in the meantime. It moves the imported card, not the
  // one belonging to the editor.
  const moving = (async () => {
    for (let x = 0; isMoving; x += 1) {
      await setup.edit('/api/canvas/update-node', {
        nodeId: 'video-of-test',
        patch: { position: { x, y: 0 } },
      });
      await setTimeout(100);
    }
  })();
  await later(12);
  await until(async () => isAt((await clipCard(setup)).tracks.v1[0], 0.5), 'the edit in the store');
  const name = 'made in the editor.png';
  await frame.evaluate(async (called) => {
    const surface = new OffscreenCanvas(64, 36);
    surface.getContext('2d')!.fillRect(0, 0, 64, 36);
    const dataTransfer = new DataTransfer();
    // The file is made inside the frame, since a drop event there needs File and DataTransfer
    // objects of that page.
    dataTransfer.items.add(new File([await surface.convertToBlob()], called, { type: 'image/png' }));
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    document.querySelector('.film-editor')!.dispatchEvent(drop);
  }, name);
  // The entry may be listed before its file is stored, so the card is returned only when the entry
  // has an assetId.
  const { mediaLibrary } = await until(async () => {
    const card = await clipCard(setup);
    const added = card.mediaLibrary.find((each: Answer) => each.name === name);
    return added?.assetId && card;
  }, 'the picture of the editor as an asset');
  isMoving = false;
  // Waits for the last move to finish, and lets an error from the loop fail the test here.
  await moving;
  // The film and the dropped picture make two entries. The repeated import of the film has added
  // none.
  assert.equal(mediaLibrary.length, 2);

  // Nobody but the page in the frame is listened to, and only with its own session.
  const [stored] = (await clipCard(setup)).tracks.v1;
  // This message has the right channel and shape but comes from the surrounding page. If it were
  // accepted, its empty tracks would remove the clip looked up by id below.
  await page.evaluate(() => {
    const project = { timeline: { tracks: [] }, mediaLibrary: { items: [] } };
    const message = {
      channel: 'fabrio.clip-editor.v1',
      type: 'editor.state',
      project,
      reason: 'x',
      dirty: true,
    };
    window.postMessage({ ...message, sessionId: 'any' }, '*');
  });
  // This one comes from the right frame but names a session that is not its own.
  await frame.evaluate(() => {
    const message = { channel: 'fabrio.clip-editor.v1', type: 'editor.state', project: { id: 'x' } };
    parent.postMessage({ ...message, sessionId: 'old', reason: 'x', dirty: true }, '*');
  });

  // Closed right after an edit, before it is stored.
  await later(12);
  await page.click(action('canvas.plugin-editor-chrome.close'));
  await page.waitForSelector(action('canvas.plugin-editor-host.root'), { hidden: true });
  // Read once, without until, because the edit has to be stored by the time the editor has
  // disappeared. The clip started at 0.5 and was moved another twelve frames, which gives 1.
  const after = (await clipCard(setup)).tracks.v1.find(({ id }: Answer) => id === stored.id);
  assert.ok(isAt(after, 1), JSON.stringify(after));
  assert.equal(
    await page.evaluate(() => document.activeElement?.getAttribute('data-action-ui-id')),
    'canvas.plugin-node.open-launcher',
  );
});

/**
 * Returns once the question about quitting is answered, not when the process is gone. Callers that
 * need the latter await setup.ended() as well.
 */
async function close(setup: Awaited<ReturnType<typeof openApplicationSetup>>): Promise<void> {
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
}

test('closing the application waits for what the editor has not told yet', async (context) => {
  const setup = await openApplicationSetup();
  context.after(() => setup.close());
  let page = await setup.start();
  await page.locator(action('canvas.add-node-menu')).click();
  await page.locator(action('canvas.add.plugin:clip-studio')).click();
  const frame = await openEditor(page, 'main');
  await frame.locator('button::-p-text(标题)').click();
  await page.keyboard.type('not told yet');
  await close(setup);
  await setup.ended();

  // A new process with a new page has only stored data to show, so finding the title proves that
  // it was saved on the way out.
  page = await setup.start();
  assert.ok(await (await openEditor(page)).$('[role="option"][aria-label="not told yet"]'));
});

test('closing the application does not wait long for an editor that says nothing', async (context) => {
  const setup = await openApplicationSetup();
  context.after(() => setup.close());
  const page = await setup.start();
  await page.locator(action('canvas.add-node-menu')).click();
  await page.locator(action('canvas.add.plugin:clip-studio')).click();
  // Its tracks come with its project; before that it would stay silent for good.
  const frame = await openEditor(page, '[role="listbox"]');
  // No listener of ours would hear a message before that of the page.
  await frame.evaluate(() => {
    // With this getter every message in the frame reads as null, so the editor cannot understand a
    // request to save. The original descriptor is kept on window to be put back later.
    const heard = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')!;
    Object.defineProperty(MessageEvent.prototype, 'data', { ...heard, get: () => null });
    Object.assign(window, { heard });
  });
  const asked = performance.now();
  await close(setup);
  // On a busy machine the dialogs take their time, too.
  await setup.inFront('退出前保存未完成');
  const waited = performance.now() - asked;
  // The application has to give the editor more than seven seconds before it reports the failure.
  // The measured time includes the dialogs, so it is used as a lower bound only.
  assert.ok(waited > 7000, `it was told after ${waited} ms`);
  await frame.evaluate(() => {
    Object.defineProperty(MessageEvent.prototype, 'data', (window as Answer).heard);
  });
  // Escape turns down quitting without saving, so the application keeps running. The editor can
  // hear again by now, and the second attempt to close goes through.
  await setup.answer('退出前保存未完成', 'Escape');
  await close(setup);
  await setup.ended();
});
