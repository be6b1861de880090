// The pages that stand in place of the canvas, reached as a person reaches them.
import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { BrowserSetup } from './browser-setup.ts';
import { clippedElements, lowContrastTexts } from './page-inspection.ts';

export async function openCatalogPage(page: Page, view: string): Promise<void> {
  await page.locator(`[data-action-ui-id="shell.sidebar.${view}"]`).click();
  await page.waitForSelector(`[data-source-route="${view}"]`);
}

/** In both themes and both languages, at the smallest size that has to do. */
export async function looksRight(
  { open }: Pick<BrowserSetup, 'open'>,
  views: readonly string[],
  inspect: (page: Page, view: string) => Promise<unknown> = async () => {},
): Promise<void> {
  for (const theme of ['light', 'dark']) {
    for (const language of ['zh', 'en']) {
      const page = await open({ look: { theme, language } });
      for (const view of views) {
        await openCatalogPage(page, view);
        await inspect(page, view);
        const shots = process.env.FABRIO_SCREENSHOTS;
        if (shots) await page.screenshot({ path: `${shots}/${view}-${theme}-${language}.png` });
        const where = `${view}, ${theme}, ${language}`;
        assert.deepEqual(await page.evaluate(clippedElements), [], where);
        assert.deepEqual(await page.evaluate(lowContrastTexts), [], where);
      }
      await page.close();
    }
  }
}
