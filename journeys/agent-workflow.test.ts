// The agent reads and changes the workflow of a card in its editor, which opens for that.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { objectOf } from '../config/contracts/json-values.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Imports a ComfyUI workflow, puts it into a card by hand, and then lets scripted tool calls read
 * and change it through the chat. The proof is the stored state of the card, not the reply: the
 * tools have to carry the change from the editor back into it.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });

test('a workflow is changed in its editor, and the card holds the change', async () => {
  const cards = async () => (await nodesOf(page)).filter(({ data }) => data.pluginId === 'comfyui');
  const press = (id: string) => page.locator(`[data-action-ui-id="canvas.${id}"]:enabled`).click();
  // The imported file name returns in the chooser as the id "user:fox.json".
  await page.evaluate(
    (dataBase64) => window.localBackend!.workflowImport!({ filename: 'fox.json', dataBase64 }),
    Buffer.from(JSON.stringify(textToImage())).toString('base64'),
  );
  await press('add-node-menu');
  await press('add.plugin:comfyui');
  const card = await until(async () => (await cards())[0], 'the card of the workflow');
  await page.keyboard.press('f');
  await press('plugin-node.open-launcher');
  await press('comfy-editor.choose');
  await page.locator('[data-workflow-id="user:fox.json"]').click();
  await page.waitForSelector('[data-workflow-node="sampler"]');
  // The editor is closed and gone before the agent is asked, so the tools can't lean on one that
  // is still open.
  await press('plugin-editor-chrome.close');
  await page.waitForSelector('.comfy-editor', { hidden: true });

  await chooseStandIn(page, endpoint);
  await openChat(page);
  // The patch names only the steps of the sampler.
  const steps = { type: 'update_node', nodeId: 'sampler', patch: { inputs: { steps: 7 } } };
  endpoint.play(
    toolCall('workflow.get', {}, 'read'),
    toolCall('workflow.edit', { operations: [steps] }, 'edited'),
    { pieces: ['It takes seven steps now.'] },
  );
  await sayInChat(page, '把 ComfyUI 工作流的采样步数改成 7');
  await seenInChat(page, 'It takes seven steps now.');
  assert.ok(heardOf(endpoint, 'read').ok, JSON.stringify(heardOf(endpoint, 'read')));
  assert.ok(heardOf(endpoint, 'edited').ok, JSON.stringify(heardOf(endpoint, 'edited')));
  // The card is read again by its id, since the one held from before has the old state. The new
  // value stands at apiPrompt.sampler.inputs.steps.
  const { apiPrompt } = objectOf((await cards()).find(({ id }) => id === card!.id)!.data.legacyPluginState);
  assert.equal(objectOf(objectOf(objectOf(apiPrompt).sampler).inputs).steps, 7);
});
