// A film in the clip editor that comes along.
import type { TestContext } from 'node:test';
import type { Frame, Page } from 'puppeteer-core';
import type { JsonObject } from '../config/contracts/json-values.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import type { Answer } from '../server/test-server.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action } from './page-actions.ts';
import { storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

export const projectId = 'default';

export const ask = (setup: BrowserSetup, path: string, body?: object) =>
  setup.request(path, body) as Promise<Answer>;

async function clipCard(setup: BrowserSetup): Promise<Answer> {
  const { document } = await ask(setup, `/api/projects/${projectId}`);
  return document.nodes.find(({ data }: Answer) => data.pluginId === 'clip-studio');
}

/** What the card of the clip editor holds now. */
export const clipState = async (setup: BrowserSetup): Promise<Answer> =>
  (await clipCard(setup)).data.legacyPluginState;

/** As an agent does it, beside an open editor. */
export async function changeClipState(
  setup: BrowserSetup,
  change: (state: Answer) => JsonObject,
): Promise<void> {
  // The page stores how large the card is, meanwhile.
  await storeEdit(
    () => clipCard(setup),
    async ({ id: nodeId, data }) => {
      const place = { projectId, canvasId: projectId, nodeId };
      const state = change(structuredClone(data.legacyPluginState));
      const address = `/api/plugins/clip-studio/state-baseline?${new URLSearchParams(place)}`;
      return ask(setup, '/api/plugins/clip-studio/commit-state', {
        ...place,
        baseline: await ask(setup, address),
        state,
      });
    },
  );
}

/** Films with a tone, by name and as ffmpeg draws them, behind each other on the timeline. */
export async function openFilmProject(
  context: TestContext,
  films: Readonly<Record<string, string>>,
): Promise<{ setup: BrowserSetup; page: Page }> {
  const media = createTestMedia(context);
  const setup = await openBrowserSetup();
  context.after(() => setup.close());
  const page = await setup.open();
  for (const [nodeId, drawn] of Object.entries(films)) {
    const sound = ['-f', 'lavfi', '-i', 'sine=440:d=4', '-shortest'];
    const sourcePath = media.make(`${nodeId}.mp4`, '-f', 'lavfi', '-i', drawn, ...sound);
    await setup.edit('/api/assets/import', { kind: 'video', nodeId, sourcePath });
  }
  await setup.edit('/api/plugins/clip-studio/instantiate', { sourceNodeIds: Object.keys(films) });
  return { setup, page };
}

/** Once it shows its clips, or whatever is awaited in place of them. */
export async function editorFrame(page: Page, awaited = '[role="option"]'): Promise<Frame> {
  const frame = await until(
    () => page.frames().find((each) => each.url().includes('/api/plugins/clip-studio/')),
    'the page of the clip editor',
  );
  await frame!.waitForSelector(awaited);
  return frame!;
}

export async function openEditor(page: Page, awaited?: string): Promise<Frame> {
  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  return editorFrame(page, awaited);
}
