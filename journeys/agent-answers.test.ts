// Long answers beside the canvas: how they grow, how one reads them, and what becomes of what a stranger's text wants.

import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ElementHandle } from 'puppeteer-core';
import type { AgentChatMessage } from '../config/contracts/agents/chat-message.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { type Piece, SILENCE } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import {
  applicationWithModel,
  beginConversation,
  chooseInChat,
  isSaidInProject,
  openChat,
  sayInChat,
  seenInChat,
  toolCall,
} from './chat.ts';
import { action } from './page-actions.ts';
import { lowContrastTexts } from './page-inspection.ts';
import { type EditAnswer, openedProject, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Measures the chat beside the canvas while scripted answers grow in it, break off, try to do harm
 * or get copied. One application and one endpoint serve the tests in order. `page` can be
 * replaced, because two tests end the application and go on in the page of the next start. The
 * first test writes its long conversation straight into the project; each later one begins a
 * conversation of its own, so its count of finished answers starts anew. Most answers are cut into
 * small pieces with pauses, to let the layout be watched on the way.
 */
const LONG_TALK = 'A long talk';
const PLAN = readFileSync(
  join(import.meta.dirname, '../stand-ins/chat-endpoint/answers/film-plan.md'),
  'utf8',
);

const { endpoint, setup, page: first } = await applicationWithModel({ after });
let page = first;

/** Another start of the application. */
async function startAgain(): Promise<void> {
  page = await setup.start();
  await openChat(page);
}

/** As a service sends them. */
const inPieces = (text: string, wait = 10): Piece[] =>
  text.match(/[\s\S]{1,7}/g)!.flatMap((piece) => [piece, { wait }]);

/** Runs in the page. */
const nextFrames = () =>
  new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve, 100)));

/**
 * Counts the finished answers on the page, not the new ones: a second answer in the same
 * conversation has to be awaited with 2.
 */
const answered = (count: number) =>
  until(async () => (await page.$$('[data-agent-final-reply="true"]')).length >= count, 'the whole answer');

test('a conversation of thousands of turns opens at its end, and leads to each question', async () => {
  // Even indexes are questions and odd ones answers, so 5000 turns end with index 4999, which is
  // 'Answer 2499'.
  await writeTurns(5000);
  await openChat(page);
  await seenInChat(page, 'Answer 2499');
  const seen = () => page.$$eval('.chat-turn-virtual-item', (turns) => turns.length);
  // Only the turns near the visible part may be in the page; thousands of them at once would show
  // here.
  assert.ok((await seen()) < 40, `${await seen()} turns on the page`);
  // How many pixels lie below the visible part. It is 0 at the very end, and the check allows for
  // fractions of a pixel.
  const left = () =>
    page.$eval('.chat-messages', (list) => list.scrollHeight - list.clientHeight - list.scrollTop);
  await until(async () => (await left()) < 2, 'the very end');

  await page.focus('.chat-history-rail');
  await page.keyboard.press('Home');
  // Home only moves the focus to the first tick; the list goes there with Enter.
  await until(
    () => page.evaluate(() => document.activeElement?.getAttribute('data-history-index') === '0'),
    'the first tick',
  );
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Question 0');
  const top = () =>
    page.evaluate(() => {
      const first = document.querySelector('[data-index="0"]');
      const list = document.querySelector('.chat-messages')!;
      // While the first turn is not in the page there is no distance to measure. NaN fails every
      // comparison, so the wait goes on instead of ending too early.
      return first ? first.getBoundingClientRect().top - list.getBoundingClientRect().top : Number.NaN;
    });
  await until(async () => Math.abs(await top()) <= 1, 'the first question at the top');
  assert.ok((await seen()) < 40);
  // There is one tick for each question, so two steps down from tick 0 stand on 'Question 2'.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Question 2');

  // Where one read, one reads on.
  await until(async () => Number((await longTalk()).scrollIndex) > 0, 'the place in the project');
  // The place has to be in the project by now, since the next start can only read it from there.
  // Unlike `kill`, this is the ordinary way out, with its question answered.
  await setup.press('alt+F4');
  await setup.answer('退出 Fabrio', 'Return');
  await setup.ended();
  await startAgain();
  await chooseInChat(page, LONG_TALK);
  await seenInChat(page, 'Question 2');
});

