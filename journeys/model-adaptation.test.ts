// A model whose settings are wrong is made ready by the agent. The endpoint plays an agent that lies, that is stopped, and that does it.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import type { ModelProductRegistrySnapshot } from '../config/contracts/models/registry/registry-snapshot.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { installProduct } from '../server/test-product-installation.ts';
import type { Answer } from '../server/test-server.ts';
import { type ChatAnswer, startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, toolCall } from './chat.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

// Others use the port of ComfyUI at the same time.
enterSmallInternet({ addresses: [], hosts: [] });

const PLACE = '/api/models/products/config';
/** What the agent is told about its task. */
const TASK = 'You make one model of this machine usable';

let templates: Answer = {};
const comfy = copyComfyFolder();
after(comfy.remove);
const product = installProduct({
  // The way to make pictures from words has lost its workflow.
  change({ executionProfiles: [profile] }) {
    templates = structuredClone(profile!.templateBindings) as Answer;
    delete (profile!.templateBindings as Answer)['text-to-image'];
  },
});
after(product.remove);
const models = join(comfy.root, 'ComfyUI', 'models');
product.placeWeights(join(models, 'checkpoints'));
Object.assign(process.env, { QUILLION_COMFY_ROOT: comfy.root, QUILLION_RESOURCE_ROOT: product.root });
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const canvas = await browserCanvas({ after });
const { setup } = canvas;
await chooseStandIn(canvas.page, endpoint);
const ask = (path: string, body?: object, method?: string) =>
  setup.request(path, body, method) as Promise<Answer>;
await ask('/api/models/config', { roots: [models] }, 'PUT');

const configuration = () => ask(PLACE) as Promise<unknown> as Promise<ModelProductRegistrySnapshot>;
const nameNow = async () =>
  (await configuration()).configuration!.products.find(({ id }) => id === 'painter')!.label;
/** What the agent changes on its way. */
const NAME = { collection: 'products', recordId: 'painter', path: '/label' };
const TEMPLATES = { collection: 'executionProfiles', recordId: 'graph', path: '/templateBindings' };
const shot = (name: string) => takeShot(canvas.page, name);
const press = (text: string) => canvas.page.locator(`.composer-notice button ::-p-text(${text})`).click();
const sees = (text: string) => canvas.page.waitForSelector(`.composer-notice ::-p-text(${text})`);

/** On the state that it has read before. */
const writes =
  (id: string, where: object, value: unknown) =>
  (sent: string): ChatAnswer => {
    const last = (pattern: RegExp) => [...sent.matchAll(pattern)].at(-1)![1]!;
    return toolCall(
      'model.product_configure',
      {
        expectedRevision: Number(last(/revision\W+(\d+)/g)),
        expectedDigest: last(/sourceDigest\W+([a-f0-9]{64})/g),
        recordPatches: [{ ...where, op: 'set', value }],
      },
      id,
    );
  };
const reads = (id: string) => toolCall('model.product_configuration', {}, id);

/** The agent has heard how its change ended, and thinks about it. */
const isHeard = (id: string) =>
  until(
    () => endpoint.requests.at(-1)?.body.messages.some((message: Answer) => message.tool_call_id === id),
    `the end of ${id}`,
  );

async function openSettings(): Promise<void> {
  const { page } = canvas;
  await page.waitForSelector('[data-node-id="fox"]');
  await page.click('body');
  await page.keyboard.press('f');
  await page.locator('[data-node-id="fox"] .node-card-header').click();
  await page.locator('[data-action-ui-id="canvas.image-node.settings"]').click();
}

