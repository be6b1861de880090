// Opens the workspace with a conversation whose last request was cut off, until the way on is offered: with few requests stored
// before it, and with many.
import type { Page } from 'puppeteer-core';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { openBrowserSetup } from '../journeys/browser-setup.ts';
import { chooseStandIn, openChat, sayInChat, toolCall } from '../journeys/chat.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';

/**
 * Builds up a conversation in a fresh setup, with one request cut off at its start, one at its end
 * and finished ones stored between them. It then opens the workspace again and again and takes the
 * time until the button of the error can be pressed. This is done for each of the two sizes, and
 * the last line compares their medians.
 */
const VISITS = 9;
const SIZES = [5, 500] as const;
const WAY_ON = '.agent-chat > .assistant-error button:enabled';

/**
 * Reads the newest stored run of the project; fill needs its threadKey to add to the same
 * conversation.
 */
const newestOf = (page: Page) =>
  page.evaluate(async () => {
    const query = { projectId: 'default', kind: 'agent-controller', limit: 1 };
    return ((await window.localBackend!.projectAgentRuns!(query)) as AgentControllerRun[])[0]!;
  });

/** Stores requests of the same conversation that have ended. */
const fill = (page: Page, { threadKey }: AgentControllerRun, count: number) =>
  page.evaluate(
    async (thread, most) => {
      // Every request is stored as two checkpoints, awaited in order. The first expects sequence 0
      // and brings 1 with the status running, the second expects 1 and brings 2 with the status
      // completed.
      for (let number = 1; number <= most; number += 1) {
        const state = {
          kind: 'agent-controller',
          requestId: `earlier-${number}`,
          projectId: 'default',
          threadKey: thread,
          provider: 'local-test',
          userText: 'Go',
          stage: 'executor',
        };
        for (const [at, type] of ['run.started', 'run.completed'].entries()) {
          const sequence = at + 1;
          await window.localBackend!.projectCheckpointAgentController!({
            projectId: 'default',
            expectedSequence: at,
            run: {
              checkpointFormat: 'agent-controller-delta.v1',
              state: { ...state, status: at ? 'completed' : 'running', sequence },
              event: { sequence, at: sequence, type, stage: 'executor' },
              toolResultsFrom: 0,
              toolResults: [],
            },
          } as never);
        }
      }
    },
    threadKey,
    count,
  );

async function measure(count: number): Promise<number> {
  const endpoint = await startChatEndpoint();
  const setup = await openBrowserSetup();
  try {
    let page = await setup.open();
    await chooseStandIn(page, endpoint);
    await openChat(page);
    // Prepares the answer before the message is sent: a tool call that adds a card, then a text
    // that breaks off. Waiting for the button makes sure that the request has come to its stop
    // before anything else is done.
    const cutOff = async (id: string) => {
      const node = { id, type: 'text', position: { x: 0, y: 0 }, title: id };
      endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, id), {
        pieces: ['It is ', { wait: 200 }, { cut: true }],
      });
      await sayInChat(page, `Add a card ${id}`);
      await page.waitForSelector(WAY_ON);
    };
    await cutOff('first');
    // The two requests cut off count as well, so a size of 5 stores three between them. This has
    // to follow the first one, which brings the conversation into being.
    await fill(page, await newestOf(page), count - 2);
    // Comes after the filling, so that the newest request is one that was cut off.
    await cutOff('last');
    const times: number[] = [];
    // Ten visits are made and the first is not kept, which leaves nine with index 4 in the middle.
    for (let visit = 0; visit <= VISITS; visit += 1) {
      await page.close();
      page = await setup.open();
      if (!(await page.$('.agent-chat'))) await openChat(page);
      await page.waitForSelector(WAY_ON);
      // The clock of a page starts with its navigation, so the reading itself is the time from
      // opening to the button.
      if (visit > 0) times.push(await page.evaluate(() => performance.now()));
    }
    return times.sort((one, other) => one - other)[VISITS >> 1]!;
  } finally {
    await setup.close();
    await endpoint.close();
  }
}

/**
 * The sizes are measured one after the other, so they do not compete for the processor.
 */
const [few, many] = [await measure(SIZES[0]), await measure(SIZES[1])];
console.log(`until the way on is offered: ${few.toFixed(0)} ms with ${SIZES[0]} requests`);
console.log(`${many.toFixed(0)} ms with ${SIZES[1]}, ${(many / few).toFixed(2)} × as long`);
