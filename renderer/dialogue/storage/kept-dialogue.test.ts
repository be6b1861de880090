/*
 * Runs the storing and reopening of a dialogue against a project that lives in memory. Before each
 * test a fresh backend is put on window.localBackend; its calls read and change the variables
 * project and assets, which the tests also alter directly to play another window or a deleted
 * file. Each write is refused unless it names the current revision, so the code under test has to
 * read again and retry. A typical test builds lines, takes and a draft with the helpers, writes
 * them, and then looks at the nodes and assets that came out of it.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { applyCanonicalPatch } from '../../../config/canvas-model/document/canonical-patch.ts';
import { audioGenerationRecipe } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import {
  type AudioDialogueMixReceipt,
  validateAudioDialogueMix,
} from '../../../config/contracts/media/audio-dialogue.ts';
import {
  AUDIO_VOICE_CATALOG_SCHEMA,
  type AudioVoiceCatalog,
} from '../../../config/contracts/media/audio-voice-catalog.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import type { GeneratedBytes } from '../../../config/contracts/models/adapter-requests.ts';
import type { CanonicalPatchRequest } from '../../../config/contracts/project-answers.ts';
import { sha256BytesHex } from '../../../config/contracts/values/sha256.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { DialogueSpeech, DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import type { DialogueSaverInput, DialogueTakesInput } from '../draft/dialogue-work.ts';
import { readDialogueMixTakes } from '../mix/read-mix-takes.ts';
import { dialogueLineKey } from '../speech/line-key.ts';
import { dialogueVoiceOptions } from '../speech/voice-choices.ts';
import { buildGroupDubbingContext } from '../timeline/dialogue-group.ts';
import { createDraftSaver } from './draft-saver.ts';
import { lineTakes } from './line-takes.ts';
import { saveDialogueDraft } from './save-draft.ts';
import { importDialogueAvatar } from './save-files.ts';
import { persistDialogueTake } from './stored-takes.ts';
import { createTakeShelf } from './take-shelf.ts';
import { writeDialogueGroup } from './write-group.ts';

/**
 * Fits the node that beforeEach makes: same canvas, same id, no asset, not a group. Tests spread
 * it and change one field to get a target that no longer fits, or one for the group that the node
 * has become.
 */
const target: DialogueTarget = {
  projectId: 'p',
  canvasId: 'c',
  nodeId: 'talk',
  expectedAssetId: undefined,
  isGroup: false,
};
/**
 * The text is the id unless one is given, so line('a') and line('a', 'A') are the same line with
 * other words.
 */
const line = (id: string, text = id): AudioDialogueLine => ({
  id,
  roleId: 'fox',
  text,
  direction: '',
  pauseMs: 0,
});
/**
 * The one role is the one that line() names; a draft whose line names another role can't be saved.
 */
const draft = (...lines: AudioDialogueLine[]): AudioDialogueDraft => ({
  modelId: 'model:m',
  roles: [{ id: 'fox', name: 'Fox', voiceId: 'model:ada' }],
  lines,
});
const catalog: AudioVoiceCatalog = {
  schema: AUDIO_VOICE_CATALOG_SCHEMA,
  modelId: 'model:m',
  status: 'ready',
  task: 'speech',
  voices: [{ id: 'ada', name: 'Ada', kind: 'builtin' }],
  allowManual: false,
  referenceAudio: false,
};
const speechOf = (of: AudioDialogueDraft): DialogueSpeech => ({
  draft: of,
  catalog,
  voices: dialogueVoiceOptions(catalog, undefined, []),
});
/**
 * The key comes from the line and its voice, not from the samples. Two takes of one line with
 * another value thus share a key and differ in their bytes, which is how the tests play a repaired
 * sound. 240 samples at 24,000 a second are the 10 ms given here.
 */
const takeOf = (of: AudioDialogueLine, value = 0.5): DialogueTake => ({
  key: dialogueLineKey(speechOf(draft(of)), of)!,
  blob: new Blob([drawingSoundWave(new Float32Array(240).fill(value))], { type: 'audio/wav' }),
  durationMs: 10,
});

