// The list of projects over the real project store.
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { OfferedBackend } from '../../../config/contracts/local-backend-api.ts';
import { AGENTS } from '../../../config/contracts/operations/agents.ts';
import { callStore } from '../../../config/contracts/operations/carry-out.ts';
import { PROJECTS } from '../../../config/contracts/operations/projects.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';
import { FIRST_PROJECT_TITLE } from '../../model/project/project-title.ts';
import { createProjectCatalog } from './project-catalog.ts';
import { createActiveProject } from './project-switch.ts';

/**
 * Builds a catalog over a real store that holds the given projects, each titled with its id. The
 * first is the active one; with none given, the active id is empty. The list has been read once
 * when this returns.
 */
async function openCatalog(context: TestContext, ...projectIds: string[]) {
  const { manager } = openTestManager(context);
  // Each operation runs against the store directly. The object stays open to change, and is
  // wrapped anew whenever the catalog asks for its backend, so a test can replace a method later
  // on.
  const backend: OfferedBackend = Object.fromEntries(
    Object.entries({ ...AGENTS, ...PROJECTS }).map(([method, operation]) => [
      method,
      async (payload: unknown) => callStore(operation, manager, payload),
    ]),
  );
  for (const projectId of projectIds) {
    await manager.createProject(projectId, { ...canvas(), title: projectId });
  }
  // The first three are set by the tests to say how the window stands and what its user answers;
  // the last two record what the catalog did to it.
  const window = {
    status: 'ready' as CanvasPersistenceStatus,
    revision: 0,
    leaves: true,
    held: [] as string[],
    forgotten: [] as string[],
  };
  const active = createActiveProject(projectIds[0] ?? '', () => {});
  const catalog = createProjectCatalog({
    backend: () => testBackend(backend),
    active,
    authorityStatus: () => window.status,
    projectRevision: () => window.revision,
    flushPendingChanges: async () => {},
    saveBeforeLeaving: async () => {},
    // Notes the active project both when input is held and when it is released, which shows
    // whether a switch fell between the two.
    holdInput() {
      const note = (what: string) =>
        window.held.push(`${what} in ${active.state.getState().activeProjectId}`);
      note('held');
      return () => note('released');
    },
    forgetConversations: async (projectId) => void window.forgotten.push(projectId),
    confirmLeavingEditor: async () => window.leaves,
  });
  await catalog.load();
  // Reads the state of the catalog, not the store, so most tests load again before they compare.
  const titles = () => catalog.state.getState().projects.map(({ title }) => title);
  return {
    manager,
    backend,
    window,
    active,
    catalog,
    titles,
    now: () => active.state.getState().activeProjectId,
  };
}

test('a project that was edited since the list was read can be renamed at once', async (t) => {
  const { manager, catalog, window, titles } = await openCatalog(t, 'film');
  // Takes the revision it builds on and leaves the next one. The node is named after it, so each
  // edit differs from the one before.
  const edit = (revision: number) =>
    manager.transact('film', { expectedRevision: revision, document: canvas(textNode(`n${revision}`)) });
  await edit(1);
  // The list was read at revision 1 and the store is now at 2; the window knows of it because the
  // edit counts as its own.
  window.revision = 2;
  await catalog.renameProject('film', '海边的信');
  await catalog.load();
  assert.deepEqual(titles(), ['海边的信']);
  // An edit that this window has not seen costs one try, not all of them.
  await edit(3);
  // The rename made revision 3 and this edit made 4, of which neither window nor list knows.
  // Reading the list again is enough for the next try.
  await assert.rejects(catalog.renameProject('film', 'x'), /PROJECT_RENAME_CONFLICT/);
  await catalog.load();
  await catalog.renameProject('film', 'x');
});

test('the window always has a project to work on', async (t) => {
  const { catalog, active, window, now, titles } = await openCatalog(t, 'a', 'b');
  await catalog.deleteProject('a');
  assert.equal(now(), 'b');
  // A double, an empty and a null id are passed in with the real one; 'b' is still forgotten just
  // once. As no project is left, an untitled one takes over.
  await catalog.deleteProjects(['b', 'b', '', null]);
  await catalog.load();
  assert.deepEqual(titles(), ['未命名项目']);
  assert.deepEqual(window.forgotten, ['a', 'b']);
  assert.equal(catalog.state.getState().projects[0]?.projectId, now());

  const created = await catalog.createProject({ activate: false });
  // The new id is answered, but the window stays where it was.
  assert.notEqual(created, now());
  // The list is not read in between.
  await catalog.createProject({ activate: false });
  await catalog.load();
  // The second title had to take the first into account though the list hadn't been read since;
  // otherwise both would be called 2.
  assert.deepEqual(titles().sort(), ['未命名项目', '未命名项目 2', '未命名项目 3']);

  // Deleted by another window: it neither opens nor stands in the list.
  active.setActiveProjectId('gone');
  window.status = 'unavailable';
  await catalog.load();
  assert.ok(catalog.state.getState().projects.some(({ projectId }) => projectId === now()));
});

