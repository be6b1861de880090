// The 3D stage: set, played, photographed and filmed as a person does it.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Answer } from '../server/test-server.ts';
import { openApplicationSetup } from './application-setup.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { PATIENCE_MS, until } from './until.ts';

const projectId = 'default';
/**
 * Gives a selector, so callers can add a state to it, such as :disabled or [aria-pressed="true"].
 */
const stage = (id: string) => action(`canvas.director-stage.${id}`);
const FIGURE = 'actor-main';
const MOMENT_MS = 100;

let setup: BrowserSetup;
let page: Page;
// One page and one stage serve the tests down to the locked canvas, and they run in order on what
// the earlier ones left behind. A test moved or run alone may find other actors, paths or films.
before(async () => {
  setup = await openBrowserSetup();
  page = await setup.open();
  await page.locator(action('canvas.add-node-menu')).click();
  await page.locator(action('canvas.add.plugin:3d-director-stage')).click();
  await openStage(page);
});
after(() => setup.close());

const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
/**
 * Reads the project from the server anew at each call. What scene and figure return is therefore
 * what has been stored, not what the screen shows at the moment.
 */
const card = async (): Promise<Answer> => {
  const { document } = await ask(`/api/projects/${projectId}`);
  return document.nodes.find(({ data }: Answer) => data.pluginId === '3d-director-stage');
};
const scene = async (): Promise<Answer> => (await card()).data.legacyPluginState;
const figure = async () => (await scene()).actors.find(({ id }: Answer) => id === FIGURE);

const shoot = (name: string, from = page) => takeShot(from, name);
const statusOf = (from: Page) =>
  from.$eval('.stage-tabs [role="status"]', ({ textContent }) => textContent ?? '');
/**
 * Looks at the status again and again, so a text that is replaced between two looks can be missed.
 * The default page is read at each call, after the setup has assigned it.
 */
const told = (text: RegExp, from = page) =>
  until(
    async () => text.test(await statusOf(from)),
    String(text),
    () => statusOf(from),
  );

async function openStage(from: Page): Promise<void> {
  await until(async () => {
    const launcher = await from.$(action('canvas.plugin-node.open-launcher'));
    // The key is pressed again at each attempt while the launcher is absent, and no more once it
    // is found. The function ends when the status names Three/WebGL, so it does not suit a page
    // that draws without it.
    if (!launcher) await from.keyboard.press('f');
    return launcher;
  }, 'the card of the stage');
  await from.locator(action('canvas.plugin-node.open-launcher')).click();
  await told(/Three\/WebGL/, from);
}

/** What the program that compares says of two pictures alike, of an empty one, and of one outside the project. */
const comparisons = () =>
  page.evaluate(async (project) => {
    const backend = window.localBackend!;
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d')!;
    // All pictures share one canvas of the default 300 by 150, so white must first cover the last
    // one. The rectangle spans 90 to 150 across and 30 to 110 down. Drawn in white, it leaves a
    // picture with nothing in front.
    const pictureOf = (colour: string) => {
      context.fillStyle = 'white';
      context.fillRect(0, 0, canvas.width, canvas.height);
      context.fillStyle = colour;
      context.fillRect(90, 30, 60, 80);
      return canvas.toDataURL('image/jpeg');
    };
    const captures = Object.entries({ a: 'green', b: 'green', flat: 'white' }).map(([name, colour]) => ({
      id: `capture-${name}-f0`,
      dataUrl: pictureOf(colour),
    }));
    const staged = await backend.stageDirectorSnapshotBatch!({ projectId: project, captures });
    // A failed staging comes back as a list with its error alone, so the comparison in the test
    // fails and shows the reason.
    if (!staged.ok) return [staged.error];
    const [one, same, flat] = staged.paths as [string, string, string];
    const compare = async (renderPath: string, referencePath: string) => {
      const requestId = crypto.randomUUID().replaceAll('-', '');
      const request = { requestId, projectId: project, renderPath, referencePath };
      // A refusal can come as an answer that is not ok or as a rejected promise. Both are reduced
      // to their code, so the test can compare plain values.
      try {
        const answer = await backend.directorModelCompare!(request);
        return answer.ok ? [answer.composite_score, answer.verdict] : answer.error.code;
      } catch (error) {
        return (error as { code?: string }).code ?? String(error);
      }
    };
    return [await compare(one, same), await compare(flat, same), await compare(one, '../reference.jpg')];
  }, projectId);

