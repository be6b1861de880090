// What messages can name beside cards and media: other parts of the page say what they have open. Editors come and go, so each set
// belongs to whoever published it.
import type { ComposerReference } from '../../config/contracts/agents/composer-references.ts';
import { clone, isSameText } from '../../config/contracts/json-values.ts';

export interface StructuredReference extends ComposerReference {
  readonly available?: boolean;
}

const owners = new Map<string, readonly StructuredReference[]>();
const listeners = new Set<() => void>();
const tell = () => {
  for (const listener of [...listeners]) listener();
};

export const agentStructuredReferenceRegistry = Object.freeze({
  replace(owner: string, references: readonly StructuredReference[]): void {
    const next = clone(references);
    if (isSameText(owners.get(owner) ?? [], next)) return;
    if (next.length > 0) owners.set(owner, next);
    else owners.delete(owner);
    tell();
  },
  remove(owner: string): void {
    if (owners.delete(owner)) tell();
  },
  list: (projectId: string): StructuredReference[] =>
    clone([...owners.values()].flat().filter((reference) => reference.projectId === projectId)),
  subscribe(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
});
