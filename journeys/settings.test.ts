// The settings in the whole application: what is chosen holds after a restart, storage moves, and a key stands nowhere.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { ModelCatalogView } from '../config/contracts/models/catalog-view.ts';
import type { MediaRouteSettings } from '../config/contracts/models/media-routes.ts';
import { startBus, startPowerService, type TestBus } from '../desktop/runtime/system/test-power-service.ts';
import type { StorageMigrationJournal } from '../desktop/storage/storage-journal.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { openKeyring } from './keyring.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Drives the settings of one application through its real dialog, from keys, folders and addresses
 * to the move of the projects folder with restarts and interruptions. The tests share the page,
 * the profile and whatever section is open, so they depend on their order. Small helpers press and
 * fill controls by their action id and wait for the feedback text. Results are mostly read back
 * from the backend, the stored settings or the files, and not from the form alone. Each start that
 * is worked with hands over a new `page`, since the old one ended with its process.
 */
const KEY = 'sk-fabrio-fedcba9876543210';

let setup: ApplicationSetup;
let keyring: Awaited<ReturnType<typeof openKeyring>>;
let page: Page;
let bus: TestBus;
let power: Awaited<ReturnType<typeof startPowerService>>;
/** A chat server with one model. */
const asked: (string | undefined)[] = [];
/**
 * Each request gets the same answer, a list with the single model 'tiny'. The authorization
 * headers are collected, which shows both what key was sent and how often the server was asked.
 */
const chat = createServer((request, response) => {
  asked.push(request.headers.authorization);
  response.setHeader('content-type', 'application/json');
  response.end(JSON.stringify({ data: [{ id: 'tiny', context_window: 4096 }] }));
});

before(async () => {
  // Port 0 lets the system choose a free one; the test reads it from `chat.address()` when it
  // enters the address.
  await new Promise<void>((resolve) => chat.listen(0, '127.0.0.1', resolve));
  setup = await openApplicationSetup();
  keyring = await openKeyring(setup.folder);
  bus = await startBus();
  power = await startPowerService(bus);
  // Has to be in place before the first start, because a process gets its environment when it is
  // spawned.
  Object.assign(setup.environment, keyring.environment, { DBUS_SYSTEM_BUS_ADDRESS: bus.address });
  // Before the first start, which looks for models.
  const models = join(setup.folder, 'profile/Fabrio/models/checkpoints');
  mkdirSync(models, { recursive: true });
  writeFileSync(join(models, 'own.safetensors'), Buffer.alloc(1024));
  page = await setup.start();
});
after(async () => {
  // The application goes first, as long as the keyring and the bus it uses are still there.
  await setup.close();
  keyring.close();
  power.process.kill();
  bus.process.kill();
  chat.close();
});

/**
 * Matches the control once it is enabled, so a press waits for a button that is blocked for the
 * moment.
 */
const press = async (id: string) => page.locator(`${action(id)}:enabled`).click();
/**
 * Selects what the field holds, so the typed text takes its place. An empty text types nothing and
 * leaves the old value selected.
 */
async function enter(id: string, text: string): Promise<void> {
  const field = (await page.waitForSelector(action(id))) as ElementHandle<HTMLInputElement>;
  // What is found out meanwhile moves the rows: a click may come to another one.
  await field.focus();
  await field.evaluate((input) => input.select());
  await page.keyboard.type(text);
}
const told = (text: string) => page.waitForSelector(`.settings-feedback::-p-text(${text})`);
const shoot = (name: string) => takeShot(page, name);

async function openSettings(): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
}

/**
 * Closes the window by its shortcut, confirms the question and waits until the process is gone, so
 * the profile is free for the next start. The question is a parameter because its wording follows
 * the language.
 */
async function quit(question = '退出 Fabrio'): Promise<void> {
  await setup.press('alt+F4');
  await setup.answer(question, 'Return');
  await setup.ended();
}

