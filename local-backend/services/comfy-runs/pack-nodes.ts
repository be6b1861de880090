// Nodes that don't come with ComfyUI itself, but in packs that people install. Whatever they are called, they can do all that
// ComfyUI can do here: run programs, read, write and send.
import { hash } from 'node:crypto';
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { readTexts, wordsIn } from './prompt-texts.ts';
import type { Marked } from './run-code.ts';

const OF_COMFY = /^(?:nodes|comfy_extras\..+)$/;
const moduleOf = (catalogue: NodeCatalogue, type: string): string =>
  textOf(objectOf(catalogue[type]).python_module);

const packNodesOf = (graph: ComfyPromptGraph, catalogue: NodeCatalogue) =>
  Object.values(graph).filter(({ class_type: type }) => !OF_COMFY.test(moduleOf(catalogue, type)));

const digestOf = (value: unknown) => ({ digest: hash('sha256', JSON.stringify(value)) });

/** One for each kind of them. */
export function packKindsIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): Marked[] {
  const types = packNodesOf(graph, catalogue).map(({ class_type }) => class_type);
  return [...new Set(types)].map((type) => digestOf(['node', type]));
}

/** One for all of them, with what they are given. Numbers don't count: whoever changes a size has read the rest. */
export function packNodesIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): Marked[] {
  const { textIn } = readTexts(graph, catalogue);
  const given = packNodesOf(graph, catalogue).map(({ class_type: type, inputs }) => [
    type,
    Object.entries(inputs)
      .filter(([, value]) => typeof value !== 'number')
      .map(([name, value]) => [name, value, isComfyConnection(value) && textIn(type, name, value)]),
  ]);
  return given.length > 0 ? [digestOf(['nodes', given])] : [];
}

/** For whoever reads it before they run: first those that are given texts. */
export function tellPackNodes(graph: ComfyPromptGraph, catalogue: NodeCatalogue): string {
  const { textIn } = readTexts(graph, catalogue);
  const told = packNodesOf(graph, catalogue).map(({ class_type: type, inputs }) => {
    const pack = moduleOf(catalogue, type).replace('custom_nodes.', '');
    const name = `${textOf(objectOf(catalogue[type]).display_name) || type}${pack && ` (${pack})`}`;
    const texts = Object.entries(inputs).flatMap(([input, value]) => {
      const words = [...new Set(wordsIn(textIn(type, input, value)))].join('\n');
      return words ? `${input}: ${words}` : [];
    });
    return { name, texts };
  });
  const spoken = told.filter(({ texts }) => texts.length > 0);
  const others = told.filter(({ texts }) => texts.length === 0).map(({ name }) => name);
  return [
    ...new Set(spoken.map(({ name, texts }) => [name, ...texts].join('\n'))),
    [...new Set(others)].join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n');
}
