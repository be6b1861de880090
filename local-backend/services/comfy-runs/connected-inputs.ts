/*
 * Fills a graph's inputs from the nodes that are connected to its own on the canvas. Every edge must be used: one that is
 * silently dropped gives a wrong picture.
 */

import { isScriptSemanticNode } from '../../../config/canvas-model/document/legacy-script.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import {
  composeCanvasReferencePrompt,
  readCanvasNodeText,
  readCanvasNodeTitle,
  resolveConnectedInputSources,
} from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyInputValue, RunEndpoint } from '../../../config/contracts/comfy/comfy-run.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { StagedInput, StageSource, StagingCollaborators } from './source-staging.ts';

/**
 * Each value names its place in the graph by node_id and parameter. Media and context values also
 * carry a sourceReference that tells where they came from; plain text bindings do not.
 */
export interface ConnectedInputs {
  values: (ComfyInputValue & { sourceReference?: JsonObject; reviewedUploadKind?: string })[];
  unusedSourceReferences: JsonObject[];
}

/**
 * requireBindings checks the first four fields. The role is only copied into the source reference,
 * and reviewedUploadKind counts only in a product run.
 */
interface Binding {
  sourceNodeId: string;
  node_id: string;
  parameter: string;
  kind: string;
  role?: string;
  reviewedUploadKind?: string;
}

/** What a film's own inputs say of connected media that no binding names. */
export interface SourceCoverage {
  /**
   * Ids that count as used from the start, so they need no binding.
   */
  covered: string[];
  /**
   * Ids of nodes that are added to the incoming ones although no direct edge leads from them. They
   * must then be used like the others.
   */
  indirect: string[];
  /**
   * Handed through to the result as unusedSourceReferences, without a check here.
   */
  unused: JsonObject[];
}

export interface ConnectedInputsCollaborators extends Pick<StagingCollaborators, 'projectRepository'> {
  stageSource: StageSource;
  coverage?: (document: CanvasDocument, target: CanvasNode, request: JsonObject) => SourceCoverage;
}

const MAX_BINDINGS = 50;
/**
 * In characters of the joined reference text, headings included.
 */
const MAX_REFERENCE = 12_000;
const KINDS = ['text', 'image', 'audio', 'video'];
/**
 * Node classes whose prompt input may already contain the reference text when the request carries
 * a prepared digest.
 */
const MAKER_PROMPTS = ['OrvexNimbraImageToVideo', 'OrvexNimbraReferenceToVideo'];

/** The texts of a node that a prompt may take, in their order. */
export function comfyTextBindingCandidates(node: CanvasNode): string[] {
  const data = objectOf(node.data);
  const fields =
    node.type === 'script'
      ? ['rawScript', 'sceneSummary', 'text']
      : ['text', 'prompt', 'description', 'outputText', 'customNodeInstruction'];
  // A text node that holds a script offers its summary too, as the last candidate.
  if (node.type === 'text' && isScriptSemanticNode(node)) fields.push('sceneSummary');
  return fields.map((field) => textOf(data[field]));
}

/**
 * The returned function fills the explicit bindings first, then the context texts, and last checks
 * that each incoming node was used. An error at any step ends the call, so the caller never gets a
 * partly filled list.
 */
