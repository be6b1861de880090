// The workflows of a group are started together, and stopped together.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../config/contracts/comfy/comfy-run.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * A project with one group of two image nodes is created over HTTP, the group is run from a canvas
 * page, and that page is closed. A second page then has to find both runs in its list of tasks and
 * stop them with one click. Whether the runs exist and were cancelled is decided by the receipts
 * that the server answers, not by what a page shows. The comfy folder is put into the environment
 * before the setup opens.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

test(
  'the list of tasks stops a group as a whole, also after the page was opened anew',
  options,
  async (context) => {
    const comfy = copyComfyFolder({ heldAfter: 1 });
    context.after(comfy.remove);
    process.env.QUILLION_COMFY_ROOT = comfy.root;
    const setup = await openBrowserSetup();
    context.after(() => setup.close());
    // Both cards fit into the group without touching: the one at 60 ends at 360, the one at 400
    // ends at 700, and the group is 760 high.
    const image = (id: string, y: number) => ({
      id,
      type: 'image',
      parentId: 'scene',
      position: { x: 40, y },
      size: { width: 350, height: 300 },
      data: {
        title: id,
        status: 'idle',
        slots: [],
        currentSlotIndex: 0,
        prompt: `a ${id}`,
        comfyWorkflowId: 'bundled:text-to-image.json',
      },
    });
    const scene = {
      id: 'scene',
      type: 'group',
      position: { x: 0, y: 0 },
      size: { width: 430, height: 760 },
      data: { title: 'Forest', color: 'blue' },
    };
    const initialDocument = {
      version: 1,
      title: 'Groups',
      nodes: [scene, image('fox', 60), image('owl', 400)],
      edges: [],
    };
    await setup.request('/api/projects', { projectId: 'groups', initialDocument });
    const open = () => setup.open({ search: '?project=groups', look: { language: 'en' }, inPrivate: true });
    const runs = async () =>
      ((await setup.request('/api/comfyui/runs?projectId=groups')) as { runs: ComfyRunReceipt[] }).runs;

    const page = await open();
    await page.locator('[data-node-id="scene"] ::-p-text(Forest)').click();
    await page.locator('[data-action-ui-id="canvas.group-node.generate"]:enabled').click();
    // The page may only go once the server knows both runs; until then a start might still depend
    // on it.
    await until(async () => (await runs()).length === 2, 'both runs');
    await page.close();

    const again = await open();
    await again.locator('[data-action-ui-id="shell.context.toggle"]').click();
    await again.waitForSelector('.context-surface ::-p-text(Under way: 2)');
    await takeShot(again, 'group-runs');
    await again.locator('[data-action-ui-id="shell.tasks.stop-group"]').click();
    await until(
      async () => (await runs()).every(({ status }) => status === 'cancelled'),
      'their end',
      async () => (await runs()).map(({ status, error }) => ({ status, error })),
    );
    await until(
      async () => !(await again.$('[data-action-ui-id="shell.tasks.stop-group"]')),
      'an empty list',
    );
    // `every` is also true of an empty list, so this count shows that the runs were cancelled and
    // not dropped.
    assert.equal((await runs()).length, 2);
  },
);
