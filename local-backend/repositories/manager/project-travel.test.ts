import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import fs, { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { canvas, textNode, withFailingDisk } from '../database/test-project.ts';
import { moveProject } from './move-project.ts';
import { createProjectAccess } from './project-access.ts';
import { canvasOf, killedAt, makeFilm, openTestManager, projectsIn, type TestManager } from './test-film.ts';

/** All that a person finds in the project, undo included. */
async function contentOf(manager: TestManager, projectId: string) {
  const { canvases } = await manager.listCanvases(projectId);
  const documents = [];
  for (const { canvasId } of canvases) documents.push(await canvasOf(manager, projectId, canvasId));
  const pins = await manager.readPluginStorage(projectId, {
    canvasId: canvases.at(-1)!.canvasId,
    nodeId: 'board',
    pluginId: 'plugin:moodboard',
    key: 'pins',
  });
  return { names: canvases.map(({ displayName }) => displayName), documents, pins: pins.value };
}

/** Every path in the project's database names a file that is there, and none lies in another folder. */
function assertOwnFiles(value: unknown, directory: string): void {
  const paths = [...JSON.stringify(value).matchAll(/"(?:artifactPath|path)":"([^"]+)"/g)].map(
    ([, path]) => path!,
  );
  assert.ok(paths.length > 0);
  for (const path of paths) assert.ok(path.startsWith(join(directory, '/')) && existsSync(path), path);
}

test('a project that gets another id is whole, with its undo and what plug-ins keep', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root, 'a');
  // A neighbour whose name begins alike.
  await manager.createProject('a2', canvas());
  await manager.setCanvasPreview(projectId, 'a', { blank: true, revision: 1, capturedAt: 1 });
  const before = await contentOf(manager, projectId);
  const stepFiles = (id: string) => readdirSync(join(root, id, 'canvases/history/objects')).toSorted();
  const steps = stepFiles(projectId);
  const moved = await manager.moveProject(projectId, 'b');
  assert.deepEqual(stepFiles('b'), steps, 'no step is written anew');
  assert.deepEqual([moved.ok, projectsIn(root)], [true, ['a2', 'b']]);
  const after = await contentOf(manager, 'b');
  assert.deepEqual(after.names, before.names);
  assertOwnFiles(after, join(root, 'b'));
  assert.ok(await manager.getCanvasPreview('b', 'b'));
  for (let step = 0; step < 5; step += 1) {
    const { revision: expectedRevision } = await manager.openProject('b');
    const answer = await manager.canvasHistoryStep('b', {
      action: 'undo',
      expectedRevision,
      canvasId: scene,
    });
    assert.ok(answer.ok);
  }
  const first = await canvasOf(manager, 'b', scene);
  assert.deepEqual(
    first.nodes.map(({ id }) => id),
    ['sea', 'sky'],
  );
  assertOwnFiles(first, join(root, 'b'));
  await assert.rejects(manager.openProject('a'), /project_not_found/);
  await assert.rejects(manager.moveProject('b', scene), /canvas_id_conflicts_with_project/);
  await assert.rejects(manager.moveProject('b', 'a2'), /project_target_exists/);
  assert.deepEqual(projectsIn(root), ['a2', 'b']);
});

test('a lost step of undo, or a lost note of an old edit, keeps no project from another id', async (t) => {
  const { root, manager } = openTestManager(t);
  const { scene } = await makeFilm(manager, root, 'a');
  const before = await contentOf(manager, 'a');
  const folder = join(root, 'a');
  for (const place of ['canvases/history/objects', 'sessions/project/operations/objects']) {
    const [lost, altered] = readdirSync(join(folder, place));
    rmSync(join(folder, place, lost!));
    writeFileSync(join(folder, place, altered!), 'x');
  }
  writeFileSync(join(folder, `canvases/${scene}.json`), '{');
  assert.ok((await manager.moveProject('a', 'b')).ok);
  const after = await contentOf(manager, 'b');
  assert.deepEqual(after.names, before.names);
  assertOwnFiles(after, join(root, 'b'));
});

test('a change of id that is killed at any step leaves the project whole under exactly one id', async (t) => {
  // Each step ends with something that gets its name.
  const steps = [3, 8, 9, 10, 11, 12, 13, 14, 16, 19];
  const found = await Promise.all(
    steps.map(async (step) => {
      const { root, manager } = openTestManager(t);
      await makeFilm(manager, root, 'a');
      const before = await contentOf(manager, 'a');
      await killedAt(root, [step], () => "await manager.moveProject('a', 'b');", ['renameSync']);
      const { manager: next } = openTestManager(t, root);
      const [project, ...others] = await next.listProjects();
      assert.deepEqual([project?.unavailable, others], [undefined, []], `step ${step}`);
      const after = await contentOf(next, project!.projectId);
      assert.deepEqual(after.names, before.names);
      assertOwnFiles(after, join(root, project!.projectId));
      return project!.projectId;
    }),
  );
  t.diagnostic(found.join(' '));
  assert.deepEqual([found[0], found.at(-1)], ['a', 'b']);
});

