/*
 * Exercises moving a canvas between two projects on real folders and databases. Many tests build a
 * sample project with makeFilm, move its scene canvas into 'other' and read the target back, often
 * after deleting the source or opening a second manager, so that what was left behind cannot
 * satisfy the checks. The rest break something on purpose: a lost or altered file, a killed
 * process, a full disk, two moves at once. Edits, imports and undo steps carry the revision last
 * read, which is why the project is reopened before them.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { hashFile } from '../../files/file-identity.ts';
import { closeProjectStore, openProjectStore } from '../database/open-store.ts';
import { canvas, contentsOf, textNode, withFailingDisk } from '../database/test-project.ts';
import { canvasOf, killedAt, makeFilm, openTestManager } from '../manager/test-film.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { copyCanvasSnapshot } from './canvas-copy.ts';
import { canvasesDirectory, emptyCanvasDocument, updateCanvasDirectoryIndex } from './canvas-directory.ts';
import { canvasSnapshotLifecycle } from './canvas-lifecycle.ts';
import { scopedCanvasStore } from './canvas-snapshots.ts';
import { requireSnapshot } from './snapshots.ts';

/**
 * Keeps the order of the answer, so comparisons check the order of the canvases too. A default
 * canvas has the project's own id, hence a project with no other canvas lists just itself.
 */
const listed = async (manager: ReturnType<typeof openTestManager>['manager'], projectId: string) =>
  (await manager.listCanvases(projectId)).canvases.map(({ canvasId }) => canvasId);

test('a canvas takes its pictures, its undo and its plug-in values to another project', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas(textNode('own')));
  await manager.setCanvasPreview(projectId, scene, { blank: true, revision: 1, capturedAt: 1 });
  const before = await canvasOf(manager, projectId, scene);
  const moved = await manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  assert.equal(moved.canvas.displayName, 'Scene');
  assert.deepEqual(await listed(manager, projectId), [projectId]);
  assert.deepEqual(await listed(manager, 'other'), ['other', scene]);
  await manager.deleteProject(projectId);

  // The source project is gone by now, and a second manager on the same root has to load from
  // disk, so nothing held by the first one can answer for it.
  const { manager: later } = openTestManager(t, root);
  const pins = { canvasId: scene, nodeId: 'board', pluginId: 'plugin:moodboard', key: 'pins' };
  const after = await canvasOf(later, 'other', scene);
  assert.deepEqual(
    after.nodes.map(({ id, data }) => [id, data.title, data.text]),
    before.nodes.map(({ id, data }) => [id, data.title, data.text]),
  );
  // Nodes and plug-in values are joined into one string, so a single search finds the source
  // project's folder in whatever field it might be left.
  const stored = JSON.stringify([after, await later.readPluginStorage('other', pins)]);
  assert.ok(!stored.includes(join(root, projectId)));
  for (let step = 0; step < 5; step += 1) {
    // The revision is read anew for every step, because the undo before it has changed the
    // project.
    const { revision: expectedRevision } = await later.openProject('other');
    const request = { action: 'undo' as const, expectedRevision, canvasId: scene };
    assert.ok((await later.canvasHistoryStep('other', request)).ok);
  }
  // Five steps back, only these two nodes are left, and their files must exist although the source
  // folder was deleted. So the undo steps need their paths rewritten as well, not just the current
  // document.
  const first = await canvasOf(later, 'other', scene);
  assert.deepEqual(
    first.nodes.map(({ id, data }) => [id, existsSync(String(data.artifactPath))]),
    [
      ['sea', true],
      ['sky', true],
    ],
  );
  // moveCanvas does not wait for the preview and drops its errors, so its success alone would not
  // show that the picture arrived.
  assert.ok(await later.getCanvasPreview('other', scene));
});

test('a step of undo whose file is lost keeps no canvas from being moved', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  manager.close();
  const steps = join(root, projectId, 'canvases', 'history', 'objects');
  const files = readdirSync(steps, { recursive: true, encoding: 'utf8' });
  // The names are relative to the folder and include subfolders, so join reaches nested files as
  // well.
  for (const name of files) if (name.endsWith('.json')) rmSync(join(steps, name));
  const { manager: later } = openTestManager(t, root);
  await later.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  assert.ok((await canvasOf(later, 'other', scene)).nodes.length > 0);
});

