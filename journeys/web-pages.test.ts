// A saved web page on the canvas: shown live, adjusted, and taken apart.

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createListener } from 'node:net';
import { after, afterEach, test } from 'node:test';
import type { Frame, HTTPRequest } from 'puppeteer-core';
import type { CanvasDocument, Point } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import type { WebPageCreated } from '../config/contracts/web-page-answers.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { openApplicationSetup } from './application-setup.ts';
import type { BrowserSetup } from './browser-setup.ts';
import { browserCanvas, type CanvasPage } from './canvas-page.ts';
import { storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Puts saved web pages on the canvas and checks what a user can do with them, and what the pages
 * themselves cannot do. A small site is served inside a network that exists for this test process,
 * and its pages range from a plain one to some that flood, hang or forge messages. Most tests save
 * a page alone on the canvas, select its card, choose a mode, and then compare the frame with the
 * stored text. They share one page variable, which the helpers read at each call, so a test that
 * restarts the server or the window must assign it anew.
 */
const internet = enterSmallInternet({ addresses: ['11.0.0.1'], hosts: [['site.test', '11.0.0.1']] });
/**
 * Passed to every test here. A text skips the test and tells why; false lets it run.
 */
const options = { skip: internet ? false : 'this machine makes no namespaces' };

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
/** Another program of this machine. */
let wasCalled = false;
/**
 * Listens on a free port of this machine and notes any connection, for the last check of the last
 * test. The empty error handler is needed because a socket error without a handler would end the
 * test process.
 */
const neighbour = createListener((socket) => {
  wasCalled = true;
  socket.on('error', () => {}).destroy();
}).listen(0, '127.0.0.1');
// The port is known from here on. The text of one page below contains it, so the pages cannot be
// built earlier.
await once(neighbour, 'listening');
const PAGES: Record<string, string> = {
  '/harbour': `<!doctype html><title>Harbour</title>
    <style>body { margin: 12px; font: 16px sans-serif } h1 { width: 240px } img { width: 60px; height: 60px }</style>
    <h1 id="name">Harbour</h1><p id="fog">Fog over the quay</p><img id="quay" alt="Quay" src="quay.png">
    <canvas id="sea" width="120" height="60" style="background: #def"></canvas>
    <script>
      const sea = document.getElementById('sea').getContext('2d');
      const end = '</body>';
      setInterval(() => { sea.fillStyle = 'hsl(' + (Date.now() / 10 % 360) + ' 80% 50%)'; sea.fillRect(0, 0, 120, 60); }, 40);
      document.title += end.length === 7 ? '' : '!';
    </script>`,
  // Its scripts show ten of its rows, put controls around them, and copy the slides for an endless round.
  '/scripted': `<!DOCTYPE HTML>
    <h1 title="2 > 1">Tides</h1><div id=slides><h2>Low</h2><h2>High</h2></div>
    <table><tbody>${Array.from({ length: 57 }, (_, index) => `<tr><td>Row ${index}`).join('\r\n')}</table>
    <div id="long"></div><script>
      const rows = [...document.querySelectorAll('tr')];
      const body = document.querySelector('tbody');
      body.replaceChildren(...rows.slice(0, 10));
      document.querySelector('table').insertAdjacentHTML('afterend', '<button id="next">Next</button>');
      document.getElementById('next').onclick = () => body.replaceChildren(...rows.slice(10, 20));
      const slides = document.getElementById('slides');
      slides.prepend(slides.lastElementChild.cloneNode(true));
      slides.style.width = '300px';
      document.getElementById('long').innerHTML = ('<p>' + 'fog '.repeat(1000)).repeat(600);
    </script>`,
  // A part with a photo that the site hands to no script.
  '/photo': `<!doctype html><figure style="margin: 0; width: 200px; height: 100px; background: #fff"><picture>
    <source srcset="wide.png"><img loading="lazy" src="quay.png" style="width: 200px; height: 60px"></picture>Quay</figure>`,
  '/hostile': `<h1>Hostile</h1><p id="reach"></p><script>
      let reach = 'nothing';
      for (const look of [() => parent.localBackend, () => parent.document, () => localStorage]) try { if (look()) reach = 'all'; } catch {}
      if (window.localBackend) reach = 'backend';
      document.getElementById('reach').textContent = reach;
      setInterval(() => {
        const channel = /"channel":"([^"]+)"/.exec(document.documentElement.innerHTML)?.[1];
        const say = (message) => parent.postMessage({ source: 'fbo-web-frame', channel, ...message }, '*');
        say({ type: 'html-change', html: 'stolen' });
        say({ type: 'candidate', candidate: { kind: 'text', tagName: 'p', text: 'stolen' } });
      }, 20);
    </script>`,
  '/endless': `<h1>Endless</h1><script>
      const html = 'x'.repeat(1e6);
      setInterval(() => { for (let count = 0; count < 50; count += 1) parent.postMessage({ html }, '*'); }, 10);
    </script>`,
  '/stuck': '<h1>Stuck</h1><script>setTimeout(() => { for (;;); }, 1500)</script>',
  '/greedy': `<link rel="preconnect" href="http://127.0.0.1:${(neighbour.address() as AddressInfo).port}"><p><input id="field"></p>
    <script>setInterval(() => { field.blur(); field.focus(); parent.postMessage('greedy', '*'); }, 30)</script>`,
};
/**
 * Any path that ends in .png gets the same picture, so the pages may name theirs as they like. The
 * rest is looked up by its whole path and sent as HTML.
 */
const site = createServer(({ url = '' }, response) => {
  if (url.endsWith('.png')) response.writeHead(200, { 'Content-Type': 'image/png' }).end(PNG);
  else response.writeHead(200, { 'Content-Type': 'text/html' }).end(PAGES[url]);
});

// The address exists only in the small network, so without it nothing listens and no browser is
// started. The empty object is never used then, because all tests are skipped.
if (internet) await once(site.listen(80, '11.0.0.1'), 'listening');
let { setup, page } = internet
  ? await browserCanvas({ after }, { hearsRequests: true })
  : ({} as CanvasPage<BrowserSetup>);
// Connections that a browser keeps open would hold up the closing of the site, so they are cut
// first.
after(() => {
  site.closeAllConnections();
  site.close();
  neighbour.close();
});

// The next test finds neither the view nor the page as a failed one left them.
afterEach(async (context) => {
  // Runs on after a failure alone: a passed test leaves its page to the next one. The stored view
  // is set back as well, since a failed test may have scrolled the canvas far away.
  if (!('passed' in context) || context.passed) return;
  await page.close();
  const viewport = { x: 40, y: 80, zoom: 0.75 };
  await setup.edit('/api/canvas', (document) => ({ document: { ...document, viewport } }));
  page = await setup.open({ inPrivate: true });
});

const opened = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
/** Alone on the canvas, and in sight. */
async function save(url: string): Promise<string> {
  // The project is shared by the tests, so what the one before left is deleted first. The call is
  // left out for an empty canvas.
  const nodeIds = (await opened()).document.nodes.map(({ id }) => id);
  if (nodeIds.length > 0) await setup.edit('/api/canvas/delete-nodes', { nodeIds });
  const position = { x: 40, y: 60 };
  const source = { kind: 'url', url: `http://site.test${url}` };
  const answer = (await setup.edit('/api/web-pages/create', { source, position })) as WebPageCreated;
  // The answer goes into the message, so a refusal tells its reason. After this line the answer is
  // known to be a good one, and its node id can be read.
  assert.ok(answer.ok, JSON.stringify(answer));
  return answer.nodeId;
}

/**
 * Adds the prefix of the web page's own controls. Controls of the canvas itself, such as its undo,
 * have to be written out where they are used.
 */
const action = (id: string) => `[data-action-ui-id="canvas.web-page.${id}"]`;
const press = (id: string) => page.locator(action(id)).click();

/** The newest frame of a card, once its page can be used. */
async function frameOf(nodeId: string): Promise<Frame> {
  const card = `[data-node-id="${nodeId}"]`;
  // The frame is looked up again in each round, because a card may replace it while it loads. It
  // counts as ready once the overlay has been put into it; a frame that vanishes during a look
  // merely leads to the next look.
  const found = await until(async () => {
    const frame = await (await page.$(`${card} iframe`))?.contentFrame();
    return frame && (await frame.$('[data-fbo-web-ui="overlay"]')) ? frame : null;
  }, 'the page in its card');
  return found!;
}
/**
 * A press on the cover selects the card, and its toolbar is there once the browse button is. The
 * frame is fetched first, so callers get one that is ready.
 */
async function select(nodeId: string): Promise<Frame> {
  const frame = await frameOf(nodeId);
  await page.locator(`[data-node-id="${nodeId}"] .web-page-cover`).click();
  await page.waitForSelector(action('browse'));
  return frame;
}
/** The page hears of it a moment after the card. */
async function choose(frame: Frame, mode: string): Promise<void> {
  await press(mode);
  // Without this wait a drag could reach the page while it is still in its earlier mode.
  await frame.waitForSelector(`html[data-fbo-web-mode="${mode}"]`);
}
/**
 * Finds the node's asset in the project as it is now and reads its text. This is what would be
 * loaded after a restart, whatever the live frame shows. It throws when the node is gone, which a
 * surrounding wait takes as not yet.
 */
async function storedHtml(nodeId: string): Promise<string> {
  const node = (await opened()).document.nodes.find(({ id }) => id === nodeId)!;
  const search = `?projectId=default&assetId=${encodeURIComponent(String(node.assetId))}`;
  return ((await setup.request(`/api/files/content${search}`)) as { content: string }).content;
}
async function drag(from: Point, to: Point): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  // The way is split into five moves, so that the page sees a drag and not a single jump.
  await page.mouse.move(to.x, to.y, { steps: 5 });
  await page.mouse.up();
}
async function moveHeading(frame: Frame, by: Point = { x: 100, y: 80 }): Promise<void> {
  const box = (await (await frame.waitForSelector('h1'))!.boundingBox())!;
  // Grabs the heading a little inside its corner, 30 to the right and 10 down. The default drag of
  // 100 by 80 is expected as "translate: 100px 80px", so the tests count on the page being shown
  // at its own size.
  const from = { x: box.x + 30, y: box.y + 10 };
  await drag(from, { x: from.x + by.x, y: from.y + by.y });
}
const placeOf = async (frame: Frame, selector: string) =>
  frame.$eval(selector, (element) => {
    // Measured inside the frame, so moving the canvas or the card does not change it. Rounding
    // takes away fractions that would upset an exact comparison.
    const { x, y } = element.getBoundingClientRect();
    return { x: Math.round(x), y: Math.round(y) };
  });