/** A project as the desktop has one. Somebody else edits it before the next writes, as often as `edits` says. */
let project: { document: CanvasDocument; revision: number; edits: number };
/** How many writes succeed without an answer, since the server ends. */
let lostAnswers = 0;
/**
 * By asset id. Tests set tombstoned or available on an entry, and the next projectReadModels
 * answers with that.
 */
let assets: Record<string, Record<string, unknown>>;
const node = (id: string) => project.document.nodes.find((each) => each.id === id)!;
/**
 * Replaces whole fields: whoever passes data has to spread the old data into it, or the rest of it
 * is lost. The revision rises as it does with a write from elsewhere.
 */
const change = (id: string, changes: Partial<CanvasNode>) => {
  const nodes = project.document.nodes.map((each) => (each.id === id ? { ...each, ...changes } : each));
  project = { ...project, document: { ...project.document, nodes }, revision: project.revision + 1 };
};

beforeEach(() => {
  const audio = { id: 'talk', type: 'audio', position: { x: 9, y: 0 }, size: { width: 350, height: 240 } };
  const nodes = [{ ...audio, data: { status: 'idle', duration: 0 } }];
  project = { document: { canonicalCanvasId: 'c', nodes, edges: [] }, revision: 1, edits: 0 };
  assets = {};
  // While edits are left, the revision moves just before it is compared, so even a writer that has
  // just read is refused. With revision 1 and 3 edits, writes that expect 1, 2 and 3 fail as the
  // revision becomes 2, 3 and 4; the fourth, which expects 4, goes through.
  const isStale = ({ expectedRevision }: { expectedRevision: number }) => {
    if (project.edits > 0) {
      project.edits -= 1;
      project.revision += 1;
    }
    return expectedRevision !== project.revision;
  };
  const conflict = { ok: false, error: 'revision_conflict' };
  const localBackend = testBackend({
    projectOpen: async () => ({ projectId: 'p', ...project }),
    projectReadModels: async () => ({ assets }),
    async projectImportAssetsBytes(request: never) {
      const { items } = request as { items: { assetId: string; kind: string; dataBase64: string }[] };
      // Asked before the name is looked at, so a refused import leaves nothing behind and may be
      // tried again under the same id.
      if (isStale(request)) return conflict;
      const [{ assetId, kind, dataBase64 }] = items as [(typeof items)[number]];
      // An id stays taken even when its asset is tombstoned; an import that reuses it throws.
      if (assets[assetId]) throw new Error('asset_import_identity_exists');
      const sha256 = await sha256BytesHex(Uint8Array.fromBase64(dataBase64));
      // One more than the number of assets so far, so a later import has the higher value.
      const updatedAt = Object.keys(assets).length + 1;
      assets[assetId] = { assetId, kind, sha256, dataBase64, updatedAt, url: `file:///${assetId}` };
      project.revision += 1;
      return { ok: true, placements: [{ assetId }] };
    },
    async projectReadAssetBytes({ assetId }: { assetId: string }) {
      return { base64: assets[assetId]!.dataBase64, mimeType: 'audio/wav' };
    },
    async projectMaterializeGeneratedBytes(request: GeneratedBytes) {
      if (isStale(request as never)) return conflict;
      const { sourceNodeId = '', base64, generationRecipe, audioDialogueMix } = request;
      const source = node(sourceNodeId);
      // The recipe sent along has to be that of the node as the project has it now.
      assert.deepEqual(generationRecipe, audioGenerationRecipe(source));
      const bytes = Uint8Array.fromBase64(base64);
      // Named by the count and not by the content: with two assets stored, the next is
      // asset:whole-2.
      const assetId = `asset:whole-${Object.keys(assets).length}`;
      const { takes } = validateAudioDialogueMix(audioDialogueMix, bytes, true);
      assets[assetId] = { assetId, kind: 'audio', sha256: await sha256BytesHex(bytes) };
      const mix = { ...audioDialogueMix, takes, assetId };
      // The receipt that was sent takes the place of the mark on the node that its sound is
      // awaited. Since change raises the revision, this counts as a write like the others.
      change(sourceNodeId, { assetId, data: { ...source.data, assetId, audioDialogueMix: mix } });
      return { ok: true, assetId };
    },
    async projectCanonicalPatch(request: CanonicalPatchRequest) {
      if (isStale(request)) return conflict;
      const document = applyCanonicalPatch(project.document, request.patch);
      project = { ...project, document, revision: project.revision + 1 };
      // The document and the revision have moved by now, so the caller sees a failure for a write
      // that took place. The count falls with each lost answer, and beforeEach doesn't reset it: a
      // test that raises it has to use it up.
      if (lostAnswers > 0) {
        lostAnswers -= 1;
        throw new Error('connection lost');
      }
      return { ok: true, ...project };
    },
  });
  // Replaced before each test, so the closures of isStale and the calls start over with the new
  // project.
  Object.assign(globalThis, { window: { localBackend } });
});

