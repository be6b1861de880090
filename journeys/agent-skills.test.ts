// A request finds its skill: by name, by what it asks for, or by asking the user. Skills of the user's own stand in for those of a market.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { answerInChat, chooseStandIn, openChat, sayInChat, seenInChat } from './chat.ts';
import { takeShot } from './page-actions.ts';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page: first } = await browserCanvas({ after });
/**
 * Replaced by the last test when it opens the page anew; `answer` reads it at each call and so
 * follows.
 */
let page = first;
await chooseStandIn(page, endpoint);
await openChat(page);

// Each body holds a sentence with the skill's own name. Finding `Steps of koc-video` in a request
// tells which skill was handed to the model.
for (const name of ['video-deconstruct', 'koc-video', 'brand-ad', 'education-studio']) {
  const content = `---\nname: ${name}\ndescription: Made up for this test\n---\nSteps of ${name}.`;
  const files = [{ path: 'SKILL.md', dataBase64: Buffer.from(content).toString('base64') }];
  await setup.request('/api/skills/import', { name, files });
}

/** What belongs to the newest message only. */
const told = () => {
  // Looks at the latest request and there at the last system message. Earlier ones may belong to
  // older messages of the same conversation and name other skills.
  const messages: { role: string; content: string }[] = endpoint.requests.at(-1)!.body.messages;
  return messages.findLast(({ role }) => role === 'system')!.content;
};
const lastRun = async () => {
  const found = await setup.request('/api/agent/runs?projectId=default&kind=agent-controller');
  return (found as AgentControllerRun[])[0];
};
/**
 * The event that records how the skill was chosen. Undefined if there is no run yet or none was
 * resolved.
 */
const decision = async () =>
  (await lastRun())?.events.find(({ type }) => type === 'creative-skill.resolved')?.detail;
const answer = (text: string) => answerInChat(page, text);

test('the skill that is named takes the request, also beside the word for a workflow', async () => {
  endpoint.play({ pieces: ['拆解好了。'] });
  // 工作流 is the word for a workflow and could lead elsewhere; the name after the `$` has to win.
  await sayInChat(page, '$video-deconstruct 工作流');
  await seenInChat(page, '拆解好了。');
  assert.match(told(), /Steps of video-deconstruct/);
  // Compares only the fields named here, so the event may carry more.
  assert.partialDeepStrictEqual(await decision(), {
    status: 'selected',
    skillId: 'video-deconstruct',
    reason: 'explicit-command',
  });
});

test('where two skills claim a request the user says which one it is', async () => {
  const asked = endpoint.requests.length;
  await sayInChat(page, '做一条开箱视频，官方品牌要用');
  await page.waitForSelector('.chat-question ::-p-text(品牌广告)');
  await takeShot(page, 'skill-question');
  // The question comes from the application and not from the model: no request has gone out when
  // it is shown.
  assert.equal(endpoint.requests.length, asked);
  endpoint.play({ pieces: ['开箱脚本写好了。'] });
  await answer('达人种草视频');
  await seenInChat(page, '开箱脚本写好了。');
  assert.match(told(), /Steps of koc-video/);
  assert.doesNotMatch(told(), /Steps of brand-ad/);
});

test('a skill that is switched off is never replaced, and can be switched on again', async () => {
  // Switched off, the skill still fits both requests below. The user is asked each time, first
  // declining any skill and then choosing this one.
  await setup.request('/api/skills/education-studio/toggle', { enabled: false });
  endpoint.play({ pieces: ['没有用 Skill。'] });
  await sayInChat(page, '制作一节地理课程');
  await answer('不使用 Skill');
  await seenInChat(page, '没有用 Skill。');
  assert.doesNotMatch(told(), /Steps of/);
  endpoint.play({ pieces: ['课程好了。'] });
  await sayInChat(page, '制作一节历史课程');
  await answer('教学演示');
  await seenInChat(page, '课程好了。');
  assert.match(told(), /Steps of education-studio/);
  const { skills } = (await setup.request('/api/skills')) as { skills: { name: string; enabled: boolean }[] };
  // Choosing the skill in the chat has switched it on for good, not just for that request; the
  // server's list says so.
  assert.equal(skills.find(({ name }) => name === 'education-studio')?.enabled, true);
});

test('what it asks before it begins waits over a restart, too', async () => {
  const asked = endpoint.requests.length;
  await sayInChat(page, '做一条开箱视频，官方品牌要用它');
  await page.waitForSelector('.chat-question ::-p-text(品牌广告)');
  // Closed while the question is open and before the model has heard anything, so the request
  // itself must survive, not only a run in progress.
  await page.close();
  page = await setup.open();
  await openChat(page);
  endpoint.play({ pieces: ['这一条也写好了。'] });
  await answer('达人种草视频');
  await seenInChat(page, '这一条也写好了。');
  assert.match(told(), /Steps of koc-video/);
  // One request for the whole of it: neither the question nor the reopening has cost another.
  assert.equal(endpoint.requests.length, asked + 1);
});
