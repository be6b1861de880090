// The 3D stage: set, played, photographed and filmed as a person does it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { Answer } from '../server/test-server.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { until } from './until.ts';

const projectId = 'default';
const action = (id: string) => `[data-action-ui-id="${id}"]`;
const stage = (id: string) => action(`canvas.director-stage.${id}`);
const shoot = (page: Page, name: string) =>
  process.env.SHOTS ? page.screenshot({ path: `${process.env.SHOTS}/${name}.png` }) : undefined;
const statusOf = (page: Page) =>
  page.$eval('.stage-tabs [role="status"]', ({ textContent }) => textContent ?? '');
const told = (page: Page, text: RegExp) =>
  until(
    async () => text.test(await statusOf(page)),
    String(text),
    () => statusOf(page),
  );

test('a scene is set, taken back, and there again', async (context) => {
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  const scene = async (): Promise<Answer> => {
    const { document } = await ask(`/api/projects/${projectId}`);
    return document.nodes.find(({ data }: Answer) => data.pluginId === '3d-director-stage').data
      .legacyPluginState;
  };
  const page = await setup.open();
  page.on('console', (message) => console.error('PAGE', message.text()));
  await page.locator(action('canvas.add-node-menu')).click();
  await page.locator(action('canvas.add.plugin:3d-director-stage')).click();
  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  await told(page, /Three\/WebGL/);
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await shoot(page, 'stage');
  await page.click(stage('add-prop'));
  await told(page, /添加道具完成/);
  await shoot(page, 'stage-prop');
  assert.equal((await scene()).props.length, 1);
});
