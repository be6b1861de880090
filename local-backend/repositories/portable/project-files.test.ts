/*
 * Runs whole round trips of project files and backups on temporary projects: export, import into
 * the same or a second root, and saving to a folder. The tests that go through a manager check
 * what a caller sees, while those on an open store plant rows and files directly to reach damaged
 * chats, chat limits and phone edits. A project file is JSON text, so many checks search it for
 * planted words or parse it to compare ids and titles. Failure cases also look at the folder
 * afterwards, since a refused or killed import must leave no project behind.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isByAgent } from '../../../config/contracts/project-asset.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { canvas, openTestProject, textNode } from '../database/test-project.ts';
import { editCanvas } from '../manager/canvas-edits.ts';
import { canvasOf, killedAt, launcher, makeFilm, openTestManager, projectsIn } from '../manager/test-film.ts';
import { listAgentConversations } from '../projects/diagnostics.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { backUpBeforePhone, forgetInBackups, saveProjectBackup } from './project-backups.ts';
import { exportProjectFile } from './project-export.ts';

/**
 * Just the key varies, so a refusal in the table below can come from its length alone.
 */
const pins = (key: string) => ({ nodeId: 'board', pluginId: 'plugin:moodboard', key, value: 1 });

test('a project file brings every canvas and text to another place, and its pictures as missing', async (t) => {
  // Two managers with separate roots stand for two machines, so nothing can be found again by a
  // path they share.
  const [here, there] = [openTestManager(t), openTestManager(t)];
  const { projectId, scene } = await makeFilm(here.manager, here.root);
  const exported = await here.manager.exportProjectFile(projectId, {});
  // Three assets go without their content, and the import below has to report the same number. The
  // markdown notes are not among them, because their text travels inside the file.
  assert.equal(exported.missingAssetCount, 3);
  assert.equal(exported.fileName, '片场.fbos');
  // Neither the root folder nor a file URL may be in the text, as both would tell where the
  // project lay.
  for (const secret of [here.root, 'file://']) assert.ok(!exported.content.includes(secret), secret);

  const imported = await there.manager.importProjectFile({ content: exported.content });
  // No `projectId` was passed, so the import makes one up: `project_` and 32 hex digits.
  assert.match(imported.projectId, /^project_[0-9a-f]{32}$/);
  assert.deepEqual([imported.revision, imported.missingAssetCount], [1, 3]);
  const [first, second] = [
    await canvasOf(there.manager, imported.projectId),
    await canvasOf(there.manager, imported.projectId, scene),
  ];
  // Looks a node up by id, since the data is compared for single nodes and not by position.
  const data = (document: typeof first, id: string) => document.nodes.find((node) => node.id === id)?.data;
  assert.equal(data(first, 'idea')?.text, 'A house by the sea');
  // A picture without its content is marked twice: the flag says why, and the status `error` lets
  // it show as failed.
  assert.deepEqual([data(first, 'still')?.assetMissing, data(first, 'still')?.status], [true, 'error']);
  const notes = data(first, 'notes');
  assert.equal(notes?.status, 'ready');
  assert.equal(readFileSync(String(notes?.artifactPath), 'utf8'), '# Notes\n');
  // The path must name the final place of the project, although the file was written while the
  // project was still being built elsewhere.
  assert.ok(String(notes?.artifactPath).startsWith(join(there.root, imported.projectId, 'assets')));
  assert.deepEqual(
    second.nodes.map(({ id }) => id),
    (await canvasOf(here.manager, projectId, scene)).nodes.map(({ id }) => id),
  );
  // Plugin storage belongs to a node on the second canvas, so this also shows that canvas `scene`
  // kept its id.
  const pins = await there.manager.readPluginStorage(imported.projectId, {
    canvasId: scene,
    nodeId: 'board',
    pluginId: 'plugin:moodboard',
    key: 'pins',
  });
  assert.equal((pins.value as { pins: { note: string }[] }).pins[0]?.note, 'low tide');

  const again = JSON.parse((await there.manager.exportProjectFile(imported.projectId, {})).content);
  const ids = ({ assets }: { assets: { assetId: string }[] }) => assets.map(({ assetId }) => assetId).sort();
  // Asset ids survive the import unchanged. A second export therefore lists the same ones, and the
  // nodes' references need no rewriting.
  assert.deepEqual(ids(again), ids(JSON.parse(exported.content)));
  assert.deepEqual(
    readdirSync(there.root).filter((name) => /import/.test(name)),
    [],
  );
});