/** Where the screen shows something of the stage. */
async function seen(id: string): Promise<{ left: number; top: number; width: number; height: number }> {
  return until(async () => {
    const found = await page.$eval(
      '.stage-viewport canvas',
      (canvas, wanted) => {
        // The stage writes where its entities are as JSON on the canvas, measured from the canvas
        // corner. The mouse needs page coordinates, so the corner is added: a canvas at 300 with
        // an entity at 120 gives 420. Without the attribute the list is empty and the search goes
        // on.
        const { entities = [] } = JSON.parse(canvas.dataset.directorVisibilityDiagnostics ?? '{}');
        const entity = entities.find((each: { id: string }) => each.id === wanted);
        const { left, top } = canvas.getBoundingClientRect();
        return entity && { ...entity, left: left + entity.left, top: top + entity.top };
      },
      id,
    );
    // An entity that is missing or has no width gives false here, which makes the wait try again.
    return found?.width > 0 && found;
  }, `${id} in sight`);
}

async function dragFigure(by: number): Promise<void> {
  await page.click(`[data-scene-entity="${FIGURE}"]`);
  await page.click(stage('gizmo.translate'));
  await page.waitForSelector(`${stage('gizmo.translate')}[aria-pressed="true"]`);
  // Its handles are drawn with the next frames.
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  const { left, top, width, height } = await seen(FIGURE);
  // Grabs the figure in the middle of its width and just above its lower edge. With top 100 and
  // height 200, y is 294.
  const [x, y] = [left + width / 2, top + height * 0.97];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The way is made in two halves of four steps, so 60 pixels pass through 30 and arrive as a run
  // of small moves. The button stays down for the picture and is released after it.
  await page.mouse.move(x + by / 2, y, { steps: 4 });
  await page.mouse.move(x + by, y, { steps: 4 });
  await shoot('stage-drag');
  await page.mouse.up();
}

test('what is set and dragged on the stage is stored while other cards move, and taken back', async () => {
  let isMoving = true;
  const note = { id: 'note', type: 'text', position: { x: 900, y: 0 }, data: { title: '', text: 'note' } };
  await setup.edit('/api/canvas/add-node', { node: note });
  // Runs beside the whole test and writes the note's place about every tenth of a second. The
  // stage's own changes have to survive these writes to the same project.
  const moving = (async () => {
    for (let y = 0; isMoving; y += 1) {
      await setup.edit('/api/canvas/update-node', { nodeId: 'note', patch: { position: { x: 900, y } } });
      await sleep(MOMENT_MS);
    }
  })();
  await page.click(stage('add-prop'));
  await told(/添加道具完成/);
  await page.click(stage('add-character'));
  await told(/添加角色完成/);
  await dragFigure(60);
  await told(/视口变换完成/);
  // Kept to compare with the place after redo. The undo between them has to lead back to the
  // origin, where the figure stood before the drag.
  const { position: dragged } = await figure();
  assert.notDeepEqual(dragged, [0, 0, 0]);
  await page.click(stage('undo'));
  await told(/撤销完成/);
  assert.deepEqual((await figure()).position, [0, 0, 0]);
  await page.click(stage('redo'));
  await told(/重做完成/);
  isMoving = false;
  // The flag ends the loop after its current round. Waiting for it lets the last write finish
  // before the scene is read, and brings up an error if one of the writes failed.
  await moving;
  const { actors, props } = await scene();
  // One actor was there from the start and one was added, which with the single prop makes the 3
  // objects counted after the reload.
  assert.deepEqual([actors.length, props.length, (await figure()).position], [2, 1, dragged]);
  await page.reload();
  await openStage(page);
  assert.equal(await page.$eval('.stage', (element) => element.getAttribute('data-scene-object-count')), '3');
});