test('nor does a step whose earlier text of a file is lost', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const sourcePath = join(root, 'cues.srt');
  writeFileSync(sourcePath, 'first');
  const item = { kind: 'file' as const, nodeId: 'cues', assetId: 'asset:cues', sourcePath };
  const revision = async () => (await manager.openProject(projectId)).revision;
  const batch = { items: [item], canvasId: scene, expectedRevision: await revision() };
  assert.ok((await manager.importAssets(projectId, batch)).ok);
  const earlier = String((await manager.getAsset(projectId, 'asset:cues'))!.artifactPath);
  const artifactPath = `${earlier}.v2.srt`;
  writeFileSync(artifactPath, 'second');
  // hashFile supplies the identity of the new bytes. With the new path alone, the old identity
  // would stay on record, and the move refuses a shown file that does not fit its recorded one.
  const written = await manager.updateManagedAsset(projectId, {
    assetId: 'asset:cues',
    canvasId: scene,
    expectedRevision: await revision(),
    patch: { artifactPath, ...hashFile(artifactPath) },
    action: 'file.content.write',
  });
  assert.ok(written.ok);
  // From here on only undo leads to the text 'first'. The move has to succeed without it and still
  // bring 'second'.
  rmSync(earlier);
  await manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  const asset = await manager.getAsset('other', 'asset:cues');
  assert.equal(readFileSync(String(asset?.artifactPath), 'utf8'), 'second');
});

test('the spoken lines of an unfinished dialogue go along with its canvas', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const sourcePath = join(root, 'line.wav');
  // Every call overwrites the same line.wav, hence forceCopy: the asset must own its bytes before
  // the next call. After three calls line.wav holds 'RIFF elsewhere', yet asset:hello must still
  // read 'RIFF hello'.
  const speak = async (name: string, dialogueNodeId: string) => {
    writeFileSync(sourcePath, `RIFF ${name}`);
    const spoken = { kind: 'audio', attachOnly: true, forceCopy: true, sourcePath } as const;
    const { revision: expectedRevision } = await manager.openProject(projectId);
    const item = { ...spoken, assetId: `asset:${name}`, nodeId: name, metadata: { dialogueNodeId } };
    const answer = await manager.importAssets(projectId, {
      items: [item],
      canvasId: scene,
      expectedRevision,
    });
    assert.ok(answer.ok);
  };
  // Three ties to the canvas: line-1 stays on it, line-2 is removed below and lives on only in
  // undo, and 'idea' does not count as part of it, so that sound must stay behind.
  await speak('hello', 'line-1');
  await speak('deleted', 'line-2');
  await speak('elsewhere', 'idea');
  const { document, revision } = await manager.openProject(projectId, { canvasId: scene });
  const edited = { ...document, nodes: document.nodes.filter(({ id }) => id !== 'line-2') };
  await manager.transact(projectId, { canvasId: scene, expectedRevision: revision, document: edited });
  await manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  const spoken = await manager.getAsset('other', 'asset:hello');
  assert.equal(readFileSync(String(spoken?.artifactPath), 'utf8'), 'RIFF hello');
  assert.ok(await manager.getAsset('other', 'asset:deleted'), 'undo may bring its dialogue back');
  assert.ok(!(await manager.getAsset('other', 'asset:elsewhere')));
});

test('a step of an agent is still known as such in another project', async (t) => {
  const { manager } = openTestManager(t);
  for (const id of ['film', 'other']) await manager.createProject(id, canvas());
  await manager.createCanvas('film', { canvasId: 'scene' });
  const place = { canvasId: 'scene' };
  const { revision: expectedRevision, document } = await manager.openProject('film', place);
  const written = { ...document, nodes: [textNode('line')] };
  // Nothing else in this transaction hints at an agent, so byAgent in the answer to the undo has
  // to come from what was kept with the step.
  const payload = { actionId: 'action_1' };
  assert.ok((await manager.transact('film', { ...place, expectedRevision, document: written, payload })).ok);
  await manager.moveCanvas('film', { canvasId: 'scene', targetProjectId: 'other' });
  const { revision } = await manager.openProject('other');
  const step = { ...place, expectedRevision: revision, action: 'undo' } as const;
  assert.partialDeepStrictEqual(await manager.canvasHistoryStep('other', step), { ok: true, byAgent: true });
});

