// A phone is paired with the desktop, follows its canvas, and has it work.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { nodesById } from '../config/canvas-model/document/document-index.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { newNodeGeometry } from '../renderer/canvas-engine/edits/node-factory.ts';
import { readQrPixels } from '../renderer/shell/phone/qr/test-qr-reader.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { chooseCloudModel, openCloudSetup } from './cloud-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { doorForPhones, openPhone, type Phone } from './phone-page.ts';
import { changeCanvas, openedProject } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * There is no test context at module level, so an object holding the runner's own after hook is
 * passed in its place.
 */
const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
/**
 * The provider sends the same boat picture to whatever request comes in. Tests therefore tell
 * orders apart by counting them, not by looking at the pictures.
 */
const provider = await openTestProvider({ after }, (_request, response) =>
  answerJson(response, { data: [{ b64_json: picture }] }),
);
/**
 * Counts the POST requests since the file began, so tests that run after the first order compare
 * with a count taken beforehand. Requests with other methods do not raise it.
 */
const ordered = () => provider.seen.filter(({ method }) => method === 'POST').length;
/**
 * The tests share these four variables and run in the order written. The first test assigns hand,
 * and later ones use the cards it and its successors leave on the canvas, so a later test cannot
 * run alone.
 */
let setup: ApplicationSetup;
let phone: Phone;
let desktop: Page;
let hand: Page;

before(async () => {
  setup = await openCloudSetup();
  // The settings for the phone's door are merged in before setup.start() is called on the next
  // line, so the application starts with them.
  Object.assign(setup.environment, await doorForPhones());
  [desktop, phone] = await Promise.all([setup.start(), openPhone()]);
  await desktop.waitForSelector('.canvas-view');
});
after(async () => {
  // If the before hook fails early, no phone has been assigned yet. The optional call lets the
  // remaining steps of the clean-up run all the same.
  await phone?.close();
  await setup.close();
  await endpoint.close();
});

/** What a camera makes of the code on the screen. */
async function scanned(page: Page): Promise<string> {
  const code = await page.waitForSelector('.phone-pairing-code');
  const picture = await code!.screenshot({ encoding: 'base64' });
  const pixels = await page.evaluate(async (base64) => {
    // The browser decodes the PNG and hands back raw pixels, four bytes for each, which is the
    // form readQrPixels is given.
    const image = new Image();
    image.src = `data:image/png;base64,${base64}`;
    await image.decode();
    const { width, height } = image;
    const canvas = new OffscreenCanvas(width, height).getContext('2d')!;
    canvas.drawImage(image, 0, 0);
    const { data } = canvas.getImageData(0, 0, width, height);
    // What evaluate returns travels as JSON, which would not keep a typed array as one. The bytes
    // cross as base64 text and are rebuilt below.
    return { width, height, data: new Uint8Array(data).toBase64() };
  }, picture);
  const { width, height, data } = pixels;
  // A picture in which no code is found gives the fallback instead of an exception, so the caller
  // can take another picture while the panel is still being drawn.
  return (await readQrPixels(new Uint8ClampedArray(Uint8Array.fromBase64(data)), width, height)) ?? '';
}

/**
 * Gives the card's place in pixels of the visible page, so it changes with pan and zoom as well as
 * with edits. The card must already be there, because $eval throws when nothing matches.
 */
const boxOf = (page: Page, nodeId: string) =>
  page.$eval(`.native-canvas-active[data-node-id="${nodeId}"]`, (card) => {
    // A DOMRect keeps its numbers in accessors on the prototype, which would be lost on the way
    // out of the page, so they are copied into a plain object.
    const { x, y, width, height } = card.getBoundingClientRect();
    return { x, y, width, height };
  });

/**
 * Opens the sheet of a card with one tap and returns when the sheet is there. Callers close it
 * again with putDown before they go on to another card or tab.
 */
async function takeUp(nodeId: string): Promise<void> {
  await hand.waitForSelector(`.native-canvas-active[data-node-id="${nodeId}"]`);
  const { x, y, width } = await boxOf(hand, nodeId);
  // The tap lands in the middle of the width, 8 pixels below the upper edge. A card at x 20 and y
  // 100 with a width of 200 is tapped at 120, 108.
  await hand.touchscreen.tap(x + width / 2, y + 8);
  await hand.waitForSelector('.mobile-node-sheet');
}
/**
 * Needs the Agent tab to be open. The click gives the composer the focus, since the keyboard types
 * into whatever has it, and the words join any text already there. The answer has to be queued
 * with endpoint.play beforehand.
 */
async function say(words: string): Promise<void> {
  await hand.locator('.chat-composer-text').click();
  await hand.keyboard.type(words);
  await hand.tap(action('chat.send'));
}
const putDown = () => hand.tap('.mobile-node-sheet-header > .ui-icon-button');