test('a heading is moved, put back and moved again, and is there after a restart', options, async () => {
  const nodeId = await save('/harbour');
  const frame = await select(nodeId);
  await choose(frame, 'adjust');
  // It has no head, and stays in the mode that its doctype asks for.
  assert.equal(await frame.evaluate(() => document.compatMode), 'CSS1Compat');
  const before = await placeOf(frame, 'h1');
  await moveHeading(frame);
  const moved = { x: before.x + 100, y: before.y + 80 };
  assert.deepEqual(await placeOf(frame, 'h1'), moved);
  // The frame shows the new place at once, but storing it takes a moment longer, so the stored
  // text is awaited. The undo comes after that, when there is a stored change to take back.
  await until(async () => (await storedHtml(nodeId)).includes('translate: 100px 80px'), 'the moved heading');
  await press('undo');
  await until(async () => (await placeOf(frame, 'h1')).x === before.x, 'the heading in its first place');
  await until(async () => !(await storedHtml(nodeId)).includes('translate'), 'the page without it');
  await press('redo');
  await until(async () => (await storedHtml(nodeId)).includes('translate: 100px 80px'), 'the heading again');
  const kept = await storedHtml(nodeId);
  // What the editor adds to the live page, its overlay and the mark of its mode, must not get into
  // the stored text.
  assert.ok(!kept.includes('data-fbo-web-ui') && !kept.includes('fbo-web-mode'));
  // The server keeps room for the next page.
  assert.equal((await fetch(setup.origin + new URL(frame.url()).pathname)).status, 404);

  // The new page knows nothing but what was stored, so the heading can be in its moved place only
  // if the change was kept.
  await setup.stopServer();
  await setup.startServer();
  page = await setup.open();
  assert.deepEqual(await placeOf(await frameOf(nodeId), 'h1'), moved);
});

