// A style of a motion skill is watched, changed, and handed to the agent.
import assert from 'node:assert/strict';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { openCatalogPage } from './catalog-pages.ts';
import { chooseStandIn, seenInChat } from './chat.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page, setup } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
const pose = { x: 320, y: 180, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
/**
 * `more` comes before the keyframes, so it can replace a colour or a size but not the movement.
 * The two keyframes differ in `x` alone, 320 at the start and 400 after two seconds, which gives
 * the preview something that changes.
 */
const layer = (id: string, type: string, more: object = {}) => ({
  id,
  type,
  name: id,
  width: 200,
  height: 80,
  color: '#cc3344',
  ...more,
  keyframes: [
    { ...pose, time: 0 },
    { ...pose, time: 2, x: 400 },
  ],
});
/**
 * The files refer to each other: the card in resources.json names pop.md and pop.json, and
 * pop.json names its layers by the ids given to `layer`. A renamed layer has to be renamed in
 * `textLayerIds` or `componentLayerId` too, and 'headline' also in the selectors below.
 */
const FILES = {
  'SKILL.md': '---\nname: mg-styles-15\ndescription: Motion graphics\n---\nStyles.',
  'resources.json': {
    version: 1,
    cards: [{ id: 'pop', title: 'Pop', category: 'MG', recipePath: 'pop.md', editablePath: 'pop.json' }],
  },
  'pop.md': 'Everything bounces twice.',
  'pop.json': {
    version: 1,
    scene: {
      version: 1,
      width: 640,
      height: 360,
      fps: 24,
      duration: 2,
      background: '#ffffff',
      layers: [layer('box', 'rect'), layer('headline', 'text', { text: 'Hello', fontSize: 40 })],
    },
    textLayerIds: ['headline'],
    componentLayerId: 'box',
  },
};

/**
 * Text goes in as it is and objects as JSON. The replacement gives the skill its name, which
 * stands in SKILL.md alone; the other texts pass unchanged.
 */
async function install(name: string): Promise<void> {
  const files = Object.entries(FILES).map(([path, content]) => ({
    path,
    dataBase64: Buffer.from(
      typeof content === 'string' ? content.replace('mg-styles-15', name) : JSON.stringify(content),
    ).toString('base64'),
  }));
  await page.evaluate((given) => window.localBackend!.skillImport!(given), { name, files });
}

/**
 * A card is found by the skill and the id of its style, such as "mg-styles-15:pop". The field for
 * the layer 'headline' shows that the dialog is there and filled.
 */
async function openStyle(skill = 'mg-styles-15'): Promise<void> {
  await openCatalogPage(page, 'skills');
  await press('catalog.market.motion');
  const card = `[data-motion-card="${skill}:pop"]`;
  await page.waitForSelector(`${card} canvas`);
  await page.locator(`${card} [data-action-ui-id="motion.open"]`).click();
  await page.waitForSelector('[data-action-ui-id="motion.text-headline"]');
}

test('the endpoint gets the style and the changed drawing; who leaves before sends nothing', async () => {
  await install('mg-styles-15');
  // One that came with somebody's projects hands nothing to the agent until it is switched on.
  const skills = join(setup.folder, 'profile/Fabrio/projects/.quillion/skills');
  const theirs = join(skills, 'video-shotcraft');
  cpSync(join(skills, 'mg-styles-15'), theirs, { recursive: true });
  const text = readFileSync(join(theirs, 'SKILL.md'), 'utf8');
  // The copy still bears the name of its source inside, so without this the two skills would
  // differ in their folder alone.
  writeFileSync(join(theirs, 'SKILL.md'), text.replace('mg-styles-15', 'video-shotcraft'));
  await openStyle();
  // Asked only after `openStyle` has found the other card: the list is drawn by then, so an
  // absence says something.
  assert.equal(await page.$('[data-motion-card^="video-shotcraft"]'), null);
  // A frame is compared as the text of its image data; two different texts mean that the canvas
  // was painted differently.
  const frame = () =>
    page.$eval('.ui-dialog .motion-preview', (canvas) => (canvas as HTMLCanvasElement).toDataURL());
  const first = await frame();
  await page.waitForFunction(
    (before) =>
      document.querySelector<HTMLCanvasElement>('.ui-dialog .motion-preview')!.toDataURL() !== before,
    {},
    first,
  );
  await page.locator('[data-action-ui-id="motion.text-headline"]').fill('Grand opening');
  // The answer is laid ready before the press, since the request follows from it.
  endpoint.play({ pieces: ['I will animate it.'] });
  await press('motion.start-animation');
  await seenInChat(page, 'I will animate it.');
  // The three parts come from three places: the name of the skill, the recipe in pop.md, and the
  // headline that was typed over 'Hello'.
  const sent = JSON.stringify((await endpoint.request(1)).body.messages);
  for (const part of ['mg-styles-15', 'Everything bounces twice.', 'Grand opening'])
    assert.ok(sent.includes(part), part);

  const nodes = () => page.$$eval('[data-node-id]', (all) => all.length);
  const earlier = await nodes();
  await page.click('.chat-composer-text');
  // Words that are still being written must neither go along with the request of the style nor be
  // lost through it; both are checked below.
  await page.keyboard.type('Half a thought');
  await openStyle();
  await press('motion.mode.drawing');
  await page.locator('[data-action-ui-id="motion.wish"]').fill('A cat');
  endpoint.play({ pieces: ['I will draw it.'] });
  await press('motion.start-drawing');
  await seenInChat(page, 'I will draw it.');
  // The answer has been seen in the chat by now, so the last request is the one for the drawing.
  const drawn = JSON.stringify(endpoint.requests.at(-1)!.body.messages);
  for (const part of ['静态画稿', 'Everything bounces twice.', 'A cat'])
    assert.ok(drawn.includes(part), part);
  assert.equal(await nodes(), earlier + 1, 'it has a drawing of its own');
  assert.ok(!drawn.includes('Half a thought'));
  await until(async () => (await draft()) === 'Half a thought', 'what was being written');
  // Empties the field, so that these words do not stay in it for what follows.
  await page.locator('.chat-composer-text').fill('');

  // Both counts are taken before the dialog opens, to be compared at the end: neither a request
  // nor a node may be added.
  const before = endpoint.requests.length;
  const cards = await nodes();
  await openStyle();
  // The dialog goes in the very moment in which the request is being prepared.
  await page.evaluate(() => {
    // Both clicks happen in one call inside the page. With two calls from here the preparation
    // could get ahead between them, and the leaving would come too late.
    document.querySelector<HTMLElement>('[data-action-ui-id="motion.start-animation"]')!.click();
    document.querySelector<HTMLElement>('[data-action-ui-id="shell.sidebar.projects"]')!.click();
  });
  await page.waitForSelector('[data-source-route="projects"]');
  // That nothing comes cannot be waited for, so a request that was still under way gets a second
  // and a half to show itself.
  await new Promise((go) => setTimeout(go, 1500));
  assert.deepEqual([endpoint.requests.length, await nodes()], [before, cards]);
});

/**
 * The test above uses this too; it gets there long after the module has been read to its end.
 */
const draft = () => page.$eval('.chat-composer-text', (field) => field.textContent!);

test('a narration can be given subtitles alone, and the agent goes on with a drawing', async () => {
  await install('fabrio-narration-motion');
  await openStyle('fabrio-narration-motion');
  await press('motion.subtitles-only');
  // The request for subtitles alone (只做字幕) is put into the field of the chat, where it can still
  // be changed. It must not speak of a current canvas node (当前画布节点).
  await until(async () => (await draft()).includes('只做字幕'), 'the request');
  assert.doesNotMatch(await draft(), /当前画布节点/);
  await page.locator('.chat-composer-text').fill('');

  await press('canvas.add-node-menu');
  await press('canvas.add.drawing-animation');
  await press('canvas.drawing.open');
  // The ellipse gives the scene a word by which it is recognised further down, in the draft and in
  // the request.
  await press('canvas.drawing.add-ellipse');
  await takeShot(page, 'drawing-continue');
  await page.locator('[data-action-ui-id="canvas.drawing.continue"]:enabled').click();
  await page.waitForFunction(() => !document.querySelector('.drawing-editor'));
  await until(async () => (await draft()).includes('接着做这份画稿'), 'the drawing in the chat');
  // The person sees a short line about the drawing, not the data of its scene. The request below
  // does carry the word 'ellipse'.
  assert.doesNotMatch(await draft(), /ellipse/);
  // Typing goes to whatever has the focus, so the chat field must have it before the first key.
  await page.waitForFunction(() => document.activeElement?.matches('.chat-composer-text'));
  await page.keyboard.type('Make it bounce');
  await takeShot(page, 'drawing-handed');
  endpoint.play({ pieces: ['It bounces now.'] });
  await page.keyboard.press('Enter');
  await seenInChat(page, 'It bounces now.');
  const sent = JSON.stringify(endpoint.requests.at(-1)!.body.messages);
  for (const part of ['按这份已调整的场景继续', 'ellipse', 'Make it bounce'])
    assert.ok(sent.includes(part), part);
  // The handed-over scene went to the agent, yet the chat shows as the person's message only what
  // was typed.
  const said = await page.$$eval('.chat-prompt', (all) => all.at(-1)!.textContent);
  assert.equal(said, 'Make it bounce');
});