test('an archive brings a deleted project back as it was', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  const left = join(root, projectId, 'sessions/project/operations/objects');
  writeFileSync(join(left, `${'0'.repeat(64)}.json.tmp-killed`), 'x');
  const before = await contentOf(manager, projectId);
  const { archivePath } = await manager.archiveProject(projectId);
  await assert.rejects(manager.restoreArchive(archivePath), /project_target_exists/);
  await manager.deleteProject(projectId);
  await assert.rejects(manager.createProject(projectId, canvas()), /project_not_found/);
  await manager.restoreArchive(archivePath);
  assert.deepEqual(await contentOf(manager, projectId), before);
  assert.deepEqual(
    readdirSync(join(root, '.locks')).filter((name) => name.endsWith('.deleted')),
    [],
  );
});

test('on another machine, where its id is taken, an archived project is whole under another one', async (t) => {
  const home = openTestManager(t);
  const { projectId, scene } = await makeFilm(home.manager, home.root);
  const before = await contentOf(home.manager, projectId);
  const { archivePath } = await home.manager.archiveProject(projectId);
  const { root, manager } = openTestManager(t);
  await manager.createProject(projectId, canvas());
  mkdirSync(join(root, '_archives'));
  const there = join(root, '_archives', basename(archivePath));
  fs.copyFileSync(archivePath, there);
  await assert.rejects(manager.restoreArchive(there), {
    message: 'project_target_exists',
    values: { projectId },
  });
  await manager.restoreArchive(there, 'moved');
  const after = await contentOf(manager, 'moved');
  assert.deepEqual(after.names, before.names);
  assertOwnFiles(await canvasOf(manager, 'moved', scene), join(root, 'moved'));
  await assert.rejects(manager.restoreArchive(there, 'moved'), /project_target_exists/);
});

test('what was ordered for a project waits for it: neither a copy nor a stranger’s project that claims its id gets it', async (t) => {
  const { manager } = openTestManager(t);
  await manager.createProject('film', canvas(textNode('a')));
  await manager.moveProject('film', 'cut');
  const { archivePath } = await manager.archiveProject('cut');
  await manager.restoreArchive(archivePath, 'copy');
  assert.deepEqual(await manager.listFormerProjectIds('cut'), ['film']);
  assert.deepEqual(await manager.listFormerProjectIds('copy'), []);

  // As a stranger's would say it.
  await manager.createProject('wedding', canvas(textNode('a')));
  await manager.moveProject('wedding', 'stranger');
  await manager.createProject('wedding', canvas(textNode('a')));
  const wedding = await manager.archiveProject('wedding');
  await manager.deleteProject('wedding');
  assert.deepEqual(await manager.listFormerProjectIds('stranger'), []);
  await manager.restoreArchive(wedding.archivePath);
});

test('an archive that would write elsewhere, or was altered, writes nothing', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  const { archivePath } = await manager.archiveProject(projectId);
  await manager.deleteProject(projectId);
  const archive = JSON.parse(readFileSync(archivePath, 'utf8'));
  const entry = (path: string, data = 'x') => {
    const bytes = Buffer.from(data);
    return { path, size: bytes.length, sha256: hash('sha256', bytes), data: bytes.toString('base64') };
  };
  const refused: [code: string, files: object[]][] = [
    ['project_archive_path_invalid', [...archive.files, entry('assets/../../x')]],
    ['project_archive_path_invalid', [...archive.files, entry('/x')]],
    ['project_archive_path_invalid', [...archive.files, entry('assets\\..\\..\\x')]],
    ['project_archive_path_invalid', [...archive.files, entry('project.json')]],
    ['project_archive_path_duplicate', [...archive.files, archive.files.at(-1)]],
    ['project_archive_database_missing', archive.files.slice(1)],
    [
      'project_archive_integrity_failed',
      [...archive.files, { ...entry('assets/x'), sha256: '0'.repeat(64) }],
    ],
    ['project_archive_integrity_failed', [...archive.files, { ...entry('assets/x'), size: 2 }]],
    ['project_archive_invalid', []],
  ];
  const all = () => readdirSync(root).toSorted();
  const before = all();
  for (const [index, [code, files]] of refused.entries()) {
    const path = join(root, '_archives', `bad-${index}.quillion-archive`);
    writeFileSync(path, JSON.stringify({ ...archive, files }, null, index % 2));
    await assert.rejects(manager.restoreArchive(path), new Error(code));
  }
  await assert.rejects(
    manager.restoreArchive(join(root, basename(archivePath))),
    /project_archive_location_uncontrolled/,
  );
  assert.deepEqual(all(), before);
  await assert.rejects(manager.createProject(projectId, canvas()), /project_not_found/);
});

