// A script of three people is cast, spoken and cut on the timeline. What was spoken once is never spoken again.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { zipSync } from 'fflate';
import type { Page } from 'puppeteer-core';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import type { AudioDialogueMixReceipt } from '../config/contracts/media/audio-dialogue.ts';
import type { AudioDialogueDraft } from '../config/contracts/media/dialogue-draft.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import {
  installListener,
  type ListeningInstallation,
} from '../stand-ins/listeners/listening-installation.ts';
import { installCosyVoice } from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { speakingAdapter } from '../stand-ins/workers/worker-resources.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { isDraftKept } from './kept-draft.ts';
import { action, fileDialog, takeShot } from './page-actions.ts';
import { until } from './until.ts';

const SCRIPT =
  'Anna: The rain has stopped.\nBen: Wait. It is dark!\nNarrator: Three knocks.\nAnna: Who is there?';

let ears: ListeningInstallation;
let setup: BrowserSetup;
/**
 * It is set anew before each test, and the helpers below read it when they are called, so they
 * work on the project of the running test.
 */
let project = '';
/** How many lines the pages had spoken. */
let spoken = 0;
before(async () => {
  ears = installListener();
  const models = join(ears.root, 'models');
  await installCosyVoice(join(models, 'program'));
  writeFileSync(join(models, 'talker-1.safetensors'), 'weights');
  // The environment is filled before the setup is opened, and the models are in their folder by
  // then.
  Object.assign(process.env, ears.env, { FABRIO_MODEL_FOLDER: models });
  setup = await openBrowserSetup({
    browserArguments: ['--autoplay-policy=no-user-gesture-required'],
    hearsRequests: true,
  });
  const worker = join(import.meta.dirname, '../stand-ins/workers/speaking_worker.py');
  await setup.request('/api/model-adapters/register', { manifest: speakingAdapter(worker) });
});
after(async () => {
  // Either may be undefined here when `before` failed half way; the question marks let the other
  // one still be cleared up.
  await setup?.close();
  ears?.remove();
});
/** An empty sound, and a text that somebody else moves about. */
beforeEach(async ({ name }) => {
  spoken = 0;
  // Each run of other characters becomes one dash, and 40 characters are kept: the first test gets
  // `three-speakers-are-spoken-once-overlap-a`. Two tests whose names agree that far would share a
  // project id.
  project = name.replaceAll(/\W+/g, '-').slice(0, 40);
  const mediaRoute = { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' };
  // What is given as `data` is spread last, so it wins over the title and the status set here.
  const node = (id: string, type: string, x: number, data: object) => ({
    id,
    type,
    position: { x, y: 0 },
    size: { width: 350, height: 240 },
    data: { title: id, status: 'idle', ...data },
  });
  const nodes = [
    node('talk', 'audio', 0, { duration: 0, mediaRoute }),
    node('note', 'text', 600, { text: 'a' }),
  ];
  const initialDocument = { version: 1, title: 'Dubbing', nodes, edges: [] };
  await setup.request('/api/projects', { projectId: project, initialDocument });
});

const snapshot = async () => (await setup.request(`/api/projects/${project}`)) as ProjectSnapshot;
const nodes = async (): Promise<CanvasNode[]> => (await snapshot()).document.nodes;
/** As the project took it: the node of the whole dialogue, and where each line lies in its sound. */
const wholeSound = async () => {
  const [whole, ...others] = (await nodes()).filter(({ data }) => data.audioDialogueMix);
  const { takes, assetId, source } = whole!.data.audioDialogueMix as Required<AudioDialogueMixReceipt>;
  // There is exactly one whole sound, it lies in the group `talk`, and the receipt names the same
  // asset as the node itself.
  assert.deepEqual([others.length, whole!.parentId, whole!.assetId], [0, 'talk', assetId]);
  return { assetId, takes, source };
};
interface StoredSound {
  readonly duration: number;
  readonly artifactPath: string;
}
/**
 * The record is keyed by asset id, and the path in each entry is read straight from the disk by
 * `samplesOf`.
 */
const sounds = async () => {
  const models = await setup.request(`/api/projects/${project}/read-models`);
  return (models as { assets: Record<string, StoredSound> }).assets;
};
/** All are plain WAV files of one channel. */
const samplesOf = ({ artifactPath }: StoredSound) =>
  new Int16Array(new Uint8Array(readFileSync(artifactPath)).buffer, 44);
const scriptOf = async (id: string) =>
  (await nodes()).find((node) => node.id === id)?.data.audioDialogueDraft as AudioDialogueDraft | undefined;
/**
 * With `:enabled` in the selector the click waits until the control can be used, so callers
 * needn't wait for a button that is still disabled.
 */
const click = async (page: Page, id: string, within = '') =>
  page.locator(`${within} ${action(id)}:enabled`).click();

/** Moves the text on the canvas until it is told to stop; then it tells how often. */
function somebodyElse(): { stop(): Promise<number> } {
  let isOver = false;
  const work = async () => {
    // The position differs with each turn (600, 601, 602 …), so each edit is a real change to the
    // document and not a repetition.
    for (let moves = 0; ; moves += 1) {
      if (isOver) return moves;
      const patch = { position: { x: 600 + moves, y: 0 } };
      await setup.edit('/api/canvas/update-node', { nodeId: 'note', patch }, project);
      await sleep(100);
    }
  };
  // The loop starts here, not at `stop`. `stop` raises the flag and hands out the same promise,
  // which settles when the edit under way is done; so it has to be awaited before the server is
  // stopped or the edits are counted.
  const moves = work();
  return {
    stop() {
      isOver = true;
      return moves;
    },
  };
}

async function openTool(page: Page, tool: string): Promise<void> {
  // After the first closing `talk` is no longer a card but a group, and a group is selected by its
  // label.
  const handle = tool.startsWith('canvas.group') ? action('canvas.group-node.label') : '.node-card-header';
  await page.locator(`[data-node-id="talk"] ${handle}`).click();
  await click(page, tool);
  await page.waitForSelector(action('dialogue.workspace'));
}

async function openWorkspace(tool = 'canvas.audio-node.tool-multi-speaker'): Promise<Page> {
  const page = await setup.open({ search: `?project=${project}`, look: { language: 'en' } });
  // The count goes up when a request is made, not when it is answered. It runs on over the pages
  // that one test opens, so a line that is spoken again after a reload would show.
  page.on('request', (request) => {
    if (request.url().endsWith('/api/model-adapters/generate')) spoken += 1;
  });
  await openTool(page, tool);
  return page;
}

async function paste(page: Page, script: string, end = 'dialogue.script-take'): Promise<void> {
  await page.waitForSelector(action('dialogue.script-text'));
  await page.focus(action('dialogue.script-text'));
  // The text goes in as one insertion. Typed key by key, the line breaks would be presses of
  // Enter. `end` names the button that is clicked afterwards, which lets a test close the
  // workspace instead of taking the script.
  await (await page.createCDPSession()).send('Input.insertText', { text: script });
  await click(page, end);
}

/** Everybody gets the same voice. */
async function cast(page: Page): Promise<void> {
  await page.waitForSelector(action('dialogue.cast'));
  // The menu of one role has to be gone before the next is clicked, else the click or the option
  // could belong to the wrong menu.
  for (const member of await page.$$(action('dialogue.cast'))) {
    await member.click();
    await click(page, 'dialogue.role-voice');
    await page.locator('[role="option"] ::-p-text(Anna)').click();
    await page.keyboard.press('Escape');
    await page.waitForSelector(action('dialogue.role-menu'), { hidden: true });
  }
}
async function chooseModel(page: Page, name: string): Promise<void> {
  await click(page, 'dialogue.model');
  await page.locator(`[role="option"] ::-p-text(${name})`).click();
}
const isSpoken = (page: Page) =>
  page.waitForSelector('::-p-text(All lines are spoken)', { timeout: 120_000 });
/**
 * The brackets are escaped because a bare one would end the argument of `::-p-text`. For 7 the
 * page has to show “Speak the missing lines (7)”.
 */
const missing = (page: Page, count: number) =>
  page.waitForSelector(`::-p-text(Speak the missing lines \\(${count}\\))`);
/**
 * Without an alert the expression is undefined, so the wait goes on. An alert left from an earlier
 * step satisfies it as well if it contains the text.
 */
const isTold = (page: Page, text: string) =>
  page.waitForFunction(
    (part) => document.querySelector('[role="alert"]')?.textContent.includes(part),
    {},
    text,
  );
const close = async (page: Page) => {
  await click(page, 'dialogue.close');
  await page.waitForSelector(action('dialogue.workspace'), { hidden: true });
};
/**
 * These are the written style values in the order of the page, not measured pixels, so they can be
 * compared exactly between two pages.
 */
const clipStarts = (page: Page) =>
  page.$$eval('.dialogue-clip', (clips) => clips.map((clip) => (clip as HTMLElement).style.left));

/** Where lines lie over each other, all are heard; where that would be too loud, all of it is softer. */
async function isSumOfLines({ takes, assetId, source }: Awaited<ReturnType<typeof wholeSound>>) {
  const ends = takes.map(({ start, frames }) => start + frames);
  // At least one line has to begin before the one listed before it ends; otherwise the sum below
  // would be checked without any overlap.
  assert.ok(takes.some(({ start }, at) => at > 0 && start < ends[at - 1]!));
  const assets = await sounds();
  // `heard` is the mix and `apart` the sound it was made from. The same index in both lists of
  // takes means the same line, with a different start in each.
  const [heard, apart] = [samplesOf(assets[assetId]!), samplesOf(assets[source.assetId]!)];
  // Floating point holds sums beyond the 16-bit range, where an Int16Array would wrap round and
  // hide that the mix is too loud.
  const sum = new Float64Array(heard.length);
  takes.forEach(({ start, frames }, at) => {
    const from = source.takes[at]!.start;
    for (let frame = 0; frame < frames; frame += 1) sum[start + frame]! += apart[from + frame]!;
  });
  // 1 is full scale. If the loudest sum is 40000, the peak is about 1.22 and the factor 0.98 /
  // 1.22, about 0.80, which brings that sample to about 32113. At a peak of 1 or less nothing is
  // scaled.
  const peak = sum.reduce((most, each) => Math.max(most, Math.abs(each)), 0) / 32_768;
  const factor = peak > 1 ? 0.98 / peak : 1;
  // A difference below 3 steps is allowed for rounding in the mix.
  assert.ok(heard.every((sample, at) => Math.abs(sample - sum[at]! * factor) < 3));
}

test('three speakers are spoken once, overlap, and become a group that opens again', async () => {
  const page = await openWorkspace();
  await paste(page, SCRIPT);
  await page.waitForSelector(action('dialogue.cast'));
  assert.equal((await page.$$(action('dialogue.cast'))).length, 3);
  await cast(page);
  // The document changes under the workspace while the lines are spoken, so their results have to
  // be stored in a project that has moved on.
  const others = somebodyElse();
  await click(page, 'dialogue.speak-all');
  await isSpoken(page);
  // More than five edits show that there really was somebody else at work during the speaking.
  assert.ok((await others.stop()) > 5);
  // One request for each line of the script: four lines, though Anna has two of them and there are
  // three speakers.
  assert.equal(spoken, 4);

  // It can be taken along before anybody has heard it.
  const downloadPath = join(ears.root, 'downloads');
  const session = await page.createCDPSession();
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath });
  await click(page, 'dialogue.download');
  await until(() => existsSync(join(downloadPath, '多人配音.wav')), 'the dubbing');
  assert.equal(await page.$eval('.dialogue-clock', (clock) => clock.textContent.startsWith('0:00')), true);

  await click(page, 'dialogue.play');
  // It may be past its first second before anybody looks.
  await page.waitForFunction(
    () => !document.querySelector('.dialogue-clock')!.textContent.startsWith('0:00'),
  );
  // Page and server both go, so the four lines that `again` shows as spoken can only come from
  // what was stored.
  await page.close();
  await setup.stopServer();
  await setup.startServer();

  const again = await openWorkspace();
  await isSpoken(again);
  // One more word, and it is another line; without it, it is the old one.
  await again.locator('.dialogue-words ::-p-text(The rain)').click();
  await again.keyboard.press('End');
  await again.keyboard.type('!');
  await missing(again, 1);
  await again.keyboard.press('Backspace');
  await isSpoken(again);

  // The third clip is dragged. A move of 2 pixels doesn't count as a drag yet, so nothing is held.
  // Then it goes 60 pixels to the left and 80 down, and a third track has to appear.
  const [, , third] = await again.$$('.dialogue-clip');
  const { x, y, width, height } = (await third!.boundingBox())!;
  await again.mouse.move(x + width / 2, y + height / 2);
  await again.mouse.down();
  await again.mouse.move(x + width / 2 + 2, y + height / 2 + 2);
  assert.equal((await again.$$('[data-held]')).length, 0);
  await again.mouse.move(x + width / 2 - 60, y + height / 2 + 80, { steps: 5 });
  await takeShot(again, 'dragged');
  await again.mouse.up();
  await again.waitForSelector('.dialogue-track:nth-of-type(3)');
  // The positions after the drag are kept to be compared with those of the group when it is opened
  // again.
  const starts = await clipStarts(again);

  // The server is killed when the group is there and its whole sound isn't: that is made when the group is closed next.
  const network = await again.createCDPSession();
  await network.send('Fetch.enable', {
    patterns: [{ urlPattern: '*/api/media/materialize-generated-bytes' }],
  });
  // The listener is there before the click, so the event can't be missed. The paused request is
  // never continued: it stays held until the server is dead.
  const isHeld = new Promise((resolve) => network.once('Fetch.requestPaused', resolve));
  await click(again, 'dialogue.close');
  await isHeld;
  // SIGKILL can't be caught, so the server gets no chance to finish or to tidy up.
  await setup.stopServer('SIGKILL');
  await again.close();
  await setup.startServer();
  const grouped = await openWorkspace('canvas.group-node.dialogue');
  await isSpoken(grouped);
  await close(grouped);
  await takeShot(grouped, 'grouped');
  await grouped.close();

  // The group comes first and has taken over the id `talk`. Its members also include the whole
  // sound, so the clips are told apart by their `audioDialogueTake`.
  const [group, ...members] = await nodes();
  const clips = members.filter(({ parentId, data }) => parentId === 'talk' && data.audioDialogueTake);
  assert.deepEqual([group!.id, group!.type, clips.length], ['talk', 'group', 4]);
  assert.ok(clips.every(({ type, assetId, data }) => type === 'audio' && assetId && data.status === 'ready'));
  const whole = await wholeSound();
  // The ids are sorted because the mix and the canvas may list the lines in different orders.
  assert.deepEqual(whole.takes.map(({ id }) => id).sort(), clips.map(({ id }) => id).sort());
  await isSumOfLines(whole);

  const reopened = await openWorkspace('canvas.group-node.dialogue');
  await isSpoken(reopened);
  assert.deepEqual(await clipStarts(reopened), starts);
  await takeShot(reopened, 'reopened');
  await close(reopened);
  // Opening and closing without a change speaks nothing and leaves the same receipt with the same
  // asset.
  assert.equal(spoken, 4);
  assert.deepEqual(await wholeSound(), whole);

  // Nothing that was written last is lost: not in a page that is loaded again at once, nor in one that ends without a word.
  const write = async (page: Page, words: string) => {
    await page.locator('.dialogue-words ::-p-text(The rain)').click();
    await page.keyboard.press('End');
    await page.keyboard.type(words);
  };
  // The changed line has no sound yet, hence one missing line. The absent restore button shows
  // that the words came back by themselves and weren't merely offered.
  const isWritten = async (page: Page, words: string) => {
    await page.waitForSelector(`.dialogue-words ::-p-text(stopped.${words})`);
    await missing(page, 1);
    assert.equal(await page.$(action('dialogue.restore-script')), null);
  };
  // A page that is left with unsaved words may ask first, and an unanswered dialog would block the
  // reload. So the handler is in place before it.
  reopened.on('dialog', (dialog) => void dialog.accept());
  await openTool(reopened, 'canvas.group-node.dialogue');
  await write(reopened, ' Now');
  // There is deliberately no wait between the last key and the reload.
  await reopened.reload();
  await openTool(reopened, 'canvas.group-node.dialogue');
  await isWritten(reopened, ' Now');
  // However slow the machine is, this doesn't reach the store.
  await reopened.setOfflineMode(true);
  await write(reopened, ' or never');
  // The page is closed only when its draft is found to be kept. The next assertion shows that the
  // store doesn't have these words, so `last` can't have got them from there.
  await isDraftKept(reopened, ' or never');
  await reopened.close();
  assert.doesNotMatch((await scriptOf('talk'))!.lines[0]!.text, /never/);
  const last = await openWorkspace('canvas.group-node.dialogue');
  await isWritten(last, ' Now or never');
  // Closing the workspace brings the recovered words into the store, which the next line reads.
  await close(last);
  assert.equal((await scriptOf('talk'))?.lines[0]?.text, 'The rain has stopped. Now or never');
  await last.close();
});

