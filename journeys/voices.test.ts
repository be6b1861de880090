// A person speaks a sentence, has a text spoken in that voice, and makes the sound of a rainy evening.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page, Viewport } from 'puppeteer-core';
import type { VoiceLibrarySnapshot } from '../config/contracts/media/voice-library.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import {
  installListener,
  type ListeningInstallation,
} from '../stand-ins/listeners/listening-installation.ts';
import { installCosyVoice, type SpeechRuntime } from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { action, card, fileDialog, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Drives the application in a browser whose microphone plays a prepared sentence, and follows how
 * sounds and voices are made, kept and used. One setup, one speech runtime and one project with
 * three audio cards serve the tests, and what a test stores stays there for those after it, so
 * their order matters. A test usually opens a card, presses its controls, waits until the page or
 * the stored project shows the outcome, and then compares the newest request that reached the
 * speech runtime.
 */
const PROJECT = 'sounds';
/** What the microphone hears again and again. */
const SPOKEN = 'Good evening my friend the house by the lake is very quiet tonight and the moon is up';

let ears: ListeningInstallation;
let speech: SpeechRuntime;
let setup: BrowserSetup;
// The order counts: the listener's folder has to exist before the models are installed below it,
// and both the environment and the microphone file are ready before the browser opens, because its
// arguments name that file.
before(async () => {
  ears = installListener();
  const models = join(ears.root, 'models');
  speech = await installCosyVoice(join(models, 'program'));
  Object.assign(process.env, ears.env, { FABRIO_MODEL_FOLDER: models });
  const microphone = join(ears.root, 'microphone.wav');
  const voice = `flite=voice=slt:text='${SPOKEN}'`;
  // The sentence is synthesised by ffmpeg's flite source, so this needs an ffmpeg that was built
  // with flite. The speech is made from SPOKEN itself, which lets later tests look for parts of
  // that sentence in what was heard.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', voice, '-ar', '48000', microphone]);
  // The first two arguments let Chrome grant the microphone without asking and use a fake device;
  // the third makes that device play the prepared file.
  setup = await openBrowserSetup({
    browserArguments: [
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-audio-capture=${microphone}`,
    ],
    hearsRequests: true,
  });
  // The given data is spread last, so a node can add to the idle defaults or replace them. The
  // title is the id, which is how a voice kept from the second card later comes to be called
  // "hurried".
  const node = (id: string, x: number, data = {}) => ({
    id,
    type: 'audio',
    position: { x, y: 0 },
    size: { width: 350, height: 240 },
    data: { title: id, status: 'idle', duration: 0, ...data },
  });
  const mediaRoute = { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' };
  // Speed 3 is what the chosen model refuses in a later test. The speaker's name is there to show
  // that putting the speed right leaves the other settings alone.
  const hurried = { mediaRoute, voiceGenerationMode: 'clone', speakerVoice: 'Anna', speed: 3 };
  const nodes = [node('letter', 0), node('hurried', 450, hurried), node('evening', 900)];
  const initialDocument = { version: 1, title: 'Sounds', nodes, edges: [] };
  await setup.request('/api/projects', { projectId: PROJECT, initialDocument });
});
// Both may be unset when the preparation failed halfway, hence the question marks. The browser
// setup is closed before the folder with its microphone file and models is removed.
after(async () => {
  await setup?.close();
  ears?.remove();
});

/**
 * Reads the project from the server again at each call, so a test compares what was stored and not
 * what a page happens to show.
 */
const stored = async () =>
  ((await setup.request(`/api/projects/${PROJECT}`)) as ProjectSnapshot).document.nodes;
const dataOf = async (id: string) => (await stored()).find((node) => node.id === id)!.data;
const voices = async () =>
  ((await setup.request('/api/media/voice-library')) as VoiceLibrarySnapshot).entries;

/**
 * Opens the project on a page of its own and presses the header of the card, so that its controls
 * are there for the caller. The language is fixed to English because the tests look for English
 * texts. The caller closes the page.
 */
async function showNode(id: string, viewport?: Viewport): Promise<Page> {
  const page = await setup.open({
    search: `?project=${PROJECT}`,
    look: { language: 'en' },
    ...(viewport && { viewport }),
  });
  await page.locator(`${card(id)} .node-card-header`).click();
  return page;
}
/**
 * Waits for the control to be enabled as well as present, so a press is not lost on a button that
 * is still busy.
 */
const click = async (page: Page, id: string) => page.locator(`${action(id)}:enabled`).click();

test('a recorded sentence becomes the voice of a text', async () => {
  const page = await showNode('letter', { width: 800, height: 600 });
  await click(page, 'canvas.audio-node.model');
  await click(page, 'canvas.composer.model');
  await click(page, 'canvas.audio-node.clone-recording');
  // The text starts with the number of seconds, and parseFloat stops at what follows it: "1.2 s"
  // gives 1.2.
  const seconds = () =>
    page.$eval('.voice-recording-now output', ({ textContent }) => Number.parseFloat(textContent));
  // Too short to be a voice. Where the machine stood still meanwhile it is longer, and is spoken once more.
  for (let tries = 1; tries === 1 || (await seconds()) >= 3; tries += 1) {
    // The first round always runs, and another follows while the last recording reached 3 seconds,
    // which would be long enough for a voice. One that was stopped at 1.4 s ends the loop; one
    // that grew to 3.2 s is made again, ten times at most.
    assert.ok(tries <= 10, 'each recording is too long');
    await click(page, 'canvas.audio-node.start-recording');
    await until(async () => (await seconds()) >= 1, 'a first word');
    await click(page, 'canvas.audio-node.stop-recording');
    await page.waitForSelector(`${action('canvas.audio-node.use-recording')}:enabled`);
  }
  await click(page, 'canvas.audio-node.use-recording');
  await page.waitForSelector('::-p-text(A recorded voice is 3 to 10 seconds long.)');
  await page.waitForSelector('.voice-recording audio');
  // The refused recording must leave no entry behind. The later check that there is exactly one
  // voice builds on this.
  assert.deepEqual(await voices(), []);

  await click(page, 'canvas.audio-node.start-recording');
  // Nobody stops it.
  await page.waitForSelector('.voice-recording ::-p-text(10.0 s / 10 s)');
  await page.waitForSelector(`${action('canvas.audio-node.use-recording')}:enabled`);
  await takeShot(page, 'recorded');
  // What the panel would have to scroll, in pixels. The small window of 800 by 600 was chosen at
  // the start of this test, so 0 means that the whole card fits even there.
  const hidden = await page.$eval('.tool-panel-body', (body) => body.scrollHeight - body.clientHeight);
  assert.equal(hidden, 0, 'all of the card is seen');
  await click(page, 'canvas.audio-node.use-recording');
  await page.waitForSelector(`${action('canvas.audio-node.clone-recording')} ::-p-text(My recording)`);
  const [voice, ...others] = await voices();
  assert.deepEqual(others, []);
  // The test types this sentence nowhere, so the reference text has to come from listening to the
  // recording.
  assert.match(voice!.referenceText!, /the house by the lake/);

  await page.type(action('canvas.audio-node.prompt'), 'Dear Anna.');
  await click(page, 'canvas.audio-node.generate');
  await page.waitForSelector(`${card('letter')} audio`);
  // The newest request is the one that was just caused. It must carry the typed text and, as its
  // prompt, the very reference text that is stored with the voice.
  const { prompt_text, text } = speech.requests().at(-1)!;
  assert.deepEqual([text, prompt_text], ['Dear Anna.', voice!.referenceText]);
  await takeShot(page, 'spoken');

  await click(page, 'canvas.audio-node.more');
  await click(page, 'canvas.audio-node.tool-voice-change');
  await click(page, 'canvas.audio-node.keep-voice');
  await page.waitForSelector('.voice-keep ::-p-text(A recorded voice is 3 to 10 seconds long.)');
  await takeShot(page, 'voices');
  await click(page, 'canvas.audio-node.voice');
  // The project began with three nodes, and speaking the letter filled its own card, so the fourth
  // node is the changed voice. A test that adds nodes before this one would upset the count.
  await until(async () => (await stored()).length === 4, 'the sound in the other voice');
  const { source_audio, prompt_audio } = speech.requests().at(-1)!;
  // The sound to change is the letter's own file, while the prompt is the reference of the chosen
  // voice. Were the two mixed up, the result would still be a sound, so the request is checked and
  // not the card.
  assert.equal(source_audio, (await dataOf('letter')).artifactPath);
  assert.match(String(prompt_audio), /voice_reference/);
  await page.close();
});

test('what a model does not support is named, and put right by one press', async () => {
  const page = await showNode('hurried');
  await page.waitForSelector('::-p-text(can’t speak at this speed)');
  await takeShot(page, 'unsupported');
  await click(page, 'canvas.audio-node.reset-settings');
  // The page answers the press before the project is stored, so the speed is awaited in the stored
  // data. It goes from 3 to 1, and the speaker must outlive the reset.
  await until(async () => (await dataOf('hurried')).speed === 1, 'the usual speed');
  assert.equal((await dataOf('hurried')).speakerVoice, 'Anna');
  await page.close();
});

test('rain and a door are made without a model, and each cut of them gets a node', async () => {
  const page = await showNode('evening');
  await page.locator(`${card('evening')} ${action('canvas.audio-node.create-effect')}`).click();
  await (await page.waitForSelector(action('canvas.audio-node.sound-description')))!.type(
    '雨声，然后关门三下',
  );
  const save = async () => {
    await click(page, 'canvas.audio-node.keep-edit');
    await page.waitForSelector('::-p-text(It is on the canvas.)');
  };
  await click(page, 'canvas.audio-node.make-sound');
  await save();
  // The first sound lands on the card it was made from, so this node itself has the asset. A later
  // cut gets a node of its own.
  assert.match(String((await dataOf('evening')).assetId), /^asset:sound_/);
  await page.focus('.audio-trim-edge[data-edge="end"]');
  // Twenty presses take one second off the end, 0.05 s each, which turns the 6 seconds into the 5
  // that are expected below.
  for (let step = 0; step < 20; step += 1) await page.keyboard.press('ArrowLeft');
  await takeShot(page, 'effect');
  await save();
  // The same once more changes nothing.
  await save();
  // Three saves leave two sounds: the whole one of 6 s and the cut of 5 s. The third save had the
  // same cut as the second and must not add a node. Nodes without an asset become the text
  // "undefined" and fall out of the filter.
  const sounds = (await stored()).filter(({ data }) => String(data.assetId).startsWith('asset:sound_'));
  assert.deepEqual(
    sounds.map(({ data }) => data.duration),
    [6, 5],
  );
  await page.close();
});

test('a voice that was removed elsewhere does not come back', async () => {
  const directory = join(speech.root, 'voices');
  // Hands over the complete list for one directory, so an empty list takes away what that
  // directory had before. Voices that came from elsewhere are not touched, as the last check of
  // this test shows.
  const update = (entries: object[]) =>
    setup.request('/api/media/voice-library', { action: 'replace-directory', directory, entries });
  const found = (await setup.request('/api/media/voice-directories', { directory })) as object[];
  await update(found);
  // Looks into the browser's own storage, where the page keeps its list of voices. Without such an
  // entry the answer is false rather than undefined.
  const knowsAnna = (page: Page) =>
    page.evaluate(() => localStorage.getItem('quillion.voice-catalog.v1')?.includes('Anna') ?? false);
  const before = await showNode('letter');
  await until(() => knowsAnna(before), 'the new voice');
  await before.close();
  await update([]);
  const after = await showNode('letter');
  // The page starts with the earlier list still in the browser's storage, so the name may be there
  // at first. What counts is that it goes, and that the stale list does not bring the voice back
  // to the server.
  await until(async () => !(await knowsAnna(after)), 'the list without it');
  // This name is left by the first test, so this one cannot run alone.
  assert.deepEqual(
    (await voices()).map(({ name }) => name),
    ['My recording'],
  );
  await after.close();
});

test('who speaks in a sound can be kept as a voice', async () => {
  const page = await showNode('hurried');
  const chooser = await fileDialog(page, () =>
    page.locator(`${card('hurried')} ${action('canvas.placeholder-upload')}`).click(),
  );
  await chooser.accept([join(ears.root, 'microphone.wav')]);
  await page.waitForSelector(`${card('hurried')} audio`);
  await click(page, 'canvas.audio-node.more');
  await click(page, 'canvas.audio-node.tool-voice-change');
  await click(page, 'canvas.audio-node.keep-voice');
  // A voice counts as kept once it has both its name and its reference text. An entry that still
  // lacks the text is no answer yet, and the wait goes on.
  const kept = () =>
    voices().then((all) => all.find(({ name, referenceText }) => name === 'hurried' && referenceText));
  assert.match((await until(kept, 'the voice'))!.referenceText!, /lake is very quiet/);
  await takeShot(page, 'kept');
  await page.close();
});

test('a sound of the library is credited, and comes onto the card', async () => {
  const file = ['-f', 'lavfi', '-i', 'anoisesrc=duration=2', '-f', 'ogg', '-'];
  // Two seconds of noise, written to standard output and taken up as a buffer, so no file is
  // needed. The length comes back at the end as the duration of the card.
  const ogg = execFileSync('ffmpeg', ['-v', 'error', ...file]);
  const place = { position: { x: 0, y: 0 }, size: { width: 350, height: 240 } };
  const garden = {
    id: 'garden',
    type: 'audio',
    ...place,
    data: { title: 'Garden', status: 'idle', duration: 0 },
  };
  const initialDocument = { version: 1, title: 'Garden', nodes: [garden], edges: [] };
  await setup.request('/api/projects', { projectId: 'garden', initialDocument });
  const page = await setup.open({ search: '?project=garden', look: { language: 'en' } });
  await page.setRequestInterception(true);
  // With interception switched on, a request that is neither answered nor continued would hang, so
  // everything but the sound is passed on. The header lets the page read the sound although it
  // comes from another origin.
  page.on('request', (request) => {
    const headers = { 'Access-Control-Allow-Origin': '*' };
    const isSound = request.url().endsWith('/birds.ogg');
    void (isSound ? request.respond({ contentType: 'audio/ogg', headers, body: ogg }) : request.continue());
  });
  await page.locator(`${card('garden')} .node-card-header`).click();
  await click(page, 'canvas.audio-node.open-library');
  const birds = await page.waitForSelector('.sound-library li ::-p-text(Birds)');
  const row = await birds!.evaluateHandle((element) => element.closest('li')!);
  assert.match(await row.evaluate((element) => element.textContent), /kvgarlic · CC0 1\.0/);
  await (await row.$('.ui-button'))!.click();
  // The duration of 2 equals the length of the generated noise, and the card began with 0, so the
  // sound itself must have been stored on it.
  await until(async () => {
    const { document } = (await setup.request('/api/projects/garden')) as ProjectSnapshot;
    return document.nodes[0]!.data.duration === 2;
  }, 'the sound on its card');
  await page.close();
});

test('the agent has a role speak in the voice of a recording that is linked to the card', async () => {
  const endpoint = await startChatEndpoint();
  after(() => endpoint.close());
  const sourcePath = join(ears.root, 'friend.wav');
  const voice = `flite=voice=slt:text='${SPOKEN}'`;
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', voice, '-ar', '24000', sourcePath]);
  const place = (id: string, x: number) => ({ id, type: 'audio', position: { x, y: 600 } });
  const size = { width: 350, height: 240 };
  const item = { kind: 'audio', nodeId: 'friend', sourcePath, position: { x: 0, y: 600 } };
  const talk = { ...place('talk', 450), size, data: { title: 'Talk', status: 'idle', duration: 0 } };
  const ports = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
  const edge = { id: 'voice', sourceNodeId: 'friend', targetNodeId: 'talk', ...ports };
  // The order matters: the edge names both nodes, so the recording and the talking card are added
  // before it.
  for (const [path, change] of [
    ['/api/assets/import', item],
    ['/api/canvas/add-node', { node: talk }],
    ['/api/canvas/add-edge', { edge }],
  ] as const) {
    await setup.edit(path, change, PROJECT);
  }
  const page = await setup.open({ search: `?project=${PROJECT}` });
  await chooseStandIn(page, endpoint);
  await openChat(page);
  // Gives back what the tool answered to this call, parsed. A refused call fails here with its
  // whole answer, not later with a missing member.
  const told = (callId: string) => {
    const heard = heardOf(endpoint, callId);
    assert.ok(heard.ok, JSON.stringify(heard));
    return JSON.parse(heard.result);
  };
  // The said sentence also serves as the id of the tool call, so no two calls may say the same.
  // Two answers are queued: the first calls the tool, the second confirms it, and once that
  // confirmation is in the chat the result can be read.
  const call = async (said: string, name: string, expectedBasis: string, members: object) => {
    const params = { sourceNodeId: 'talk', expectedBasis, ...members };
    endpoint.play(toolCall(`audio.dialogue.${name}`, params, said), { pieces: [`Heard: ${said}`] });
    await sayInChat(page, said);
    await seenInChat(page, `Heard: ${said}`);
    return told(said);
  };
  const line = { id: 'one', roleId: 'friend', text: 'Good morning.', direction: '', pauseMs: 0 };
  const roles = [{ id: 'friend', name: 'Friend', voiceId: 'connected' }];
  const document = { modelId: 'local:cosyvoice', roles, lines: [line] };
  // Each step hands the next one its basis: the trial run tells the present one, saving needs it
  // and returns a new one, and generating needs that. Skipping a step would leave the next without
  // a valid basis.
  const { basis } = await call('准备多角色对白配音', 'generate', '0'.repeat(64), { validateOnly: true });
  const written = await call('写一句对白，一个角色', 'save', basis, { document });
  const spoken = await call('把对白配音生成出来', 'generate', written.basis, { lineIds: ['one'] });
  assert.deepEqual([spoken.spokenLineIds, spoken.problem], [['one'], undefined]);
  const { prompt_text, text } = speech.requests().at(-1)!;
  assert.equal(text, 'Good morning.');
  assert.match(String(prompt_text), /lake is very quiet/);
});
