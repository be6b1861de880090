import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { resolveConnectedInputSources } from '../links/connected-inputs.ts';
import { validateCanvasDocument } from '../validity/canvas-validation.ts';
import { parseShotScript } from './shot-marks.ts';
import { shotScriptOf, splitScriptIntoClips } from './shot-script.ts';

const script = (text: string, more = {}) => ({
  id: 's',
  type: 'text',
  position: { x: 100, y: 0 },
  size: { width: 350, height: 300 },
  data: { title: 'Script', text, ...more },
});
const canvas = (...nodes: unknown[]) =>
  ({ version: 1, title: '', nodes, edges: [] }) as unknown as CanvasDocument;
const times = (document: CanvasDocument) =>
  document.nodes.filter(({ type }) => type === 'clip').map(({ data }) => [data.startTime, data.endTime]);

test('shots with and without times become linked clips one after the other', () => {
  const before = canvas(script('Intro\n【镜头 1 00:00-00:05】Dawn\nfog\n【镜头2】 Noon'));
  const after = splitScriptIntoClips(before, 's');
  assert.deepEqual(times(after), [
    [0, 5],
    [5, 10],
  ]);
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

test('clips cover neither each other nor what stands there already', () => {
  const other = { ...script('x'), id: 'o', position: { x: 500, y: 0 } };
  const { nodes } = splitScriptIntoClips(canvas(script('【镜头1】a【镜头2】b'), other), 's');
  const [, , first, second] = nodes;
  assert.ok(first!.position.x >= 850 && second!.position.x >= first!.position.x + 350);
});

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
    assert.equal(shotScriptOf(script(text) as never), shots.length > 1 ? text : '');
  }
});

test('shots stand in rows, and none is made from the whole script', () => {
  const text = Array.from({ length: 36 }, (_, at) => `the ${at}. shot`).join('\n\n');
  const after = splitScriptIntoClips(canvas(script(text)), 's');
  const clips = after.nodes.slice(1);
  assert.equal(times(after).at(-1)?.[1], 180);
  const [right, lowest] = (['x', 'y'] as const).map((axis) =>
    Math.max(...clips.map(({ position }) => position[axis])),
  );
  assert.ok(right! < 4000 && lowest! < 3000, `${right} ${lowest}`);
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
  let made = change(first, wakes!.id, { assetId: 'film', duration: 5.04 });
  made = change(made, walks!.id, { prompt: 'the fox runs' });
  assert.equal(splitScriptIntoClips(made, 's'), made);

  const text = 'a red fox wakes up\n\na bird sings\n\nthe fox walks back home\n\nit rains all night';
  const again = splitScriptIntoClips(change(made, 's', { text }), 's');
  const inOrder = again.nodes
    .filter(({ type }) => type === 'clip')
    .toSorted((one, other) => Number(one.data.startTime) - Number(other.data.startTime));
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
