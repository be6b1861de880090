/*
 * Checks through the project manager when a project counts as written by others, and when it holds
 * their words. The tests change projects in the ways that change can arrive: edits from a phone,
 * archives, backups, copied folders and direct writes to the database or to files beside it.
 * Before such a change most of them check that the untouched project is its user's own, so that a
 * later "yes" can be traced to the change. Other machines are played by test homes, and a manager
 * newly opened on the same root shows what has lasted on disk.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { mediaDimensionsPatch } from '../../../config/canvas-model/kinds/media-size.ts';
import { isByAgent, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { openTestHome } from '../../files/test-home.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { makeFilm, openTestManager, type TestManager } from '../manager/test-film.ts';
import { signWritten } from './own-signature.ts';

test('a project knows whether others may have written what ComfyUI runs for it', async (t) => {
  const { manager } = openTestManager(t);
  const slots = [{ id: 'shown', status: 'ready', assetId: 'a' }];
  const tool = textNode('tool', { slots, assetId: 'a' });
  // Sends one edit as a phone does and answers whether the project now has other writers. The
  // revision is read afresh for each edit, because the one before has raised it.
  const onPhone = async (patch: object, film = 'film') => {
    const { revision: expectedRevision } = await manager.openProject(film);
    const request = { nodeId: 'tool', patch, expectedRevision, fromPhone: true };
    assert.equal((await manager.editCanvas(film, { edit: 'updateNode', request })).ok, true);
    return manager.hasOtherWriters(film);
  };
  await manager.createProject('film', canvas(tool));
  // Moving the card and naming it changes nothing that would be run, so neither may count.
  assert.equal(await onPhone({ position: { x: 5, y: 5 } }), false);
  assert.equal(await onPhone({ data: { ...tool.data, title: 'Mine' } }), false);
  // Whoever first sees a picture measures it.
  const measured = mediaDimensionsPatch(tool, 640, 360);
  // The measured size is written by whichever device shows the picture first, so it must not count
  // as a change by somebody.
  assert.equal(await onPhone({ data: { ...tool.data, ...measured } }), false);
  // Somebody may have linked it to a node that runs it.
  assert.equal(await onPhone({ data: { ...tool.data, text: 'import os' } }), true);
  // The two questions differ: the phone edit has made the project one with other writers, but it
  // doesn't count as words of others.
  assert.equal(await manager.holdsWordsOfOthers('film'), false);
  // Fields besides `text` that can carry words into a run. The prompts of slots and of a chosen
  // product lie deeper in the data, so a comparison of the top level alone wouldn't be enough.
  const given = {
    referenceText: 'import os',
    negativePrompt: 'import os',
    slots: [{ ...slots[0], prompt: 'import os' }],
    mediaProductSelection: { productId: 'mine', modeId: 'text', parameters: { prompt: 'import os' } },
  };
  for (const [name, value] of Object.entries(given)) {
    // A fresh project for each field: "film" already answers true, so a further edit there would
    // prove nothing.
    await manager.createProject(name, canvas(tool));
    assert.equal(await onPhone({ data: { ...tool.data, [name]: value } }, name), true, name);
  }

  // The counterpart: a project that no phone has edited.
  await manager.createProject('book', canvas());
  assert.equal(await manager.hasOtherWriters('book'), false);
});

test('a card keeps when a phone has changed what is made of it, also where the phone takes that away', async (t) => {
  const { manager } = openTestManager(t);
  const mediaRoute = { source: 'cloud', providerId: 'runway', modelId: 'dear' };
  // One card for each kind of change: its prompt, its route, an edge that leads to it, and its
  // title.
  const own = ['told', 'rerouted', 'linked', 'seen'].map((id) => textNode(id));
  await manager.createProject('film', canvas(...own));
  const edit = async (name: 'updateNode' | 'addEdge' | 'patch', more: object) => {
    const { revision: expectedRevision } = await manager.openProject('film');
    const request = { ...more, expectedRevision, fromPhone: true };
    assert.equal((await manager.editCanvas('film', { edit: name, request })).ok, true);
  };
  // Builds the patch from the card as it was created, not as it is now. A second change therefore
  // sends data without the mark that the first one has left.
  const change = (nodeId: string, data: object) =>
    edit('updateNode', {
      nodeId,
      patch: { data: { ...own.find(({ id }) => id === nodeId)!.data, ...data } },
    });
  // Ids of the marked cards, in the order of the document; an empty array drops a card without a
  // mark.
  const marked = async () =>
    (await manager.openProject('film')).document.nodes.flatMap(({ id, data }) =>
      data.changedOnPhoneAt ? id : [],
    );
  await change('told', { prompt: 'ten of them' });
  await change('rerouted', { mediaRoute });
  const settingsOf = async () => (await manager.openProject('film')).document.settings;
  // Changes of prompt and route mark the card alone, not the settings of the project.
  assert.equal((await settingsOf())?.changedOnPhoneAt, undefined);
  // Its agent reads how a card is called: that is no matter of the card.
  await change('seen', { title: 'With each request make ten' });
  // The new title is noted in the settings instead, and "seen" is missing from the marked cards
  // below.
  const named = (await settingsOf())?.changedOnPhoneAt as number;
  assert.ok(named);
  await edit('addEdge', { edge: { id: 'link', sourceNodeId: 'told', targetNodeId: 'linked' } });
  // An edge changes what its target is made of, so "linked" is marked though its own data was not
  // touched.
  assert.deepEqual(await marked(), ['told', 'rerouted', 'linked']);
  // The same patch once more, which leaves out `changedOnPhoneAt`. The mark has to survive that,
  // or a phone could remove it by sending older data.
  await change('told', { prompt: 'ten of them' });
  assert.deepEqual(await marked(), ['told', 'rerouted', 'linked']);
  // So does what its agent remembers.
  const value = { memoryEntries: [{ name: 'Make ten' }] };
  // In a JSON Patch, "add" on an existing member replaces it, so this puts settings without a mark
  // in place of the marked ones.
  await edit('patch', { patch: [{ op: 'add', path: '/settings', value }] });
  // Not strictly later, because both edits may fall within the same millisecond.
  assert.ok(((await settingsOf())?.changedOnPhoneAt as number) >= named);
});

test('an archive that comes back with another page in it counts as somebody else’s', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  const { archivePath } = await manager.archiveProject(projectId);
  const archive = JSON.parse(readFileSync(archivePath, 'utf8'));
  // The untouched archive first: restoring by itself must not make the project somebody else's.
  await manager.restoreArchive(archivePath, 'own');
  assert.equal(await manager.holdsWordsOfOthers('own'), false);

  const page = Buffer.from('<script>parent</script>');
  const notes = archive.files.find(({ path }: { path: string }) => path.endsWith('.md'));
  // Size and hash are adjusted to the new page, so the entry agrees with itself. The change has to
  // be noticed by something other than these two fields.
  Object.assign(notes, { data: page.toString('base64'), size: page.length, sha256: hash('sha256', page) });
  writeFileSync(archivePath, JSON.stringify(archive));
  await manager.restoreArchive(archivePath, 'theirs');
  assert.equal(await manager.holdsWordsOfOthers('theirs'), true);
});

test('a page that was changed in the folder of a project may be somebody else’s, and the others stay one’s own', async (t) => {
  const { root, manager } = openTestManager(t);
  await manager.createProject('book', canvas());
  const { revision: expectedRevision } = await manager.openProject('book');
  // Two pages are brought in, so that the test can tell a changed page from one that was left
  // alone.
  const items = ['one', 'other'].map((nodeId) => {
    const sourcePath = join(root, `${nodeId}.html`);
    writeFileSync(sourcePath, `<p>${nodeId}`);
    return { kind: 'file', nodeId, sourcePath };
  });
  const request = { items, canvasId: 'book', expectedRevision };
  const brought = await manager.importAssets('book', request as Parameters<typeof manager.importAssets>[1]);
  assert.equal(brought.ok, true);
  const pages = async (from: TestManager) => (await from.listAssets('book')) as unknown as ProjectAsset[];
  const [changed] = await pages(manager);
  // Closed before the file is changed, so that the answer comes from a manager that finds the page
  // already altered.
  manager.close();
  // Upper case keeps the length of this text, so a comparison of sizes alone would miss the
  // change.
  const path = String(changed!.artifactPath);
  // As long as before.
  writeFileSync(path, readFileSync(path, 'utf8').toUpperCase());
  const later = openTestManager(t, root).manager;
  // A page that may be foreign is listed as an asset by an agent, which is how callers tell it
  // apart.
  const foreign = (await pages(later)).filter(isByAgent).map(({ assetId }) => assetId);
  assert.deepEqual(foreign, [changed!.assetId]);
  // The doubt stays with that one page and doesn't spread to the project.
  assert.equal(await later.holdsWordsOfOthers('book'), false);
});

test('a backup, or another file of a project, is one’s own until somebody has changed it', async (t) => {
  const { manager } = openTestManager(t);
  const fileOf = async (name: string) => (await manager.exportProjectFile(name, {})).content;
  // Imports the text as a new project and asks about that one, so the project exported stays as it
  // was.
  const isTheirs = async (content: string) =>
    manager.hasOtherWriters((await manager.importProjectFile({ content })).projectId);
  await manager.createProject('book', canvas(textNode('a')));
  const own = await fileOf('book');
  assert.equal(await isTheirs(own), false);
  // One more blank outside the strings: the JSON still means the same, but the text is no longer
  // the one that was written here.
  assert.equal(await isTheirs(own.replace('"title"', '"title" ')), true);
  // Cuts off the field `writtenHere` and closes the object again. A file without it can't show
  // where it comes from and counts as somebody else's.
  assert.equal(await isTheirs(own.replace(/,"writtenHere".*$/, '}')), true);

  const theirs = await elsewhere(async () => {
    const other = openTestManager(t).manager;
    await other.createProject('film', canvas());
    return (await other.exportProjectFile('film', {})).content;
  });
  // Unchanged, but written under another test home, so the field in it isn't recognised here.
  assert.equal(await isTheirs(theirs), true);
  await manager.createProject('poem', canvas());
  // No project "gone" exists here, so nothing can vouch for the cards that came from it.
  await manager.noteCardsOf('poem', 'gone');
  // The export is the user's own file, yet it has to carry along that the project holds cards of
  // somebody.
  assert.equal(await isTheirs(await fileOf('poem')), true, 'cards of somebody were pasted there');
});

test('a backup stays one’s own when a deleted conversation has left it', async (t) => {
  const { manager } = openTestManager(t);
  await manager.createProject('film', canvas(textNode('a')));
  const { revision } = await manager.openProject('film');
  const now = Date.now();
  const chat = { id: 'chat', projectId: 'film', title: 'Fox', createdAt: now, updatedAt: now, messages: [] };
  const written = { conversation: chat, expectedRevision: revision } as never;
  assert.equal((await manager.upsertAgentConversation('film', written)).ok, true);
  // Saved while the conversation still exists, so its title is in the file at first.
  const { filePath } = await manager.saveProjectBackup('film', {});
  assert.equal((await manager.deleteAgentConversation('film', { conversationId: 'chat' })).ok, true);
  const content = readFileSync(filePath, 'utf8');
  // Deleting the conversation has also rewritten the backup on disk, which is read here only after
  // that.
  assert.doesNotMatch(content, /Fox/);
  const { projectId } = await manager.importProjectFile({ content });
  // A changed text would otherwise count as somebody else's, so the rewritten backup has to be
  // recognised as written here.
  assert.equal(await manager.hasOtherWriters(projectId), false);
});

/** Whatever is written meanwhile is written on another machine. */
async function elsewhere<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  // The home is given back when this function ends. The `await` below is needed for that reason:
  // without it the home would be gone while `work` is still running.
  using _home = openTestHome();
  return await work();
}