test('a text goes to another project and back with all its versions, also when only undo still shows it', async (t) => {
  const { manager } = openTestManager(t);
  for (const id of ['film', 'other']) await manager.createProject(id, canvas());
  await manager.createCanvas('film', { canvasId: 'scene' });
  const place = { canvasId: 'scene', nodeId: 'line', documentId: 'text-document:line' };
  const edit = async (projectId: string, nodes: CanvasNode[]) => {
    const { revision, document } = await manager.openProject(projectId, { canvasId: 'scene' });
    const transaction = { canvasId: 'scene', expectedRevision: revision, document: { ...document, nodes } };
    assert.ok((await manager.transact(projectId, transaction)).ok);
  };
  const write = (projectId: string, text: string, labels = {}) =>
    manager.writeTextDocument(projectId, { ...place, text, nodeData: {}, ...labels });
  // The list is reversed in place before the texts are read, so `at` pairs each text with the
  // title of the same version, and the result runs from oldest to newest.
  const versions = async (projectId: string) => {
    const list = (await manager.listTextDocumentVersions(projectId, place)).versions.reverse();
    const texts = list.map(({ version }) =>
      manager.readTextDocumentVersion(projectId, { ...place, version }),
    );
    return (await Promise.all(texts)).map((stored, at) => [stored?.text, list[at]?.title]);
  };
  await edit('film', [textNode('line')]);
  await write('film', 'one', { title: 'Draft', pinned: true });
  await write('film', 'two');
  // No node shows the text when the canvas is moved, so its versions must be found through undo.
  await edit('film', []);
  await manager.moveCanvas('film', { canvasId: 'scene', targetProjectId: 'other' });
  const { revision } = await manager.openProject('other');
  await manager.canvasHistoryStep('other', { ...place, expectedRevision: revision, action: 'undo' });
  assert.deepEqual(await versions('other'), [
    ['one', 'Draft'],
    ['two', ''],
  ]);
  // Lets the millisecond clock move on before 'three' is written, as the order of writing is
  // checked below.
  await sleep(2);
  await write('other', 'three');
  // The way back works only if the first move cleared 'film' of the list entry and of the file
  // with its nodes; either would end it with canvas_already_exists.
  await manager.moveCanvas('other', { canvasId: 'scene', targetProjectId: 'film' });
  assert.deepEqual(await versions('film'), [
    ['one', 'Draft'],
    ['two', ''],
    ['three', ''],
  ]);
});

test('files that can’t be shown, recovered sounds and kept results go along; what is lost and no longer shown does not', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const kept = join(root, projectId, 'exports', 'voice.wav');
  mkdirSync(dirname(kept), { recursive: true });
  writeFileSync(kept, 'RIFF voice');
  const edit = async (change: (nodes: CanvasNode[]) => CanvasNode[]) => {
    const { document, revision } = await manager.openProject(projectId, { canvasId: scene });
    const edited = { ...document, nodes: change(document.nodes) };
    const request = { canvasId: scene, expectedRevision: revision, document: edited };
    assert.ok((await manager.transact(projectId, request)).ok);
  };
  // At first only this path inside the failed node leads to the kept sound, so the move must look
  // beyond artifactPath to find it.
  const generationFailure = { status: 'recoverable-output', recoverableOutputPath: kept };
  const voice: CanvasNode = {
    ...textNode('voice'),
    type: 'audio',
    data: { status: 'error', duration: 0, generationFailure },
  };
  await edit((nodes) => [...nodes, voice]);
  // The first four letters become the node id: 'logo.svg' gives 'logo', 'song.opus' gives 'song'.
  // The lookup in `shown` relies on that.
  const files = ['logo.svg', 'tape.avi', 'song.opus'].map((name) => {
    writeFileSync(join(root, name), name);
    return { kind: 'file' as const, nodeId: name.slice(0, 4), sourcePath: join(root, name) };
  });
  const provenance = { source: 'preserved-generation-output', sourceNodeId: 'voice', sourcePath: kept };
  // The same sound also becomes a node of its own, so one source file must arrive both as an asset
  // and as the voice node's recoverable output.
  const found = { kind: 'audio' as const, nodeId: 'found', sourceNodeId: 'voice', sourcePath: kept };
  const { revision: expectedRevision } = await manager.openProject(projectId);
  const answer = await manager.importAssets(projectId, {
    items: [...files, { ...found, metadata: { provenance, generationParametersUnknown: true } }],
    canvasId: scene,
    expectedRevision,
  });
  assert.ok(answer.ok);
  const sky = answer.document.nodes.find(({ id }) => id === 'sky')!;
  // One missing file decides both outcomes: while sky is on the canvas the move is refused, and
  // once only undo shows it the move passes. The second try also needs the first to have left no
  // list entry in 'other', or it would meet canvas_already_exists.
  rmSync(String(sky.data.artifactPath));
  const move = () => manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  await assert.rejects(move(), { message: 'canvas_move_asset_missing' });
  await edit((nodes) => nodes.filter(({ id }) => id !== 'sky'));
  await move();
  await manager.deleteProject(projectId);

  const { nodes } = await canvasOf(manager, 'other', scene);
  const contentOf = (path: unknown) => readFileSync(String(path), 'utf8');
  const shown = ['logo', 'tape', 'song', 'found'].map((id) => nodes.find((each) => each.id === id)!);
  assert.deepEqual(
    shown.map(({ data }) => contentOf(data.artifactPath)),
    ['logo.svg', 'tape.avi', 'song.opus', 'RIFF voice'],
  );
  const kinds = shown.map(async ({ data }) => (await manager.getAsset('other', String(data.assetId)))?.kind);
  assert.deepEqual(await Promise.all(kinds), ['image', 'video', 'audio', 'audio']);
  const waiting = dataOf(nodes.find(({ id }) => id === 'voice')).generationFailure;
  assert.equal(contentOf(waiting?.recoverableOutputPath), 'RIFF voice');
});

