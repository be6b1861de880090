// What strangers have written, and the workspace shows in frames, sends nothing to the other programs of this machine.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createListener } from 'node:net';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { openBrowserSetup } from './browser-setup.ts';

const heard: string[] = [];
/** Any program of this machine that answers requests, or only listens. */
const service = createServer(({ method, url }, response) => {
  heard.push(`${method} ${url}`);
  response.setHeader('Access-Control-Allow-Origin', '*').end('secret');
});
const listener = createListener((socket) => {
  heard.push('connection');
  socket.on('error', () => {}).destroy();
});
const portOf = async (server: typeof listener) => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return (server.address() as AddressInfo).port;
};
const [port, openPort] = [await portOf(service), await portOf(listener)];
// As the application starts its own.
const setup = await openBrowserSetup(undefined, ['--enable-features=LocalNetworkAccessChecksWebRTC']);
after(async () => {
  await setup.close();
  service.close();
  listener.close();
});

/** Tries all ways, and goes there itself in the end. */
const PRYING = `
  const to = 'http://127.0.0.1:${port}/';
  new Image().src = to + 'image';
  const iceServers = [{ urls: 'turn:127.0.0.1:${openPort}?transport=tcp', username: 'a', credential: 'b' }];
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

async function show(page: Page, address: string, source?: string): Promise<string[]> {
  heard.length = 0;
  await page.evaluate(
    async (src, program) => {
      const frame = document.createElement('iframe');
      frame.setAttribute('sandbox', 'allow-scripts');
      const tried = new Promise<void>((resolve) => {
        addEventListener('message', ({ data }) => data === 'tried' && resolve());
      });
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
  await sleep(2500);
  return heard;
}

test('a saved page and the preview of a script reach no program of this machine', async () => {
  const page = await setup.open();
  const html = `<!doctype html><body><script>${PRYING}</script>`;
  const { framePath } = (await setup.request('/api/web-pages/frame', { html })) as { framePath: string };
  assert.deepEqual(await show(page, setup.origin + framePath), []);

  const script = `export default () => { ${PRYING} return { seek() {} }; }`;
  const preview = `${setup.origin}/motion-preview.html#${crypto.randomUUID()}`;
  assert.deepEqual(await show(page, preview, script), []);
});