test('a spoken line is stored while others edit the canvas, and only once', async () => {
  project.edits = 3;
  const stored = await persistDialogueTake(target, line('a'), takeOf(line('a')));
  assert.match(stored.sourceAssetId!, /^asset:[a-zA-Z0-9][a-zA-Z0-9:_-]{0,113}$/);
  // A new blob with the same key and the same bytes is recognised as stored, and the same asset is
  // answered.
  assert.deepEqual(await persistDialogueTake(target, line('a'), takeOf(line('a'))), stored);
  assert.deepEqual(Object.keys(assets), [stored.sourceAssetId]);
  // Deleted meanwhile: its name stays taken.
  assets[stored.sourceAssetId!]!.tombstoned = true;
  // A deleted asset can't serve the line any more, and its id can't be used again, so the same
  // sound gets a second id.
  const again = await persistDialogueTake(target, line('a'), takeOf(line('a')));
  assert.notEqual(again.sourceAssetId, stored.sourceAssetId);
  assert.deepEqual(Object.keys(assets), [stored.sourceAssetId, again.sourceAssetId]);
});

test('a line that is spoken anew has that sound, though it is the one from before its repair', async () => {
  // Same key, other samples: the second stands for the first after its repair.
  const [spoken, repaired] = [takeOf(line('a')), takeOf(line('a'), 0.2)];
  const persist = (take: DialogueTake) => persistDialogueTake(target, line('a'), take);
  const first = await persist(spoken);
  await persist(repaired);
  // The same bytes as the first, but the repaired sound was stored since. Answering with the first
  // asset would leave the repaired one as the latest, so a third is made.
  const anew = await persist(spoken);
  assert.notEqual(anew.sourceAssetId, first.sourceAssetId);
  const { view } = await opened(shelfInput(draft(line('a'))));
  assert.equal(view(draft(line('a'))).current(line('a'))!.sourceAssetId, anew.sourceAssetId);
  // Now the latest asset has just these bytes, so nothing is added and the count stays at 3.
  assert.equal((await persist(spoken)).sourceAssetId, anew.sourceAssetId);
  assert.equal(Object.keys(assets).length, 3);
});

test('nothing is written for a node that became another', async () => {
  const persist = (changes: Partial<DialogueTarget> = {}) =>
    persistDialogueTake({ ...target, ...changes }, line('a'), takeOf(line('a')));
  // One message serves four mismatches: another canvas, a node that is gone, another asset than
  // expected, and a group expected where an audio node stands.
  const changed = /音频节点或当前画布已变化/;
  await assert.rejects(persist({ canvasId: 'other' }), changed);
  await assert.rejects(persist({ nodeId: 'gone' }), changed);
  await assert.rejects(persist({ expectedAssetId: 'asset:old' }), changed);
  await assert.rejects(persist({ isGroup: true }), changed);
  // The node fits the target again, but a result is still on its way to it, which is refused with
  // a message of its own.
  change('talk', { data: { status: 'generating', duration: 0 } });
  await assert.rejects(persist(), /原节点还有生成结果待确认/);
  assert.deepEqual(assets, {});
});

