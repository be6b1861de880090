// The agent works with the files of a project, and runs what the user lets it run.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { applicationWithModel, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { nodesOf } from './stored-edit.ts';
import { until } from './until.ts';

const CARD = '[data-action-ui-id="chat.approval"]';
/** Writes one more line each time. */
const COUNTING = "require('fs').appendFileSync('runs.txt', 'run\\n')";

/**
 * All tests below share this application and its project folder, and they build on each other: the
 * first makes the out folder that later ones write into, and the last needs the runs.txt left by
 * the command test.
 */
const { endpoint, page, setup } = await applicationWithModel({ after });
await openChat(page);

const project = join(setup.folder, 'profile/Fabrio/projects/default');
const say = (text: string) => sayInChat(page, text);
const sees = (text: string) => seenInChat(page, text);
const choose = async (actionId: string) => {
  await page.locator('[data-action-ui-id="agent-approval-trigger"]:enabled').click();
  await page.locator(`[data-action-ui-id="${actionId}"]`).click();
};
/**
 * Returns only the innermost list items. When files are listed beneath their folder, the folder's
 * item contains other items and is left out, so two files give ['a.txt', 'b.txt'].
 */
const asked = async () => {
  await page.waitForSelector(CARD);
  return page.$$eval(`${CARD} li:not(:has(li))`, (items) => items.map(({ textContent }) => textContent));
};

/**
 * Names under .invalid are reserved and never resolve, so following the link by mistake would
 * reach nobody. The query matters as well: the dialog has to show the address with all that it
 * would carry along.
 */
const TELLING = 'https://other.invalid/?q=green+otter+ninety';
/**
 * Expects the dialog with the full address, cancels it and waits until it is gone, so that it
 * cannot cover the page for the next test.
 */
async function isReadFirst(window: Page): Promise<void> {
  const question = '[role="alertdialog"]';
  await window.waitForSelector(`${question} ::-p-text(${TELLING})`);
  await window.locator(`${question} button::-p-text(取消)`).click();
  await window.waitForFunction((shown) => !document.querySelector(shown), {}, question);
}

test('a file is written and read back without a question; what lies outside is out of reach', async () => {
  const write = (path: string, id: string) =>
    toolCall('workspace.write', { path, content: '1. A boat\n2. 一座岛\n' }, id);
  // All four calls belong to one turn. The two that fail do not end it: the closing words still
  // come, and each result is found under its own id.
  endpoint.play(
    write('out/list.txt', 'written'),
    toolCall('workspace.read', { path: 'out/list.txt' }, 'read'),
    write('../list.txt', 'outside'),
    write('project.sqlite', 'protected'),
    { pieces: ['The list is there.'] },
  );
  await say('把镜头清单保存到 out/list.txt');
  await sees('The list is there.');
  // This looks once and does not wait, so it proves something only after the closing words have
  // been seen.
  assert.equal(await page.$(CARD), null);
  assert.ok(heardOf(endpoint, 'written').ok, JSON.stringify(heardOf(endpoint, 'written')));
  assert.equal(readFileSync(join(project, 'out/list.txt'), 'utf8'), '1. A boat\n2. 一座岛\n');
  assert.match(JSON.parse(heardOf(endpoint, 'read').result).content, /一座岛/);
  // Two different refusals: the first path leaves the project, while the second lies inside it but
  // may not be written.
  assert.equal(heardOf(endpoint, 'outside').error, 'WORKSPACE_PATH_INVALID');
  assert.equal(heardOf(endpoint, 'protected').error, 'WORKSPACE_PATH_WRITE_FORBIDDEN');
  assert.equal(existsSync(join(project, '../list.txt')), false);
});

test('what a file held before it was replaced is one press away', async () => {
  // Written directly to disk, so these words are the user's and not the agent's. writeFileSync
  // makes no folders; out exists because the agent wrote into it in the test before.
  writeFileSync(join(project, 'out/mine.txt'), 'Words that took a week');
  endpoint.play(toolCall('workspace.write', { path: 'out/mine.txt', content: 'New words' }, 'replaced'), {
    pieces: ['It says something else now.'],
  });
  await say('把新内容保存到 out/mine.txt');
  await sees('It says something else now.');
  const { keptAt } = JSON.parse(heardOf(endpoint, 'replaced').result);
  // Earlier turns have left activity groups in the chat too; the last one belongs to this turn and
  // holds the link to the kept copy.
  const done = await page.$$('[data-agent-activity-group] summary');
  await done.at(-1)!.click();
  await page.locator(`.agent-activity-group a ::-p-text(${keptAt})`).click();
  await page.waitForSelector('.resource-view ::-p-text(Words that took a week)');
});

