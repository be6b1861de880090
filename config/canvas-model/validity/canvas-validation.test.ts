/*
 * Feeds the document check, the comparison of two successive documents and the layout inspection
 * with small hand-made canvases. The builders make sound cards, groups and edges, and each case
 * spoils what it is about through their last argument. Findings go through the Chinese messages
 * before they are compared, so a changed wording or order fails here as well as a changed rule.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import type { Failure } from '../../contracts/failure.ts';
import { messageFor } from '../../contracts/messages/message-for.ts';
import { diagnoseCanvasDocument, inspectCanvasLayout } from './canvas-diagnosis.ts';
import { isSoundSuccessor, validateCanvasDocument } from './canvas-validation.ts';

/**
 * Whatever is in `more` replaces a whole member, not parts of it: a given `data` drops the title
 * and the text set here.
 */
const node = (id: string, more: Record<string, unknown> = {}): CanvasNode => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: id, text: '' },
  ...more,
});
const group = (id: string, more: Record<string, unknown> = {}) =>
  node(id, { type: 'group', data: { title: id, color: 'ivory' }, ...more });
const edge = (id: string, sourceNodeId: string, targetNodeId: string, more: object = {}) => ({
  id,
  sourceNodeId,
  targetNodeId,
  sourcePortId: 'canvas-source',
  targetPortId: 'canvas-target',
  ...more,
});

const inChinese = (findings: readonly Failure[]) => findings.map((found) => messageFor(found, 'zh'));

test('every fault of a document is named, and none breaks the check', () => {
  const custom = node('c', { type: 'file', data: { status: 'missing', customNodeTypeId: 't' } });
  const cases: [unknown, string[]][] = [
    [null, ['工程文件必须是 JSON 对象']],
    [[], ['工程文件必须是 JSON 对象']],
    [{ nodes: [] }, ['工程文件缺少 nodes 或 edges 数组']],
    [
      { nodes: [null, node(' ')], edges: [3] },
      ['nodes[0] 缺少有效 id', 'nodes[1] 缺少有效 id', 'edges[0] 缺少有效 id'],
    ],
    [{ nodes: [node('a', { size: { width: 24, height: 24 } })], edges: [] }, []],
    [{ nodes: [node('a', { size: { width: 23.9, height: 24 } })], edges: [] }, ['节点 a 尺寸无效']],
    [
      { nodes: [node('a', { positionsByMode: { freeform: { x: 1, y: 2, z: 3 } } })], edges: [] },
      ['节点 a 分模式坐标无效'],
    ],
    [{ nodes: [node('a', { type: 'file', data: undefined })], edges: [] }, ['节点 a 内容无效']],
    [
      { nodes: [node('a', { parentId: 'x' })], edges: [] },
      ['节点 a 引用了不存在的父分组 x', '节点 a 的父节点 x 不是分组'],
    ],
    [
      { nodes: [group('a', { parentId: 'b' }), group('b', { parentId: 'a' })], edges: [] },
      ['分组层级存在循环：a', '分组层级存在循环：b'],
    ],
    [
      {
        nodes: [group('g'), node('a', { parentId: 'g' })],
        edges: [edge('e', 'g', 'a'), edge('f', 'a', 'z')],
      },
      ['边 e 不可连接分组的自身成员', '边 f 引用了不存在的节点'],
    ],
    [
      { nodes: [node('a'), custom], edges: [edge('e', 'a', 'c', { sourcePortId: 'x' })] },
      ['边 e 的端口不存在或数据类型不匹配'],
    ],
  ];
  // The lists are compared in full and in order, so one finding too many fails too. A parent that
  // doesn't exist, for example, must give exactly two.
  for (const [document, errors] of cases) {
    assert.deepEqual(inChinese(validateCanvasDocument(document).errors), errors);
  }
  // An edge without a purpose counts as input, so e and f both come to the key a>b:input and the
  // second one is warned of.
  const twice = {
    nodes: [node('a'), node('b')],
    edges: [edge('e', 'a', 'b'), edge('f', 'a', 'b', { purpose: 'input' })],
  };
  assert.deepEqual(inChinese(validateCanvasDocument(twice).warnings), ['存在重复 derivation 边：f']);
});

test('an old fault stops no edit; a new one does', () => {
  const small = node('a', { size: { width: 5, height: 5 } });
  const before: CanvasDocument = { nodes: [small, node('b')], edges: [] };
  // Card a gets a new object but keeps its size of 5 by 5, so its only finding was known before.
  const moved = { ...before, nodes: [{ ...small, position: { x: 9, y: 0 } }, before.nodes[1]!] };
  const broken = { ...before, nodes: [small, node('b', { size: { width: 5, height: 5 } })] };
  // A third card rules out the comparison card by card. The whole document is checked, and the
  // circle of g is new.
  const circle = { ...before, nodes: [...before.nodes, group('g', { parentId: 'g' })] };
  assert.deepEqual(
    [moved, broken, circle].map((next) => isSoundSuccessor(next, before)),
    [true, false, false],
  );
});

test('cards that overlap or leave their group are found', () => {
  const at = (x: number, y = 100) => ({ position: { x, y } });
  // Cards are 200 wide: b covers 30 to 230 and a covers 200 to 400, so they overlap by 30 and a
  // leaves the group's 300. Card c only touches a at 400, which is no overlap.
  const document: CanvasDocument = {
    nodes: [
      group('g', { ...at(0, 0), size: { width: 300, height: 300 } }),
      node('b', { ...at(30), parentId: 'g' }),
      node('a', { ...at(200), parentId: 'g' }),
      node('c', at(400)),
      node('d', at(600.0000000001)),
    ],
    edges: [edge('e', 'c', 'd', { sourcePortId: 'none' })],
  };
  assert.deepEqual(inspectCanvasLayout(document).issues, [
    { code: 'node_overlap', nodeIds: ['a', 'b'] },
    { code: 'group_member_outside_bounds', nodeIds: ['a'], groupId: 'g' },
  ]);
  // Neither the two layout issues nor the unknown port of e, which joins two text cards, makes the
  // document unsound.
  const { ok, warnings } = diagnoseCanvasDocument(document);
  assert.deepEqual([ok, warnings.length], [true, 2]);
});
