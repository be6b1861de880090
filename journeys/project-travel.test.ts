// Whole projects in the hands of a person: kept in backups, taken out and brought in, archived, renamed and rescued.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type {
  ProjectReadModels,
  ProjectSnapshot,
  ProjectSummary,
} from '../config/contracts/project-answers.ts';
import { attachProjectCanvasStore } from '../local-backend/repositories/canvases/canvas-collection.ts';
import { createProjectStoreManager } from '../local-backend/repositories/manager/manager.ts';
import { makeFilm, PICTURE } from '../local-backend/repositories/manager/test-film.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

let setup: BrowserSetup;
/**
 * All tests share this page and the projects on disk, so their order matters. The detail page that
 * one test opens is used by the next, and `long`, which the archive test leaves behind, is where
 * the canvas goes later.
 */
let page: Page;
before(async () => {
  setup = await openBrowserSetup({ hearsRequests: true });
  // The film is written straight into the projects folder through a store manager of this process.
  // It is closed before the page opens the project, so that it no longer holds the files by then.
  const local = createProjectStoreManager(setup.projectsRoot);
  await makeFilm(attachProjectCanvasStore(setup.projectsRoot, local), setup.projectsRoot);
  local.close();
  page = await setup.open({ search: '?project=film' });
  await isOpen('film');
});
after(() => setup?.close());

const withText = (tag: string, text: string) => `::-p-xpath(//${tag}[normalize-space()="${text}"])`;
const backups = () => join(setup.projectsRoot, 'film', 'backups');
const projects = async () =>
  ((await setup.request('/api/projects')) as ProjectSummary[]).map(({ projectId }) => projectId);

/**
 * Has no title, so callers that look for the project by name spread it and add one. The word 'cut'
 * is what the archive test looks for to see that the content came back.
 */
const SHORT = {
  version: 10,
  nodes: [
    {
      id: 'a',
      type: 'text',
      position: { x: 0, y: 0 },
      size: { width: 200, height: 100 },
      data: { title: 'a', text: 'cut' },
    },
  ],
  edges: [],
};

/**
 * Both conditions have to hold in the same look at the page: the session names the project, and
 * its storage reports ready. Either alone could be true halfway through a switch.
 */
const isOpen = (projectId: string) =>
  page.waitForFunction(
    (id) =>
      sessionStorage.getItem('quillion:active-project') === id &&
      document.querySelector('[data-storage="ready"]') !== null,
    {},
    projectId,
  );

/**
 * Waits until the element is visible, then clicks it inside the page. A notice or an animation
 * lying over it does not catch the click, as it would with the pointer.
 */
async function press(selector: string): Promise<void> {
  const element = await page.waitForSelector(selector, { visible: true });
  await element!.evaluate((found) => (found as HTMLElement).click());
}

/**
 * Gives back the full text of the first notice that begins with these words, so a caller can wait
 * for the beginning and then compare the rest. While none fits, `find` yields undefined, which
 * keeps the wait going.
 */
async function notice(start: string): Promise<string> {
  const found = await page.waitForFunction(
    (wanted) =>
      [...document.querySelectorAll('.canvas-save-toast, [role="alertdialog"] p')]
        .map((element) => element.textContent)
        .find((text) => text?.startsWith(wanted)),
    {},
    start,
  );
  return String(await found.jsonValue());
}

