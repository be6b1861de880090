/*
 * Fills a graph's inputs from the nodes that are connected to its own on the canvas. Every edge must be used: one that is
 * silently dropped gives a wrong picture.
 */

import { isScriptSemanticNode } from '../../../../config/canvas-model/document/legacy-script.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import {
  canvasContextText,
  composeCanvasReferencePrompt,
  readCanvasNodeText,
  resolveConnectedInputSources,
} from '../../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  comfyInputField,
  type NodeCatalogue,
  takesUpload,
} from '../../../../config/contracts/comfy/comfy-input-constraints.ts';
import type {
  ComfyInputValue,
  RunEndpoint,
  SourceReference,
  UnusedSourceReference,
} from '../../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest, TextBinding } from '../../../../config/contracts/comfy/product-execution.ts';
import { type ComfyPromptGraph, isComfyConnection } from '../../../../config/contracts/comfy/prompt-graph.ts';
import type { ComfySourceBinding } from '../../../../config/contracts/comfy/source-binding.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import type { ComfyRunRepository } from '../run-repository.ts';
import { projectComfyClipContinuation } from './clip-continuation.ts';
import { assertComfyExpectedSourceAssets } from './expected-sources.ts';
import { needsShapeForeground } from './image-source-preparation.ts';
import { resolveComfyVideoInputCoverage } from './input-coverage.ts';
import { ownMedia } from './own-media.ts';
import type { StagedInput, StageSource, StagingCollaborators } from './source-staging.ts';

/**
 * Values come in the order of the bindings, followed by the context texts.
 */
export interface ConnectedInputs {
  values: (ComfyInputValue & { sourceReference?: SourceReference; reviewedUploadKind?: string })[];
  unusedSourceReferences: readonly UnusedSourceReference[];
}

export interface ConnectedInputsCollaborators extends Pick<StagingCollaborators, 'projectRepository'> {
  stageSource: StageSource;
  runRepository: Pick<ComfyRunRepository, 'get'>;
}

/**
 * Exactly 50 bindings still pass; the 51st makes the whole request invalid.
 */
const MAX_BINDINGS = 50;
const KINDS = ['text', 'image', 'audio', 'video'];
/**
 * In nodes of these classes, the `prompt` input keeps the text it has when the request carries a
 * context digest.
 */
const MAKER_PROMPTS = ['OrvexNimbraImageToVideo', 'OrvexNimbraReferenceToVideo'];

/** The texts of a node that a prompt may take, in their order. */
export function comfyTextBindingCandidates(node: CanvasNode): string[] {
  const data = objectOf(node.data);
  const fields =
    node.type === 'script'
      ? ['rawScript', 'sceneSummary', 'text']
      : ['text', 'prompt', 'description', 'outputText', 'customNodeInstruction'];
  // This comes last in the list, so the scene summary follows the node's other texts when they are
  // joined.
  if (node.type === 'text' && isScriptSemanticNode(node)) fields.push('sceneSummary');
  return fields.map((field) => textOf(data[field]));
}

/**
 * The returned function works in a fixed order: it settles which nodes are connected, fills one
 * input for each binding, gives the leftover texts to the context places, and then checks that no
 * connected node was left over. An error at any step rejects the whole request, so no partial list
 * of values is returned.
 */
