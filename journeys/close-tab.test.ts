// A browser tab gives its page no time to save. What was just changed leaves with the last requests of the page.
import { test } from 'node:test';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

test('a canvas that was changed a moment ago is stored when its tab is closed', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const nodes = async () =>
    ((await setup.request('/api/projects/default')) as ProjectSnapshot).document.nodes.length;
  for (const leave of ['close', 'reload'] as const) {
    const page = await setup.open();
    const before = await nodes();
    page.on('dialog', (dialog) => void dialog.accept());
    await page.locator('[data-action-ui-id="canvas.add-node-menu"]').click();
    const item = await page.waitForSelector('[data-action-ui-id="canvas.add.text"]');
    await item!.evaluate((found) => (found as HTMLElement).click());
    // As a person closes it: without being asked, a page on a busy machine ends before it has heard of it.
    if (leave === 'close') await page.close({ runBeforeUnload: true });
    else await page.reload();
    await until(async () => (await nodes()) === before + 1, `the node after ${leave}`);
  }

  const page = await setup.open();
  page.on('dialog', (dialog) => void dialog.accept());
  const title = await page.waitForSelector('.native-canvas-active .ui-title');
  await title!.click({ count: 2 });
  await page.waitForSelector('.ui-title-input:focus');
  await page.keyboard.type('片头');
  await page.reload();
  const titles = async () =>
    ((await setup.request('/api/projects/default')) as ProjectSnapshot).document.nodes.map(
      ({ data }) => data.title,
    );
  await until(async () => (await titles()).includes('片头'), 'the name that was still being written');
});