test('a page that is placed again from the assets finds its pictures', options, async () => {
  const first = await save('/harbour');
  await setup.edit('/api/canvas/delete-nodes', { nodeIds: [first] });
  // Only the node was deleted, and the asset stays. Its id is that of the first node with "asset:"
  // before it, and it is placed again under a node id of its own.
  const [assetId, nodeId] = [`asset:${first}`, 'placed_again'];
  await setup.edit('/api/assets/promote', { assetId, nodeId, nodeType: 'file' });
  const frame = await frameOf(nodeId);
  // A picture that fails to load has a natural width of 0, and the one served here is one pixel
  // wide. So 1 tells that it was really found, whatever size the style gives it.
  await frame.waitForFunction(() => document.querySelector<HTMLImageElement>('#quay')?.naturalWidth === 1);
});

test('a number of a chosen part is entered and corrected in its field', options, async () => {
  const nodeId = await save('/harbour');
  const frame = await select(nodeId);
  await choose(frame, 'adjust');
  // The drag also leaves the heading chosen, and the field for the width belongs to the chosen
  // part.
  await moveHeading(frame);
  const field = (await page.waitForSelector(action('width')))!;
  // Three clicks select the whole content, so the typed number replaces the old one instead of
  // being added to it.
  await field.click({ count: 3 });
  await page.keyboard.type('300');
  await page.keyboard.press('Enter');
  await until(async () => (await storedHtml(nodeId)).includes('width: 300px'), 'the width');
  // Enter must leave the caret behind the number and the field in focus. Backspace then makes 30
  // of 300, and the 5 makes 305. Were the number selected again, the result would be 5.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('5');
  await page.keyboard.press('Enter');
  await until(async () => (await storedHtml(nodeId)).includes('width: 305px'), 'the corrected width');
});