/** Writes the answer into the question that is open. */
async function answer(text: string): Promise<void> {
  const field = await page.waitForSelector('[role="alertdialog"] input');
  // Three clicks select what the field already holds, so the typing replaces it. Otherwise a new
  // id would be added to the text that is there.
  await field!.click({ count: 3 });
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

async function bringIn(path: string): Promise<void> {
  // Fills the file input directly, so no file dialog of the system opens. `$` does not wait, so
  // the input has to be in the page at the time of the call.
  const input = await page.$('#project-import-input');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(path);
}

/** Whether anybody could write on what was open while it was on its way: such words would be lost. */
async function watchMoves(): Promise<string[]> {
  // Returned while still empty and filled by the listener later. Callers have to keep the array
  // and read it once the moves are over.
  const seen: string[] = [];
  // From here on each request of the page is held until it is continued, including those that are
  // of no interest here. Without the `continue` below the page would come to a standstill.
  await page.setRequestInterception(true);
  page.on('request', async (request) => {
    if (request.method() === 'POST' && request.url().endsWith('/move')) {
      // The request is still held while the page is asked, so the answer is the state at the
      // moment when the move sets out, not some time after it.
      seen.push((await page.evaluate(() => document.documentElement.inert)) ? 'blocked' : 'open');
    }
    await request.continue();
  });
  return seen;
}

async function openMenu(name: string): Promise<void> {
  // Starts from the row that has a button with this name and takes the menu button of the same
  // row, so equal menu buttons in other rows are not mixed up with it.
  const row = await page.waitForSelector(
    `::-p-xpath(//*[@data-row="project"][.//button[normalize-space()="${name}"]])`,
  );
  await row!.evaluate((found) => (found.querySelector('[aria-haspopup="menu"]') as HTMLElement).click());
}

async function chooseInMenu(name: string, entry: string): Promise<void> {
  await openMenu(name);
  await press(withText('*[@role="menuitem"]', entry));
}

test('Ctrl+S keeps the project in one file, which another project can be made of', async () => {
  await page.keyboard.down('Control');
  await page.keyboard.press('s');
  await page.keyboard.up('Control');
  // The full sentence is compared, with the number of files that the backup leaves out.
  assert.equal(await notice('工程备份已保存'), '工程备份已保存；备份未包含 3 项素材文件，请另行保留。');
  const backup = join(backups(), 'film-latest.fbos');
  // The inode tells whether the file was replaced. A second backup of an unchanged project may
  // have the same content and size, but a new file put in place of the old one has another inode.
  const { ino: first } = statSync(backup);
  await press(action('shell.file'));
  await press(action('shell.file.save'));
  await until(() => statSync(backup).ino !== first, 'the next backup in place of the first');
  // Two backups were made, yet one file is there: the second took the place of the first and left
  // no temporary file beside it.
  assert.deepEqual(readdirSync(backups()), ['film-latest.fbos']);

  await bringIn(backup);
  // The id of the copy is not known beforehand. It is recognised by its prefix, which `film` does
  // not have.
  const copy = await until(
    async () => (await projects()).find((id) => id.startsWith('project_')),
    'the copy',
  );
  await isOpen(copy!);
  await until(async () => (await page.title()).endsWith(' 2 – Fabrio'), 'a name of its own');
  const { document } = (await setup.request(`/api/projects/${copy}`)) as ProjectSnapshot;
  // The backup holds no media files, so the node `still` arrives marked as missing its asset,
  // while the two others come through without that mark and in the same order.
  assert.deepEqual(
    document.nodes.map(({ id, data }) => [id, data.assetMissing === true]),
    [
      ['idea', false],
      ['still', true],
      ['notes', false],
    ],
  );
});

test('a project file that is too large is refused before it is read', async () => {
  const large = join(setup.projectsRoot, 'large.fbos');
  // One megabyte over the limit that the message names. The content is nothing but zeros and no
  // project at all, so a complaint about size instead of format shows that the size was looked at
  // first.
  writeFileSync(large, Buffer.alloc(33 * 1024 * 1024));
  const before = await projects();
  await bringIn(large);
  assert.equal(await notice('工程导入失败'), '工程导入失败：工程文件超过 32 MB，请减少文字内容后重试。');
  // The page is shared, so the notice has to be closed before the next test uses it.
  await press(withText('button', '知道了'));
  assert.deepEqual(await projects(), before);
});

test('a broken project can be moved out of the list, and a healthy one can not', async () => {
  mkdirSync(join(setup.projectsRoot, 'broken'));
  writeFileSync(join(setup.projectsRoot, 'broken', 'project.sqlite'), 'garbage');
  // The folder was made behind the back of the page, so the list is read anew. No title can be
  // read from this database; the row goes by the name of its folder.
  await page.reload();
  await chooseInMenu('broken', '移出项目库…');
  await press(withText('button', '移出'));
  await until(async () => !(await projects()).includes('broken'), 'the end of it');
  const [kept] = readdirSync(join(setup.projectsRoot, '_quarantine'));
  const database = join(setup.projectsRoot, '_quarantine', kept!, 'project.sqlite');
  assert.equal(readFileSync(database, 'utf8'), 'garbage');

  // Listed as broken, but readable again when it comes to it.
  await setup.request('/api/projects', { projectId: 'mended', initialDocument: SHORT });
  const file = join(setup.projectsRoot, 'mended', 'project.sqlite');
  // The healthy bytes are kept in memory, so that the file can be damaged now and made whole again
  // while the menu is open.
  const whole = readFileSync(file);
  // Without `force` this throws when the folder is missing, so the test also relies on `.recovery`
  // being there right after the project is made.
  rmSync(join(setup.projectsRoot, 'mended', '.recovery'), { recursive: true });
  writeFileSync(file, 'garbage');
  await page.reload();
  await openMenu('mended');
  const moveOut = withText('*[@role="menuitem"]', '移出项目库…');
  // The entry has to be on screen while the file is still broken. Only then is the file mended, so
  // the request to move it out meets a project that can be read.
  await page.waitForSelector(moveOut);
  // The list may be read once more at any time, but an open menu stays as it is.
  writeFileSync(file, whole);
  await press(moveOut);
  await press(withText('button', '移出'));
  await page.waitForFunction(() =>
    document.body.textContent.includes('该项目当前可以正常读取，不能移出项目库。'),
  );
  assert.ok((await projects()).includes('mended'));
});

test('looking at a project leaves the canvas that is open in the workspace', async () => {
  const current = async () =>
    ((await setup.request('/api/projects/film')) as ProjectSnapshot).currentCanvasId;
  // The two things that must not change are noted first: the canvas stored as current for the
  // film, and the project named in the session. Both are compared at the end, after the detail
  // page has taken in a picture.
  const before = await current();
  const openNow = await page.evaluate(() => sessionStorage.getItem('quillion:active-project'));
  await chooseInMenu('片场', '进入项目详情');
  const detail = await page.waitForSelector('[data-source-route="project-detail"]');
  const looked = await detail!.evaluate((element) => element.getAttribute('data-project-id'));
  await page.waitForSelector('[data-form="embedded"] [data-asset-kind]');
  // Counts the assets of the project that are independent and not tombstoned, so others in the
  // read models cannot blur the comparison.
  const listed = async () =>
    Object.values(
      ((await setup.request(`/api/projects/${looked}/read-models`)) as ProjectReadModels).assets,
    ).filter(({ lifecycle, tombstoned }) => lifecycle === 'independent' && !tombstoned).length;
  const count = await listed();
  const input = await page.$('[data-form="embedded"] input[type="file"]');
  const picture = join(setup.projectsRoot, 'moon.png');
  // The added word gives the file bytes of its own, so it is not simply another copy of `PICTURE`.
  writeFileSync(picture, Buffer.concat([PICTURE, Buffer.from('moon')]));
  await (input as ElementHandle<HTMLInputElement>).uploadFile(picture);
  // Wants exactly one more. A picture taken in twice would let this wait run out unless it was
  // seen between the two.
  await until(async () => (await listed()) === count + 1, 'the picture in the library');
  await page.waitForFunction(() => document.body.textContent.includes('moon.png'));
  assert.equal(await current(), before);
  assert.equal(await page.evaluate(() => sessionStorage.getItem('quillion:active-project')), openNow);
});

test('a conversation that was put away is taken up again, or gone with every word', async () => {
  // An unusual phrase, because it is searched for in the raw files at the end and must not occur
  // there by chance.
  const words = 'Xylophon am Strand';
  // This is the detail page that the previous test left open. `$` does not wait, so without it the
  // test fails at the next line that uses it.
  const detail = await page.$('[data-source-route="project-detail"]');
  const place = (name: string) => detail!.evaluate((element, given) => element.getAttribute(given), name);
  const projectId = String(await place('data-project-id'));
  const canvasId = await place('data-canvas-id');
  const write = (path: string, member: object) => setup.edit(path, member, projectId);
  const own = { projectId, canvasId, createdAt: 1, updatedAt: 1, messages: [{ id: 'm', text: words }] };
  for (const id of ['first', 'second']) {
    const conversation = { ...own, id, title: `${id} ${words}`, status: 'closed' };
    await write('/api/agent/conversations/upsert', { conversation });
  }
  // The run carries the same words as its prompt and names `second` as its thread. So the search
  // at the end also tells whether the run kept them after that conversation was deleted.
  const request = { kind: 'provider-request', requestId: 'turn', provider: 'local', prompt: words };
  const run = { ...request, projectId, threadKey: 'second', status: 'outcome-unknown' };
  await write('/api/agent/runs/upsert', { run });
  // Made while the words are still stored, so the search through the files at the end takes in a
  // backup from that time.
  await setup.request(`/api/projects/${projectId}/save-backup`, {});

  await press(action('project-detail.canvas-chats-tab'));
  const rowOf = (id: string) => `::-p-xpath(//li[contains(., "${id} ${words}")])`;
  const control = async (id: string, label: string) => {
    const row = await page.waitForSelector(rowOf(id));
    await row!.evaluate(
      (element, name) => (element.querySelector(`[aria-label="${name}"]`) as HTMLElement).click(),
      label,
    );
  };
  await control('first', '恢复聊天');
  await page.waitForSelector(rowOf('first'), { hidden: true });
  // `second` is deleted while closed from the start. `first` was taken up again above, so it is
  // put away once more before its turn; switching to the other tab and back makes the list show
  // it.
  for (const id of ['second', 'first']) {
    if (id === 'first') {
      const conversation = { ...own, id, title: `${id} ${words}`, status: 'closed' };
      await write('/api/agent/conversations/upsert', { conversation });
      await press(action('project-detail.canvas-assets-tab'));
      await press(action('project-detail.canvas-chats-tab'));
    }
    await control(id, '删除聊天记录');
    await press(action('project.chats-delete-apply'));
    await page.waitForSelector(rowOf(id), { hidden: true });
  }
  const folder = join(setup.projectsRoot, projectId);
  // Goes through the bytes of each file in the project folder instead of asking the API. Words
  // left in freed pages of the database, in a journal or in a backup would be found too, and the
  // failure names the files that hold them.
  const left = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path).includes(words));
  assert.deepEqual(left, []);
  await press(action('shell.sidebar.skills'));
  await page.waitForSelector('[data-source-route="skills"]');
});

