/*
 * Checks that the motion package of a drawing can be taken out of a project archive. The first
 * test writes an archive by hand, with names that are easily confused and with very small read
 * pieces. The second lets a manager store and archive a saved package, looks it up by the binding
 * that saving returned, and then asks the undo history whose step each save was.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { DRAWING_ANIMATION_PRESET } from '../../../config/contracts/drawing/drawing-scene.ts';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../local-backend/repositories/manager/test-film.ts';
import { archivedMotionPackage } from './archived-package.ts';
import { packMotionProjectArchive, readStoredMotionProject } from './motion-project.ts';
import { defaultMotionProject } from './new-motion-project.ts';
import { saveMotionProject } from './save-motion-project.ts';

test('the package of a drawing is taken from the archive of its project', async () => {
  const project = defaultMotionProject();
  const packed = Buffer.from(await (await packMotionProjectArchive(project)).arrayBuffer());
  const entry = (path: string, content: Buffer | string) => ({
    path,
    data: Buffer.from(content).toString('base64'),
    size: content.length,
    sha256: '0'.repeat(64),
  });
  // The neighbours are there to be mistaken for the package: a database whose contents quote the
  // wanted path, which Base64 hides, and motion_10, which begins like motion_1. The Chinese name
  // takes three bytes for each character, so a position counted in characters instead of bytes
  // would miss the entry.
  const files = [
    entry('project.sqlite', '{"path":"assets/asset_motion_1.vmg","data":"none"}'),
    entry('assets/狐狸.png', 'picture'),
    entry('assets/asset_motion_10.vmg', 'another'),
    entry('assets/asset_motion_1.vmg', packed),
    entry('assets/asset_motion_2-5f.vmg', packed),
    entry('assets/asset_motion_3.vmg', ''),
  ];
  const archive = new Blob([JSON.stringify({ format: 'quillion-project', version: 1, files })]);
  // However the pieces fall in which it is read.
  for (const [assetId, pieceBytes] of [
    ['asset:motion_1', 7],
    ['asset:motion_1', 50],
    ['asset:motion_2', undefined],
  ] as const) {
    // The text that is looked for has 31 bytes with motion_1, more than a piece of 7. It is still
    // found, because each read goes on past its piece by the length of that text. The package of
    // motion_2 is stored with "-5f" after its name and is matched by the variant with a hyphen.
    const found = await archivedMotionPackage(archive, { assetId, name: 'fox.vmg' }, pieceBytes);
    const read = await readStoredMotionProject(found, found.name);
    assert.deepEqual([read.name, [...read.files]], ['fox.vmg', [...project.files]]);
  }
  // The entry of motion_3 exists but has no contents, so its closing quotation mark comes at once;
  // motion_4 has no entry. Both are refused with the same code.
  for (const assetId of ['asset:motion_3', 'asset:motion_4']) {
    const refused = { code: 'motion_not_in_archive' };
    await assert.rejects(archivedMotionPackage(archive, { assetId, name: 'fox.vmg' }), refused);
  }
});

test('what a drawing has saved is found again in the archive that its project makes', async (t) => {
  const { root, manager } = openTestManager(t);
  const drawing = {
    ...{ id: 'drawing', type: 'file', position: { x: 0, y: 0 }, size: { width: 9, height: 9 } },
    data: { status: 'missing', customNodeTypeId: DRAWING_ANIMATION_PRESET.id },
  };
  await manager.createProject('film', canvas(drawing as CanvasNode));
  const project = defaultMotionProject();
  const packed = await packMotionProjectArchive(project);
  const sourcePath = join(root, 'fox.vmg');
  writeFileSync(sourcePath, await packed.bytes());
  const localBackend = {
    runtimeKind: 'web-local-backend',
    // These pass the requests on to a manager that works on real files, so the archive made below
    // holds what saving has stored.
    projectOpen: (scope: never) => manager.openProject('film', scope),
    projectCanonicalPatch: (request: never) => manager.canonicalPatch('film', request),
    projectImportAssets: (request: never) => manager.importAssets('film', request),
    resolveSelectedFilePath: async () => sourcePath,
  };
  // Node has no window, so this one has to be in place before the first save.
  Object.assign(globalThis, { window: { localBackend } });
  const place = { projectId: 'film', canvasId: 'film', nodeId: 'drawing' };
  const binding = await saveMotionProject(place, packed, { canSave: () => true });
  const { archivePath } = await manager.archiveProject('film');
  const found = await archivedMotionPackage(new Blob([readFileSync(archivePath)]), binding);
  assert.deepEqual([...(await readStoredMotionProject(found, found.name)).files], [...project.files]);

  /** Whose step it was. */
  const undone = async () => {
    // A step back names the revision that it starts from, and saving moves it on, so it is read
    // anew for each step.
    const { revision: expectedRevision } = await manager.openProject('film');
    const answer = await manager.canvasHistoryStep('film', { action: 'undo', expectedRevision });
    return answer.ok && answer.byAgent === true ? 'agent' : 'user';
  };
  assert.equal(await undone(), 'user');
  // The same package at the same place; only the action id differs, and it makes the step count as
  // the agent's.
  await saveMotionProject(place, packed, { canSave: () => true, actionId: 'action_1' });
  assert.equal(await undone(), 'agent');
});