// Holds the first creation open until a second reading of the list is in as well. If each reading
// made its own project, two would stand in the list at the end.
test('one new project takes the place of the last one, however often the list is read meanwhile', async (t) => {
  const { catalog, backend, active, window, now, titles } = await openCatalog(t);
  // Kept before they are replaced, so that the wrappers below still reach the store.
  const { projectCreate: create, projectList: list } = backend as Required<OfferedBackend>;
  const begun = Promise.withResolvers<void>();
  const go = Promise.withResolvers<void>();
  backend.projectCreate = async (payload) => {
    begun.resolve();
    await go.promise;
    return create(payload);
  };
  active.setActiveProjectId('gone');
  window.status = 'unavailable';
  const first = catalog.load();
  await begun.promise;
  const read = Promise.withResolvers<void>();
  // Tells when the second list has arrived, whether it was read or failed.
  backend.projectList = () => list().finally(read.resolve);
  const second = catalog.load();
  await read.promise;
  // By now the second reading has come to where it needs a project, too.
  await new Promise(setImmediate);
  go.resolve();
  await Promise.all([first, second]);
  // One more reading, so that a surplus project in the store would show.
  await catalog.load();
  assert.deepEqual(titles(), ['未命名项目']);
  assert.equal(catalog.state.getState().projects[0]?.projectId, now());
});

test('who opens another project while a new one is being made stays there', async (t) => {
  const { catalog, active, backend, now, titles } = await openCatalog(t, 'a', 'b');
  const create = backend.projectCreate!;
  // The user's switch falls after the creation has begun and before it is answered. The project is
  // made all the same, so there are three, but the window isn't taken away from 'b'.
  backend.projectCreate = async (payload) => {
    active.setActiveProjectId('b');
    return create(payload);
  };
  await catalog.createProject();
  assert.deepEqual([now(), titles().length], ['b', 3]);
});

test('some of several projects may refuse to go', async (t) => {
  const { catalog, backend, titles } = await openCatalog(t, 'a', 'b', 'c');
  const remove = backend.projectDelete!;
  backend.projectDelete = async (payload) => {
    // Refuses 'b' alone, and it comes first: 'c' must still be deleted after the failure. The
    // message of the error comes back as the code of its reason.
    if (payload.projectId === 'b') throw new Error('project_maintenance_in_progress');
    return remove(payload);
  };
  const answer = await catalog.deleteProjects(['b', 'c']);
  assert.deepEqual(answer, {
    deleted: ['c'],
    failed: [{ projectId: 'b', reason: { code: 'project_maintenance_in_progress', values: {} } }],
  });
  assert.deepEqual(titles().sort(), ['a', 'b']);
});

test('who stays with an unsaved editor changes nothing', async (t) => {
  const { catalog, active, window, now, titles } = await openCatalog(t, 'a');
  active.setActivePluginDirty(true);
  window.leaves = false;
  // Creating answers with the project that stays open, while deleting rejects, so a caller has to
  // handle the two differently.
  assert.equal(await catalog.createProject(), 'a');
  await assert.rejects(catalog.deleteProject('a'), /PROJECT_DELETE_CANCELLED/);
  // Reads the store again, as the state alone wouldn't show a project that was made or deleted
  // there.
  await catalog.load();
  assert.deepEqual([now(), titles()], ['a', ['a']]);
});

test('a list that can no longer be read stays as it was', async (t) => {
  const { catalog, backend, titles } = await openCatalog(t, 'a');
  backend.projectList = async () => Promise.reject(new Error('offline'));
  await catalog.load();
  // The failed reading neither rejects nor empties the list, and the state remains 'ready' from
  // the first one.
  assert.deepEqual([titles(), catalog.state.getState().projectCatalogState], [['a'], 'ready']);
});