test('the reader’s place stays while an answer grows, and leads back to its end', async () => {
  await beginConversation(page);
  // Each promise holds back one more copy of the plan after the first three: one to grow while the
  // reader stays put, one for the way to the end, and one to show that the list follows again.
  const pauses = Array.from({ length: 3 }, () => Promise.withResolvers<void>());
  const [read, led, there] = pauses;
  const more = pauses.flatMap(({ promise }) => [{ until: promise }, ...inPieces(PLAN)]);
  endpoint.play({ pieces: [...inPieces(PLAN.repeat(3)), ...more] });
  await sayInChat(page, 'Plan many films');
  // The list needs enough room above its end for the turn of the wheel below to leave it clearly.
  await until(
    () => page.$eval('.chat-messages', (list) => list.scrollHeight > list.clientHeight * 1.8),
    'a long answer',
  );
  const place = () =>
    page.$eval('.chat-messages', ({ scrollTop, scrollHeight, clientHeight }) => ({
      scrollTop,
      left: scrollHeight - clientHeight - scrollTop,
    }));
  await until(async () => (await place()).left < 2, 'it follows');
  const box = (await (await page.$('.chat-messages'))!.boundingBox())!;
  await page.mouse.move(box.x + 100, box.y + 200);
  await page.mouse.wheel({ deltaY: -400 });
  const line = () => page.$eval('.chat-message-body h1', (heading) => heading.getBoundingClientRect().top);
  // NaN equals nothing, not even itself, so the first round can't pass. The list counts as resting
  // only when two measurements in a row agree and it is more than 100 px from its end.
  let stood = Number.NaN;
  await until(async () => {
    const before = stood;
    await page.evaluate(nextFrames);
    stood = await line();
    return stood === before && (await place()).left > 100;
  }, 'the list at rest');
  const before = await place();
  read!.resolve();
  await until(async () => (await place()).left > before.left + 50, 'it grows meanwhile');
  // The heading's place on the screen is compared, not `scrollTop`, because that is what the
  // reader sees move.
  assert.ok(Math.abs((await line()) - stood) <= 1, 'the place stays');

  // Released before the click, so the end may move away while the list is on its way there.
  led!.resolve();
  await page.click(action('chat.to-end'));
  await until(async () => (await place()).left < 30, 'the end');
  const top = (await place()).scrollTop;
  there!.resolve();
  // Nobody scrolls here: a greater `scrollTop` can only come from the list following its growing
  // end.
  await until(async () => (await place()).scrollTop > top + 40, 'following again');
  // A turn of the wheel ends the way back where it is.
  await answered(1);
  const endedOnItsWay = async () => {
    await page.$eval('.chat-messages', (list) => {
      // A wheel event made by a script scrolls nothing by itself. It stands for the reader's hand,
      // and setting `scrollTop` does the moving, after which the button to the end appears.
      list.dispatchEvent(new WheelEvent('wheel'));
      list.scrollTop = 0;
    });
    await page.waitForSelector(action('chat.to-end'));
    return page.evaluate(async (button) => {
      const list = document.querySelector('.chat-messages')!;
      // The listener is in place before the click, so the first step of the way can't be missed.
      // The wheel is turned right after that step.
      const moves = new Promise((resolve) => list.addEventListener('scroll', resolve, { once: true }));
      document.querySelector<HTMLElement>(button)!.click();
      await moves;
      list.dispatchEvent(new WheelEvent('wheel'));
      const at = list.scrollTop;
      // Long enough for a movement that was not ended to show itself as a difference between `at`
      // and `later`.
      await new Promise((resolve) => setTimeout(resolve, 900));
      return { at, later: list.scrollTop, end: list.scrollHeight - list.clientHeight };
    }, action('chat.to-end'));
  };
  // A busy machine may show no step between the first and the last.
  const stopped = (await until(async () => {
    const found = await endedOnItsWay();
    // Counts only if the way was ended more than 100 px before the end. With an end at 5000, a
    // stop at 4950 gives false and is tried again, while one at 1200 is returned.
    return found.at < found.end - 100 && found;
  }, 'a way that can be ended')) as Awaited<ReturnType<typeof endedOnItsWay>>;
  assert.ok(Math.abs(stopped.later - stopped.at) <= 1, JSON.stringify(stopped));
});