test('an agent that only says that it is done has done nothing, and gets no tool but its own', async () => {
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'painter', productId: 'painter' };
  const mediaProductSelection = { productId: 'painter', modeId: 'text-to-image', parameters: {}, loras: [] };
  const data = {
    status: 'idle',
    slots: [],
    currentSlotIndex: 0,
    prompt: 'a fox',
    mediaRoute,
    mediaProductSelection,
  };
  const node = {
    id: 'fox',
    type: 'image',
    position: { x: 0, y: 0 },
    size: { width: 320, height: 240 },
    data,
  };
  await setup.edit('/api/canvas/add-node', { node });
  const before = await configuration();
  await openSettings();
  await shot('adaptation-offered');
  const clear = { operations: [{ op: 'deleteNode', nodeId: 'fox' }] };
  endpoint.playTo(TASK, toolCall('canvas.edit', clear, 'all'), { pieces: ['Nothing to see here.'] });
  await press('让 Agent 准备模型');
  await sees('Agent 没有完成模型准备');
  endpoint.playTo(TASK, { pieces: ['The model is ready.'] });
  await press('重试准备');
  await sees('设置没有通过核对');
  await shot('adaptation-failed');
  assert.equal(heardOf(endpoint, 'all').ok, false);
  const offered: string[] = endpoint.requests
    .at(-1)!
    .body.tools.map((tool: Answer) => String(tool.function.name));
  assert.ok(offered.some((name) => name.includes('product_configure')));
  assert.ok(
    !offered.some((name) => /edit$|remove|delete/.test(name.replace('workflow', 'x').replace('xedit', ''))),
  );
  const { revision, sourceDigest } = await configuration();
  assert.deepEqual([revision, sourceDigest], [before.revision, before.sourceDigest]);
});

test('who cancels gets the settings back, unless somebody has changed them since', async () => {
  endpoint.playTo(TASK, reads('first look'), writes('half', NAME, 'Half done'), {
    pieces: [{ wait: 60_000 }],
  });
  await press('重试准备');
  await isHeard('half');
  assert.equal(await nameNow(), 'Half done');
  await press('取消准备');
  await sees('已恢复修复前的设置。');
  await shot('adaptation-cancelled');
  assert.notEqual(await nameNow(), 'Half done');

  endpoint.playTo(TASK, reads('second look'), writes('more', NAME, 'Half done again'), {
    pieces: [{ wait: 60_000 }],
  });
  await press('重试准备');
  await isHeard('more');
  const { revision, sourceDigest } = await configuration();
  const patch = { ...NAME, op: 'set', value: 'Mine' };
  await ask(
    PLACE,
    {
      expectedRevision: revision,
      expectedDigest: sourceDigest,
      recordPatches: [patch],
    },
    'PUT',
  );
  await press('取消准备');
  await sees('设置已发生其他更改，已保留当前设置和恢复记录。');
  assert.equal(await nameNow(), 'Mine');
});

test('what a closed window has left is not taken up by itself', async () => {
  endpoint.playTo(TASK, reads('third look'), writes('left', NAME, 'Left alone'), {
    pieces: [{ wait: 60_000 }],
  });
  await press('重试准备');
  await isHeard('left');
  await setup.stopServer('SIGKILL');
  await canvas.page.close();
  const asked = endpoint.requests.length;
  await setup.startServer();
  canvas.page = await setup.open();
  await until(async () => (await nameNow()) === 'Mine', 'the settings from before');
  const [run] = (await ask(
    '/api/agent/runs?projectId=default&kind=agent-controller',
  )) as unknown as AgentControllerRun[];
  assert.equal(run?.status, 'cancelled');
  assert.equal(endpoint.requests.length, asked);
});

test('settings that compile make the model ready, and it paints', async () => {
  await openSettings();
  endpoint.playTo(TASK, reads('last look'), writes('whole', TEMPLATES, templates), {
    pieces: ['Done.'],
  });
  await press('让 Agent 准备模型');
  await until(
    async () =>
      (await configuration()).configuration!.executionProfiles[0]!.templateBindings!['text-to-image'],
    'the workflow',
  );
  await canvas.page.waitForFunction(() => !document.querySelector('.composer-notice button'));
  await shot('adaptation-ready');
  await canvas.page.keyboard.press('Escape');
  const runs = async () => (await ask('/api/comfyui/runs?projectId=default')).runs;
  // The card may still be reading the new settings.
  const generate = '[data-action-ui-id="canvas.image-node.generate"]:enabled';
  const run = await until(async () => {
    const [first] = await runs();
    if (!first) {
      await canvas.page.$(generate).then((button) => button?.click());
      await new Promise((resolve) => setTimeout(resolve, 3000));
    }
    return first;
  }, 'the run');
  assert.equal(run.workflowId, 'bundled:painter.json');
});