test('a picture for a role is small and of a usual kind', async () => {
  const picture = (size: number, type: string) => new File([new Uint8Array(size)], 'face', { type });
  // Exactly 2 MB, or 2,097,152 bytes, is still accepted. The bytes are all zero, so size and
  // declared type decide here.
  assert.match(
    await importDialogueAvatar(target, picture(2 * 1024 ** 2, 'image/webp')),
    /^asset:dialogue-avatar_/,
  );
  // One byte too many, a kind that isn't taken, and an empty file all get the same message.
  for (const refused of [
    picture(2 * 1024 ** 2 + 1, 'image/png'),
    picture(9, 'image/gif'),
    picture(0, 'image/png'),
  ]) {
    await assert.rejects(importDialogueAvatar(target, refused), /请选择 2 MB 以内/);
  }
});

test('a draft is stored unless another window has written one', async () => {
  const [first, second] = [draft(line('a')), draft(line('b'))];
  project.edits = 2;
  // The undefined field must not reach the project: the strict comparison below would tell it from
  // a missing one.
  await saveDialogueDraft(target, undefined, { ...first, monitorText: undefined });
  assert.deepEqual(node('talk').data.audioDialogueDraft, first);
  const { revision } = project;
  // The base is out of date by now, yet the project has this very draft, so it is neither a
  // conflict nor a write, and the revision stays.
  await saveDialogueDraft(target, undefined, first);
  assert.equal(project.revision, revision);
  await assert.rejects(saveDialogueDraft(target, undefined, second), /已在别处修改/);
  const tooLong = draft(...Array.from({ length: 81 }, (_, index) => line(`l${index}`)));
  // Both are sent with the right base, so what refuses them is the draft itself: too many lines,
  // or a role that doesn't exist.
  for (const wrong of [tooLong, draft({ ...line('a'), roleId: 'nobody' })]) {
    await assert.rejects(saveDialogueDraft(target, first, wrong), /无法保存多人配音草稿/);
  }
  assert.deepEqual(node('talk').data.audioDialogueDraft, first);
  await saveDialogueDraft(target, first, second);
  assert.deepEqual(node('talk').data.audioDialogueDraft, second);
  // Broken from outside: the workspace opens without a script, and what is written there can be stored.
  change('talk', { data: { ...node('talk').data, audioDialogueDraft: { lines: 'none' } } });
  // A stored draft that can't be read counts as none, which is why an undefined base fits it.
  await saveDialogueDraft(target, undefined, first);
  assert.deepEqual(node('talk').data.audioDialogueDraft, first);
});

/**
 * An error that the shelf reports fails the test at once, unless more brings another handler.
 */
const shelfInput = (of: AudioDialogueDraft, more: Partial<DialogueTakesInput> = {}): DialogueTakesInput => ({
  ...speechOf(of),
  target,
  receipt: undefined,
  savedClips: [],
  onError: assert.fail,
  ...more,
});
async function opened(input: DialogueTakesInput) {
  const shelf = createTakeShelf(input);
  shelf.open();
  shelf.follow(input);
  // Handed out as well, since following another script can start the restoring again.
  const settled = async () => {
    while (shelf.read().isRestoring) await new Promise((resolve) => setTimeout(resolve, 1));
  };
  await settled();
  return {
    shelf,
    settled,
    // Reads the shelf at each call, so a view made after put has the new take; one made earlier
    // doesn't.
    view: (of: AudioDialogueDraft) => lineTakes(shelf.read(), speechOf(of), shelf.saved),
  };
}

test('an opened dialogue has its takes again; other words lack one until they are the old ones again', async () => {
  const [a, b] = [line('a'), line('b')];
  for (const each of [a, b]) await persistDialogueTake(target, each, takeOf(each));
  const { view, shelf, settled } = await opened(shelfInput(draft(a, b, line('c'))));
  assert.deepEqual(view(draft(a, b, line('c'))).missing, ['c']);
  const changed = draft(line('a', 'A'), b);
  shelf.follow(speechOf(changed));
  await settled();
  const now = view(changed);
  assert.deepEqual(now.missing, ['a']);
  // The sound of the old words is still there to be shown, although it no longer counts as the
  // take of the line.
  assert.equal(now.displayed(changed.lines[0]!)!.key, takeOf(a).key);
  shelf.put('a', takeOf(changed.lines[0]!));
  assert.deepEqual(view(changed).missing, []);
  // Storing a take for the new words didn't push out the one for the old: with the old words back,
  // nothing is missing.
  assert.deepEqual(view(draft(a, b)).missing, []);
  // Nobody speaks again what is only out of reach.
  for (const asset of Object.values(assets)) asset.available = false;
  // A new shelf finds both assets but can't reach them, so the lines are listed as unavailable and
  // not as missing.
  const lost = (await opened(shelfInput(draft(a, b)))).view(draft(a, b));
  assert.deepEqual([lost.missing, lost.unavailable], [[], ['a', 'b']]);
});

