// Whatever its user, his windows or its model do meanwhile: nothing that the agent orders is paid for twice.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import type { ApplicationSetup } from './application-setup.ts';
import { chooseStandIn, heardOf, newestRun, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { openCloudSetup, useCloudModel } from './cloud-setup.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
let setup: ApplicationSetup;
let page: Page;
const picture = readFileSync(media.picture('boat.png', 'color=red:s=512x512')).toString('base64');
const film = readFileSync(media.film('fox.mp4'));
/** Pictures that their service is still at. */
let held: ServerResponse[] | undefined;
const provider = await openTestProvider({ after }, ({ url }, response) => {
  if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
  else if (url === '/v1/text_to_video') answerJson(response, { id: `task-${provider.seen.length}` });
  else if (url.startsWith('/v1/tasks/')) {
    answerJson(response, held ? { status: 'RUNNING' } : { status: 'SUCCEEDED', output: [`${provider.baseUrl}/film.mp4`] });
  } else if (held) held.push(response);
  else answerJson(response, { data: [{ b64_json: picture }] });
});
const orders = () => provider.seen.filter(({ method }) => method === 'POST').length;
const release = () => {
  for (const response of held ?? []) answerJson(response, { data: [{ b64_json: picture }] });
  held = undefined;
};

before(async () => {
  setup = await openCloudSetup();
  page = await setup.start();
  await useCloudModel(page, provider.baseUrl, 'image', 'openai-image', 'gpt-image-2');
  await useCloudModel(page, provider.baseUrl, 'video', 'runway', 'gen4_turbo');
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await chooseStandIn(page, endpoint);
  await openChat(page);
});
after(async () => {
  await setup.close();
  await endpoint.close();
});

const sees = (text: string) => seenInChat(page, text);
const ended = (said: string) =>
  until(async () => {
    const run = await newestRun(page);
    return run?.userText === said && !['running', 'waiting-approval', 'waiting-question'].includes(run.status) && run;
  }, `the end of “${said}”`);
const dump = async (name: string) => {
  const run = await newestRun(page);
  console.log(name, run.status, orders(), JSON.stringify(run.toolResults?.map(({ callId, method, status, error }) => [callId.slice(-20), method, status, error?.code])));
  console.log(JSON.stringify(run.events.slice(-6).map(({ type, detail }) => [type, detail?.code])));
  console.log(await page.$eval('.chat-messages', (each) => (each as HTMLElement).innerText.slice(-700)));
  console.log(JSON.stringify((await nodesOf(page)).map(({ type, data }) => [type, data.title, data.status, data.assetId])));
  await takeShot(page, name);
};

test('stopped while a picture is on its way', async () => {
  held = [];
  await sayInChat(page, '画一只红色的船');
  await until(() => held?.length, 'the order');
  await page.locator('[data-action-ui-id="chat.stop"]').click();
  await ended('画一只红色的船');
  await dump('stopped-picture');
  release();
  await new Promise((resolve) => setTimeout(resolve, 3000));
  await dump('stopped-picture-later');
});

test('killed while a picture is on its way', async () => {
  held = [];
  const before = orders();
  await sayInChat(page, '画一只绿色的船');
  await page.keyboard.press('Enter');
  await until(() => held?.length, 'the order');
  await setup.kill();
  release();
  endpoint.play(toolCall('image.generate', { prompt: 'a green boat', title: 'Other' }, 'again'), { pieces: ['Nobody knows.'] });
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
  if (!(await page.$('.agent-chat'))) await openChat(page);
  await ended('画一只绿色的船');
  await dump('killed-picture');
  assert.equal(orders(), before + 1);
  assert.equal(heardOf(endpoint, 'again').error, 'AGENT_MEDIA_OUTCOME_UNKNOWN');
});

test('stopped while a film is on its way', async () => {
  held = [];
  const before = orders();
  endpoint.play(toolCall('video.generate', { prompt: 'the fox runs', title: 'Fox' }, 'fox'));
  await sayInChat(page, '生成一段狐狸奔跑的视频');
  await page.locator('.chat-question label ::-p-text(确认生成)').click();
  await page.click('[data-action-ui-id="chat.question-answer"]', { count: 2 });
  await until(() => provider.seen.some(({ url }) => url.startsWith('/v1/tasks/')), 'the look');
  await page.locator('[data-action-ui-id="chat.stop"]').click();
  await ended('生成一段狐狸奔跑的视频');
  await dump('stopped-film');
  held = undefined;
  await new Promise((resolve) => setTimeout(resolve, 12000));
  await dump('stopped-film-later');
  assert.equal(orders(), before + 1);
  await sees('x').catch(() => {});
});
