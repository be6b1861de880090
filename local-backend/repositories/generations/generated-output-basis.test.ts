/*
 * Runs generated results against real test projects and checks when they may land and when they
 * are refused. The setup makes a canvas of four nodes, a second canvas and a maker of result
 * files; edits go through the ordinary patch write, so they leave the same trail that a basis is
 * judged by. Each import test follows one order: capture a basis, change something, import. The
 * last two tests cover a basis for an older revision and a state that was stored and brought back.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import { readSnapshot } from '../canvases/snapshots.ts';
import { addCanvas, canvas, openTestProject, textNode } from '../database/test-project.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { GENERATED_OUTPUT_RUN_GUARD } from '../writes/host-write-guards.ts';
import { canonicalPatch } from '../writes/transact.ts';
import { importGeneratedAsset } from './generated-asset-import.ts';
import {
  captureGeneratedOutputBasis,
  captureGeneratedOutputState,
  restoreGeneratedOutputBasis,
} from './generated-output-basis.ts';

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Without extra nodes the canvas holds four, and tests compare with that number to show that a
 * result went into its node instead of adding one.
 */
function setUp(t: TestContext, ...more: CanvasNode[]) {
  const picture = {
    ...textNode('picture'),
    type: 'image',
    data: { slots: [], status: 'generating' },
  } as CanvasNode;
  const sound = {
    ...textNode('sound'),
    type: 'audio',
    data: { text: 'hello', status: 'idle', duration: 0 },
  } as CanvasNode;
  const project = openTestProject(
    t,
    canvas(picture, sound, textNode('words', { text: 'one' }), textNode('far'), ...more),
  );
  const other = addCanvas(project, 'other');
  const store = scopedCanvasStore(project, currentCanvasId(project));
  // Counts the items of one setup, so the first picture is 1.png for new-1 and a sound after it is
  // 2.wav for new-2; no file overwrites an earlier one.
  let files = 0;
  const item = (kind: 'image' | 'audio' | 'video', more: object = {}) => {
    files += 1;
    const sourcePath = join(
      project.projectDirectory,
      `${files}.${{ image: 'png', audio: 'wav', video: 'mp4' }[kind]}`,
    );
    // The counter at the end gives each sound or film its own bytes, while pictures share theirs.
    writeFileSync(sourcePath, kind === 'image' ? PNG : `RIFF1234WAVE${'0'.repeat(64)}${files}`);
    // The caller's members come last, so a test can replace any default.
    return { kind, nodeId: `new-${files}`, sourcePath, forceCopy: true, ...more };
  };
  return { store, other, item };
}

/** A path may begin with a node's id in braces. */
const edit = (store: ProjectStore, path: string, value: unknown, more: object = {}) => {
  // Read anew on each call, because the edit before has moved the revision on and an old one would
  // be refused.
  const { revision, document } = readSnapshot(store)!;
  // With picture as the first node, {picture}/data/progress becomes /nodes/0/data/progress. A path
  // without braces, such as /title, passes unchanged.
  const at = path.replace(
    /\{(.+)\}/,
    (_, id) => `/nodes/${document.nodes.findIndex((node) => node.id === id)}`,
  );
  // As in JSON Patch, adding to an object member that exists replaces it, so one operation serves
  // for new and old values.
  const patch = [{ op: 'add' as const, path: at, value }];
  return canonicalPatch(store, { expectedRevision: revision, patch, action: 'canvas.node.update', ...more });
};

test('a film comes into its shot, also in place of an earlier one, and the shot keeps its name', (t) => {
  const shot = {
    ...textNode('shot'),
    type: 'clip',
    data: { title: '', clipTitle: '镜头 1: 雨', prompt: 'rain', status: 'generating' },
  } as CanvasNode;
  const { store, item } = setUp(t, shot);
  const shown = () => readSnapshot(store)!.document.nodes.find(({ id }) => id === 'shot')!.data;
  const count = readSnapshot(store)!.document.nodes.length;
  const assets = ['asset:one', 'asset:two'].map((assetId) => {
    const film = item('video', { sourceNodeId: 'shot', assetId, bindGeneratedClip: true });
    // Each round needs its own basis: the landed import before it has used up the last one and
    // changed the canvas.
    const basis = captureGeneratedOutputBasis(store, undefined, 'shot');
    const answer = importGeneratedAsset(store, basis, film);
    assert.deepEqual([answer.ok, 'nodeId' in answer && answer.nodeId], [true, 'shot']);
    return shown().assetId;
  });
  assert.deepEqual(assets, ['asset:one', 'asset:two']);
  // The clip's own title survives both films and the empty title is not filled in from them; only
  // the status moves on.
  assert.deepEqual([shown().clipTitle, shown().title, shown().status], ['镜头 1: 雨', '', 'completed']);
  assert.equal(readSnapshot(store)!.document.nodes.length, count);
});

