// What the server needs to know to run a workflow or a product for a node.
import type { ComfyInputValue } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import type { ComfyRunRequest } from '../../../config/contracts/comfy/run-requests.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import type { ControlValues } from '../../../config/contracts/models/model-controls.ts';
import { dataOf, type NodeData } from '../../../config/contracts/node-data/node-data.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { type MediaInputSlot, placeReferences } from '../../media-actions/inputs/bind-connected-inputs.ts';
import { localMediaBundle } from '../../media-actions/workflows/media-product-bundles.ts';
import { chosenModelFiles } from '../../media-actions/workflows/model-file-controls.ts';
import { selectProductWorkflowId } from '../../media-actions/workflows/product-workflow.ts';
import {
  graphControlKeys,
  OF_SECRET,
  resolvedWorkflowBinding,
} from '../../media-actions/workflows/workflow-bindings.ts';
import {
  checkWorkflowInputBindings,
  singleWorkflowMediaInput,
  workflowControlValues,
} from '../../media-actions/workflows/workflow-inputs.ts';
import { workflowPrompt } from '../executor/generation-prompt.ts';
import type { GenerationRun } from '../executor/generation-run.ts';
import type { VoiceConditioning } from '../voices/voice-conditioning.ts';
import { askedShape } from './asked-shape.ts';
import { readProductRun } from './product-run.ts';
import { regionEditRequest } from './region-edit.ts';
import { foundInputValues, reviewedInputValues, seedAskedFor } from './workflow-input-values.ts';

/** An input of a graph that takes a medium. */
export interface WorkflowMediaSlot extends MediaInputSlot {
  readonly node_id: string;
  readonly parameter: string;
}

/**
 * A workflow with its graph already read. The slots may be empty: then no medium can be handed to
 * it.
 */
export interface RoutedWorkflow {
  readonly id: string;
  readonly graph: JsonObject;
  readonly slots: readonly WorkflowMediaSlot[];
}

const REDRAW = 'image.redraw';

/** The workflow that a route runs for what is connected. */
export async function readRoutedWorkflow(
  backend: Pick<LocalBackend, 'workflowDetail'>,
  route: MediaRoute,
  operation: string,
  references: readonly ConnectedMediaReference[],
): Promise<RoutedWorkflow> {
  // A reference without a role counts as a plain 'reference', since the roles help to choose the
  // workflow.
  const roles = references.map(({ role = 'reference' }) => role);
  const id = selectProductWorkflowId(localMediaBundle(route.modelId), route, operation, roles);
  if (!id) throw failure('MEDIA_WORKFLOW_REQUIRED');
  const detail = objectOf(await backend.workflowDetail({ id, includeGraph: true }));
  // A graph saved in the format of the editor can't be run, so it is refused before anything is
  // looked up in it.
  if (detail.format === 'ui') throw failure('workflow_executable_snapshot_required');
  if (!isObject(detail.graph)) throw failure('MEDIA_WORKFLOW_GRAPH_INVALID');
  return { id, graph: detail.graph, slots: slotsOf(id, detail.graph) };
}

function slotsOf(workflowId: string, graph: JsonObject): WorkflowMediaSlot[] {
  const binding = resolvedWorkflowBinding(workflowId);
  if (!binding) {
    // For a workflow without a binding, its one media input is used if there is exactly a single
    // one to be found; otherwise it gets no slot, and nothing is guessed.
    const only = singleWorkflowMediaInput(graph);
    return only ? [{ ...only, maxItems: 1 }] : [];
  }
  const { source, sources = [] } = binding;
  // The single source stands before the others. The order counts, because sourceOf takes the first
  // slot of the fitting kind for the edited medium.
  return [
    ...(source ? [{ ...source, maxItems: 1 }] : []),
    ...sources.map(({ role, maximum, ...place }) => ({ ...place, roles: [role], maxItems: maximum })),
  ];
}

/**
 * Builds the request in one of three ways, on the same shared fields: a product by its selection,
 * a voice by the places that its binding names, and any other workflow by its input values and
 * source. The first that applies returns, so a product route reads no workflow here.
 */