test('a project is archived, deleted and brought back, and gets another id', async () => {
  await setup.request('/api/projects', { projectId: 'short', initialDocument: { ...SHORT, title: '短片' } });
  await page.reload();
  await chooseInMenu('短片', '归档项目');
  // The notice ends with the path of the archive on a line of its own; it is the sole source of
  // the path that is typed in for each restore below.
  const path = (await notice('项目的完整副本已存入归档文件')).split('\n').at(-1)!;
  await press(withText('button', '知道了'));
  await chooseInMenu('短片', '删除项目');
  await press('[role="alertdialog"] [data-look="danger"]');
  await until(async () => !(await projects()).includes('short'), 'the end of it');
  // The id of a deleted project cannot be had again by plain creation: the answer is an error, not
  // a new project. The restore that follows does bring the id back.
  assert.match(
    JSON.stringify(await setup.request('/api/projects', { projectId: 'short', initialDocument: SHORT })),
    /not_found/,
  );
  const restore = async () => {
    await press(action('shell.file'));
    await press(action('shell.file.restore-archive'));
    await answer(path);
  };
  await restore();
  await until(async () => (await projects()).includes('short'), 'the project');

  // After the change the same content lives under `long`, and `short` is gone from the list. That
  // frees the old id for the next restore.
  await chooseInMenu('短片', '更改项目标识…');
  await answer('long');
  await until(async () => (await projects()).includes('long'), 'the project under its new id');
  assert.ok(!(await projects()).includes('short'));
  const { document } = (await setup.request('/api/projects/long')) as ProjectSnapshot;
  assert.deepEqual(document.nodes[0]?.data.text, 'cut');

  // Beside the one that it was made of, it comes back as another one.
  await restore();
  await until(async () => (await projects()).includes('short'), 'the project once more');
  // Counted when `short` and `long` are both there. The third restore meets its own id in use, has
  // to ask, and then adds exactly one project.
  const { length } = await projects();
  await restore();
  await press(withText('button', '恢复为另一个项目'));
  await until(async () => (await projects()).length === length + 1, 'another one beside it');
});

