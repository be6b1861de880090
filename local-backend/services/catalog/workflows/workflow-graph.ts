// What a workflow file holds: the editor's saved form, or the one that ComfyUI runs.
import type {
  WorkflowFormat,
  WorkflowInspection,
} from '../../../../config/contracts/agents/workflow-catalog.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { parseCatalogJson } from '../../../files/catalog-files.ts';

export const MAX_WORKFLOW_BYTES = 5 * 1024 * 1024;

const NAME_RUN = /[\w./\\ -]+/g;
/**
 * The end is open and the match greedy, so text after the last known extension falls away:
 * "a.safetensors fp16" gives "a.safetensors".
 */
const MODEL_NAME = /^.+\.(?:safetensors|ckpt|gguf|pth|onnx)/i;

export function parseGraph(bytes: Buffer): JsonObject {
  // Checked before parsing, so an oversized file costs no JSON work; exactly 5 MiB still passes.
  if (bytes.length > MAX_WORKFLOW_BYTES) throw new Error('workflow_too_large');
  let graph: unknown;
  try {
    graph = parseCatalogJson(bytes);
  } catch {
    throw new Error('invalid_workflow_graph');
  }
  if (!isObject(graph) || !graphFormat(graph)) throw new Error('invalid_workflow_graph');
  return graph;
}

export function graphFormat(graph: JsonObject): WorkflowFormat | undefined {
  // Two arrays suffice, even empty ones; their elements aren't looked at here.
  if (Array.isArray(graph.nodes) && Array.isArray(graph.links)) return 'ui';
  const nodes = Object.values(graph);
  const isNode = (node: unknown) =>
    isObject(node) && typeof node.class_type === 'string' && isObject(node.inputs);
  // One value that is no node disqualifies the whole graph. The length test is needed because
  // `every` holds for an empty list, and `{}` would pass as runnable.
  return nodes.length > 0 && nodes.every(isNode) ? 'api' : undefined;
}

export function inspectGraph(graph: JsonObject): WorkflowInspection {
  // The graph must already have passed `graphFormat`, as it has when it comes from `parseGraph`.
  const format = graphFormat(graph)!;
  const nodes = (format === 'ui' ? listOf(graph.nodes) : Object.values(graph)).map(objectOf);
  // In the runnable form a link is an input value such as ["4", 0]: node id, then output number.
  const isLink = (value: unknown) =>
    Array.isArray(value) && value.length === 2 && typeof value[0] === 'string';
  const inputs = nodes.flatMap((node) => Object.values(objectOf(node.inputs)));
  const types = nodes.map(({ type, class_type }) => type || class_type).filter(isNonEmptyText);
  return {
    format,
    executable: format === 'api',
    nodeCount: nodes.length,
    linkCount: format === 'ui' ? listOf(graph.links).length : inputs.filter(isLink).length,
    nodeTypes: [...new Set(types)].sort(),
    models: modelsIn(JSON.stringify(graph)),
  };
}

/**
 * Searches the whole serialized graph rather than known inputs, so a model is found in whichever
 * node or field names it. Quotes, colons and commas end a run.
 */
function modelsIn(text: string): string[] {
  const runs = new Set(text.match(NAME_RUN));
  return [...new Set([...runs].flatMap((run) => MODEL_NAME.exec(run)?.[0] ?? []))].sort();
}