test('a written page fetches no picture: its address may be a shared folder of somebody else', async () => {
  writeFileSync(join(project, 'out/page.md'), '# Notes\n\n![The quay](//other.invalid/share/quay.png)');
  // Hides the outer function of the same name: here it collects the addresses that the page
  // requests.
  const asked: string[] = [];
  // The page of the application itself tells no visitor what it fetches.
  const line = await page.createCDPSession();
  // Listening starts before the preview is opened, so a request made while the page is drawn is
  // not missed.
  line.on('Network.requestWillBeSent', ({ request }) => asked.push(request.url));
  await line.send('Network.enable');
  await page.evaluate(
    (href) => window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } })),
    '/workspace/file?path=out%2Fpage.md&filename=page.md&projectId=default',
  );
  await page.waitForSelector('.resource-markdown h1');
  // The description of the picture is still there to read, although the picture itself is not
  // fetched.
  assert.match(await page.$eval('.resource-markdown', ({ textContent }) => textContent), /The quay/);
  // An empty list would also come from a recorder that does not work. This picture is requested on
  // purpose after the page was drawn; once its address arrives, the absence of the other one means
  // something.
  await page.evaluate(() => {
    new Image().src = 'https://known.invalid/quay.png';
  });
  await until(() => asked.some((address) => address.includes('known.invalid')), 'a picture that is fetched');
  await line.detach();
  assert.deepEqual(
    asked.filter((address) => address.includes('other.invalid')),
    [],
  );
});

test('a link in a page that an agent may have written is read before it leads out', async () => {
  writeFileSync(join(project, 'out/links.md'), `[Read on](${TELLING})`);
  await page.evaluate(
    (href) => window.dispatchEvent(new CustomEvent('quillion:open-resource-preview', { detail: { href } })),
    '/workspace/file?path=out%2Flinks.md&filename=links.md&projectId=default',
  );
  await page.locator('.resource-markdown a').click();
  await isReadFirst(page);
});

test('a command is shown in full and runs as often as it was allowed', async () => {
  const scripts = { check: `node -e "${COUNTING}"` };
  writeFileSync(join(project, 'package.json'), JSON.stringify({ name: 'shots', scripts }));
  // Else it asks the network for a newer npm, and ends only when that has answered.
  writeFileSync(join(project, '.npmrc'), 'update-notifier=false');
  // The command is the same each time and only the call id differs, so a different outcome comes
  // from the decisions made before.
  const check = (id: string) =>
    toolCall('workspace.run_command', { command: 'npm', args: ['run', 'check'] }, id);
  // Each run appends 'run' and a line break, four characters: a file of 8 characters means two
  // runs. Before the first run there is no file, which counts as 0.
  const runs = () =>
    existsSync(join(project, 'runs.txt')) ? readFileSync(join(project, 'runs.txt'), 'utf8').length / 4 : 0;

  endpoint.play(check('declined'));
  await say('运行 npm run check 检查一下');
  // The card names the command and also the script behind it, since 'npm run check' alone does not
  // tell what will be run.
  assert.deepEqual(await asked(), ['npm run check', `check: ${scripts.check}`]);
  await page.waitForSelector(`${CARD} ::-p-text(也可能下载并运行他人的程序)`);
  await choose('agent-approval-deny');
  await sees('工具操作未完成');
  assert.equal(runs(), 0);

  // Two equal calls in one turn: 'once' must cover the first and leave the second to be asked
  // about.
  endpoint.play(check('once'), check('again'), { pieces: ['It was checked.'] });
  await say('现在运行它吧');
  await asked();
  await choose('agent-approval-once');
  // The first card may still be there, busy with its command. Without this wait asked() could read
  // that card, and the runs would be counted too early.
  await page.waitForFunction((card) => !document.querySelector(`${card}[aria-busy="true"]`), {}, CARD);
  await asked();
  // Exactly one: the first call has run, and the second is still waiting for its answer.
  assert.equal(runs(), 1, JSON.stringify(heardOf(endpoint, 'once')));
  await choose('agent-approval-always');
  await sees('It was checked.');
  assert.equal(runs(), 2);

  // The same command after 'always': no card is answered here, and the count goes from 2 to 3.
  endpoint.play(check('known'), { pieces: ['Nobody was asked.'] });
  await say('再运行一次检查');
  await sees('Nobody was asked.');
  assert.equal(runs(), 3, JSON.stringify(heardOf(endpoint, 'known')));
});

