// The tools of a film: begun on an empty card, applied to what is connected, and taken out of the program.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { JsonObject } from '../config/contracts/json-values.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action, card, fileDialog, takeShot } from './page-actions.ts';
import { until } from './until.ts';

const PROJECT = 'films';
/**
 * Bound to the file's own `after` and not to one test's context, because the tests below share
 * these films and the download folder inside `media.folder`.
 */
const media = createTestMedia({ after });
const downloadFolder = join(media.folder, 'downloads');
/**
 * Server, browser and canvas carry over from test to test, so the order of the tests matters:
 * later ones need the films that the first one puts on the cards, and the canvas count that the
 * ones before leave behind. `openPage` replaces `page`, so helpers read the variable at the time
 * of the call.
 */
let setup: BrowserSetup;
let page: Page;

/**
 * The id doubles as the title. Without an `assetId` the card starts empty, which is what the first
 * test needs.
 */
const node = (id: string, x: number, y: number) => ({
  id,
  type: 'video',
  position: { x, y },
  size: { width: 350, height: 260 },
  data: { title: id, status: 'idle', slots: [], currentSlotIndex: 0 },
});
/**
 * Both links end at `shot`, which is why a tool on that card has two films to ask about. No link
 * leads to `alone`, so there the same tool has to ask for a file.
 */
const link = (from: string) => ({
  id: `${from}-shot`,
  sourceNodeId: from,
  targetNodeId: 'shot',
  sourcePortId: 'canvas-source',
  targetPortId: 'canvas-target',
  purpose: 'input',
  dataType: 'asset',
  semanticType: 'derivation',
});
const initialDocument = {
  version: 1,
  title: 'Films',
  nodes: [node('one', 0, 0), node('two', 0, 400), node('shot', 600, 0), node('alone', 600, 400)],
  edges: [link('one'), link('two')],
};

/**
 * With `:enabled` the locator waits for a button that is still disabled instead of clicking it
 * without effect.
 */
const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
/** Results stand beside their sources, some of them out of sight. */
const select = async (id: string) => {
  // Fits the whole canvas into the window first; a header outside the view could not be clicked.
  await page.locator('button[aria-label="适应全部节点"]').click();
  await page.locator(`${card(id)} .node-card-header`).click();
};
/**
 * Reads what the server has stored, not what the page shows, so a check built on it also proves
 * that the change was saved.
 */
const stored = async (projectId = PROJECT) =>
  ((await setup.request(`/api/projects/${projectId}`)) as ProjectSnapshot).document.nodes;
const storedNode = async (id: string) => (await stored()).find((each) => each.id === id)!;
const shoot = (name: string) => takeShot(page, name);
/** What a tool has made of the node. */
const resultOf = (id: string, actionId: string): Promise<CanvasNode> =>
  until(async () => {
    // A result is recognised by its provenance: the action that made it and the asset it was made
    // from. Both are read anew at each attempt. Two results of the same action on the same film
    // could not be told apart, and the first in the document would be returned.
    const { assetId } = (await storedNode(id)).data;
    return (await stored()).find(({ data }) => {
      const { actionId: by, sourceAssetId } = (data.provenance ?? {}) as Record<string, unknown>;
      return by === actionId && sourceAssetId === assetId;
    });
  }, actionId) as Promise<CanvasNode>;

async function fill(id: string, file: string, shown = 'video'): Promise<void> {
  await select(id);
  // `fileDialog` gets the click as a function, so that it can listen for the dialog before the
  // click opens it.
  const chooser = await fileDialog(page, () =>
    page.locator(`${card(id)} ${action('canvas.placeholder-upload')}`).click(),
  );
  await chooser.accept([file]);
  // The upload counts as done once the card shows its medium: a `video` for films, an `img` when
  // the caller says so.
  await page.waitForSelector(`${card(id)} ${shown}`);
}