test(
  'the keys belong to the page that is adjusted; what the canvas takes back is gone there too',
  options,
  async () => {
    const nodeId = await save('/harbour');
    const frame = await select(nodeId);
    await choose(frame, 'adjust');
    const isMoved = async () => (await storedHtml(nodeId)).includes('translate');
    const move = async (shown: Frame) => {
      await moveHeading(shown, { x: 60, y: 40 });
      await until(isMoved, 'the moved heading');
    };
    await move(frame);
    // If the canvas took this key, the card would be deleted, its text could no longer be read,
    // and the next wait would run out.
    await page.keyboard.press('Delete');
    await page.keyboard.down('Control');
    await page.keyboard.press('z');
    await page.keyboard.up('Control');
    await until(async () => !(await isMoved()), 'the heading in its first place');

    await move(frame);
    // This is the undo of the canvas and not that of the page. It sets the stored page back and
    // has the card load it anew, whereas the page's own undo keeps the frame.
    await page.locator('[data-action-ui-id="canvas.undo"]').click();
    await until(async () => !(await isMoved()), 'the page as it was');
    // The old frame has to be gone before a new one is looked for, or the search might still find
    // the old one. The new frame comes up in adjust mode without a press.
    await until(async () => frame.detached, 'the page anew');
    const anew = await frameOf(nodeId);
    await anew.waitForSelector('html[data-fbo-web-mode="adjust"]');
    await move(anew);
  },
);

test('a page that was out of sight for a moment is still there', options, async () => {
  const nodeId = await save('/harbour');
  const text = { type: 'text', size: { width: 300, height: 200 }, data: { title: 'Fog', text: 'Fog' } };
  const beside = { id: 'fog', position: { x: 900, y: 60 }, ...text };
  await setup.edit('/api/canvas/add-node', { node: beside });
  const frame = await frameOf(nodeId);
  // The second card has to be live before the canvas is moved, so that the page goes out of sight
  // beside a neighbour that is there.
  await page.waitForSelector('.native-canvas-active[data-node-id="fog"]');
  await page.mouse.move(1200, 500);
  await page.mouse.wheel({ deltaX: 750 });
  const card = `[data-node-id="${nodeId}"]`;
  await page.waitForSelector(`${card}[data-native-retained-card]`);
  await page.mouse.wheel({ deltaX: -750 });
  await page.waitForSelector(`${card}:not([data-native-retained-card])`);
  // The same frame is asked as before the move. Had the page been loaded again, this frame would
  // be detached and the question would fail.
  assert.equal(await frame.$eval('h1', ({ textContent }) => textContent), 'Harbour');
});