/**
 * Writes for the first time, with no base and no basis, into a node that isn't a group yet. The
 * last argument can override each of these.
 */
const written = (of: AudioDialogueDraft, takes: [string, DialogueTake][], more = {}) =>
  writeDialogueGroup(target, {
    draft: of,
    base: undefined,
    groupBasis: undefined,
    takes: new Map(takes),
    unavailable: [],
    isFinished: true,
    operationId: 'o',
    ...more,
  });

test('a finished dialogue is a group with a clip for each line, and opens as it was', async () => {
  const picture = { ...node('talk'), id: 'film', type: 'text', data: { title: '', text: '' } };
  const link = { id: 'e', sourceNodeId: 'talk', sourcePortId: 'out_audio', targetNodeId: 'film' };
  project.document = { ...project.document, nodes: [...project.document.nodes, picture], edges: [link] };
  // The third line has the id of the text node above. Clips usually take the id of their line, so
  // this one needs a new id, or it would replace that node.
  const whole = { ...draft(line('a'), line('b'), line('film')), monitorText: 'Night.' };
  const { groupId, basis, document } = await written(whole, [['a', takeOf(whole.lines[0]!)]]);
  // The group keeps the id of the node it replaces, so the link still has both its ends.
  assert.deepEqual([groupId, document.edges.length], ['talk', 1]);
  const context = buildGroupDubbingContext(node('talk'), project.document.nodes);
  assert.deepEqual([context.draft, context.basis], [whole, basis]);
  // Lines b and film have clips too, but with an empty key, so they aren't among the saved ones.
  assert.deepEqual(
    context.savedClips.map(({ lineId, key }) => [lineId, key]),
    [['a', takeOf(whole.lines[0]!).key]],
  );
  assert.equal(context.monitor!.data.text, 'Night.');
  assert.deepEqual([...context.clips.keys()], ['a', 'b', 'film']);
  assert.notEqual(context.clips.get('film')!.id, 'film');

  // The model can't be asked: what was not touched is still there, and stays when the group is written again.
  const group = { ...target, isGroup: true };
  const { savedClips } = context;
  // Without a catalog there is nothing to derive the keys from; the take of the first line has to
  // come from the saved clips.
  const { shelf } = await opened(
    shelfInput(whole, { target: group, savedClips, catalog: undefined, voices: [] }),
  );
  const speech = { draft: whole, catalog: undefined, voices: [] };
  const takes = lineTakes(shelf.read(), speech, shelf.saved);
  assert.equal(takes.current(whole.lines[0]!)!.sourceAssetId, savedClips[0]!.assetId);
  const shorter = { ...whole, lines: whole.lines.slice(0, 2) };
  // No takes are given, so the clip of the first line can survive only by being left as it is.
  const request = {
    draft: shorter,
    base: whole,
    takes: new Map(),
    unavailable: [],
    isFinished: true,
    operationId: 'o',
  };
  const second = await writeDialogueGroup(group, { ...request, groupBasis: basis });
  const after = buildGroupDubbingContext(node('talk'), second.document.nodes);
  assert.deepEqual([after.draft, after.savedClips], [shorter, savedClips]);
  // One node fewer: the clip of the line that was dropped.
  assert.equal(second.document.nodes.length, document.nodes.length - 1);
  // The second write changed the group, so the basis from before it is out of date.
  await assert.rejects(writeDialogueGroup(group, { ...request, groupBasis: basis }), /画布分组已变化/);

  const unconfirmed = { drafts: [], bases: [] };
  // Both writes below share the same unconfirmed object and the same basis. The first changes the
  // group and loses its answer; what it noted lets the second take that change for its own and not
  // for that of another window.
  const own = { ...request, groupBasis: second.basis, unconfirmed };
  lostAnswers = 1;
  await assert.rejects(
    writeDialogueGroup(group, { ...own, draft: draft(line('a', 'A')) }),
    /connection lost/,
  );
  const third = await writeDialogueGroup(group, { ...own, draft: draft(line('a', 'B')) });
  assert.equal(buildGroupDubbingContext(node('talk'), third.document.nodes).draft.lines[0]!.text, 'B');
});