async function openPage(projectId = PROJECT): Promise<void> {
  // On the first call there is no page yet, hence the `?.`.
  await page?.close();
  page = await setup.open({ search: `?project=${projectId}`, viewport: { width: 1440, height: 900 } });
  // Repeated for each new page. With `allow` the browser keeps the proposed file name, and the
  // download test looks for `two.webm` by that name.
  const session = await page.createCDPSession();
  await session.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath: downloadFolder });
}

before(async () => {
  // Has to exist before `downloads` lists it, as `readdirSync` throws for a missing folder.
  mkdirSync(downloadFolder);
  // Both variables are set before the setup is opened, so that processes started by it can inherit
  // them. `fc-match` prints the path of the font that the system falls back to.
  process.env.FABRIO_VIDEO_TRACKING_PYTHON = '/usr/bin/python3';
  process.env.FABRIO_VIDEO_TRACKING_FONT = execFileSync('fc-match', ['-f', '%{file}'], { encoding: 'utf8' });
  setup = await openBrowserSetup({ hearsRequests: true });
  await setup.request('/api/projects', { projectId: PROJECT, initialDocument });
  const empty = { version: 1, title: 'Other', nodes: [], edges: [] };
  // Stays empty on purpose: the test about changing projects checks that no result strays into it.
  await setup.request('/api/projects', { projectId: 'other', initialDocument: empty });
  await openPage();
});
// If `before` fails early there is no setup to close, and the `?.` keeps that first error from
// being joined by a second one.
after(() => setup?.close());

test('a tool on an empty card asks which film, or for a file; who cancels has begun nothing', async () => {
  await fill('one', media.film('one.mp4'));
  // Runs inside the page, so it can use nothing but its argument. One pixel of tolerance absorbs
  // fractions in the layout.
  const isWhole = (film: Element) =>
    film.getBoundingClientRect().bottom <= film.parentElement!.getBoundingClientRect().bottom + 1;
  assert.ok(await page.$eval(`${card('one')} video`, isWhole), 'the film ends below its card');
  // A WebM beside the MP4 of the other card: the download test relies on this film keeping its own
  // ending.
  await fill('two', media.make('two.webm', '-f', 'lavfi', '-i', 'testsrc=s=320x180:d=2', '-c:v', 'libvpx'));

  await select('alone');
  // Nothing is connected to `alone`, so the tool opens the file dialog straight away.
  const chooser = await fileDialog(page, () => press('canvas.video-node.tool-region-repair'));
  await chooser.cancel();
  // The film comes after the cancelling. Had the cancelled tool been remembered, it would now
  // start on this film, and the two checks below would find its name in the data or its panel on
  // the page.
  await fill('alone', media.film('three.mp4'));
  assert.equal((await storedNode('alone')).data.editorTool, undefined);
  assert.equal(await page.$('.tool-panel'), null);

  await select('shot');
  await press('canvas.video-node.tool-region-repair');
  const menu = await page.waitForSelector(action('canvas.video-node.source-menu'));
  const titles = await menu!.$$eval('[role="menuitem"]', (rows) => rows.map((row) => row.textContent));
  assert.equal(titles.length, 2);
  await shoot('sources');
  // The second row is expected to be `two`, the source of the second edge in the document.
  await (await menu!.$$('[role="menuitem"]'))[1]!.click();
  await page.waitForSelector(action('canvas.video-tool.erase-subtitle.panel'));
  const { assetId } = (await storedNode('two')).data;
  // The empty card takes over the very asset of its source, so equal ids are enough to prove which
  // film was chosen.
  await until(async () => (await storedNode('shot')).data.assetId === assetId, 'the chosen film');
  await shoot('repair');
  await page.keyboard.press('Escape');
});

