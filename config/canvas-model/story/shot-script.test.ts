/*
 * Checks how a written script is parsed into shots and how those shots become clip nodes on a
 * canvas. The tests build a small document around one text node, cut it, and look at times,
 * places, titles and links of what comes back. Two of them cut the result a second time after
 * edits by hand or a corrected script, so there the clips of the first cut are the input of the
 * next. A cut with nothing new must give back the very same object, which strict equality checks
 * by identity.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { rectsOverlap } from '../geometry/derived-placement.ts';
import { resolveConnectedInputSources } from '../links/connected-inputs.ts';
import { validateCanvasDocument } from '../validity/canvas-validation.ts';
import { parseShotScript } from './shot-marks.ts';
import { shotScriptOf, splitScriptIntoClips } from './shot-script.ts';
import { applyStoryTimelineEdits } from './story-timeline-edits.ts';

/**
 * Its right edge is at 450, so with the gap of 80 the first clip beside it lands at x 530. Tests
 * rely on the id 's' to cut it and to replace it.
 */
const script = (text: string, more = {}) => ({
  id: 's',
  type: 'text',
  position: { x: 100, y: 0 },
  size: { width: 350, height: 300 },
  data: { title: 'Script', text, ...more },
});
/**
 * The cast lets tests pass nodes that lack fields the type asks for.
 */
const canvas = (...nodes: unknown[]) =>
  ({ version: 1, title: '', nodes, edges: [] }) as unknown as CanvasDocument;
/**
 * Follows the order of the nodes, not of time. Both agree after a first cut, since new clips are
 * appended shot by shot; after a second cut they may not, so later tests sort by startTime.
 */
const times = (document: CanvasDocument) =>
  document.nodes.filter(({ type }) => type === 'clip').map(({ data }) => [data.startTime, data.endTime]);

test('shots with and without times become linked clips one after the other', () => {
  const before = canvas(script('Intro\n【镜头 1 00:00-00:05】Dawn\nfog\n【镜头2】 Noon'));
  const after = splitScriptIntoClips(before, 's');
  assert.deepEqual(times(after), [
    [0, 5],
    [5, 10],
  ]);
  // The title takes only the first line of a shot, so "fog" is left out. The second clip is one
  // grid step further: 530 + 430 = 960.
  assert.deepEqual(
    after.nodes.slice(1).map(({ data, position }) => [data.clipTitle, position.x]),
    [
      ['镜头 1: Dawn', 530],
      ['镜头 2: Noon', 960],
    ],
  );
  assert.equal(after.edges.length, 2);
  assert.deepEqual(validateCanvasDocument(after).errors, []);
});

test('a script of somebody else is still known as such once it is cut into shots', () => {
  const text = '【镜头 1】Dawn\n【镜头 2】Noon';
  const marks = (more: object) => {
    const { nodes } = splitScriptIntoClips(canvas(script(text, more)), 's');
    return nodes.slice(1).map(({ data }) => data.ofOthers);
  };
  assert.deepEqual(marks({}), [undefined, undefined]);
  assert.deepEqual(marks({ provenance: { source: 'browser-extension' } }), [true, true]);
});

// The other node spans x 500 to 850, right where the first clip would go at 530, so the grid has
// to find another place.
test('clips cover neither each other nor what stands there already', () => {
  const other = { ...script('x'), id: 'o', position: { x: 500, y: 0 } };
  const { nodes } = splitScriptIntoClips(canvas(script('【镜头1】a【镜头2】b'), other), 's');
  const rects = nodes.map(({ position, size }) => ({ ...position, w: size!.width, h: size!.height }));
  const isCovered = rects.some((one) => rects.some((two) => one !== two && rectsOverlap(one, two)));
  assert.equal(isCovered, false);
});