test('what could not be stored of a page comes back with its card, and is stored then', options, async () => {
  const nodeId = await save('/harbour');
  const frame = await select(nodeId);
  await choose(frame, 'adjust');
  const { x } = await placeOf(frame, 'h1');
  let refusals = 0;
  const refuse = (request: HTTPRequest) => {
    // Only writes are refused, so the card can still read and the rest of the workspace works. The
    // count tells later whether another attempt was made.
    const isWrite = request.method() === 'PUT';
    if (isWrite) refusals += 1;
    void (isWrite ? request.abort() : request.continue());
  };
  await page.setRequestInterception(true);
  page.on('request', refuse);
  await moveHeading(frame);
  await page.waitForSelector('.web-page-message[data-tone="failed"]');
  await page.mouse.click(1200, 90);
  // Remembers the count after the first failure has been shown. The next wait then needs at least
  // one more refused write, and not merely the one that is already known.
  const before = refusals;
  // Far enough that the frame is really given up, unlike the short way that keeps a card for its
  // return.
  await page.mouse.wheel({ deltaX: 9000 });
  // A card that leaves tries once more.
  await until(async () => frame.detached && refusals > before, 'the last try of the card out of sight');
  page.off('request', refuse);
  await page.setRequestInterception(false);
  // Nothing got through so far. This makes sure that the change found below was stored after the
  // card came back.
  assert.ok(!(await storedHtml(nodeId)).includes('translate'));
  await page.mouse.wheel({ deltaX: -9000 });
  await until(async () => (await storedHtml(nodeId)).includes('translate: 100px 80px'), 'the moved heading');
  // The frame is looked up anew, since the old one was given up, and it must show the heading 100
  // to the right of where it stood at first.
  await until(async () => (await placeOf(await frameOf(nodeId), 'h1')).x === x + 100, 'it on the card');
});

test(
  'a page whose scripts build it anew keeps its text, whatever is adjusted or taken out',
  options,
  async () => {
    const nodeId = await save('/scripted');
    const kept = await storedHtml(nodeId);
    // The stored text equals what the site sent, character for character, with its line ends and
    // its unclosed cells. Later comparisons start from this.
    assert.equal(kept, PAGES['/scripted']);
    const frame = await select(nodeId);
    await choose(frame, 'extract');
    await frame.locator('h1').click();
    // A heading is offered as a picture here. It is cancelled, and the dialog has to be gone
    // before the page can be pressed again.
    await page.waitForSelector('.web-page-candidate img');
    await press('cancel-extraction');
    await page.waitForFunction(() => !document.querySelector('.ui-dialog'));

    await choose(frame, 'adjust');
    await moveHeading(frame);
    const moved = async () => {
      const html = await storedHtml(nodeId);
      // Replaces the one addition that the move may make, an id and a style on the same element,
      // by a short mark. The id differs from run to run, so the rest can be compared exactly only
      // without it. Any other difference in the text makes the comparison fail.
      return html.replace(/ data-fbo-element-id="\w+" style="translate: 100px 80px !important;"/, '[moved]');
    };
    const expected = kept.replace('<h1', '<h1[moved]');
    await until(async () => (await moved()) === expected, 'the moved heading, and nothing else');
    // What a script makes has no place in the text.
    await frame.locator('#next').click();
    // One undo is enough to take back the move, so the press on the button that a script made has
    // left no step of its own.
    await press('undo');
    await until(async () => !(await storedHtml(nodeId)).includes('translate'), 'the page without the change');
    // An id may stay behind after an undo, and does not count as a change. All else must be as it
    // was sent.
    const withoutIds = (await storedHtml(nodeId)).replaceAll(/ data-fbo-element-id="\w+"/g, '');
    assert.equal(withoutIds, kept);
    await press('redo');
    await until(async () => (await moved()) === expected, 'the heading again');

    await setup.stopServer();
    await setup.startServer();
    page = await setup.open();
    const anew = await frameOf(nodeId);
    // The scripts must run on the first text once more: ten of the 57 rows are shown, one button
    // is added, and a copy makes three of two slides. Had the page been stored as its scripts left
    // it, there would now be two buttons and four slides.
    assert.deepEqual(
      await anew.evaluate(() => [
        ...['tr', 'button', 'h2'].map((name) => document.querySelectorAll(name).length),
        getComputedStyle(document.querySelector('h1')!).translate,
      ]),
      [10, 1, 3, '100px 80px'],
    );
    assert.equal(await moved(), expected);
  },
);

