// Who answers, and what makes the pictures that he is asked for, are chosen beside the conversation; it gives its room to a preview.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, openChat, sayInChat, seenInChat } from './chat.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Chooses models in the chat, moves the chat out of the way of a preview and back, walks to the
 * application menu by keyboard and names an open editor in a message. The four tests use one page
 * and one endpoint in turn, and the first must come first because it reads the endpoint's first
 * request. The copied ComfyUI folder is put into the environment before the canvas is opened, so
 * that what starts there can find it.
 */
const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const comfy = copyComfyFolder();
after(() => comfy.remove());
process.env.QUILLION_COMFY_ROOT = comfy.root;
const { page } = await browserCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

const press = (id: string) => page.locator(`${action(id)}:enabled`).click();

test('the model for pictures is chosen beside the one that answers, and the agent hears of it', async () => {
  await press('chat.model');
  await page.waitForSelector('[role="menuitemradio"][aria-checked="true"] ::-p-text(Stand In)');
  await press('shared-model-tab-image');
  const row = '[role="menuitemradio"] ::-p-text(ComfyUI 文生图)';
  await page.locator(row).click();
  await page.waitForSelector('.composer-model-popover', { hidden: true });
  // Opened a second time to see that the choice was kept. The list starts with the models that
  // answer, so the tab for pictures has to be pressed again.
  await press('chat.model');
  await press('shared-model-tab-image');
  await page.waitForSelector('[role="menuitemradio"][aria-checked="true"] ::-p-text(ComfyUI 文生图)');
  await page.keyboard.press('Escape');
  endpoint.play({ pieces: ['A cat it will be.'] });
  // One picture is made without asking the agent, wherever a ComfyUI is at work.
  await sayInChat(page, '生成两张猫的图片');
  await seenInChat(page, 'A cat it will be.');
  // The agent hears of the choice through the request itself, which carries a passage on the saved
  // default models.
  assert.match(JSON.stringify((await endpoint.request(1)).body), /已保存的默认模型设置/);
});

test('the chat gives its room to a preview, and comes back with it', async () => {
  const sea = media.picture('sea.png', 'color=blue:s=320x200');
  const input = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await input!.uploadFile(sea);
  await page.waitForSelector('.chat-composer .chat-chip');
  // Without a preview there is nothing to give room to, so the control must not exist yet.
  assert.equal(await page.$(action('agent.preview-chat.minimize')), null);
  endpoint.play({ pieces: ['Blue.'] });
  await sayInChat(page, ' what is it');
  await seenInChat(page, 'Blue.');
  // The picture in the sent message is a button that opens the preview.
  await page.locator('.chat-sent button').click();
  await press('agent.preview-chat.minimize');
  await page.waitForSelector('.agent-chat', { hidden: true });
  await press('agent.preview-chat.restore');
  await seenInChat(page, 'Blue.');
  // Put away a second time to try the other way back: closing the preview tab has to bring the
  // chat back without the restore control.
  await press('agent.preview-chat.minimize');
  await page.waitForSelector('.agent-chat', { hidden: true });
  await page.locator('.resource-preview-tab button:last-child').click();
  await seenInChat(page, 'Blue.');
});

test('behind the last control of the chat comes the menu of the application', async () => {
  await page.focus('.chat-composer-text');
  const isThere = () => page.$eval(action('shell.file'), (menu) => menu === document.activeElement);
  // Stops as soon as the menu has the focus, however many controls lie between. After twelve
  // presses it gives up, and the assertion below fails instead of the loop running on.
  for (let presses = 0; presses < 12 && !(await isThere()); presses += 1) await page.keyboard.press('Tab');
  assert.ok(await isThere());
  assert.equal(await page.$eval(action('shell.file'), (menu) => menu.ariaLabel), '打开应用菜单');
});

test('a message can name the editor that is open beside the chat', async () => {
  await press('canvas.add-node-menu');
  await press('canvas.add.plugin:3d-director-stage');
  await page.locator(action('canvas.plugin-node.open-launcher')).click();
  await page.waitForSelector('[data-plugin-editor-host][data-session-visible="true"]');
  // Types "@", reads the kinds on offer and takes the "@" away again, so that each try starts from
  // the same field. One look might come before the chat knows of the editor, which is why `until`
  // repeats it.
  const isNamed = async () => {
    await page.focus('.chat-composer-text');
    await page.keyboard.type('@');
    const kinds = await page
      .waitForSelector('.chat-mention')
      .then(() => page.$$eval('.chat-mention small', (found) => found.map((kind) => kind.textContent)));
    await page.keyboard.press('Backspace');
    return kinds.includes('编辑器');
  };
  await until(isNamed, 'the editor among what can be named');
});