test('a film is chosen, or moved, by its picture and does not begin to play; a click on the chosen one plays it', async () => {
  await select('two');
  const film = (await page.$(`${card('two')} video`))!;
  const { x, y: top, height } = (await film.boundingBox())!;
  // Between its name and the bar of its player.
  const y = top + height * 0.4;
  // Returns a function for `until`, which measures the film anew each time. Two pixels of
  // difference are allowed.
  const isAt = (left: number) => async () => Math.abs((await film.boundingBox())!.x - left) < 2;
  const isStill = () => film.evaluate((player) => (player as HTMLVideoElement).paused);
  // The film was selected above, so a click with Shift takes it out of the selection again.
  await page.keyboard.down('Shift');
  await page.mouse.click(x + 40, y);
  await page.keyboard.up('Shift');
  assert.ok(await isStill(), 'a film plays that only left the selection');
  await page.mouse.move(x + 40, y);
  await page.mouse.down();
  // Intermediate steps give the page real mouse moves between pressing and releasing, which make
  // this a drag of 40 pixels and not a click.
  await page.mouse.move(x + 80, y, { steps: 4 });
  await page.mouse.up();
  await until(isAt(x + 40), 'the moved film');
  assert.ok(await isStill(), 'a film plays that was moved');
  // Undo brings the card back to `x`, so the clicks below can reuse the same point on the film.
  await page.locator('button[aria-label="撤销"]').click();
  await until(isAt(x), 'the film in its old place');
  // Drops the selection, so that the next click is one that chooses the film and not yet one that
  // plays it.
  await page.keyboard.press('Escape');
  await page.mouse.click(x + 40, y);
  await page.waitForSelector(`${card('two')} [data-selected]`);
  // `played` remembers past playback, too. A film that had started and stopped again would pass a
  // check of `paused`, but not this one.
  const hasPlayed = () => film.evaluate((player) => (player as HTMLVideoElement).played.length > 0);
  assert.equal(await hasPlayed(), false, 'a film plays that was only chosen');
  // Same point, but the film is chosen by now, so this click has to play it.
  await page.mouse.click(x + 40, y);
  await until(hasPlayed, 'the film playing');
});

test('one of several results gets a node of its own', async () => {
  const [{ data }, { data: others }] = [await storedNode('alone'), await storedNode('two')];
  // Builds a card with two takes: the first is its own film, the second borrows the film of `two`.
  // `currentSlotIndex` 0 keeps its own film in front.
  const slots = [data, others].map(({ assetId, videoUrl: url, duration }, index) => ({
    id: `take-${index}`,
    round: index + 1,
    status: 'ready',
    assetId,
    url,
    duration,
  }));
  const patch = { data: { ...data, slots, currentSlotIndex: 0 } };
  const request = { nodeId: 'alone', patch };
  await setup.edit('/api/canvas/update-node', request, PROJECT);
  await select('alone');
  await page.waitForSelector(`${card('alone')} .media-slot:nth-child(2)`);
  await shoot('results');
  await press('canvas.video-node.sub-video-card.split');
  // The document has four nodes, at the indexes 0 to 3, so index 4 stays undefined until the split
  // has added its node.
  const split = (await until(async () => (await stored())[4], 'its node')) as CanvasNode;
  // The new node carries the second take, while the card it came from keeps its own film.
  assert.deepEqual(
    [split.data.assetId, (await storedNode('alone')).data.assetId],
    [others.assetId, data.assetId],
  );
  await select(split.id);
  await page.keyboard.press('Delete');
  // Back to four nodes, the number that the next test waits for after its own clearing up.
  await until(async () => (await stored()).length === 4, 'the canvas as it was');
});