/**
 * Builds objects inside one another: `nested(2)` is `{ in: { in: 'end' } }`. With 48 levels below
 * `document.story` the file is past the permitted depth.
 */
const nested = (depth: number): unknown => (depth === 0 ? 'end' : { in: nested(depth - 1) });

test('a file that breaks a rule is refused by its name and leaves nothing', async (t) => {
  const { root, manager } = openTestManager(t);
  // A valid file to start from. Entries below that spread it change one part each, so the code
  // that comes back belongs to that part.
  const file = {
    format: 'fabrio-project',
    version: 1,
    defaultCanvasId: 'film',
    document: canvas(textNode('a'), launcher('board')),
    canvases: [],
    assets: [],
  };
  // Strings are handed over as raw text, objects as JSON. The second size case is 32 MiB plus one
  // byte, 33,554,433 spaces, and it must fail for its size before anything complains that it is no
  // JSON. Plugin keys of 241 and of 161 characters give different codes, so two separate limits
  // are at work.
  const refused: [code: string, content: unknown][] = [
    ['project_file_size_invalid', ''],
    ['project_file_size_invalid', ' '.repeat(32 * 1024 * 1024 + 1)],
    ['project_file_invalid', '{'],
    ['project_file_invalid', { ...file, format: 'other' }],
    ['project_file_version_unsupported', { ...file, version: 2 }],
    ['project_file_nesting_limit', { ...file, document: { ...file.document, story: nested(48) } }],
    [
      'project_file_document_geometry_invalid',
      { ...file, document: canvas({ ...textNode('a'), size: { width: 0, height: 1 } }) },
    ],
    ['project_file_canvases_invalid', { ...file, canvases: Array(10_001).fill({}) }],
    ['project_file_active_canvas_invalid', { ...file, activeCanvasId: 'elsewhere' }],
    [
      'project_file_text_asset_invalid',
      { ...file, assets: [{ assetId: 'a', kind: 'image', contentText: 'x' }] },
    ],
    ['PORTABLE_CHAT_SUMMARY_INVALID:conversation_fields', { ...file, chatSummaries: [{ secret: 1 }] }],
    ['project_file_plugin_document_invalid', { ...file, pluginDocuments: [pins('k'.repeat(241))] }],
    ['plugin_storage_key_invalid', { ...file, pluginDocuments: [pins('k'.repeat(161))] }],
  ];
  for (const [code, content] of refused) {
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    // An `Error` as the expectation compares the whole message, so a code that merely begins alike
    // would not pass.
    await assert.rejects(manager.importProjectFile({ content: text }), new Error(code));
  }
  // Some of these files fail only after others of their parts have been accepted; still, no
  // project may be listed.
  assert.deepEqual(projectsIn(root), []);
  // 160 characters is the longest key that is accepted, next to the 161 refused above. The byte
  // order mark in front shows that a file saved by an editor which adds one can still be read.
  const whole = JSON.stringify({ ...file, pluginDocuments: [pins('k'.repeat(160))] });
  const { projectId } = await manager.importProjectFile({ content: `\uFEFF${whole}` });
  assert.deepEqual(projectsIn(root), [projectId]);
  // A project id that is in use is refused, so an import cannot replace a project that exists.
  await assert.rejects(
    manager.importProjectFile({ content: whole, projectId }),
    new Error('project_target_exists'),
  );
});

