// The maker's video model takes its prompts in a form of its own. What people write is put into it by a language model, which the
// application names once when it starts.
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  assertNimbraPromptFormat,
  type NimbraPromptMode,
  nimbraPromptFault,
} from '../../../config/contracts/nimbra/prompt-format.ts';
import {
  findNimbraPromptInputs,
  type PromptSourceBinding,
} from '../../../config/contracts/nimbra/prompt-inputs.ts';

export interface NimbraPromptRequest {
  readonly text: string;
  readonly mode: NimbraPromptMode;
  readonly projectId: string;
  /** What is connected, and how long the film is to be. */
  readonly context?: unknown;
  readonly signal?: AbortSignal | undefined;
}

export type NimbraPromptRewriter = (request: NimbraPromptRequest) => Promise<string>;

export interface NimbraPreparation extends Omit<NimbraPromptRequest, 'text' | 'mode'> {
  /** Also one that has the form already: it may say less than the model can be told. */
  readonly refresh?: boolean;
  onPreparation?(isActive: boolean): void;
}

export interface NimbraGraphPreparation extends Omit<NimbraPreparation, 'refresh'> {
  readonly sourceBindings?: readonly PromptSourceBinding[];
  readonly authoredByAgent?: boolean;
}

let rewriter: NimbraPromptRewriter | undefined;

export function registerNimbraPromptRewriter(rewrite: NimbraPromptRewriter): void {
  rewriter = rewrite;
}

export async function prepareNimbraPrompt(
  text: unknown,
  mode: NimbraPromptMode,
  { refresh = false, onPreparation, ...rest }: NimbraPreparation,
): Promise<string> {
  if (typeof text !== 'string') assertNimbraPromptFormat(text, mode);
  const { signal } = rest;
  signal?.throwIfAborted();
  if (!refresh && nimbraPromptFault(text, mode) === undefined) return text;
  if (!rewriter) throw failure('NIMBRA_PROMPT_SERVICE_MISSING');
  onPreparation?.(true);
  try {
    const written = await rewriter({ ...rest, text, mode });
    signal?.throwIfAborted();
    assertNimbraPromptFormat(written, mode);
    return written;
  } finally {
    onPreparation?.(false);
  }
}

/** What has to be written into a graph so that all its prompts have the form. One after the other; the first failure ends it. */
export async function nimbraPromptOverrides(
  graph: unknown,
  existing: readonly ComfyInputValue[],
  { sourceBindings = [], authoredByAgent = false, ...rest }: NimbraGraphPreparation,
): Promise<ComfyInputValue[]> {
  const overrides: ComfyInputValue[] = [];
  for (const { id, prompt, mode } of findNimbraPromptInputs(graph, sourceBindings)) {
    const chosen = existing.find(({ node_id, parameter }) => node_id === id && parameter === 'prompt');
    const current = chosen ? chosen.value : prompt;
    const value = await prepareNimbraPrompt(current, mode, { ...rest, refresh: !authoredByAgent });
    if (value !== current) overrides.push({ node_id: id, parameter: 'prompt', value });
  }
  return overrides;
}
