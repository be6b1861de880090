// What texts the nodes of a prompt are given, by themselves or by others that lead to them.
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
} from '../../../config/contracts/comfy/prompt-graph.ts';
import { carriesText } from '../../../config/contracts/comfy/running-inputs.ts';
import {
  isNonBlank,
  isObject,
  listOf,
  objectOf,
  textOf,
  textsIn,
} from '../../../config/contracts/json-values.ts';

export function readTexts(graph: ComfyPromptGraph, catalogue: NodeCatalogue) {
  const texts = new Map<string, unknown>();

  /** What is left of a value once all is gone that its user chose from a list, or that can't be run. */
  function textIn(type: string, name: string, value: unknown): unknown {
    if (isComfyConnection(value)) return textFrom(value);
    // ComfyUI takes it out of there, also where it is a link.
    if (isObject(value) && Object.hasOwn(value, '__value__')) return textIn(type, name, value.__value__);
    const field = comfyInputField(catalogue, type, name);
    if (comfyInputChoices(field)?.includes(value) || comfyInputDefault(field) === value) return undefined;
    // A node that asks for a text gets all of such a value as one, with its names.
    if (hasOddNames(value)) return JSON.stringify(value);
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

  /** Of what a link brings. Nothing where none does. ComfyUI counts the outputs from the end, too. */
  function typeOf(value: unknown): unknown {
    const [id, output] = isComfyConnection(value) ? value : [];
    return listOf(objectOf(catalogue[textOf(graph[String(id)]?.class_type)]).output).at(Number(output));
  }

  return { textIn, textsOf, typeOf };
}

const hasOddNames = (value: unknown): boolean =>
  typeof value === 'object' &&
  Object.entries(value ?? {}).some(([name, member]) => !/^\w*$/.test(name) || hasOddNames(member));

const LONGEST_TEXTS = 64 * 1024;

/** A text that two ways lead to stands there twice: a few nodes in a row would make more of it than any memory holds. */
function keptShort(texts: unknown): unknown {
  const whole = JSON.stringify(texts ?? null);
  if (whole.length <= LONGEST_TEXTS) return texts;
  return { [hash('sha256', whole)]: [...new Set(wordsIn(texts))] };
}

export const wordsIn = (value: unknown): string[] => textsIn(value).filter(isNonBlank);