test('a key of a language model is tried, kept, and stands nowhere', async () => {
  await openSettings();
  await press('settings-agentModels');
  await press('settings.agent-model.add-local');
  await enter('settings.agent-provider.cloudModelDisplayName', 'Cellar');
  await enter(
    'settings.agent-provider.cloudBaseUrl',
    `http://127.0.0.1:${(chat.address() as AddressInfo).port}/v1`,
  );
  await enter('settings.agent-provider.cloudApiKey', KEY);
  await enter('settings.agent-provider.model', 'small');
  // As long as a finger presses: the field is left, and the row of its model moves the button away.
  await page.locator(action('settings.agent-provider.probe')).click({ delay: 300 });
  await told('未找到目标模型');
  // The probe reached the server with the key, so the message above is about the model: 'small' is
  // not in the list, which holds 'tiny' alone.
  assert.equal(asked.at(-1), `Bearer ${KEY}`);
  await enter('settings.agent-provider.model', 'tiny');
  await page.keyboard.press('Enter');
  // If the number is the same after the refused save, the context length of 1023 was turned down
  // without asking the server.
  const requests = asked.length;
  await press('settings.agent-provider.more');
  await enter('settings.agent-provider.contextLength', '1023');
  await press('settings.agent-provider.save');
  await told('请填写上下文长度');
  assert.equal(asked.length, requests);
  await enter('settings.agent-provider.contextLength', '4096');
  await enter('settings.agent-provider.maxOutputTokens', '1024');
  await shoot('provider');
  await press('settings.agent-provider.save');
  await page.waitForSelector('.language-model-card ::-p-text(Cellar)');
  await shoot('providers');
  // The application goes on writing, so a file may be gone when its turn comes.
  assert.equal(spawnSync('grep', ['-rlF', KEY, setup.folder], { encoding: 'utf8' }).stdout, '');
});

test('what agents were allowed is looked at, and put away again', async () => {
  await press('settings-general');
  // The button changes its wording with its state, so finding the next label proves that the click
  // before it took effect.
  for (const label of ['查看权限记录', '收起记录', '查看权限记录']) {
    await page.locator(`.settings-body ::-p-xpath(//button[normalize-space()="${label}"])`).click();
  }
  await page.waitForSelector('.permission-records');
});

test('an emptied backup folder means that of each project', async () => {
  const chosen = join(setup.folder, 'kept');
  mkdirSync(chosen);
  // Reads the stored settings and not the field, so typing that was not taken over does not count.
  const stored = () =>
    page.evaluate(
      () => JSON.parse(localStorage.getItem('fabrio:application-settings:v1')!).autoSaveDirectory as string,
    );
  await press('settings-save');
  await enter('settings.save.directory', chosen);
  await page.keyboard.press('Enter');
  await until(async () => (await stored()) === chosen, 'the chosen folder');
  await enter('settings.save.directory', '');
  // `enter` with an empty text has just selected the old folder; this key removes it.
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Enter');
  // Ends at the first change of any kind. The check after it then makes sure that the new value is
  // empty and not some other folder.
  await until(async () => (await stored()) !== chosen, 'another one');
  assert.equal(await stored(), '');
});

test('half an address of ComfyUI is none, and a wrong one is not taken leave of', async () => {
  const address = () =>
    page.evaluate(async () => (await window.localBackend!.comfyConnectionRead!()).localComfyUrl);
  const before = await address();
  await press('settings-comfyui');
  await enter('settings-comfyui-address', 'http://comfy.example');
  // Typing alone must not reach the backend; the address read at the beginning still holds.
  assert.equal(await address(), before);
  await press('settings.save');
  await told('推理服务保存失败');
  await shoot('address');
  // The button can be pressed again after the failure, so the dialog is still open and the address
  // can be corrected.
  await page.waitForSelector(`${action('settings.save')}:enabled`);
  await enter('settings-comfyui-address', 'http://127.0.0.1:8199');
  // The refused save has changed nothing, and neither has the corrected text before Enter is
  // pressed.
  assert.equal(await address(), before);
  await page.keyboard.press('Enter');
  await told('推理服务设置已保存');
  assert.equal(await address(), 'http://127.0.0.1:8199');
});