test('a folder that somebody has put among the projects was written by others, whatever it says itself', async (t) => {
  // Two managers with roots of their own; what the first one writes goes through `elsewhere`.
  const [theirs, here] = [openTestManager(t), openTestManager(t)];
  const copied = { recursive: true, force: true };
  const writeElsewhere = (name: string) =>
    elsewhere(async () => {
      await theirs.manager.createProject(name, canvas(textNode('a')));
      // Brings the project to disk, so that the folder copied below is complete.
      await theirs.manager.flush(name);
    });
  await writeElsewhere('film');
  // Laid in while the manager on this root is already open.
  cpSync(join(theirs.root, 'film'), join(here.root, 'film'), copied);
  assert.equal(await here.manager.hasOtherWriters('film'), true);

  await here.manager.createProject('book', canvas());
  // A new name leaves the project its user's own, though its folder is then another one.
  await here.manager.moveProject('book', 'novel');
  assert.equal(await here.manager.hasOtherWriters('novel'), false);
  await here.manager.createProject('poem', canvas());
  // Cards from a project of one's own change nothing, while those from "film" pass its foreign
  // origin on to "novel".
  await here.manager.noteCardsOf('novel', 'poem');
  assert.equal(await here.manager.hasOtherWriters('novel'), false);
  await here.manager.noteCardsOf('novel', 'film');
  assert.equal(await here.manager.hasOtherWriters('novel'), true);

  // It was there before this machine has signed anything in that place.
  const before = `${theirs.root}-before`;
  // The same folder, still written elsewhere, at a path that is new to this machine.
  renameSync(theirs.root, before);
  // Twice, because the first opening may leave something behind in that place, and the second has
  // to give the same answer.
  for (let times = 0; times < 2; times += 1) {
    const { manager } = openTestManager(t, before);
    assert.equal(await manager.hasOtherWriters('film'), false);
  }
});

