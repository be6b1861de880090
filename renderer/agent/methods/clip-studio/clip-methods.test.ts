/*
 * Runs the clip methods against a stored project and checks what is stored afterwards, not just
 * what they answer. Each test calls openCards, which stores a canvas of film and editor cards as
 * project film and binds a test backend to its manager. Methods then run as they would for an
 * agent, and state() reads the timeline back out of the stored card. Edits within a test build on
 * one another, so the numbers expected later depend on the steps before. Some tests also commit a
 * state straight through the manager, which plays the part of a person working in the editor.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import {
  productApprovalRequired,
  productDeletionRequired,
} from '../../../../config/contracts/agents/product-approval.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type JsonObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { clipStateFromBrevloProject } from '../../../../config/contracts/plugins/clip-project/clip-state-from-project.ts';
import {
  type DezuDezuruTimeline,
  defaultClipState,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { canvas } from '../../../../local-backend/repositories/database/test-project.ts';
import { openTestManager } from '../../../../local-backend/repositories/manager/test-film.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { createClipMethods } from './clip-methods.ts';
import { TIMELINE_OPERATIONS } from './timeline-operations.ts';

/**
 * The backend members in openCards name the project film themselves, so projectId here has to
 * agree with the name they use.
 */
const PLACE = { projectId: 'film', canvasId: 'film', threadKey: 't', requestId: 'r', provider: 'local' };
/**
 * A film can be imported by its asset or by its node: film('fox', 8) is reached in these tests as
 * asset:fox and as plain fox, and the owl as node:owl. The duration is what an import without
 * source bounds takes over.
 */
const film = (id: string, duration: number): CanvasNode => ({
  id,
  type: 'video',
  position: { x: 0, y: 0 },
  size: { width: 300, height: 200 },
  data: {
    title: id,
    status: 'idle',
    progress: 0,
    assetId: `asset:${id}`,
    videoUrl: `/${id}.mp4`,
    duration,
  },
});
/**
 * The timeline lives in legacyPluginState of the card, and state() reads it from that same field.
 * A test without a state of its own starts from the default one.
 */
const editor = (id: string, state: JsonObject = defaultClipState()): CanvasNode => ({
  id,
  type: 'file',
  position: { x: 400, y: 0 },
  size: { width: 350, height: 400 },
  data: {
    status: 'ready',
    model: 'plugin',
    name: id,
    pluginId: 'clip-studio',
    pluginVersion: '0.10.2',
    pluginEntry: 'index.html',
    pluginDisplayMode: 'launcher',
    viewMode: 'preview',
    legacyPluginState: state,
  },
});

/** The cards of a stored project, and the methods as the runtime calls them. */
async function openCards(context: TestContext, nodes: CanvasNode[], members: object = {}) {
  // The members come last in the backend, so a test can replace a call, such as projectReadModels,
  // or add one, such as analyzeSilences. The never on the request parameters lets these short
  // functions fit whatever parameter type the backend declares.
  const { manager } = openTestManager(context);
  await manager.createProject('film', canvas(...nodes));
  const backend = testBackend({
    projectOpen: () => manager.openProject('film'),
    projectReadModels: () => manager.readModels('film'),
    pluginStateBaseline: (request: never) => manager.clipStateBaseline('film', request),
    pluginCommitState: (request: never) => manager.commitClipState('film', request),
    ...members,
  });
  // Every call gets its own action id, counted from action_1. Previews count too when they take
  // their call from callOf, so a test that expects a certain id in the ledger depends on how many
  // calls came before.
  let calls = 0;
  const callOf = (more: Partial<MethodCall> = {}): MethodCall => {
    calls += 1;
    const { signal } = new AbortController();
    return { place: PLACE, actionId: `action_${calls}`, signal, backend, ...more };
  };
  // Methods are built without an editor host here. A test that needs an open editor has to call
  // createClipMethods itself, as the snapshot test does.
  const named = (name: string) => createClipMethods().find(({ declaration }) => declaration.method === name)!;
  return {
    manager,
    callOf,
    named,
    // What is given as more replaces fields of the call, not of the parameters. That is how a
    // documentHash from a preview reaches the execution.
    async call(name: string, params: JsonObject = {}, more?: Partial<MethodCall>) {
      return (await named(name).execute(params, callOf(more))).data as JsonObject;
    },
    // Sends neither a description nor a surfaceNodeId, so it suits canvases with a single editor
    // card and also covers the description that is made up from the operation names.
    edit: async (...operations: JsonObject[]) =>
      (await named('project.edit').execute({ operations }, callOf())).data as JsonObject,
    async state(id = 'cut'): Promise<DezuDezuruTimeline> {
      const { document } = await manager.openProject('film');
      return document.nodes.find((node) => node.id === id)!.data.legacyPluginState as DezuDezuruTimeline;
    },
  };
}

