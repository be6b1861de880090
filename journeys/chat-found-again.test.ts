// A conversation gets its name, is branched, put away, and found again among the others.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import type { AgentConversation } from '../config/contracts/agents/chat-message.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { browserCanvas } from './canvas-page.ts';
import { chooseStandIn, openChat, sayInChat, seenInChat } from './chat.ts';
import { until } from './until.ts';

/**
 * Follows conversations through naming, branching, archiving, deleting and switching, on one page
 * with one scripted endpoint. The tests build on each other and must run in this order: "Summer"
 * is made in the first, branched in the second, put away and restored in the third, and the fourth
 * expects exactly the three conversations that exist by then. What the page shows is read from the
 * heading and the messages, what is kept is read from the backend through `stored`, and since the
 * two change at different times most checks poll with `until`.
 */
const media = createTestMedia({ after });
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { setup, page } = await browserCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

const HEADING = '.agent-chat-header h2';
const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
/**
 * Matches the control only while it is enabled, so a click waits for it to become usable.
 */
const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:enabled`).click();
const heading = () => page.$eval(HEADING, (element) => element.textContent);
const called = (title: string) => until(async () => (await heading()) === title, title, heading);
const choose = async (entry: string) => {
  await press('chat.threads');
  // The whole text has to be equal, so "Summer" doesn't pick "Summer（分支）". The entry is put
  // between double quotes and must not contain one.
  await page.locator(`::-p-xpath(//*[@role="menu"]//span[text()="${entry}"])`).click();
};
const rename = async (title: string) => {
  await page.locator('[data-action-ui-id="chat.rename"]').click();
  // Selects the old name so that typing replaces it. This relies on the rename control having put
  // the focus into its field.
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.type(title);
  await page.keyboard.press('Enter');
  await called(title);
};
const stored = async () =>
  (await setup.request('/api/agent/conversations?projectId=default')) as readonly AgentConversation[];
/**
 * Saving comes some time after the heading has changed, so this asks again until the title is
 * there.
 */
const storedAs = async (title: string) =>
  (await until(async () => (await stored()).find((each) => each.title === title), title, stored))!;

test('it is called after its first words at once, then by the model, unless somebody named it', async () => {
  // The first name may be replaced by the model's too soon for polling to catch it, so the page
  // itself notes the heading at its changes. The list hangs on `window`, where a later call can
  // fetch it.
  await page.evaluate((selector) => {
    const shown: string[] = [];
    Object.assign(window, { shown });
    const look = () => shown.push(document.querySelector(selector)?.textContent ?? '');
    // The body is watched and not the heading, so a heading that is replaced as a whole is noticed
    // too. `characterData` covers text that changes in place.
    new MutationObserver(look).observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  }, HEADING);
  endpoint.play({ pieces: ['Three of them.'] });
  await say('给春天的短片想三个不同的开头和结尾，再选一个');
  await sees('Three of them.');
  await called('A talk with the stand-in');
  const shown = await page.evaluate(() => (window as unknown as { shown: string[] }).shown);
  // The message has 22 characters; its name is the first 18 and an ellipsis. It is looked for
  // among all names seen, because the model's title has taken its place by now.
  assert.ok(shown.includes('给春天的短片想三个不同的开头和结尾，…'), JSON.stringify([...new Set(shown)]));

  await choose('新建对话');
  await called('新建创作对话');
  await rename('Summer');
  // The first conversation has already asked for a title, so the count is taken here and must be
  // the same after three more answers.
  const asked = endpoint.asides.filter((each) => each.includes('对话标题生成器')).length;
  endpoint.play({ pieces: ['It is warm.'] }, { pieces: ['And bright.'] }, { pieces: ['And long.'] });
  await say('one');
  await sees('It is warm.');
  await say('two');
  await sees('And bright.');
  await say('three');
  await sees('And long.');
  assert.equal(await heading(), 'Summer');
  assert.equal(endpoint.asides.filter((each) => each.includes('对话标题生成器')).length, asked);
});

