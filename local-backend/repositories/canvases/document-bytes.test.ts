/*
 * Compares writing and reading with the help of an earlier result against plain JSON. The first
 * test does so over 200 seeded rows of 25 edits, in which each step builds on the one before. The
 * other two look at how much was written or read anew, which the right result alone would not
 * show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { type DocumentBytes, documentBytes, documentNear } from './document-bytes.ts';

const entry = (id: string, text = '') => ({ id, type: 'text', data: { text } });
type Entry = ReturnType<typeof entry>;

/** A small generator, so that a failing row of edits can be made again from its seed. */
function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // Math.imul keeps the low 32 bits and the shift makes the sum unsigned, so the state stays
    // below 2 ** 32 and the result below the given bound: a state of 2 ** 31 with a bound of 4
    // gives 2.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/**
 * Texts whose length in characters differs from that in bytes, or that JSON has to escape. The
 * lone surrogate is written as an escape, since UTF-8 has no bytes for it.
 */
const TEXTS = ['', '镜头', '"\\\n\u2028', '👩‍🎨', '\ud800', 'x'.repeat(300)];

/**
 * Each edit returns a new list but keeps untouched entries as the same objects.
 */
const EDITS: ((list: Entry[], next: (below: number) => number) => Entry[])[] = [
  (list, next) => list.map((old) => (next(4) === 0 ? entry(old.id, TEXTS[next(6)]) : old)),
  (list, next) => list.toSpliced(next(list.length + 1), 0, entry(`new-${next(1e9)}`, TEXTS[next(6)])),
  (list, next) => list.toSpliced(next(list.length + 1), next(4)),
  (list) => list.toReversed(),
  (list) => [...list.slice(1), ...list.slice(0, 1)],
  (list) => [...list, ...Array.from({ length: 4 }, (_, at) => entry(`more-${list.length}-${at}`))],
];

test('after any row of edits the bytes are those of plain JSON, and are read as that', () => {
  for (let seed = 1; seed <= 200; seed += 1) {
    const next = random(seed);
    let document = { version: 10, title: '片场', nodes: [entry('a'), entry('b')], edges: [] as Entry[] };
    let known: DocumentBytes | undefined;
    for (let step = 0; step < 25; step += 1) {
      const list = next(3) === 0 ? 'edges' : 'nodes';
      document = { ...document, [list]: EDITS[next(EDITS.length)]!(document[list], next) };
      // JSON leaves out the undefined title, and an object puts the key 7 before its other
      // members, wherever it was added.
      if (next(5) === 0) Object.assign(document, { title: undefined, settings: { step }, 7: [step] });
      // Members may come in any order.
      if (next(9) === 0) document = Object.fromEntries(Object.entries(document).reverse()) as typeof document;
      const json = JSON.stringify(document);
      // Now and then the canvas before is known by its bytes alone.
      const before = known && next(9) === 0 ? { bytes: known.bytes } : known;
      known = documentBytes(document as unknown as CanvasDocument, before);
      assert.equal(Buffer.from(known.bytes).toString(), json, `seed ${seed}, step ${step}`);
      // The first step has no canvas before it, so its own result serves as the known one.
      const read = documentNear(known.bytes, before ?? known);
      assert.equal(JSON.stringify(read), json, `seed ${seed}, step ${step}`);
      // Half of the time the next edit starts from what was read, so those objects have to serve
      // as a basis too.
      if (next(2) === 0) document = read as unknown as typeof document;
    }
  }
});

test('only what changed is written out', () => {
  let written = 0;
  const nodes = Array.from({ length: 100 }, (_, index) =>
    Object.defineProperty(entry(`n${index}`), 'toJSON', {
      // JSON.stringify calls this whenever it writes the entry, which makes the counter exact.
      value(this: Entry) {
        written += 1;
        return { id: this.id };
      },
    }),
  );
  const canvas = (list: Entry[]) => ({ nodes: list, edges: [] }) as unknown as CanvasDocument;
  const first = documentBytes(canvas(nodes));
  assert.equal(written, 100);
  // Eighty of the hundred entries in a new order, none of them new. The count is checked before
  // the last line, which writes them again itself.
  const moved = [...nodes.slice(40, 70), ...nodes.slice(0, 10), ...nodes.slice(20, 40), ...nodes.slice(80)];
  const { bytes } = documentBytes(canvas(moved), first);
  assert.equal(written, 100);
  assert.equal(Buffer.from(bytes).toString(), JSON.stringify(canvas(moved)));
});

test('of an earlier version only what differs is read anew', () => {
  // The title looks like the end of a list, which must not mislead a reader that looks for
  // brackets.
  const canvas = (nodes: Entry[]) => ({ title: '}"],', nodes, edges: [] }) as unknown as CanvasDocument;
  const nodes = Array.from({ length: 100 }, (_, index) => entry(`n${index}`, TEXTS[index % 6]));
  const shown = documentBytes(canvas(nodes));
  const earlier = [entry('gone'), ...nodes.slice(2, 50), entry('n50', '"]},'), ...nodes.slice(51).reverse()];
  const document = documentNear(documentBytes(canvas(earlier)).bytes, shown);
  assert.deepEqual(document, canvas(earlier));
  // Compares by identity: an entry that was read anew counts as new even if its content is equal.
  const isNew = (node: unknown) => !nodes.includes(node as Entry);
  assert.deepEqual(
    document.nodes.filter(isNew).map(({ id }) => id),
    ['gone', 'n50'],
  );
});