test('others edit on while a file with many canvases is read', async (t) => {
  const { root, manager } = openTestManager(t);
  await manager.createProject('film', canvas(textNode('a')));
  const document = canvas(textNode('b'));
  // A hundred canvases give the import many points at which it yields, as `fillFromProjectFile`
  // pauses before each of them.
  const canvases = Array.from({ length: 100 }, (_, index) => ({
    canvasId: `c${index}`,
    displayName: `${index}`,
    document,
  }));
  const content = JSON.stringify({ format: 'fabrio-project', version: 1, document, canvases, assets: [] });
  let isRead = false;
  // Deliberately not awaited: the edits below have to run while the import is under way, and
  // `isRead` tells whether it has ended.
  const reading = manager.importProjectFile({ content, projectId: 'many' }).then(() => {
    isRead = true;
  });
  for (let edits = 1; edits <= 3; edits += 1) {
    // The clone lets the test push a node without changing the object that `openProject` answered.
    // The revision is read anew in each round, since the transaction before it has raised it.
    const { revision: expectedRevision, document: film } = structuredClone(await manager.openProject('film'));
    film.nodes.push(textNode(`edit-${edits}`));
    assert.ok((await manager.transact('film', { expectedRevision, document: film, canvasId: 'film' })).ok);
    // The import is still running after each edit, and its project `many` is not in the list yet.
    // An import that held the thread until its end would have set `isRead` before the first edit
    // returned.
    assert.deepEqual([isRead, projectsIn(root)], [false, ['film']]);
  }
  await reading;
  // The hundred canvases and the project's own make 101.
  assert.equal((await manager.listCanvases('many')).canvases.length, 101);
  assert.equal((await canvasOf(manager, 'many', 'c99')).nodes[0]?.id, 'b');
});

test('what a person wrote leaves the machine, and neither paths nor secrets do', async (t) => {
  const { root, manager } = openTestManager(t);
  // What must stay behind contains the word `planted`, so one search covers keys in three
  // spellings, links, folders and file URLs. The two sentences with web addresses are a person's
  // own words and have to survive, even the one that begins with its address.
  const private_ = {
    apiKey: 'sk-planted',
    service: { accessToken: 'planted', api_key: 'planted', 'refresh-token': 'planted' },
    imageUrl: 'https://example.com/planted.png',
    outputDirectory: '/home/planted',
    lastUsed: '/home/planted/x.png',
    prompt: 'see https://example.com/moon',
    editInstruction: 'https://example.com/sun is the model',
    references: [{ kind: 'image', src: 'file:///home/planted.png' }],
  };
  await manager.createProject(
    'film',
    canvas({ ...textNode('a'), type: 'image', data: { slots: [], status: 'idle', ...private_ } }),
  );
  const { content } = await manager.exportProjectFile('film', {});
  assert.doesNotMatch(content, /planted/);
  assert.match(content, /see https:\/\/example.com\/moon/);
  assert.match(content, /https:\/\/example.com\/sun is the model/);
  const { document } = JSON.parse(content);
  // The address itself is gone, but the name of its field is kept, so it is still known where an
  // address stood.
  assert.deepEqual(document.nodes[0].data.references[0].assetUrlFields, ['src']);
  assert.ok(!content.includes(root));
});

test('what an agent has written is known as such in a project that is brought back', async (t) => {
  const { manager, root } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  // Counts through `readModels`, thus from the stored assets and not from the canvas nodes.
  const writtenIn = async (project: string) =>
    Object.values((await manager.readModels(project)).assets).filter(isByAgent).length;
  const { revision: expectedRevision } = await manager.openProject(projectId);
  const { assets } = await manager.readModels(projectId);
  // The asset is found by its type, because its id is not fixed by the test. The empty default
  // only satisfies the type; an unknown id would make the update below pointless.
  const [assetId = ''] =
    Object.entries(assets).find(([, { mimeType }]) => mimeType === 'text/markdown') ?? [];
  await manager.updateManagedAsset(projectId, {
    ...{ assetId, expectedRevision, action: 'asset.test', summary: '' },
    patch: { provenance: { source: 'project-owned-file' } },
  });
  const { content } = await manager.exportProjectFile(projectId, {});
  const brought = await manager.importProjectFile({ content });
  // Both numbers are spelled out, since a mere comparison would also hold if neither project knew
  // of an agent's text.
  assert.deepEqual([await writtenIn(projectId), await writtenIn(brought.projectId)], [1, 1]);
});