test('the whole dialogue is one sound too, which follows its lines and is made once', async () => {
  const film = { ...node('talk'), id: 'film', type: 'text', data: { title: '', text: '' } };
  const link = { id: 'e', sourceNodeId: 'talk', targetNodeId: 'film' };
  project.document = { ...project.document, nodes: [...project.document.nodes, film], edges: [link] };
  const lines = [line('a'), line('b')];
  const takes = lines.map((each): [string, DialogueTake] => [each.id, takeOf(each)]);
  const group = { ...target, isGroup: true };
  const contextOf = () => buildGroupDubbingContext(node('talk'), project.document.nodes);
  // Finds the node by its receipt, be that the mark that a sound is awaited or the finished one.
  const whole = () => project.document.nodes.find(({ data }) => data.audioDialogueMix)!;
  const startsOf = () =>
    (whole().data.audioDialogueMix as AudioDialogueMixReceipt).takes.map((each) => each.start);

  const first = await written(draft(...lines), takes);
  // The lines are written first: the node of the whole sound stands in the group without an asset
  // until addWhole is called.
  assert.deepEqual([whole().parentId, whole().assetId, contextOf().isWhole], ['talk', undefined, false]);
  // The link that started at the node now starts at the whole sound and not at the group.
  assert.equal(project.document.edges[0]!.sourceNodeId, whole().id);
  await first.addWhole!();
  // The starts are in samples: the first take has 240 and no pause after it, so the second begins
  // at 240.
  assert.deepEqual([startsOf(), contextOf().isWhole], [[0, 240], true]);

  const again = { base: draft(...lines), groupBasis: contextOf().basis, operationId: 'o' };
  const rewrite = (of: AudioDialogueDraft) =>
    writeDialogueGroup(group, {
      draft: of,
      takes: new Map(takes),
      unavailable: [],
      isFinished: true,
      ...again,
    });
  // A colour can't be heard.
  const stored = Object.keys(assets).length;
  const coloured = await rewrite(draft({ ...lines[0]!, color: '#aabbcc' }, lines[1]!));
  assert.deepEqual([coloured.addWhole, contextOf().isWhole], [undefined, true]);
  assert.equal(Object.keys(assets).length, stored);

  // The coloured write moved the basis. rewrite spreads this object when it is called, so it picks
  // up the new one.
  again.groupBasis = coloured.basis;
  const { id } = whole();
  // A pause of 100 ms is 2,400 samples, so the second line begins at 240 + 2,400 = 2,640. The node
  // keeps its id, and with it its links.
  await (await rewrite(draft({ ...lines[0]!, pauseMs: 100 }, lines[1]!))).addWhole!();
  assert.deepEqual([whole().id, startsOf()], [id, [0, 2640]]);
  // Taken out of its group, it holds all that its lines need.
  const mix = whole().data.audioDialogueMix as AudioDialogueMixReceipt;
  const found = await readDialogueMixTakes(target, whole().assetId!, mix);
  assert.deepEqual([...found.keys()], ['a', 'b']);
  // The first 44 bytes of the wave file are its header; the take holds the samples alone.
  assert.deepEqual(found.get('b')!.pcm, new Uint8Array(await takeOf(lines[1]!).blob.slice(44).arrayBuffer()));
});