test('a branch holds what was said up to its answer, and one that is at work is not put away', async () => {
  const forks = await until(async () => {
    const found = await page.$$('[data-action-ui-id="chat.fork"]:enabled');
    // Gives false until all three answers can be branched at, and then the handles themselves,
    // which `until` passes on.
    return found.length === 3 && found;
  }, 'three answers to branch at');
  // Index 1 is the second answer, "And bright.", so the branch holds four of the six messages.
  await (forks as ElementHandle[])[1]!.click();
  await called('Summer（分支）');
  const { messages } = await storedAs('Summer（分支）');
  assert.deepEqual(
    messages.map(({ text }) => text),
    ['one', 'It is warm.', 'two', 'And bright.'],
  );

  await choose('Summer');
  await called('Summer');
  const tried = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['Slowly', { until: tried.promise }, ' done'] });
  await say('Take your time');
  await sees('Slowly');
  // Tried while the promise still holds the answer back; letting it go first would put a
  // conversation at rest to the test.
  await choose('归档当前对话');
  tried.resolve();
  await sees('Slowly done');
  assert.equal(await heading(), 'Summer');
});

test('one that was put away is found by its picture, and is whole when it is taken up again', async () => {
  const sea = media.picture('sea.png', 'color=blue:s=320x200');
  const input = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await input!.uploadFile(sea);
  await page.waitForSelector('.chat-composer .chat-chip');
  endpoint.play({ pieces: ['A blue sea.'] });
  await say(' what is this');
  await sees('A blue sea.');
  // A conversation that is at work is not put away, as the test before shows, so this waits for a
  // branch control that can be used.
  await page.waitForSelector('[data-action-ui-id="chat.fork"]:enabled');
  await choose('归档当前对话');
  await until(async () => (await heading()) !== 'Summer', 'another conversation');
  await page.locator('.sidebar-tree [aria-haspopup="menu"]').click();
  await page.locator('[role="menuitem"] ::-p-text(进入项目详情)').click();
  await press('project-detail.canvas-chats-tab');
  // The row of the branch contains "Summer" as well, but it was branched off before the picture
  // was sent. The picture tells the two apart.
  await page.waitForSelector(
    '::-p-xpath(//li[contains(., "Summer")]//img[@data-conversation-media="image"])',
  );
  await page.locator('::-p-xpath(//li[contains(., "Summer")]//*[@aria-label="恢复聊天"])').click();
  await page.locator('::-p-text(返回画布总览)').click();
  await called('Summer');
  await sees('It is warm.');
  await sees('A blue sea.');
});

test('of two that are chosen in a row the second stays, and one that is deleted elsewhere gives way', async () => {
  await press('chat.threads');
  const rows = await page.$$eval('[role="menuitemradio"]', (found) => found.map((row) => row.textContent));
  assert.equal(rows.length, 3);
  // Both at once, as fast fingers would.
  await page.evaluate(() => {
    const row = (title: string) =>
      [...document.querySelectorAll<HTMLElement>('[role="menuitemradio"]')].find((each) =>
        each.textContent.startsWith(title),
      )!;
    // Both rows are looked up before the first click, which may already change the menu. Clicking
    // within one call leaves no round trip between the two.
    const [first, second] = [row('A talk'), row('Summer（分支')];
    first.click();
    second.click();
  });
  await called('Summer（分支）');
  // `called` returns as soon as the name is right. The conversation clicked first could still
  // arrive late and take over, so the heading is read again after half a second.
  await new Promise((resolve) => setTimeout(resolve, 500));
  assert.equal(await heading(), 'Summer（分支）');

  const { id } = await storedAs('Summer（分支）');
  // Deleted through the backend and not through the page, which therefore has to hear of it from
  // outside.
  await setup.edit('/api/agent/conversations/delete', { conversationId: id });
  await page.locator('.agent-chat ::-p-text(当前对话已归档或删除)').wait();
  assert.notEqual(await heading(), 'Summer（分支）');

  // The other one gets its name in the list and is put away from there; the one in sight stays.
  const shown = await heading();
  await press('chat.threads');
  await page.locator('[role="menu"] [aria-label^="重命名: "]:enabled').click();
  await page.locator('[role="alertdialog"] input').fill('Autumn');
  await page.locator('[role="alertdialog"] .ui-dialog-footer > :last-child').click();
  await storedAs('Autumn');
  assert.equal(await heading(), shown);
  await press('chat.threads');
  await page.locator('[role="menu"] [aria-label^="归档: "]:enabled').click();
  // One that was put away is still stored, with another status, so only the open ones are counted.
  const open = async () => (await stored()).filter(({ status }) => status === 'open');
  await until(async () => (await open()).length === 1, 'one conversation', open);
  assert.deepEqual([await heading(), (await open())[0]?.title], [shown, shown]);
});