test('what is typed in haste or only half is there when the stage opens again', async () => {
  const { position } = await figure();
  await page.click(`[data-scene-entity="${FIGURE}"]`);
  const field = await page.waitForSelector('.stage-number input[aria-label="X"]');
  // Three clicks select what the field holds, so the digit replaces it. Tab then moves on to the
  // next field and selects its content in turn, which puts 2, 3 and 4 into X, Y and Z.
  await field!.click({ count: 3 });
  for (const digit of '234') {
    await page.keyboard.type(digit);
    await page.keyboard.press('Tab');
  }
  const isPlaced = async (...place: number[]) => (await figure()).position.join() === place.join();
  await until(() => isPlaced(2, 3, 4), 'all three numbers', figure);
  // The keyboard takes back what one sees here. What stands in a field counts without leaving it.
  await page.focus('.plugin-editor-host');
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  // One press takes back the last field and leaves the other two, so each number has to be a step
  // of its own in the history.
  await until(() => isPlaced(2, 3, position[2]), 'the last number taken back', figure);
  await field!.click({ count: 3 });
  await page.keyboard.type('1');
  // No Tab follows the 1, so the field still has the focus while the stored place must already
  // read 1, 3 and the old Z.
  await until(() => isPlaced(1, 3, position[2]), 'the number without a press', figure);

  await page.click(stage('add-path'));
  await told(/添加镜头路径完成/);
  const course = await page.waitForSelector('.stage-source');
  const whole = await course!.evaluate((text) => (text as HTMLTextAreaElement).value);
  // Leaves the source with three characters that do not finish anything, then closes the editor at
  // once. Only the length is compared later, so it does not matter where the cursor stood.
  await course!.type('orb');
  await page.click(action('canvas.plugin-editor-chrome.close'));
  await page.waitForSelector('.stage', { hidden: true });
  await page.reload();
  await openStage(page);
  await page.locator('.stage ::-p-text(镜头路径 1)').click();
  const left = await page.waitForSelector('.stage-source');
  const text = await left!.evaluate((area) => (area as HTMLTextAreaElement).value);
  assert.equal(text.length, whole.length + 3, text);
  await page.click(stage('remove'));
  await told(/移除完成/);
});

