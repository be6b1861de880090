// A browser without a window, for tests that look at pages from outside.
import { existsSync } from 'node:fs';
import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { installedBrowser } from '../desktop/runtime/installed-browser.mjs';

/**
 * The engine of Chromium without what stands around its pages: they open with a third of the work. The command of this name
 * on the path starts it in a process of its own, which would outlive one that is killed.
 */
const ENGINE = '/usr/lib/chromium/chromium-headless-shell';

/** As the whole browser does by itself: pages of others in a card run in processes of their own. */
const EACH_ALONE = '--site-per-process';

/** The whole browser also prepares the lists under its address bar for each page, which nobody ever sees. */
const UNSEEN = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup';

export function openHiddenBrowser(
  { args = [], ...options }: LaunchOptions = {},
  language = 'zh-CN',
): Promise<Browser> {
  const engine = !process.env.FABRIO_BROWSER && existsSync(ENGINE) ? ENGINE : undefined;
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
