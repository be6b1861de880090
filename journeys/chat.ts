// The conversation beside the canvas, as a person holds it.
import type { Page } from 'puppeteer-core';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import {
  type ChatAnswer,
  type ChatEndpoint,
  startChatEndpoint,
} from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas, type Hooks } from './canvas-page.ts';
import { until } from './until.ts';

/** It takes no words while another conversation that was chosen is on its way. */
const FIELD = '.chat-composer:not([inert]) .chat-composer-text';

/** The application, with an endpoint on this machine that plays the model. */
export async function applicationWithModel(hooks: Hooks) {
  const endpoint = await startChatEndpoint();
  hooks.after(async () => endpoint.close());
  const { setup, page } = await applicationCanvas(hooks);
  await chooseStandIn(page, endpoint);
  return { endpoint, setup, page };
}

const CHAT_TOGGLE = '[data-action-ui-id="shell.workspace.toggle-conversation"]';

/** Where it was open before, it is open again. */
export async function openChat(page: Page): Promise<void> {
  const toggle = await page.waitForSelector(CHAT_TOGGLE);
  if ((await toggle!.evaluate((button) => button.ariaPressed)) !== 'true') await toggle!.click();
  await page.waitForSelector(FIELD);
}

export async function sayInChat(page: Page, text: string): Promise<void> {
  await page.waitForSelector('[data-action-ui-id="chat.send"]');
  // Another conversation may be taking its place.
  await page.locator(FIELD).click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

/** While an answer is under way. */
export async function addInChat(page: Page, text: string): Promise<void> {
  await page.locator(FIELD).click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

/** For the answer that is under way, before anything that waits. */
export async function addAtOnceInChat(page: Page, text: string): Promise<void> {
  await page.locator(FIELD).click();
  await page.keyboard.type(text);
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
}

/** Who answers from then on. */
export async function chooseModelInChat(page: Page, label: string): Promise<void> {
  await page.locator('[data-action-ui-id="chat.model"]:enabled').click();
  await page.locator(`[role^="menuitem"] ::-p-text(${label})`).click();
}

/** Another conversation by its title, or one of the things that can be done with this one. */
export async function chooseInChat(page: Page, entry: string): Promise<void> {
  await page.locator('[data-action-ui-id="chat.threads"]').click();
  await page.locator(`[role="menu"] ::-p-text(${entry})`).click();
}

/** Nothing of what was said before is in sight of it. */
export async function beginConversation(page: Page): Promise<void> {
  await chooseInChat(page, '新建对话');
  await page.waitForSelector('.agent-chat ::-p-text(说出你想做的)');
}

/** Waits until the project has what is seen: it gets it a moment later. */
export const isSaidInProject = (page: Page, text: string): Promise<unknown> =>
  until(
    () =>
      page.evaluate(async (words) => {
        const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
        const all = await window.localBackend!.projectAgentConversations!({ projectId });
        return JSON.stringify(all).includes(words);
      }, text),
    `“${text}” in the project`,
  );

export const seenInChat = (page: Page, text: string) =>
  page.waitForSelector(`.chat-messages ::-p-text(${text})`);

/** Takes one of the answers that are offered to a question. */
export async function answerInChat(page: Page, text: string): Promise<void> {
  await page.locator(`.chat-question label ::-p-text(${text})`).click();
  await page.locator('[data-action-ui-id="chat.question-answer"]:enabled').click();
}

/** Has the endpoint answer in the conversations. */
export const chooseStandIn = (page: Page, endpoint: ChatEndpoint): Promise<void> =>
  saveStandIn(page, endpoint, { id: 'local-test', label: 'Test', model: 'stand-in' });

/** The endpoint once more, as another model that one can go on with. */
export const addOtherModel = (page: Page, endpoint: ChatEndpoint): Promise<void> =>
  saveStandIn(page, endpoint, { id: 'other-test', label: 'Other', model: 'other-model' });

async function saveStandIn(
  page: Page,
  { baseUrl }: ChatEndpoint,
  named: { id: string; label: string; model: string },
): Promise<void> {
  const provider = { ...named, kind: 'local-http', baseUrl, models: [named.model] };
  await page.evaluate((given) => window.localBackend!.saveAgentProviderSettings!(given), provider);
}

/** Of the requests that agents have worked on, as the project has it. */
export async function newestRun(page: Page): Promise<AgentControllerRun> {
  const query = { projectId: 'default', kind: 'agent-controller', limit: 1 };
  const runs = await page.evaluate((given) => window.localBackend!.projectAgentRuns!(given), query);
  return (runs as AgentControllerRun[])[0]!;
}

/** Whether it is what the model has called by this id. */
export const isCalled =
  (id: string) =>
  ({ callId }: { callId: string }): boolean =>
    callId.startsWith(`${id}_`);

/** An answer that asks for one action. */
export const toolCall = (method: string, params: object, id: string): ChatAnswer => ({
  pieces: [{ call: { id, name: providerToolName(method), arguments: JSON.stringify(params) } }],
  finish: 'tool_calls',
});

/** What someone who checks the work says of it. */
export function verdict(members: object): ChatAnswer {
  const usual = { kind: 'final', outcome: 'completed', verified: true, text: 'Done.', evidenceIndexes: [0] };
  return { pieces: [JSON.stringify({ ...usual, acknowledgedFailureIndexes: [], ...members })] };
}

/** What the model got to read about a call. */
export function heardOf({ requests }: ChatEndpoint, callId: string) {
  const messages = requests.flatMap(({ body }) => body.messages);
  const found = messages.findLast(({ tool_call_id: id }: { tool_call_id?: string }) => id === callId);
  const heard = JSON.parse(found.content);
  if (typeof heard.result === 'object') heard.result = JSON.stringify(heard.result);
  // A request that is checked says it in one member.
  const { code, message } = Object(heard.error);
  return code ? { ...heard, error: code, errorCode: code, errorMessage: message } : heard;
}