test('a film takes over the colours of another one', async () => {
  await select('two');
  await page.keyboard.down('Shift');
  // Clicks the header directly, because `select` clicks without Shift held by itself and first
  // moves the view. The order matters: `two` is chosen first and gets changed, `one` is added and
  // gives the colours.
  await page.locator(`${card('one')} .node-card-header`).click();
  await page.keyboard.up('Shift');
  await press('canvas.selection.color-match');
  await shoot('colours');
  await press('canvas.color-match.start');
  // Matching is stored as an ordinary colour adjustment of `two`; what sets it apart is the
  // `colorMatch` entry, which names the film the colours came from.
  const { id, data } = await resultOf('two', 'video.color-adjust');
  const { referenceAssetId } = (data.provenance as JsonObject).colorMatch as JsonObject;
  assert.equal(referenceAssetId, (await storedNode('one')).data.assetId);
  // The node of the result has to be reachable by the mouse, so the dialog must be gone before it
  // is selected.
  await page.waitForSelector(action('canvas.color-match.dialog'), { hidden: true });
  await select(id);
  await page.keyboard.press('Delete');
  await until(async () => (await stored()).length === 4, 'the canvas as it was');
});

/**
 * Chromium writes an unfinished download under the ending `.crdownload`. Leaving those out means
 * that a name appears here once its file is complete.
 */
const downloads = () => readdirSync(downloadFolder).filter((name) => !name.endsWith('.crdownload'));
const choose = async (selectId: string, option: string) => {
  await press(selectId);
  await page.locator(`[role="listbox"] ::-p-text(${option})`).click();
};
/**
 * Opens the panel, hands over the file, waits for its name in the list and closes the panel with
 * the same button. The file also gets a node on the canvas, which later steps look up, so the
 * count of nodes grows with each call.
 */
const bring = async (file: string) => {
  await press('canvas.assets');
  const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(file);
  await page.waitForSelector(`${action('canvas.assets-list')} ::-p-text(${basename(file)})`);
  await press('canvas.assets');
};

test('a film is saved under the ending that it has, with its subtitles in the picture or not at all', async () => {
  await select('two');
  await press('canvas.video-node.tool-download');
  await until(() => downloads().includes('two.webm'), 'the film');

  const lines = join(media.folder, 'lines.srt');
  // A single cue, from second 0 to second 1; the check of the text track below expects exactly
  // one.
  writeFileSync(lines, '1\n00:00:00,000 --> 00:00:01,000\n████████\n');
  await bring(lines);
  await select('one');
  await press('canvas.video-node.tool-subtitle-generate');
  await choose('canvas.video-tool.subtitle-generate.source', 'lines.srt');
  // Chooses subtitles that stay separate from the picture. They then reach the player as a text
  // track, which is what the next check looks at.
  await page.locator('::-p-text(独立字幕)').click();
  await press('canvas.video-tool.subtitle-generate.apply');
  const spoken = await resultOf('one', 'video.subtitle-generate');
  await select(spoken.id);
  // The function runs in the page, so the selector is handed in as an argument. `cues` is null
  // while a track is disabled, hence the `?.`; waiting for one cue proves that the track is loaded
  // as well as shown.
  await page.waitForFunction(
    (film) =>
      [...document.querySelector<HTMLVideoElement>(film)!.textTracks].some(
        ({ mode, cues }) => mode === 'showing' && cues?.length === 1,
      ),
    {},
    `${card(spoken.id)} video`,
  );
  await shoot('subtitled');
  await press('canvas.video-node.tool-download');
  // `two.webm` is the first file in the folder, so a count of two means that this film has
  // arrived.
  await until(() => downloads().length === 2, 'the film with its subtitles');

  // The subtitles are an asset of their own. Its id leads to the node that knows the path on disk.
  const { subtitleTrack } = spoken.data as { subtitleTrack: { assetId: string } };
  const file = (await stored()).find(({ data }) => data.assetId === subtitleTrack.assetId)!;
  // Without the file the film cannot be joined with its subtitles. The card then has to say so,
  // and must not quietly hand out the film without them: the count of downloads stays at two.
  rmSync(String(file.data.artifactPath));
  await press('canvas.video-node.tool-download');
  await page.waitForSelector(
    `${card(spoken.id)} [role="alert"] ::-p-text(字幕视频尚未完成导出，未下载原始无字幕视频。)`,
  );
  assert.equal(downloads().length, 2);
});