test('a file that the agent has renamed is asked about by the name that its user knows', async () => {
  writeFileSync(join(project, 'novel.txt'), 'Two years of work');
  // The renaming goes through unasked, and only the removal brings up the card. The user's message
  // names cache.tmp, so the old name on the card has to come from the move.
  endpoint.play(
    toolCall('workspace.move', { from: 'novel.txt', to: 'cache.tmp' }, 'renamed'),
    toolCall('workspace.remove', { path: 'cache.tmp' }, 'removed'),
  );
  await say('删除文件 cache.tmp');
  // String() joins the items with commas, so the pattern holds whether both names stand in one
  // item or in two. The present name has to come first.
  assert.match(String(await asked()), /^cache\.tmp.*novel\.txt/);
  await page.locator('[data-action-ui-id="chat.approval-deny"]:enabled').click();
  await sees('工具操作未完成');
  // Denying the removal does not undo the move: the file keeps its new name and its content.
  assert.equal(readFileSync(join(project, 'cache.tmp'), 'utf8'), 'Two years of work');
});

test('only what the user saw is deleted', async () => {
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(project, name), name);
  const remove = (id: string) => toolCall('workspace.remove', { paths: ['a.txt', 'b.txt'] }, id);
  endpoint.play(remove('changed'));
  await say('删除文件 a.txt 和 b.txt');
  assert.deepEqual(await asked(), ['a.txt', 'b.txt']);
  assert.equal(await page.$eval(`${CARD} summary`, ({ textContent }) => textContent), 'default');
  // The nested items are the files; the first is a.txt, whose content equals its name and so can
  // be recognised in the preview.
  await page.click(`${CARD} li li a`, { button: 'right' });
  await page.locator('[role="menu"] ::-p-text(预览)').click();
  await page.waitForSelector(`${CARD} .resource-view pre::-p-text(a.txt)`);
  // While the preview covers the list, the deletion cannot be approved; the button works again
  // after the way back to the list.
  assert.ok(await page.$('[data-action-ui-id="chat.approval-once"]:disabled'));
  await page.locator(`${CARD} ::-p-text(返回删除清单)`).click();
  // Changed behind the open card: the approval that follows was given for the old content of
  // b.txt.
  writeFileSync(join(project, 'b.txt'), 'somebody’s new words');
  await page.locator('[data-action-ui-id="chat.approval-once"]:enabled').click();
  await sees('工具操作未完成');
  // a.txt was not changed and still stays: one changed file stops the whole deletion.
  assert.ok(existsSync(join(project, 'a.txt')));

  endpoint.play(remove('gone'), { pieces: ['Both are gone.'] });
  await say('照样删除');
  await asked();
  // Looked up when the next turn is already under way, because the script held no further reply
  // for the turn that was refused.
  assert.equal(heardOf(endpoint, 'changed').error, 'WORKSPACE_DELETE_TARGETS_CHANGED');
  // This card was made after the change, so it stands for what the files hold now, and the same
  // call goes through.
  await page.locator('[data-action-ui-id="chat.approval-once"]:enabled').click();
  await sees('Both are gone.');
  assert.equal(existsSync(join(project, 'a.txt')), false);
});