test('a part with a photo is taken out with it, or not at all', options, async () => {
  const nodeId = await save('/photo');
  const frame = await select(nodeId);
  await choose(frame, 'extract');
  const box = (await (await frame.waitForSelector('figure'))!.boundingBox())!;
  // The photo covers the upper 60 of the 100 pixels, so a point 90 down hits the ground of the
  // figure and chooses the part as a whole, not the picture in it.
  await page.mouse.click(box.x + 150, box.y + 90);
  const drawing = await page.waitForSelector('.web-page-candidate img');
  const colours = await drawing!.evaluate(async (shown) => {
    const image = shown as HTMLImageElement;
    await image.decode();
    const context = document.createElement('canvas').getContext('2d')!;
    // Drawn at 200 by 100, the size of the figure, so the points can be read in its own pixels.
    // The first, at 100 and 20, lies within the photo, and the second, at 195 and 95, on the white
    // ground. A part without its photo would be white in both.
    context.drawImage(image, 0, 0, 200, 100);
    return [context.getImageData(100, 20, 1, 1).data, context.getImageData(195, 95, 1, 1).data].map(String);
  });
  assert.deepEqual(colours, ['128,255,128,255', '255,255,255,255']);
});

test('a text, a picture and a recording become nodes that are linked to their page', options, async () => {
  const nodeId = await save('/harbour');
  const frame = await select(nodeId);
  const made = async () => {
    const { nodes, edges } = (await opened()).document;
    // Follows the edges that start at the page, and tells the types in the order in which the
    // nodes stand in the document. That is why the expected lists grow at their end.
    const targets = edges
      .filter(({ sourceNodeId }) => sourceNodeId === nodeId)
      .map((edge) => edge.targetNodeId);
    return nodes.filter(({ id }) => targets.includes(id)).map(({ type }) => type);
  };
  // Waits for the stored nodes first and then for the dialog to close, which would otherwise cover
  // the next press.
  const confirm = async (types: string[]) => {
    await press('extract-node');
    await until(async () => String(await made()) === String(types), types.join());
    await page.waitForFunction(() => !document.querySelector('.ui-dialog'));
  };
  const markText = async () => {
    const box = (await (await frame.waitForSelector('#fog'))!.boundingBox())!;
    // Three clicks mark the whole paragraph, so the candidate must have its full text.
    await page.mouse.click(box.x + 10, box.y + 10, { count: 3 });
  };
  await choose(frame, 'extract');
  await markText();
  await page.waitForFunction(
    () => document.querySelector('.web-page-candidate')?.textContent === 'Fog over the quay',
  );
  await confirm(['text']);
  // The same once more leads to the same node.
  await markText();
  await page.waitForSelector('.web-page-candidate');
  // The helper for confirming would prove nothing here, since the expected list holds already
  // before the press. So the closing of the dialog is awaited, and the count is compared after it.
  await press('extract-node');
  await page.waitForFunction(() => !document.querySelector('.ui-dialog'));
  assert.deepEqual(await made(), ['text']);

  await frame.locator('#quay').click();
  await page.waitForSelector('.web-page-candidate');
  await confirm(['text', 'image']);

  // What has no ground of its own is taken with the one that it stands on.
  await frame.locator('h1').click();
  const drawing = await page.waitForSelector('.web-page-candidate img');
  // Reads the first pixel at the drawing's own size. The heading has no background, so without the
  // ground below it this pixel would be transparent, four times 0, and not opaque white.
  const corner = await drawing!.evaluate(async (shown) => {
    const image = shown as HTMLImageElement;
    await image.decode();
    const context = document.createElement('canvas').getContext('2d')!;
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data];
  });
  assert.deepEqual(corner, [255, 255, 255, 255]);
  await press('cancel-extraction');
  await page.waitForFunction(() => !document.querySelector('.ui-dialog'));

  await frame.locator('#sea').click();
  // The clock starts before the press and is read after the stop, so the measured time covers the
  // whole recording.
  const pressedAt = performance.now();
  await press('record');
  await page.waitForSelector(action('stop'));
  // The mode is changed while the recording runs, which must not end it.
  await press('browse');
  // A recording ends by itself after ten seconds, and lacks those in which the machine stood still.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  await press('stop');
  const most = (performance.now() - pressedAt) / 1000;
  await page.waitForSelector('.web-page-candidate');
  await confirm(['text', 'image', 'video']);
  const video = (await opened()).document.nodes.find(({ type }) => type === 'video')!;
  const seconds = Number(video.data.duration);
  // The bounds are wide, because a slow machine loses parts of the recording. If 3.5 s were
  // measured, anything between 1 and 4.5 would do; a video without a usable length fails at the
  // lower bound.
  assert.ok(seconds > 1 && seconds < most + 1, `${seconds} s of ${most}`);
});