test('a camera path is played and becomes a film, and a picture is taken once', async () => {
  await page.click(stage('add-path'));
  await told(/添加镜头路径完成/);
  await page.click(stage('view.camera'));
  await page.click(stage('play'));
  await sleep(1500);
  await shoot('stage-play');
  await page.click(stage('export'));
  // The pattern also accepts the texts of a failure. The wait then ends at once and the check of
  // the length reports the status, instead of the time running out.
  await told(/MP4 导出完成|UNAVAILABLE|failed|失败/);
  // Without a length in the status the match is replaced by an empty list, seconds becomes NaN,
  // and the comparison below is false. Anything from 3.7 to 4.3 seconds passes.
  const [, seconds] = /· ([\d.]+)s/.exec(await statusOf(page)) ?? [];
  assert.ok(Math.abs(Number(seconds) - 4) <= 0.3, await statusOf(page));
  const made = async (type: string) =>
    (await ask(`/api/projects/${projectId}`)).document.nodes.filter((each: Answer) => each.type === type);
  assert.equal((await made('video')).length, 1);

  // Both presses come before the page can do anything else.
  await page.evaluate((selector) => {
    // Kept on window because later calls into the page are separate functions and could not reach
    // a local variable.
    const seenTexts: string[] = [];
    Object.assign(window, { seenTexts });
    const status = document.querySelector('.stage-tabs [role="status"]')!;
    // The observer has to be in place before the clicks. It gathers the texts as they change, so a
    // short busy is found afterwards even when the finished text has long replaced it.
    new MutationObserver(() => seenTexts.push(status.textContent ?? '')).observe(status, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    const button = document.querySelector<HTMLElement>(selector)!;
    button.click();
    button.click();
  }, stage('export-picture'));
  const seenStatuses = () => page.evaluate(() => (window as Answer).seenTexts as string[]);
  const isTaken = async () => (await seenStatuses()).some((text) => text.includes('真实快照完成'));
  await until(isTaken, 'the picture', seenStatuses);
  const statuses = await seenStatuses();
  // The second press has to be answered with busy, and the single image node below shows that it
  // made no picture of its own.
  assert.ok(
    statuses.some((text) => text.startsWith('busy')),
    statuses.join(' | '),
  );
  assert.equal((await made('image')).length, 1);
});

test('a scene that a program wrote shows what is sound in it, and the check names the rest', async () => {
  // Each step lies 0.12 higher and 0.1 further back than the one before, so the fifteenth stands
  // at a height of about 1.68 and a depth of about -1.4.
  const parts = Array.from({ length: 15 }, (_, index) => ({
    id: `step_${index}`,
    primitive: 'box',
    dimensions: [0.4, 0.1, 0.3],
    material: { color: '#22c55e' },
    transform: { position: [0, index * 0.12, -index * 0.1] },
  }));
  const stairs = { id: 'stairs', label: 'Stairs', position: [-1.4, 0, 0], parts };
  await setup.edit('/api/canvas/update-node', ({ nodes }) => {
    const { id, data } = nodes.find(({ data: each }) => each.pluginId === '3d-director-stage')!;
    const before = data.legacyPluginState as Answer;
    const walk = { id: 'walk', pathId: 'motion-walk', start: 0, duration: 4000, enabled: true };
    // Sound and broken entries are mixed on purpose: the camera path has a single point, and the
    // group names a member called nobody. The earlier state is spread first, so the actors stay.
    const legacyPluginState = {
      ...before,
      codeModels: [stairs],
      camPaths: [{ id: 'short', label: 'Short', points: [{ position: [0, 1, 2] }], duration: 1000 }],
      camTimeline: { tracks: [{ id: 'steps', kind: 'anim', targetId: FIGURE, clips: [walk] }] },
      characterGroups: [{ id: 'pair', memberIds: [FIGURE, 'nobody'] }],
    };
    return { nodeId: id, patch: { data: { ...data, legacyPluginState } } };
  });
  await page.waitForSelector('[data-scene-entity="stairs"]');
  await page.click(stage('view.director'));
  await page.click(stage('play'));
  await sleep(700);
  await shoot('stage-walk');
  await page.click(stage('diagnose'));
  await told(/发现 \d+ 个问题/);
  await page.click(stage('capture-models'));
  await told(/七视图接触表完成 · 1 组/);
  const sheets = readdirSync(setup.projectsRoot, { recursive: true }).map(String);
  // Exactly one capture may lie in the projects folder, and it has to be the grid. With none at
  // all, sheet is an empty text and the assertion fails with the list of files.
  const [sheet = '', ...others] = sheets.filter((name) => /capture-.*\.jpg$/.test(name));
  assert.ok(sheet.endsWith('-grid.jpg') && others.length === 0, sheets.join('\n'));
  if (process.env.SHOTS)
    copyFileSync(join(setup.projectsRoot, sheet), `${process.env.SHOTS}/stage-sheet.jpg`);
  // Comes after the count of sheets, because it stages captures of its own whose ids also begin
  // with capture-.
  assert.deepEqual(await comparisons(), [[1, 'strong'], 'COMPARE_FOREGROUND_EMPTY', 'INVALID_PATH']);
});

test('a film whose camera jumps at each second has every jump in its place, to the frame', async () => {
  const SECONDS = 3;
  const seconds = Array.from({ length: SECONDS }, (_, index) => index);
  await setup.edit('/api/canvas/update-node', ({ nodes }) => {
    const { id, data } = nodes.find(({ data: each }) => each.pluginId === '3d-director-stage')!;
    const views = seconds.map((index) => {
      // Neighbouring views lie far apart: the first three are about [-6, 1, 3], [2.2, 2, 7] and
      // [-5.6, 3, 3]. Each path holds the same point twice, so the camera rests within a second
      // and the picture changes at the cuts.
      const position = [(index % 2 ? 2 : -6) + index / 5, 1 + (index % 3), 3 + (index % 2) * 4];
      return { id: `view-${index}`, label: '', duration: 1000, points: [{ position }, { position }] };
    });
    // The clips meet without a gap or an overlap: 0 to 1000, 1000 to 2000 and 2000 to 3000.
    const clips = seconds.map((index) => ({
      id: `clip-${index}`,
      pathId: `view-${index}`,
      start: index * 1000,
      duration: 1000,
      enabled: true,
    }));
    const legacyPluginState = {
      ...(data.legacyPluginState as Answer),
      camPaths: views,
      camTimeline: { tracks: [{ id: 'cuts', kind: 'camera', clips }] },
    };
    return { nodeId: id, patch: { data: { ...data, legacyPluginState } } };
  });
  // The edit was made outside the page, so the export waits until the last clip has reached the
  // timeline.
  await page.waitForSelector('.stage-track [title="view-2"]');
  const films = async () =>
    (await ask(`/api/projects/${projectId}`)).document.nodes.filter(({ type }: Answer) => type === 'video');
  // An earlier test has left a film in this project, so the new one is recognised by an id that
  // was not there before.
  const before = (await films()).map(({ id }: Answer) => id);
  await page.click(stage('export'));
  const film = await until(
    async () => (await films()).find(({ id }: Answer) => !before.includes(id)),
    'the film',
    () => statusOf(page),
  );
  const [width, height] = [32, 18];
  // Passthrough keeps ffmpeg from doubling or dropping frames to even out their times, which would
  // hide a misplaced one. Gray gives one byte for each pixel, so a frame is 32 × 18 = 576 bytes.
  const seen = [
    '-fps_mode',
    'passthrough',
    '-vf',
    `scale=${width}:${height},format=gray`,
    '-f',
    'rawvideo',
    '-',
  ];
  const pixels = execFileSync('ffmpeg', ['-v', 'error', '-i', film.data.path, ...seen]);
  const size = width * height;
  const frames = Array.from({ length: pixels.length / size }, (_, at) =>
    pixels.subarray(at * size, (at + 1) * size),
  );
  // Adds up how far each pixel moved from the frame before. The first frame has none before it and
  // is compared with itself, which gives 0.
  const changes = frames.map((frame, at) =>
    frame.reduce((sum, value, pixel) => sum + Math.abs(value - (frames[at - 1] ?? frame)[pixel]!), 0),
  );
  // More than 576 in total means more than one grey level per pixel on average. Smaller
  // differences, such as those from compression, do not count as a jump.
  const jumps = changes.flatMap((change, at) => (change > size ? [at] : []));
  assert.equal(frames.length, SECONDS * 25);
  // With 25 frames a second and counting from 0, the cuts have to fall on frames 25 and 50 of the
  // 75.
  assert.deepEqual(
    jumps,
    seconds.slice(1).map((second) => second * 25),
    JSON.stringify(changes),
  );
});

test('on a locked canvas one looks around and plays, and changes nothing', async () => {
  // The lock stays on for this project, so a test that edits the shared stage has to stand before
  // this one. Those that follow open a setup of their own.
  await setup.edit('/api/canvas/patch', () => ({
    patch: [{ op: 'add', path: '/canvasLocked', value: true }],
  }));
  await page.waitForSelector(`${stage('add-prop')}:disabled`);
  await page.click(stage('view.camera'));
  await page.click(stage('play'));
  await until(
    async () => (await page.$eval('.stage-timeline time', ({ textContent }) => textContent)) !== '00:00.0',
    'a later moment',
  );
});

test('a machine that can’t draw in 3D shows where everything stands, and refuses to film it', async () => {
  const plain = await openBrowserSetup({ browserArguments: ['--disable-3d-apis'] });
  try {
    const flat = await plain.open();
    await flat.locator(action('canvas.add-node-menu')).click();
    await flat.locator(action('canvas.add.plugin:3d-director-stage')).click();
    // Opened by hand, since openStage would wait for Three/WebGL, which this browser never
    // reports.
    await flat.locator(action('canvas.plugin-node.open-launcher')).click();
    await told(/Canvas2D/, flat);
    await shoot('stage-flat', flat);
    await flat.click(stage('export'));
    await told(/VIDEO_EXPORT_UNAVAILABLE/, flat);
  } finally {
    await plain.close();
  }
});

test('in the application the figures are there too, and a still scene becomes a film of a second', async () => {
  const desktop = await openApplicationSetup();
  try {
    const window = await desktop.start();
    await window.locator(action('canvas.add-node-menu')).click();
    await window.locator(action('canvas.add.plugin:3d-director-stage')).click();
    await window.locator(action('canvas.plugin-node.open-launcher')).click();
    await told(/Three\/WebGL|UNAVAILABLE/, window);
    await window.locator(stage('export')).click();
    await told(/MP4 导出完成|UNAVAILABLE|失败|空/, window);
    const [, seconds] = /· ([\d.]+)s/.exec(await statusOf(window)) ?? [];
    // A status without a length gives NaN, which fails both comparisons, so an export that was
    // refused does not pass here.
    assert.ok(Number(seconds) > 0.7 && Number(seconds) < 1.3, await statusOf(window));
  } finally {
    await desktop.close();
  }
});

test('an application that is killed while it makes a film leaves no half one, and makes the next', async () => {
  const desktop = await openApplicationSetup();
  // Lists unfinished files too, those whose names begin with a dot. The wait below needs them to
  // notice that a film has begun, while films leaves them out.
  const exported = () =>
    readdirSync(desktop.folder, { recursive: true })
      .map(String)
      .filter((name) => /exports.*\.mp4$/.test(name));
  /** All that a person finds there, each of them whole. */
  const films = () => {
    const found = exported().filter((name) => !basename(name).startsWith('.'));
    const shown = ['-v', 'error', '-show_entries', 'format=duration', '-of', 'csv=p=0'];
    for (const name of found) {
      // ffprobe is told to print the bare duration, which Number can read. A file it cannot open
      // makes it exit with an error, and execFileSync then throws, so a broken film fails the test
      // either way.
      const seconds = Number(execFileSync('ffprobe', [...shown, join(desktop.folder, name)]));
      assert.ok(seconds > 0.7, `${name}: ${seconds}`);
    }
    return found.length;
  };
  try {
    const first = await desktop.start();
    await first.locator(action('canvas.add-node-menu')).click();
    await first.locator(action('canvas.add.plugin:3d-director-stage')).click();
    await openStage(first);
    await first.locator(stage('export')).click();
    const deadline = performance.now() + PATIENCE_MS;
    // In the very moment in which it begins.
    while (exported().length === 0) {
      assert.ok(performance.now() < deadline, 'no film has begun');
      // The pause is this short so that the kill comes soon after the file appears, while the film
      // is still being made.
      await sleep(1);
    }
    await desktop.kill();
    // A quick machine may have finished the film before the kill. The count is therefore taken
    // now, and the second run has to add one to it rather than reach a fixed number.
    const before = films();

    const second = await desktop.start();
    // The card was stored by the first run in the same folder, so it is opened again and not added
    // a second time.
    await openStage(second);
    await second.locator(stage('export')).click();
    await told(/MP4 导出完成|UNAVAILABLE|失败|空/, second);
    assert.match(await statusOf(second), /MP4 导出完成/);
    assert.equal(films(), before + 1, exported().join('\n'));
  } finally {
    await desktop.close();
  }
});
