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
import { isNonBlank, isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { isSeedInput } from './open-values.ts';

/**
 * All texts that a node passes on. As JSON, they are no longer than their digest: many ways may lead to the same ones, which
 * would otherwise stand there once for each. By its `settings` it may cut others out of them, which nobody has read.
 */
function passOn(texts: unknown, settings: string) {
  const digest = hash('sha256', JSON.stringify([texts, settings]));
  const parts = partsOfName(texts);
  return { texts, toJSON: () => digest, parts: () => parts };
}

export function readTexts(graph: ComfyPromptGraph, catalogue: NodeCatalogue) {
  const passedOn = new Map<string, ReturnType<typeof passOn> | undefined>();
  const settings = new Map<string, string>();

  /** What is left of a value once all is gone that its user chose from a list, or that can't be run. */
  function textIn(type: string, name: string, value: unknown): unknown {
    const bare = unwrapped(value);
    if (bare !== value) return textIn(type, name, bare);
    if (isComfyConnection(value)) return textFrom(value);
    const field = comfyInputField(catalogue, type, name);
    if (comfyInputChoices(field)?.includes(value) || comfyInputDefault(field) === value) return undefined;
    // A node that asks for a text gets all of such a value as one, with its names.
    if (hasOddNames(value)) return JSON.stringify(value);
    return wordsIn(value).length > 0 ? value : undefined;
  }

  function textFrom(link: PromptLink): unknown {
    if (!carriesText(typeOf(link))) return undefined;
    const [id, output] = [String(link[0]), link[1]];
    if (!passedOn.has(id)) readUpTo(id);
    const texts = passedOn.get(id);
    return texts && { output, texts };
  }

  /** What leads to a node is read before it: a chain of them may be longer than calls can be nested. */
  function readUpTo(last: string): void {
    const ahead = [last];
    const read = new Set<string>();
    while (ahead.length > 0) {
      const id = ahead.at(-1)!;
      if (!passedOn.has(id)) {
        // A node that leads to itself ends here.
        passedOn.set(id, undefined);
        ahead.push(...makersOf(graph[id]!).filter((maker) => !passedOn.has(maker)));
        continue;
      }
      ahead.pop();
      if (read.has(id)) continue;
      read.add(id);
      const texts = textsOf(graph[id]!);
      settings.set(id, hash('sha256', JSON.stringify(settingsOf(graph[id]!))));
      if (texts !== undefined) passedOn.set(id, passOn(texts, settings.get(id)!));
    }
  }

  const makersOf = ({ inputs }: ComfyPromptGraph[string]) =>
    Object.values(inputs)
      .map(unwrapped)
      .filter((value) => isComfyConnection(value) && (carriesText(typeOf(value)) || isNumber(typeOf(value))))
      .map((value) => String((value as PromptLink)[0]));

  function textsOf({ class_type: type, inputs }: ComfyPromptGraph[string]): unknown {
    const given = Object.entries(inputs).flatMap(([name, value]) => {
      const text = textIn(type, name, value);
      return text === undefined ? [] : [[`${type} ${name}`, text]];
    });
    return given.length > 0 ? Object.fromEntries(given) : undefined;
  }

  /** Its numbers and choices, also those that other nodes bring. */
  function settingsOf({ class_type: type, inputs }: ComfyPromptGraph[string]): unknown[] {
    const makesText = listOf(objectOf(catalogue[type]).output).some(carriesText);
    return Object.entries(inputs).flatMap(([name, given]) => {
      const value = unwrapped(given);
      // One that nobody means changes with each run; what another node counts may say where a text is cut.
      if (makesText && isSeedInput(catalogue, type, name)) return [];
      if (isComfyConnection(value)) return [[name, value[1], settings.get(String(value[0]))]];
      const isChosen = comfyInputChoices(comfyInputField(catalogue, type, name))?.includes(value);
      return isChosen || ['number', 'boolean'].includes(typeof value) ? [[name, value]] : [];
    });
  }

  /** Of what a link brings. Nothing where none does. ComfyUI counts the outputs from the end, too. */
  function typeOf(value: unknown): unknown {
    const [id, output] = isComfyConnection(value) ? value : [];
    return listOf(objectOf(catalogue[textOf(graph[String(id)]?.class_type)]).output).at(Number(output));
  }

  return { textIn, textsOf, typeOf };
}

const isNumber = (type: unknown): boolean => /^(?:INT|FLOAT|BOOLEAN)$/.test(String(type));

/** ComfyUI takes a value out of there, also where it is a link. */
function unwrapped(value: unknown): unknown {
  let bare = value;
  while (isObject(bare) && Object.hasOwn(bare, '__value__')) bare = bare.__value__;
  return bare;
}

const hasOddNames = (value: unknown): boolean =>
  typeof value === 'object' &&
  Object.entries(value ?? {}).some(([name, member]) => !/^\w*$/.test(name) || hasOddNames(member));

/** What several ways lead to stands there once; what `seen` holds was told before. */
export function wordsIn(value: unknown, seen = new Set<unknown>()): string[] {
  const words: string[] = [];
  const ahead = [value];
  while (ahead.length > 0) {
    const next = ahead.pop();
    if (isNonBlank(next)) words.push(next);
    if (typeof next !== 'object' || next === null || seen.has(next)) continue;
    seen.add(next);
    for (const member of Object.values(next).reverse()) ahead.push(member);
  }
  return words;
}

const MOST_PARTS = 50;
const LONGEST_NAME = 16 * 1024;

/** The same as one name, in which a part may come several times. Nothing where that is longer than any name. */
export function partsOfName(value: unknown): string[] | undefined {
  if (typeof value !== 'object' || value === null) return isNonBlank(value) ? [value] : [];
  if ('parts' in value && typeof value.parts === 'function') return value.parts();
  const parts: string[] = [];
  for (const member of Object.values(value)) {
    const more = partsOfName(member);
    if (!more) return undefined;
    parts.push(...more);
    const isName = parts.length <= MOST_PARTS && parts.join('').length <= LONGEST_NAME;
    if (parts.length > 1 && !isName) return undefined;
  }
  return parts;
}