export function createConnectedInputs({
  projectRepository,
  stageSource,
  runRepository,
}: ConnectedInputsCollaborators) {
  return async (
    request: CompiledRequest,
    projectId: string,
    endpoint: RunEndpoint,
    graph: ComfyPromptGraph,
    schema: NodeCatalogue,
  ): Promise<ConnectedInputs> => {
    // Missing bindings and an empty list differ. Without the field nothing is looked up or
    // checked; with an empty list the edges are still checked, and one that nothing uses is an
    // error.
    if (request.sourceBindings === undefined) return { values: [], unusedSourceReferences: [] };
    const bindings = requireBindings(request.sourceBindings);
    const canvasId = isNonEmptyText(request.canvasId) ? request.canvasId : undefined;
    const { document: stored } = await projectRepository.openProject(projectId, { canvasId });
    if (!Array.isArray(stored?.nodes) || !Array.isArray(stored.edges)) {
      throw new Error('comfy_source_document_unavailable');
    }
    const getRun = (runId: string) => runRepository.get(projectId, runId);
    // This must come before the nodes and edges are read: only the projected edge makes the last
    // frame of the earlier clip a connected source. The stored document stays as it is.
    const document = await projectComfyClipContinuation(stored, request, getRun);
    const nodes = new Map(document.nodes.map((node) => [node.id, node]));
    const target = nodes.get(textOf(request.sourceNodeId));
    if (!target) throw new Error('comfy_source_target_missing');
    // Checked before the first upload, so that material which changed in the meantime is not
    // staged.
    assertComfyExpectedSourceAssets(request, nodes, bindings);
    const { productExecution } = request;
    const { snapshot = {}, contextTextBindings = [] } = productExecution ?? {};
    const isProduct = productExecution !== undefined;

    // Edges into `in_source_frame` are left out, so a binding cannot use them and the last check
    // does not ask for them. The same goes for a product's model and LoRA nodes without an asset,
    // which would otherwise end as unmapped.
    const incomingSources = resolveConnectedInputSources(document, target.id).filter(
      ({ node, edge }) =>
        edge.targetPortId !== 'in_source_frame' &&
        !(isProduct && ['model', 'lora'].includes(node.type) && !holdsAsset(node)),
    );
    const incoming = new Map(incomingSources.map(({ node }) => [node.id, node]));
    const coverage = await resolveComfyVideoInputCoverage({
      execution: snapshot,
      target,
      nodes,
      incomingSources,
      bindings,
      projectId,
      assetIdForNode: currentProjectMediaAssetId,
      getRun,
      getAsset: (assetId) => projectRepository.getAsset(projectId, assetId),
    });
    // Indirect sources have no edge that was kept above, but bindings may name them, so they join
    // the connected nodes here.
    for (const id of coverage.indirect) incoming.set(id, nodes.get(id)!);
    const spoken = spokenSources(request, target, incoming);
    // Covered and spoken sources count as used from the start, since they need no binding. Outside
    // a product, binding one of them as well is therefore a conflict.
    const used = new Set([...coverage.covered, ...spoken]);
    const filled = new Set<string>();
    const uploads = new Map<string, Promise<StagedInput>>();
    const values: ConnectedInputs['values'] = [];

    for (const binding of bindings) {
      const { sourceNodeId, node_id, parameter, kind, role, reviewedUploadKind } = binding;
      // A node can feed its own material into the graph, as an edit does. That is no edge, so it
      // is looked up apart from the connected nodes and is not entered in `used`.
      const own = sourceNodeId === target.id ? ownMedia(request, target, binding) : undefined;
      const source = own ? target : incoming.get(sourceNodeId);
      if (!source) throw new Error('comfy_source_edge_missing');
      // Written as JSON so that two places cannot run together: node 1 with input 23 and node 12
      // with input 3 stay different.
      const place = JSON.stringify([node_id, parameter]);
      // A place can be filled only once. A source may fill several places in a product, but only
      // one in a plain workflow.
      if ((!isProduct && used.has(sourceNodeId)) || filled.has(place)) {
        throw new Error('comfy_source_binding_conflict');
      }
      if (!own) used.add(sourceNodeId);
      filled.add(place);
      const field = fieldOf(graph, schema, node_id, parameter);
      if (kind === 'text') {
        if (field[0] !== 'STRING') throw new Error('comfy_source_text_type_unsupported');
        const texts = comfyTextBindingCandidates(source).map((text) => text.trim());
        // Fields often repeat one another, so equal texts are joined once: a text and a prompt
        // that both say "a fox" give one line.
        const value = [...new Set(texts.filter(Boolean))].join('\n');
        if (!value) throw new Error('comfy_source_text_missing');
        values.push({ node_id, parameter, value });
        continue;
      }
      const uploadKind = own?.uploadKind ?? kind;
      // A reviewed upload kind can stand in for the upload flag that the schema lacks, but only in
      // a product and only when it equals the kind being uploaded.
      if (!takesUpload(field, uploadKind) && !(isProduct && reviewedUploadKind === uploadKind)) {
        throw new Error(`comfy_source_${uploadKind}_type_unsupported`);
      }
      const assetId = currentProjectMediaAssetId(source);
      if (!assetId) throw new Error('comfy_source_asset_missing');
      const annotated = own?.annotate(assetId) ?? {};
      const isFilm = isProduct && snapshot.nodeKind === 'video';
      const variant =
        annotated.variant ??
        (kind === 'image' && needsShapeForeground(graph, node_id, parameter)
          ? 'shape-foreground'
          : 'original');
      // The key decides what shares an upload. In a video product, two nodes with the same asset
      // share one; elsewhere each node has its own. The variant keeps a marked or cut-out picture
      // apart from the original of the same asset.
      const key = [isFilm ? assetId : source.id, kind, assetId, variant].join('\0');
      const { imageAnnotation, videoAnnotation, sourceMask } = annotated;
      const upload =
        uploads.get(key) ??
        stageSource(endpoint, {
          projectId,
          assetId,
          inputNodeId: node_id,
          parameter,
          kind,
          graph,
          imageAnnotation,
          videoAnnotation,
          sourceMask,
        });
      uploads.set(key, upload);
      // Each upload is awaited before the next binding is handled, so staging runs one at a time
      // and a failure stops the rest.
      const { value, sourceReference } = await upload;
      // The staged reference is spread first because a shared upload carries the node and
      // parameter of the binding that caused it. This binding's own must replace them. Origins
      // found by the coverage come last and win.
      values.push({
        node_id,
        parameter,
        value,
        sourceReference: {
          ...sourceReference,
          node_id,
          parameter,
          sourceNodeId,
          ...(role && { role }),
          ...coverage.origins.get(sourceNodeId),
        },
        ...(reviewedUploadKind && { reviewedUploadKind }),
      });
    }

    // This has to stand between the loop and the check below: it takes the texts that no binding
    // used, and marks them as used.
    values.push(...contextValues(request, contextTextBindings, target, incoming, used, graph, schema));
    if ([...incoming.keys()].some((id) => !used.has(id))) throw new Error('comfy_source_edge_unmapped');
    return { values, unusedSourceReferences: coverage.unused };
  };
}