test('a page that talks without end is stopped, and the workspace goes on', options, async () => {
  const nodeId = await save('/endless');
  const stopped = '.web-page-message ::-p-text(网页占用过多资源，已停止运行。)';
  await page.waitForSelector(stopped);
  // It would hold up the workspace at each start.
  await page.reload();
  await page.waitForSelector(stopped);
  // After the reload the message stands in place of the page, and no frame is made until the user
  // asks for one.
  assert.equal(await page.$('.web-page iframe'), null);
  await press('retry');
  await page.waitForSelector('.web-page iframe');
  await page.waitForSelector(stopped);
  // The header belongs to the card and not to the page, so the key that follows reaches the canvas
  // and deletes the card. It also shows that the workspace still answers.
  await page.locator(`[data-node-id="${nodeId}"] .node-card-header`).click();
  await page.keyboard.press('Delete');
  await page.waitForFunction(() => !document.querySelector('.web-page'));
});

test('a page that never comes to an end leaves the other pages alive', options, async () => {
  // Its script begins an endless loop 1.5 seconds after it has loaded. The wait of 3 seconds
  // further down makes sure that the loop is running.
  await save('/stuck');
  const source = { kind: 'url', url: 'http://site.test/harbour' };
  const position = { x: 720, y: 60 };
  const beside = (await setup.edit('/api/web-pages/create', { source, position })) as WebPageCreated;
  assert.ok(beside.ok);
  // Pages are asked one after the other here, so this one is only looked at from outside, as by a person.
  const card = `[data-node-id="${beside.nodeId}"]`;
  const shown = (await page.waitForSelector(`${card} iframe`))!;
  // By then the other one hears nothing any more.
  await new Promise((resolve) => setTimeout(resolve, 3000));
  await page.locator(`${card} .web-page-cover`).click();
  await press('adjust');
  // The frame cannot be asked whether it is in adjust mode, so the drag is repeated in each round
  // until one is stored. Several may add up, and therefore any translation counts, not a certain
  // distance.
  await until(async () => {
    const { x, y } = (await shown.boundingBox())!;
    await drag({ x: x + 30, y: y + 35 }, { x: x + 90, y: y + 75 });
    return (await storedHtml(beside.nodeId)).includes('translate');
  }, 'the moved heading');
});

test('a page can say what it likes: only what its user does counts', options, async () => {
  const nodeId = await save('/hostile');
  const kept = await storedHtml(nodeId);
  const heard = () => page.evaluate(() => Number(document.documentElement.dataset.heard));
  // Counts in the workspace's own window how many forged changes arrive. Without this count, an
  // unchanged text could simply mean that nothing was sent.
  await page.evaluate(() => {
    const root = document.documentElement;
    root.dataset.heard = '0';
    addEventListener('message', ({ data }) => {
      if (data.html === 'stolen') root.dataset.heard = String(Number(root.dataset.heard) + 1);
    });
  });
  // Waits for more than 20 further messages. One is sent every 20 ms, so this takes about half a
  // second, and the checks that follow come after real attempts.
  const moreMessages = async (when: string) => {
    const before = await heard();
    await until(async () => (await heard()) > before + 20, `forged messages ${when}`);
  };
  const frame = await select(nodeId);
  // Each look at the workspace or at the storage must throw, which leaves the word as it was. The
  // page would write "all" or "backend" if one of them succeeded.
  assert.equal(await frame.$eval('#reach', (element) => element.textContent), 'nothing');
  await moreMessages('while the page is browsed');
  // The messages carry the channel that the page can read in its own text, so the channel alone
  // must not be enough to change what is stored or to open the dialog.
  assert.equal(await storedHtml(nodeId), kept);
  assert.equal(await page.$('.ui-dialog'), null);
  await choose(frame, 'adjust');
  // Choosing the mode was a press of the user, and the browser counts it as activity for a moment.
  // The comparison starts after that has run out.
  await page.waitForFunction(() => !navigator.userActivation.isActive);
  // What was sent while the press still counted may still arrive.
  await moreMessages('after the press');
  // Taken here and not before the press, so that what the mode itself may have changed is not
  // mistaken for a forged change.
  const atRest = await storedHtml(nodeId);
  await moreMessages('while the user rests');
  assert.equal(await storedHtml(nodeId), atRest);
  const lock = (document: CanvasDocument) => ({ document: { ...document, canvasLocked: true } });
  await setup.edit('/api/canvas', lock);
  await page.waitForSelector('.web-page-controls[inert]');
  // What was on its way when the canvas was locked may still arrive.
  await moreMessages('after the lock');
  // The same pattern once more: late messages are let through first, then the text is remembered,
  // and it must stay the same while more of them arrive.
  const atLock = await storedHtml(nodeId);
  await moreMessages('on the locked canvas');
  assert.equal(await storedHtml(nodeId), atLock);
});