export async function comfyRunRequest(run: GenerationRun): Promise<ComfyRunRequest> {
  const { backend, request, route, sourceNodeId, agentScope, audio } = run;
  const { projectId, canvasId, node, kind, operation, workflowVoicePreview, clip, forPhone } = request;
  const data = dataOf(node);
  const { connectedInputAssets: references = [], voiceAdjustment } = data;
  // Optional fields are spread in only where they have a value, so the request doesn't carry them
  // as undefined.
  const shared: ComfyRunRequest = {
    projectId,
    canvasId,
    operation,
    ...agentScope,
    ...(forPhone && { forPhone }),
    ...audio,
    sourceNodeId: workflowVoicePreview ? request.sourceNodeId : sourceNodeId,
    ...(workflowVoicePreview && { audioPreview: 'voice' }),
    ...(clip && { clipTaskId: clip.taskId }),
    ...(kind === 'audio' && voiceAdjustment && { voiceAdjustment }),
  };
  if (route.productId) {
    const { selection } = await readProductRun(backend, route.productId, request, references);
    return { ...shared, productSelection: selection, ...(operation === 'edit' && regionEditRequest(node)) };
  }
  const workflow = await readRoutedWorkflow(backend, route, operation, references);
  const valuesFor = (settings: NodeData) => inputValues(workflow, settings, kind);
  if (request.voice) {
    // A voice binding that names no place for the text gives undefined; then the values are found
    // as for any other workflow.
    const spoken = spokenValues(request.voice, data) ?? valuesFor(data);
    return { ...shared, workflowId: workflow.id, ...imitatedVoice(request.voice, spoken) };
  }
  // A workflow that enlarges its films would make each further one larger. That of a clip was planned.
  const isFilmAgain = kind === 'video' && operation === 'generate' && node.type !== 'clip';
  // Only the input values are made from this changed copy. The source and the inherited size are
  // still read from the data of the node itself.
  const asked = isFilmAgain ? withoutMeasuredLength(askedShape(node, operation)) : data;
  const values = valuesFor(asked);
  return {
    ...shared,
    workflowId: workflow.id,
    inputValues: values,
    ...sourceOf(workflow, references, data, request),
    ...(resolvedWorkflowBinding(workflow.id) && inheritedSize(data, values)),
  };
}

/** How long the film is that the card shows says nothing about the next one. */
const withoutMeasuredLength = (data: NodeData): NodeData =>
  data.assetId && data.durationSeconds === undefined ? { ...data, duration: undefined } : data;

/** Few pictures have a size that the workflow can make exactly. One that somebody typed in was checked already. */
function inheritedSize(
  { mediaActionId, modelParameterIntent: typed = {} }: NodeData,
  values: readonly ComfyInputValue[],
): Partial<ComfyRunRequest> {
  // Each node that has received a width counts as one that sets the size. If there is none,
  // nothing about the size is sent.
  const inheritedImageSizeNodeIds = values
    .filter(({ parameter }) => parameter === 'width')
    .map(({ node_id }) => node_id);
  const isTyped = typed.width !== undefined || typed.height !== undefined;
  // Applies to a redraw alone, and only if neither width nor height was typed in; one of the two
  // is enough to rule it out.
  if (mediaActionId !== REDRAW || isTyped || inheritedImageSizeNodeIds.length === 0) return {};
  return { mediaActionId, inheritedImageSizeNodeIds };
}

/** A workflow that was reviewed for voices says where it takes the text. */
function spokenValues({ workflowBinding }: VoiceConditioning, data: NodeData): ComfyInputValue[] | undefined {
  const { prompt, seed } = objectOf(workflowBinding);
  if (!isObject(prompt)) return undefined;
  const values = [{ ...prompt, value: workflowPrompt(data, 'audio') }];
  // The seed is sent only if the binding has a place for it.
  if (isObject(seed)) values.push({ ...seed, value: seedAskedFor(data) } as never);
  return values as unknown as ComfyInputValue[];
}

/** The workflow says where it takes the recording, and where what is said in it. */
function imitatedVoice(
  { conditioning = [], voiceText, workflowBinding }: VoiceConditioning,
  values: readonly ComfyInputValue[],
): Partial<ComfyRunRequest> {
  const { referenceAudio, referenceText } = objectOf(workflowBinding);
  // The binding gives the place only. Kind, role and the limit of one recording are added, so that
  // it can be used like any other slot.
  const slot = { ...objectOf(referenceAudio), kind: 'audio', maxItems: 1, roles: ['reference'] };
  // The spoken words are sent only if the workflow has a place for them and the text is known.
  const words = isObject(referenceText) && voiceText ? [{ ...referenceText, value: voiceText }] : [];
  // The words follow the other values. Only the first recording is used, and without one no source
  // is named.
  return {
    inputValues: [...values, ...(words as ComfyInputValue[])],
    ...(conditioning[0] && selected(slot as unknown as WorkflowMediaSlot, conditioning[0].assetId)),
  };
}

