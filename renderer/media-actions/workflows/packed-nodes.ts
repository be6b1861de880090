// The nodes of ComfyUI on their way to a phone. Some fifty of them offer the same thousands of models: each list goes along once.
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { ComfyNodeCatalogEntry, ComfyNodeField } from './comfy-node-catalog.ts';

type List = readonly unknown[];
/** `choices` is the place of the list. */
type PackedField = Omit<ComfyNodeField, 'choices'> & { readonly choices?: number };

export interface PackedNodes {
  readonly lists: readonly List[];
  readonly nodes: readonly (Omit<ComfyNodeCatalogEntry, 'fields'> & {
    readonly fields: readonly PackedField[];
  })[];
}

export function packNodes(catalog: readonly ComfyNodeCatalogEntry[]): PackedNodes {
  const lists: List[] = [];
  const alike = new Map<string, number[]>();
  const placeOf = (choices: List): number => {
    const look = JSON.stringify([choices.length, choices[0], choices.at(-1)]);
    const places = alike.get(look) ?? [];
    const known = places.find((place) => equalJson(lists[place], choices));
    if (known !== undefined) return known;
    const place = lists.push(choices) - 1;
    alike.set(look, [...places, place]);
    return place;
  };
  const nodes = catalog.map((node) => ({
    ...node,
    fields: node.fields.map(
      ({ choices, ...field }): PackedField => (choices ? { ...field, choices: placeOf(choices) } : field),
    ),
  }));
  return { lists, nodes };
}

export const unpackNodes = ({ lists, nodes }: PackedNodes): ComfyNodeCatalogEntry[] =>
  nodes.map((node) => ({
    ...node,
    fields: node.fields.map(({ choices, ...field }) =>
      choices === undefined ? field : { ...field, choices: lists[choices] ?? [] },
    ),
  }));