test('what came from a website is known as such in a project that is brought back', async (t) => {
  const { manager } = openTestManager(t);
  const [sourceUrl, provenance] = ['https://site.test/', { source: 'browser-extension' }];
  // Later `data` wins over the defaults, so each card differs in nothing but its id and the origin
  // it is given.
  const card = (id: string, data: object): CanvasNode => ({
    ...textNode(id),
    type: 'image',
    data: { slots: [], status: 'idle', ...data },
  });
  // Three origins: made by the user's own generation, a picture taken from a site, and a saved
  // page. The last has no provenance at all and must be recognised by its `webPage`.
  await manager.createProject(
    'film',
    canvas(
      card('own', { provenance: { source: 'generated' } }),
      card('picture', { provenance: { ...provenance, sourceUrl } }),
      card('page', { webPage: { version: 1, sourceUrl } }),
    ),
  );
  const { content } = await manager.exportProjectFile('film', {});
  const { projectId } = await manager.importProjectFile({ content });
  const { document } = await manager.openProject(projectId);
  // In the order of the cards. The mark is left undefined for the own picture, not set to false.
  assert.deepEqual(
    document.nodes.map(({ data }) => data.ofOthers),
    [undefined, true, true],
  );
});

test('what a person set in ComfyUI comes back as it was, but no secret and no personal path', async (t) => {
  const { manager } = openTestManager(t);
  // Settings that look like something to be removed but are not: a web link, a Windows path
  // outside a user's folder, and a `jobId` inside `_meta`. They must come back exactly.
  const set = {
    frames: 81,
    buffer: 4,
    url: 'https://example.com/sky.png',
    history: ['C:\\clips\\a.mp4', 'https://example.com/b.mp4'],
    _meta: { title: 'x', jobId: 7 },
  };
  // The counterpart: a path in a home folder, a file URL into a user's folder and a key. These are
  // mixed into the same object as `set`, so the export has to choose value by value.
  const planted = { path: '/home/planted/a.png', source: 'file:///C:/Users/planted', api_key: 'planted' };
  const inputs = { ...set, ...planted };
  const prompt = { 1: { class_type: 'LoadFrames', inputs } };
  const card = {
    ...textNode('card'),
    type: 'file',
    data: { status: 'ready', comfyNativeNode: true, comfyNodeClass: 'LoadFrames', comfyNodeInputs: inputs },
  };
  // The link in the second field is a fixed setting of the workflow and no reference to media, so
  // the whole route is expected back unchanged.
  const workflowApi = {
    version: 1,
    providerId: 'runninghub',
    kind: 'video',
    fields: [
      { nodeId: '1', fieldName: 'text', fieldValue: '', source: 'prompt' },
      { nodeId: '2', fieldName: 'url', fieldValue: set.url, source: 'fixed' },
    ],
  };
  const mediaRoute = {
    source: 'cloud',
    providerId: 'runninghub',
    modelId: '7',
    workflowId: '7',
    workflowApi,
  };
  const film = {
    ...textNode('shot'),
    type: 'video',
    data: { status: 'idle', mediaControls: { frames: 81 }, comfySemanticValues: set, mediaRoute },
  };
  const board = launcher('board');
  // The same inputs once more in a plugin's state, beside a list whose entries have no names.
  // There a secret can be recognised only by its own form.
  const state = {
    apiPrompt: prompt,
    workflow: { nodes: [{ widgets_values: [planted.path, set.url, 'sk-planted'] }] },
  };
  board.data = { ...board.data, legacyPluginState: state };
  await manager.createProject('film', canvas(card, film, board));
  const { content } = await manager.exportProjectFile('film', {});
  assert.doesNotMatch(content, /planted/);
  const { document, missingAssetCount } = await manager.importProjectFile({ content });
  const [native, shot, workflow] = document.nodes.map(({ data }) => data);
  // The links in the settings must not be taken for project assets, or the import would report
  // them as missing.
  assert.equal(missingAssetCount, 0);
  // Named inputs that were planted disappear together with their names, which leaves precisely
  // `set`.
  assert.deepEqual(native, { ...card.data, comfyNodeInputs: set });
  assert.deepEqual([shot?.mediaControls, shot?.comfySemanticValues], [{ frames: 81 }, set]);
  assert.deepEqual(shot?.mediaRoute, mediaRoute);
  // In the list, removed entries become null instead of being cut out. The link stays at index 1
  // of three, and so still belongs to the same widget.
  assert.deepEqual(workflow?.legacyPluginState, {
    apiPrompt: { 1: { class_type: 'LoadFrames', inputs: set } },
    workflow: { nodes: [{ widgets_values: [null, set.url, null] }] },
  });
});

