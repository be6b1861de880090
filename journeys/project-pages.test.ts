// The pages beside the canvas that show projects and what they hold, used as a person would.
import assert from 'node:assert/strict';
import {
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { ProjectSummary } from '../config/contracts/project-answers.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { looksRight, openCatalogPage } from './catalog-pages.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Handing over `after` lets the helper register its own clean-up, so the tests need not remove the
 * pictures they make.
 */
const media = createTestMedia({ after });
let setup: BrowserSetup;
before(async () => {
  setup = await openBrowserSetup();
});
after(() => setup?.close());

/**
 * The wait is the assertion: the locator rejects when the text does not turn up in time. It
 * matches part of the status text, so a longer sentence passes too.
 */
const said = (page: Page, text: string) => page.locator(`.catalog-status ::-p-text(${text})`).wait();
/**
 * Asks the backend and not the page, so a count taken here shows what was stored, whatever the
 * page has drawn by then.
 */
const listed = async () => (await setup.request('/api/projects')) as ProjectSummary[];

/**
 * Returns as soon as the commit is clicked, without knowing the outcome. The caller has to wait
 * for it: the name in the switcher on success, a sentence in the status on refusal.
 */
async function create(page: Page, name: string): Promise<void> {
  await page.locator(action('catalog.project.create')).click();
  await page.locator(action('catalog.project.name')).fill(name);
  await page.locator(action('catalog.project.dialog.commit')).click();
}

test('a project gets its name in the library, once', async () => {
  const page = await setup.open();
  await openCatalogPage(page, 'projects');
  await create(page, '片头');
  await page.locator(`${action('shell.project-switcher')} ::-p-text(片头)`).wait();
  await openCatalogPage(page, 'projects');
  // Taken after the first creation, so the refused second one has to leave exactly this number.
  // The other projects of the library may be as many as they like.
  const before = await listed();
  // The spaces belong to the case: ' 片头 ' has to count as the name that is already taken, not as a
  // new one.
  await create(page, ' 片头 ');
  await said(page, '该名称已被使用，请换一个名称');
  assert.equal((await listed()).length, before.length);
  await page.keyboard.press('Escape');
  await page.close();
});

test('a damaged project says why, and leaves the library without its files being lost', async () => {
  const folder = join(setup.projectsRoot, 'damaged');
  mkdirSync(folder);
  // Plain text has no SQLite header, so the folder looks like a project whose database cannot be
  // read. It is written before the page opens, so the first list already holds it.
  writeFileSync(join(folder, 'project.sqlite'), 'garbage');
  const page = await setup.open();
  await openCatalogPage(page, 'projects');
  const card = '[data-project-id="damaged"]';
  await page.waitForSelector(`${card} button:disabled`);
  const reason = await page.$eval(`${card} p`, (text) => text.textContent);
  // Any character from the main block of Chinese ideographs will do. The wording may change
  // freely, but a bare English error text would fail.
  assert.match(reason!, /[\u4e00-\u9fff]/);
  await page.locator(`${card} ${action('catalog.project.menu')}`).click();
  await page.locator('[role="menuitem"] ::-p-text(移出项目库)').click();
  await page.locator(action('catalog.project.dialog.commit')).click();
  await said(page, '项目已移出项目库，本地文件保留在隔离目录');
  // The selector goes in as an argument because the function runs inside the page, where the
  // variables of this test do not exist.
  await page.waitForFunction((gone) => !document.querySelector(gone), {}, card);
  // The name of the folder in quarantine is not assumed; its first entry is taken. That holds as
  // long as no other test in this file moves a project out.
  const [kept] = readdirSync(join(setup.projectsRoot, '_quarantine'));
  const file = join(setup.projectsRoot, '_quarantine', kept!, 'project.sqlite');
  assert.equal(readFileSync(file, 'utf8'), 'garbage');
  await page.close();
});

const chooseFiles = async (page: Page, field: string, ...files: string[]) => {
  // The test id may be on the input itself or on an element around it, hence the two selectors.
  // `$` does not wait: the field has to be there already, or the upload fails on null.
  const input = (await page.$(`[data-testid="${field}"] input, input[data-testid="${field}"]`))!;
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...files);
};
/**
 * Finds a card by its heading, which has to equal the name exactly. `part` continues the path
 * inside the card: `cardOf('red.png', '//input')` ends at an input of that card. A double quote in
 * the name would break the expression.
 */
