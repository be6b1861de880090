// The one page that all tests of a journey share, with its canvas in sight.
// Starting takes most of a journey's time. So a file starts one application, or one browser, which is quicker, and its tests
// begin with a project, canvas or conversation of their own; another start is for what only a start can show.
import type { Page } from 'puppeteer-core';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { type BrowserChoices, type BrowserSetup, openBrowserSetup } from './browser-setup.ts';

/** Of `node:test`. */
export interface Hooks {
  after(end: () => Promise<void>): void;
}

export interface CanvasPage<Setup> {
  readonly setup: Setup;
  /** Another one after a restart. */
  page: Page;
}

export const browserCanvas = (hooks: Hooks, choices?: BrowserChoices): Promise<CanvasPage<BrowserSetup>> =>
  canvasPage(hooks, openBrowserSetup(choices), ({ open }) => open());

export const applicationCanvas = (hooks: Hooks): Promise<CanvasPage<ApplicationSetup>> =>
  canvasPage(hooks, openApplicationSetup(), ({ start }) => start());

async function canvasPage<Setup extends { close(): Promise<void> }>(
  hooks: Hooks,
  opening: Promise<Setup>,
  open: (setup: Setup) => Promise<Page>,
): Promise<CanvasPage<Setup>> {
  const setup = await opening;
  try {
    const page = await open(setup);
    await page.waitForSelector('.canvas-view');
    hooks.after(() => setup.close());
    return { setup, page };
  } catch (error) {
    // Without tests nobody calls what was left for afterwards.
    await setup.close();
    throw error;
  }
}