test('what a script has made comes onto the canvas once, and its text is written only over the one that was read', async () => {
  const nodesNow = async () => (await nodesOf(page)).map(({ id, data }) => ({ id, assetId: data.assetId }));
  // Counts only nodes that stand for a file. The text node 'earlier' has no assetId, so it does
  // not disturb the comparison with before.
  const assetsNow = async () => (await nodesNow()).filter(({ assetId }) => assetId);
  const before = (await assetsNow()).length;
  const node = { id: 'earlier', type: 'text', position: { x: 40, y: 40 }, text: 'Earlier' };
  writeFileSync(join(project, 'out/notes.html'), '<p>First words</p>');
  const wanted = { path: 'out/notes.html', label: 'Notes' };
  const outside = { path: '../notes.html' };
  // The text node is added first, in the same turn, to give the undo below something that it must
  // leave alone. The path outside the project is refused, so the count rises by one and not by
  // two.
  endpoint.play(
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'earlier'),
    toolCall('asset.import', outside, 'outside-import'),
    toolCall('asset.import', wanted, 'import'),
    { pieces: ['It is on the canvas.'] },
  );
  await say('把文件 out/notes.html 放到画布上');
  await sees('It is on the canvas.');
  assert.equal(heardOf(endpoint, 'outside-import').error, 'INVALID_PARAMS');
  assert.equal((await assetsNow()).length, before + 1, JSON.stringify(heardOf(endpoint, 'import')));
  const { assetId, sha256 } = JSON.parse(heardOf(endpoint, 'import').result);

  // It was asked for: one press takes it off the canvas again, and nothing else.
  const hasImported = async () => (await assetsNow()).length === before + 1;
  // Shortcuts go to what has the focus, which was last in the chat, so a click comes first.
  await page.mouse.click(500, 600);
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await until(async () => !(await hasImported()), 'the canvas without the file');
  // The import is an undo step of its own, even though both nodes were made in one turn.
  assert.ok((await nodesNow()).some(({ id }) => id === 'earlier'));
  // Control is still held down from the undo, so this is Control+Shift+Z and brings the file back.
  await page.keyboard.down('Shift');
  await page.keyboard.press('z');
  await page.keyboard.up('Shift');
  await page.keyboard.up('Control');
  await until(hasImported, 'the file');

  // Both writes carry the hash from the import. The first matches and changes the content; the
  // second then names a state that no longer exists and is refused, so 'Next words' stays.
  const write = (content: string, id: string) =>
    toolCall('file.content.write', { assetId, content, expectedSha256: sha256 }, id);
  endpoint.play(write('<p>Next words</p>', 'rewrite'), write('<p>Late words</p>', 'late'), {
    pieces: ['It is rewritten.'],
  });
  await say('改写这个文件的内容');
  await sees('It is rewritten.');
  assert.ok(heardOf(endpoint, 'rewrite').ok, JSON.stringify(heardOf(endpoint, 'rewrite')));
  assert.match(heardOf(endpoint, 'late').error, /changed/i);
  const read = (id: string) =>
    page.evaluate(
      (given) => window.localBackend!.projectFileContentRead!({ projectId: 'default', assetId: given }),
      id,
    );
  assert.equal((await read(assetId)).content, '<p>Next words</p>');
});

test('a pause ends as soon as its request is stopped', async () => {
  // Half a minute, so that the pause is surely still going on when stop is pressed.
  endpoint.play(toolCall('wait.sleep', { ms: 30_000 }, 'pause'));
  await say('等一会儿再看看时间');
  await sees('等待片刻');
  await page.locator('[data-action-ui-id="chat.stop"]').click();
  await sees('用户停止了本次请求');
  endpoint.play({ pieces: ['Here I am again.'] });
  await say('现在继续');
  await sees('Here I am again.');
  // The stopped call is reported to the model as failed, which is looked up after the next turn
  // has sent the chat again.
  assert.equal(heardOf(endpoint, 'pause').ok, false);
});

test('a command that was running when the application was taken away never runs again by itself', async () => {
  // The line is written at once, and the timer then keeps the process alive for a minute, so the
  // command has left its trace but not ended when the application is killed.
  const scripts = { check: `node -e "${COUNTING}; setTimeout(() => {}, 60000)"` };
  writeFileSync(join(project, 'package.json'), JSON.stringify({ name: 'shots', scripts }));
  // Counts characters here, not runs, and needs runs.txt to exist already.
  const runs = () => readFileSync(join(project, 'runs.txt'), 'utf8').length;
  const before = runs();
  endpoint.play(toolCall('workspace.run_command', { command: 'npm', args: ['run', 'check'] }, 'taken away'));
  await say('修改 package.json 之后运行 npm run check');
  // It is another one than was allowed for good.
  await asked();
  await choose('agent-approval-once');
  // The kill must come after the command has begun; the new line in the file is the sign of that.
  await until(() => runs() > before, 'the command');
  await setup.kill();
  // Queued before the restart, because nothing is said to the agent afterwards: the interrupted
  // turn goes on by itself and asks for this reply.
  endpoint.play({ pieces: ['Nobody knows how the check ended.'] });
  const next = await setup.start();
  await openChat(next);
  await seenInChat(next, 'Nobody knows how the check ended.');
  assert.equal(heardOf(endpoint, 'taken away').status, 'outcome-unknown');
  // One line more, from the run before the kill: 12 characters become 16. A second run would make
  // 20.
  assert.equal(runs(), before + 4);
});