test('what was spoken before a stop stays', async () => {
  const page = await openWorkspace();
  // Done shows the lines first: what was only pasted isn't dropped.
  const script = Array.from({ length: 10 }, (_, index) => `Anna: Line number ${index}.`).join('\n');
  await paste(page, script, 'dialogue.close');
  await cast(page);
  // One model can't imitate the voice of a recording.
  await chooseModel(page, 'talker-1');
  await click(page, 'dialogue.speak-all');
  await isTold(page, 'has no voice yet');
  // The refusal comes before any request is made, not after a failed first line.
  assert.equal(spoken, 0);
  await chooseModel(page, 'CosyVoice');
  // The third line waits for the stop, which would else come too late on some machines.
  const network = await page.createCDPSession();
  // Requests 1 and 2 are let through and the third stays paused, so the run stands still at “2 of
  // 10” until the stop has been clicked.
  let asked = 0;
  network.on('Fetch.requestPaused', ({ requestId }) => {
    asked += 1;
    if (asked !== 3) void network.send('Fetch.continueRequest', { requestId });
  });
  await network.send('Fetch.enable', { patterns: [{ urlPattern: '*/api/model-adapters/generate' }] });
  await click(page, 'dialogue.speak-all');
  await page.waitForSelector('::-p-text(2 of 10 lines spoken)', { timeout: 120_000 });
  await click(page, 'dialogue.stop-run');
  // Interception ends only after the stop, which lets the third request go on; earlier, the run
  // could have reached a fourth line.
  await network.send('Fetch.disable');
  await page.waitForSelector(`${action('dialogue.speak-all')}:enabled`);
  assert.equal(spoken, 3);
  await page.close();
  const again = await openWorkspace();
  // 10 − 3 = 7: the third line, which was already asked for at the stop, is still finished and
  // kept. Only lines that hadn't been asked for are missing.
  await missing(again, 7);
  await again.close();
});