// 十二 counts as 10 + 2 = 12. "Scene 2" ends the shot before it without becoming one, and a lone "#
// Film" is a title. In the last case 雨 directly follows 第一场, so that is no mark but plain words.
test('a script is read by its marks, its headings or its blank lines', () => {
  const cases: [text: string, ...shots: [number, string][]][] = [
    ['one\n\n two\n \nthree', [1, 'one'], [2, 'two'], [3, 'three']],
    ['# Film\n\n镜头一：黎明\n安娜：早\n\n镜头十二 (00:05-00:10)：正午', [1, '黎明\n安娜：早'], [12, '正午']],
    ['Scene 1: Dock\nShot 1: fog\nScene 2: House\nShot 2 - a cat', [1, 'fog'], [2, 'a cat']],
    ['# Film\n## Dawn\nfog\n\nmore\n## Noon\nsun', [1, 'Dawn\nfog\n\nmore'], [2, 'Noon\nsun']],
    ['第一场雨下了很久。', [1, '第一场雨下了很久。']],
  ];
  for (const [text, ...shots] of cases) {
    const found = parseShotScript(text).map((shot) => [shot.index, shot.text]);
    assert.deepEqual(found, shots);
    // A text node counts as a script only with a shot mark or more than one part, so the single
    // sentence yields an empty text.
    assert.equal(shotScriptOf(script(text) as never), shots.length > 1 ? text : '');
  }
});

// A length without brackets counts only before a colon, comma, dash or the end of the line. "10
// seconds later" therefore stays among the words.
test('a shot lasts as long as its script says, in whichever way, and its words are only what one sees', () => {
  const cases: [text: string, ...shots: [string, number | undefined][]][] = [
    ['Shot 1 (10 s): a fox\nShot 2: rain (2.5 sec).\nAnna: hi', ['a fox', 10], ['rain.\nAnna: hi', 2.5]],
    ['镜头1（4秒）：黎明\n镜头2 约6秒：正午\n镜头3：夜（5 s）', ['黎明', 4], ['正午', 6], ['夜', 5]],
    ['【镜头1 4秒】a【镜头2】（3秒）b', ['a', 4], ['b', 3]],
    ['a fox runs (8 seconds)\n\nit rains', ['a fox runs', 8], ['it rains', undefined]],
    [
      'Shot 1: 10 seconds later\nShot 2 10 s after that',
      ['10 seconds later', undefined],
      ['10 s after that', undefined],
    ],
  ];
  for (const [text, ...shots] of cases) {
    assert.deepEqual(
      parseShotScript(text).map((shot) => [shot.text, shot.seconds]),
      shots,
    );
  }
  const split = splitScriptIntoClips(canvas(script(cases[0]![0])), 's');
  assert.deepEqual(times(split), [
    [0, 10],
    [10, 12.5],
  ]);
});

// 36 shots without times last 5 seconds each, which makes 180. In a single row they would reach
// past x 15000, so the bounds prove that rows are used.
test('shots stand in rows, and none is made from the whole script', () => {
  const text = Array.from({ length: 36 }, (_, at) => `the ${at}. shot`).join('\n\n');
  const after = splitScriptIntoClips(canvas(script(text)), 's');
  const clips = after.nodes.slice(1);
  assert.equal(times(after).at(-1)?.[1], 180);
  const [right, lowest] = (['x', 'y'] as const).map((axis) =>
    Math.max(...clips.map(({ position }) => position[axis])),
  );
  assert.ok(right! < 4000 && lowest! < 3000, `${right} ${lowest}`);
  // The link must hand the clip no input even where an edge carries no purpose.
  const asBefore = after.edges.map(({ purpose: _, ...edge }) => edge);
  for (const edges of [after.edges, asBefore]) {
    assert.deepEqual(resolveConnectedInputSources({ ...after, edges }, clips[0]!.id), []);
  }
});