test('lines that are too long for one sound come to the canvas, and it is told', async () => {
  // 130 seconds for each line, 260 together.
  const long = drawingSoundWave(new Float32Array(24_000 * 130));
  const lines = [line('a'), line('b')];
  const takes = lines.map((each): [string, DialogueTake] => {
    const take = { ...takeOf(each), blob: new Blob([long], { type: 'audio/wav' }), durationMs: 130_000 };
    return [each.id, take];
  });
  // The write itself succeeds and hands the problem back, so the clips are on the canvas before
  // anybody is told.
  const { problem, addWhole } = await written(draft(...lines), takes);
  assert.match(messageOf(problem), /配音成品过长/);
  assert.equal(addWhole, undefined);
  const { savedClips, isWhole } = buildGroupDubbingContext(node('talk'), project.document.nodes);
  // The group counts as whole although no whole sound was made.
  assert.deepEqual([savedClips.length, isWhole], [2, true]);
});

test('a sound that the node had before its dialogue stays, with those who use it', async () => {
  assets['asset:old'] = { assetId: 'asset:old', kind: 'audio' };
  change('talk', { data: { status: 'ready', duration: 1, assetId: 'asset:old', audioUrl: 'file:///old' } });
  const film = { ...node('talk'), id: 'film', type: 'text', data: { title: '', text: '' } };
  const link = { id: 'e', sourceNodeId: 'talk', targetNodeId: 'film' };
  project.document = { ...project.document, nodes: [...project.document.nodes, film], edges: [link] };
  // Without the asset that the node has now, the write would be refused as one for a changed node.
  const own = { ...target, expectedAssetId: 'asset:old' };
  const request = { draft: draft(line('a')), base: undefined, groupBasis: undefined, takes: new Map() };
  const { document } = await writeDialogueGroup(own, {
    ...request,
    unavailable: [],
    isFinished: true,
    operationId: 'o',
  });
  // The old sound moved into the group under a new id, and the link followed it there; the id talk
  // belongs to the group now.
  const source = document.nodes.find(({ id }) => id === document.edges[0]!.sourceNodeId)!;
  assert.deepEqual([source.data.assetId, source.parentId], ['asset:old', 'talk']);
});

test('the tags of a node outlast that it becomes a dialogue, and those of a clip that it is spoken anew', async () => {
  const canvasTags = [{ name: '定稿', kind: 'keyword', color: 'ivory' }];
  const tag = (id: string) => change(id, { data: { ...node(id).data, canvasTags } });
  tag('talk');
  const base = draft(line('a'));
  await written(base, [['a', takeOf(line('a'))]]);
  assert.deepEqual(node('talk').data.canvasTags, canvasTags);

  // No other node had the id a, so the clip took it from its line.
  tag('a');
  const { assetId } = node('a');
  const { basis } = buildGroupDubbingContext(node('talk'), project.document.nodes);
  // Other words and other samples bring another asset, so the data of the clip is built anew, and
  // the tags have to be carried over on purpose.
  await writeDialogueGroup(
    { ...target, isGroup: true },
    {
      draft: draft(line('a', 'A')),
      base,
      groupBasis: basis,
      unavailable: [],
      isFinished: true,
      takes: new Map([['a', takeOf(line('a', 'A'), 0.2)]]),
      operationId: 'o',
    },
  );
  assert.notEqual(node('a').assetId, assetId);
  assert.deepEqual(node('a').data.canvasTags, canvasTags);
});

test('each line of a dialogue that others may have written says so', async () => {
  change('talk', { data: { ...node('talk').data, ofOthers: true } });
  await written(draft(line('a')), [['a', takeOf(line('a'))]]);
  // The mark on the node reaches the group and is copied to its members.
  assert.deepEqual([node('talk').data.ofOthers, node('a').data.ofOthers], [true, true]);
});