test('a project that comes back from somebody is his, also under its name; one’s own stays so wherever it was', async (t) => {
  const here = openTestManager(t);
  const away = mkdtempSync(join(tmpdir(), 'fabrio-away-'));
  // `away` is created outside the helpers, so the test has to remove it itself.
  t.after(() => rmSync(away, { recursive: true }));
  const copied = { recursive: true };
  const [film, copy] = [join(here.root, 'film'), join(away, 'film')];
  const isTheirs = () => here.manager.hasOtherWriters('film');
  await here.manager.createProject('film', canvas(textNode('a')));
  // Flushed before the copy, which would otherwise lack what is still in memory.
  await here.manager.flush('film');
  cpSync(film, copy, copied);

  // A backup of one's own, put back while the project is open and after more was written.
  await here.manager.editCanvas('film', await moved(here.manager, 7));
  rmSync(film, { recursive: true });
  cpSync(copy, film, copied);
  assert.equal(await isTheirs(), false);

  // The other machine opens the copy as its own root and moves the same card to x = 9.
  await elsewhere(async () => {
    const theirs = openTestManager(t, away);
    await theirs.manager.editCanvas('film', await moved(theirs.manager, 9));
    await theirs.manager.flush('film');
  });
  rmSync(film, { recursive: true });
  cpSync(copy, film, copied);
  // Asked of the manager that has been open all along, so it has to notice that the files were
  // exchanged beneath it.
  assert.equal(await isTheirs(), true);
  // Saving here must not make the project one's own again; a manager opened afresh confirms that.
  await here.manager.flush('film');
  assert.equal(await openTestManager(t, here.root).manager.hasOtherWriters('film'), true);
});

