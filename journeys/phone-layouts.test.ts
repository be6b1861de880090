// A phone whose line breaks, and its way to the whole workspace and back.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { doorForPhones, openPhone, PHONE_HOST, type Phone, pairingLink } from './phone-page.ts';

let setup: BrowserSetup;
let phone: Phone;
before(async () => {
  // Goes into the environment of this process, and before `openBrowserSetup` runs, so that the
  // door is known when the setup opens.
  Object.assign(process.env, await doorForPhones());
  // The phone speaks English because the tests find buttons by their English text.
  [setup, phone] = await Promise.all([openBrowserSetup(), openPhone('en')]);
  // The first page makes the first project.
  await (await setup.open()).close();
});
after(async () => {
  await phone?.close();
  await setup?.close();
});

/**
 * Asks for a pairing at each call, so every test opens its own link.
 */
const link = async () =>
  pairingLink((await setup.request('/api/remote-mobile/open-pairing', {})) as RemoteMobileStatus);

test('a conversation that could not be read opens by itself once the line is back', async () => {
  const page = await phone.open(await link());
  await page.waitForSelector('.mobile-remote-shell nav');
  // The line goes before the conversation is asked for, so its first reading must fail.
  await page.setOfflineMode(true);
  await page.locator('nav button ::-p-text(Agent)').click();
  // Waiting for the note proves that failure. If the line came back sooner, the reading could
  // succeed at once and show nothing about recovery.
  await page.waitForSelector('.agent-chat .chat-note[data-trouble]');
  await page.setOfflineMode(false);
  // Nothing is pressed or reloaded in between: the field for writing has to appear by itself.
  await page.waitForSelector('.agent-chat [contenteditable="true"]');
  await page.close();
});

test('the whole workspace leads back to the phone’s page', async () => {
  const page = await phone.open(await link());
  await page.locator('nav button ::-p-text(Settings)').click();
  await page.locator('::-p-text(Use the desktop layout)').click();
  await page.locator('.phone-layout-link').click();
  await page.waitForSelector('.mobile-remote-shell nav');
});

test('no other page of that computer shows the phone’s own in a frame, where presses could be led onto it', async (context) => {
  const address = await link();
  const page = await phone.open(address);
  await page.waitForSelector('.mobile-remote-shell nav');
  // Drops the part after `#`, which carries the session token. The frame gets the bare address of
  // the page.
  const [own] = address.split('#');
  // Same host but another port, which browsers treat as a different origin.
  const other = createServer((_, response) => {
    response.setHeader('Content-Type', 'text/html').end(`<iframe src="${own}"></iframe>`);
  });
  // Port 0 lets the system choose, so the number can be read only once the server listens.
  await once(other.listen(0, '127.0.0.1'), 'listening');
  context.after(() => other.close());
  await page.goto(`http://${PHONE_HOST}:${(other.address() as AddressInfo).port}/`);
  const frame = await (await page.waitForSelector('iframe'))!.contentFrame();
  // `goto` waits for the load event, which includes the frame, so a missing root is not just a
  // page still loading.
  assert.equal(await frame.$('#root'), null);
});