test('a card shows how far its film is; who cancels finds all as it was, and may begin anew', async () => {
  // Two minutes of film keep the resizing busy long enough to see its progress and to cancel it.
  await bring(media.film('long.mp4', { size: '320x180', seconds: 120 }));
  const isLong = ({ type, data }: CanvasNode) => type === 'video' && data.title === 'long.mp4';
  const long = await until(async () => (await stored()).find(isLong), 'the film');
  const resize = async (id: string) => {
    await select(id);
    await press('canvas.video-node.more');
    await press('canvas.video-node.tool-resize');
    await press('canvas.video-tool.resize.apply');
  };
  // Taken after the long film was added and before the resizing begins, so an equal count after
  // cancelling shows that no half-made node was left.
  const count = (await stored()).length;
  await resize(long!.id);
  await page.waitForSelector(`${card(long!.id)} progress`);
  await shoot('progress');
  await press('canvas.media-operation.cancel');
  await page.waitForSelector(action('canvas.media-operation.status'), { hidden: true });
  await shoot('cancelled');
  assert.equal((await stored()).length, count);

  // Another film goes through the same steps, which shows that the cancelled run does not block a
  // new one.
  await resize('one');
  const { id, data, position } = await resultOf('one', 'video.resize');
  assert.equal(await page.$(`${card(long!.id)} [role="alert"]`), null, 'what was cancelled is no error');
  // The panel was applied as it opened, so this width comes from its preset values.
  assert.equal(pixelsOf(String(data.artifactPath)).width, 2560);
  assert.ok(position.x > (await storedNode('one')).position.x, 'beside its source');
  // `count` includes the long film but not the new result. With the result there are `count` + 1
  // nodes; deleting both leaves `count` - 1.
  for (const made of [id, long!.id]) {
    await select(made);
    await page.keyboard.press('Delete');
  }
  await until(async () => (await stored()).length === count - 1, 'the canvas as it was');
});