const cardOf = (name: string, part = '') => `::-p-xpath(//article[.//h2="${name}"]${part})`;
async function choose(page: Page, ...names: string[]): Promise<void> {
  for (const name of names) {
    const box = await page.waitForSelector(cardOf(name, '//input'));
    // Clicked inside the page and not with the pointer, so it works on a box that is covered or
    // out of view.
    await box!.evaluate((element) => (element as HTMLElement).click());
  }
}
async function chooseInMenu(page: Page, name: string, entry: string): Promise<void> {
  const menu = await page.waitForSelector(cardOf(name, '//*[@aria-haspopup="menu"]'));
  await menu!.evaluate((element) => (element as HTMLElement).click());
  await page.locator(`[role="menuitem"] ::-p-text(${entry})`).click();
}

test('the pictures of a project make its cover, go and come back', async () => {
  // The project starts without nodes, so the five imported pictures are its whole stock and the
  // counts below can be exact. Two later tests open `album` again, and one of them needs red.png,
  // so this test has to run before them and leave the pictures in place.
  await setup.request('/api/projects', {
    projectId: 'album',
    initialDocument: { version: 1, title: '相册', nodes: [], edges: [] },
  });
  const page = await setup.open({ search: '?project=album' });
  await openCatalogPage(page, 'assets');
  const colours = ['red', 'green', 'blue', 'white', 'black'];
  const pictures = colours.map((colour) => media.picture(`${colour}.png`, `color=${colour}:s=64x48`));
  await chooseFiles(page, 'asset-files', ...pictures);
  await said(page, '已导入 5 个文件');

  const cover = async () => {
    const shown = (await setup.request('/api/projects/album/cover-assets')) as { assetId: string }[];
    // Keeps the run of small letters after the prefix: an id like `asset:red-7` becomes `red`. An
    // id of another shape stays whole and shows up in the failed comparison.
    return shown.map(({ assetId }) => assetId.replace(/^asset:([a-z]+).*/, '$1'));
  };
  await choose(page, 'red.png', 'green.png');
  await page.locator(action('asset-center.collage')).click();
  await said(page, '已设为拼贴封面');
  assert.deepEqual(await cover(), ['red', 'green']);
  await choose(page, 'red.png', 'green.png', 'blue.png', 'white.png', 'black.png');
  await page.locator(action('asset-center.collage')).click();
  // Waits for the number and not for the sentence, which may still be there from the first
  // collage. That one had two pictures, so three can only come from the second.
  await until(async () => (await cover()).length === 3, 'the second collage', cover);
  assert.deepEqual(await cover(), ['blue', 'white', 'black']);
  await openCatalogPage(page, 'projects');
  await page.waitForFunction(
    () => document.querySelectorAll('[data-project-id="album"] .catalog-collage > img').length === 3,
  );

  await openCatalogPage(page, 'assets');
  await choose(page, 'red.png', 'green.png', 'blue.png');
  await page.locator(action('asset-center.delete')).click();
  await page.locator(action('asset-center.dialog.commit')).click();
  await said(page, '已删除 3 个素材，可随时恢复');
  await page.locator(action('asset-center.view-trash')).click();
  // The trash is a view with cards of its own, so the three names are chosen again there before
  // they are restored.
  await choose(page, 'red.png', 'green.png', 'blue.png');
  await page.locator(action('asset-center.restore')).click();
  await said(page, '已恢复 3 个素材');
  await page.locator(action('asset-center.view-files')).click();
  // White and black stayed, and the three restored ones join them: 2 + 3 = 5.
  await page.waitForFunction(() => document.querySelectorAll('[data-asset-id]').length === 5);
  await page.close();
});