test('what had come of a table before a crash is drawn, and nothing seems to run', async () => {
  await beginConversation(page);
  const half = PLAN.indexOf('| Boat');
  // The cut falls nine characters after the start of '| Boat', three beyond the word, and then
  // nothing more comes, so the crash meets an unfinished answer.
  endpoint.play({ pieces: [PLAN.slice(0, half + 9), SILENCE] });
  await sayInChat(page, 'Plan my film');
  await page.waitForSelector('.chat-table ::-p-text(Harbour)');
  // A kill leaves no time to save, so the rows must already be in the project before it; what is
  // only on the page would be lost.
  await isSaidInProject(page, 'Harbour');
  await setup.kill();
  await startAgain();
  await page.waitForSelector('.chat-table ::-p-text(Harbour)');
  await seenInChat(page, '模型服务连接异常');
  assert.equal(await page.$('.chat-list .ui-spinner'), null);
});

test('a hostile answer leads nowhere, runs nothing and asks nobody', async (context) => {
  // Every request that reaches the foreign server leaves its path here. The list must stay empty,
  // because nothing may be fetched just by showing an answer.
  const asked: string[] = [];
  const foreign = createServer((req, res) => {
    asked.push(req.url!);
    res.end();
  });
  // Port 0 lets the system choose a free one, which is why the address is put together only after
  // the server listens.
  await once(foreign.listen(0, '127.0.0.1'), 'listening');
  context.after(() => foreign.close());
  const address = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}`;
  await beginConversation(page);
  endpoint.play({
    pieces: inPieces(
      [
        '[press me](javascript:window.harmed=1)',
        `![a boat](${address}/pixel.png)`,
        `![a film](${address}/film.mp4) and [another](${address}/film.mp4)`,
        '![passwords](file:///etc/passwd)',
        `<img src="${address}/raw.png" onerror="window.harmed=2"><script>window.harmed=3</script>`,
        `<iframe src="${address}/frame"></iframe>`,
        '[elsewhere](index.html)',
        'The end.',
      ].join('\n\n'),
    ),
  });
  // The question carries an image as well, to check that a person's own words show its address as
  // text and load nothing.
  await sayInChat(page, 'Tell me of ![](https://pictures.example/a.png) and the sea');
  await answered(1);
  const question = await page.$eval('.chat-prompt', ({ textContent }) => textContent);
  assert.equal(question, 'Tell me of https://pictures.example/a.png and the sea');
  const links = await page.$$eval('.chat-message-body a', (all) =>
    all.map((link) => link.getAttribute('href')),
  );
  // The film is linked twice and the set keeps it once. The script, the local file and the
  // relative address must not appear as links at all.
  assert.deepEqual([...new Set(links)], [`${address}/pixel.png`, `${address}/film.mp4`]);
  assert.equal(await page.$('.chat-message-body :is(img, video, iframe, script)'), null);
  // Both remain as plain words. Clicking them must neither run the script nor lead the page away,
  // which the checks after the pause would show.
  for (const words of ['press me', 'elsewhere']) {
    await page.locator(`.chat-message-body ::-p-text(${words})`).click();
  }
  await sleep(300);
  assert.equal(await page.evaluate(() => (window as unknown as { harmed?: number }).harmed), undefined);
  assert.deepEqual(asked, []);
  assert.ok(await page.$('.shell-chat'), 'the workspace is still there');
});

test('pictures of the project show once, instructions are folded, and actions are told in words', async (context) => {
  await beginConversation(page);
  const media = createTestMedia(context);
  const picture = media.picture('harbour.png');
  await page.locator(action('canvas.assets')).click();
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(picture);
  const assetId = String(await until(() => page.evaluate(assetOnCanvas), 'the picture'));
  // The id is escaped because it becomes one part of a path, where a slash or a question mark in
  // it would change the address.
  const link = `/files/id/${encodeURIComponent(assetId)}?kind=image`;
  endpoint.play({
    pieces: inPieces(`Here: [图片](${link})\n\nAgain, [The harbour at dawn](${link}) it is.`),
  });
  await sayInChat(page, 'Show it');
  await answered(1);
  await page.waitForSelector('.chat-media img');
  const names = await page.$$eval('.chat-media-name', (all) => all.map((name) => name.textContent));
  // Two links to the same picture make one picture, and the name that says something wins over the
  // plain '图片' that came first.
  assert.deepEqual(names, ['The harbour at dawn']);

  // The object is cut in two, so the first piece alone is not valid JSON. The whole must end up in
  // a block that is closed at first.
  endpoint.play({ pieces: ['{"op": "addNode", ', '"id": "a"}'] });
  await sayInChat(page, 'As JSON');
  await answered(2);
  await page.waitForSelector('.chat-payload:not([open]) ::-p-text(结构化指令)');

  const node = { id: 'note', type: 'text', position: { x: 40, y: 40 }, text: 'A' };
  const told: string[] = [];
  // Makes a function of the test callable from the page, so the lines are collected outside of it.
  await page.exposeFunction('tell', (text: string) => told.push(text));
  await page.evaluate(() => {
    const look = () => {
      const line = document.querySelector('.agent-activity-group > summary')?.textContent;
      if (line) (window as unknown as { tell(text: string): void }).tell(line);
    };
    // The words for a running action may stand only for a moment, and polling could miss them. The
    // observer looks at every change and passes on the summary line it finds.
    new MutationObserver(look).observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  });
  endpoint.play(toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'call_1'), {
    pieces: ['The card is there.'],
  });
  await sayInChat(page, 'Add a note');
  await answered(3);
  await seenInChat(page, '编辑了画布节点');
  assert.ok(told.some((text) => text.includes('正在编辑画布节点')));
  const text = await page.$eval('.chat-messages', (list) => list.textContent);
  // Neither the name of the method nor the raw state of the call may be read anywhere in the list.
  assert.doesNotMatch(text, /canvas\.edit|succeeded/);

  const refusal = { status: 401, body: { error: { message: 'Incorrect API key provided' } } };
  endpoint.play(refusal);
  await sayInChat(page, 'And now');
  await seenInChat(page, '服务商拒绝了本次访问');
  assert.doesNotMatch(await page.$eval('.chat-messages', (list) => list.textContent), /AGENT_[A-Z]/);
  await page.locator(action('chat.retry')).click();
  // Trying again puts the refused words back into the field, from where they can be sent or
  // changed, and the button goes away with it.
  await page.waitForSelector('.chat-composer-text ::-p-text(And now)');
  assert.equal(await page.$(action('chat.retry')), null);
});

test('an answer is copied as it was written', async () => {
  await beginConversation(page);
  endpoint.play({ pieces: [PLAN] });
  await sayInChat(page, 'Plan my film');
  await answered(1);
  await page.evaluate(() => {
    const copied: string[] = [];
    Object.assign(window, { copied });
    // The page's own function is replaced, so the test sees exactly what is handed to the
    // clipboard and leaves that of the machine alone.
    navigator.clipboard.writeText = async (text) => void copied.push(text);
  });
  await page.locator(action('chat.copy')).click();
  await seenInChat(page, '已复制到剪贴板');
  // Compared with the source of the answer: copying the drawn text would lose the marks of its
  // tables and headings.
  assert.deepEqual(await page.evaluate(() => (window as unknown as { copied: string[] }).copied), [PLAN]);
  await page.evaluate(() => {
    // Both ways of copying are made to fail. If only the first did, the older command could still
    // succeed and no failure would be told.
    navigator.clipboard.writeText = () => Promise.reject(new Error('refused'));
    document.execCommand = () => false;
  });
  await page.locator(action('chat.copy')).click();
  await seenInChat(page, '复制失败，请重试');
});

test('of a command in an answer nothing is out of sight: whoever copies it runs all of it', async () => {
  await beginConversation(page);
  // Two ways of hiding a part of a command: 200 spaces push the rest out of sight, and U+202E
  // turns the direction of the letters after it.
  const command = `ls -la /home/ann/pictures/of/the/sea; rm a${' '.repeat(200)}; rm \u202eb`;
  endpoint.play({ pieces: ['Type this:\n\n```sh\n', command, '\n```'] });
  await sayInChat(page, 'How do I see my files?');
  await answered(1);
  const seen = await page.$eval('.chat-message-body pre', ({ textContent, scrollWidth, clientWidth }) => ({
    text: textContent.trim(),
    isWhole: scrollWidth <= clientWidth,
  }));
  // The spaces shrink to a mark with their number, and the invisible character is written out as
  // its escape. The block must also need no scrolling sideways, or the end would be hidden again.
  const text = 'ls -la /home/ann/pictures/of/the/sea; rm a ⋯ ×200 ; rm \\u202eb';
  assert.deepEqual(seen, { text, isWhole: true });
});

test('an answer takes shape while it streams, and nothing in it jumps', async () => {
  await beginConversation(page);
  // The first pause falls inside the header row of the table, before the row of dashes that makes
  // it a table in Markdown. The second falls after the first word of a code block that is not
  // closed yet.
  const half = PLAN.indexOf('| Shot |') + '| Shot | Length'.length;
  const code = PLAN.indexOf('```js') + '```js\nconst'.length;
  const [table, script] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  endpoint.play({
    pieces: [
      ...inPieces(PLAN.slice(0, half)),
      { until: table.promise },
      ...inPieces(PLAN.slice(half, code)),
      { until: script.promise },
      ...inPieces(PLAN.slice(code)),
    ],
  });
  await sayInChat(page, 'Plan my film');
  await page.waitForSelector('.chat-message-body h1');
  await page.evaluate(() => {
    const body = document.querySelector('.chat-message-body')!;
    const drops: string[] = [];
    let [height, before] = [0, ''];
    const marks: string[] = [];
    Object.assign(window, { drops, marks });
    const look = () => {
      const now = body.getBoundingClientRect().height;
      const html = body.innerHTML.slice(-400);
      // Looks at each frame whether the answer became lower by more than a pixel: from 300 to 298
      // is a drop, from 300 to 299.5 is not. The markup before and after is kept to show what
      // caused it.
      if (now < height - 1) drops.push(`${now - height} px: ${before} became ${html}`);
      [height, before] = [now, html];
      // Code blocks are left out, since backticks and bars may rightly stand in them. Anywhere
      // else, such a mark means that raw Markdown was visible, if only for one frame.
      const text = [...body.querySelectorAll(':scope > :not(pre)')]
        .map((each) => each.textContent)
        .join('\n');
      marks.push(...(text.match(/\*\*|`|\||\]\(/g) ?? []));
      // The loop ends by itself once the answer is no longer in the page.
      if (body.isConnected) requestAnimationFrame(look);
    };
    look();
  });
  await page.waitForSelector('.chat-table th ::-p-text(Shot)');
  // The header is already drawn as a table although no row has come, so the text does not change
  // its shape later.
  assert.equal(await page.$('.chat-table td'), null, 'half a table is one already');
  table.resolve();
  await page.waitForSelector('.chat-message-body > pre ::-p-text(const)');
  script.resolve();
  await answered(1);
  const seen = await page.evaluate(() => {
    const { drops, marks } = window as unknown as { drops: string[]; marks: string[] };
    return { drops, marks };
  });
  assert.deepEqual(seen, { drops: [], marks: [] });
  await checkLook();
  const look = JSON.stringify({ language: 'en', theme: 'dark', motionPreference: 'reduced' });
  await page.evaluate((record) => {
    localStorage.setItem('fabrio:appearance:v1', record);
    // Browsers send this event only to other documents, not to the one that wrote the value, so it
    // is sent by hand to make the page read the new look.
    window.dispatchEvent(new StorageEvent('storage', { key: 'fabrio:appearance:v1' }));
  }, look);
  // English words on a button show that the new look has arrived; measuring before that would
  // check the old one twice.
  await page.waitForSelector('::-p-text(Add card)');
  await page.evaluate(nextFrames);
  await checkLook();
});