/**
 * Reduces a track to title, start, duration and crop start, so that two timelines can be compared
 * without their clip ids.
 */
const timesOf = (state: DezuDezuruTimeline, key: string) =>
  listOf(state.tracks[key])
    .map(objectOf)
    .map(({ title, startTime, duration, cropStart }) => [title, startTime, duration, cropStart]);

test('films of the canvas are put together, cut, titled and joined in one step, which can be taken back', async (context) => {
  const cards = await openCards(context, [film('fox', 8), film('owl', 6), editor('cut')]);
  // The owl is taken from second 1 to 5 of its source, which gives 4 s with a crop start of 1. No
  // atSec is given, so it lands behind the 8 s fox.
  const { ledgerId, results } = await cards.edit(
    { op: 'import_media', assetId: 'asset:fox' },
    { op: 'import_media', assetId: 'node:owl', sourceInSec: 1, sourceOutSec: 5 },
  );
  const [first, second] = listOf(results).map((each) => listOf(objectOf(each).affectedClipIds)[0]);
  const before = await cards.state();
  assert.deepEqual(timesOf(before, 'v1'), [
    ['fox', 0, 8, 0],
    ['owl', 8, 4, 1],
  ]);
  // Asking for one entry gives the newest one, and its id must be the ledgerId that the edit
  // answered with.
  const [entry] = (await cards.manager.listLedger('film', 1)) as { id: number; payload: JsonObject }[];
  assert.equal(entry!.id, ledgerId);
  assert.partialDeepStrictEqual(entry!.payload, { actionId: 'action_1', nodeId: 'cut' });

  await cards.edit(
    { op: 'add_transition', clipAId: first, clipBId: second, kind: 'crossfade' },
    { op: 'delete_range', fromSec: 2, toSec: 4 },
    { op: 'add_text', text: 'Night', atSec: 1 },
    { op: 'set_volume', clipId: second, volume: 0.5 },
  );
  const after = await cards.state();
  // Removing 2–4 leaves the fox its first 2 s and a rest of 8 − 4 = 4 s, which starts at 2 and
  // reads its source from 4. The owl slides from 8 to 6 and ends at 10, the new total duration.
  assert.deepEqual(timesOf(after, 'v1'), [
    ['fox', 0, 2, 0],
    ['fox', 2, 4, 4],
    ['owl', 6, 4, 1],
  ]);
  assert.equal(after.totalDuration, 10);
  // The transition was made from the whole fox. After the cut it is the second part that touches
  // the owl, so the transition has to carry that part's id while the owl keeps its own.
  const [, last] = after.tracks.v1!;
  assert.partialDeepStrictEqual(after.transitions, [{ clipAId: last!.id, clipBId: second }]);
  // The editor's own project tells the same.
  const reported = clipStateFromBrevloProject(objectOf(after.brevloProject), after);
  for (const key of ['v1', 't1']) assert.deepEqual(timesOf(reported, key), timesOf(after, key));
  assert.deepEqual(reported.transitions, after.transitions);
  assert.equal(reported.tracks.v1!.at(-1)!.volume, 0.5);

  // One undo takes back all four operations, because a batch is a single step of the history.
  assert.partialDeepStrictEqual(await cards.call('project.history', { action: 'undo' }), {
    ok: true,
    canRedo: true,
  });
  const undone = await cards.state();
  assert.deepEqual(undone.tracks, before.tracks);
  // The tracks alone are not enough: brevloProject has to go back as well, or the editor would go
  // on showing the cut film.
  const shown = clipStateFromBrevloProject(objectOf(undone.brevloProject), undone);
  assert.deepEqual(timesOf(shown, 'v1'), timesOf(before, 'v1'));
  await cards.call('project.history', { action: 'redo' });
  assert.deepEqual((await cards.state()).tracks, after.tracks);
});

