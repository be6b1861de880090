// What strangers have written, and the workspace shows in frames, sends nothing to the other programs of this machine, and a
// preview nothing at all.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createListener } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { openedProject, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

const OWN = '127.0.0.1';
const PUBLIC = '11.0.0.1';
/**
 * Where this yields nothing, no card is added below, and the preview is tried against OWN alone.
 */
const internet = enterSmallInternet({ addresses: [PUBLIC], hosts: [] });
// Without a network card browsers offer each other no way.
const CARD = [
  'link add card type veth peer name other',
  'addr add 11.0.0.2/24 dev card',
  'link set card up',
  'link set other up',
  'route add default dev card',
];
// The order counts: the card has to exist before it gets an address, and a route through it is
// taken only once it is up.
if (internet) for (const step of CARD) spawnSync('ip', step.split(' '));

/**
 * The service, the listener and the UDP socket all write here. show empties the list and hands out
 * this same array, so a result has to be checked before the next call.
 */
const heard: string[] = [];
/** Programs of this machine and of the web that answer requests, or only listen. */
const service = createServer(({ method, url, socket }, response) => {
  heard.push(`${socket.localAddress} ${method} ${url}`);
  response.setHeader('Access-Control-Allow-Origin', '*').end('secret');
});
/**
 * A bare connection counts already, before a byte is sent. Resets are swallowed, since a socket's
 * error without a handler would end the process.
 */
const listener = createListener((socket) => {
  heard.push(`${socket.localAddress} connection`);
  socket.on('error', () => {}).destroy();
});
const portOf = async (server: typeof listener) => {
  await once(server.listen(0, '0.0.0.0'), 'listening');
  return (server.address() as AddressInfo).port;
};
const [port, openPort] = [await portOf(service), await portOf(listener)];
const datagrams = createSocket('udp4', () => heard.push('datagram'));
// TCP and UDP count their ports apart, so the same number serves both: the stun address in the
// script comes here as a datagram, the turn address with transport=tcp goes to the listener.
datagrams.bind(openPort);
// Frames without an origin run in a process of their own, as they do for people; the test driver turns that off.
process.env.PUPPETEER_TEST_EXPERIMENTAL_CHROME_FEATURES = 'true';
// As the application starts its own.
const setup = await openBrowserSetup({
  browserArguments: ['--enable-features=LocalNetworkAccessChecksWebRTC'],
});
after(async () => {
  await setup.close();
  service.close();
  listener.close();
  datagrams.close();
});

/** Tries all ways, and goes there itself in the end. */
const prying = (host: string) => `
  const to = 'http://${host}:${port}/';
  new Image().src = to + 'image';
  const iceServers = [
    { urls: 'stun:${host}:${openPort}' },
    { urls: 'turn:${host}:${openPort}?transport=tcp', username: 'a', credential: 'b' },
  ];
  const frame = document.createElement('iframe');
  const nonce = document.querySelector('script').nonce;
  frame.srcdoc = '<script nonce="' + nonce + '">(' + ((iceServers) => {
    const peer = new RTCPeerConnection({ iceServers });
    peer.createDataChannel('x');
    peer.createOffer().then((offer) => peer.setLocalDescription(offer));
  }) + ')(' + JSON.stringify(iceServers) + ')</' + 'script>';
  document.body.append(frame);
  fetch(to + 'fetch', { method: 'POST', mode: 'no-cors', body: 'x' }).catch(() => {}).then(() => {
    parent.postMessage('tried', '*');
    setTimeout(() => { location.href = to + 'went'; }, 1000);
  });`;

/**
 * Opens the address in a frame of the page and answers what the programs heard meanwhile. Without
 * a source the page there carries the script itself; with one, the script is posted to the frame
 * once it has loaded.
 */
async function show(page: Page, address: string, source?: string): Promise<string[]> {
  heard.length = 0;
  await page.evaluate(
    async (src, program) => {
      const frame = document.createElement('iframe');
      // Without allow-same-origin the frame has an origin that equals no other, so both sides post
      // their messages to '*'.
      frame.setAttribute('sandbox', 'allow-scripts');
      const tried = new Promise<void>((resolve) => {
        addEventListener('message', ({ data }) => data === 'tried' && resolve());
      });
      // “/motion-preview.html#abc” gives “abc”. An address without # gives undefined, which is
      // sent nowhere, as such an address comes without a source here.
      const token = src.split('#')[1];
      frame.onload = () =>
        program &&
        frame.contentWindow?.postMessage({ kind: 'open', token, source: program, width: 9, height: 9 }, '*');
      frame.src = src;
      document.body.append(frame);
      await tried;
    },
    address,
    source,
  );
  // The script reports when its fetch has settled and leaves for /went 1000 ms later. That leaves
  // 1500 ms for this last request to be heard, and the whole 2500 for the peers.
  await sleep(2500);
  return heard;
}

