// The same morning with endpoints as people have them: a greeting, a card that is added and renamed, and a question.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { LIVE_STATUSES } from '../config/contracts/agents/controller-runs.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import type { HabitName } from '../stand-ins/chat-endpoint/habits.ts';
import { applicationCanvas } from './canvas-page.ts';
import {
  answerInChat,
  beginConversation,
  chooseStandIn,
  newestRun,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

/** All habits are met by turns with the server alone; these reach furthest into a request. */
const NAMES: readonly HabitName[] = [
  'counts its calls anew in each reply',
  'thinks in its text',
  'wants roles to alternate',
];

/** How the request ended that was made in these words. */
async function ended(said: string): Promise<string> {
  const isOver = async () => {
    const run = await newestRun(page);
    return run?.userText === said && !LIVE_STATUSES.includes(run.status);
  };
  await until(isOver, `the end of “${said}”`);
  return (await newestRun(page)).status;
}

for (const [index, habit] of NAMES.entries()) {
  test(`an endpoint that ${habit} does a morning's work`, async () => {
    endpoint.behave(habit);
    await beginConversation(page);
    endpoint.play({ pieces: [`Good morning, ${index}.`] });
    await sayInChat(page, 'Hello!');
    await seenInChat(page, `Good morning, ${index}.`);
    const id = `card_${index}`;
    const node = { id, type: 'text', position: { x: 0, y: index * 300 }, title: 'Boat' };
    const rename = { op: 'updateNode', nodeId: id, data: { title: 'Ship' } };
    endpoint.play(
      toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'edit'),
      toolCall(
        'agent.question',
        { question: `What is it to be called (${index})?`, options: ['Ship', 'Raft'] },
        'ask',
      ),
      toolCall('canvas.edit', { operations: [rename] }, 'edit'),
      { pieces: ['There is a ship now.'] },
    );
    const said = `Add a card for boat ${index}, and ask me for its title`;
    await sayInChat(page, said);
    await seenInChat(page, `What is it to be called (${index})?`);
    await answerInChat(page, 'Ship');
    assert.equal(await ended(said), 'completed');
    assert.equal((await nodesOf(page)).find((each) => each.id === id)?.data.title, 'Ship');
  });
}