export function createConnectedInputs({
  projectRepository,
  stageSource,
  coverage,
}: ConnectedInputsCollaborators) {
  return async (
    request: JsonObject,
    projectId: string,
    endpoint: RunEndpoint,
    graph: ComfyPromptGraph,
    schema: NodeCatalogue,
  ): Promise<ConnectedInputs> => {
    // Without the field nothing is opened and no edge is checked. An empty list is different: it
    // goes on, and fails if a connected node stays unused.
    if (request.sourceBindings === undefined) return { values: [], unusedSourceReferences: [] };
    const bindings = requireBindings(request.sourceBindings);
    const canvasId = isNonEmptyText(request.canvasId) ? request.canvasId : undefined;
    const { document } = await projectRepository.openProject(projectId, { canvasId });
    if (!Array.isArray(document?.nodes) || !Array.isArray(document.edges)) {
      throw new Error('comfy_source_document_unavailable');
    }
    const target = document.nodes.find(({ id }) => id === request.sourceNodeId);
    if (!target) throw new Error('comfy_source_target_missing');
    const execution = objectOf(request.productExecution);
    const isProduct = isObject(request.productExecution);

    // Source-frame edges are left out, so they need no binding here. In a product run a model or
    // lora node counts only if it holds a media asset; otherwise the final check would refuse it
    // as unmapped.
    const sources = resolveConnectedInputSources(document, target.id)
      .filter(({ edge }) => edge.targetPortId !== 'in_source_frame')
      .map(({ node }) => node)
      .filter(
        (node) => !isProduct || !['model', 'lora'].includes(node.type) || currentProjectMediaAssetId(node),
      );
    // Keyed by node id, so two edges from the same node are one entry and a single use satisfies
    // both.
    const incoming = new Map(sources.map((node) => [node.id, node]));
    const covered = coverage?.(document, target, request) ?? { covered: [], indirect: [], unused: [] };
    for (const id of covered.indirect) {
      const node = document.nodes.find((each) => each.id === id);
      if (node) incoming.set(id, node);
    }
    // Comes after the indirect nodes are added, so those can be spoken sources as well.
    const spoken = spokenSources(request, target, incoming);
    const used = new Set([...covered.covered, ...spoken]);
    const filled = new Set<string>();
    // Keeps promises rather than results, so one medium that is bound to two inputs is staged
    // once.
    const uploads = new Map<string, Promise<StagedInput>>();
    const values: ConnectedInputs['values'] = [];

    for (const binding of bindings) {
      const { sourceNodeId, node_id, parameter, kind, role, reviewedUploadKind } = binding;
      // The target's own medium has no incoming edge, so it is let through here before the lookup
      // that requires one.
      const isOwn = isProduct && sourceNodeId === target.id && isOwnMedia(execution, target, kind);
      const source = isOwn ? target : incoming.get(sourceNodeId);
      if (!source) throw new Error('comfy_source_edge_missing');
      // Serialized as a pair so that different places cannot share a key: joined plainly, "1" with
      // "23" and "12" with "3" would both be "123".
      const place = JSON.stringify([node_id, parameter]);
      // Outside a product run a source serves one binding only, and a spoken or covered source
      // none. In a product run it may serve several. A place in the graph is filled once in both
      // cases.
      if ((!isProduct && used.has(sourceNodeId)) || filled.has(place)) {
        throw new Error('comfy_source_binding_conflict');
      }
      // The own medium is no edge and must not count towards the edge check.
      if (!isOwn) used.add(sourceNodeId);
      filled.add(place);
      const field = fieldOf(graph, schema, node_id, parameter);
      if (kind === 'text') {
        if (field[0] !== 'STRING') throw new Error('comfy_source_text_type_unsupported');
        const texts = comfyTextBindingCandidates(source).map((text) => text.trim());
        // Equal texts are taken once and blank ones dropped: the candidates "a cat ", "a cat" and
        // "at night" become two lines, "a cat" and "at night".
        const value = [...new Set(texts.filter(Boolean))].join('\n');
        if (!value) throw new Error('comfy_source_text_missing');
        values.push({ node_id, parameter, value });
        continue;
      }
      // The node's options must mark the input as an upload of this kind, for example with
      // image_upload set to true. In a product run the binding's reviewedUploadKind can stand in
      // for that mark.
      const isUpload =
        objectOf(field[1])[`${kind}_upload`] === true || (isProduct && reviewedUploadKind === kind);
      if (!isUpload) throw new Error(`comfy_source_${kind}_type_unsupported`);
      const assetId = currentProjectMediaAssetId(source);
      if (!assetId) throw new Error('comfy_source_asset_missing');
      const annotation = isOwn && kind === 'image' ? ownAnnotation(request, assetId) : undefined;
      // The input's place is not part of the key, so bindings of the same medium share one
      // staging. The last part keeps a picture with an annotation apart from the plain one.
      const key = JSON.stringify([
        source.id,
        kind,
        assetId,
        annotation ? 'annotation-reference' : 'original',
      ]);
      const upload =
        uploads.get(key) ??
        stageSource(endpoint, {
          ...{ projectId, assetId, inputNodeId: node_id, parameter, kind, graph },
          imageAnnotation: annotation,
          sourceMask: annotation && request.sourceMask ? objectOf(request.sourceMask) : undefined,
        });
      uploads.set(key, upload);
      const { value, sourceReference } = await upload;
      // A shared staging was made with the place of the first binding, so the reference is
      // overwritten with the place and source of this one.
      values.push({
        node_id,
        parameter,
        value,
        sourceReference: { ...sourceReference, node_id, parameter, sourceNodeId, ...(role && { role }) },
        ...(reviewedUploadKind && { reviewedUploadKind }),
      });
    }

    // Must follow the loop: it takes the texts that no binding has used, and marks them in the
    // same set before the check below reads it.
    values.push(...contextValues(request, execution, target, incoming, used, graph, schema));
    // With a and b connected and only a used, the run stops here instead of going on without b.
    if ([...incoming.keys()].some((id) => !used.has(id))) throw new Error('comfy_source_edge_unmapped');
    return { values, unusedSourceReferences: covered.unused };
  };
}

