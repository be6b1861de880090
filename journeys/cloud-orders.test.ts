// The application is taken away while cloud providers work for it: the next start brings in what was made, says of the rest
// where to look, and orders nothing a second time.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { openCloudSetup, saveCloudKey } from './cloud-setup.ts';
import { card, takeShot } from './page-actions.ts';
import { changeCanvas } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
let setup: ApplicationSetup;
let page: Page;

before(async () => {
  setup = await openCloudSetup();
  page = await setup.start();
});
after(async () => {
  await setup.close();
});

const node = (id: string, type: string, x: number, providerId: string, modelId: string) => ({
  id,
  type,
  position: { x, y: 0 },
  size: { width: 350, height: 300 },
  data: {
    title: id,
    status: 'idle',
    prompt: `a ${id} in the snow`,
    mediaRoute: { source: 'cloud', providerId, modelId },
    ...(type === 'image' && { slots: [], currentSlotIndex: 0 }),
  },
});

/**
 * Replaces all nodes on the canvas and leaves it without edges, whatever stood there before.
 */
const layOut = (...nodes: CanvasNode[]) => changeCanvas(page, () => ({ nodes, edges: [] }));

test('what was ordered at a cloud comes in after a crash, and nothing is ordered twice', async (context) => {
  const film = readFileSync(media.film('fox.mp4'));
  // Read by the provider's callback at each look. It stays false until the application has been
  // killed, so only the restarted one can be given the film.
  let isMade = false;
  // The callback uses `provider` only once a request comes, when the await has long assigned it. A
  // request that matches no branch gets no answer, so the order of the picture is still open at
  // the crash.
  const provider = await openTestProvider(context, ({ url }, response) => {
    if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
    else if (url === '/v1/text_to_video') answerJson(response, { id: 'task-1' });
    else if (url === '/v1/tasks/task-1') {
      const output = [`${provider.baseUrl}/film.mp4`];
      answerJson(response, isMade ? { status: 'SUCCEEDED', output } : { status: 'RUNNING' });
    }
    // The picture takes too long.
  });
  // Only POSTs count as orders. Looks at the task may repeat as often as they like.
  const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
  for (const providerId of ['runway', 'openai-image']) {
    await saveCloudKey(page, provider.baseUrl, providerId);
  }
  await layOut(
    node('fox', 'image', 0, 'openai-image', 'gpt-image-2'),
    node('film', 'video', 500, 'runway', 'gen4_turbo'),
  );
  for (const id of ['fox', 'film']) {
    await page.locator('button[aria-label="适应全部节点"]').click();
    await page.locator(`${card(id)} .node-card-header`).click();
    const kind = id === 'fox' ? 'image' : 'video';
    await page.locator(`[data-action-ui-id="canvas.${kind}-node.generate"]:enabled`).click();
    // One order after the fox, two after the film: the second card is not touched before the first
    // order has arrived.
    await until(() => orders() === (id === 'fox' ? 1 : 2), `the order of ${id}`);
  }
  // A look at task-1 shows that the application has received the id of its order. Killed any
  // earlier, it might have nothing to ask after.
  await until(
    () => provider.seen.some(({ url }) => url === '/v1/tasks/task-1'),
    'the first look at the film',
  );
  // Another window asks to generate the same node while its order is open. The catch turns the
  // refusal into its message, which can then be compared.
  const claimed = await page.evaluate(() => {
    const place = { projectId: 'default', canvasId: 'default', nodeId: 'fox' };
    return window.localBackend!.generationClaim!({ ...place, holder: 'another window' }).catch(
      ({ message }: Error) => message,
    );
  });
  assert.equal(claimed, 'generation_already_running');

  await setup.kill();
  isMade = true;
  page = await setup.start();
  await page.waitForSelector(`${card('film')} video`);
  await page.waitForSelector(`${card('fox')} .generation-failure::-p-text(platform.openai.com)`);
  await takeShot(page, 'after-a-crash');
  // Still the two from before the crash: the film came by its known task, and the card of the
  // picture names the place to look instead of ordering again.
  assert.equal(orders(), 2);
});
