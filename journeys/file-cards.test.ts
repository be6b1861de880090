// Files that are no media have cards that show what they hold.
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ElementHandle } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { testZip } from '../renderer/nodes/file/zip/test-zip.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, fileDialog } from './page-actions.ts';
import { removeFolder } from './remove-folder.ts';
import { type EditAnswer, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

const media = createTestMedia({ after });
const folder = mkdtempSync(join(tmpdir(), 'fabrio-files-'));
/**
 * One page and one canvas serve the whole run, so the tests build on each other: the card 'result'
 * and the table are used again by later ones, and the order matters.
 */
const { setup, page } = await browserCanvas({ after });
after(() => removeFolder(folder));

const press = (id: string) => page.locator(action(id)).click();
/**
 * The function runs in the page, so the text and the selector are passed in. One matching element
 * that contains the text is enough; without a selector the whole body is searched.
 */
const hasText = (text: string, within = 'body') =>
  page.waitForFunction(
    (wanted, place) =>
      [...document.querySelectorAll(place)].some((element) => element.textContent.includes(wanted)),
    {},
    text,
    within,
  );

/**
 * Puts a file on the disk and gives back its path, because the upload takes paths and not
 * contents.
 */
function file(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

/** Through the assets panel, which then makes room for the cards. */
async function bring(...files: string[]): Promise<void> {
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
  // The same button closes the panel again, so the canvas is free for the presses that follow.
  await press('canvas.assets');
}

/** The press that selects a card does not open its text as well. */
async function openText(title: string, text: string, opened: string): Promise<void> {
  await page.locator(`.node-card-title ::-p-text(${title})`).click();
  // The toolbar with this title shows that the first press has selected the card. Only a press
  // after that opens the text.
  await page.waitForSelector(`.node-toolbar[aria-label="${title}"]`);
  await page.locator(text).click();
  await page.waitForSelector(`${opened}:focus`);
}

/**
 * Waits until the dialog has gone, not just until its button was pressed. The same message comes
 * twice in a row in the last test, and the first could otherwise be taken for the second.
 */
async function answerAlert(text: string): Promise<void> {
  await hasText(text, '[role="alertdialog"]');
  await page.locator('[role="alertdialog"] button').click();
  await page.waitForFunction(() => !document.querySelector('[role="alertdialog"]'));
}

test('a result takes its place on the canvas of its placeholder, whichever is the current one', async () => {
  // Without an id the path ends at the project; with one it names a canvas, here
  // '/api/projects/default/canvases/default'.
  const open = async (canvasId = '') =>
    (await setup.request(`/api/projects/default${canvasId && `/canvases/${canvasId}`}`)) as ProjectSnapshot;
  const add = async (canvasId: string, node: object) => {
    await setup.edit('/api/canvas/add-node', { canvasId, node });
  };
  const data = {
    status: 'ready',
    progress: 100,
    targetType: 'text',
    targetData: { title: 'Dawn', text: 'A gull lands', status: 'idle' },
  };
  await add('default', { id: 'result', type: 'placeholder', position: { x: 40, y: 120 }, data });
  await setup.request('/api/projects/default/canvases', { canvasId: 'second' });
  // Makes the other canvas the current one on the server, while the page goes on showing the
  // first. A result put on the current canvas would land in the wrong place.
  await setup.request('/api/projects/default/canvases/second', { activate: true });
  await add('second', { id: 'other', type: 'text', data: { title: 'x', text: 'x' } });

  await page.locator('[data-node-id="result"]').click();
  await press('canvas.placeholder-canvas-node.materialize');
  await hasText('A gull lands', '[data-node-id="result"]');
  const stored = (await open('default')).document.nodes.find(({ id }: CanvasNode) => id === 'result')!;
  // The card keeps its id and position and changes only its type, so it stands exactly where the
  // placeholder was.
  assert.deepEqual([stored.type, stored.position], ['text', { x: 40, y: 120 }]);
});

test('a character of an earlier canvas is seen from its sides, as far as they are there', async () => {
  await bring(media.picture('mira.png'));
  await page.waitForSelector('.media-card-stage > img');
  const { document } = await openDefault();
  const { assetId } = document.nodes.find(({ type, assetId }) => type === 'image' && assetId)!;
  // Both views are listed, but the second names an asset that was not stored. The card has to show
  // the first and mark the other as unavailable instead of failing as a whole.
  const assetViews = [
    { view: 'front', assetId },
    { view: 'side', assetId: 'asset:lost' },
  ];
  const data = { title: 'Mira', promptDescription: 'a red coat', assetViews };
  const node = { id: 'mira', type: 'asset', position: { x: 500, y: 120 }, data };
  await setup.edit('/api/canvas/add-node', { node });
  await page.waitForSelector('[data-view="front"] img');
  await page.waitForSelector('[data-view="side"][data-unavailable]');
  await hasText('素材不可用', '.node-card[data-node-kind="asset"] .asset-missing');
});

test('an archive shows its folders, a damaged one says so', async () => {
  const entries = [
    { name: 'shots/one/a.png', size: 2048 },
    { name: 'read me.txt', size: 12 },
  ];
  // The second archive holds two entries but is built with a count of three, so its directory
  // contradicts itself.
  await bring(file('good.zip', testZip(entries)), file('false.zip', testZip(entries, { count: 3 })));
  await hasText('read me.txt', '.zip-view');
  await hasText('无法读取压缩包目录。', '.zip-notice');
  // Files inside folders stay out of the page until their folder is opened. After the click on
  // 'one' the same selector finds the row, with 2048 bytes shown as 2.0 KB.
  assert.equal(await page.$('[data-zip-path="shots/one/a.png"]'), null);
  await page.locator('.zip-view ::-p-text(one)').click();
  await hasText('2.0 KB', '[data-zip-path="shots/one/a.png"]');
  await page.locator('.node-card-title ::-p-text(good.zip)').click({ count: 2 });
  await page.keyboard.type('Material');
  await page.keyboard.press('Enter');
  await hasText('Material', '.node-card:has(.zip-view)');
});

test('a double click shows a file large, beside the canvas', async () => {
  await bring(file('notes.md', 'Fog over the quay'));
  await page.locator('.file-card-text ::-p-text(Fog over)').click({ count: 2 });
  await hasText('Fog over the quay', '[data-resource-preview] pre');
  await page.locator('.resource-preview-tab button + button').click();
  await page.waitForFunction(() => !document.querySelector('.resource-preview'));
});

const openDefault = async () =>
  (await setup.request('/api/projects/default/canvases/default')) as ProjectSnapshot;
/**
 * Finds the node by its title and looks up the asset id afresh on each call, so callers follow the
 * card even if its asset changes. The revision is that of the canvas, which a later write has to
 * name.
 */
async function contentOf(name: string) {
  const { document, revision } = await openDefault();
  const assetId = String(document.nodes.find(({ data }) => data.title === name)!.assetId);
  const search = `projectId=default&assetId=${encodeURIComponent(assetId)}`;
  const answer = (await setup.request(`/api/files/content?${search}`)) as { content?: string };
  return { content: answer.content, assetId, revision };
}

test('a subtitle is written where it stands, on its own canvas, while others work there', async () => {
  const cue = (number: number, text: string) =>
    `${number}\n00:00:0${number},000 --> 00:00:0${number},900\n${text}\n`;
  // Each cue ends in a line break, so joining with one more leaves the blank line that separates
  // subtitles. The second carries a tag that must come through the edits unchanged.
  const subtitles = (text: string) => [cue(1, text), cue(2, '<i>海雾</i>')].join('\n');
  await bring(file('gull.srt', subtitles('A gull lands')));
  const moves = { count: 0, isOver: false };
  // Starts without being awaited and runs beside the edits below. Every 100 milliseconds it moves
  // a card on the same canvas, so the subtitle has to be saved while the document keeps changing.
  const moving = (async () => {
    while (!moves.isOver) {
      moves.count += 1;
      const patch = { position: { x: 40, y: 120 + moves.count } };
      await setup.edit('/api/canvas/update-node', { canvasId: 'default', nodeId: 'result', patch });
      await sleep(100);
    }
  })();
  // The second round works on what the first has saved, so an edit based on the old content would
  // lose ' late'.
  for (const text of [' late', ' again']) {
    await openText('gull.srt', 'button.cue-text ::-p-text(A gull)', 'textarea.cue-text');
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
    await page.keyboard.press('Escape');
  }
  await until(
    async () => (await contentOf('gull.srt')).content === subtitles('A gull lands late again'),
    'it',
  );
  moves.isOver = true;
  // Waiting for the loop lets an error in it fail this test and keeps its last move from running
  // into the next steps. The count then proves that others were really at work.
  await moving;
  assert.ok(moves.count > 1);

  // Typing goes on: in the next subtitle, and in a new one at the end.
  await openText('gull.srt', 'button.cue-text ::-p-text(A gull)', 'textarea.cue-text');
  // The first Enter goes on to the second subtitle, the next one from there to a new third.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.keyboard.type('And it is gone');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  const written = async () => (await contentOf('gull.srt')).content ?? '';
  // The second subtitle must be intact with its tag, followed by a blank line, the number 3, one
  // line of times and the new words at the very end.
  await until(async () => /<i>海雾<\/i>\n\n3\n.*\nAnd it is gone\n$/.test(await written()), 'a third one');

  // The byte 0xba cannot begin a character in UTF-8, so the file is not valid as such and must be
  // refused instead of shown with broken letters.
  const foreign = Buffer.concat([Buffer.from(cue(1, 'x')), Buffer.of(0xba, 0xa3, 0xce, 0xed)]);
  await bring(file('gbk.srt', foreign));
  await hasText('文件不是 UTF-8 编码', '.file-editor [role="alert"]');
});

test('JSON that somebody else has changed is not written over, and the draft stays', async () => {
  // Two files with the same content to begin with. Editing one must not reach the other, which the
  // last line checks.
  await bring(file('copy.json', '{"shots": 1}'), file('shots.json', '{"shots": 1}'));
  const field = '.file-editor textarea[aria-label="shots.json"]';
  const type = async (text: string) => {
    await openText('shots.json', field, `${field}:not(:read-only)`);
    await page.keyboard.type(text);
  };
  await type(' ');
  await page.keyboard.press('Escape');
  // The content has 12 characters, and the typed space makes it 13. Waiting for that puts the
  // first save behind us before the conflict is set up.
  await until(async () => (await contentOf('shots.json')).content?.length === 13, 'the file');
  await type('mine');
  const theirs = { projectId: 'default', canvasId: 'default', content: '{}' };
  // Stores '{}' under the revision just read, while the page still holds 'mine' unsaved on top of
  // the older content.
  await storeEdit(
    () => contentOf('shots.json'),
    ({ assetId, revision: expectedRevision }) =>
      setup.request(
        '/api/files/content',
        { ...theirs, assetId, expectedRevision },
        'PUT',
      ) as Promise<EditAnswer>,
  );
  await page.keyboard.press('Escape');
  await hasText('文件已被其他操作修改，当前草稿仍保留。', '.file-editor [role="alert"]');
  // The refused save must have left the other person's content in place.
  assert.equal((await contentOf('shots.json')).content, '{}');
  await page.locator('.file-editor:has(textarea) [role="alert"] button::-p-text(重新读取)').click();
  // What was typed is still there for the taking.
  await hasText('这里有上次没来得及保存的文字', '.file-editor [role="status"]');
  assert.equal(await page.$eval(field, (area) => (area as HTMLTextAreaElement).value), '{}');
  await page.locator('.file-editor [role="status"] ::-p-text(恢复)').click();
  // Reading anew shows '{}', and taking the draft back afterwards is a deliberate choice, so this
  // time it is saved.
  await until(async () => (await contentOf('shots.json')).content?.includes('mine'), 'the draft');
  assert.equal((await contentOf('copy.json')).content, '{"shots": 1}', 'a file of its own');
});

test('a table comes out of a file, unless it has too many rows', async () => {
  // The quotes keep the comma in '1, wide' from splitting the cell, so a row has two columns. The
  // count leaves out the heading: 1001 rows are refused and 1000 accepted.
  const rows = (count: number) => `shot,seconds\n${'"1, wide",3\n'.repeat(count)}`;
  await bring(file('large.csv', rows(1001)));
  await hasText('1, wide', '.file-card-text');
  await press('canvas.file-node.to-table');
  await answerAlert('行列数量不一致或内容超限');
  await bring(file('shots.csv', rows(1000)));
  // The new file must be the selected one before the button is pressed, or the press would go to
  // the large file again.
  await page.waitForSelector('.node-toolbar[aria-label="shots.csv"]');
  // As a card is that an agent has written after it had read a page.
  const { document } = await openDefault();
  // Marks every node, so the file that is turned into a table carries the mark and the last check
  // can see whether the table took it over.
  const nodes = document.nodes.map((node) => ({ ...node, data: { ...node.data, ofOthers: true } }));
  await setup.edit('/api/canvas', { canvasId: 'default', document: { ...document, nodes } });
  await press('canvas.file-node.to-table');
  await page.locator('.table-grid td ::-p-text(1, wide)').click({ count: 2 });
  await page.waitForSelector('.table-grid input:focus');
  await page.keyboard.type('2, close');
  await page.keyboard.press('Tab');
  await page.keyboard.type('4');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // The text of a row runs its cells together without a gap: '2, close' and '4'.
  await hasText('2, close4', '.table-grid tr');
  const table = (await openDefault()).document.nodes.find(({ type }) => type === 'table');
  assert.equal(table?.data.ofOthers, true, 'its words are still those of others');
});

test('what is written in a cell stays with it while others change the table or lock the canvas', async () => {
  const table = async () => (await openDefault()).document.nodes.find(({ type }) => type === 'table')!;
  const rows = async () => (await table()).data.rows as string[][];
  // Reads the document anew for each change, so that locking does not put back an older state of
  // the table.
  const lock = async (canvasLocked: boolean) => {
    const { document } = await openDefault();
    const change = { canvasId: 'default', document: { ...document, canvasLocked } };
    await setup.edit('/api/canvas', change);
  };
  // Takes up the table that the test before has made, and waits until its last cell is stored.
  await until(async () => (await rows())[0]!.join() === '2, close,4', 'the table as it was written');
  await page.locator('.table-grid td ::-p-text(2, close)').click({ count: 2 });
  await page.waitForSelector('.table-grid input:focus');
  await page.keyboard.type('3, near');
  const { id: nodeId, data } = await table();
  // Adds a row on top and drops the last one. The number of rows stays the same, but the row being
  // written moves from index 0 to 1, so a cell remembered by its index would overwrite '0, dark'.
  const theirs = { ...data, rows: [['0, dark', '1'], ...(await rows()).slice(0, -1)] };
  const change = { canvasId: 'default', nodeId, patch: { data: theirs } };
  await setup.edit('/api/canvas/update-node', change);
  await hasText('0, dark', '.table-grid td');
  await page.keyboard.type('er');
  // Scrolls the open cell out of sight; what was typed in it must be stored all the same.
  await page.$eval('.table-grid', (grid) => grid.scrollTo(0, 9999));
  await until(async () => (await rows())[1]![0] === '3, nearer', 'what was written');

  await page.$eval('.table-grid', (grid) => grid.scrollTo(0, 0));
  await page.waitForSelector('.table-grid input:focus');
  await page.keyboard.type('4, far');
  // The lock comes while '4, far' is still being written. The words have to outlast it and be
  // stored once the canvas is unlocked.
  await lock(true);
  await page.waitForSelector('.canvas-locked-note');
  await lock(false);
  await until(async () => (await rows())[1]![0] === '4, far', 'what was written before the lock');
  assert.equal((await rows())[0]![0], '0, dark');
});

test('a film on an empty picture node is refused, a picture fills it', async () => {
  await press('canvas.add-node-menu');
  await press('canvas.add.image');
  const choose = async (path: string) => {
    const chooser = await fileDialog(page, () => press('canvas.placeholder-upload'));
    await chooser.accept([path]);
  };
  await choose(media.film('a.mp4'));
  await answerAlert('请选择图片文件。');
  // The file is dropped by an event made inside the page, as no dialog is involved. It bubbles so
  // that a listener further up hears it, and is cancelable so that the page can keep the browser
  // from opening the file.
  await page.$eval(action('canvas.placeholder-upload'), (button) => {
    const { x, y } = button.getBoundingClientRect();
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['film'], 'b.mp4', { type: 'video/mp4' }));
    const at = { clientX: x, clientY: y, bubbles: true, cancelable: true };
    button.dispatchEvent(new DragEvent('drop', { ...at, dataTransfer }));
  });
  await answerAlert('请选择图片文件。');
  await choose(media.picture('a.png'));
  await page.waitForSelector('.media-card-stage > img');
});