test('a canvas goes to another project and is shown there', async () => {
  await page.goto(`${setup.origin}/?project=film`);
  await isOpen('film');
  const canvas = `[data-action-ui-id="shell.sidebar.canvas.film-scene"]`;
  await press(canvas);
  await page.waitForSelector(`${canvas}[aria-current="page"]`);
  // `click()` returns undefined, so the comparison is true and the wait ends after one click. Were
  // the bare result returned, it would count as not yet done, and the menu would be clicked again
  // and again.
  await page.waitForFunction(
    (row) =>
      (
        document
          .querySelector(row)!
          .closest('[data-row]')!
          .querySelector('[aria-haspopup="menu"]') as HTMLElement
      ).click() === undefined,
    {},
    canvas,
  );
  // Has to be set up before the move is chosen, or its request could leave unseen.
  const movesSeen = await watchMoves();
  await press(withText('*[@role="menuitem"]', '移动到项目…'));
  await press(withText('*[@role="menuitem"]', '短片'));
  await isOpen('long');
  // The selector is the same as in the film, so the canvas must have kept its id and be the one
  // shown in the project it went to.
  await page.waitForSelector(`${canvas}[aria-current="page"]`);
  await page.waitForSelector('.native-canvas');
  const moved = (await setup.request('/api/projects/long?canvasId=film-scene')) as ProjectSnapshot;
  assert.equal(moved.document.nodes.length, 7);
  const current = async () =>
    ((await setup.request('/api/projects/long')) as ProjectSnapshot).currentCanvasId === 'film-scene';
  // Polled, because the page may show the canvas before the backend has stored it as current.
  await until(current, 'the canvas as the one to open next time');

  await chooseInMenu('短片', '更改项目标识…');
  await answer('final');
  await isOpen('final');
  await page.waitForSelector(`${canvas}[aria-current="page"]`);
  // Two requests end in `/move`: the one for the canvas and the one for the new project id. On
  // both occasions the page had to be closed to input, and the next line checks that it was opened
  // again.
  assert.deepEqual(movesSeen, ['blocked', 'blocked']);
  assert.equal(await page.evaluate(() => document.documentElement.inert), false);
});

