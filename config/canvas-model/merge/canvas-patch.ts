// The change from the stored document to the local one, as small as it can be sent.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import type { CanonicalPatchOperation } from '../../contracts/project-answers.ts';
import { documentDelta } from '../../contracts/transfer/document-delta.ts';
import { sameCanvasValue, sameOrder } from '../document/canvas-values.ts';

const MAX_OPERATIONS = 100;

interface Entry {
  id: string;
}

/**
 * Names the touched nodes, edges and members. Beyond a hundred of them it says what changed within each: thousands of cards
 * that were moved needn't send their texts. A record that has to show the cards as they were saved gets the whole document.
 */
export function canvasPatch(
  stored: CanvasDocument,
  local: CanvasDocument,
  beyond: 'delta' | 'whole' = 'delta',
): CanonicalPatchOperation[] {
  const { viewport } = stored;
  const { viewport: _, ...content } = local;
  const next: CanvasDocument = viewport ? { ...content, viewport } : (content as CanvasDocument);
  const operations = [
    ...memberOperations(stored, next),
    ...listOperations(stored.nodes, next.nodes, '/nodes'),
    ...listOperations(stored.edges, next.edges, '/edges'),
  ];
  if (operations.length <= MAX_OPERATIONS) return operations;
  const root = { op: 'replace', path: '' } as const;
  return [beyond === 'whole' ? { ...root, value: next } : { ...root, delta: documentDelta(stored, next) }];
}

function* memberOperations(stored: CanvasDocument, next: CanvasDocument): Generator<CanonicalPatchOperation> {
  for (const name of new Set([...Object.keys(stored), ...Object.keys(next)])) {
    if (name === 'nodes' || name === 'edges' || sameCanvasValue(stored[name], next[name])) continue;
    const path = `/${name.replaceAll('~', '~0').replaceAll('/', '~1')}`;
    if (next[name] === undefined) yield { op: 'remove', path };
    else yield { op: stored[name] === undefined ? 'add' : 'replace', path, value: next[name] };
  }
}

/** Each operation reckons with the ones before it. An entry that has another place among the others is taken out and put in there. */
function listOperations<T extends Entry>(stored: T[], next: T[], path: string): CanonicalPatchOperation[] {
  if (stored === next) return [];
  if (sameOrder(stored, next)) {
    return next.flatMap((value, index) =>
      sameCanvasValue(stored[index], value)
        ? []
        : { op: 'replace' as const, path: `${path}/${index}`, value },
    );
  }
  const places = new Map(stored.map(({ id }, index) => [id, index]));
  const isNamedTwice = places.size < stored.length || new Set(next.map(({ id }) => id)).size < next.length;
  if (isNamedTwice) return [{ op: 'replace', path, value: next }];
  const kept = longestRise(next.flatMap(({ id }) => places.get(id) ?? []));
  const operations: CanonicalPatchOperation[] = [];
  for (let index = stored.length - 1; index >= 0; index -= 1) {
    if (!kept.has(index)) operations.push({ op: 'remove', path: `${path}/${index}` });
  }
  for (const [index, value] of next.entries()) {
    const place = places.get(value.id) ?? -1;
    const operation = { path: `${path}/${index}`, value };
    if (!kept.has(place)) operations.push({ op: 'add', ...operation });
    else if (!sameCanvasValue(stored[place], value)) operations.push({ op: 'replace', ...operation });
  }
  return operations;
}

/** As many of the numbers as possible that stand in rising order. */
function longestRise(numbers: readonly number[]): Set<number> {
  /** By length, where the rise ends that ends lowest. */
  const ends: number[] = [];
  const before: (number | undefined)[] = [];
  for (const [index, number] of numbers.entries()) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (numbers[ends[middle]!]! < number) low = middle + 1;
      else high = middle;
    }
    before.push(ends[low - 1]);
    ends[low] = index;
  }
  const rise = new Set<number>();
  for (let index = ends.at(-1); index !== undefined; index = before[index]) rise.add(numbers[index]!);
  return rise;
}