test('what was begun is saved with the settings, and is not lost without a question', async () => {
  await press('settings-save');
  await enter('settings.save.interval-minutes', '8');
  await page.keyboard.press('Escape');
  await page.locator('[role=alertdialog] ::-p-text(放弃更改)').click();
  await page.waitForSelector(action('settings-save'), { hidden: true });
  await openSettings();
  await press('settings-save');
  const interval = await page.waitForSelector(action('settings.save.interval-minutes'));
  // The 8 was thrown away with the dialog, so the reopened field shows something else.
  assert.notEqual(await interval!.evaluate((field) => (field as HTMLInputElement).value), '8');
  // Stays unsaved while other sections are visited, so the later save has changes from several
  // sections to carry.
  await enter('settings.save.interval-minutes', '9');
  await page.keyboard.press('Escape');
  await page.locator('[role=alertdialog] ::-p-text(继续编辑)').click();
  await page.waitForSelector('[role=alertdialog]', { hidden: true });
  await press('settings-memory');
  await press('settings.memory.add');
  await enter('settings.memory.name', 'Blue');
  await page.keyboard.press('Escape');
  await page.locator('[role=alertdialog] ::-p-text(继续编辑)').click();
  await page.waitForSelector('[role=alertdialog]', { hidden: true });
  // The entry begun before Escape is still open for editing, so its second field can be filled in.
  await enter('settings.memory.description', 'likes it');
  await press('settings-storage');
  // What is typed before the folder is shown would be written into it.
  await page.waitForFunction(
    (field) => document.querySelector<HTMLInputElement>(field)?.value,
    {},
    action('settings.storage.target'),
  );
  await enter('settings.storage.target', '/typed');
  // Leaving the section and coming back must not cost the typed folder, though it has not been
  // saved.
  await press('settings-memory');
  await press('settings-storage');
  const target = await page.waitForSelector(action('settings.storage.target'));
  assert.equal(await target!.evaluate((field) => (field as HTMLInputElement).value), '/typed');
  // This target is refused. The entry 'Blue' from the same round of changes must be there all the
  // same, as the last line checks.
  await enter('settings.storage.target', setup.folder);
  await press('settings.save');
  await told('安排迁移失败');
  await press('settings-memory');
  await page.waitForSelector('.memory-entry ::-p-text(Blue)');
});

test('a workflow of a cloud service is taken from its file, without the keys in it', async () => {
  const file = join(setup.folder, 'workflow.json');
  const encode = (text: string) => ({ class_type: 'CLIPTextEncode', inputs: { text, clip: ['1', 0] } });
  // Both texts are nodes of the same class, and only these links tell them apart: `positive` leads
  // to node 6, `negative` to node 5. Integer keys are walked in ascending order, so taking the
  // first text node would give 'blurry' as the prompt.
  const sampler = { seed: 156680208700286, steps: 20, positive: ['6', 0], negative: ['5', 0] };
  const graph = {
    5: encode('blurry'),
    6: encode('a fox'),
    3: { class_type: 'KSampler', inputs: sampler },
    9: { class_type: 'Upload', inputs: { api_key: 'secret-of-mine' } },
  };
  writeFileSync(file, JSON.stringify(graph));
  await press('settings-generationModels');
  await press('settings.generation-model.edit');
  await press('settings.route.source.cloud');
  await press('settings.route.provider');
  await page.locator('[role="option"]::-p-text(RunningHub)').click();
  // Confirming too early is tried twice, and each time the form names what is still lacking: first
  // the id of the workflow, later the key of the service.
  await press('settings.route.confirm');
  await told('请填写工作流 ID');
  const picker = (await page.$(action('settings.cloud-workflow.file'))) as ElementHandle<HTMLInputElement>;
  // Puts the file straight into the input, so no file dialog of the system opens.
  await picker.uploadFile(file);
  await told('已读取');
  await enter('settings.route.workflow', '1907');
  await press('settings.route.confirm');
  await told('请填写服务的密钥');
  await enter('settings.media-provider.apiKey', 'key-of-a-service');
  await shoot('workflow');
  await press('settings.route.confirm');
  // The form, too, names the service; it closes once that is stored.
  await page.waitForSelector(action('settings.route.confirm'), { hidden: true });
  await page.waitForSelector('.settings-body ::-p-text(RunningHub)');
  // Taken from the backend after the form has closed, so it is the stored route that is checked
  // and not the one on the screen.
  const { selection } = (await page.evaluate(
    async () => (await window.localBackend!.comfyConnectionRead!()).mediaModelRoutes,
  )) as MediaRouteSettings;
  const { workflowId, workflowApi } = selection!.image!;
  assert.equal(workflowId, '1907');
  assert.equal(workflowApi!.fields.find(({ source }) => source === 'prompt')?.nodeId, '6');
  // Node 9 of the file carries a key among its inputs. The stored workflow must not contain it
  // anywhere, so the whole selection is searched as text.
  assert.doesNotMatch(JSON.stringify(selection), /secret-of-mine/);
});

