// A phone in the same network: a browser of its own, with a small screen and a thumb. Its page comes over plain HTTP from an
// address that is not this machine's own, so it has to do without what browsers keep for secure pages.
import type { Browser, NetworkConditions, Page } from 'puppeteer-core';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import { freePort } from '../local-backend/processes/free-port.ts';
import { openHiddenBrowser } from '../scripts/hidden-browser.ts';
import { PATIENCE_MS } from './until.ts';
import { watchPage } from './watched-page.ts';

export const PHONE_HOST = 'phone.test';

export interface Phone {
  browser: Browser;
  /** Opens what the pairing code says, over a line that may be slow. */
  open(link: string, line?: NetworkConditions): Promise<Page>;
  close(): Promise<void>;
}

const SCREEN = { width: 390, height: 844, deviceScaleFactor: 2, isMobile: true, hasTouch: true };

/** Where phones come in: of this machine alone, so that no other hears of a test. */
export const doorForPhones = async () => ({
  QUILLION_REMOTE_HOST: '127.0.0.1',
  QUILLION_REMOTE_PORT: String(await freePort()),
});

export async function openPhone(language = 'zh-CN'): Promise<Phone> {
  const atDoor = `--host-resolver-rules=MAP ${PHONE_HOST} 127.0.0.1`;
  const browser = await openHiddenBrowser({ args: ['--force-prefers-reduced-motion', atDoor] }, language);
  return {
    browser,
    async open(link, line) {
      const page = await browser.newPage();
      page.setDefaultTimeout(PATIENCE_MS);
      await page.setViewport(SCREEN);
      await watchPage(page);
      if (line) await page.emulateNetworkConditions(line);
      await page.goto(atPhoneHost(link));
      return page;
    },
    close: () => browser.close(),
  };
}

/** The door listens on this machine alone, and the phone's name for it leads there. */
export function atPhoneHost(link: string): string {
  const url = new URL(link);
  url.hostname = PHONE_HOST;
  return url.href;
}

export const pairingLink = ({ port, token }: RemoteMobileStatus): string =>
  `http://${PHONE_HOST}:${port}/?mode=mobile#fabrio-session=${token}`;

/** Taps a card, which opens its sheet. */
export async function takeUpCard(hand: Page, nodeId: string): Promise<void> {
  await hand.evaluate((id) => {
    const card = document.querySelector(`.native-canvas-active[data-node-id="${id}"]`)!;
    const { x, y, width } = card.getBoundingClientRect();
    const place = { clientX: x + width / 2, clientY: y + 8, pointerId: 9, bubbles: true, isPrimary: true };
    for (const type of ['pointerdown', 'pointerup']) card.dispatchEvent(new PointerEvent(type, place));
  }, nodeId);
  await hand.waitForSelector('.mobile-node-sheet');
}
