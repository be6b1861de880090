// What a project brought forth stands beside its canvas, and goes from there into another project.
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import type { ProjectReadModels } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { browserCanvas } from './canvas-page.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const { setup, page } = await browserCanvas({ after });

const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();

test('an output is copied into another project, and a second copy keeps both', async () => {
  // The other project begins empty, so each asset found in it later comes from a copy.
  const initialDocument = { version: '1', nodes: [], edges: [], viewport: { x: 0, y: 0, zoom: 1 } };
  await setup.request('/api/projects', { projectId: 'film', expectedRevision: 0, initialDocument });
  const picture = media.picture('a.png');
  await press('canvas.assets');
  const input = await page.waitForSelector('[data-action-ui-id="canvas.assets-panel"] input[type="file"]');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(picture);
  await page.waitForSelector('.media-card-stage > img');
  // The same button closes the panel again, once the picture has arrived.
  await press('canvas.assets');

  // Asks the server for the assets of the other project, as the page shows only its own.
  const assetsThere = async () => {
    const { assets } = (await setup.request('/api/projects/film/read-models')) as ProjectReadModels;
    return Object.values(assets).map(({ label }) => label);
  };
  await press('shell.context.toggle');
  await page.locator('.context-surface [role="tab"] ::-p-text(输出)').click();
  await press('shell.output.copy-to-project');
  await press('canvas.asset-copy.apply');
  await until(async () => (await assetsThere()).length === 1, 'the copy');
  // The first dialog has to be gone, or the next press on "apply" could meet it instead of the
  // second one.
  await page.waitForSelector('[data-action-ui-id="canvas.asset-copy"]', { hidden: true });
  await press('shell.output.copy-to-project');
  await press('canvas.asset-copy.apply');
  // The asset is there already, so this time a choice is asked for. Keeping both makes the count
  // 2, where replacing would leave it at 1.
  await press('canvas.asset-copy.keep-both');
  await until(async () => (await assetsThere()).length === 2, 'the second copy');
});
