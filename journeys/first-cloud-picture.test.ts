// Somebody who has a key of a cloud service gets the first picture from it, by what the window offers alone.
import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { after, type TestContext, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { openApplicationSetup } from './application-setup.ts';
import { openKeyring } from './keyring.ts';
import { action, fileDialog, takeShot } from './page-actions.ts';
import { changeCanvas } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Shared by the tests of this file and therefore bound to the file's `after`; the service and the
 * application are opened anew for each test.
 */
const media = createTestMedia({ after });

/** A service that makes the same picture and the same sound of everything, and the application of somebody who has a key of it. */
async function openSetup(context: TestContext) {
  const spoken = media.make('spoken.mp3', '-f', 'lavfi', '-i', 'sine=d=1');
  const picture = readFileSync(media.picture('first.png', 'color=orange:s=320x200')).toString('base64');
  // Looks at nothing but the end of the path: `/speech` gets the sound, anything else the orange
  // picture of 320 × 200. What was sent is left for the tests to check in `seen`.
  const service = await openTestProvider(context, ({ url }, response) =>
    url.endsWith('/speech')
      ? response.writeHead(200, { 'content-type': 'audio/mpeg' }).end(readFileSync(spoken))
      : answerJson(response, { data: [{ b64_json: picture }] }),
  );
  const setup = await openApplicationSetup();
  context.after(() => setup.close());
  const keyring = await openKeyring(setup.folder);
  context.after(() => keyring.close());
  // Has to happen before `start`, since Node reads `NODE_EXTRA_CA_CERTS` when a process begins.
  // The certificate lets the application accept the local service over HTTPS, and the language
  // makes it show the English texts that the tests search for.
  Object.assign(setup.environment, keyring.environment, {
    NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE,
    LC_MESSAGES: 'en_GB.UTF-8',
  });
  const page = await setup.start();
  return { ...service, page, press: (selector: string) => page.locator(selector).click() };
}

/** From the words for a picture, where there is no model yet. */
async function addService(page: Page, baseUrl: string): Promise<void> {
  const press = (selector: string) => page.locator(selector).click();
  // A card without a model offers this button; its menu leads on to the settings, where
  // `chooseService` takes over.
  await press(action('canvas.image-node.first-model'));
  await press(action('canvas.composer.more-models'));
  await chooseService(page, baseUrl);
}

async function chooseService(page: Page, baseUrl: string): Promise<void> {
  // Expects the settings to be open already. It stands apart from `addService` because the brush
  // tool reaches the same dialog by another way.
  const press = (selector: string) => page.locator(selector).click();
  await press(action('settings.route.provider'));
  await press('[role="option"] ::-p-text(OpenAI)');
  await press(action('settings.media-provider.apiKey'));
  // The keyboard types into whatever has the focus, which the click just before has put into the
  // field for the key.
  await page.keyboard.type('sk-0123456789');
  const address = await page.waitForSelector(action('settings.media-provider.baseUrl'));
  // Three clicks select the address that is already in the field, so that typing replaces it
  // instead of adding to it.
  await address!.click({ count: 3 });
  await address!.type(baseUrl);
  await takeShot(page, 'first-cloud-key');
  await press(action('settings.route.confirm'));
  // The dialog lies over the canvas; callers go on to click there, so it has to be gone first.
  await page.waitForSelector('.settings-dialog', { hidden: true });
}

test('from an empty canvas over the key to the first picture', async (context) => {
  const { baseUrl, seen, page, press } = await openSetup(context);

  await press(action('canvas.start.image'));
  // Waits for the focus, because the words are typed without naming a field.
  await page.waitForSelector(`${action('canvas.image-node.prompt')}:focus`);
  await page.keyboard.type('a fox in the snow');
  await addService(page, baseUrl);
  await press(`${action('canvas.image-node.generate')}:enabled`);
  await page.waitForSelector('.native-canvas-active img');
  await takeShot(page, 'first-cloud-picture');

  // A camera's photo is larger than the service takes pictures.
  const noise = ['-f', 'lavfi', '-i', 'color=gray:s=5000x3400,noise=alls=60', '-frames:v', '1', '-q:v', '1'];
  const photo = media.make('camera.jpg', ...noise);
  // Guards the premise of the last check. Noise hardly compresses, which makes the file this
  // large; a small photo would pass below without having been reduced.
  assert.ok(statSync(photo).size > 9_000_000);
  await press(action('canvas.add-node-menu'));
  const files = await fileDialog(page, () => press('[role="menuitem"] ::-p-text(Import files…)'));
  await files.accept([photo]);
  // Imported files get ids that begin with `import_`, which tells this card from the one with the
  // generated picture.
  await press('[data-node-id^="import_"] .node-card-header');
  await press(action('canvas.image-node.more'));
  await press('[role="menuitem"] ::-p-text(Redraw)');
  await page.waitForSelector('[role="dialog"] textarea:focus');
  await page.keyboard.type('as a watercolour');
  await press('[role="dialog"] button ::-p-text(Redraw)');
  const order = await until(() => seen.find(({ url }) => url.endsWith('/images/edits')), 'the photo');
  // The body holds the photo together with the rest of the form, one character for each byte. At
  // less than 8.5 million it cannot contain the original of more than 9 million.
  assert.ok(order!.body.length < 8_500_000, `${order!.body.length} bytes`);
});

test('a photo whose card was open when the first model came is redrawn by it', async (context) => {
  const { baseUrl, seen, page, press } = await openSetup(context);
  const files = await fileDialog(page, () => press(action('canvas.start.files')));
  await files.accept([media.picture('photo.png')]);
  await press('[data-node-id^="import_"] .node-card-header');
  await press(action('canvas.node.describe'));
  // The card is open before there is any model, and it is not closed again: the new model has to
  // reach a card that is already on the screen.
  await page.waitForSelector(`${action('canvas.image-node.prompt')}:focus`);
  await addService(page, baseUrl);
  await press(action('canvas.image-node.more'));
  await press('[role="menuitem"] ::-p-text(Redraw)');
  await page.waitForSelector('[role="dialog"] textarea:focus');
  await page.keyboard.type('as a watercolour');
  // Waits until the button is enabled, which needs the model that was just added.
  await press('[role="dialog"] button:enabled ::-p-text(Redraw)');
  await until(() => seen.find(({ url }) => url.endsWith('/images/edits')), 'the photo');
});

const pathOfResult = (page: Page): Promise<string | undefined> =>
  until(
    () =>
      page.evaluate(async () => {
        // Asks the application from within its own page. Until a node whose id begins with
        // `provider_` has a path this yields undefined, and `until` asks again.
        const { document } = await window.localBackend!.projectOpen!({ projectId: 'default' });
        return document.nodes.find(({ id }) => id.startsWith('provider_'))?.data.path as string | undefined;
      }),
    'the result',
  );

/** To the picture that was imported. */
const linkText = (page: Page, text: string): Promise<void> =>
  changeCanvas(page, ({ nodes, edges }) => {
    const { id, position } = nodes.find((node) => node.id.startsWith('import_'))!;
    // The words stand 400 to the left of the picture and are 300 wide, which leaves a gap of 100
    // between the two cards.
    const at = { position: { x: position.x - 400, y: position.y }, size: { width: 300, height: 200 } };
    const ports = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
    return {
      nodes: [...nodes, { id: 'words', type: 'text', ...at, data: { title: 'Words', text } }],
      edges: [...edges, { id: 'link', sourceNodeId: 'words', targetNodeId: id, ...ports }],
    };
  });

test('a service paints what is brushed over; everything else in the photo stays', async (context) => {
  const { baseUrl, seen, page, press } = await openSetup(context);
  const photo = media.picture('counter.png', 'testsrc2=s=800x600');
  const files = await fileDialog(page, () => press(action('canvas.start.files')));
  await files.accept([photo]);
  await press('[data-node-id^="import_"] .node-card-header');
  // Connected before the tool is opened, so that these words can go into the order together with
  // what is typed there.
  await linkText(page, 'The bakery is in Lisbon.');
  await press(action('canvas.image-node.tool-annotate'));
  await press(action('canvas.image-tool.first-model'));
  // The tool leads straight to the settings, without the menu that `addService` goes through.
  await chooseService(page, baseUrl);
  const surface = await page.waitForSelector('.image-tool-handles[data-gesture="brush"]');
  const { x, y, width, height } = (await surface!.boundingBox())!;
  // The stroke begins at 70 % of both sides, in a photo of 800 × 600 the point 560, 420, and runs
  // level to the last pixel inside the right edge.
  await page.mouse.move(x + width * 0.7, y + height * 0.7);
  await page.mouse.down();
  await page.mouse.move(x + width - 1, y + height * 0.7, { steps: 6 });
  await page.mouse.up();
  await press(action('canvas.image-tool.prompt'));
  await page.keyboard.type('a loaf of bread');
  await press(`${action('canvas.enhance-image.submit')}:enabled`);
  const result = await pathOfResult(page);
  const order = seen.find(({ url }) => url.endsWith('/images/edits'))!;
  // The body is kept as latin1, so it is turned back into bytes and then read as UTF-8. The linked
  // words must come before the typed ones; the flag `s` lets the pattern run across line breaks.
  assert.match(Buffer.from(order.body, 'latin1').toString(), /The bakery is in Lisbon\..*a loaf of bread/s);
  const [before, after] = [pixelsOf(photo), pixelsOf(result!)];
  // The service answers with 320 × 200, so the size shows that its picture was fitted into the
  // photo and did not replace it.
  assert.deepEqual([after.width, after.height], [800, 600]);
  assert.notDeepEqual(after.at(600, 420), before.at(600, 420));
  // The service paints in one colour, so the same value at both points means that the stroke is
  // covered fully as far as the last column.
  assert.deepEqual(after.at(799, 420), after.at(600, 420), 'also along the edge of the photo');
  // Points close around the stroke and far from it: 40 pixels above and below its line at 420, 40
  // to the left of its start at 560, and two near the corners.
  const untouched: [x: number, y: number][] = [
    [600, 380],
    [600, 460],
    [520, 420],
    [20, 20],
    [790, 590],
  ];
  for (const place of untouched) assert.deepEqual(after.at(...place), before.at(...place), String(place));
});

test('words beside a photo change it; beside what came of that they make a new picture, too', async (context) => {
  const { baseUrl, seen, page, press } = await openSetup(context);
  // Keeps the orders for pictures, whether they end in `edits` or in `generations`, in the order
  // in which they came.
  const orders = () => seen.filter(({ url }) => /images\/\w+$/.test(url));
  // Has to be called with 1, then 2: a number that was already used would return the earlier order
  // at once. The answer pairs the kind of order with whether the typed words were in it.
  const ordered = async (count: number) => {
    await press(`${action('canvas.image-node.generate')}:enabled`);
    const { url, body } = (await until(() => orders()[count - 1], `order ${count}`))!;
    return [url.split('/').at(-1), Buffer.from(body, 'latin1').toString().includes('at night')];
  };
  const files = await fileDialog(page, () => press(action('canvas.start.files')));
  await files.accept([media.picture('photo.png')]);
  await press('[data-node-id^="import_"] .node-card-header');
  await press(action('canvas.node.describe'));
  await page.waitForSelector(`${action('canvas.image-node.prompt')}:focus`);
  await page.keyboard.type('at night');
  await addService(page, baseUrl);
  assert.deepEqual(await ordered(1), ['edits', true]);
  // The result has to be on the canvas under its own title before its card can be opened.
  await page.waitForSelector('[data-node-id^="provider_"] .node-card-header ::-p-text(photo 2)');
  await press('[data-node-id^="provider_"] .node-card-header');
  await press(action('canvas.node.describe'));
  await takeShot(page, 'changed-picture');
  // Beside a picture the words would change it, as the first order showed. This choice asks for a
  // new picture instead, so the second order must go to `generations`.
  await press(action('canvas.image-node.purpose.new'));
  // The click on the purpose took the focus away from the words, so the field is clicked before
  // typing.
  await press(action('canvas.image-node.prompt'));
  await page.keyboard.type('at night');
  assert.deepEqual(await ordered(2), ['generations', true]);
});

test('a service paints what is around a photo, and nothing of the photo itself', async (context) => {
  const { baseUrl, page, press } = await openSetup(context);
  const photo = media.picture('counter.png', 'testsrc2=s=800x600');
  const files = await fileDialog(page, () => press(action('canvas.start.files')));
  await files.accept([photo]);
  await press('[data-node-id^="import_"] .node-card-header');
  await press(action('canvas.node.describe'));
  await page.waitForSelector(`${action('canvas.image-node.prompt')}:focus`);
  await addService(page, baseUrl);
  await press(action('canvas.image-node.more'));
  await press('[role="menuitem"] ::-p-text(Extend)');
  await takeShot(page, 'extend');
  await press(`${action('canvas.enhance-image.submit')}:enabled`);
  const [before, after] = [pixelsOf(photo), pixelsOf((await pathOfResult(page))!)];
  // One fifth more on each side length: 800 × 1.2 = 960 and 600 × 1.2 = 720. With the photo in the
  // middle, that leaves borders of 80 to the left and right and 60 above and below.
  assert.deepEqual([after.width, after.height], [960, 720]);
  // Points of the photo, moved by that border: its last pixel 799, 599 has to be found unchanged
  // at 879, 659.
  for (const [x, y] of [
    [0, 0],
    [799, 599],
    [400, 300],
  ] as const)
    assert.deepEqual(after.at(x + 80, y + 60), before.at(x, y), `${x} ${y}`);
  // The service paints in a single colour, so one corner serves as the measure for the other
  // places. The last of them, 78, 300, lies two pixels outside the left edge of the photo, where a
  // copied or blended edge would show.
  const painted = after.at(2, 2);
  for (const [x, y] of [
    [957, 2],
    [2, 717],
    [957, 717],
    [78, 300],
  ] as const)
    assert.deepEqual(after.at(x, y), painted, `${x} ${y}`);
});

test('the key for pictures lets a story be told, and its second page has the voice of the first', async (context) => {
  const { baseUrl, seen, page, press } = await openSetup(context);
  await press(action('canvas.start.image'));
  await addService(page, baseUrl);
  // Adds a new sound card and leaves the words in it, without ordering anything yet.
  const tell = async (words: string) => {
    await press(action('canvas.add-node-menu'));
    await press('[role="menuitem"] ::-p-text(Sound)');
    await page.waitForSelector(`${action('canvas.audio-node.prompt')}:focus`);
    await page.keyboard.type(words);
  };
  const voiceOf = async (words: string) => {
    await press(`${action('canvas.audio-node.generate')}:enabled`);
    // Finds the order by its words, so each page of the story needs a text of its own. Waiting for
    // the title afterwards lets the card finish before the next one is added.
    const order = await until(() => seen.find(({ body }) => body.includes(words)), words);
    await page.waitForSelector(`.node-card-title ::-p-text(${words})`);
    return JSON.parse(order!.body).voice;
  };
  await tell('Once there was a fox.');
  // The key was given for pictures, yet the sound card can offer a model of the same service
  // without asking for it again.
  await press(action('canvas.audio-node.first-model'));
  await press('[role="menu"] ::-p-text(gpt-4o-mini-tts)');
  await press(action('canvas.audio-node.voice-picker'));
  await press('[role="dialog"] ::-p-text(coral)');
  assert.equal(await voiceOf('Once there was a fox.'), 'coral');
  await tell('He met an owl.');
  // No voice was chosen on this card, so `coral` can only have been taken over from the first
  // page.
  assert.equal(await voiceOf('He met an owl.'), 'coral');
});