test('two that answer at the same time keep their answers, their drafts and their places', async () => {
  const field = () => page.$eval('.chat-composer-text', (element) => element.textContent);
  const place = () => page.$eval('.chat-messages', ({ scrollTop }) => Math.round(scrollTop));
  const draft = async (text: string) => {
    await page.locator('.chat-composer-text').click();
    await page.keyboard.type(text);
  };
  const long = Array.from({ length: 60 }, (_, line) => `Line ${line}.`).join('\n\n');
  await choose('新建对话');
  await rename('First');
  // One promise holds back both answers, so both conversations are at work until it is resolved.
  const looked = Promise.withResolvers<void>();
  endpoint.play({ pieces: [long, { until: looked.promise }, '\n\nThe first is done.'] });
  await say('one');
  await sees('Line 59.');
  // The wheel turns whatever is under the mouse, so the pointer has to be over the messages first.
  await page.hover('.chat-messages');
  await page.mouse.wheel({ deltaY: -600 });
  await draft('for the first');
  // It is a place to come back to once it is kept.
  const left = await until(async () => {
    const kept = Number((await storedAs('First')).scrollTop);
    // A place not stored yet becomes NaN and fails the first comparison, as 0 does, so polling
    // goes on. Up to two pixels of difference are allowed because the shown place is rounded.
    return kept > 0 && Math.abs(kept - (await place())) < 2 && kept;
  }, 'the place of the first');

  await choose('新建对话');
  endpoint.play({ pieces: ['The second', { until: looked.promise }, ' is done.'] });
  // The words ask for no title, and the conversation is chosen further down by "新建创作对话", the name
  // it had from the start.
  await say('不要生成标题，two');
  await sees('The second');
  await draft('for the second');
  await choose('First');
  await until(async () => (await field()) === 'for the first', 'the first draft', field);
  await until(
    async () => Math.abs((await place()) - Number(left)) < 40,
    `the place ${left} of the first`,
    place,
  );
  await choose('新建创作对话');
  // Who points at a name in the list finds it there, though both stop answering meanwhile.
  await press('chat.threads');
  const list = () =>
    page.$eval('[role="menu"]', (menu) => {
      // Position and width are compared before and after: a menu that moved or shrank when "正在回复"
      // goes would slip away under the pointer.
      const { offsetLeft, offsetWidth, textContent } = menu as HTMLElement;
      return { place: [offsetLeft, offsetWidth], text: textContent };
    });
  const { place: before, text } = await list();
  assert.match(text, /正在回复/);
  // They are at rest a good while after their last words were saved: no other news tells the list of it.
  await page.evaluate(() => {
    const whole = window.localBackend!;
    const readSlowly = async (query: never) => {
      await new Promise((resolve) => setTimeout(resolve, 1000));
      return whole.projectAgentRuns!(query);
    };
    // A copy with one function exchanged. The slow one calls the original through `whole`; through
    // `window.localBackend` it would call itself.
    window.localBackend = { ...whole, projectAgentRuns: readSlowly as never };
  });
  looked.resolve();
  await sees('The second is done.');
  assert.equal(await field(), 'for the second');
  await until(async () => !(await list()).text.includes('正在回复'), 'both at rest', list);
  assert.deepEqual((await list()).place, before);
  // The menu has been open since before the answers ended, so it isn't opened again here.
  await page.locator('[role="menu"] ::-p-text(First)').click();
  await page.$eval('.chat-messages', (list) => {
    list.scrollTop = list.scrollHeight;
  });
  await sees('The first is done.');
});

test('what another window keeps from being saved stays in sight, with the reason', async () => {
  const change = (isRefused: boolean) =>
    page.evaluate((refused) => {
      const known = window as unknown as { whole?: typeof window.localBackend };
      // Only the first call notes the backend. Noting it again would take the refusing copy for
      // the real one, and `change(false)` could not bring it back.
      known.whole ??= window.localBackend;
      const refuse = async () => ({ ok: false, error: 'conversation_body_conflict' });
      window.localBackend = refused
        ? { ...known.whole!, projectUpsertAgentConversation: refuse as never }
        : known.whole!;
    }, isRefused);
  await change(true);
  endpoint.play({ pieces: ['I see.'] });
  await say('Only here');
  await page.locator('.agent-chat ::-p-text(此对话已在其他窗口中修改，请重新打开工程核对后再保存。)').wait();
  await sees('Only here');
  await change(false);
  // Nothing is typed or clicked after the backend is back, so the page has to save the words of
  // its own accord.
  await until(async () => JSON.stringify(await stored()).includes('Only here'), 'the words in the project');
});