test('a process that is killed during an import leaves no project in the list', async (t) => {
  const { root, manager } = openTestManager(t);
  const { content } = await manager.exportProjectFile((await makeFilm(manager, root)).projectId, {});
  const file = join(root, 'film.fbos');
  writeFileSync(file, content);
  // Source text for another process, not a call made here. `JSON.stringify` quotes the path so
  // that backslashes in it stay valid in the code.
  const work = (id: string) =>
    `await manager.importProjectFile({ content: readFileSync(${JSON.stringify(file)}, 'utf8'), projectId: '${id}' });`;
  // Five runs, each with its own id such as `copy-45`, so no run meets what an earlier one has
  // left.
  const outcomes = await killedAt(root, [3, 20, 45, 60, 75], (calls) => work(`copy-${calls}`));
  // A run that finished before its kill would report something else, and the check of the list
  // would then prove nothing.
  assert.deepEqual(outcomes, Array(5).fill('SIGKILL'));
  assert.deepEqual(
    (await manager.listProjects()).map(({ projectId }) => projectId),
    ['film'],
  );
  // What the killed run left does not block its id: the same import now succeeds with `copy-45`.
  assert.equal((await manager.importProjectFile({ content, projectId: 'copy-45' })).revision, 1);
});

test('a backup replaces the last one, and no failure harms it', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  // Without a directory the backup goes into the project's own folder, under a fixed name that the
  // next one will replace.
  const saved = await manager.saveProjectBackup(projectId, {});
  assert.deepEqual(
    [saved.directory, saved.fileName, saved.missingAssetCount],
    [join(root, projectId, 'backups'), 'film-latest.fbos', 3],
  );
  // The bytes are kept to show that none of the refusals has touched the existing backup.
  const before = readFileSync(saved.filePath);
  const chosen = join(root, 'chosen');
  // An outdated revision, a relative path, a directory that is no text, and a folder that does not
  // exist yet. The message is shown to a person, so it is compared from start to end.
  const refusals: [text: string, options: object][] = [
    ['工程已更新，本次备份未覆盖旧文件，请重新保存。', { expectedRevision: 1 }],
    ['保存目录无效，请使用完整的文件夹路径。', { directory: 'here' }],
    ['保存目录无效，请选择文件夹。', { directory: 7 }],
    ['保存目录不存在，请重新选择已存在的文件夹。', { directory: chosen }],
  ];
  for (const [text, options] of refusals) {
    await assert.rejects(manager.saveProjectBackup(projectId, options), new RegExp(`^Error: ${text}$`));
  }
  assert.deepEqual(readFileSync(saved.filePath), before);
  // Creates the folder that was missing above and, inside it, a folder with the very name of the
  // backup file. The directory is now valid, and only the writing can fail.
  mkdirSync(join(chosen, 'film-latest.fbos'), { recursive: true });
  await assert.rejects(
    manager.saveProjectBackup(projectId, { directory: chosen }),
    /^Error: 工程备份写入失败：备份文件地址被占用，请选择其他保存目录。$/,
  );
  // Just the one file: the failed attempts left no partial or temporary file in the usual folder.
  assert.deepEqual(readdirSync(saved.directory), ['film-latest.fbos']);
  // Another project's usual folder was never chosen: it is deleted with that project.
  await manager.createProject('other', canvas());
  const other = await manager.saveProjectBackup('other', { directory: saved.directory });
  assert.equal(other.directory, join(root, 'other', 'backups'));
  assert.deepEqual(await manager.validateProjectBackupDirectory({}), {
    ok: true,
    directory: '',
    isDefault: true,
  });
});

test('a new installation leaves what its first project finds in the folder for backups', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-backups-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [former, present] = [openTestManager(t), openTestManager(t)].map(({ manager }) => manager);
  // The manager defaults to the newer installation. Both save a project of the same id into the
  // same folder, so the names alone would collide.
  const save = async (manager = present!) =>
    (await manager.saveProjectBackup('default', { directory: folder })).fileName;
  await former!.createProject('default', canvas(textNode('years')));
  assert.equal(await save(former), 'default-latest.fbos');
  await present!.createProject('default', canvas());
  // The name is taken by a file of the other installation, so the newcomer moves on to `-2`.
  assert.equal(await save(), 'default-latest-2.fbos');
  // Its second backup finds its own file again and replaces it; otherwise the folder would gain a
  // `-3`.
  assert.equal(await save(), 'default-latest-2.fbos');
  // The former installation likewise still recognises its first file, even with `-2` beside it.
  assert.equal(await save(former), 'default-latest.fbos');
  assert.match(readFileSync(join(folder, 'default-latest.fbos'), 'utf8'), /"years"/);
});

