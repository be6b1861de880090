// A project with something of everything, for tests of what happens to whole projects.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { ownMarksFolder } from '../../files/own-marks.ts';
import { attachProjectCanvasStore } from '../canvases/canvas-collection.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { OWN_PROJECTS } from '../projects/known-folder.ts';
import { createProjectStoreManager } from './manager.ts';

/**
 * Kept as bytes, so that makeFilm can append one to it and get a picture with different content.
 */
export const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Taken from the function itself, so the type follows whatever openTestManager returns.
 */
export type TestManager = ReturnType<typeof openTestManager>['manager'];

export function openTestManager(
  context: TestContext,
  root = mkdtempSync(join(tmpdir(), 'fabrio-projects-')),
) {
  // Without a root a new folder is made. A test that passes the root of an earlier manager opens
  // the same projects again, as after a restart.
  const local = createProjectStoreManager(root);
  context.after(() => {
    local.close();
    // With two managers on one root this runs twice. The option force lets the second pass find
    // nothing and go on. The folder of marks is named apart because removing the root is not
    // relied on to remove it.
    for (const left of [root, ownMarksFolder(OWN_PROJECTS, root)])
      rmSync(left, { recursive: true, force: true });
  });
  return { root, manager: attachProjectCanvasStore(root, local) };
}

/** The node of a plug-in. */
export const launcher = (id: string): CanvasNode => ({
  ...textNode(id),
  type: 'file',
  data: {
    status: 'ready',
    model: 'plugin',
    name: 'Board',
    pluginId: 'moodboard',
    pluginVersion: '1.0.0',
    pluginEntry: 'index.html',
    pluginDisplayMode: 'launcher',
    viewMode: 'edit',
  },
});

/** Two canvases; pictures, a text file, a plug-in that names a file of the project, and five steps to undo. */
export async function makeFilm(manager: TestManager, root: string, projectId = 'film') {
  await manager.createProject(projectId, canvas(textNode('idea', { text: 'A house by the sea' })));
  // The sources lie beside the project's folder and not in it, for instance as 'film-still.png' in
  // the root. projectsIn passes over them because they are files.
  const place = (name: string, content: string | Buffer) => {
    const path = join(root, `${projectId}-${name}`);
    writeFileSync(path, content);
    return path;
  };
  // Asked anew for a write, since the writes before it may have moved the revision on and an old
  // number would not match.
  const revision = async () => (await manager.openProject(projectId)).revision;
  // An answer that isn't ok becomes an error here, so a film that is half made fails at the step
  // at fault and not in a later assertion.
  const bringIn = async (canvasId: string, items: object[]) => {
    const request = { items, canvasId, expectedRevision: await revision() };
    const answer = await manager.importAssets(
      projectId,
      request as Parameters<typeof manager.importAssets>[1],
    );
    if (!answer.ok) throw new Error(answer.error);
  };
  // Reads, changes and writes back a whole canvas, expecting the revision it read. One call is one
  // transaction, which is why the loop below calls it once for a line.
  const edit = async (canvasId: string, change: (document: CanvasDocument) => void) => {
    const opened = await manager.openProject(projectId, { canvasId });
    // As whoever asks from another thread gets it.
    const { document, revision: expectedRevision } = structuredClone(opened);
    change(document);
    const answer = await manager.transact(projectId, { expectedRevision, document, canvasId });
    if (!answer.ok) throw new Error(answer.error);
  };
  await bringIn(projectId, [
    { kind: 'image', nodeId: 'still', sourcePath: place('still.png', PICTURE) },
    { kind: 'file', nodeId: 'notes', sourcePath: place('notes.md', '# Notes\n') },
  ]);
  await manager.createCanvas(projectId, { canvasId: `${projectId}-scene`, displayName: 'Scene' });
  const scene = `${projectId}-scene`;
  // Each picture gets a different byte at its end. Together with 'still' that makes three
  // contents, so none can stand in for another.
  await bringIn(scene, [
    {
      kind: 'image',
      nodeId: 'sea',
      sourcePath: place('sea.png', Buffer.concat([PICTURE, Buffer.from('1')])),
    },
    {
      kind: 'image',
      nodeId: 'sky',
      sourcePath: place('sky.png', Buffer.concat([PICTURE, Buffer.from('2')])),
    },
  ]);
  // Four edits, and the launcher after the loop is the fifth. Putting the lines into one edit
  // would change the number of steps to undo.
  for (const step of [1, 2, 3, 4]) {
    await edit(scene, ({ nodes }) => {
      nodes.push(textNode(`line-${step}`, { text: `Line ${step}` }));
    });
  }
  await edit(scene, ({ nodes }) => {
    nodes.push(launcher('board'));
  });
  const { document } = await manager.openProject(projectId, { canvasId: scene });
  // What the plug-in stores below names the picture in three ways: by id, by path and by address.
  // Work on whole projects can be tested on all of them.
  const { assetId, artifactPath, url } = document.nodes.find(({ id }) => id === 'sea')!.data;
  const written = await manager.writePluginStorage(projectId, {
    canvasId: scene,
    nodeId: 'board',
    pluginId: 'plugin:moodboard',
    key: 'pins',
    value: { pins: [{ assetId, path: artifactPath, url, note: 'low tide' }] },
    expectedStorageRevision: 0,
    expectedRevision: await revision(),
  } as Parameters<typeof manager.writePluginStorage>[1]);
  if (!written.ok) throw new Error(written.error);
  return { projectId, scene };
}