test('a project without pictures is shown as it looked when it was left', async () => {
  // The notes are 360 wide; the second stands at x = 420, which leaves a gap of 60 between them.
  const note = (id: string, x: number) => ({
    id,
    type: 'text',
    position: { x, y: 0 },
    size: { width: 360, height: 200 },
    data: { title: `A ${id} by the sea`, text: 'x' },
  });
  const initialDocument = { version: 10, title: '札记', nodes: [note('house', 0)], edges: [] };
  await setup.request('/api/projects', { projectId: 'notes', initialDocument });
  const page = await setup.open({ search: '?project=notes' });
  // Added from outside while the page is open. The page has to show the boat before it is left,
  // because the cover is meant to be of the canvas as it was then.
  await setup.edit('/api/canvas/add-node', { node: note('boat', 420) }, 'notes');
  await page.waitForSelector('[data-node-id="boat"]');
  await openCatalogPage(page, 'projects');
  // Both nodes are text, so this image cannot be a picture taken from the project.
  await page.waitForSelector('[data-project-id="notes"] .catalog-cover > img');
  await takeShot(page, 'project-covers');
  await page.close();
});

test('a picture on its way to a project that is gone stays where it is', async () => {
  const initialDocument = { version: 1, title: '别处', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'elsewhere', initialDocument });
  const page = await setup.open({ search: '?project=album' });
  await openCatalogPage(page, 'assets');
  await chooseInMenu(page, 'red.png', '移动到其他项目');
  await page.locator(action('asset-center.target')).click();
  await page.locator('[role="option"] ::-p-text(别处)').click();
  // The order is the point: the target is picked while it still exists, then deleted behind the
  // back of the open dialog, and only then is the move confirmed. The deletion names the revision
  // it expects, so that is read just before.
  const { revision: expectedRevision } = (await listed()).find(({ projectId }) => projectId === 'elsewhere')!;
  const gone = await setup.request('/api/projects/elsewhere/delete', { expectedRevision });
  // Had the deletion been refused, the move could succeed and the test would be about something
  // else.
  assert.equal((gone as { ok: boolean }).ok, true);
  await page.locator(action('asset-center.dialog.commit')).click();
  await said(page, 'red.png 未能加入目标项目');
  await page.keyboard.press('Escape');
  await page.waitForSelector(cardOf('red.png'));
  await page.close();
});

test('a subject is made of a file that is not too large, and keeps more files', async () => {
  const page = await setup.open({ search: '?project=album' });
  await openCatalogPage(page, 'assets');
  const small = media.picture('hero.png', 'testsrc=s=160x90');
  await chooseFiles(page, 'subject-files', small);
  await page.locator(action('asset-center.dialog.commit')).click();
  await said(page, '已添加到主体库：hero.png');
  await page.locator(action('asset-center.view-subjects')).click();

  await chooseInMenu(page, 'hero.png', '添加附件');
  const large = join(setup.projectsRoot, '..', 'large.png');
  closeSync(openSync(large, 'w'));
  // One byte more than 200 × 1024 × 1024 = 209,715,200. Truncating an empty file upwards sets its
  // length without writing the content, so this is quick.
  truncateSync(large, 200 * 1024 * 1024 + 1);
  await chooseFiles(page, 'subject-file', large);
  await said(page, '文件过大，单个文件最大支持 200MB');
  await page.keyboard.press('Escape');

  await chooseInMenu(page, 'hero.png', '裁切封面');
  // The picture has to be in the crop dialog before it is confirmed. The frame is not moved, so
  // what gets saved is the one the dialog proposes.
  await page.waitForSelector('.asset-center-crop img');
  await page.locator(action('asset-center.dialog.commit')).click();
  await said(page, '封面已裁剪并保存');
  await page.close();
});

test('the pages are readable, and nothing scrolls sideways', async () => {
  await looksRight(setup, ['projects', 'assets']);
});
