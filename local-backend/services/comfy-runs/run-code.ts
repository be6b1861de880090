// What a prompt has ComfyUI run as code, read or write, and what of that was run on this computer.
import { hash } from 'node:crypto';
import {
  comfyInputChoices,
  comfyInputDefault,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import {
  type ComfyPromptGraph,
  isComfyConnection,
  type PromptLink,
  reachedBy,
} from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  carriesText,
  isCodeInput,
  isMedium,
  isRunningInput,
} from '../../../config/contracts/comfy/running-inputs.ts';
import { isNonBlank, listOf, objectOf, textOf, textsIn } from '../../../config/contracts/json-values.ts';
import { ownMarks } from '../../files/own-marks.ts';

export interface RunCode {
  /** The class of its node. */
  readonly node: string;
  readonly input: string;
  /** Of what is run there, with all texts that lead to it. */
  readonly digest: string;
  /** Those texts, for whoever reads them first. */
  readonly text: string;
}

/** Packs of nodes have classes whose names say nothing; what people read of them does. */
export const nameOfInput = (catalogue: NodeCatalogue, node: string, input: string): string =>
  [node, textOf(objectOf(catalogue[node]).display_name), input].join(' ');

export function codeIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): RunCode[] {
  const texts = new Map<string, unknown>();

  /** What is left of a value once all is gone that its user chose from a list, or that can't be run. */
  function textIn(type: string, name: string, value: unknown): unknown {
    if (isComfyConnection(value)) return textFrom(value);
    const field = comfyInputField(catalogue, type, name);
    if (comfyInputChoices(field)?.includes(value) || comfyInputDefault(field) === value) return undefined;
    return wordsIn(value).length > 0 ? value : undefined;
  }

  function textFrom(link: PromptLink): unknown {
    if (!carriesText(typeOf(link))) return undefined;
    const [id, output] = [String(link[0]), link[1]];
    if (!texts.has(id)) {
      // A node that leads to itself ends here.
      texts.set(id, undefined);
      texts.set(id, keptShort(textsOf(graph[id]!)));
    }
    return texts.get(id) && { output, texts: texts.get(id) };
  }

  function textsOf({ class_type: type, inputs }: ComfyPromptGraph[string]): unknown {
    const given = Object.entries(inputs).flatMap(([name, value]) => {
      const text = textIn(type, name, value);
      return text === undefined ? [] : [[`${type} ${name}`, text]];
    });
    return given.length > 0 ? Object.fromEntries(given) : undefined;
  }

  /** The nodes that make the text out of a picture or a recording: what it will say, whoever made that has written. */
  function readersOf(text: unknown): string[] {
    const ofText = (links: unknown[]) => links.filter((link) => carriesText(typeOf(link)));
    const makers = reachedBy(graph, ofText([text]), (inputs) => ofText(Object.values(inputs)));
    const readers = [...makers]
      .map((id) => graph[id]!)
      .filter(({ inputs }) => Object.values(inputs).some((given) => isMedium(typeOf(given))));
    return [...new Set(readers.map(({ class_type }) => class_type))];
  }

  /** Of what a link brings. Nothing where none does. */
  function typeOf(value: unknown): unknown {
    const [id, output] = isComfyConnection(value) ? value : [];
    return listOf(objectOf(catalogue[textOf(graph[String(id)]?.class_type)]).output)[Number(output)];
  }

  return Object.values(graph).flatMap(({ class_type: node, inputs }) =>
    Object.entries(inputs).flatMap(([input, value]) => {
      const name = nameOfInput(catalogue, node, input);
      const text = isRunningInput(name) ? textIn(node, input, value) : undefined;
      const readers = isCodeInput(name) ? readersOf(value) : [];
      if (text === undefined && readers.length === 0) return [];
      const digest = hash('sha256', JSON.stringify([node, input, text, ...readers]));
      return [{ node, input, digest, text: [...wordsIn(text), ...readers].join('\n') }];
    }),
  );
}

const LONGEST_TEXTS = 64 * 1024;

/** A text that two ways lead to stands there twice: a few nodes in a row would make more of it than any memory holds. */
function keptShort(texts: unknown): unknown {
  const whole = JSON.stringify(texts ?? null);
  if (whole.length <= LONGEST_TEXTS) return texts;
  return { [hash('sha256', whole)]: [...new Set(wordsIn(texts))] };
}

const wordsIn = (value: unknown): string[] => textsIn(value).filter(isNonBlank);

/** By the digests of their code: what comes along with a project may have been written by anybody. */
const ranHere = ownMarks('comfy-code');

export const wasRunHere = ({ digest }: RunCode): boolean => ranHere.has(digest);

export function noteRunHere(codes: readonly RunCode[]): void {
  for (const { digest } of codes) ranHere.add(digest);
}