test('an image service of one’s own is chosen by its address and model, and cards offer it', async () => {
  await press('settings.generation-model.edit');
  await press('settings.route.provider');
  await page.locator('[role="option"]::-p-text(自己的图像服务)').click();
  await enter('settings.route.own-model', 'painter-of-mine');
  await enter('settings.media-provider.apiKey', 'key-of-mine');
  await enter('settings.media-provider.baseUrl', 'https://painter.test');
  await shoot('own-images');
  await press('settings.route.confirm');
  await page.waitForSelector('.settings-body ::-p-text(painter-of-mine)');
  await press('settings.model-kind.3d');
  await press('settings.generation-model.edit');
  await press('settings.route.source.cloud');
  await page.waitForSelector('.settings-hint::-p-text(只供 Agent 使用)');
  await shoot('cloud-3d');
  // Goes back without confirming, so this look at the form stores no route for 3D.
  await page.locator('button::-p-text(返回模型列表)').click();
});

const journal = () => join(setup.folder, 'profile', 'storage-migration.json');
/**
 * Read from the disk at each call, because the application rewrites the journal between the steps
 * of a move.
 */
const move = () => JSON.parse(readFileSync(journal(), 'utf8')) as StorageMigrationJournal;
/**
 * One string for the whole list, so a project that is lost, changed or out of place shows in a
 * plain comparison.
 */
const projects = () => page.evaluate(async () => JSON.stringify(await window.localBackend!.projectList!()));
/** Where the recordings of the voices lie, and the names of the models. */
const library = () =>
  page.evaluate(async () => {
    const { entries } = await window.localBackend!.voiceLibraryList!();
    const catalogue = await window.localBackend!.modelCatalog!();
    const { models } = catalogue as unknown as ModelCatalogView;
    return { voices: entries.map(({ filePath }) => filePath), models: models.map(({ name }) => name) };
  });
/**
 * Both are begun together: the notice appears during the start, and waiting for the page first
 * could mean waiting for a start that itself waits for the answer.
 */
async function startAndRead(notice: string): Promise<void> {
  [page] = await Promise.all([setup.start(), setup.answer(notice, 'Return')]);
}

test('what is chosen holds after a restart, also when a power cut ends the move of the projects', async () => {
  const known = await projects();
  const recording = join(setup.folder, 'anna.wav');
  // Four bytes will do, since the test follows where the recording lies and does not play it.
  writeFileSync(recording, 'RIFF');
  await page.evaluate(async (filePath) => {
    await window.localBackend!.voiceLibraryUpdate!({ action: 'upsert', entries: [{ filePath }] } as never);
  }, recording);
  // While it is copied, there is time to see the copy.
  writeFileSync(join(setup.folder, 'profile/Fabrio/projects/large.bin'), Buffer.alloc(64 * 1024 ** 2, 1));
  await press('settings-general');
  await press('settings-general-theme.dark');
  await press('settings-general-preventSleep');
  await press('settings-general-trayVisible');
  await press('settings-save');
  await enter('settings.save.interval-minutes', '7');
  await page.keyboard.press('Enter');
  // Refused, and the 7 from before stays in force. It is the 7 that is looked for after the
  // restart.
  await enter('settings.save.interval-minutes', '1441');
  await told('原间隔仍生效');
  await press('settings-storage');
  const [full, empty] = ['full', 'empty'].map((name) => join(setup.folder, name)) as [string, string];
  for (const folder of [full, empty]) mkdirSync(folder);
  // A single file makes this folder unfit as a target, while the empty one beside it is accepted.
  writeFileSync(join(full, 'note.txt'), 'mine');
  await enter('settings.storage.target', full);
  await press('settings.storage.schedule');
  await told('安排迁移失败：STORAGE_TARGET_NOT_EMPTY');
  await enter('settings.storage.target', empty);
  await press('settings.storage.schedule');
  await told('已安排迁移');
  await press('settings.save');
  // This save reports that there is no tray here and leaves the dialog open. With the tray
  // switched off again, the next save closes it.
  await told('此系统没有可用的托盘');
  await press('settings-general');
  await press('settings-general-trayVisible');
  await press('settings.save');
  await page.waitForSelector('.settings-dialog', { hidden: true });
  // The lock is taken while the application runs and must be gone after it has quit, or the
  // machine would stay awake for nothing.
  await until(power.isKeptAwake, 'the lock against sleep');
  await quit();
  await until(() => !power.isKeptAwake(), 'its end');

  // Kept byte for byte before any start has touched the plan, so the loop further down can begin
  // again from the same state.
  const planned = readFileSync(journal());
  const { operationId = '' } = move();
  // The files are first gathered beside the target, under a name with the id of the operation. The
  // target itself is still empty at that time.
  const copy = `${empty}.migrating-${operationId}`;
  // The process is taken away as soon as the copy shows up, which the large file keeps from being
  // finished at once.
  await setup.startUntil(() => existsSync(copy));
  // Cut off during the copying, the move still counts as pending and nothing half copied lies in
  // the target.
  assert.deepEqual([move().status, readdirSync(empty)], ['pending', []]);
  // The next start does not take up this half copy. It says that the new place is not in use and
  // goes on with the old one, where the projects are as they were.
  await startAndRead('项目文件夹没有使用新位置');
  assert.equal(await projects(), known);
  assert.equal(await page.$eval('[data-theme]', (root) => root.getAttribute('data-theme')), 'dark');
  await until(power.isKeptAwake, 'the lock of this start');
  await openSettings();
  await press('settings-save');
  assert.equal(
    await page.$eval(action('settings.save.interval-minutes'), (field) => (field as HTMLInputElement).value),
    '7',
  );
  await press('settings-agentModels');
  await page.waitForSelector('.language-model-card ::-p-text(使用中)');
  await press('settings-storage');
  await told('上次存储迁移失败，仍使用原目录');
  await page.keyboard.press('Escape');
  await quit();

  rmSync(copy, { recursive: true });
  // The second cut comes later, when the target has its files but the journal still says pending.
  // That moment is short, and the process may get past it; then the plan is put back and the round
  // is repeated, at most 20 times. The first round is run whatever the journal says, since the
  // failed move before it has left its own status there.
  for (let tries = 1; tries === 1 || move().status !== 'pending'; tries += 1) {
    assert.ok(tries <= 20, 'the process is never taken away in time');
    // As it was planned. On a busy machine the process may have written more before it was gone.
    rmSync(empty, { recursive: true, force: true });
    writeFileSync(journal(), planned);
    // The target was removed just above, so when it exists again, this start has put it there.
    await setup.startUntil(() => existsSync(empty));
  }
  // The files are in place and the journal is pending, so this start completes the move, where the
  // one after the first cut gave it up.
  page = await setup.start();
  assert.deepEqual([move().status, existsSync(join(empty, 'large.bin'))], ['complete', true]);
  assert.equal(await projects(), known);
  // Voices have moved along, and models have stayed.
  const found = await library();
  // The recording was added from outside the projects folder, and its entry now points into the
  // new one. The next check makes sure that a file really lies there.
  assert.deepEqual([found.voices.length, found.voices[0]!.startsWith(empty)], [1, true]);
  assert.ok(existsSync(found.voices[0]!));
  assert.ok(
    found.models.some((name) => name.startsWith('own')),
    String(found.models),
  );
});