test('cut again after a correction, shots keep their films and the words of their user', () => {
  const change = (document: CanvasDocument, id: string, data: object) => ({
    ...document,
    nodes: document.nodes.map((node) =>
      node.id === id ? { ...node, data: { ...node.data, ...data } } : node,
    ),
  });
  const first = splitScriptIntoClips(
    canvas(script('a fox wakes up\n\nthe fox walks home\n\nit rains all night')),
    's',
  );
  const [, wakes, walks, rains] = first.nodes;
  // The film is slightly longer than its slot, but endTime still says 5 and goes before duration,
  // so the next cut changes nothing.
  let made = change(first, wakes!.id, { assetId: 'film', duration: 5.04 });
  made = change(made, walks!.id, { prompt: 'the fox runs' });
  assert.equal(splitScriptIntoClips(made, 's'), made);

  // The first two versions share 13 letter pairs out of 13 and 17: 2 * 13 / 30 is about 0.87,
  // above the 0.5 needed to keep the clip.
  const text = 'a red fox wakes up\n\na bird sings\n\nthe fox walks back home\n\nit rains all night';
  const again = splitScriptIntoClips(change(made, 's', { text }), 's');
  const inOrder = again.nodes
    .filter(({ type }) => type === 'clip')
    .toSorted((one, other) => Number(one.data.startTime) - Number(other.data.startTime));
  // The id of the new clip is made at run time, so it is compared as true; the others must keep
  // theirs.
  assert.deepEqual(
    inOrder.map(({ id, data }) => [id === inOrder[1]!.id || id, data.prompt, data.clipTitle]),
    [
      [wakes!.id, 'a red fox wakes up', '镜头 1: a red fox wakes up'],
      [true, 'a bird sings', '镜头 2: a bird sings'],
      [walks!.id, 'the fox runs', '镜头 3: the fox walks back home'],
      [rains!.id, 'it rains all night', '镜头 4: it rains all night'],
    ],
  );
  assert.equal(inOrder[0]!.data.assetId, 'film');
  assert.deepEqual(validateCanvasDocument(again).errors, []);
});

test('cut again, shots keep the order and the lengths that somebody gave them, and none that was joined is ordered', () => {
  const text = (...lines: string[]) => lines.map((line, at) => `Shot ${at + 1}: ${line}`).join('\n');
  const lines = ['a fox (4 s)', 'rain on the sea', 'the moon (6 s)', 'a door opens'];
  const first = splitScriptIntoClips(canvas(script(text(...lines))), 's');
  const [, fox, rain, moon, door] = first.nodes;
  const edits = [
    { kind: 'reorder', shotIds: [moon!.id, fox!.id, rain!.id, door!.id] },
    { kind: 'update', shotId: fox!.id, durationSec: 9 },
  ];
  // The fox keeps its 9 seconds in the next cut, because the script still says the 4 that the clip
  // remembers in shotSeconds.
  const edited = applyStoryTimelineEdits(first, 'canvas', edits);
  assert.equal(splitScriptIntoClips(edited, 's'), edited);

  // The door is opened in the rain now, and a bird is new.
  const nodes = edited.nodes.map((node) =>
    node.id === 's'
      ? script(text('a fox (4 s)', 'a bird', 'rain on the sea, a door opens', 'the moon (7 s)'))
      : node,
  );
  const again = splitScriptIntoClips({ ...edited, nodes } as CanvasDocument, 's');
  const inOrder = again.nodes
    .filter(({ type }) => type === 'clip')
    .toSorted((one, other) => Number(one.data.startTime) - Number(other.data.startTime));
  // The moon takes its new 7 seconds, the fox its chosen 9, the bird the default 5: starts at 0,
  // 7, 16 and 21. The bird follows the fox as in the script, and the untouched door clip is
  // dropped.
  assert.deepEqual(
    inOrder.map(({ data }) => [data.prompt, data.startTime]),
    [
      ['the moon', 0],
      ['a fox', 7],
      ['a bird', 16],
      ['rain on the sea, a door opens', 21],
    ],
  );
  assert.deepEqual(validateCanvasDocument(again).errors, []);

  // Removes the bird's clip and writes its words into the fox's prompt. Since that prompt now
  // differs from its scripted text and contains "a bird", no new clip may be made.
  const joined = again.nodes
    .filter(({ data }) => data.prompt !== 'a bird')
    .map((node) =>
      node.id === fox!.id ? { ...node, data: { ...node.data, prompt: 'a fox, then a bird' } } : node,
    );
  const byHand = { ...again, nodes: joined };
  const last = splitScriptIntoClips(byHand, 's');
  assert.equal(last.nodes.length, byHand.nodes.length, 'the bird is in the shot of the fox');
});

// Guards the patterns against backtracking over long runs of blanks. All eight texts together get
// five seconds.
test('endless lines and blanks, as a copied page may bring them, hold up nobody', () => {
  const count = 200_000;
  const texts = ['\n', 'a\n', ' ', '\t'].flatMap((part) => [part.repeat(count), `a${part.repeat(count)}b`]);
  const began = performance.now();
  for (const text of texts) assert.ok(parseShotScript(text).length <= 2);
  assert.ok(performance.now() - began < 5000);
});