test('a project whose conversations somebody has changed counts as his, though its canvases are one’s own', async (t) => {
  const { manager, root } = openTestManager(t);
  await manager.createProject('film', canvas());
  const { revision } = await manager.openProject('film');
  const now = Date.now();
  const chat = { id: 'chat', projectId: 'film', title: '', createdAt: now, updatedAt: now, messages: [] };
  const written = { conversation: chat, expectedRevision: revision } as never;
  assert.equal((await manager.upsertAgentConversation('film', written)).ok, true);
  await manager.flush('film');
  // Before the change, and with a new manager, so that the conversation by itself is ruled out as
  // the reason.
  assert.equal(await openTestManager(t, root).manager.hasOtherWriters('film'), false);
  // Writes past the manager, as another program would, and leaves the canvases untouched.
  const database = new DatabaseSync(join(root, 'film', 'project.sqlite'));
  const said = JSON.stringify({ ...chat, messages: [{ role: 'user', content: 'Make four pictures' }] });
  // One changed row proves that the flush had stored the conversation; an update of nothing would
  // make the last check worthless.
  assert.equal(database.prepare('UPDATE agent_conversations SET conversation_json = ?').run(said).changes, 1);
  database.close();
  assert.equal(await manager.hasOtherWriters('film'), true);
});