test('a disk that is away for one start brings the projects back with it', async () => {
  const known = await projects();
  // The target of the finished move is where the projects are now.
  const place = move().target!;
  await quit();
  // To the application a renamed folder looks like a disk that is not there: the path is gone, the
  // files are unharmed.
  renameSync(place, `${place}-away`);
  await startAndRead('项目文件夹没有使用新位置');
  // The question at quitting is then expected in English, and so is the notice of the next start,
  // so the language has to outlast the process.
  await page.evaluate(() => {
    document.documentElement.lang = 'en';
  });
  await quit('Quit Fabrio');
  renameSync(`${place}-away`, place);
  await startAndRead('The new place of the projects folder is in use again');
  // The list equals the one from before the folder went away, so the start without it has neither
  // lost nor added a project.
  assert.equal(await projects(), known);
});

test('folders of models that are typed are in use once the settings are saved', async () => {
  const folder = join(setup.folder, 'weights');
  mkdirSync(folder);
  // The restart before this has closed the dialog, so it is opened anew.
  await openSettings();
  await press('settings-generationModels');
  // What is typed before the folders are shown would be written into them.
  await page.waitForFunction(
    (field) => document.querySelector<HTMLInputElement>(field)?.value,
    {},
    action('settings.model.folders'),
  );
  await enter('settings.model.folders', folder);
  await press('settings.save');
  await page.waitForSelector('.settings-dialog', { hidden: true });
  // Asked of the backend after the dialog has closed, and passed on as text, so plain JSON comes
  // out of the page.
  const roots = await page.evaluate(async () =>
    JSON.stringify(await window.localBackend!.modelCatalog!(undefined, { indexOnly: true })),
  );
  // The typed folder is the single root, because `enter` replaces what the field held and does not
  // add to it.
  assert.deepEqual(JSON.parse(roots).config.roots, [folder]);
});