test('the comparison ends on the last colours; a table of colours gives the same look after a restart', async () => {
  const asked: string[] = [];
  // Listens before the tool is opened, so that the first preview is collected as well. Each entry
  // is the body of one request.
  page.on('request', (request) => {
    if (request.url().endsWith('/api/media/inspect')) asked.push(request.postData() ?? '');
  });
  await select('one');
  await press('canvas.video-node.tool-color-adjust');
  const preview = action('canvas.media-color.preview');
  await page.waitForSelector(`${preview} figure:last-of-type img`);
  const slider = await page.waitForSelector('input[aria-label="亮度"]');
  await slider!.focus();
  // Each press moves the slider by one, so forty presses from 0 must end at 40.
  for (let step = 0; step < 40; step += 1) await page.keyboard.press('ArrowRight');
  // While a preview is being made its status is shown. Once that is gone, the last entry in
  // `asked` belongs to the last position of the slider.
  await page.waitForSelector(`${preview} [role="status"]`, { hidden: true });
  assert.equal(JSON.parse(asked.at(-1)!).colorSettings.brightness, 40);
  // The presses come faster than pictures can be made, so several of them have to share one
  // request. One request for each press would already give 40.
  assert.ok(asked.length < 40, `${asked.length} previews`);

  const importLut = async (name: string, content: string) => {
    const path = join(media.folder, name);
    writeFileSync(path, content);
    const chooser = await fileDialog(page, () => press('canvas.video-tool.color-adjust.import'));
    await chooser.accept([path]);
  };
  // A file with the right ending but no table in it must be refused with a message.
  await importLut('letter.cube', 'Dear colours,');
  await page.waitForSelector('.color-adjust-problem ::-p-text(不是有效的 .cube LUT 文件。)');
  // Red and blue change places.
  const swapped = '0 0 0\n0 0 1\n0 1 0\n0 1 1\n1 0 0\n1 0 1\n1 1 0\n1 1 1\n';
  // Size 2 means 2 × 2 × 2 = 8 rows, with red changing fastest. The second row therefore stands
  // for pure red, and it holds `0 0 1`, which is blue.
  await importLut('swapped.cube', `LUT_3D_SIZE 2\n${swapped}`);
  await page.waitForSelector(`${action('canvas.video-tool.color-adjust.look')} ::-p-text(swapped.cube)`);
  await shoot('look');
  await page.keyboard.press('Escape');
  // `Object` turns missing settings into an empty object, as `in` would throw on undefined. The
  // wait is needed because the server is stopped next, and the look has to be stored by then.
  await until(async () => 'lutAssetId' in Object((await storedNode('one')).data.editorSettings), 'the look');

  await setup.stopServer();
  await setup.startServer();
  // A new page as well as a new server: what the tool applies below can come from nowhere but the
  // stored settings.
  await openPage();
  await select('one');
  await press('canvas.video-node.tool-color-adjust');
  await press('canvas.video-tool.color-adjust.apply');
  const { data } = await resultOf('one', 'video.color-adjust');
  // Takes one point at 44 % of the width and 30 % of the height, in relative terms, so that source
  // and result may differ in size.
  const blueBar = ({ artifactPath }: JsonObject) => {
    const { width, height, at } = pixelsOf(String(artifactPath), 0);
    return at(Math.round(width * 0.44), Math.round(height * 0.3));
  };
  const [red, , blue] = blueBar(data) as number[];
  const [redBefore, , blueBefore] = blueBar((await storedNode('one')).data) as number[];
  // First makes sure that the point really is blue in the source, then that red outweighs blue in
  // the result. Wide margins instead of exact values leave room for what encoding does to colours.
  assert.ok(
    blueBefore! > redBefore! + 100 && red! > blue! + 50,
    `${redBefore} ${blueBefore}, ${red} ${blue}`,
  );
});

test('a thing in a film is marked, and gets an effect that is followed', async () => {
  await select('one');
  await press('canvas.video-node.more');
  // The tool is disabled, and its label has to begin with 需要, "needs", so that somebody pointing
  // at it learns what is lacking.
  await page.waitForSelector(
    `${action('canvas.video-node.tool-crop-replace')}[data-hover-label^="需要"]:disabled`,
  );
  await press('canvas.video-node.tool-track-composite');
  const panel = action('canvas.video-tool.track-composite.panel');
  const corner = await page.waitForSelector(`${panel} [data-handle="nw"]`);
  await shoot('tracking');
  const { x, y } = (await corner!.boundingBox())!;
  // Grabs the handle 4 pixels inside its corner and drags it to 40 left of and 20 above that
  // corner: a move of 44 by 24 pixels that makes the marked area larger.
  await page.mouse.move(x + 4, y + 4);
  await page.mouse.down();
  await page.mouse.move(x - 40, y - 20, { steps: 4 });
  await page.mouse.up();
  // In a picture without texture nothing can be followed.
  await choose('canvas.video-tool.track-composite.mode', '固定在画面');
  await press('canvas.video-tool.track-composite.add-effect');
  // A text has to say something.
  await page.waitForSelector(`${action('canvas.video-tool.track-composite.apply')}:disabled`);
  await page.type(`${panel} input[maxlength="160"]`, 'Anna');
  await shoot('tracking-text');
  await press('canvas.video-tool.track-composite.apply');
  const { data } = await resultOf('one', 'video.track-composite');
  // The provenance names the engine that did the work, so a result made in some other way would be
  // noticed here.
  assert.equal((data.provenance as JsonObject).engine, 'opencv-cpu');
});