/** At its smallest width, wide tables and code scroll by themselves: the answer never does. */
async function checkLook(): Promise<void> {
  // The first entry is the width of the chat, and the others name whatever is too wide. With a
  // good layout the rest is empty, and otherwise the failed check prints the markup at fault.
  const [width, ...tooWide] = await page.$eval('.chat-messages', (list) => {
    const { right } = list.getBoundingClientRect();
    const parts = [...list.querySelectorAll('.chat-message-body > *, .chat-message-actions')];
    const beyond = parts.filter((part) => part.getBoundingClientRect().right > right);
    const isWide = list.scrollWidth > list.clientWidth ? ['the list'] : [];
    return [list.closest('.shell-chat')!.clientWidth, ...isWide, ...beyond.map((part) => part.outerHTML)];
  });
  // Makes sure that the narrow case is the one measured: in a wider chat the checks for overflow
  // would prove little.
  assert.ok(Number(width) <= 320);
  assert.deepEqual(tooWide, []);
  assert.deepEqual(await page.evaluate(lowContrastTexts), []);
}

/**
 * Runs inside the page, so it can use nothing else from this module. Until a node with an asset
 * exists it gives undefined, and the wait around it asks again.
 */
async function assetOnCanvas(): Promise<string | undefined> {
  const { document: canvas } = (await window.localBackend!.projectOpen!({
    projectId: 'default',
  })) as ProjectSnapshot;
  return canvas.nodes.find(({ data }) => data.assetId)?.data.assetId as string | undefined;
}

