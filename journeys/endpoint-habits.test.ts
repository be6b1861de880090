// The same day with endpoints as people have them: in a conversation of forty messages a greeting, a card that is added and
// renamed, a question and a picture.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { LIVE_STATUSES } from '../config/contracts/agents/controller-runs.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { HABITS, type Habit, type HabitName } from '../stand-ins/chat-endpoint/habits.ts';
import {
  answerInChat,
  chooseInChat,
  chooseModelInChat,
  newestRun,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { chooseCloudModel, openCloudSetup } from './cloud-setup.ts';
import { takeShot } from './page-actions.ts';
import { changeCanvas, type EditAnswer, nodesOf, openedProject, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * The common Han characters. The page runs in English, so none may turn up in the chat.
 */
const CHINESE = /[\u4e00-\u9fff]/;
/**
 * The position in this list ties a habit to its conversation, its model and its card. `dayOf` has
 * letters for sixteen of them.
 */
const names = Object.keys(HABITS) as HabitName[];

const media = createTestMedia({ after });
const picture = readFileSync(media.picture('boat.png', 'color=red:s=64x64')).toString('base64');
/**
 * Whatever is asked, the answer is the same small red picture.
 */
const painter = await openTestProvider({ after }, (_, response) =>
  answerJson(response, { data: [{ b64_json: picture }] }),
);
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const setup = await openCloudSetup();
after(() => setup.close());
// The language is set before the start, so that the page comes up in English.
setup.environment.LC_MESSAGES = 'en_GB.UTF-8';
const page = await setup.start();
await chooseCloudModel(page, painter.baseUrl, 'image', 'openai-image', 'gpt-image-2');

/** No name is a part of another one. */
const dayOf = (index: number): string => `Day ${'abcdefghijklmnop'[index]}`;

/** Twenty words of a person, each with its answer. */
const messages = Array.from({ length: 40 }, (_, index) => ({
  id: `message_${index}`,
  role: index % 2 === 0 ? 'user' : 'assistant',
  text: index % 2 === 0 ? `What about boat ${index}?` : `It is ${index} metres long.`,
  createdAt: index,
}));
for (const [index, habit] of names.entries()) {
  const conversation = { id: `chat_${index}`, projectId: 'default', title: dayOf(index), messages };
  // A habit may bring settings of its own. They are spread last into `added`, so they win over the
  // common ones.
  const { settings }: Habit = HABITS[habit];
  const model = `model-${index}`;
  const provider = {
    id: model,
    label: model,
    kind: 'local-http',
    baseUrl: endpoint.baseUrl,
    models: [model],
  };
  // The revision is read from the opened project and sent along with the conversation, so the edit
  // names the state it was based on.
  await storeEdit(
    () => openedProject(page),
    ({ projectId, revision: expectedRevision }) =>
      page.evaluate(
        (stored) =>
          window.localBackend!.projectUpsertAgentConversation!(stored as never) as Promise<EditAnswer>,
        { projectId, conversation, expectedRevision },
      ),
  );
  const added = { ...provider, model, ...settings };
  await page.evaluate((given) => window.localBackend!.saveAgentProviderSettings!(given), added);
}
await openChat(page);

/** How the request ended that was made in these words. */
async function ended(said: string): Promise<string> {
  // The words are compared as well as the status, because right after sending the newest run may
  // still be the previous one, which has long ended.
  const isOver = async () => {
    const run = await newestRun(page);
    return run?.userText === said && !LIVE_STATUSES.includes(run.status);
  };
  await until(isOver, `the end of “${said}”`);
  return (await newestRun(page)).status;
}

/** Its title is changed to what the person answers. */
async function addCard(index: number, said: string): Promise<void> {
  const id = `card_${index}`;
  const node = { id, type: 'text', position: { x: 0, y: 0 }, title: 'Boat' };
  const rename = { op: 'updateNode', nodeId: id, data: { title: 'Ship' } };
  const question = { question: `What is it to be called (${index})?`, options: ['Ship', 'Raft'] };
  // The four replies are queued before the message is sent and are written for this order: add the
  // card, ask, rename, close with a sentence. The rename already says “Ship”, so the person has to
  // answer just that.
  endpoint.play(
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'edit'),
    toolCall('agent.question', question, 'ask'),
    toolCall('canvas.edit', { operations: [rename] }, 'edit'),
    { pieces: ['There is a ship now.'] },
  );
  await sayInChat(page, said);
  // The number in the question tells it from the questions of the other habits.
  await page.waitForSelector(`.chat-question ::-p-text(${question.question})`);
  await answerInChat(page, 'Ship');
  assert.equal(await ended(said), 'completed');
  assert.equal((await nodesOf(page)).find((each) => each.id === id)?.data.title, 'Ship');
}

for (const [index, habit] of names.entries()) {
  test(`an endpoint that ${habit} does a day's work`, async () => {
    endpoint.behave(habit);
    // The canvas is emptied first, so that the one node with an asset at the end is the picture of
    // this test.
    await changeCanvas(page, () => ({ nodes: [], edges: [] }));
    await chooseInChat(page, dayOf(index));
    // Message 39 is the last of the forty and, being odd, an answer. Once it is seen, the chosen
    // conversation is open.
    await seenInChat(page, 'It is 39 metres long.');
    await chooseModelInChat(page, `model-${index}`);
    endpoint.play({ pieces: [`Good morning, ${index}.`] });
    await sayInChat(page, 'Hello!');
    await seenInChat(page, `Good morning, ${index}.`);
    // The request for the greeting has to carry the older messages too, not just “Hello!”.
    assert.match(JSON.stringify(endpoint.requests.at(-1)!.body.messages), /It is 39 metres long/);

    const said = `Add card ${index} and ask for its title`;
    // Without tools no card can be added, so the run has to complete with a plain sentence
    // instead.
    if (habit === 'has no tools') {
      endpoint.play({ pieces: ['I can’t change the canvas: choose another model.'] });
      await sayInChat(page, said);
      assert.equal(await ended(said), 'completed');
    } else await addCard(index, said);

    const wish = `Draw a red boat beside pier ${'abcdefghijklmnop'[index]}`;
    // No reply is queued for this wish, yet it has to end with a picture on the canvas, also where
    // the endpoint has no tools.
    await sayInChat(page, wish);
    assert.equal(await ended(wish), 'completed');
    assert.equal((await nodesOf(page)).filter(({ data }) => data.assetId).length, 1);
    // This is the text of the whole chat, so notes and labels between the messages are checked
    // too.
    const shown = await page.$eval('.agent-chat', ({ textContent }) => textContent);
    await takeShot(page, `endpoint-${index}`);
    assert.doesNotMatch(shown, CHINESE);
  });
}
