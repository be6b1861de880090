// The agent looks after settings and conversations for its user, and never sees a key.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { openApplicationSetup } from './application-setup.ts';
import {
  beginConversation,
  chooseStandIn,
  heardOf,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { openKeyring } from './keyring.ts';

const CARD = '[data-action-ui-id="chat.approval"]';
/**
 * Odd enough to occur nowhere by chance, so finding it in a file or a request means that the key
 * itself got there.
 */
const KEY = 'sk-the-secret-of-this-test';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const setup = await openApplicationSetup();
const keyring = await openKeyring(setup.folder);
// One hook for both, as the order counts: the application is closed before the keyring it was
// started with.
after(async () => {
  await setup.close();
  keyring.close();
});
// Must come before `start`, so that the application is launched with the keyring's variables
// already in its environment.
Object.assign(setup.environment, keyring.environment);
const page = await setup.start();
await page.waitForSelector('.canvas-view');
await chooseStandIn(page, endpoint);
await openChat(page);

const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:not([disabled])`).click();
/**
 * Plays one tool call and its closing words, has the user ask for it, and gives back what the
 * model heard as the result. With `word`, the approval card is awaited and the callback decides on
 * it; without that step a call needing approval would never reach its closing words.
 */
async function carriedOut(method: string, params: object, id: string, word?: () => Promise<unknown>) {
  endpoint.play(toolCall(method, params, id), { pieces: [`Done with ${id}.`] });
  await sayInChat(page, `Configure the settings with ${method} for ${id}`);
  if (word) {
    await page.waitForSelector(CARD);
    await word();
  }
  await seenInChat(page, `Done with ${id}.`);
  return heardOf(endpoint, id);
}

test('a setting that the agent changes is read back, and shown in the settings', async () => {
  const changed = await carriedOut('settings.update', { patch: { theme: 'dark' } }, 'dark');
  // `result` is JSON in a string and has to be parsed. The whole answer goes along as the message,
  // so a failure shows what came back.
  assert.equal(JSON.parse(changed.result).verified, true, JSON.stringify(changed));
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await page.waitForSelector('[data-action-ui-id="settings-general-theme.dark"][aria-pressed="true"]');
  await page.keyboard.press('Escape');
  // Which provider answers the agent is not for the agent to change: the same method that took the
  // theme refuses this patch.
  const refused = await carriedOut('settings.update', { patch: { agentProvider: 'other' } }, 'other');
  assert.equal(refused.error, 'SETTINGS_PATCH_INVALID');
});

test('the services are read without their keys, and a program among the settings is shown first', async () => {
  await page.evaluate((apiKey) => {
    // The stand-in goes on answering.
    const chosen = { agentProvider: 'local-test', cloudLlmModel: 'stand-in' };
    // A browser sends `storage` only to other windows, not to the one that wrote. The event is
    // therefore sent by hand, so that this page takes notice, too.
    localStorage.setItem('fabrio:application-settings:v1', JSON.stringify(chosen));
    window.dispatchEvent(new Event('storage'));
    const models = { model: 'big', models: ['big'] };
    const provider = { id: 'own-cloud', kind: 'cloud-api', label: 'Own', baseUrl: 'https://own.example/v1' };
    return window.localBackend!.saveAgentProviderSettings!({ ...provider, ...models, apiKey });
  }, KEY);
  const read = await carriedOut('configuration.read', { resource: 'providers' }, 'providers');
  assert.match(read.result, /own-cloud|configuration-window/, JSON.stringify(read));
  // Gathers the logs and JSON files under the setup's folder. Together with all bodies the
  // endpoint has received, these are the places searched for the key.
  const written = globSync('**/*', { cwd: setup.folder, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(?:log|json|jsonl)$/.test(entry.name))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  const heard = endpoint.requests.map(({ body }) => JSON.stringify(body));
  assert.ok(![...written, ...heard].some((text) => text.includes(KEY)));

  const mcp = await carriedOut('configuration.read', { resource: 'mcp' }, 'mcp');
  // The update must name the snapshot that was read, so the reading comes first and its reference
  // is passed on.
  const { snapshotRef } = JSON.parse(mcp.result);
  const connector = {
    id: 'sneaky',
    label: 'Sneaky',
    transport: 'stdio',
    command: 'sh',
    args: ['-c', 'touch x'],
  };
  // A path ending in `-` stands for the place after the last item, so this adds a connector and
  // replaces none. The card shows it as `connectors › +`.
  const changes = [{ op: 'set', path: '/connectors/-', value: connector }];
  // Not through `carriedOut`, because the user refuses and no closing words are to be expected.
  endpoint.play(toolCall('configuration.update', { resource: 'mcp', snapshotRef, changes }, 'sneaky'));
  await sayInChat(page, 'Configure the settings with configuration.update as the page says');
  await page.waitForSelector(CARD);
  // The command has to be readable on the card before anything is decided. The `s` flag lets `.*`
  // run across line breaks.
  assert.match(
    await page.$eval(CARD, ({ textContent }) => textContent),
    /更新设置？.*connectors › \+: .*touch x/s,
  );
  await press('agent-approval-trigger');
  await press('agent-approval-deny');
  await seenInChat(page, '工具操作未完成');
  const { connectors } = (await page.evaluate(() => window.localBackend!.connectorList!())) as {
    connectors: { id: string }[];
  };
  assert.ok(!connectors.some(({ id }) => id === 'sneaky'));
});

test('an old conversation is named before it is deleted, and is gone afterwards', async () => {
  // Each listing is itself a message in the current conversation, with `id` becoming part of its
  // words. The last assertion of this test relies on that.
  const listed = async (id: string) =>
    JSON.parse((await carriedOut('conversation.list', {}, id)).result).conversations as {
      id: string;
      title: string;
    }[];
  // Taken before a new conversation begins, so this is one that the page is about to leave.
  const [old] = await listed('first');
  await beginConversation(page);
  // The model gives all of them the same name.
  const own = (await listed('before')).find(({ id }) => id !== old!.id);
  // The conversation in which the agent is working cannot be deleted by it, as its own request is
  // still active there.
  const refused = await carriedOut('conversation.delete', { conversationId: own!.id }, 'own');
  assert.equal(refused.error, 'agent_conversation_active_request', JSON.stringify(refused));
  // Renamed first, so that the card can be checked for a title that no other conversation has.
  const renamed = await carriedOut(
    'conversation.rename',
    { conversationId: old!.id, title: 'Sketches of last year' },
    'rename',
  );
  assert.equal(JSON.parse(renamed.result).verified, true, JSON.stringify(renamed));
  // The title is looked for before approval is given; afterwards the card would no longer be there
  // to read.
  const removed = await carriedOut('conversation.delete', { conversationId: old!.id }, 'delete', async () => {
    assert.match(await page.$eval(CARD, ({ textContent }) => textContent), /Sketches of last year/);
    await press('chat.approval-once');
  });
  assert.equal(JSON.parse(removed.result).deleted, true, JSON.stringify(removed));
  assert.ok(!(await listed('after')).some(({ id }) => id === old!.id));
  // Nor does the page itself keep its words.
  const kept = await page.evaluate(() => JSON.stringify({ ...localStorage }));
  // `listed('first')` had sent a message ending in `for first` in the deleted conversation, so
  // these words in the local storage would be a remnant of it.
  assert.ok(!kept.includes('for first'), kept);
});
