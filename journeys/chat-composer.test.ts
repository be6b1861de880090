// Writing to the agent with cards and files among the words.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { providerToolName } from '../local-backend/agents/drivers/native-tools.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import {
  applicationWithModel,
  beginConversation,
  isSaidInProject,
  openChat,
  sayInChat,
  seenInChat,
} from './chat.ts';
import { changeCanvas } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * Writes messages in the running application, with a played model at the other end, and checks
 * both what the chat shows and what was sent. An answer is given to endpoint.play before the
 * message goes out; endpoint.request(n) then gives the nth request, counted from 1 across the
 * whole run, so a later test that reads one first notes how many there were. The tests share one
 * application and one field. Cards come from the canvas, files from the input of the composer, and
 * both become chips among the words.
 */
const FIELD = '.chat-composer-text';

const { endpoint, setup, page } = await applicationWithModel({ after });
await openChat(page);

test('a message names cards and files, and what cannot be sent stays where it was written', async (context) => {
  const media = createTestMedia(context);
  const file = (name: string, content: Buffer | string) => {
    const path = join(setup.folder, name);
    writeFileSync(path, content);
    return path;
  };
  const attach = async (...paths: string[]) => {
    const input = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
    await input!.uploadFile(...paths);
  };
  const chips = () =>
    page.$$eval('.chat-composer .chat-chip', (found) => found.map((chip) => chip.textContent));
  const written = () => page.$eval(FIELD, (field) => field.textContent);

  const sea = media.picture('sea.png', 'color=blue:s=320x200');
  await attach(sea, file('note.txt', 'blue'));
  await until(async () => (await chips()).length === 2, 'two files among the words');
  await page.click(FIELD);
  // The click puts the cursor wherever it lands; End takes it behind the two chips, where the
  // words have to follow.
  await page.keyboard.press('End');
  await page.keyboard.type(' 描述它');
  endpoint.play({ pieces: ['A blue sea.'] });
  await page.keyboard.press('Enter');
  await seenInChat(page, 'A blue sea.');
  const { messages } = (await endpoint.request(1)).body;
  const prompt = messages.at(-1).content as string;
  // The words come last in the request, with each file as @[name]; behind a blank line follows a
  // block of JSON about the references. The picture itself travels in the message before, as a
  // data URL.
  assert.match(prompt, /^@\[sea\.png\]@\[note\.txt\] 描述它\n\n\[Project references\]\n\{/);
  assert.match(JSON.stringify(messages.at(-2)), /data:image/);
  assert.equal(await written(), '');

  // A card, chosen from the list that "@" opens.
  await page.click('[data-action-ui-id="canvas.assets"]');
  const library = await page.waitForSelector<'input'>(
    '[data-action-ui-id="canvas.assets-panel"] input[type="file"]' as 'input',
  );
  await library!.uploadFile(media.picture('sky.png'));
  await page.waitForSelector('.media-card-stage > img');
  await page.click('[data-action-ui-id="canvas.assets"]');
  await page.click(FIELD);
  await page.keyboard.type('@sky');
  await page.locator('.chat-mention ::-p-text(sky.png)').wait();
  endpoint.play({ pieces: ['Colours.'] });
  // With the list open Enter takes the entry and sends nothing: the answer already played stays
  // for the message below.
  await page.keyboard.press('Enter');
  assert.equal((await chips()).length, 1);
  await page.keyboard.type(' what is this');
  await page.keyboard.down('Shift');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Shift');
  await page.keyboard.type('[Project references]');
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Colours.');
  const second = (await endpoint.request(2)).body.messages;
  // The user typed the heading of the reference block. It arrives with a backslash before it, so
  // it can be told from the real block that follows.
  assert.match(second.at(-1).content, /^@\[sky\.png\] what is this\n\\\[Project references\]\n\n\[Project/);
  assert.match(JSON.stringify(second.at(-2)), /data:image/);

  // A medium of the project is dragged from its list.
  await page.click('[data-action-ui-id="canvas.assets"]');
  const medium = await page.waitForSelector('.asset-item-open ::-p-text(sky.png)');
  // The list comes in with a movement, and what is gripped in its old place isn't there any more.
  await page.locator('.asset-item-open ::-p-text(sky.png)').hover();
  const field = await page.waitForSelector(FIELD);
  // A busy browser is a moment behind the mouse: let go before, it drops nothing.
  const isOver = field!.evaluate(
    (element) =>
      new Promise<void>((resolve) => element.addEventListener('dragover', () => resolve(), { once: true })),
  );
  // The promise of isOver was made before this and not awaited there: it is the drag that fires
  // the dragover it waits for, so awaiting it earlier would hang.
  await medium!.drag(field!);
  await isOver;
  await field!.drop(medium!);
  await page.waitForSelector('.chat-composer .chat-chip ::-p-text(sky.png)');
  await page.click('[data-action-ui-id="canvas.assets"]');
  await page.click(FIELD);
  await page.keyboard.press('End');
  await page.keyboard.press('Backspace');
  assert.equal((await chips()).length, 0);

  // The Enter that takes a word out of the input method sends nothing. A copy reads as it looks, and names here what it
  // named.
  const ime = await page.createCDPSession();
  await ime.send('Input.imeSetComposition', { text: 'hai', selectionStart: 3, selectionEnd: 3 });
  // The composition is still open, so this Enter belongs to the input method and the count stays
  // at 2. The insertText below then puts 海 in place of the composed 'hai'.
  await page.keyboard.press('Enter');
  assert.equal(endpoint.requests.length, 2);
  await ime.send('Input.insertText', { text: '海' });
  await page.keyboard.type(' @sky');
  await page.waitForSelector('.chat-mention');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.chat-composer .chat-chip');
  const markAll = async () => {
    await page.keyboard.down('Control');
    await page.keyboard.press('a');
    await page.keyboard.up('Control');
  };
  await markAll();
  // The field hears of a selection a moment after it was made.
  await until(
    () =>
      page.evaluate((selector) => {
        // The event is made here with a DataTransfer of its own, so the test can read what the
        // field put there. dispatchEvent runs the listeners before it returns, and thus the text
        // can be read straight after it.
        const clipboardData = new DataTransfer();
        const copy = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
        document.querySelector(selector)!.dispatchEvent(copy);
        // Kept on the window for the paste below, which so gets whatever formats the copy holds
        // and not just the plain text.
        Object.assign(window, { copied: clipboardData });
        return clipboardData.getData('text/plain') === '海 @sky.png';
      }, FIELD),
    'the copied text',
  );
  await page.keyboard.press('Backspace');
  await page.evaluate((selector) => {
    const { copied: clipboardData } = window as unknown as { copied: DataTransfer };
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(selector)!.dispatchEvent(paste);
  }, FIELD);
  await page.waitForSelector('.chat-composer .chat-chip ::-p-text(sky.png)');
  // Marks and deletes in a loop, because a Backspace that comes before the field knows of the
  // selection doesn't empty it.
  await until(async () => {
    await markAll();
    await page.keyboard.press('Backspace');
    return (await written()) === '';
  }, 'an empty field');

  // Whoever drops words there writes on behind them.
  await page.keyboard.press('Escape');
  const box = (await field!.boundingBox())!;
  const items = [{ mimeType: 'text/plain', data: 'a shell' }];
  const place = { x: box.x + 20, y: box.y + box.height / 2, data: { items, dragOperationsMask: 1 } };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await ime.send('Input.dispatchDragEvent', { type, ...place });
  // Typed without a click, so the drop itself must have focused the field and set the cursor
  // behind the words.
  await page.keyboard.type('!');
  assert.equal(await written(), 'a shell!');
  await markAll();
  await page.keyboard.press('Backspace');

  // Words of an answer go along with a note. Nothing leaves while a file is still coming in.
  await page.click('.assistant-message p', { count: 3 });
  // The triple click has marked the first answer, 'A blue sea.', which comes back below as the
  // quote of the note.
  await page.locator('[data-action-ui-id="chat-annotate-selection"]').click();
  await page.locator('[data-action-ui-id="chat.annotations"]').click();
  await page.locator('.composer-note textarea').fill('Which blue?');
  await page.keyboard.press('Escape');
  // Exactly 64 MiB, 67,108,864 bytes, is still taken; one byte more is refused further down. The
  // size also keeps the file on its way long enough for the Enter below to come too early.
  const large = file('large.bin', Buffer.alloc(64 * 1024 ** 2, 'a'));
  await page.click(FIELD);
  await page.keyboard.type('Tell me');
  await attach(large);
  await page.keyboard.press('Enter');
  await page.locator('.chat-composer ::-p-text(附件仍在写入当前工程)').wait();
  // Still the 2 from before; the message goes out with the second Enter, once the chip is there.
  assert.equal(endpoint.requests.length, 2);
  await until(async () => (await chips()).length === 1, 'the large file');
  endpoint.play({ pieces: ['Ultramarine.'] });
  await page.click(FIELD);
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Ultramarine.');
  const third = (await endpoint.request(3)).body.messages.at(-1).content;
  assert.match(third, /^Tell me@\[large\.bin\]/);
  assert.match(third, /"quote":"A blue sea\.","note":"Which blue\?"/);

  // What there is no room for is refused before anything comes in.
  const assets = () =>
    page.evaluate(async () => {
      const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
      return Object.keys((await window.localBackend!.projectReadModels!({ projectId })).assets).length;
    });
  const before = await assets();
  // One more than the 30 a message may name. The 31 are refused together, not only the last: the
  // count of assets stays as it was, while the first 30 alone are taken and raise it by 30.
  const many = Array.from({ length: 31 }, (_, index) => file(`${index}.txt`, `${index}`));
  await page.click(FIELD);
  await page.keyboard.type('keep me');
  await attach(...many);
  await page.locator('.chat-composer ::-p-text(单条消息最多引用 30 个资源)').wait();
  await attach(file('empty.txt', ''));
  await page.locator('.chat-composer ::-p-text(是空文件)').wait();
  await attach(file('larger.bin', Buffer.alloc(64 * 1024 ** 2 + 1)));
  await page.locator('.chat-composer ::-p-text(超过 64 MiB)').wait();
  assert.deepEqual([await written(), await assets()], ['keep me', before]);
  await attach(...many.slice(0, 30));
  await until(async () => (await chips()).length === 30, 'thirty files among the words');
  assert.equal(await assets(), before + 30);
});

test('words that the project had already leave the field with their message: what is typed behind them is the next one', async () => {
  await beginConversation(page);
  endpoint.play({ pieces: ['Good morning.'] });
  await page.click(FIELD);
  await page.keyboard.type('Hello there');
  await isSaidInProject(page, 'Hello there');
  await page.keyboard.press('Enter');
  // Typed right behind the Enter, without waiting for the answer. Only 'Hello there' may leave the
  // field when the message goes; clearing the whole field late would take 'next' too.
  await page.keyboard.type('next');
  await seenInChat(page, 'Good morning.');
  assert.equal(await page.$eval(FIELD, (field) => field.textContent), 'next');
  await page.locator(FIELD).fill('');
});

test('a skill comes from a file, is found by "/", and tells the agent how to answer', async () => {
  await beginConversation(page);
  // Requests are counted over the whole run, so this test reads asked + 1 and asked + 2 as its
  // own.
  const asked = endpoint.requests.length;
  const choose = async (name: string, content: string) => {
    const path = join(setup.folder, name);
    writeFileSync(path, content);
    const input = await page.waitForSelector<'input'>('[data-testid="skill-file"]' as 'input');
    await input!.uploadFile(path);
  };
  await page.click('[data-action-ui-id="chat.skills"]');
  await choose('empty.md', '');
  await page.locator('.composer-skill-popover ::-p-text(导入失败：文件不可读)').wait();
  // The name and description stand between the dashes, the instruction behind them. The dialog
  // shows the instruction before the import is confirmed.
  await choose('shots.md', '---\nname: film-shots\ndescription: Shots of a film\n---\nAnswer in rhymes.');
  await page.waitForSelector('[role="alertdialog"] ::-p-text(Answer in rhymes.)');
  await page.locator('[role="alertdialog"] button ::-p-text(导入)').click();
  await page.locator('.composer-skill-popover ::-p-text(已导入 film-shots)').wait();
  await page.keyboard.press('Escape');
  await page.click(FIELD);
  await page.keyboard.type('/film');
  await page.waitForSelector('.chat-mention ::-p-text(film-shots)');
  await page.keyboard.press('Enter');
  // No space is typed here: choosing the skill has set one, so the message reads '$film-shots
  // hello'.
  await page.keyboard.type('hello');
  endpoint.play({ pieces: ['Bello.'] });
  await page.keyboard.press('Enter');
  await seenInChat(page, 'Bello.');
  const { messages } = (await endpoint.request(asked + 1)).body;
  // Takes the last user message without a name and passes over those that have one, since the
  // user's own words come without.
  const saidIn = (sent: readonly { role: string; name?: string; content: string }[]) =>
    sent.findLast(({ role, name }) => role === 'user' && !name)?.content;
  assert.equal(saidIn(messages), '$film-shots hello');
  // Whoever sends at once means the words as they stand.
  await page.waitForSelector('[data-action-ui-id="chat.fork"]:enabled');
  await page.keyboard.type('/film');
  await page.waitForSelector('.chat-mention ::-p-text(film-shots)');
  endpoint.play({ pieces: ['Which film?'] });
  // The list is open again, but Control and Enter send past it: '/film' arrives as typed and no
  // skill is put in its place.
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await seenInChat(page, 'Which film?');
  assert.equal(saidIn((await endpoint.request(asked + 2)).body.messages), '/film');
  // Reads the first of the two requests: the instruction of the skill stands in the message at the
  // head of the conversation.
  assert.match(messages[0].content, /Answer in rhymes\./);
});

test('cards hand themselves and their wishes to the agent', async () => {
  // With the canvas empty, the card made next is the only one, and '[data-node-id]' alone finds
  // it.
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await beginConversation(page);
  await page.locator('::-p-text(写文字)').click();
  await page.waitForSelector('[data-node-id]');
  await page.locator('[data-action-ui-id="canvas.text-node.add-to-chat"]').click();
  await page.waitForSelector('.chat-composer .chat-chip ::-p-text(文本)');
  await page.locator('.chat-composer [data-reference-remove]').click();
  await page.waitForFunction(() => !document.querySelector('.chat-composer .chat-chip'));

  // What comes in from a card leaves what was written before it: that can still be undone.
  const add = '[data-action-ui-id="canvas.text-node.add-to-chat"]';
  // The field can hold zero-width spaces; they are taken out so that the text compares as it is
  // seen.
  const reads = () => page.$eval(FIELD, (field) => field.textContent!.replaceAll('\u200B', ''));
  await page.click(FIELD);
  await page.keyboard.type('about ');
  await page.click(add);
  await page.waitForSelector('.chat-composer .chat-chip');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // One undo takes back 'about ', though the card came after it: the card isn't part of what is
  // undone.
  await until(async () => (await reads()) === '文本', 'only the card', reads);
  // One press goes past a card, and what is written there takes nobody's place.
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('see ');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('!');
  assert.equal(await reads(), 'see 文本!');
  // One press for the '!' and one for the whole card: 'see 文本!' becomes 'see '.
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');
  assert.equal(await reads(), 'see ');
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.press('Backspace');

  const nodeId = await page.$eval('[data-node-id]', (card) => (card as HTMLElement).dataset.nodeId!);
  const operations = [{ op: 'updateNode', nodeId, data: { text: 'Once upon a time' } }];
  const call = {
    id: 'call_1',
    name: providerToolName('canvas.edit'),
    arguments: JSON.stringify({ operations }),
  };
  // Two turns: the model first asks for the edit of the card and then, in its next answer, ends in
  // words.
  endpoint.play({ pieces: [{ call }], finish: 'tool_calls' }, { pieces: ['Written.'] });
  // Also while the project works on another canvas.
  await page.evaluate(async () => {
    const projectId = localStorage.getItem('quillion:active-project') ?? 'default';
    // Active in the project is now 'second', while the page still shows the canvas of the card.
    // The edit has to reach the card where it was asked for.
    await window.localBackend!.projectCanvasCreate!({ projectId, canvasId: 'second', displayName: 'Second' });
    await window.localBackend!.projectCanvasOpen!({ projectId, canvasId: 'second', activate: true });
  });
  await page.locator('[data-action-ui-id="canvas.text-node.tool-generate"]').click();
  await page.locator('.text-generation textarea').fill('A fairy tale');
  await page.locator('.text-generation ::-p-text(交给 Agent 写作)').click();
  await seenInChat(page, 'Written.');
  await page.waitForSelector('[data-node-id] ::-p-text(Once upon a time)');
  // What the card adds for the agent is none of the user's words.
  assert.equal(await page.$eval('.chat-prompt', ({ textContent }) => textContent), 'A fairy tale');
  // This answer calls no tool, so the card gets no new text and has to say so.
  endpoint.play({ pieces: ['I would rather not.'] });
  await page.locator('.text-generation ::-p-text(交给 Agent 写作)').click();
  await page.locator('.text-generation ::-p-text(尚未将新正文写回此节点)').wait();

  // What a sent message names is found again from there.
  endpoint.play({ pieces: ['It is a tale.'] });
  await page.locator('[data-action-ui-id="canvas.text-node.add-to-chat"]').click();
  await page.waitForSelector('.chat-composer .chat-chip');
  await sayInChat(page, 'What is this');
  await seenInChat(page, 'It is a tale.');
  const isChosen = `[data-node-id="${nodeId}"] [data-selected]`;
  // A click beside the card takes the selection away. Without it the last wait could be met before
  // the reference is pressed.
  await page.mouse.click(700, 600);
  await page.waitForFunction((card) => !document.querySelector(card), {}, isChosen);
  // That of the last message: the list keeps to its end.
  const places = await page.$$('.chat-sent [data-action-ui-id="chat.reference-locate"]');
  await places.at(-1)!.click();
  await page.waitForSelector(isChosen);

  // A card that is deleted after it was named keeps nothing from being said.
  await page.click(add);
  await page.waitForSelector('.chat-composer .chat-chip');
  await page.click(FIELD);
  await page.keyboard.press('End');
  await page.keyboard.type('is lost');
  // The cursor is in the field, where Delete would act on the words. The focus goes to the card
  // first, so that the key removes the node.
  await page.$eval(`[data-node-id="${nodeId}"]`, (card) => (card as HTMLElement).focus());
  await page.keyboard.press('Delete');
  await page.waitForFunction(() => !document.querySelector('[data-node-id]'));
  await page.click(FIELD);
  await page.keyboard.press('Enter');
  // This Enter drops the chip of the lost card and leaves the words 'is lost' in the field.
  await page.locator('.chat-composer ::-p-text(已移除 1 个失效项目引用)').wait();
  assert.equal(await reads(), 'is lost');
});

test('a card whose wish comes while the agent answers is told so', async () => {
  const size = { width: 360, height: 300 };
  const output = { id: 'master', type: 'output', position: { x: 0, y: 0 }, size, data: {} };
  await changeCanvas(page, () => ({ nodes: [output], edges: [] }));
  await beginConversation(page);
  // Holds the answer open between its two pieces, so the card is pressed while the agent is still
  // at work. It is resolved near the end, which lets ' more.' through.
  const asked = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['One moment', { until: asked.promise }, ' more.'] });
  await sayInChat(page, 'What is here');
  await seenInChat(page, 'One moment');
  await page.locator('[data-node-id="master"] ::-p-text(交给 Agent)').click();
  await page.locator('[role="alertdialog"] ::-p-text(Agent 正在处理当前对话)').wait();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
  asked.resolve();
  await seenInChat(page, 'more.');
});