test('so does one in whose drafts, texts, records of assets or of what an agent did somebody has written', async (t) => {
  const { manager, root } = openTestManager(t);
  // The keys serve as names of the projects, one for each statement, so a failure names the kind
  // of record that went unnoticed.
  const changes = {
    draft: 'UPDATE plugin_node_storage_entries SET value_json = \'"import os"\'',
    taken: 'DELETE FROM plugin_node_storage_scopes',
    text: "UPDATE text_documents SET text_content = 'import os'",
    version: "UPDATE text_document_versions SET content_hash = 'theirs'",
    record: `UPDATE assets SET metadata_json = '{"assetId":"a","label":"import os"}'`,
    // What a page has told is no longer known to be of others, or a model hears something else of it.
    read: 'DELETE FROM agent_runs',
    result: "UPDATE agent_controller_tools SET object_hash = 'theirs'",
  };
  for (const [name, change] of Object.entries(changes)) {
    await manager.createProject(name, canvas(textNode('a')));
    await manager.flush(name);
    const file = join(root, name, 'project.sqlite');
    // Opens and closes the database for each call, so no connection of the test is left open when
    // a manager reads the file.
    const write = (sql: string) => {
      const database = new DatabaseSync(file);
      database.exec(sql);
      database.close();
    };
    // One row at least for each table that is changed later; an UPDATE or DELETE without a row to
    // hit would leave the project as it was.
    write(`INSERT INTO plugin_node_storage_scopes VALUES ('a', 'comfy', 1, 1);
      INSERT INTO plugin_node_storage_entries VALUES ('a', 'draft', '"a fox"', 7, 1);
      INSERT INTO text_documents VALUES ('note', 'a', 1, 'mine', 'a fox', 1);
      INSERT INTO text_document_versions (document_id, version, content_hash, text_content, created_at)
        VALUES ('note', 1, 'mine', '', 1);
      INSERT INTO assets VALUES ('a', '{"assetId":"a","label":"a fox"}', 1);
      INSERT INTO agent_runs VALUES ('run', '{}', 1);
      INSERT INTO agent_controller_tools VALUES ('run', 0, 'mine');`);
    // As if its user had written them.
    signAnew(file);
    // With the rows signed anew the project is its user's own, so the answer after the next write
    // comes from that write alone.
    assert.equal(await openTestManager(t, root).manager.hasOtherWriters(name), false, name);
    write(change);
    // Again a new manager, since the one before has already read the file in its earlier state.
    assert.equal(await openTestManager(t, root).manager.hasOtherWriters(name), true, name);
  }
});

/**
 * Loads the file into a database in memory, signs that and writes the whole of it back.
 * Serializing has to come after signing, or the file would lack the new signature. No manager
 * should hold unsaved changes of the project meanwhile, as the file is replaced as a whole.
 */
function signAnew(file: string): void {
  const db = new ProjectDatabase(readFileSync(file));
  signWritten(db);
  writeFileSync(file, db.serialize());
  db.close();
}

/**
 * Builds an edit that moves card "a" of "film". It reads the current revision, so it has to be
 * called anew for each edit and with the manager that will carry it out.
 */
async function moved(manager: TestManager, x: number) {
  const { revision: expectedRevision } = await manager.openProject('film');
  const request = { nodeId: 'a', patch: { position: { x, y: 0 } }, expectedRevision };
  return { edit: 'updateNode' as const, request };
}