function inputValues({ id, graph }: RoutedWorkflow, data: NodeData, kind: string): ComfyInputValue[] {
  const binding = resolvedWorkflowBinding(id);
  // Without a binding, the places for prompt and settings are searched for in the graph, and the
  // controls of the card are matched by their keys.
  if (!binding) return [...foundInputValues(graph, { data, kind }), ...ownControlValues(graph, data)];
  // Checked against the graph first, since the values below are placed by what the binding says.
  checkWorkflowInputBindings(graph, binding);
  // Splits the controls of the card in two: chosen model files become values of their own, and
  // only the others are handed on as controls of the workflow, so that no file choice is treated
  // as one of them.
  const { values, others } = chosenModelFiles(graph as ComfyPromptGraph, data.mediaControls);
  const settings = { ...data, ...(data.mediaControls && { mediaControls: others as ControlValues }) };
  return [...reviewedInputValues(id, { data, kind }), ...workflowControlValues(binding, settings), ...values];
}

/** A key says which input it belongs to, so that nothing else about the workflow has to be known. */
function ownControlValues(graph: JsonObject, { mediaControls = {} }: NodeData): ComfyInputValue[] {
  // Computes the key of every input in the graph and turns that round into a table from key to
  // place, so that a control finds its input without its key being taken apart.
  const keyOf = graphControlKeys(graph);
  const places = new Map(
    Object.entries(graph).flatMap(([node_id, node]) =>
      Object.keys(objectOf(objectOf(node).inputs)).map((parameter) => [
        keyOf(node_id, parameter),
        { node_id, parameter },
      ]),
    ),
  );
  return Object.entries(mediaControls).map(([key, value]) => {
    // Cards of before have no more than that of a secret.
    const place = places.get(key) ?? places.get(key + OF_SECRET);
    // A control that fits no input stops the run. Left out silently, the workflow would run with
    // another setting than the card shows.
    if (!place) throw failure('MEDIA_WORKFLOW_CONTROL_UNKNOWN');
    return { ...place, value };
  });
}

/** What the run starts from: the picture that is edited, or what is connected. A workflow of one's own takes that of its card, too. */
function sourceOf(
  { id, slots }: RoutedWorkflow,
  references: readonly ConnectedMediaReference[],
  { sourceAssetId, assetId }: NodeData,
  { kind, operation }: Pick<GenerationRun['request'], 'kind' | 'operation'>,
): Partial<ComfyRunRequest> {
  // The first slot that takes the same kind of medium as the one being made, such as a picture for
  // a picture.
  const ownSlot = slots.find((slot) => slot.kind === kind);
  const edited = operation === 'generate' ? undefined : sourceAssetId || assetId;
  // The edited medium goes before all connected ones, which aren't placed in that case. If no slot
  // takes its kind, the connected ones are tried after all.
  if (edited && ownSlot) return selected(ownSlot, edited);
  const { placed } = placeReferences(slots, references);
  const [first, ...others] = placed;
  // Nothing connected has found a place. What the card itself shows is then used only for a
  // workflow without a binding; one with a binding gets no source.
  if (!first) return assetId && ownSlot && !resolvedWorkflowBinding(id) ? selected(ownSlot, assetId) : {};
  if (others.length === 0) return selected(first.slot, first.reference.assetId);
  // Several sources are named by the node that each comes from, together with its place in the
  // graph. A single one is named by its asset instead.
  return {
    sourceBindings: placed.map(({ slot: { node_id, parameter }, reference }) => ({
      sourceNodeId: reference.nodeId,
      node_id,
      parameter,
      kind: reference.kind,
      ...(reference.role && { role: reference.role }),
    })),
  };
}

/**
 * Names one asset and the one input that takes it. It serves edited media, single references and
 * voice recordings alike.
 */
const selected = (
  { node_id, parameter, kind }: WorkflowMediaSlot,
  assetId: string,
): Partial<ComfyRunRequest> => ({
  sourceAssetId: assetId,
  sourceInputNodeId: node_id,
  sourceInputParameter: parameter,
  // A picture is what goes without saying; the server refuses to be told.
  ...(kind !== 'image' && { sourceInputKind: kind }),
});