test('a picture that a generation kept goes along with its canvas, and is brought back there', async () => {
  const canvasId = 'film-kept';
  await setup.request('/api/projects', { projectId: 'next', initialDocument: { ...SHORT, title: 'next' } });
  await setup.request('/api/projects/film/canvases', { canvasId, displayName: 'Kept' });
  const film = join(setup.projectsRoot, 'film');
  const shown = join(setup.projectsRoot, 'shown.png');
  const kept = join(film, 'exports', 'native-1.bin');
  mkdirSync(join(film, 'exports'), { recursive: true });
  // Each file gets its own path added to the picture. That makes the two differ, and the name
  // `native-1.bin` inside the bytes is what identifies the kept one at the end.
  for (const path of [shown, kept]) writeFileSync(path, Buffer.concat([PICTURE, Buffer.from(path)]));
  const item = { canvasId, kind: 'image', nodeId: 'card', sourcePath: shown };
  await setup.edit('/api/assets/import', item, 'film');
  // The failed generation is put together by hand: the card is in error and points to a file in
  // the exports folder of the film, from where the canvas is then moved away.
  const generationFailure = { status: 'recoverable-output', recoverableOutputPath: kept };
  const opened = (await setup.request(`/api/projects/film?canvasId=${canvasId}`)) as ProjectSnapshot;
  // Carries along everything the card already has, so the picture it shows stays with it whether
  // the data is merged or replaced.
  const patch = { data: { ...opened.document.nodes[0]!.data, status: 'error', generationFailure } };
  const failed = { canvasId, nodeId: 'card', patch };
  await setup.edit('/api/canvas/update-node', failed, 'film');
  const move = `/api/projects/film/canvases/${canvasId}/move`;
  assert.partialDeepStrictEqual(await setup.request(move, { targetProjectId: 'next' }), { moved: true });

  await page.goto(`${setup.origin}/?project=next`);
  await isOpen('next');
  await press(`[data-action-ui-id="shell.sidebar.canvas.${canvasId}"]`);
  await page.locator('[data-node-id="card"]').click();
  await page.locator('button::-p-text(恢复成品)').click();
  const pictures = async () => {
    const { document } = (await setup.request(`/api/projects/next?canvasId=${canvasId}`)) as ProjectSnapshot;
    return document.nodes.map(({ data }) => readFileSync(String(data.artifactPath)));
  };
  // Two nodes are the card and the recovered picture beside it. Their files are read from disk, so
  // a path that leads nowhere after the move fails here as well.
  await until(async () => (await pictures()).length === 2, 'the picture beside the card');
  assert.ok((await pictures()).some((bytes) => bytes.includes('native-1.bin')));
});
