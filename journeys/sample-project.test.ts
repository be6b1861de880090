// The project to look around in, opened from the home page.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import type { Answer } from '../server/test-server.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

// Opens the sample project by way of the home page, looks into the frame of its welcome page and
// notes which links and tips are visible there. It then asks the server for the sample again and
// counts the video nodes of that project that have an asset.
test('the sample project opens with its films, and its pages show only what they can do', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const page = await setup.open();
  await page.locator('[data-action-ui-id="shell.sidebar.home"]').click();
  // The ideas open by themselves.
  await page.waitForSelector('.landing-card');
  await page.keyboard.press('Escape');
  await page.locator('.home-tabs ::-p-text(项目)').click();
  await page.locator('[data-authority-id="sample-project"] button').click();
  await page.waitForSelector('[data-node-id="sample-page-0"] iframe');
  // The frames load on their own time, so all of them are searched again until one holds `#trial`.
  const frame = await until(async () => {
    for (const each of page.frames()) if (await each.$('#trial')) return each;
    return undefined;
  }, 'the welcome page');
  await frame!.waitForFunction(
    () => document.title !== '' && document.querySelector('h1')!.textContent !== '',
  );
  // A part that is not laid out has no client rectangles and drops out. Of the others the first
  // two characters are kept, so a link whose text begins with 02 is left as '02'.
  const shown = await frame!.$$eval('nav a, .tips', (parts) =>
    parts
      .filter((part) => part.getClientRects().length > 0)
      .map(({ textContent }) => textContent?.trim().slice(0, 2)),
  );
  assert.deepEqual(shown, ['02']);
  await takeShot(page, 'sample');
  await page.locator('button[aria-label="适应全部节点"]').click();
  // Asked for again, it is the same one.
  const { projectId } = (await setup.request('/api/projects/sample', {})) as Answer;
  const { document } = (await setup.request(`/api/projects/${projectId}`)) as Answer;
  const films = document.nodes.filter(({ type, data }: Answer) => type === 'video' && data.assetId);
  assert.equal(films.length, 14);
  // The pause serves the picture alone, so a run without `SHOTS` does not spend it.
  if (process.env.SHOTS) await setTimeout(1500);
  await takeShot(page, 'sample-all');
});
