// How journeys find what a page shows, and keep pictures of it.
import type { Page } from 'puppeteer-core';

export const action = (id: string): string => `[data-action-ui-id="${id}"]`;

/** One that can be worked with: its kind of node has drawn it. */
export const card = (nodeId: string): string => `.native-canvas-active[data-node-id="${nodeId}"]`;

/** For whoever looks at them afterwards: where `SHOTS` names a folder. */
export async function takeShot(page: Pick<Page, 'screenshot'>, name: string): Promise<void> {
  const folder = process.env.SHOTS;
  if (folder) await page.screenshot({ path: `${folder}/${name}.png` });
}
