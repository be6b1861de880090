/*
 * Pins down how a group of canvas nodes is read as a dialogue: by position when it holds no
 * readable script, and by its stored script when it does. The small builders put nodes into one
 * group, so each case spells out just the positions and data that matter to it. The first tests
 * look at arranged groups and at what is refused, the last one at a stored script, its clips and
 * the hash that tells whether its content changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { newDialogueDraft, newLine } from '../draft/script-edits.ts';
import { buildGroupDubbingContext, dialogueDraftFromGroup } from './dialogue-group.ts';

/**
 * The position is given as a short pair, and anything else of a node can be overridden through the
 * rest.
 */
type Given = Partial<Omit<CanvasNode, 'position'>> & { at: [x: number, y: number] };
const node = (id: string, type: string, { at: [x, y], data = {}, ...more }: Given): CanvasNode => ({
  id,
  type,
  position: { x, y },
  size: { width: 300, height: 160 },
  parentId: 'g',
  data,
  ...more,
});
/**
 * The duration is in seconds, as a node's data holds it, while the lines count in milliseconds.
 */
const sound = (id: string, at: [x: number, y: number], duration = 1, data = {}) =>
  node(id, 'audio', { at, assetId: `asset:${id}`, data: { duration, ...data } });
/**
 * The group itself must not lie in 'g', or it would be counted among its own children.
 */
const group = node('g', 'group', { at: [0, 0], parentId: undefined });

test('what stands further right is heard later, what stands lower on another track', () => {
  const nodes = [
    node('script', 'text', { at: [0, 0], data: { text: '第一场' } }),
    sound('b', [20, 300], 2, { text: '念白' }),
    sound('a', [0, 100], 1, { title: '雨声' }),
    sound('c', [100, 600]),
    sound('d', [120, 110]),
    sound('elsewhere', [0, 0], 1, {}),
    node('link', 'audio', { at: [0, 0], data: { audioUrl: 'https://example.com/a.mp3', text: '外链' } }),
  ].map((each) => (each.id === 'elsewhere' ? { ...each, parentId: 'other' } : each));
  // Four clips remain of seven nodes: the script is the monitor, one sound lies in another group,
  // and the link has a URL but no asset.
  const { draft, monitor, clips } = dialogueDraftFromGroup(group, nodes);
  assert.deepEqual([monitor?.id, draft.monitorText, clips.size], ['script', '第一场', 4]);
  assert.deepEqual(
    draft.tracks?.map(({ id, label }) => [id, label]),
    [
      ['track-1', '配音轨 1'],
      ['track-2', '配音轨 2'],
      ['track-3', '配音轨 3'],
    ],
  );
  // The second column begins at x = 100, which alone would give 500 ms. But 'd' shares track 1
  // with 'a', which sounds until 1000, and 'c' stands in the same column, so both wait until then.
  assert.deepEqual(
    draft.lines.map(({ id, trackId, startMs, provisionalMs, text, audioAssetHasScript }) => [
      id,
      trackId,
      startMs,
      provisionalMs,
      text,
      audioAssetHasScript,
    ]),
    [
      ['a', 'track-1', 0, 1000, '雨声', undefined],
      ['b', 'track-2', 0, 2000, '念白', true],
      ['c', 'track-3', 1000, 1000, '项目音频', undefined],
      ['d', 'track-1', 1000, 1000, '项目音频', undefined],
    ],
  );
});

test('a group that no dialogue can hold is refused', () => {
  // 120,100 pixels at 5 ms each make 600,500 ms, beyond the longest time.
  const far = [sound('a', [0, 0]), sound('b', [120_100, 0])];
  assert.throws(() => dialogueDraftFromGroup(group, far), /超出多人配音支持的时间范围/);
  // These lie 150 ms apart and the last begins at 12,000 ms, so it is their number that is refused
  // and not their time.
  const many = Array.from({ length: 81 }, (_, at) => sound(`s${at}`, [30 * at, 0], 0.1));
  assert.throws(() => dialogueDraftFromGroup(group, many), /超出多人配音支持的剧本、素材或轨道范围/);
});

test('a group whose script was written wrong opens with what lies in it', () => {
  // An empty object is no valid line, so the positions decide and no clip counts as saved.
  const broken = { ...group, data: { audioDialogueDraft: { modelId: 'm', lines: [{}] } } };
  const { draft, savedClips } = buildGroupDubbingContext(broken, [sound('a', [0, 0])]);
  assert.deepEqual([draft.lines.map(({ id }) => id), savedClips], [['a'], []]);
});

test('a finished dialogue opens as it was written, and tells whether anybody changed it since', () => {
  const draft = {
    ...newDialogueDraft('local:voice'),
    lines: [
      newLine({ id: 'a', text: '你好。' }),
      newLine({ id: 'gone', text: '删掉的' }),
      newLine({ id: 'blank' }),
      newLine({ id: 'own', text: '录音', audioAssetId: 'asset:own' }),
    ],
  };
  const dubbing = { ...group, data: { title: '多人配音', audioDialogueDraft: draft } };
  const clip = (id: string, lineId: string) =>
    sound(id, [0, 0], 1, { audioDialogueTake: { lineId, key: 'k' } });
  const monitor = node('m', 'text', { at: [0, 0], meta: { audioDialogueMonitor: true }, data: { text: '' } });
  const nodes = [clip('clip-a', 'a'), clip('own', 'own'), monitor];
  const opened = buildGroupDubbingContext(dubbing, nodes);
  // 'gone' has words but no clip and is dropped, while 'blank' had nothing to lose and stays. The
  // clip of 'own' has the id of its line, so its words are marked as the script of that sound.
  assert.deepEqual(
    opened.draft.lines.map(({ id, audioAssetHasScript }) => [id, audioAssetHasScript]),
    [
      ['a', undefined],
      ['blank', undefined],
      ['own', true],
    ],
  );
  assert.equal(opened.monitor, monitor);
  assert.deepEqual(opened.savedClips[0], { lineId: 'a', assetId: 'asset:clip-a', key: 'k' });

  // A copy on the canvas takes no line from its original, to which others are linked.
  const { clips } = dialogueDraftFromGroup(dubbing, [...nodes, clip('copy-a', 'a'), clip('copy-own', 'own')]);
  assert.deepEqual([clips.get('a')!.id, clips.get('own')!.id], ['clip-a', 'own']);
  // The original wins even where its copy comes first.
  assert.equal(
    dialogueDraftFromGroup(dubbing, [clip('copy', 'own'), clip('own', 'own')]).clips.get('own')!.id,
    'own',
  );

  assert.match(opened.basis, /^[0-9a-f]{64}$/);
  const basisWith = (changed: CanvasNode[]) => buildGroupDubbingContext(dubbing, changed).basis;
  // Neither order nor position may count, as both change without a word being touched.
  const moved = nodes.toReversed().map((each) => ({ ...each, position: { x: 9, y: 9 } }));
  assert.equal(basisWith(moved), opened.basis);
  assert.notEqual(
    basisWith([{ ...clip('clip-a', 'a'), assetId: 'asset:other' }, ...nodes.slice(1)]),
    opened.basis,
  );
  // Without the monitor the content is another one, though the clips are the same.
  assert.notEqual(basisWith(nodes.slice(0, 2)), opened.basis);
});
