/*
 * Tests the director editor against a project held in memory, without a viewport. `openStage`
 * keeps one document and one revision; the editor's writes reach them through a fake backend, and
 * a test can slip in a foreign write just before the editor's own is sent. The tests then compare
 * what is stored with what the editor shows. They cover conflicts, damaged data, refused writes,
 * answers to agents, and whose steps an undo may take back. Editors opened from the same stage
 * share its sessions, which is how reopening is tested.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultPluginNodeData } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure, finding } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { DirectorScene } from '../../../config/contracts/plugins/director/scene.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import type { EditorSurfaceHost } from '../editor-surface-host.ts';
import { createDirectorEditor } from './director-editor.ts';
import type { DirectorResourceCache } from './stage/resource-cache.ts';
import { createStageSessions } from './stage-sessions.ts';

/**
 * The part of the backend's update call that the fake looks at.
 */
interface StageWrite {
  patch: { data: { legacyPluginState: DirectorScene } };
  payload: JsonObject;
}

/** A project in which others may write between the question and the answer. */
function openStage() {
  const data = {
    model: 'plugin',
    pluginId: '3d-director-stage',
    legacyPluginNodeType: 'director_stage',
    legacyPluginState: defaultPluginNodeData('3d-director-stage'),
  };
  const place = { position: { x: 0, y: 0 }, size: { width: 1, height: 1 } };
  // Replaced as a whole on a change and not altered in place, because the editor tells a new state
  // by a new object.
  let document = {
    nodes: [{ id: 'stage', type: 'file', ...place, data }],
    edges: [],
  } as unknown as CanvasDocument;
  let revision = 1;
  // What others do during the next write. It is used once and then is empty again.
  let meanwhile = () => {};
  const listeners = new Set<() => void>();
  // `change` gets a copy of the stored scene. If it returns nothing, the scene stays the same
  // object and only the revision rises, as when something else in the project is written.
  const write = (change: (scene: DirectorScene) => DirectorScene | undefined) => {
    const [node] = document.nodes as [CanvasDocument['nodes'][number]];
    const legacyPluginState = change(
      structuredClone(node.data.legacyPluginState) as unknown as DirectorScene,
    );
    if (legacyPluginState) {
      const next = { ...node, data: { ...node.data, legacyPluginState } } as unknown as typeof node;
      document = { ...document, nodes: [next] };
    }
    revision += 1;
    // Listeners hear of it after document and revision are both new, so they can't read one
    // without the other.
    for (const listener of listeners) listener();
  };
  const canvas = {
    projectId: 'film',
    canvasId: 'film',
    getDocument: () => document,
    getRevision: () => revision,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    async writeInStore(send: (basis: object) => Promise<object>) {
      // Taken out before it runs, so a second write in the same test isn't disturbed again. The
      // revision is read after it: with a foreign write on revision 1, the editor's write is sent
      // with 2.
      const others = meanwhile;
      meanwhile = () => {};
      others();
      return send({ projectId: 'film', canvasId: 'film', expectedRevision: revision });
    },
  } as unknown as EditorCanvas;
  const payloads: JsonObject[] = [];
  const backend = testBackend({
    // Stores through the same `write`, so the canvas reports the change before the editor has its
    // answer. The ledger id is simply the new revision: the first write gives 2.
    async canvasUpdateNode({ patch, payload }: StageWrite) {
      payloads.push(payload);
      write(() => patch.data.legacyPluginState);
      return { ok: true, revision, ledgerId: revision, document };
    },
  });
  const surfaces = { beginActivity: () => () => {} } as unknown as EditorSurfaceHost;
  const resources = {} as DirectorResourceCache;
  const sessions = createStageSessions();
  // Canvas, backend and sessions are the same for each editor opened here; only the edit session
  // differs.
  const open = (editSessionId: string) =>
    createDirectorEditor({ canvas, backend, nodeId: 'stage', surfaces, resources, sessions, editSessionId });
  const editor = open('first');
  // Puts all actors at the given x and leaves the rest of the scene alone.
  const heroAt = (x: number) => (scene: DirectorScene) => ({
    ...scene,
    actors: scene.actors.map((actor) => ({ ...actor, position: [x, 0, 0] as const })),
  });
  return {
    editor,
    open,
    payloads,
    write,
    heroAt,
    before: (others: () => void) => {
      meanwhile = others;
    },
    // Read from the document, whereas `shown` reads the first editor's own state. A test that
    // compares both sees whether they have drifted apart.
    stored: () =>
      (document.nodes[0]!.data.legacyPluginState as unknown as DirectorScene).actors[0]!.position[0],
    shown: () => editor.state.getState().scene.actors[0]!.position[0],
  };
}

