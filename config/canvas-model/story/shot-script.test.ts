import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { validateCanvasDocument } from '../validity/canvas-validation.ts';
import { parseShotScript, splitScriptIntoClips } from './shot-script.ts';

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
      ['镜头 2: Noon', 530],
    ],
  );
  assert.equal(after.edges.length, 2);
  assert.deepEqual(validateCanvasDocument(after).errors, []);
});

test('clips cover neither each other nor what stands there already', () => {
  const other = { ...script('x'), id: 'o', position: { x: 500, y: 0 } };
  const { nodes } = splitScriptIntoClips(canvas(script('【镜头1】a【镜头2】b'), other), 's');
  const [, , first, second] = nodes;
  assert.ok(first!.position.x >= 850 && second!.position.x === first!.position.x);
  assert.ok(second!.position.y >= first!.position.y + 600);
});

test('a script without headers is cut at blank lines, and any other text stays whole', () => {
  const text = 'one\n\n two\n \nthree';
  assert.deepEqual(
    parseShotScript(text).map((shot) => shot.text),
    ['one', 'two', 'three'],
  );
  const plain = canvas(script(text));
  assert.equal(splitScriptIntoClips(plain, 's'), plain);
  const written = splitScriptIntoClips(canvas(script(text, { generationMode: 'script' })), 's');
  assert.deepEqual(times(written), [
    [0, 5],
    [5, 10],
    [10, 15],
  ]);
});
