// Before a film is asked for on ComfyUI: its prompts get the form of the maker's video model, where that is the model, and a
// workflow of linked clips has to save the frame that the next clip begins with.

import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import {
  canvasContextText,
  resolveConnectedInputSources,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import { checkContinuityWorkflowClasses } from '../../../config/contracts/comfy/nimbra-continuity.ts';
import type { ComfyRunRequest } from '../../../config/contracts/comfy/run-requests.ts';
import type { ComfySourceBinding } from '../../../config/contracts/comfy/source-binding.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { findNimbraPromptInputs } from '../../../config/contracts/nimbra/prompt-inputs.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { type GenerationRun, pageUpdate } from '../executor/generation-run.ts';
import { nimbraPromptOverrides } from './prompt-preparation.ts';

/** What is to be run, as far as it can be read before. */
interface ReadRun {
  readonly graph: JsonObject;
  readonly sourceBindings: readonly ComfySourceBinding[];
  /** Places that get the connected texts besides their own. */
  readonly takesContext: boolean;
}

export interface NimbraRun {
  /** With its prompts in their form. It may cost a turn of a language model. */
  written(asked: ComfyRunRequest): Promise<ComfyRunRequest>;
}

/** Nothing for a run of another model. Fails where linked clips couldn't go on from each other. */
export async function readNimbraRun(
  run: GenerationRun,
  asked: ComfyRunRequest,
): Promise<NimbraRun | undefined> {
  const { kind, clip } = run.request;
  if (kind !== 'video') return undefined;
  const read = await readRun(run, asked);
  if (findNimbraPromptInputs(read.graph).length === 0) return undefined;
  if (clip?.isChained && !asked.productSelection) requireContinuity(read.graph);
  return { written: (checked) => withPromptsWritten(run, read, checked) };
}

async function withPromptsWritten(
  run: GenerationRun,
  { graph, sourceBindings, takesContext }: ReadRun,
  asked: ComfyRunRequest,
): Promise<ComfyRunRequest> {
  const { node, projectId, signal, requestSource, onOperation } = run.request;
  const { connectedInputAssets: references = [], durationSeconds } = dataOf(node);
  const context = takesContext ? await contextOf(run, sourceBindings) : '';
  const overrides = await nimbraPromptOverrides(graph, asked.inputValues ?? [], {
    sourceBindings,
    authoredByAgent: requestSource === 'agent',
    projectId,
    signal,
    context: {
      references: references.map(({ kind: medium, role = 'reference' }) => ({ kind: medium, role })),
      ...(durationSeconds !== undefined && { durationSeconds }),
      ...(context && { sourceText: context }),
    },
    onPreparation: (isActive) =>
      onOperation?.(pageUpdate(node.id, isActive ? 'prompt-writing' : 'preparation')),
  });
  const written = asked.productSelection
    ? { productSelection: withPrompts(asked.productSelection, graph, overrides) }
    : { inputValues: withValues(asked.inputValues ?? [], overrides) };
  const digest = context && { preparedNimbraContextSha256: sha256Hex(JSON.stringify(context)) };
  return { ...asked, ...written, ...digest };
}

async function readRun({ backend }: GenerationRun, asked: ComfyRunRequest): Promise<ReadRun> {
  if (asked.productSelection) {
    const compiled = objectOf(await backend.modelProductCompile({ ...asked.productSelection }));
    return {
      graph: objectOf(compiled.workflowGraph),
      sourceBindings: listOf(compiled.sourceBindings) as ComfySourceBinding[],
      takesContext: listOf(compiled.contextTextBindings).length > 0,
    };
  }
  const detail = await backend.workflowDetail({ id: asked.workflowId!, includeGraph: true });
  const { sourceBindings = [] } = asked;
  return { graph: objectOf(objectOf(detail).graph), sourceBindings, takesContext: false };
}

function requireContinuity(graph: JsonObject): void {
  const { valid, missing } = checkContinuityWorkflowClasses(graph);
  if (!valid) throw failure('NIMBRA_CONTINUITY_CLASSES_MISSING', { classes: missing.join('、') });
}

/** The texts that are connected, as the server will read them: it refuses a prompt that was written for others. */
async function contextOf(
  { backend, request }: GenerationRun,
  bindings: readonly ComfySourceBinding[],
): Promise<string> {
  const { projectId, canvasId, node } = request;
  const opened = await backend.projectOpen({ projectId, ...(canvasId && { canvasId }) });
  const stored = opened?.document.nodes.find(({ id }) => id === node.id);
  if (!opened || !stored) return '';
  const isBound = (id: string) => bindings.some(({ sourceNodeId }) => sourceNodeId === id);
  const texts = resolveConnectedInputSources(opened.document, node.id)
    .filter(({ edge }) => edge.targetPortId !== 'in_source_frame')
    .map((source) => source.node)
    .filter((each) => each.type === 'text' && !isBound(each.id) && !currentProjectMediaAssetId(each));
  return canvasContextText(stored, [...new Set(texts)]);
}

function withValues(
  given: readonly ComfyInputValue[],
  overrides: readonly ComfyInputValue[],
): ComfyInputValue[] {
  const isReplaced = ({ node_id, parameter }: ComfyInputValue) =>
    overrides.some((each) => each.node_id === node_id && each.parameter === parameter);
  return [...given.filter((value) => !isReplaced(value)), ...overrides];
}

/** A product writes its graph by itself: the words go where it had them from. */
function withPrompts(
  selection: NonNullable<ComfyRunRequest['productSelection']>,
  graph: JsonObject,
  overrides: readonly ComfyInputValue[],
): NonNullable<ComfyRunRequest['productSelection']> {
  const parameters = { ...selection.parameters };
  for (const { node_id, value } of overrides) {
    const before = textOf(objectOf(objectOf(graph[node_id]).inputs).prompt);
    const name = Object.keys(parameters).find((each) => parameters[each] === before) ?? 'prompt';
    parameters[name] = textOf(value);
  }
  return { ...selection, parameters };
}