const move = (x: number) => [{ type: 'set_transform', id: 'actor-main', position: [x, 0, 0] }];

test('an edit gets through whatever else is written, and gives way where the scene itself has changed', async () => {
  const { editor, write, heroAt, before, stored, shown } = openStage();
  // Raises the revision from 1 to 2 without touching the scene. The edit was made on 1 and still
  // goes through.
  before(() => write(() => undefined));
  assert.deepEqual(await editor.edit(move(1), 'Move'), ['actor-main']);
  assert.deepEqual([stored(), shown()], [1, 1]);

  // This time the scene itself is changed under way: the edit to 2 reports no changed ids, and
  // both sides hold the others' 5.
  before(() => write(heroAt(5)));
  assert.deepEqual(await editor.edit(move(2), 'Move'), []);
  assert.deepEqual([stored(), shown()], [5, 5]);
  assert.equal((editor.state.getState().status as { code: string }).code, 'stage_changed_elsewhere');

  // On what stands now it goes through.
  await editor.edit(move(3), 'Move');
  assert.deepEqual([stored(), shown()], [3, 3]);
  // No edit is on its way, so the editor takes the foreign change over as soon as the canvas
  // reports it.
  write(heroAt(8));
  assert.equal(shown(), 8);
});

test('a damaged stage is shown as far as it goes, and can be worked on', async () => {
  const { editor, write, stored } = openStage();
  const place = [1, 2, 3];
  // Each field is broken in its own way: wrong types, an entry that is no actor, a point with one
  // coordinate instead of three.
  write((scene) => {
    const damaged = {
      ...scene,
      actors: [{ ...scene.actors[0], position: null, name: {} }, 7],
      props: 'none',
      cameras: [{ id: 'side', label: 'Side', position: place, lookAt: place, fov: 'wide' }],
      camPaths: [{ id: 'in', label: 'In', duration: 900, points: [{ position: place }, { position: [1] }] }],
      camTimeline: true,
      operationHistory: 1,
    };
    return damaged as unknown as DirectorScene;
  });
  // Repair goes field by field. The actor stays with `?` for its name and the origin for its
  // position, the 7 is dropped, and the camera keeps its label while its `fov` becomes 50.
  const { actors, props, cameras, camPaths, camTimeline } = editor.state.getState().scene;
  assert.deepEqual(
    actors.map(({ id, name, position }) => [id, name, position]),
    [['actor-main', '?', [0, 0, 0]]],
  );
  assert.deepEqual([props, camTimeline], [[], { tracks: [] }]);
  assert.deepEqual([cameras![0]!.label, cameras![0]!.fov], ['Side', 50]);
  // Of the two points only the whole one is left; the duration of 900 was sound and stays.
  assert.deepEqual([camPaths![0]!.duration, camPaths![0]!.points], [900, [{ position: place }]]);
  assert.deepEqual(await editor.edit(move(1), 'Move'), ['actor-main']);
  assert.equal(stored(), 1);
});

test('whoever’s edit can’t be stored reads why', async () => {
  const { editor, before, shown } = openStage();
  const refusal = failure('canvas_write_failed_because', { reason: finding('project_not_found') });
  // Throws from within the store's write, before anything is sent, so the document stays as it
  // was.
  before(() => {
    throw refusal;
  });
  assert.deepEqual(await editor.edit(move(1), 'Move'), []);
  assert.equal(shown(), 0);
  // The status holds the whole failure with its values, not only the code.
  assert.deepEqual(editor.state.getState().status, { code: refusal.code, values: refusal.values });
});