test('the backup folder of a deleted project is taken for the choice of none', async (t) => {
  const { root, manager } = openTestManager(t);
  await manager.createProject('other', canvas(textNode('a')));
  // The first folder has the form of a project's usual backup folder, for a project that does not
  // exist. The second is an ordinary folder that somebody could have picked, and it must be kept
  // as the choice.
  const choices: [directory: string, isDefault: boolean][] = [
    [join(root, 'deleted', 'backups'), true],
    [mkdtempSync(join(root, 'chosen-')), false],
  ];
  for (const [directory, isDefault] of choices) {
    const own = isDefault ? join(root, 'other', 'backups') : directory;
    assert.equal((await manager.saveProjectBackup('other', { directory })).directory, own);
    // Validation has to agree with saving: a folder that saving passes over is answered as an
    // empty choice, not as an error.
    assert.deepEqual(await manager.validateProjectBackupDirectory({ directory }), {
      ok: true,
      directory: isDefault ? '' : directory,
      isDefault,
    });
  }
});

test('a project whose title is no text is kept and can be imported', async (t) => {
  const { manager } = openTestManager(t);
  // The cast gets a number past the type of `title`, as stored data may hold one.
  const document = { ...canvas(textNode('a')), title: 2049 } as unknown as CanvasDocument;
  await manager.createProject('film', document);
  const { content, fileName } = await manager.exportProjectFile('film', {});
  // A title that cannot serve as a file name gives way to a general one, and the export goes on.
  assert.equal(fileName, 'Fabrio工程.fbos');
  assert.equal((await manager.importProjectFile({ content })).document.nodes[0]?.id, 'a');
});

/** Chats in the order of their age, each with its time for a title; answers their columns. */
function addChats(store: ProjectStore, count: number, messages: object[] = []): string[] {
  // `updatedAt` grows with the index, so `chat-0` is the oldest. The column returned is what the
  // table row holds; the conversation itself lies in a payload file that the column points to.
  return Array.from({ length: count }, (_, at) => {
    const chat = { id: `chat-${at}`, projectId: 'film', title: `${at}`, createdAt: at, updatedAt: at };
    const column = store.payloadFiles.putConversation({ ...chat, messages });
    const { db } = store.image;
    db.run('INSERT INTO agent_conversations VALUES (?, ?, ?)', chat.id, column, at);
    return column;
  });
}

const titlesIn = (content: string) =>
  JSON.parse(content).chatSummaries.map(({ title }: { title: string }) => title);

test('a project with more chats than a file holds is still backed up, with the newest', (t) => {
  const store = openTestProject(t);
  addChats(store, 101);
  const { content, omittedChatCount } = exportProjectFile(store);
  const titles = titlesIn(content);
  // Of 101 chats, 100 fit. The one left out is title `0`, the oldest, and it is counted so that
  // the user can be told.
  assert.deepEqual([omittedChatCount, titles.length, titles.includes('0')], [1, 100, false]);
});

test('a project file says whether it holds what its user has told the agent', (t) => {
  const store = openTestProject(t);
  // Without chats the field is absent and not false.
  assert.equal(exportProjectFile(store).holdsChats, undefined);
  addChats(store, 1, [{ id: 'm', role: 'user', text: 'My door code is 4711', createdAt: 1 }]);
  const { content, holdsChats } = exportProjectFile(store);
  assert.deepEqual([holdsChats, content.includes('4711')], [true, true]);
});

test('a project file names the texts in it that no canvas shows any more', async (t) => {
  const { manager, root } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  // Nothing to name while `notes` is still on the canvas; this is the state to compare with.
  assert.equal((await manager.exportProjectFile(projectId, {})).unseenTexts, undefined);
  const { revision: expectedRevision, document } = await manager.openProject(projectId, {});
  // Removes the node alone. Its text asset stays in the project, and so the text still goes into
  // the file although no canvas shows it.
  const nodes = document.nodes.filter(({ id }) => id !== 'notes');
  const edit = { expectedRevision, action: 'test', summary: 'test' };
  assert.ok((await manager.transact(projectId, { ...edit, document: { ...document, nodes } })).ok);
  const { content, unseenTexts } = await manager.exportProjectFile(projectId, {});
  assert.deepEqual([unseenTexts?.length, content.includes('# Notes')], [1, true]);
});