/**
 * Folders whose names begin with a dot or an underscore don't count as projects, so '_quarantine'
 * is left out.
 */
export const projectsIn = (root: string): string[] =>
  readdirSync(root, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !/^[._]/.test(entry.name))
    .map(({ name }) => name);

/**
 * Runs work with a manager in processes of their own, each killed at one of these calls into the file system. Answers the
 * signal that ended each, or null where the work was done before.
 */
export function killedAt(
  root: string,
  calls: readonly number[],
  work: (calls: number) => string,
  counted: readonly string[] = ['mkdirSync', 'writeFileSync', 'openSync', 'renameSync', 'linkSync', 'rmSync'],
): Promise<(NodeJS.Signals | null)[]> {
  // The processes run side by side on the same root, and the answers keep the order of the calls.
  // Work is given the number, so that each process can take a project of its own.
  return Promise.all(
    calls.map(async (last) => {
      // The manager is made before the functions are wrapped, so the calls made while creating it
      // don't count. The count runs over all the names together: with 3, two calls go through and
      // the third kills the process before it does anything. SIGKILL leaves no time for a finally
      // block. syncBuiltinESMExports carries the wrappers to modules that imported the functions
      // by name.
      const script = `
        import fs, { readFileSync } from 'node:fs';
        import { syncBuiltinESMExports } from 'node:module';
        import { createProjectStoreManager } from '${new URL('./manager.ts', import.meta.url)}';
        const manager = createProjectStoreManager(${JSON.stringify(root)});
        let calls = 0;
        for (const name of ${JSON.stringify(counted)}) {
          const original = fs[name];
          fs[name] = (...args) => {
            if (++calls === ${last}) process.kill(process.pid, 'SIGKILL');
            return original(...args);
          };
        }
        syncBuiltinESMExports();
        ${work(last)}
        process.exit();`;
      const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' });
      // The exit event gives the code and then the signal; the signal is null for a process that
      // ended by itself.
      const [, signal] = await once(child, 'exit');
      return signal;
    }),
  );
}

/**
 * The canvas that a project starts with has the project's id, hence the default.
 */
export async function canvasOf(manager: TestManager, projectId: string, canvasId = projectId) {
  const { document } = await manager.openProject(projectId, { canvasId });
  return document;
}
