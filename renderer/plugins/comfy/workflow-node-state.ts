// A workflow as its card stores it: in the form in which it came, and in the form that runs.

import type { ComfySourceBinding } from '../../../config/contracts/comfy/source-binding.ts';
import { clone, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { projectLiteGraphWorkflow } from '../../model-routes/workflow-graph/editor-workflow.ts';
import type { WorkflowGraphNode } from '../../model-routes/workflow-graph/graph-parts.ts';
import {
  type ComfyWorkflowGraph,
  workflowApiPrompt,
} from '../../model-routes/workflow-graph/workflow-graph.ts';

/** An input of the workflow that a card of the canvas fills. */
export type ComfyInputBinding = Pick<ComfySourceBinding, 'sourceNodeId' | 'node_id' | 'parameter' | 'kind'>;
/**
 * All but 'text' are also the first half of an option name that takes looks for, such as
 * image_upload.
 */
export type InputKind = 'image' | 'audio' | 'video' | 'text';

export interface ComfyUploadInputCandidate {
  readonly node_id: string;
  readonly parameter: string;
  readonly title: string;
}

/**
 * An API workflow is handed out as the graph's own object, not a copy, so callers that change it
 * have to clone it first.
 */
export const comfyGraphWorkflowJson = (graph: ComfyWorkflowGraph): JsonObject =>
  graph.format === 'litegraph' ? projectLiteGraphWorkflow(graph) : graph.apiPrompt;

export const comfyGraphApiProjection = (graph: ComfyWorkflowGraph): JsonObject => workflowApiPrompt(graph);

/** The state of the card with another graph in it. */
export function comfyWorkflowNodeState(state: JsonObject, graph: ComfyWorkflowGraph): JsonObject {
  const { format, nodes, links, liteGraphProjection, liteGraphProjectionError, apiProjection } = graph;
  // The graph's fields come after the old state and replace it, while what the graph doesn't know,
  // such as inputBindings, stays. The places in graphNodes matter on the way back: an API workflow
  // gets its layout from them.
  return clone({
    ...state,
    workflow: comfyGraphWorkflowJson(graph),
    apiPrompt: graph.apiPrompt,
    workflowFormat: format,
    liteGraphProjection,
    liteGraphProjectionError,
    apiProjection,
    apiProjectionError: graph.apiProjectionError,
    graphNodes: nodes.map(({ id, type, title, x, y }) => ({ id, type, title, x, y })),
    graphLinks: links.map(({ id, from, fromSlot, to, toSlot, targetInputName }) => ({
      id,
      from,
      fromSlot,
      to,
      toSlot,
      targetInputName,
    })),
  });
}

/**
 * The entries are cast and not checked, so whoever writes inputBindings has to keep to the shape.
 */
export const bindingsOf = ({ inputBindings }: JsonObject): readonly ComfyInputBinding[] =>
  listOf(inputBindings) as ComfyInputBinding[];

/** The inputs that a card of this kind could fill, as far as ComfyUI has told of them. */
export function comfyUploadInputCandidates(
  { nodes }: ComfyWorkflowGraph,
  objectInfo: JsonObject | undefined,
  kind: InputKind,
): ComfyUploadInputCandidate[] {
  if (!objectInfo) return [];
  return nodes.flatMap((node) =>
    Object.entries(node.inputs).flatMap(([parameter, value]) => {
      // A pair such as ['4', 0] is a link: another node already fills this input, so no card can.
      const isLink = Array.isArray(value) && value.length === 2;
      if (isLink || !takes(definitionOf(objectInfo, node, parameter), kind)) return [];
      // For a node titled 'Load' and its input 'image' this gives 'Load · image'.
      return [{ node_id: node.id, parameter, title: `${node.title || node.type} · ${parameter}` }];
    }),
  );
}

/**
 * A name that stands under both required and optional is taken from required.
 */
function definitionOf(objectInfo: JsonObject, { type }: WorkflowGraphNode, parameter: string): unknown {
  const { required, optional } = objectOf(objectOf(objectInfo[type]).input);
  return objectOf(required)[parameter] ?? objectOf(optional)[parameter];
}

/**
 * A definition is a type with its options. [['a.png'], { image_upload: true }] takes an image but
 * no audio, and ['COMBO', { video_upload: true }] takes a video. A choice without the upload flag
 * takes no media, as its values are a fixed list.
 */
function takes(definition: unknown, kind: InputKind): boolean {
  if (!Array.isArray(definition)) return false;
  const [type, options] = definition;
  // Any STRING input will do for text, with no flag needed.
  if (kind === 'text') return type === 'STRING';
  const isChoice = Array.isArray(type) || type === 'COMBO';
  return isChoice && objectOf(options)[`${kind}_upload`] === true;
}
