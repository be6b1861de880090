// A browser without a window, for tests that look at pages from outside.
import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { installedBrowser, installedEngine } from '../desktop/runtime/installed-browser.mjs';

/** As the whole browser does by itself: pages of others in a card run in processes of their own. */
const EACH_ALONE = '--site-per-process';

/** The whole browser also prepares the lists under its address bar for each page, which nobody ever sees. */
const UNSEEN = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup';

export function openHiddenBrowser(
  { args = [], ...options }: LaunchOptions = {},
  language = 'zh-CN',
): Promise<Browser> {
  const engine = installedEngine();
  return puppeteer.launch({
    executablePath: engine ?? installedBrowser()!,
    headless: engine ? 'shell' : true,
    // Models are drawn without a graphics card too, as in the application's own windows.
    args: [
      '--no-sandbox',
      '--enable-unsafe-swiftshader',
      EACH_ALONE,
      `--accept-lang=${language}`,
      UNSEEN,
      ...args,
    ],
    ...options,
  });
}