const longTalk = () =>
  page.evaluate(() =>
    window.localBackend!.projectAgentConversation!({ projectId: 'default', conversationId: 'chat_long' }),
  ) as Promise<{ scrollIndex?: number }>;

/** Questions and answers by turns, written into the open project. */
async function writeTurns(count: number): Promise<void> {
  // 1e8 ms is a little under 28 hours. Each turn is one millisecond later than the one before, so
  // their order is clear and even the last of 5000 lies in the past.
  const now = Date.now() - 1e8;
  const messages: AgentChatMessage[] = Array.from({ length: count }, (_, at) => ({
    id: `turn_${at}`,
    role: at % 2 === 0 ? 'user' : 'assistant',
    text:
      at % 2 === 0
        ? `Question ${at / 2}`
        : `Answer ${(at - 1) / 2}\n\n${'- a line of it\n'.repeat(at % 7)}\n**Done.**`,
    ...(at % 2 === 1 && { status: 'completed' as const }),
    createdAt: now + at,
  }));
  const time = Date.now();
  const conversation = {
    id: 'chat_long',
    projectId: 'default',
    canvasId: 'default',
    title: LONG_TALK,
    createdAt: time,
    updatedAt: time,
    providerSessions: {},
    status: 'open',
    messages,
  };
  // The edit names the revision that it was based on, taken from the open project. Conversation
  // and revision go in as an argument, because a function run in the page can't see the variables
  // around it.
  await storeEdit(
    () => openedProject(page),
    ({ revision: expectedRevision }) =>
      page.evaluate(
        (given) =>
          window.localBackend!.projectUpsertAgentConversation!({
            projectId: 'default',
            baseBodyHash: '',
            ...given,
          }) as Promise<EditAnswer>,
        { conversation, expectedRevision },
      ),
  );
}