test('a project that gets another id takes no edits meanwhile, and an id of a deleted project is refused as such', async (t) => {
  const { manager, catalog, window, now } = await openCatalog(t, 'film', 'gone');
  await manager.deleteProject('gone');
  await assert.rejects(catalog.moveProject('film', 'gone'), /project_id_was_deleted/);
  // Input is released after a failed move too; otherwise the project would stay locked against
  // edits.
  assert.deepEqual([now(), window.held], ['film', ['held in film', 'released in film']]);
  await catalog.moveProject('film', 'next');
  // Skips the two notes of the failed move. The release comes when 'next' is already active, so no
  // edit can go to the old id in between.
  assert.deepEqual([now(), window.held.slice(2)], ['next', ['held in film', 'released in next']]);
  const own = catalog.state.getState().projects.find(({ projectId }) => projectId === now());
  assert.equal(own?.title, 'film', 'it has its name before the list is read again');
});

test('an archive takes the place of an empty project, and of no other', async (t) => {
  const { manager, backend, catalog, titles, now } = await openCatalog(t, 'film');
  backend.projectCanvasList = async () => ({
    projectId: 'film',
    canvases: [],
    defaultCanvasId: 'film',
    currentCanvasId: 'film',
  });
  // With a node in it the project is no longer empty, so its archive can't take its place and
  // needs another id, such as 'copy'. The copy is titled 'film 2', as 'film' is taken.
  await manager.transact('film', { expectedRevision: 1, document: canvas(textNode('letter')) });
  const { archivePath } = await catalog.archiveProject('film');
  await assert.rejects(catalog.restoreProjectArchive(archivePath), /project_target_exists/);
  await catalog.restoreProjectArchive(archivePath, 'copy');
  await catalog.load();
  assert.deepEqual(titles().toSorted(), ['film', 'film 2']);
  await catalog.deleteProject('film');
  // The id is free again after the deletion, so the same archive now goes back without another one
  // being named.
  await catalog.restoreProjectArchive(archivePath);
  await catalog.deleteProject('film');
  await catalog.deleteProject('copy');
  await catalog.load();
  // Both projects are gone, so loading has put an empty one in their place. Its own archive may
  // replace it, and neither the number of projects nor the active id changes.
  const fresh = now();
  const { archivePath: empty } = await catalog.archiveProject(fresh);
  await catalog.restoreProjectArchive(empty);
  await catalog.load();
  assert.deepEqual([titles().length, now()], [1, fresh]);
});

test('an archive takes the place of an empty project that comes into being again meanwhile', async (t) => {
  const { manager, backend, catalog, titles, now } = await openCatalog(t, 'film');
  backend.projectCanvasList = async () => ({
    projectId: 'film',
    canvases: [],
    defaultCanvasId: 'film',
    currentCanvasId: 'film',
  });
  const { archivePath } = await catalog.archiveProject('film');
  const move = backend.projectMove!;
  // Creates 'film' anew after each move and before the catalog hears of it, as another window that
  // still has it open might. The archive must get its place nonetheless, with no second project
  // left over.
  backend.projectMove = async (request) => {
    const answer = await move(request);
    await manager.createProject('film', canvas());
    return answer;
  };
  await catalog.restoreProjectArchive(archivePath);
  await catalog.load();
  assert.deepEqual([titles(), now()], [['film'], 'film']);
});

test('an archive is named as its reader knows the project', async (t) => {
  const { catalog } = await openCatalog(t, 'film');
  await catalog.renameProject('film', FIRST_PROJECT_TITLE);
  await catalog.load();
  // Registered before the document is put in place, so it is removed even when the test fails.
  t.after(() => Reflect.deleteProperty(globalThis, 'document'));
  // The stored title stays the same; the language of the page decides that the file is called 'My
  // project', followed by digits.
  Object.assign(globalThis, { document: { documentElement: { lang: 'en' } } });
  const { archivePath } = await catalog.archiveProject('film');
  assert.match(basename(archivePath), /^My project-\d+\./);
});

test('an archive brings its project back into the list, and one that is gone is called so', async (t) => {
  const { catalog, titles } = await openCatalog(t, 'film', 'short');
  const { archivePath } = await catalog.archiveProject('short');
  await catalog.deleteProject('short');
  await catalog.restoreProjectArchive(archivePath);
  await catalog.load();
  assert.deepEqual(titles().toSorted(), ['film', 'short']);
  // Points to a file beside the real archive that doesn't exist. The error is compared by its code
  // property here, not by its text.
  await assert.rejects(catalog.restoreProjectArchive(archivePath.replace('short-', 'none-')), {
    code: 'project_archive_gone',
  });
});