test('taking an edit back loses nothing that the user did in the editor meanwhile', async (context) => {
  const cards = await openCards(context, [film('fox', 8), editor('cut')]);
  await cards.edit({ op: 'import_media', assetId: 'fox' });
  const made = await cards.state();
  // The baseline has to be taken after the agent's edit and before the commit, since the commit
  // below is made against it.
  const baseline = await cards.manager.clipStateBaseline('film', { pluginId: 'clip-studio', nodeId: 'cut' });
  // The user drags the fox from 0 to 3. This goes through commitClipState and no clip method, just
  // as a change made in the editor would.
  const moved = { ...made.tracks.v1![0], startTime: 3 };
  const state = { ...made, tracks: { ...made.tracks, v1: [moved] } };
  const place = { pluginId: 'clip-studio', nodeId: 'cut', baseline, state };
  assert.ok((await cards.manager.commitClipState('film', place)).ok);
  const undone = async () => {
    await cards.call('project.history', { action: 'undo' });
    return timesOf(await cards.state(), 'v1').map(([, start]) => start);
  };
  // The first undo takes back only the user's move, 3 to 0, and the second the import, which
  // leaves the track empty. The array awaits its entries in order, so the two undos do not
  // overlap.
  assert.deepEqual([await undone(), await undone()], [[0], []]);
  // Two steps at once bring back the import and then the move, so the start is 3 again.
  await cards.call('project.history', { action: 'redo', steps: 2 });
  assert.equal((await cards.state()).tracks.v1![0]!.startTime, 3);
});

test('no step takes the clips of the user away without his word', async (context) => {
  const cards = await openCards(context, [film('fox', 8), editor('cut')]);
  await cards.edit({ op: 'import_media', assetId: 'fox' });
  const undo = { action: 'undo' };
  const seen = () => cards.named('project.history').preview!(undo, cards.callOf());
  // Undoing now would remove the fox, but the agent itself put it there, so nobody has to be
  // asked.
  assert.equal((await seen()).isAllowed, true);
  const made = await cards.state();
  const baseline = await cards.manager.clipStateBaseline('film', { pluginId: 'clip-studio', nodeId: 'cut' });
  // The copy gets an id of its own. With the fox's id it would count as the same clip and never
  // appear among the targets.
  const own = { ...made.tracks.v1![0], id: 'own', title: 'Mine', startTime: 9 };
  const state = { ...made, tracks: { ...made.tracks, v1: [made.tracks.v1![0], own] } };
  const place = { pluginId: 'clip-studio', nodeId: 'cut', baseline, state };
  assert.ok((await cards.manager.commitClipState('film', place)).ok);
  // The newest step is now the user's, so the preview no longer allows the undo by itself and
  // names what would go. The fox is not named, because it is still there one step back.
  const { isAllowed, targets, documentHash } = await seen();
  assert.deepEqual([isAllowed, targets?.map(({ title }) => title)], [undefined, ['Mine']]);
  // With the hash of the state that was previewed the undo goes through, and the fox alone is
  // left.
  await cards.call('project.history', undo, { documentHash: documentHash! });
  assert.equal((await cards.state()).tracks.v1!.length, 1);
});