test('only a project that can not be opened is moved out of the list', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId } = await makeFilm(manager, root);
  await assert.rejects(manager.quarantineProject(projectId), /project_quarantine_requires_unavailable/);
  mkdirSync(join(root, 'broken'));
  writeFileSync(join(root, 'broken', 'project.sqlite'), 'garbage');
  const { quarantineId, reason } = await manager.quarantineProject('broken');
  assert.equal(reason, 'project_database_corrupt');
  assert.deepEqual(projectsIn(root), [projectId]);
  assert.equal(readFileSync(join(root, '_quarantine', quarantineId, 'project.sqlite'), 'utf8'), 'garbage');
  await manager.createProject('broken', canvas());
});

test('a disk that fails during a change of id leaves the project whole under its old one', async (t) => {
  const { root, manager } = openTestManager(t);
  await makeFilm(manager, root, 'a');
  const before = await contentOf(manager, 'a');
  manager.close();
  const access = createProjectAccess(root);
  t.after(() => access.discard('a'));
  let failures = 0;
  for (let nth = 1; ; nth += 4) {
    let failed = false;
    const reached = withFailingDisk(nth, () => {
      try {
        moveProject(access, 'a', 'b');
      } catch (error) {
        failed = (error as { code?: string }).code === 'ENOSPC';
        assert.ok(failed, String(error));
      }
    });
    assert.deepEqual(projectsIn(root), [failed ? 'a' : 'b'], `call ${nth}`);
    if (!failed) {
      moveProject(access, 'b', 'a');
      if (!reached) break;
      continue;
    }
    failures += 1;
    access.discard('a');
  }
  t.diagnostic(`${failures} failures`);
  access.discard('a');
  const { manager: later } = openTestManager(t, root);
  const after = await contentOf(later, 'a');
  assert.deepEqual([after.names, after.documents.length], [before.names, before.documents.length]);
  assertOwnFiles(after, join(root, 'a'));
});

test('what another process writes after a refused change of id stays', async (t) => {
  const { root, manager } = openTestManager(t);
  const { manager: other } = openTestManager(t, root);
  await manager.createProject('a', canvas());
  await other.openProject('a');
  const rename = fs.renameSync;
  // As Windows does while a file in the folder is open.
  const refusal = t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    if (from === join(root, 'a')) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
    rename(from, to);
  });
  syncBuiltinESMExports();
  await assert.rejects(manager.moveProject('a', 'b'), { code: 'EBUSY' });
  refusal.mock.restore();
  syncBuiltinESMExports();

  const { revision: expectedRevision } = await other.openProject('a');
  const patch = [{ op: 'replace' as const, path: '/title', value: '终稿' }];
  assert.ok((await other.canonicalPatch('a', { expectedRevision, patch })).ok);
  assert.equal((await manager.openProject('a')).document.title, '终稿');
});

test('a text travels as its card shows it, also after a step of undo', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const place = { canvasId: scene, nodeId: 'line-1', documentId: 'text-document:line-1' };
  await manager.writeTextDocument(projectId, { ...place, text: 'Undone', nodeData: {} });
  const { revision: expectedRevision } = await manager.openProject(projectId);
  await manager.canvasHistoryStep(projectId, { action: 'undo', expectedRevision, canvasId: scene });

  const { content } = await manager.exportProjectFile(projectId, {});
  assert.match(content, /"Line 1"/);
  assert.doesNotMatch(content, /Undone/);
  await manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  const { nodes } = await canvasOf(manager, 'other', scene);
  assert.equal(nodes.find(({ id }) => id === 'line-1')?.data.text, 'Line 1');
  const earlier = await manager.readTextDocumentVersionContent('other', { ...place, version: 1 });
  assert.equal(earlier?.content, 'Undone');
});

test('a card for a result to come keeps no canvas in its place, and a running generation keeps its project', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const opened = await manager.openProject(projectId, { canvasId: scene });
  const { document, revision: expectedRevision } = structuredClone(opened);
  const data = { status: 'generating', progress: 0 };
  document.nodes.push({ ...textNode('to-come'), type: 'placeholder', data });
  assert.ok((await manager.transact(projectId, { canvasId: scene, document, expectedRevision })).ok);
  const begin = { taskId: 't', assetId: 'v', sourceNodeId: 'still' };
  const { revision } = await manager.openProject(projectId);
  assert.ok((await manager.generationStart(projectId, { ...begin, expectedRevision: revision })).ok);

  await assert.rejects(manager.moveProject(projectId, 'next'), /project_has_active_tasks/);
  await manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  await manager.moveProject('other', 'next');
  assert.equal((await canvasOf(manager, 'next', scene)).nodes.at(-1)?.id, 'to-come');
});

test('a project stays, though a folder that somebody has handed on calls one of its name deleted', async (t) => {
  const { manager, root } = openTestManager(t);
  await manager.createProject('film', canvas());
  mkdirSync(join(root, '.locks'), { recursive: true });
  writeFileSync(join(root, '.locks', 'film.deleted'), 'film');
  assert.equal((await manager.openProject('film')).projectId, 'film');
  await manager.deleteProject('film');
  await assert.rejects(manager.openProject('film'), { message: 'project_not_found' });
});