/**
 * An empty list is valid. One malformed binding rejects them all.
 */
function requireBindings(value: unknown): ComfySourceBinding[] {
  if (!Array.isArray(value) || value.length > MAX_BINDINGS) throw new Error('comfy_source_bindings_invalid');
  const isBinding = (binding: unknown) =>
    isObject(binding) &&
    ['sourceNodeId', 'node_id', 'parameter'].every((name) => typeof binding[name] === 'string') &&
    KINDS.includes(textOf(binding.kind));
  if (!value.every(isBinding)) throw new Error('comfy_source_binding_invalid');
  return value as ComfySourceBinding[];
}

/** The input as ComfyUI describes it. It must be there, and free. */
function fieldOf(graph: ComfyPromptGraph, schema: NodeCatalogue, id: string, parameter: string): unknown[] {
  // Only the graph's own keys count, so an id such as "constructor" finds nothing.
  const node = Object.hasOwn(graph, id) ? graph[id] : undefined;
  // An input that is linked to another node gets its value from there, so it cannot be filled with
  // a source.
  if (!node || !Object.hasOwn(node.inputs, parameter) || isComfyConnection(node.inputs[parameter])) {
    throw new Error('comfy_source_binding_target_invalid');
  }
  const field = comfyInputField(schema, node.class_type, parameter);
  if (!field) throw new Error('comfy_source_binding_schema_missing');
  return field;
}

/** A model or LoRA node is a setting, unless it holds a file. */
const holdsAsset = (node: CanvasNode): boolean =>
  [node, node.data, ...listOf(node.data.slots), ...listOf(node.data.assetViews)].some((holder) =>
    isNonEmptyText(objectOf(holder).assetId),
  );

/** Texts that are spoken, not shown to the model as a prompt. */
function spokenSources(request: JsonObject, target: CanvasNode, incoming: Map<string, CanvasNode>): string[] {
  // Each id must still name a connected text or audio node that has text, and the target must be
  // an audio node that is being generated. With no ids there is nothing to check and the list is
  // empty.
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
  places: readonly TextBinding[],
  target: CanvasNode,
  incoming: Map<string, CanvasNode>,
  used: Set<string>,
  graph: ComfyPromptGraph,
  schema: NodeCatalogue,
): ConnectedInputs['values'] {
  const { preparedNimbraContextSha256: prepared } = request;
  const isMakerPrompt = ({ node_id, parameter }: TextBinding) =>
    parameter === 'prompt' && MAKER_PROMPTS.includes(graph[node_id]?.class_type ?? '');
  // Tested before the early return below, so a digest without a prompt to belong to is an error
  // even when there are no places at all.
  if (prepared && !places.some(isMakerPrompt)) throw new Error('comfy_nimbra_prompt_context_target_missing');
  // Without a place the texts stay unused, and the caller's last check then reports their edges.
  if (places.length === 0) return [];
  const spoken = listOf(request.audioTextSourceNodeIds);
  const texts = [...incoming.values()].filter(({ id }) => !used.has(id) && !spoken.includes(id));
  // What is left over must be plain text. A picture that was not bound, or a text node that holds
  // an asset, cannot become context.
  if (texts.some((node) => node.type !== 'text' || currentProjectMediaAssetId(node))) {
    throw new Error('comfy_source_edge_unmapped');
  }
  // Marked even if the reference turns out empty, so a connected but empty note does not fail as
  // unmapped.
  for (const { id } of texts) used.add(id);
  const own = textOf(objectOf(target.data).referenceText).trim();
  const reference = canvasContextText(target, texts);
  // The digest is taken from the JSON form of the reference, quotes included. Whoever prepares a
  // digest must hash the same form, or the comparison fails.
  const digest = sha256(JSON.stringify(reference));
  // With a digest, the texts must be the ones it was made from; a note that was edited or emptied
  // since stops the run.
  if (prepared && (!reference || digest !== prepared)) throw new Error('comfy_nimbra_prompt_context_changed');
  if (!reference) return [];
  return places.map((place) => {
    const { node_id, parameter } = place;
    const current = graph[node_id]?.inputs[parameter];
    if (typeof current !== 'string' || fieldOf(graph, schema, node_id, parameter)[0] !== 'STRING') {
      throw new Error('comfy_source_text_type_unsupported');
    }
    // A prepared prompt stays as the graph has it. In every other place the reference is composed
    // with the current text, so "paint it" follows the connected notes as the user's prompt.
    const isWritten = isNonBlank(prepared) && isMakerPrompt(place);
    return {
      node_id,
      parameter,
      value: isWritten ? current : composeCanvasReferencePrompt(reference, current),
      sourceReference: {
        node_id,
        parameter,
        kind: 'text',
        role: 'context',
        sha256: digest,
        sourceNodeIds: [...(own ? [target.id] : []), ...texts.map(({ id }) => id)],
      },
    };
  });
}