test('a batch is refused whole, with everything that is wrong', async (context) => {
  const cards = await openCards(context, [film('fox', 8), editor('cut')]);
  // Both operations are wrong in different ways, an unknown name and missing fields, and one
  // message has to tell of both.
  await assert.rejects(
    cards.edit({ op: 'melt' }, { op: 'trim_clip' }),
    /timeline\[0\] 不支持 operation melt.*timeline\[1\] trim_clip needs/,
  );
  // Here the first operation works and the second fails while running. The refusal lists the
  // result of each, so the agent sees which one to mend.
  await assert.rejects(
    cards.edit({ op: 'import_media', assetId: 'asset:fox' }, { op: 'delete_clip', clipId: 'none' }),
    /rolled back.*"detail":"applied".*"index":1.*no clip is called none/,
  );
  // The import was reported as applied, yet nothing of it may be stored.
  assert.deepEqual((await cards.state()).mediaLibrary, []);
  const { inputSchema } = cards.named('project.edit').declaration;
  const told = JSON.stringify(inputSchema);
  // The schema has to spell out every operation with its fields, so one added to
  // TIMELINE_OPERATIONS without a description there fails here.
  for (const name of Object.keys(TIMELINE_OPERATIONS)) assert.ok(told.includes(`${name} {`), name);
  const operations = [{ op: 'import_media', assetId: 'asset:fox' }];
  const tried = await cards.call('project.edit', { description: 'Try', operations, validateOnly: true });
  assert.partialDeepStrictEqual(tried, { ok: true, applied: 0 });
  assert.deepEqual((await cards.state()).mediaLibrary, []);
});

test('whatever takes clips away is confirmed, on the canvas that the user saw', async (context) => {
  // Takes each operation whose name begins with delete or ends with clip. A new one of that kind
  // has to be confirmed, unless it is added to the three that keep their clip.
  for (const op of Object.keys(TIMELINE_OPERATIONS).filter((name) => /^delete|clip$/.test(name))) {
    const isKept = ['move_clip', 'trim_clip', 'split_clip'].includes(op);
    assert.equal(productDeletionRequired('project.edit', { operations: [{ op }] }), !isKept, op);
  }
  // A trial writes nothing, so even a deletion needs no approval in it.
  assert.ok(
    !productApprovalRequired('project.edit', { operations: [{ op: 'delete_clip' }], validateOnly: true }),
  );

  const cards = await openCards(context, [film('fox', 8), editor('cut')]);
  await cards.edit({ op: 'import_media', assetId: 'fox' });
  const params = { description: 'Empty it', operations: [{ op: 'delete_track', trackId: 'v1' }] };
  const seen = await cards.named('project.edit').preview!(params, cards.callOf());
  assert.deepEqual(
    seen.targets!.map(({ title }) => title),
    ['fox'],
  );
  const { documentHash } = seen as { documentHash: string };
  await cards.call('project.edit', params, { documentHash });
  assert.equal((await cards.state()).tracks.v1, undefined);
  // The first run changed the card, so the same hash no longer fits. A confirmation holds for one
  // state and cannot be used again.
  await assert.rejects(cards.call('project.edit', params, { documentHash }), /STALE_PROJECT_AUTHORITY/);
});

test('a stretch and an empty track are named before they go', async (context) => {
  const cards = await openCards(context, [film('fox', 8), editor('cut')]);
  await cards.edit({ op: 'import_media', assetId: 'fox' }, { op: 'add_track', kind: 'text', title: 'Songs' });
  // Asks for previews and executes nothing, so all three questions below are put to the same
  // timeline.
  const named = async (...operations: JsonObject[]) => {
    const params = { description: 'Less', operations };
    const { targets } = await cards.named('project.edit').preview!(params, cards.callOf());
    return targets!.map(({ title }) => title);
  };
  // The fox is missing from the targets because parts of it remain. Only the stretch itself is
  // named.
  assert.deepEqual(await named({ op: 'delete_range', fromSec: 2, toSec: 4.5 }), ['2–4.5 s']);
  // What is left of a clip stays.
  assert.deepEqual(await named({ op: 'delete_range', fromSec: 0, toSec: 1 }), ['0–1 s']);
  // The added text track has no clips that could stand for it, so it is named by its own title.
  assert.deepEqual(await named({ op: 'delete_track', trackId: 't2' }), ['Songs']);
});