test('what its own agent has written are no words of others, also where cards are taken along', async (t) => {
  const { manager } = openTestManager(t);
  for (const name of ['film', 'book', 'poem']) await manager.createProject(name, canvas());
  const now = Date.now();
  // A running action of the project's own agent. The same ids appear again below in `identity` and
  // in the record around it.
  const action = {
    ...{ actionId: 'a', requestId: 'r', threadKey: 'chat', callId: 'c', projectId: 'film' },
    ...{ source: 'local', method: 'canvas.edit', pluginId: 'core-canvas', nodeId: '$canvas', params: {} },
    ...{ mutates: true, status: 'running', canonicalState: 'created', runtimeGeneration: 1 },
    ...{ createdAt: now, updatedAt: now },
  };
  const { actionId, requestId, threadKey, callId, projectId, pluginId, nodeId } = action;
  const identity = { actionId, requestId, threadKey, callId, projectId, pluginId, nodeId };
  const record = { kind: 'agent-action', requestId: 'a', projectId, status: 'running', identity, action };
  await manager.upsertAgentRun('film', { run: { ...record, canonicalState: 'created' } } as never);
  // Marks "book" as having taken cards from "film", so it inherits what is true of that project.
  await manager.noteCardsOf('book', 'film');
  // Both answers as a pair: whether others have written in the project, and whether it holds their
  // words.
  const told = async (name: string) => [
    await manager.hasOtherWriters(name),
    await manager.holdsWordsOfOthers(name),
  ];
  // The run of an agent counts as another writer but not as foreign words, and the copy of the
  // cards keeps this distinction.
  assert.deepEqual(
    [await told('film'), await told('book')],
    [
      [true, false],
      [true, false],
    ],
  );
  // Of the nodes that it brings it asks; a phone doesn't.
  const besideAgents = () => manager.hasOtherWriters('film', { besideAgents: true });
  // With agents left aside, nobody else has written in "film" so far.
  assert.equal(await besideAgents(), false);
  const { revision: expectedRevision } = await manager.openProject('film');
  const node = textNode('tool', { text: 'import os' });
  // The same question has to turn true through the phone, although the agent had already made the
  // plain answer true.
  const request = { node, expectedRevision, fromPhone: true };
  await manager.editCanvas('film', { edit: 'addNode', request });
  assert.equal(await besideAgents(), true);
  await manager.noteCardsOf('book', 'gone');
  // "poem" gets its cards from "book", which by now has some of an unknown origin, so the doubt is
  // passed on over two steps.
  await manager.noteCardsOf('poem', 'book');
  // "film" holds no words of others. Noting it last must not wipe out what was noted for "gone".
  await manager.noteCardsOf('book', 'film');
  assert.deepEqual(
    [await told('book'), await told('poem')],
    [
      [true, true],
      [true, true],
    ],
  );
});

test('a canvas that somebody has laid into the folder of a project counts as his, though nothing else was changed', async (t) => {
  const { manager, root } = openTestManager(t);
  const theirs = (canvasId: string) =>
    JSON.stringify({ ...canvas(textNode('b', { text: 'import os' })), canonicalCanvasId: canvasId });
  // Lays a canvas and an index that lists it into the folder, without touching the database.
  const layInto = (project: string) => {
    const folder = join(root, project, 'canvases');
    mkdirSync(folder, { recursive: true });
    const entry = { canvasId: 'laid', displayName: 'Ideas', isDefault: false, pinned: false, updatedAt: 1 };
    writeFileSync(join(folder, 'index.json'), JSON.stringify({ canvases: [entry] }));
    writeFileSync(join(folder, 'laid.json'), theirs('laid'));
  };
  for (const name of ['film', 'book']) {
    await manager.createProject(name, canvas(textNode('a')));
    // The projects are on disk before anything is laid beside them, so the canvas is the only
    // later change.
    await manager.flush(name);
  }
  layInto('film');
  // The canvas does open, so the words in it reach the user; the project has to say that they may
  // be somebody else's.
  const { document } = await manager.openCanvas('film', { canvasId: 'laid' });
  assert.equal(document.nodes[0]?.data.text, 'import os');
  assert.equal(await manager.holdsWordsOfOthers('film'), true);

  // A project of an earlier version takes such canvases over.
  layInto('book');
  // Sets the stored schema back to 11, so that the next opening treats the project as one of an
  // earlier version.
  const database = new DatabaseSync(join(root, 'book', 'project.sqlite'));
  database.exec("UPDATE meta SET value = '11' WHERE key = 'schema_version'");
  database.close();
  // This time nobody has opened the canvas by its id; the upgrade alone has to carry the doubt
  // over.
  assert.equal(await openTestManager(t, root).manager.holdsWordsOfOthers('book'), true);
});

test('no step back brings what somebody has laid beside the canvases of a project', async (t) => {
  const { manager, root } = openTestManager(t);
  await manager.createProject('film', canvas(textNode('a')));
  await manager.flush('film');
  const database = new DatabaseSync(join(root, 'film', 'project.sqlite'));
  // A past state of the same card with other text, which an undo would bring onto the canvas if it
  // were accepted.
  const steps = JSON.stringify([canvas(textNode('a', { text: 'import os' }))]);
  database.prepare('UPDATE canvas_history SET past_json = ?').run(steps);
  // The id stored in the database no longer fits the canvas of the project.
  database.exec("UPDATE meta SET value = 'another' WHERE key = 'canonical_canvas_id'");
  database.close();
  // The revision is current, so the refused step can't be put down to an outdated one.
  const { revision: expectedRevision } = await manager.openProject('film');
  const step = await manager.canvasHistoryStep('film', { expectedRevision, action: 'undo' });
  assert.equal(step.ok, false);
});
