/*
 * Builds tiny canvases from names, start times and links, and checks the order and predecessors
 * worked out from them. The cases cover links against explicit continuation, refusals that name a
 * clip, and a question about one clip alone. Messages are compared word for word, so a change to
 * their text fails here too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { clipPredecessors, orderClips } from './clip-order.ts';

/** Clips that begin at these seconds; "continuation" where a name ends in "+". */
function canvas(
  starts: Record<string, number>,
  links: readonly (readonly [from: string, to: string])[] = [],
) {
  // The plus sign is cut from the id, so links name the clip without it. The name text makes a
  // node that isn't a clip.
  const nodes = Object.entries(starts).map(([name, startTime]) => ({
    id: name.replace('+', ''),
    type: name === 'text' ? 'text' : 'clip',
    data: { startTime, ...(name.endsWith('+') && { extensionMode: 'continuation' }) },
  }));
  const edges = links.map(([sourceNodeId, targetNodeId]) => ({
    sourceNodeId,
    targetNodeId,
    targetPortId: 'in_prev_tail_frame',
  }));
  return { nodes, edges } as unknown as CanvasDocument;
}

test('clips are made in the order of their time, and each after the one that it goes on from', () => {
  // In the third case a begins at 0 but goes on from c, so c is placed first although it begins at
  // 10. In the second, next has no link and takes the clip before it in time.
  const cases: [document: CanvasDocument, order: string, from: string][] = [
    [canvas({ a: 0, b: 5, c: 10 }, [['a', 'c']]), 'a b c', 'c<a'],
    [canvas({ late: 9, first: 0, 'next+': 3 }), 'first next late', 'next<first'],
    [canvas({ a: 0, b: 5, c: 10 }, [['c', 'a']]), 'c a b', 'a<c'],
    [canvas({ a: 0, b: 0 }), 'a b', ''],
  ];
  for (const [document, order, from] of cases) {
    const { clips, predecessors } = orderClips(document);
    assert.equal(clips.map(({ id }) => id).join(' '), order);
    assert.equal([...predecessors].map(([id, before]) => `${id}<${before.id}`).join(' '), from);
  }
});

test('what can’t be put in order is refused, with the clip that is to blame', () => {
  // In the loop the walk goes from a to b and back to a, which is the clip named. A source that
  // isn't a clip is refused just like a second link.
  const cases: [document: CanvasDocument, reason: string][] = [
    [
      canvas({ a: 0, b: 5 }, [
        ['a', 'b'],
        ['b', 'a'],
      ]),
      '镜头「a」的尾帧连接形成循环',
    ],
    [
      canvas({ a: 0, b: 5, c: 9 }, [
        ['a', 'c'],
        ['b', 'c'],
      ]),
      '镜头「c」需要连接到唯一的前置镜头尾帧',
    ],
    [canvas({ text: 0, b: 5 }, [['text', 'b']]), '镜头「b」需要连接到唯一的前置镜头尾帧'],
  ];
  for (const [document, message] of cases) assert.throws(() => orderClips(document), { message });
});

test('one clip can be made alone, whatever is wrong with the others', () => {
  const document = canvas({ 'a+': 0, b: 5, 'c+': 9, d: 12 }, [
    ['a', 'd'],
    ['b', 'd'],
  ]);
  // Only links into the asked clip are checked, so the two into d do no harm until d is asked for.
  // The clip a is a continuation with nothing before it and simply has no predecessor.
  const before = (id: string) => clipPredecessors(document, id).get(id)?.id;
  assert.deepEqual([before('a'), before('b'), before('c')], [undefined, undefined, 'b']);
  assert.throws(() => before('d'), { message: '镜头「d」需要连接到唯一的前置镜头尾帧' });
});