test('an agent gets the proof of its edit, and a refusal that names what is wrong', async () => {
  const { editor, stored } = openStage();
  const call = (method: string, params: object) =>
    editor.execute({ method, params: { ...params }, signal: new AbortController().signal });
  const edit = { description: 'Move', operations: move(4) };
  // The project stands at revision 1, so an expected 0 is too old and nothing is written.
  const late = await call('scene.edit', { ...edit, expectedRevision: 0 });
  assert.match(JSON.stringify(late), /"ok":false.*revision_conflict/);
  const done = await call('scene.edit', { ...edit, expectedRevision: 1, __agentActionId: 'action-1' });
  // The refused call used up no revision; this edit is the first write and gets ledger id 2.
  assert.ok(done.ok && done.historyRef === 'project-ledger:2', JSON.stringify(done));
  assert.equal(stored(), 4);
  const unknown = await call('motion.read', { id: 'motion-none' });
  assert.deepEqual(unknown.ok === false && unknown.error.code, 'OBJECT_NOT_FOUND');
});

test('a stage that is opened again does again what the canvas took back; a scene made elsewhere has no steps', async () => {
  const { editor, open, payloads, write, heroAt, stored } = openStage();
  const step = (of: typeof editor, action: 'undo' | 'redo') =>
    of.execute({
      method: 'scene.history',
      params: { action, steps: 1 },
      signal: new AbortController().signal,
    });
  const first = editor.state.getState().scene;
  // Three edits and one undo leave the hero at 2, with the step to 3 still there to be done again.
  for (const x of [1, 2, 3]) await editor.edit(move(x), 'Move');
  await step(editor, 'undo');
  // Both edits and undo carry the edit session, since none of them came with an agent's action id.
  assert.deepEqual(new Set(payloads.map(({ editSession }) => editSession)), new Set(['first']));

  const again = open('second');
  // The second editor finds the history of the first in the shared sessions and goes from 2 to 1.
  await step(again, 'undo');
  assert.equal(stored(), 1);

  // The canvas goes back to the scene before the three edits. The third editor finds its place at
  // the start of the history, so three steps forward give 1, 2 and 3.
  write(() => first);
  const third = open('third');
  for (const x of [1, 2, 3]) {
    await step(third, 'redo');
    assert.equal(stored(), x);
  }

  // A scene with the hero at 9 occurs in no recorded step, so there is nothing to undo and 9
  // stays.
  write(heroAt(9));
  await step(open('fourth'), 'undo');
  assert.equal(stored(), 9);
});

test('an agent takes back what it has done, and nothing that its user has done since', async () => {
  const { editor, write, heroAt, stored } = openStage();
  // Counted by hand, because an agent's edit must name the revision it was made on.
  let revision = 1;
  const agent = async (method: string, params: object) => {
    const signal = new AbortController().signal;
    // The action id marks the call as an agent's. Calls without it count as the user's.
    const own = { __agentActionId: 'action-1', ...params };
    const answer = await editor.execute({ method, params: own, signal });
    assert.ok(answer.ok, JSON.stringify(answer));
    return answer.data as { stepsTaken: number; error?: string; note?: string };
  };
  const edit = (x: number) => {
    const wanted = { description: 'Move', operations: move(x), expectedRevision: revision };
    return agent('scene.edit', wanted);
  };
  await editor.edit(move(1), 'Move');
  revision += 1;
  await edit(2);
  await editor.edit(move(3), 'Move');
  // The latest step is the user's move to 3. The agent may not take it back, and its own move
  // below it is out of reach.
  const refused = await agent('scene.history', { action: 'undo' });
  assert.deepEqual([refused.error, stored()], ['SCENE_HISTORY_OF_USER', 3]);

  // The same method without an action id: the user takes back the 3, and the agent's 2 is on top
  // again.
  await editor.execute({
    method: 'scene.history',
    params: { action: 'undo' },
    signal: new AbortController().signal,
  });
  // Five steps are asked for and one is taken, from 2 to 1; the user's move to 1 stops the rest,
  // and the note says so.
  const undone = await agent('scene.history', { action: 'undo', steps: 5 });
  assert.deepEqual([undone.stepsTaken, stored()], [1, 1]);
  assert.match(undone.note ?? '', /user/);

  // In another window.
  await agent('scene.history', { action: 'redo' });
  // After the redo the hero is at 2. The foreign 9 cuts the history off, so the agent's undo
  // changes nothing.
  write(heroAt(9));
  await agent('scene.history', { action: 'undo' });
  assert.equal(stored(), 9);
});
