/*
 * Checks that a delta turns an earlier document into the later one to the letter, and that it
 * stays small. A table of later states is compared with one small film, with both film and delta
 * sent through JSON as a receiver would get them. Two large documents then bound the length of the
 * delta, and the first of them also shows that untouched parts remain the same objects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../canvas-document.ts';
import { applyDocumentDelta, documentDelta } from './document-delta.ts';

const entry = (id: string, data: object = {}) => ({ id, type: 'text', data });
const film = {
  version: 10,
  title: '片场',
  nodes: ['a', 'b', 'c', 'd'].map((id) => entry(id)),
  edges: [],
  tags: ['x', 'y'],
};
const [a, b, c, d] = film.nodes;

const LATER: Record<string, object> = {
  'nothing changed': { ...film },
  'a node changed': { ...film, nodes: [a, entry('b', { text: '1' }), c, d] },
  'a node came to the front, another went': { ...film, nodes: [a, d, b] },
  'new nodes, one with an id that was taken': { ...film, nodes: [entry('n'), a, entry('a'), ...film.nodes] },
  'members of a node in another order': { ...film, nodes: [{ type: 'text', data: {}, id: 'a' }, b, c, d] },
  'members in another order, one new in the middle': {
    title: '片场',
    version: 10,
    nodes: film.nodes,
    groups: [],
    edges: [],
  },
  'texts in a list, and a member without a value': { ...film, tags: ['y', 'x', 'y'], title: undefined },
  'a member that JavaScript gives a meaning': JSON.parse('{"__proto__":{"id":"p"},"nodes":[]}'),
  'a list in place of a value': { ...film, title: ['片场'], tags: 'x', nodes: [] },
};

test('the later document comes out to the letter', () => {
  for (const [name, later] of Object.entries(LATER)) {
    const delta = documentDelta(film as unknown as CanvasDocument, later as CanvasDocument);
    const received = JSON.parse(JSON.stringify(film));
    const result = applyDocumentDelta(received, JSON.parse(JSON.stringify(delta)));
    // Compares the texts, since `deepEqual` would let members in another order pass. A member that
    // is `undefined` is missing from both texts.
    assert.equal(JSON.stringify(result), JSON.stringify(later), name);
    assert.equal(JSON.stringify(received), JSON.stringify(film), name);
  }
});

test('only what changed is sent, and the rest stays the same objects', () => {
  const before = { nodes: Array.from({ length: 500 }, (_, index) => entry(`n${index}`)), edges: [] };
  // Entry 70 goes and a new one comes in at 200, so there are 500 again and `n499` keeps its
  // place. The parts are 70 entries from 0, 130 from 71, the new one written as a change of entry
  // 201, and 299 from 201.
  const nodes = before.nodes.toSpliced(70, 1).toSpliced(200, 0, entry('new'));
  const delta = documentDelta(before as unknown as CanvasDocument, { ...before, nodes } as never);
  assert.ok(JSON.stringify(delta).length < 300);
  const result = applyDocumentDelta(before as unknown as CanvasDocument, delta);
  assert.equal(result.nodes[499], before.nodes[499]);
  assert.equal(result.edges, before.edges);
});

test('of a card with a long timeline only the clip that changed is sent, and the step of its history', () => {
  const clips = (volume: number) =>
    Array.from({ length: 500 }, (_, index) => ({
      id: `c${index}`,
      startTime: index,
      volume: index === 7 ? volume : 1,
    }));
  // The step's id differs between the two states, so it can't be matched by id. Both histories
  // hold one step, and lists of equal length are compared by place, which spares sending its 500
  // clips again.
  const film = (volume: number) => ({
    nodes: [
      {
        id: 'cut',
        data: { tracks: { v1: clips(volume) }, history: [{ id: `step ${volume}`, before: clips(volume) }] },
      },
    ],
    edges: [],
  });
  const [before, after] = [film(1), film(0.5)].map((each) => each as unknown as CanvasDocument);
  const delta = documentDelta(before!, after!);
  assert.ok(JSON.stringify(delta).length < 1000, JSON.stringify(delta));
  assert.deepEqual(applyDocumentDelta(before!, JSON.parse(JSON.stringify(delta))), after);
});
