// A recording that gives a workflow its voice. Only a workflow that was reviewed for that, unchanged, may take one.

import {
  comfyInputField,
  type NodeCatalogue,
  takesUpload,
} from '../../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { InputSlot } from '../../../../config/contracts/comfy/frozen-manifest.ts';
import { type ComfyPromptGraph, classOf } from '../../../../config/contracts/comfy/prompt-graph.ts';
import {
  isNonBlank,
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import type { FrozenPolicyPort, RunWorkflow, WorkflowCatalogPort } from '../run-workflow.ts';
import { readComfyAudioVoiceCatalog, type VoiceWorkflowBinding, valueAt } from '../voice-catalog.ts';
import type { StagingCollaborators } from './source-staging.ts';

interface ReferenceCollaborators extends Pick<StagingCollaborators, 'projectRepository'> {
  workflowCatalog: WorkflowCatalogPort;
  frozenPolicy: FrozenPolicyPort;
}

/** Nothing when the request brings no recording, or when the workflow isn't one for voices. */
export async function selectedReferenceAudio(
  { projectRepository, workflowCatalog, frozenPolicy }: ReferenceCollaborators,
  request: JsonObject,
  projectId: string,
  detail: RunWorkflow,
  graph: ComfyPromptGraph,
  schema: NodeCatalogue,
): Promise<VoiceWorkflowBinding | undefined> {
  const { sourceInputKind, sourceInputNodeId, sourceInputParameter, sourceNodeId, canvasId } = request;
  const rule = frozenPolicy.manifest.workflows[detail.id];
  // A request without a source input is an ordinary one, and so is a workflow without a voice
  // catalogue. Only after that does a kind other than audio become an error.
  if (sourceInputKind === undefined || !rule?.voiceCatalog) return undefined;
  if (sourceInputKind !== 'audio') throw new Error('comfy_source_input_kind_invalid');
  // The digest is taken over the JSON text, so the order of keys counts: a graph with the same
  // content in another order is treated as changed. Undefined is turned into null, because it has
  // no JSON text.
  const digest = (value: unknown) => sha256(JSON.stringify(value ?? null));
  if (digest(graph) !== digest(detail.graph)) throw new Error('comfy_audio_reference_workflow_graph_drift');
  const catalog = await readComfyAudioVoiceCatalog({
    modelId: `workflow:${detail.id}`,
    workflowCatalog,
    frozenPolicy,
  });
  const binding = catalog.status === 'ready' && catalog.referenceAudio ? catalog.workflowBinding : undefined;
  // The catalogue reads the workflow by itself. Comparing the source digests makes sure that its
  // binding describes the same workflow that this run has in hand.
  if (catalog.status !== 'ready' || binding?.sourceSha256 !== detail.source_sha256 || !binding) {
    throw new Error('comfy_audio_reference_workflow_invalid');
  }

  const { referenceAudio: audio, referenceText: text } = binding;
  // An input is known by its node and its parameter together. A slot that isn't defined matches
  // nothing, which lets a workflow without a text or a variant slot go through the same checks.
  const isAt = (value: unknown, slot: InputSlot | undefined) =>
    slot !== undefined &&
    objectOf(value).node_id === slot.node_id &&
    objectOf(value).parameter === slot.parameter;
  // The last value given for a slot counts, and the graph's own value only when none is given.
  // With 'a' and then '' for the text, the result is '' and not the default.
  const lastValue = (slot: InputSlot) => {
    const given = listOf(request.inputValues).findLast((value) => isAt(value, slot));
    return given === undefined ? valueAt(graph, slot) : objectOf(given).value;
  };
  const variant = rule.modelDependency?.variantSlot;
  // Sending the variant that the graph already has is allowed; only a different one is drift.
  // Without a variant slot isAt is false, so the graph isn't read.
  const changesVariant = (value: unknown) =>
    isAt(value, variant) && objectOf(value).value !== valueAt(graph, variant!);
  if (listOf(request.inputValues).some(changesVariant)) {
    throw new Error('comfy_audio_reference_model_variant_drift');
  }
  // The request must point at the very slot that the catalogue names. That input must hold a file
  // name as text, since one linked to another node has nothing to replace.
  const isSlot = isAt({ node_id: sourceInputNodeId, parameter: sourceInputParameter }, audio);
  if (!isSlot || classOf(graph[audio.node_id]) !== 'LoadAudio' || typeof valueAt(graph, audio) !== 'string') {
    throw new Error('comfy_audio_reference_slot_invalid');
  }
  if (!takesUpload(comfyInputField(schema, 'LoadAudio', audio.parameter), 'audio'))
    throw new Error('comfy_source_audio_type_unsupported');
  // The recording fills the audio slot and the request's values fill the text. A binding from the
  // canvas on either would compete for the same input.
  if (listOf(request.sourceBindings).some((value) => isAt(value, audio) || isAt(value, text))) {
    throw new Error('comfy_audio_reference_binding_conflict');
  }
  // A blank text given on top of a good default fails as well, because the value that would really
  // be used is the one checked.
  if (catalog.referenceTextRequired && !(text && isNonBlank(lastValue(text)))) {
    throw new Error('comfy_audio_reference_text_required');
  }
  const project = await projectRepository.openProject(projectId, {
    canvasId: isNonEmptyText(canvasId) ? canvasId : undefined,
  });
  const target = project.document.nodes.find(({ id }) => id === sourceNodeId);
  // The recording is meant for a node on the canvas, so that node must exist in this project and
  // be an audio node.
  if (project.projectId !== projectId || target?.type !== 'audio') {
    throw new Error('comfy_audio_reference_target_missing');
  }
  return binding;
}