test('a picture that was altered stops the move, and the other project stays byte for byte', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas(textNode('own')));
  const { nodes } = await canvasOf(manager, projectId, scene);
  // One extra byte is enough: the file exists but no longer fits its recorded identity.
  appendFileSync(String(nodes.find(({ id }) => id === 'sky')?.data.artifactPath), 'x');
  const database = join(root, 'other', 'project.sqlite');
  const before = readFileSync(database);
  const move = (manager_ = manager) =>
    manager_.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  // The anchored pattern is matched against the error as a string, so name and message must fit
  // exactly, without wrapping or added text.
  await assert.rejects(move(), /^Error: canvas_move_asset_identity_invalid$/);
  assert.deepEqual(readFileSync(database), before);
  assert.deepEqual(readdirSync(join(root, 'other', 'assets')), []);
  assert.deepEqual(await listed(manager, 'other'), ['other']);
  assert.equal(existsSync(join(root, 'other', 'canvases', `${scene}.json`)), false);

  rmSync(String(nodes.find(({ id }) => id === 'sky')?.data.artifactPath));
  await assert.rejects(move(), /^Error: canvas_move_asset_missing$/);
  await assert.rejects(
    manager.moveCanvas(projectId, { canvasId: projectId, targetProjectId: 'other' }),
    /^Error: canvas_default_move_unsupported$/,
  );
});

test('a move that is killed leaves the canvas whole in one of the projects, or in both', async (t) => {
  // The points at which the move is cut are spread so that some come before the target is filled
  // and some after the source is cleared; the last assertion demands both. Each run has its own
  // test manager, as they go on side by side.
  const found = await Promise.all(
    [4, 12, 20, 26, 32, 38, 44].map(async (step) => {
      const { root, manager } = openTestManager(t);
      const { projectId, scene } = await makeFilm(manager, root);
      await manager.createProject('other', canvas());
      const before = (await canvasOf(manager, projectId, scene)).nodes.length;
      const module = new URL('./canvas-collection.ts', import.meta.url);
      // This is program text and not a closure, so values from here are written into it: the
      // module as a URL, the root through JSON.stringify so that quotes and backslashes survive.
      // `manager` must be provided where the text runs.
      const work = `
        const { attachProjectCanvasStore } = await import('${module}');
        const canvases = attachProjectCanvasStore(${JSON.stringify(root)}, manager);
        await canvases.moveCanvas('${projectId}', { canvasId: '${scene}', targetProjectId: 'other' });`;
      await killedAt(root, [step], () => work, ['renameSync']);
      const { manager: next } = openTestManager(t, root);
      const places = [];
      for (const id of [projectId, 'other']) {
        // A canvas that cannot be opened counts as having no nodes, so a missing one and an empty
        // placeholder are treated alike.
        const nodes = await canvasOf(next, id, scene).then(
          (document) => document.nodes,
          () => [],
        );
        if (nodes.length > 0) places.push(id);
        // All or nothing: any other count would be a canvas copied in part.
        assert.ok([0, before].includes(nodes.length));
        assert.ok(!JSON.stringify(nodes).includes(join(root, id === 'other' ? projectId : 'other')));
      }
      return places.join('+');
    }),
  );
  t.diagnostic(found.join(' '));
  // An empty string would mean the canvas is lost from both. includes compares whole entries here,
  // so 'film+other' counts as neither 'film' nor 'other'.
  assert.ok(!found.includes('') && found.includes('film') && found.includes('other'));
});