test('a repaired recording that could not be stored at once is stored later, and its line names it', async () => {
  const recorded = { ...line('a', ''), audioAssetId: 'asset:recorded' };
  const { key: _, ...sound } = takeOf(line('a'));
  const input = shelfInput(draft(recorded));
  const shelf = createTakeShelf(input);
  // With no sourceAssetId the take counts as left to store, and replacesAssetId matches the
  // recording that the line names. Both are needed for the saver to put the new id into the line.
  shelf.put('a', { ...sound, key: 'recorded', replacesAssetId: 'asset:recorded' });
  // Built anew at each call, so the saver sees what was put on the shelf meanwhile.
  const saver = createDraftSaver(() => ({
    ...input,
    takes: { ...lineTakes(shelf.read(), input, shelf.saved), put: shelf.put },
    storedDraft: undefined,
    groupBasis: undefined,
    isWhole: false,
    isBusy: false,
    isDisabled: false,
    onSaved() {},
  }));
  saver.markChanged();
  saver.drawn();
  await saver.flush();
  const [stored] = Object.keys(assets);
  const { lines } = node('talk').data.audioDialogueDraft as AudioDialogueDraft;
  assert.deepEqual(lines[0]!.audioAssetId, stored);
  // The shelf has the stored take too, so the next save finds nothing left to store.
  assert.equal(shelf.read().takes.get('a')!.sourceAssetId, stored);
});

test('a saver keeps every edit, and tells of one that was made elsewhere', async () => {
  const takes = {
    ...lineTakes(createTakeShelf(shelfInput(draft())).read(), speechOf(draft()), {
      draft: draft(),
      keys: new Map(),
    }),
    put() {},
  };
  // Replaced as a whole by the tests; the saver asks for it afresh each time.
  let input: DialogueSaverInput = {
    target,
    draft: draft(),
    storedDraft: undefined,
    groupBasis: undefined,
    isWhole: false,
    takes,
    isBusy: false,
    isDisabled: false,
    onSaved() {},
  };
  const saver = createDraftSaver(() => input);
  let shown = input.draft;
  // The change is counted at once, but the draft follows with a timer. In between, a save has to
  // wait for the page, or it would store the old words and count the edit as saved.
  const edit = (text: string) => {
    saver.markChanged();
    shown = draft(line('a', text));
    // The page is drawn a moment later.
    setTimeout(() => {
      input = { ...input, draft: shown };
      saver.drawn();
    });
  };
  edit('one');
  const first = saver.flush();
  // Comes while the first flush still waits for the page. Both timers hand over the latest text,
  // so one write may cover both edits.
  edit('two');
  await first;
  await saver.flush();
  assert.equal(saver.isDirty(), false);
  assert.deepEqual(node('talk').data.audioDialogueDraft, draft(line('a', 'two')));

  // The server ends after it wrote, and before it says so: what was written stays this window's own.
  lostAnswers = 1;
  edit('two, and');
  await assert.rejects(saver.flush(), /connection lost/);
  edit('two, and more');
  // Read before the timer of the last edit has run, so the text still lacks "more". The saved text
  // is the last one whose write was confirmed.
  const { draft: typed, savedText, isDirty } = saver.script.getState();
  // The base is still "two" while the project has "two, and". The write goes through because the
  // unanswered one was remembered.
  await saver.flush();
  assert.deepEqual(node('talk').data.audioDialogueDraft, draft(line('a', 'two, and more')));
  // Until then it was a text like others that are being written.
  assert.deepEqual([JSON.parse(typed), isDirty], [draft(line('a', 'two, and')), true]);
  assert.deepEqual(JSON.parse(savedText), draft(line('a', 'two')));
  assert.equal(saver.script.getState().isDirty, false);

  // A line was spoken, and is stored.
  saver.markChanged();
  saver.drawn();
  // The draft is the stored one and no take is left over, so the change is settled without a
  // write.
  saver.rested();
  assert.equal(saver.isDirty(), false);

  const other = draft(line('a', 'other window'));
  change('talk', { data: { ...node('talk').data, audioDialogueDraft: other } });
  input = { ...input, storedDraft: other };
  // The other script is not on the screen, so it doesn't become the base; the next save must be
  // refused and not overwrite it.
  saver.drawn();
  edit('three');
  await assert.rejects(saver.flush(), /已在别处修改/);
  // A refused save leaves the edit counted as unsaved, so a window that closes still waits for it.
  assert.equal(saver.isDirty(), true);
  assert.deepEqual(node('talk').data.audioDialogueDraft, other);
});