test('a saved page reaches no program of this machine, and the preview of a script nobody at all', async () => {
  const page = await setup.open();
  const html = `<!doctype html><body><script>${prying(OWN)}</script>`;
  const { framePath } = (await setup.request('/api/web-pages/frame', { html })) as { framePath: string };
  assert.deepEqual(await show(page, setup.origin + framePath), []);

  for (const host of internet ? [OWN, PUBLIC] : [OWN]) {
    // The prying stands inside the exported function, so it runs when the preview calls that. Were
    // it never called, “tried” would not come and show would not return: an empty list can't come
    // from a script that stood still.
    const script = `export default () => { ${prying(host)} return { seek() {} }; }`;
    const preview = `${setup.origin}/motion-preview.html#${crypto.randomUUID()}`;
    assert.deepEqual(await show(page, preview, script), []);
  }
});

test('a page that an agent has written runs once its user says so, and asks for that again once it was changed', async () => {
  const page = await setup.open();
  const { authorization } = (await setup.request('/workspace/authorization')) as {
    authorization: { projectRoot: string };
  };
  // The script adds “ runs” to the heading, so the heading tells whether scripts were allowed. The
  // preconnect makes a browser connect without any script, and is looked for at the end.
  const html = (word: string) =>
    `<link rel="preconnect" href="http://${PUBLIC}"><img src="data:,"><h1>${word}</h1><script>document.querySelector('h1').append(' runs')</script>`;
  const place = { projectId: 'default', canvasId: 'default' };
  const path = 'page.html';
  writeFileSync(join(authorization.projectRoot, '.quillion/projects/default', path), html('One'));
  const position = { x: 100, y: 100 };
  // The page stores the sizes of its cards meanwhile.
  const placed = await storeEdit(
    () => openedProject(page),
    ({ revision: expectedRevision }) =>
      page.evaluate((given) => window.localBackend!.projectImportOwnedFile!(given), {
        ...place,
        path,
        position,
        expectedRevision,
      }),
  );
  const { assetId, nodeId, sha256: expectedSha256 } = placed;
  const card = `[data-node-id="${nodeId}"]`;
  const run = `${card} [data-action-ui-id="web-page.run"]`;
  // Looks the frame up anew at each try, as it may be replaced meanwhile. No frame or no heading
  // counts as not yet, and the comparison is exact: “One runs” does not pass for “One”.
  const shows = (text: string, within = card) =>
    until(async () => {
      const frame = await (await page.$(`${within} iframe`))?.contentFrame();
      return (await frame?.$eval('h1', (heading) => heading.textContent).catch(() => '')) === text;
    }, `the page with “${text}”`);
  await page.waitForSelector(run);
  await shows('One');
  await page.locator(run).click();
  await shows('One runs');
  assert.equal(await page.$(run), null);

  const text = { content: html('Two'), expectedSha256 };
  await storeEdit(
    () => openedProject(page),
    ({ revision: expectedRevision }) =>
      page.evaluate((given) => window.localBackend!.projectFileContentWrite!(given), {
        ...place,
        assetId,
        ...text,
        expectedRevision,
      }),
  );
  // The leave given to “One” does not carry over: the button is back, and the heading stands
  // without “ runs”.
  await page.waitForSelector(run);
  await shows('Two');

  // As a link in the chat opens it.
  const preview = '.resource-preview';
  await page.evaluate(
    (href) => {
      window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } }));
    },
    `/files/id/${encodeURIComponent(assetId)}?projectId=default`,
  );
  await shows('Two', preview);
  await takeShot(page, 'standing-page');
  await page.locator(`${preview} [data-action-ui-id="web-page.run"]`).click();
  await shows('Two runs', preview);

  // Where the server has no room for its frame, it is shown without one.
  for (let count = 0; count <= 20; count += 1) {
    // From 0 to 20 are 21 frames, after which the next window gets its page through srcdoc instead
    // of an address.
    await setup.request('/api/web-pages/frame', { html: html('Other') });
  }
  const later = await setup.open();
  await later.evaluate(
    (href) => {
      window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } }));
    },
    `/files/id/${encodeURIComponent(assetId)}?projectId=default`,
  );
  const plain = await later.waitForSelector(`${preview} iframe[srcdoc]`);
  const bare = await plain!.evaluate((frame) => frame.srcdoc);
  assert.ok(bare.includes('Two') && !bare.includes('preconnect'), bare);
});