test('the empty canvas that a killed move has left makes room for the next one', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene } = await makeFilm(manager, root);
  await manager.createProject('other', canvas());
  const folder = canvasesDirectory(root, 'other');
  mkdirSync(folder, { recursive: true });
  const move = () => manager.moveCanvas(projectId, { canvasId: scene, targetProjectId: 'other' });
  // A file that no list names still blocks the move while it holds a node; the empty one written
  // next does not.
  writeFileSync(join(folder, `${scene}.json`), JSON.stringify(canvas(textNode('kept'))));
  await assert.rejects(move(), { message: 'canvas_already_exists' });
  writeFileSync(join(folder, `${scene}.json`), JSON.stringify(emptyCanvasDocument()));
  // Both calls start before either has finished, and allSettled keeps the refusal of one from
  // hiding the result of the other. The check after it shows that the loser's clean-up did not
  // take the winner's canvas away.
  const [moved, again] = await Promise.allSettled([move(), move()]);
  assert.deepEqual([moved.status, again.status], ['fulfilled', 'rejected'], 'the second one came too late');
  assert.ok((await canvasOf(manager, 'other', scene)).nodes.length > 0);
});

test('a disk that fails during the move leaves the other project as it was', async (t) => {
  const { root, manager } = openTestManager(t);
  const { projectId, scene: canvasId } = await makeFilm(manager, root);
  await manager.createProject('other', canvas(textNode('own')));
  // The copy is called directly on two open stores, because withFailingDisk is given a synchronous
  // function and moveCanvas is not one.
  manager.close();
  const [source, target] = [projectId, 'other'].map((id) => openProjectStore(root, id)) as [
    ProjectStore,
    ProjectStore,
  ];
  t.after(() => [source, target].forEach(closeProjectStore));
  const entry = { canvasId, displayName: 'Scene', isDefault: false, pinned: false, updatedAt: 1 };
  // Does by hand what moveCanvas does before the copy: the canvas is already listed in the target.
  updateCanvasDirectoryIndex(root, 'other', 'create', { canvas: entry });
  const basis = canvasSnapshotLifecycle(source, { action: 'inspect', canvasId });
  // A function, so that each attempt reads the target's revision afresh. The target has no
  // snapshot of this canvas yet, which is what 0 and null express.
  const request = () => ({
    canvasId,
    expectedSourceRevision: basis.revision,
    expectedSourceCanvasRevision: basis.canvasRevision,
    expectedSourceDocumentHash: basis.documentHash,
    expectedTargetRevision: requireSnapshot(target).revision,
    expectedTargetCanvasRevision: 0,
    expectedTargetSnapshotHash: null,
  });
  const before = contentsOf(target);
  let failures = 0;
  // Tries the failure at call 1, 6, 11 and so on. The loop ends when the copy no longer fails,
  // either because it needed fewer calls or because it got past the failing one.
  for (let nth = 1; ; nth += 5) {
    let failed = false;
    const reached = withFailingDisk(nth, () => {
      try {
        copyCanvasSnapshot(target, source, request());
      } catch (error) {
        failed = true;
        // Only the simulated full disk may stop the copy; another error would be a different fault
        // and fails the test.
        assert.equal((error as { code?: string }).code, 'ENOSPC', String(error));
      }
    });
    if (!reached || !failed) break;
    failures += 1;
    assert.deepEqual(contentsOf(target), before, `call ${nth}`);
    assert.deepEqual(readdirSync(target.assetDirectory), []);
  }
  t.diagnostic(`${failures} failures`);
  // The attempt that ended the loop succeeded, so after all the failed ones the same target still
  // takes the whole canvas.
  assert.equal(requireSnapshot(scopedCanvasStore(target, canvasId)).document.nodes.length, 7);
});