/**
 * One bad entry refuses the whole list. Whether the named nodes and inputs exist is found out
 * later, in the loop.
 */
function requireBindings(value: unknown): Binding[] {
  if (!Array.isArray(value) || value.length > MAX_BINDINGS) throw new Error('comfy_source_bindings_invalid');
  const isBinding = (binding: unknown) =>
    isObject(binding) &&
    ['sourceNodeId', 'node_id', 'parameter'].every((name) => typeof binding[name] === 'string') &&
    KINDS.includes(textOf(binding.kind));
  if (!value.every(isBinding)) throw new Error('comfy_source_binding_invalid');
  return value as Binding[];
}

/** The input as ComfyUI describes it. It must be there, and free. */
function fieldOf(graph: ComfyPromptGraph, schema: NodeCatalogue, id: string, parameter: string): unknown[] {
  // Own keys only, so an id such as "constructor" does not find something inherited.
  const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
  // An input that is already linked to another node counts as taken; writing a value there would
  // cut that link.
  if (!node || !Object.hasOwn(node.inputs, parameter) || isComfyConnection(node.inputs[parameter])) {
    throw new Error('comfy_source_binding_target_invalid');
  }
  const { required, optional } = objectOf(objectOf(schema[node.class_type]).input);
  // Required inputs are looked up before optional ones. Callers read the type at index 0 of the
  // field and the options at index 1.
  const field = objectOf(required)[parameter] ?? objectOf(optional)[parameter];
  if (!Array.isArray(field)) throw new Error('comfy_source_binding_schema_missing');
  return field;
}

/** An edit works on what the node itself shows. */
function isOwnMedia(execution: JsonObject, target: CanvasNode, kind: string): boolean {
  // The snapshot's node kind, the target's type and the kind of the binding must all agree, so an
  // edit of an image cannot take the node's own audio.
  const { operation, nodeKind } = objectOf(execution.snapshot);
  return operation === 'edit' && nodeKind === kind && target.type === kind;
}

function ownAnnotation(request: JsonObject, assetId: string): JsonObject | undefined {
  const { imageAnnotation, mediaActionId } = request;
  const annotation = imageAnnotation ? objectOf(imageAnnotation) : undefined;
  // Marks belong to the picture they were drawn on; if the node shows another asset by now, they
  // would land in the wrong places.
  if (annotation && annotation.sourceAssetId !== assetId) {
    throw new Error('图片标记来源已变化，请重新选择原图。');
  }
  const isRegionEdit = ['image.annotate', 'image.outpaint'].includes(textOf(mediaActionId));
  // An annotation without an actionId counts as image.annotate, so it fails when the request asks
  // for image.outpaint. With no annotation the left side is undefined, and both region edits are
  // refused.
  if (isRegionEdit && (annotation?.actionId ?? (annotation && 'image.annotate')) !== mediaActionId) {
    throw new Error('图片编辑动作与蒙版配方不匹配，尚未开始生成。');
  }
  return annotation;
}