test('the code on the screen opens the project on the phone, and its token stays out of sight', async () => {
  // The callback ignores the current document, so the canvas holds exactly this one card
  // afterwards. Later tests spread the existing nodes and add to them.
  await changeCanvas(desktop, () => ({
    nodes: [newNodeGeometry('text', { x: 0, y: 0 }, { text: '清晨' }, { id: 'words' })],
    edges: [],
  }));
  await desktop.locator(action('shell.sidebar.phone')).click();
  const link = await until(() => scanned(desktop), 'a code that can be read');
  // The token stands in the fragment, the part of an address that a browser does not send with its
  // requests.
  assert.match(link, /^http:\/\/[\d.]+:\d+\/\?mode=mobile#fabrio-session=[\w-]{43}$/);
  await takeShot(desktop, 'pairing');
  hand = await phone.open(link);
  await hand.waitForSelector('.native-canvas-active[data-node-id="words"]');
  // Checked once the card is shown, when the page has finished with the token and must have taken
  // it out of its address.
  assert.ok(!hand.url().includes('#'), hand.url());
  await desktop.waitForSelector('::-p-text(已连接 1 台手机)');
  await takeShot(hand, 'phone-canvas');
  await desktop.keyboard.press('Escape');
  await desktop.waitForSelector('.phone-pairing', { hidden: true });
});

test('the desktop and the phone show each other’s edits', async () => {
  await takeUp('words');
  // Typing starts with the caret in front of the existing text, so 海边的 and 清晨 become 海边的清晨, which
  // is what the desktop has to show.
  await hand.type('.mobile-text textarea', '海边的');
  await desktop.waitForSelector('::-p-text(海边的清晨)');
  await putDown();
  const { x } = await boxOf(hand, 'words');
  // The clock starts before the edit is made, so the five seconds below cover storing it as well
  // as bringing it to the phone.
  const moved = performance.now();
  await changeCanvas(desktop, ({ nodes, edges }) => ({
    nodes: nodes.map((node) => ({ ...node, position: { x: 200, y: 0 } })),
    edges,
  }));
  // The card moves by 200 units of the canvas, but how many pixels that makes on the phone depends
  // on its zoom. Hence a lower bound and not an exact place.
  await until(async () => (await boxOf(hand, 'words')).x > x + 20, 'the moved card');
  assert.ok(performance.now() - moved < 5000);
});

test('the desktop makes a picture for the phone, once, and it shows on both', async () => {
  const route = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
  // The provider and model are the ones named in the card's mediaRoute, so the picture is ordered
  // from the test provider at this address.
  await chooseCloudModel(desktop, provider.baseUrl, 'image', route.providerId, route.modelId);
  await changeCanvas(desktop, ({ nodes, edges }) => ({
    nodes: [
      ...nodes,
      newNodeGeometry(
        'image',
        { x: 0, y: 200 },
        { prompt: '一只红色的船', mediaRoute: route },
        { id: 'boat' },
      ),
    ],
    edges,
  }));
  await takeUp('boat');
  await takeShot(hand, 'phone-picture');
  await hand.locator('.mobile-card ::-p-text(生成图片)').click();
  await hand.waitForSelector('.mobile-card img');
  await desktop.waitForSelector('.native-canvas-active[data-node-id="boat"] img');
  // No earlier test orders a picture, so the total itself must be 1. It would be 2 if the phone
  // and the desktop had each sent the order.
  assert.equal(ordered(), 1);
  await takeShot(hand, 'phone-boat');

  await hand.locator('.mobile-card [data-action-ui-id$="tool-crop"]').click();
  await hand.locator('.image-tool-panel ::-p-text(应用裁剪)').click();
  await hand.waitForSelector('.image-tool-panel', { hidden: true });
  // The crop must arrive as a second picture on the desktop's canvas. Had it replaced the first,
  // the count would stay at 1.
  await until(
    () => desktop.$$eval('.native-canvas-active img', (pictures) => pictures.length > 1),
    'the cropped picture beside the first',
  );
  await takeShot(hand, 'phone-cropped');
  await putDown();
});

test('what may have been made already is looked for from the phone, and not ordered again', async () => {
  const before = ordered();
  // The card is written straight into the state left by an order whose outcome nobody knows. This
  // test starts no operation named lost, so the search has nothing to find.
  const generationFailure = { status: 'outcome-unknown', retryGeneration: false, operationId: 'lost' };
  await changeCanvas(desktop, ({ nodes, edges }) => ({
    nodes: [
      ...nodes,
      newNodeGeometry(
        'image',
        { x: 0, y: 600 },
        { prompt: '一座灯塔', status: 'status_unknown', generationFailure },
        { id: 'lost' },
      ),
    ],
    edges,
  }));
  await takeUp('lost');
  await takeShot(hand, 'phone-lost');
  await hand.locator('.mobile-card ::-p-text(核对并恢复)').click();
  await until(async () => {
    const { document } = await openedProject(desktop);
    // Until the message is stored, String turns the missing value into the word undefined, which
    // does not match, and the wait goes on.
    return /没有可恢复/.test(String(nodesById(document).get('lost')?.data.errorMessage));
  }, 'word that nothing was found');
  assert.equal(ordered(), before);
  await putDown();
});

test('the agent answers on the phone, in the same conversation as on the desktop', async () => {
  await chooseStandIn(desktop, endpoint);
  await hand.locator('.mobile-tabs ::-p-text(Agent)').click();
  endpoint.play({ pieces: ['The sea is calm.'] });
  await say('How is the sea?');
  await hand.waitForSelector('::-p-text(The sea is calm.)');
  await takeShot(hand, 'phone-agent');

  // Whatever the model asks for, and whoever agrees to it on the phone, no command begins there.
  endpoint.play(toolCall('workspace.run_command', { command: 'touch', args: ['seen'] }, 'run'), {
    pieces: ['That is not possible here.'],
  });
  await say('Run touch seen');
  // The approval button may never appear, so its click needs a way to be called off once the
  // answer is there.
  const asking = new AbortController();
  // A click that fails or is aborted falls back to the answer, so it neither decides the race
  // below nor leaves an unhandled rejection. The callback runs later, when answer has been
  // initialized.
  const approval = hand
    .locator(`${action('chat.approval-once')}:enabled`)
    .click({ signal: asking.signal })
    .catch(() => answer);
  const answer = hand.waitForSelector('::-p-text(That is not possible here.)');
  // Whether or not approval was asked for, the next line still waits for the final answer. By then
  // the model has been sent the result of its tool call, which heardOf reads.
  await Promise.race([approval, answer]);
  await answer;
  asking.abort();
  assert.equal(heardOf(endpoint, 'run').ok, false, JSON.stringify(heardOf(endpoint, 'run')));
  await takeShot(hand, 'phone-refused');

  const before = ordered();
  endpoint.play(toolCall('image.generate', { prompt: 'a red kite', title: 'Kite' }, 'kite'), {
    pieces: ['The kite flies.'],
  });
  await say('再画一只红色的风筝');
  await hand.waitForSelector('::-p-text(The kite flies.)');
  const heard = heardOf(endpoint, 'kite');
  assert.ok(heard.ok, JSON.stringify(heard));
  assert.equal(ordered(), before + 1);
  await takeShot(hand, 'phone-kite');

  endpoint.play(toolCall('media.inspect', { nodeId: 'boat' }, 'look'), { pieces: ['The boat is red.'] });
  await say('看看这张图片画得怎么样');
  await hand.waitForSelector('::-p-text(The boat is red.)');
  // The request that was answered last must carry the picture itself as a data address, not just
  // the id of its card. JSON.stringify puts everything on one line, so the dot in the pattern can
  // span it.
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /image_url.*data:image/);

  endpoint.play({ pieces: ['A kite in the sky.'] });
  await hand.locator('.chat-composer-text').click();
  await hand.keyboard.type('@Kite');
  // Enter has to wait for the entry in the list, or it would come before there is a mention to
  // choose.
  await hand.locator('.chat-mention ::-p-text(Kite)').wait();
  await hand.keyboard.press('Enter');
  await say(' what is this');
  await hand.waitForSelector('::-p-text(A kite in the sky.)');
  assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /image_url.*data:image/);

  const known = await desktop.evaluate(async () =>
    JSON.stringify(await window.localBackend!.projectAgentConversations!({ projectId: 'default' })),
  );
  assert.match(known, /How is the sea/);
});

test('what the agent does on the desktop, a phone that comes by only looks at', async () => {
  // This promise holds the answer open between its first and last piece, so the turn is still
  // running when the phone reloads.
  const end = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['Once', { until: end.promise }, ' upon a time'] });
  await openChat(desktop);
  await sayInChat(desktop, 'Tell me a story');
  await seenInChat(desktop, 'Once');
  await hand.reload();
  await hand.locator('.mobile-tabs ::-p-text(Agent)').click();
  await hand.waitForSelector('::-p-text(另一个窗口正在使用这段对话)');
  end.resolve();
  await seenInChat(desktop, 'upon a time');
  await seenInChat(hand, 'upon a time');
  await hand.waitForSelector('::-p-text(另一个窗口正在使用这段对话)', { hidden: true });
});

// Has to stay the last test, because the phone is no longer paired after it.
test('a renewed code shuts the phone out', async () => {
  await desktop.locator(action('shell.sidebar.phone')).click();
  await desktop.locator(action('shell.phone.renew')).click();
  await desktop.locator('[role="alertdialog"] .ui-dialog-footer > :last-child').click();
  await hand.waitForSelector('::-p-text(这台手机还没有配对)');
  await takeShot(hand, 'phone-unpaired');
});