test('silences are cut where the clip lies after the edits before', async (context) => {
  const heard: JsonObject[] = [];
  // These ranges count seconds of the source, not of the timeline. In a clip that starts at 12
  // with a crop start of 2, source second 3 lies at 13.
  const silent = [
    { fromSec: 3, toSec: 4, durationSec: 1 },
    { fromSec: 6, toSec: 6.5, durationSec: 0.5 },
  ];
  const analyzeSilences = async (request: JsonObject) => {
    // Keeps each request, so the test can check what was measured and, further down, that a trial
    // measured nothing.
    heard.push(request);
    const { videoUrl: path, thresholdDb, minSilenceSec, padSec } = request;
    // The answer repeats the path and settings it was asked with, since the evidence is checked
    // along with the ranges.
    return { path, thresholdDb, minSilenceSec, padSec, ranges: silent };
  };
  const cards = await openCards(context, [film('fox', 8), editor('cut')], { analyzeSilences });
  // The clip lies at 10–18. Trimming its start to 12 then leaves 6 s, from second 2 to 8 of the
  // source.
  const { affectedClipIds } = await cards.edit({ op: 'import_media', assetId: 'fox', atSec: 10 });
  const [clipId] = listOf(affectedClipIds);
  const trim = { op: 'trim_clip', clipId, newStartSec: 12 };
  const said = { op: 'add_text', text: 'Howl', atSec: 16.5, durationSec: 1 };
  const { results } = await cards.edit(trim, said, { op: 'cut_silences', clipId });
  assert.equal(objectOf(listOf(results)[2]).detail, 'cut 2 silence(s), 1.5s removed');
  // The request shows the crop after the trim in the same batch, 2 to 8, and not the stored 0 to
  // 8.
  assert.partialDeepStrictEqual(heard, [
    { videoUrl: '/fox.mp4', cropStart: 2, cropEnd: 8, thresholdDb: -40 },
  ]);
  const cut = await cards.state();
  // Source 3–4 and 6–6.5 are gone, which leaves 2–3, 4–6 and 6.5–8. These parts close up at 12, 13
  // and 15.
  assert.deepEqual(timesOf(cut, 'v1'), [
    ['fox', 12, 1, 2],
    ['fox', 13, 2, 4],
    ['fox', 15, 1.5, 6.5],
  ]);
  // The text stood at 16.5, behind both silences, and so moves forward by the 1.5 s removed.
  assert.deepEqual(timesOf(cut, 't1'), [['Howl', 15, 1, 0]], 'it stays where the fox howls');

  // What was measured elsewhere, or with other settings, cuts nothing.
  silent[1] = { fromSec: 3.5, toSec: 5, durationSec: 1.5 };
  await assert.rejects(cards.edit({ op: 'cut_silences', clipId }), /ranges\[0\]/);
  await assert.rejects(cards.edit({ op: 'cut_silences', clipId, thresholdDb: 0 }), /ACK_INVALID/);
  assert.deepEqual((await cards.state()).tracks, cut.tracks);
  const trial = { description: 'Try', operations: [{ op: 'cut_silences', clipId }], validateOnly: true };
  // The number is copied before the trial, because heard itself would grow with a further request.
  const { length } = heard;
  assert.ok((await cards.call('project.edit', trial)).ok);
  assert.equal(heard.length, length);
});

