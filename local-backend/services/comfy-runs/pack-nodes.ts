// Nodes that don't come with ComfyUI itself, but in packs that people install. Whatever they are called, they can do all that
// ComfyUI can do here: run programs, read, write and send.
import { hash } from 'node:crypto';
import {
  comfyInputField,
  type NodeCatalogue,
  takesUpload,
  UPLOAD_KINDS,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { isText, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { readTexts, wordsIn } from './prompt-texts.ts';
import type { Marked } from './ran-here.ts';

const OF_COMFY = /^(?:nodes|comfy_extras\..+)$/;
const moduleOf = (catalogue: NodeCatalogue, type: string): string =>
  textOf(objectOf(catalogue[type]).python_module);

export const isOfComfy = (catalogue: NodeCatalogue, type: string): boolean =>
  OF_COMFY.test(moduleOf(catalogue, type));

const packNodesOf = (graph: ComfyPromptGraph, catalogue: NodeCatalogue) =>
  Object.entries(graph)
    .filter(([, { class_type: type }]) => !isOfComfy(catalogue, type))
    .map(([id, { class_type: type, inputs }]) => ({ id, type, inputs }));

const digestOf = (value: unknown) => ({ digest: hash('sha256', JSON.stringify(value)) });

/** One for each kind of them. */
export function packKindsIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): Marked[] {
  const types = packNodesOf(graph, catalogue).map(({ type }) => type);
  return [...new Set(types)].map((type) => digestOf(['node', type]));
}

interface PackText extends Marked {
  words(): readonly string[];
}

/** One for each text that they are given: with another one, the same node may do something else. */
export function packTextsIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): PackText[] {
  const { textIn } = readTexts(graph, catalogue);
  return packNodesOf(graph, catalogue).flatMap(({ type, inputs }) =>
    Object.entries(inputs).flatMap(([name, value]) => {
      const text = textIn(type, name, value);
      return text === undefined
        ? []
        : { ...digestOf(['text', type, name, text]), words: () => wordsIn(text) };
    }),
  );
}

/**
 * The pictures, films and sounds of ComfyUI's own folder that are loaded, where no card has given another one: such nodes may get what
 * lies there from another time.
 */
export function loadedFilesIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): PackText[] {
  if (packNodesOf(graph, catalogue).length === 0) return [];
  return Object.values(graph).flatMap(({ class_type: type, inputs }) =>
    Object.entries(inputs).flatMap(([name, value]) => {
      const isFile =
        isText(value) &&
        UPLOAD_KINDS.some((kind) => takesUpload(comfyInputField(catalogue, type, name), kind));
      return isFile ? { ...digestOf(['file', type, name, value]), words: () => [value] } : [];
    }),
  );
}

/**
 * One for all of them: whoever has read the same once needn't do so again. Numbers don't stand there, nor what is chosen from a list,
 * but for those by which other nodes make a text that they get.
 */
export function packNodesIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): Marked[] {
  const told = tellPackNodes([graph], catalogue);
  if (!told) return [];
  const { textIn } = readTexts(graph, catalogue);
  const made = packNodesOf(graph, catalogue).flatMap(({ type, inputs }) =>
    Object.entries(inputs).flatMap(([name, value]) => {
      const text = typeof value === 'object' ? textIn(type, name, value) : undefined;
      return text === undefined ? [] : JSON.stringify([type, name, text]);
    }),
  );
  return [digestOf(['nodes', told, made.sort()])];
}

/** Whoever reads on finds what leads to several nodes with the first of them, and its mark with the others. */
const LONGEST_TOLD = 1_000_000;

/**
 * For whoever reads them before they run, in one graph or in several forms of it: first those that are given texts. Of these the
 * short ones come first, since nobody reads on behind a long one.
 */
export function tellPackNodes(graphs: readonly ComfyPromptGraph[], catalogue: NodeCatalogue): string {
  const given = graphs.flatMap((graph) => {
    const { textIn } = readTexts(graph, catalogue);
    const seen = new Set<unknown>();
    let room = LONGEST_TOLD;
    const tell = (text: unknown): string[] => {
      if (text === undefined) return [];
      const words = room > 0 ? wordsIn(text) : [...wordsIn(text, seen), hash('sha256', JSON.stringify(text))];
      for (const { length } of words) room -= length;
      return words;
    };
    return packNodesOf(graph, catalogue).map(({ id, type, inputs }) => ({
      node: JSON.stringify([id, type]),
      type,
      texts: Object.entries(inputs).flatMap(([input, value]) =>
        tell(textIn(type, input, value)).map((words) => ({ input, words })),
      ),
    }));
  });
  const told = [...Map.groupBy(given, ({ node }) => node).values()].map((forms) => {
    const { type } = forms[0]!;
    const pack = moduleOf(catalogue, type).replace('custom_nodes.', '');
    const name = `${textOf(objectOf(catalogue[type]).display_name) || type}${pack && ` (${pack})`}`;
    const inputs = Map.groupBy(
      forms.flatMap(({ texts }) => texts),
      ({ input }) => input,
    );
    const texts = [...inputs].map(
      ([input, some]) => `${input}: ${[...new Set(some.map(({ words }) => words))].join('\n')}`,
    );
    return [name, ...texts.sort(byLength)].join('\n');
  });
  const [others, spoken] = [false, true].map((has) => told.filter((text) => text.includes('\n') === has));
  return [...new Set(spoken!.sort(byLength)), [...new Set(others)].join('\n')].filter(Boolean).join('\n\n');
}

const byLength = (one: string, other: string): number => one.length - other.length;