test('a part of a line is spoken anew, and nothing around it changes', async () => {
  const page = await openWorkspace();
  await paste(page, `Anna: ${'One word after another. '.repeat(3)}`);
  await cast(page);
  await click(page, 'dialogue.speak-all');
  await isSpoken(page);
  // `before` is the stored sound as it was ahead of the repair; in this test it hides the hook of
  // the same name.
  const [id, before] = Object.entries(await sounds()).find(([key]) =>
    key.startsWith('asset:dialogue-line_'),
  )!;
  const starts = await clipStarts(page);
  // Half a second, after the first one.
  const fromEnd = Math.round((before.duration - 1.5) / 0.05);
  await page.locator('.dialogue-line-take [aria-haspopup="menu"]').click();
  await page.locator('[role="menuitem"] ::-p-text(Speak a part anew)').click();
  await page.waitForSelector(`${action('dialogue.repair')} .audio-trim-edge`);
  // Each key press moves an edge by 0.05 seconds. 20 presses put the start at 1 second. With a
  // sound of 4 seconds `fromEnd` is (4 − 1.5) / 0.05 = 50, which puts the end at 1.5.
  for (const [edge, key, steps] of [
    ['start', 'ArrowRight', 20],
    ['end', 'ArrowLeft', fromEnd],
  ] as const) {
    await page.focus(`.audio-trim-edge[data-edge="${edge}"]`);
    for (let step = 0; step < steps; step += 1) await page.keyboard.press(key);
  }
  await page.type(action('dialogue.repair-text'), 'Another word.');
  await takeShot(page, 'repair');
  // The edit is given as a function of the document, so the patch is built from the node's present
  // data and changes nothing but the status.
  const makeBusy = (isBusy: boolean) => {
    const change = ({ nodes }: CanvasDocument) => {
      const { data } = nodes.find(({ id }) => id === 'talk')!;
      return { nodeId: 'talk', patch: { data: { ...data, status: isBusy ? 'generating' : 'idle' } } };
    };
    return setup.edit('/api/canvas/update-node', change, project);
  };
  // What can't be kept isn't spoken, and stays as it was chosen.
  await makeBusy(true);
  await click(page, 'dialogue.repair-apply');
  await isTold(page, 'still awaits the result');
  // Still the one request of the first speaking: a busy node is noticed before the part is asked
  // for.
  assert.equal(spoken, 1);
  await makeBusy(false);
  // And what was spoken is heard and kept, whatever happened to its node meanwhile.
  const network = await page.createCDPSession();
  await network.send('Fetch.enable', { patterns: [{ urlPattern: '*/api/model-adapters/generate' }] });
  // By now the workspace has found the node idle and sent its request. The node is made busy
  // before the request goes on, so the answer meets a node that can't take it.
  network.once('Fetch.requestPaused', async ({ requestId }) => {
    await makeBusy(true);
    await network.send('Fetch.continueRequest', { requestId });
  });
  await click(page, 'dialogue.repair-apply');
  // The alert of the first refusal has to go first, else the next wait would be satisfied by it at
  // once.
  await page.waitForSelector('[role="alert"]', { hidden: true });
  await isTold(page, 'still awaits the result');
  await network.send('Fetch.disable');
  await makeBusy(false);
  assert.equal(spoken, 2);
  await isSpoken(page);
  assert.deepEqual(await clipStarts(page), starts);
  await close(page);
  const clip = (await nodes()).find(({ parentId }) => parentId === 'talk')!;
  // The repair makes a new asset. The old one stays on the disk, which is why its samples can
  // still be read for the comparison.
  assert.notEqual(clip.assetId, id);
  const [old, repaired] = [samplesOf(before), samplesOf((await sounds())[clip.assetId!]!)];
  // These are the positions of the samples that differ; the first and the last of them bound the
  // change.
  const changed = [...repaired.keys()].filter((at) => repaired[at] !== old[at]);
  const rate = old.length / before.duration;
  const end = before.duration - fromEnd * 0.05;
  assert.equal(repaired.length, old.length);
  assert.ok(changed.length > rate / 4);
  // At 24000 samples a second and an end of 1.5 seconds, the changes must lie between samples
  // 23999 and 36001, with one sample of tolerance at either edge, and there must be more than 6000
  // of them.
  assert.ok(changed[0]! >= rate - 1 && changed.at(-1)! <= end * rate + 1, `${changed[0]} ${changed.at(-1)}`);
  await page.close();
});

