// What a prompt has ComfyUI run as code, read or write. A phone has only such things done that its user has written or done on
// this computer: whoever holds the phone would otherwise have what ComfyUI can do here.
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  comfyInputChoices,
  comfyInputDefault,
  comfyInputField,
  type NodeCatalogue,
} from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import { carriesText, isRunningInput } from '../../../config/contracts/comfy/running-inputs.ts';
import { isNonBlank, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { machineFolder } from '../../files/machine-folder.ts';

export interface RunCode {
  /** The class of its node. */
  readonly node: string;
  readonly input: string;
  /** Of what is run there, with all texts that lead to it. */
  readonly digest: string;
  /** Those texts, for whoever reads them first. */
  readonly text: string;
}

export function codeIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): RunCode[] {
  const texts = new Map<string, unknown>();

  /** What is left of a value once all is gone that its user chose from a list, or that can't be run. */
  function textIn(type: string, name: string, value: unknown): unknown {
    if (isComfyConnection(value)) return textFrom(String(value[0]), value[1]);
    const field = comfyInputField(catalogue, type, name);
    if (comfyInputChoices(field)?.includes(value) || comfyInputDefault(field) === value) return undefined;
    return wordsIn(value).length > 0 ? value : undefined;
  }

  function textFrom(id: string, output: number): unknown {
    const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
    if (!node || !carriesText(listOf(objectOf(catalogue[node.class_type]).output)[output])) return undefined;
    if (!texts.has(id)) {
      // A node that leads to itself ends here.
      texts.set(id, undefined);
      texts.set(id, textsOf(node));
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

  return Object.values(graph).flatMap(({ class_type: node, inputs }) =>
    Object.entries(inputs).flatMap(([input, value]) => {
      const text = isRunningInput(`${node} ${input}`) ? textIn(node, input, value) : undefined;
      if (text === undefined) return [];
      const digest = hash('sha256', JSON.stringify([node, input, text]));
      return [{ node, input, digest, text: wordsIn(text).join('\n') }];
    }),
  );
}

const wordsIn = (value: unknown): string[] => {
  if (typeof value === 'object' && value !== null) return Object.values(value).flatMap(wordsIn);
  return isNonBlank(value) ? [value] : [];
};

/** Each has an empty file of its own, beside the projects: what comes along with one may have been written by anybody. */
const fileOf = ({ digest }: RunCode): string => join(machineFolder(), 'comfy-code', digest);

export const wasRunHere = (code: RunCode): boolean => existsSync(fileOf(code));

export function noteRunHere(codes: readonly RunCode[]): void {
  try {
    if (codes.length > 0) mkdirSync(join(machineFolder(), 'comfy-code'), { recursive: true, mode: 0o700 });
    for (const code of codes) writeFileSync(fileOf(code), '');
  } catch (error) {
    // Then a phone can't have it done.
    console.error('[comfy] what was run here could not be noted', error);
  }
}