test('who opens another project while a film is enhanced finds the result where it was begun', async () => {
  await select('alone');
  // With all results in view the cards are too small for tools: one goes nearer.
  await page.keyboard.press('f');
  await press('canvas.video-node.more');
  await press('canvas.video-node.tool-enhance');
  await choose('canvas.video-tool.enhance.engine', '本地 CPU');
  await press('canvas.video-tool.enhance.apply');
  // The panel closes when the job has been taken on; the other project is opened after that, while
  // the work goes on.
  await page.waitForSelector('.tool-panel', { hidden: true });
  await page.locator('[aria-label="展开Other"]').click();
  await page.locator(action('shell.sidebar.canvas.other')).click();
  // The card of `alone` vanishing is the sign that the page now shows the other project.
  await page.waitForFunction(() => !document.querySelector('[data-node-id="alone"]'));
  // Looks in the stored `films` project, whatever the page shows. The two checks after it make
  // sure that the result was neither stored in nor drawn on the project that is open.
  await resultOf('alone', 'video.enhance');
  assert.deepEqual(await stored('other'), []);
  assert.equal(await page.$('.native-canvas-active[data-node-id]'), null);
});

test('a tool on an empty picture asks which of two to take', async () => {
  // The same layout as the films, with the type overwritten after the spread. `alone` is left out.
  const nodes = [node('one', 0, 0), node('two', 0, 400), node('shot', 600, 0)].map((each) => ({
    ...each,
    type: 'image',
  }));
  const document = { version: 1, title: 'Pictures', nodes, edges: [link('one'), link('two')] };
  await setup.request('/api/projects', { projectId: 'pictures', initialDocument: document });
  await openPage('pictures');
  for (const [id, source] of [
    ['one', 'testsrc'],
    ['two', 'testsrc2'],
  ] as const) {
    const file = media.picture(`${id}.png`, `${source}=s=320x180`);
    await fill(id, file, 'img');
  }
  await select('shot');
  await press('canvas.image-node.tool-crop');
  const menu = await page.waitForSelector(action('canvas.image-node.source-menu'));
  await shoot('pictures');
  await (await menu!.$$('[role="menuitem"]'))[1]!.click();
  // `storedNode` looks in the project of the films, so this test needs a lookup of its own.
  const dataOf = async (id: string) => (await stored('pictures')).find((each) => each.id === id)!.data;
  const { assetId } = await dataOf('two');
  await until(async () => (await dataOf('shot')).assetId === assetId, 'the chosen picture');
});

test('pictures go from their cards onto the timeline of one clip editor, and from its card to Jianying', async () => {
  // One number for each clip editor on the canvas: how many clips lie on its `v1` track. It needs
  // the two pictures that the test before has put into this project.
  const clips = async () => {
    const editors = (await stored('pictures')).filter(({ data }) => data.pluginId === 'clip-studio');
    return editors.map(
      ({ data }) => (data.legacyPluginState as { tracks: { v1: object[] } }).tracks.v1.length,
    );
  };
  await openPage('pictures');
  await select('one');
  await press('canvas.image-node.add-to-clip');
  // Without an editor the joined text is empty, with one editor and one clip it is `1`, and with
  // two editors it would contain a comma.
  await until(async () => (await clips()).join() === '1', 'the first picture on its timeline');
  await select('two');
  await press('canvas.image-node.add-to-clip');
  await page.waitForSelector('.ui-toast ::-p-text(已添加到剪辑台)');
  // One entry with the value 2: the second picture joined the existing editor instead of opening
  // another.
  assert.deepEqual(await clips(), [2]);
  const editor = (await stored('pictures')).find(({ data }) => data.pluginId === 'clip-studio')!;
  await page.locator(`${card(editor.id)} .node-card-header`).click({ button: 'right' });
  await page.locator('[role="menu"] ::-p-text(导出剪映草稿)').click();
  await page.waitForSelector('[role="alertdialog"] ::-p-text(剪映草稿已保存)');
});