/** Texts that are spoken, not shown to the model as a prompt. */
function spokenSources(request: JsonObject, target: CanvasNode, incoming: Map<string, CanvasNode>): string[] {
  // Each listed source must still be connected, be a text or audio node and have text, and the
  // target must be an audio node that generates. One that fails stops the run.
  return listOf(request.audioTextSourceNodeIds).map((id) => {
    const node = incoming.get(String(id));
    const speaks = node && ['text', 'audio'].includes(node.type) && readCanvasNodeText(node) !== '';
    if (target.type !== 'audio' || request.operation !== 'generate' || !speaks) {
      throw new Error('comfy_audio_text_source_changed');
    }
    return node.id;
  });
}

/** Connected texts that a product takes as reference material beside its own prompt. */
function contextValues(
  request: JsonObject,
  execution: JsonObject,
  target: CanvasNode,
  incoming: Map<string, CanvasNode>,
  used: Set<string>,
  graph: ComfyPromptGraph,
  schema: NodeCatalogue,
): ConnectedInputs['values'] {
  const places = listOf(execution.contextTextBindings).map(objectOf);
  const { preparedNimbraContextSha256: prepared } = request;
  const isMakerPrompt = ({ node_id, parameter }: JsonObject) =>
    parameter === 'prompt' && MAKER_PROMPTS.includes(graph[textOf(node_id)]?.class_type ?? '');
  // Stands before the early return, so a prepared digest without a maker prompt to go with it
  // fails even when there are no places.
  if (prepared && !places.some(isMakerPrompt)) throw new Error('comfy_nimbra_prompt_context_target_missing');
  // Texts that are still unused stay so, and the caller's edge check then refuses them.
  if (places.length === 0) return [];
  const spoken = listOf(request.audioTextSourceNodeIds);
  const texts = [...incoming.values()].filter(({ id }) => !used.has(id) && !spoken.includes(id));
  // A single leftover of another type, or one that holds media, fails the run, because only its
  // text could enter the reference.
  if (texts.some((node) => node.type !== 'text' || currentProjectMediaAssetId(node))) {
    throw new Error('comfy_source_edge_unmapped');
  }
  // Changes the caller's set, which is how these texts pass its final check.
  for (const { id } of texts) used.add(id);
  const own = textOf(objectOf(target.data).referenceText).trim();
  // The node's own text stands first, so the cut at the end takes from the last upstream texts
  // before it reaches it.
  const reference = [
    own,
    ...texts.map((node) => `[上游节点：${readCanvasNodeTitle(node)}]\n${readCanvasNodeText(node)}`),
  ]
    .filter(Boolean)
    .join('\n\n')
    .slice(0, MAX_REFERENCE);
  // Taken after the cut and over the JSON form, quotes and escapes included. A prepared digest
  // matches only if it was made from the same form.
  const digest = sha256(JSON.stringify(reference));
  // A text or title on the canvas that changed after the digest was prepared gives another digest
  // and stops the run.
  if (prepared && (!reference || digest !== prepared)) throw new Error('comfy_nimbra_prompt_context_changed');
  if (!reference) return [];
  return places.map((place) => {
    const [node_id, parameter] = [textOf(place.node_id), textOf(place.parameter)];
    const current = graph[node_id]?.inputs[parameter];
    if (typeof current !== 'string' || fieldOf(graph, schema, node_id, parameter)[0] !== 'STRING') {
      throw new Error('comfy_source_text_type_unsupported');
    }
    // With a matching digest the prompt of a maker node is taken to contain the reference already;
    // composing it again would put it in twice.
    const isWritten = isNonBlank(prepared) && isMakerPrompt(place);
    return {
      node_id,
      parameter,
      value: isWritten ? current : composeCanvasReferencePrompt(reference, current),
      sourceReference: {
        ...{ node_id, parameter, kind: 'text', role: 'context', sha256: digest },
        sourceNodeIds: [...(own ? [target.id] : []), ...texts.map(({ id }) => id)],
      },
    };
  });
}