test('what can’t be is told in a sentence, and changes nothing', async () => {
  const page = await openWorkspace();
  // One speaker more than the 16 that are allowed. The refused text has to stay in the field, so
  // that it can be corrected.
  const speakers = Array.from({ length: 17 }, (_, index) => `Speaker ${index}: Hello.`).join('\n');
  await paste(page, speakers);
  await isTold(page, '16 roles and 80 lines at most');
  assert.equal(
    await page.$eval(action('dialogue.script-text'), (field) => (field as HTMLTextAreaElement).value),
    speakers,
  );
  // The old text is selected so that the next insertion replaces it instead of adding to it.
  await page.$eval(action('dialogue.script-text'), (field) => (field as HTMLTextAreaElement).select());
  await paste(page, `Anna: ${'a'.repeat(181)}\nBen: Hello.`);
  await cast(page);
  await click(page, 'dialogue.speak-all');
  await isTold(page, 'Line 1 has no words');

  const word = join(ears.root, 'long.docx');
  // Nine MiB of zeros pack into a very small file, so it is the unpacked size that has to be
  // noticed.
  writeFileSync(word, zipSync({ 'word/document.xml': new Uint8Array(9 * 1024 ** 2) }));
  await click(page, 'dialogue.import');
  const chooser = await fileDialog(page, () => click(page, 'dialogue.script-file'));
  await chooser.accept([word]);
  await isTold(page, 'The Word file is damaged, or its text is too large');
  await page.keyboard.press('Escape');
  // The failed import leaves the two lines of the script as they were.
  assert.equal((await page.$$('.dialogue-words')).length, 2);
  assert.equal(spoken, 0);

  // Two windows write the same script: the second is told, and overwrites nothing.
  const write = async (window: Page, words: string) => {
    // Two pages take turns here, and the one that is typed into has to be in front.
    await window.bringToFront();
    await window.locator('.dialogue-words ::-p-text(Hello)').click();
    await window.keyboard.press('End');
    await window.keyboard.type(words);
  };
  // The second window may open only when the script is in the store, else it would start without
  // it.
  await until(async () => (await scriptOf('talk'))?.lines.length === 2, 'the stored script');
  const other = await openWorkspace();
  await write(other, ' First.');
  await close(other);
  // `page` still has the script from before “First.” was stored, so its own change rests on an
  // outdated state.
  await write(page, ' Second.');
  await isTold(page, 'changed elsewhere');
  await click(page, 'dialogue.close');
  await click(page, 'dialogue.leave');
  await page.waitForSelector(action('dialogue.workspace'), { hidden: true });
  assert.equal((await scriptOf('talk'))?.lines[1]?.text, 'Hello. First.');
  await page.close();

  // A page that ends in the middle of that leaves its script, which is offered: it takes nobody's place by itself.
  await openTool(other, 'canvas.audio-node.tool-multi-speaker');
  // Leaving on purpose gave up “Second.”, so nothing is offered now.
  assert.equal(await other.$(action('dialogue.restore-script')), null);
  // The stored line becomes “Hello. Third.” behind the back of `other`, which still shows “Hello.
  // First.”
  const rewrite = ({ nodes }: CanvasDocument) => {
    const { data } = nodes.find(({ id }) => id === 'talk')!;
    const script = data.audioDialogueDraft as AudioDialogueDraft;
    const lines = script.lines.map((line) => ({ ...line, text: line.text.replace('First', 'Third') }));
    return { nodeId: 'talk', patch: { data: { ...data, audioDialogueDraft: { ...script, lines } } } };
  };
  await setup.edit('/api/canvas/update-node', rewrite, project);
  await write(other, ' Fourth.');
  await isTold(other, 'changed elsewhere');
  await other.close();
  const last = await openWorkspace();
  await last.waitForSelector('.dialogue-words ::-p-text(Hello. Third.)');
  await last.waitForSelector(action('dialogue.restore-script'));
  await takeShot(last, 'offered');
  // Until this click the stored script stands. Only the click puts the kept one in its place, and
  // closing then stores it over “Third.”
  await click(last, 'dialogue.restore-script');
  await last.waitForSelector('.dialogue-words ::-p-text(Hello. First. Fourth.)');
  await close(last);
  assert.equal((await scriptOf('talk'))?.lines[1]?.text, 'Hello. First. Fourth.');
  await last.close();
});