test('of several clip editors one is named, and what is wrong with a timeline is told', async (context) => {
  const checkMediaReadability = async (inputs: string[]) =>
    inputs.map((input) => ({ input, readable: true, bytes: 9 }));
  const nodes = [film('fox', 8), editor('first-cut'), editor('second-cut')];
  const cards = await openCards(context, nodes, { checkMediaReadability });
  await assert.rejects(
    cards.call('project.get'),
    /^Error: AMBIGUOUS_SURFACE: surfaceNodeId has to be one of first-cut/,
  );
  // Part of a card's id is enough if it points to one card. nodeOf has to give back the full id,
  // second-cut.
  const surfaceNodeId = 'second';
  const operations = [
    { op: 'import_media', assetId: 'fox', atSec: 2 },
    { op: 'add_text', text: 'Late', atSec: 20 },
  ];
  await cards.call('project.edit', { description: 'Begin', operations, surfaceNodeId });
  assert.deepEqual(
    await cards.named('project.edit').nodeOf!({ surfaceNodeId }, PLACE, cards.callOf().backend),
    'second-cut',
  );
  // The track is found in spite of the capital letter. The summary still covers the whole
  // timeline, whose 23 s come from a text at 20 that lasts 3 s, while the clips are those of the
  // track asked for.
  const { summary, clips } = await cards.call('project.get', { surfaceNodeId, trackId: 'V1' });
  assert.partialDeepStrictEqual(summary, { clipCount: 2, durationSec: 23 });
  assert.partialDeepStrictEqual(clips, [{ title: 'fox', fromSec: 2, toSec: 10 }]);
  const captions = Array.from({ length: 45 }, (_, second) => ({
    op: 'add_text',
    text: `Line ${second}`,
    atSec: second,
  }));
  await cards.call('project.edit', { description: 'Captions', operations: captions, surfaceNodeId });
  const whole = await cards.call('project.get', { surfaceNodeId });
  // With 47 clips the answer is kept short, and omittedClips accounts for those left out, so the
  // two numbers add up to all of them.
  assert.ok(JSON.stringify(whole).length < 12_000);
  assert.equal(listOf(whole.clips).length + Number(whole.omittedClips), 47);
  const late = { surfaceNodeId, view: 'clips', trackId: 't1', fromSec: 44 };
  assert.equal(listOf((await cards.call('project.get', late)).clips).length, 4);
  const { findings } = await cards.call('project.diagnostics', { surfaceNodeId });
  const kinds = new Set(listOf(findings).map((each) => objectOf(each).kind));
  // The fox starts at 2 and leaves a gap, captions one second apart overlap, and many lie behind
  // the fox's end at 10. The media was reported readable, so no finding concerns it.
  assert.deepEqual(kinds, new Set(['gap', 'caption_conflict', 'caption_out_of_range', 'empty_track']));
  await assert.rejects(
    (await openCards(context, [film('fox', 8)])).call('project.get'),
    /SURFACE_NOT_ATTACHED: there is none on this canvas yet/,
  );
});

test('whoever looks at a film has seen the pictures of others in it', async (context) => {
  // Of these assets only the clip is a video without a provenance. The fox has a provider as its
  // source, and the song is audio.
  const assets = {
    'asset:fox': { kind: 'video', provenance: { source: 'provider-direct' } },
    'asset:clip': { kind: 'video' },
    'asset:song': { kind: 'audio' },
  };
  // An editor counts as open on card cut and answers with no frames, so that isImported is what is
  // left to check.
  const editors = {
    list: () => [{ nodeId: 'cut' }] as never,
    onChanged: () => () => {},
    executeAsync: async () => ({ ok: true as const, data: { frames: [], contentItems: [] } }),
  };
  const look = createClipMethods(editors).find(
    ({ declaration }) => declaration.method === 'project.snapshot',
  )!;
  const song = { ...film('song', 5), type: 'audio' };
  const cards = await openCards(context, [film('fox', 8), film('clip', 6), song, editor('cut')], {
    projectReadModels: async () => ({ revision: 1, assets }),
  });
  const seen = async () => (await look.execute({ times: [0] }, cards.callOf())).data as JsonObject;
  // The order matters, since all imports go into one timeline. The clip comes last because the
  // mark would stay once it is in there.
  for (const [id, isImported] of [
    ['fox', undefined],
    ['song', undefined],
    ['clip', true],
  ] as const) {
    await cards.edit({ op: 'import_media', assetId: `node:${id}` });
    assert.equal((await seen()).isImported, isImported, id);
  }
});
