// How journeys find what a page shows, and keep pictures of it.
import type { FileChooser, Page } from 'puppeteer-core';
import { PATIENCE_MS, until } from './until.ts';

export const action = (id: string): string => `[data-action-ui-id="${id}"]`;

/** One that can be worked with: its kind of node has drawn it. */
export const card = (nodeId: string): string => `.native-canvas-active[data-node-id="${nodeId}"]`;

/** Another window of the application, on the same canvas. */
export async function openAnotherWindow(page: Page): Promise<Page> {
  await page.evaluate(() => window.localBackend!.newWorkspaceWindow!());
  const other = await until(
    async () => (await page.browser().pages()).find((each) => each !== page && each.url() === page.url()),
    'the second window',
  );
  other!.setDefaultTimeout(PATIENCE_MS);
  return other!;
}

/** As its user does it from the menu. */
export async function reloadWindow(page: Page): Promise<void> {
  await page.evaluate(() => {
    Object.assign(window, { isOld: true });
    return window.localBackend!.reloadWorkspaceWindow!();
  });
  await page.waitForFunction(() => !('isOld' in window));
  await page.waitForSelector('.canvas-view');
}

/** The dialog for files that this opens. Unless the browser knows by then that it is awaited, nobody hears of it. */
export async function fileDialog(page: Page, open: () => Promise<unknown>): Promise<FileChooser> {
  const awaited = page.waitForFileChooser();
  // It answers one after the other.
  await page.evaluate(() => {});
  const [dialog] = await Promise.all([awaited, open()]);
  return dialog;
}

/** For whoever looks at them afterwards: where `SHOTS` names a folder. */
export async function takeShot(page: Pick<Page, 'screenshot'>, name: string): Promise<void> {
  const folder = process.env.SHOTS;
  if (folder) await page.screenshot({ path: `${folder}/${name}.png` });
}

/** Somebody presses what was there, just as a question comes in its place. */
export const pressAsItComes = (page: Page, answer: string): Promise<void> =>
  page.evaluate((selector) => {
    const seen = new MutationObserver(() => {
      const button = document.querySelector<HTMLElement>(selector);
      if (!button) return;
      seen.disconnect();
      button.click();
    });
    seen.observe(document.body, { childList: true, subtree: true });
  }, answer);