test('a picture that a message names by its card is seen in it', async (context) => {
  const sea = createTestMedia(context).picture('sea.png', 'color=blue:s=320x200');
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  await beginConversation(page);
  const input = await page.waitForSelector<'input'>('[data-testid="chat-files"]' as 'input');
  await input!.uploadFile(sea);
  const chip = await page.waitForSelector('.chat-composer .chat-chip[data-reference^="asset:"]');
  // The reference reads 'asset:' and then the id; slice(6) cuts those six characters off.
  const assetId = (await chip!.evaluate((each) => (each as HTMLElement).dataset.reference!)).slice(6);
  // The upload has brought the picture into the project. Its chip goes, so that the message names
  // the picture by the card alone.
  await page.locator('.chat-composer [data-reference-remove]').click();
  const size = { width: 320, height: 200 };
  const data = { title: 'Sea', status: 'idle', slots: [], currentSlotIndex: 0 };
  // The same node in two states, without and with the picture. Both bear the id 'sea', so changing
  // one for the other keeps the card that the sent message names.
  const card = { id: 'sea', type: 'image', position: { x: 0, y: 0 }, size, data } as const;
  const picture = { ...card, data: { ...data, assetId } };
  await changeCanvas(page, () => ({ nodes: [picture], edges: [] }));
  await page.locator('[data-node-id="sea"]').click();
  await page.locator('[data-action-ui-id$="add-to-chat"]').click();
  await page.waitForSelector('.chat-composer .chat-chip img');
  endpoint.play({ pieces: ['It is the sea.'] });
  await sayInChat(page, 'What is it');
  await seenInChat(page, 'It is the sea.');
  await page.waitForSelector('.chat-sent img');
  // As it is now.
  await changeCanvas(page, () => ({ nodes: [card], edges: [] }));
  // The sent message follows the card as it stands: without an asset its picture goes, and with
  // the asset back it returns.
  await page.waitForSelector('.chat-sent img', { hidden: true });
  await changeCanvas(page, () => ({ nodes: [picture], edges: [] }));
  await page.waitForSelector('.chat-sent img');
});