test('a chat that is deleted leaves the backups of other projects as they are', (t) => {
  const [own, theirs] = [openTestProject(t), openTestProject(t)];
  addChats(own, 1);
  const { directory, filePath } = saveProjectBackup(own);
  // Somebody's project may bring a link in place of its folder.
  symlinkSync(directory, join(theirs.projectDirectory, 'backups'), 'junction');
  // The order matters: through the link, the other project must leave the chat in place, and only
  // then does the owner remove it. In reverse the file would be empty of chats both times and
  // prove nothing.
  const left = [theirs, own].map((store) => {
    forgetInBackups(store, 'chat-0');
    return titlesIn(readFileSync(filePath, 'utf8'));
  });
  assert.deepEqual(left, [['0'], []]);
});

test('a chat that is damaged keeps no other one from a backup, and is counted', (t) => {
  const store = openTestProject(t);
  // Four chats, of which three get damaged differently: the payload of `chat-0` is deleted, that
  // of `chat-1` is cut to a lone brace, and `chat-2` gets a row without title or times.
  const [gone, torn] = addChats(store, 4).map((column) => {
    const { path } = JSON.parse(column).filePayload;
    return store.payloadFiles.folder(path);
  });
  rmSync(gone!);
  writeFileSync(torn!, '{');
  const untitled = JSON.stringify({ id: 'chat-2', projectId: 'film', messages: [] });
  store.image.db.run(
    "UPDATE agent_conversations SET conversation_json = ? WHERE conversation_id = 'chat-2'",
    untitled,
  );
  const { unreadableChatCount, filePath } = saveProjectBackup(store);
  // All three damaged chats are counted, and `chat-3` alone reaches the backup.
  assert.equal(unreadableChatCount, 3);
  assert.deepEqual(titlesIn(readFileSync(filePath, 'utf8')), ['3']);
  // The list is more lenient than the backup: `chat-2` can still be read there, though it lacks
  // what a summary needs. Newest come first.
  assert.deepEqual(
    listAgentConversations(store).map(({ id }) => id),
    ['chat-3', 'chat-2'],
  );
});

test('what a phone takes out of a project lies in its backups, however much is changed after that', (t) => {
  const store = openTestProject(t, canvas(textNode('diary', { text: 'ten years' }), textNode('b')));
  // Reads the current revision before each edit, as an edit with an outdated one would be refused.
  const change = (edit: 'patch' | 'deleteNodes', request: object) => {
    const { revision: expectedRevision } = readSnapshot(store)!;
    assert.ok(editCanvas(store, { edit, request: { expectedRevision, ...request } }, () => {}).ok);
  };
  // The loss that matters: from here on `diary` exists in a backup only.
  change('deleteNodes', { nodeIds: ['diary'], fromPhone: true });
  const move = (x: number) => ({ patch: [{ op: 'add', path: '/nodes/0/position', value: { x, y: 0 } }] });
  // 110 moves, of which the 55 even ones come from the phone. Mixing them shows that neither kind
  // pushes out the backup taken before the deletion.
  for (let x = 1; x <= 110; x += 1) change('patch', { ...move(x), ...(x % 2 === 0 && { fromPhone: true }) });
  const folder = join(store.projectDirectory, 'backups');
  const held = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  assert.ok(held().length <= 2, 'not one for each change');
  assert.match(held()[0]!, /ten years/);

  // Somebody goes on for days.
  const now = Date.now();
  // Two weeks of hourly calls, 336 in all, with the time passed in so that the test need not wait.
  for (let hour = 1; hour <= 24 * 14; hour += 1) backUpBeforePhone(store, now + hour * 3600_000);
  assert.match(held()[0]!, /ten years/);
  // The limit is 180 files, well below the 336 calls, so old backups are thinned out while the one
  // with the diary remains.
  assert.ok(held().length < 24 * 7 + 12);
  // After sixty days the older ones have expired, and a single backup is left.
  backUpBeforePhone(store, now + 60 * 24 * 3600_000);
  assert.equal(held().length, 1);
});