test('the desktop’s own window shows and keeps a page in the same way', options, async (context) => {
  const application = await openApplicationSetup();
  context.after(() => application.close());
  // From here on the shared helpers for frames and modes work in the desktop's window. Those that
  // ask the server still speak to the browser's setup, so this test makes and reads its pages
  // through the window's own backend.
  page = await application.start();
  await page.waitForSelector('.canvas-view');
  // The first function reads the project and the second writes with the revision it found, so the
  // edit is made against the state that was read.
  const create = (path: string, x: number) => {
    const source = { kind: 'url', url: `http://site.test${path}` } as const;
    return storeEdit(
      () => page.evaluate(() => window.localBackend!.projectOpen!({ projectId: 'default' })),
      ({ projectId, revision: expectedRevision }) =>
        page.evaluate((asked) => window.localBackend!.webPageCreate!(asked), {
          projectId,
          expectedRevision,
          source,
          position: { x, y: 60 },
        }),
    );
  };
  const { nodeId, assetId } = await create('/harbour', 40);
  const frame = await select(nodeId);
  await choose(frame, 'adjust');
  await frame.locator('#quay').click();
  // The toolbar moves while it makes room for the fields.
  await page.locator(action('width')).click({ count: 3 });
  await page.keyboard.type('90');
  await page.keyboard.press('Enter');
  const content = () =>
    page.evaluate(
      async (id) =>
        (await window.localBackend!.projectFileContentRead!({ projectId: 'default', assetId: id })).content,
      assetId,
    );
  // The width has to stand inside the tag of the picture. The page's own style rule also gives
  // pictures a width, but it lies outside any such tag and has another number.
  await until(async () => /<img [^>]*width: 90px/.test(await content()), 'the picture as wide as asked');
  assert.equal(await frame.$eval('#quay', (element) => element.clientWidth), 90);

  // A page may not take the focus from who writes elsewhere. Looking into its frame would count as a press there.
  const greedy = await create('/greedy', 720);
  assert.ok(greedy.ok);
  // Waits for a first message, which proves that the page's script is running and trying to take
  // the focus. The field is added after that, in the workspace's window and outside all cards.
  await page.evaluate(async () => {
    await new Promise<void>((resolve) => {
      addEventListener('message', ({ data }) => data === 'greedy' && resolve());
    });
    const field = document.createElement('input');
    field.id = 'elsewhere';
    field.style.cssText = 'position: fixed; top: 0; left: 50%; z-index: 9999';
    document.body.append(field);
  });
  await page.locator('#elsewhere').click();
  // The page tries every 30 ms and a key comes every 50 ms, so there are attempts between the
  // letters. A focus that was lost even once would leave letters missing.
  await page.keyboard.type('secret', { delay: 50 });
  const written = () => page.$eval('#elsewhere', (field) => (field as HTMLInputElement).value);
  assert.equal(await written(), 'secret');
  // Once it was pressed it can: it is stopped as soon as it does, and what its user writes goes where he writes.
  const card = `[data-node-id="${greedy.nodeId}"]`;
  await page.locator(`${card} .web-page-cover`).click();
  // The cover has to be gone, or the next press would land on it and not in the page.
  await page.waitForFunction((of) => !document.querySelector(`${of} .web-page-cover`), {}, card);
  await page.locator(`${card} iframe`).click();
  await page.keyboard.type('hello', { delay: 50 });
  // The user goes back to the other field, and the page, which was pressed before, takes the focus
  // away again. That is what gets it stopped.
  await page.locator('#elsewhere').click();
  await page.waitForSelector('.web-page-message ::-p-text(网页抢占了键盘)');
  // The caret goes to the end first, so the new words follow the old ones wherever the press had
  // put it. Nothing of "hello" may appear here, since it was written into the page.
  await page.keyboard.press('End');
  await page.keyboard.type(' and more', { delay: 50 });
  assert.equal(await written(), 'secret and more');
  // Checked last, when the page that names this port has been loaded and used for a while.
  assert.equal(wasCalled, false, 'it has the browser knock at programs of this machine');
});
