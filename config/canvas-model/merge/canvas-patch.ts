// The change from the stored document to the local one, as small as it can be sent.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import type { CanonicalPatchOperation } from '../../contracts/project-answers.ts';
import { sameCanvasValue, sameOrder } from '../document/canvas-values.ts';

const MAX_OPERATIONS = 100;

interface Entry {
  id: string;
}

/** Names the touched nodes, edges and members; beyond a hundred of them it carries the whole document. */
export function canvasPatch(stored: CanvasDocument, local: CanvasDocument): CanonicalPatchOperation[] {
  const { viewport } = stored;
  const { viewport: _, ...content } = local;
  const next: CanvasDocument = viewport ? { ...content, viewport } : (content as CanvasDocument);
  const operations = [
    ...memberOperations(stored, next),
    ...listOperations(stored.nodes, next.nodes, '/nodes'),
    ...listOperations(stored.edges, next.edges, '/edges'),
  ];
  return operations.length > MAX_OPERATIONS ? [{ op: 'replace', path: '', value: next }] : operations;
}

function* memberOperations(stored: CanvasDocument, next: CanvasDocument): Generator<CanonicalPatchOperation> {
  for (const name of new Set([...Object.keys(stored), ...Object.keys(next)])) {
    if (name === 'nodes' || name === 'edges' || sameCanvasValue(stored[name], next[name])) continue;
    const path = `/${name.replaceAll('~', '~0').replaceAll('/', '~1')}`;
    if (next[name] === undefined) yield { op: 'remove', path };
    else yield { op: stored[name] === undefined ? 'add' : 'replace', path, value: next[name] };
  }
}

/** Each operation reckons with the ones before it. A list in another order is sent whole. */
function listOperations<T extends Entry>(stored: T[], next: T[], path: string): CanonicalPatchOperation[] {
  if (stored === next) return [];
  if (sameOrder(stored, next)) {
    return next.flatMap((value, index) =>
      sameCanvasValue(stored[index], value)
        ? []
        : { op: 'replace' as const, path: `${path}/${index}`, value },
    );
  }
  const wanted = new Set(next.map(({ id }) => id));
  const known = new Set(stored.map(({ id }) => id));
  const operations: CanonicalPatchOperation[] = [];
  for (let index = stored.length - 1; index >= 0; index -= 1) {
    if (!wanted.has(stored[index]!.id)) operations.push({ op: 'remove', path: `${path}/${index}` });
  }
  const kept = stored.filter(({ id }) => wanted.has(id)).values();
  for (const [index, entry] of next.entries()) {
    const operation = { path: `${path}/${index}`, value: entry };
    if (!known.has(entry.id)) {
      operations.push({ op: 'add', ...operation });
      continue;
    }
    const old = kept.next().value;
    if (old?.id !== entry.id) return [{ op: 'replace', path, value: next }];
    if (!sameCanvasValue(old, entry)) operations.push({ op: 'replace', ...operation });
  }
  return operations;
}