test('a picture fills the node that waits for it, unless the canvas changed in a way that matters', (t) => {
  // Each step gives a name, whether the picture should land, and the change made between capture
  // and import.
  const steps: [string, boolean, (project: ReturnType<typeof setUp>) => void][] = [
    ['nothing', true, () => {}],
    [
      'progress of the node itself',
      true,
      ({ store }) => {
        for (const value of [10, 60, 100]) {
          // The payload has to name the node: progress is accepted only from writes whose payload
          // carries the source's id.
          edit(store, '{picture}/data/progress', value, { payload: { nodeId: 'picture' } });
        }
      },
    ],
    [
      'edits on another canvas',
      true,
      ({ other }) => {
        for (let index = 0; index < 5; index += 1) edit(other, '/title', `t${index}`);
      },
    ],
    ['another node moved', false, ({ store }) => void edit(store, '{words}/position', { x: 9, y: 9 })],
    [
      'an edit and its undoing',
      false,
      ({ store }) => {
        // The text ends as it began, yet two writes lie between. Comparing contents alone would
        // miss them, so the ledger has to be read as well.
        edit(store, '{words}/data/text', 'two');
        edit(store, '{words}/data/text', 'one');
      },
    ],
  ];
  for (const [name, lands, change] of steps) {
    // A fresh project for each step keeps one step's writes out of the next one's ledger.
    const project = setUp(t);
    const { store, item } = project;
    const basis = captureGeneratedOutputBasis(store, undefined, 'picture');
    change(project);
    const answer = importGeneratedAsset(store, basis, item('image', { sourceNodeId: 'picture' }));
    assert.equal(answer.ok, lands, name);
    const { nodes, edges } = readSnapshot(store)!.document;
    assert.equal(nodes.length, 4, name);
    assert.equal(edges.length, 0, name);
    assert.equal(Boolean(nodes.find(({ id }) => id === 'picture')!.data.assetId), lands, name);
    const again = () => importGeneratedAsset(store, basis, item('image', { sourceNodeId: 'picture' }));
    // A landed import has spent the basis, so using it again throws. A refused one leaves it in
    // place, and the second try gets the same conflict as the first.
    if (lands) assert.throws(again, /generated_output_basis_invalid/, name);
    else assert.deepEqual(again(), { ok: false, error: 'revision_conflict' }, name);
  }
});

test('a sound replaces that of its node while its sources are the same', (t) => {
  const steps: [string, boolean, (store: ProjectStore) => void][] = [
    ['an edit elsewhere', true, (store) => void edit(store, '{far}/data/text', 'far away')],
    ['the node moved', true, (store) => void edit(store, '{sound}/position', { x: 5, y: 5 })],
    [
      'its words changed and back',
      false,
      (store) => {
        edit(store, '{words}/data/text', 'two');
        edit(store, '{words}/data/text', 'one');
      },
    ],
    ['other settings of the canvas', false, (store) => void edit(store, '/settings', { theme: 'x' })],
  ];
  for (const [name, lands, change] of steps) {
    const { store, item } = setUp(t);
    const sound = () => item('audio', { sourceNodeId: 'sound', bindGeneratedAudio: true });
    // Only the words node is named as a further source, which is why an edit to the far node does
    // no harm while one to the words does.
    const options = { sourceScoped: true, allowLayoutChanges: true, sourceNodeIds: ['words'] };
    const capture = () => captureGeneratedOutputBasis(store, undefined, 'sound', options);
    const shown = () => readSnapshot(store)!.document.nodes.find(({ id }) => id === 'sound')!.data.assetId;
    // Gives the node a first sound, so that the import under test has to replace one.
    assert.equal(importGeneratedAsset(store, capture(), sound()).ok, true);
    const first = shown();
    // Must come after the first import and before the change, or the first import itself would
    // count as a change.
    const basis = capture();
    change(store);
    assert.equal(importGeneratedAsset(store, basis, sound()).ok, lands, name);
    // A landed sound shows as another asset id; after a refusal the first one must still be there.
    assert.equal(shown() !== first, lands, name);
    assert.equal(readSnapshot(store)!.document.nodes.length, 4, name);
  }
});

test('a basis of an older revision reads in the ledger what happened since', (t) => {
  const { store } = setUp(t);
  const then = readSnapshot(store)!.revision;
  const capture = () => captureGeneratedOutputBasis(store, then, 'sound', { sourceScoped: true });
  edit(store, '/title', 'new title');
  edit(store, '{sound}/data/progress', 40);
  assert.ok(capture());
  // Without source scope the whole canvas counts, so the new title alone is enough to refuse the
  // older revision.
  assert.throws(() => captureGeneratedOutputBasis(store, then, 'picture'), /revision_conflict/);
  // The words to be spoken belong to the sound node itself, unlike its progress, so this edit ends
  // the older basis.
  edit(store, '{sound}/data/text', 'other words');
  assert.throws(capture, /revision_conflict/);
});

test('the state of a run comes back as a basis only with the guard, for its own run, and while it holds', (t) => {
  const { store, item } = setUp(t);
  const run = { runId: 'run-1', operation: 'generate', outputBinding: 'replace-source' } as const;
  // The round trip through JSON shows that the state works as plain stored data, with nothing tied
  // to the process.
  const stored = JSON.parse(
    JSON.stringify(
      captureGeneratedOutputState(store, undefined, 'sound', { ...run, sourceNodeIds: ['words'] }),
    ),
  );
  const context = { ...run, sourceNodeId: 'sound' };
  const restore = (given: object = context, guard: unknown = GENERATED_OUTPUT_RUN_GUARD) =>
    restoreGeneratedOutputBasis(store, stored, given, guard);
  assert.throws(() => restore({ ...context, runId: 'run-2' }), /generated_output_basis_invalid/);
  assert.throws(() => restore(context, null), /generated_output_basis_invalid/);
  const basis = restore();
  const sound = item('audio', { sourceNodeId: 'sound', bindGeneratedAudio: true });
  // A copy of a basis is just an empty object that no record is kept for, so it proves nothing.
  assert.throws(
    () => importGeneratedAsset(store, JSON.parse(JSON.stringify(basis)), sound),
    /generated_output_basis_invalid/,
  );
  assert.equal(importGeneratedAsset(store, basis, sound).ok, true);
  edit(store, '{words}/data/text', 'two');
  // Called without arguments, restore uses the right run and guard, so only the state itself can
  // be what fails.
  assert.throws(restore, /generated_output_basis_invalid/);
});
