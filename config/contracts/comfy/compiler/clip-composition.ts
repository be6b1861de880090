// A clip may want more than its picture: a sound made with it, and its last frame for the clip that goes on from there.

import { failure } from '../../failure.ts';
import { clone, isNonEmptyText, isObject, type JsonObject, objectOf } from '../../json-values.ts';
import * as s from '../../schema.ts';
import { tailFramePrefix } from '../comfy-clip-run-identity.ts';
import type { ComfyPromptGraph, PromptNode } from '../prompt-graph.ts';
import { type FilesByRole, isLink, nodeOf, nodeOfClass } from './template-graph.ts';

const predecessor = s.optional(s.textLike(/^[\w.:-]{1,240}$/));
export const CLIP_CONTEXT = s.closed({
  clipId: s.textLike(/^[a-z0-9][a-z0-9_-]{0,119}$/i),
  saveTailFrame: s.flag,
  /** Without it the template's sound stays as it is. */
  enableAudio: s.optional(s.flag),
  continuationSourceNodeId: predecessor,
  continuationRunId: predecessor,
});
export type ClipContext = s.Of<typeof CLIP_CONTEXT>;

/**
 * Holds for each call of addNodes, so the tail and the sound may bring this many each.
 */
const MAX_ADDED_NODES = 32;

/**
 * The problem becomes the end of the code: "GRAPH_INVALID" is thrown as MODEL_CLIP_GRAPH_INVALID.
 * Since it asserts, the checked values are narrowed for the lines after it.
 */
function ensure(holds: unknown, problem: string): asserts holds {
  if (!holds) throw failure(`MODEL_CLIP_${problem}`);
}

/**
 * Changes the graph in place and may throw halfway, so the caller has to pass one that can be
 * discarded. The context comes back as a copy.
 */
export function composeComfyClip(
  graph: ComfyPromptGraph,
  binding: JsonObject,
  context: unknown,
  filesByRole: FilesByRole,
): ClipContext | undefined {
  if (context === undefined) return undefined;
  ensure(isClipContext(context), 'CONTEXT_INVALID');
  const declared = binding.clipComposition;
  ensure(isObject(declared), 'COMPOSITION_UNAVAILABLE');
  const { enableAudio, saveTailFrame, clipId } = context;
  // Compared with true and false separately, because undefined must neither add nor remove
  // anything.
  if (enableAudio === true) addSound(graph, declared, filesByRole);
  if (enableAudio === false) removeSound(graph, objectOf(declared.audioOutput));
  if (saveTailFrame) {
    const { nodes, filenameTarget } = objectOf(declared.tail);
    // The nodes go in first: the file name is usually written into one of them, and writeText
    // fails if its target is not in the graph.
    addNodes(graph, nodes);
    writeText(graph, filenameTarget, tailFramePrefix(clipId));
  }
  return clone(context);
}

/**
 * The two continuation fields come together or not at all.
 */
const isClipContext = (value: unknown): value is ClipContext =>
  s.holds(CLIP_CONTEXT, value) &&
  (value.continuationSourceNodeId === undefined) === (value.continuationRunId === undefined);

function addSound(graph: ComfyPromptGraph, declared: JsonObject, filesByRole: FilesByRole): void {
  // Without added nodes the template may still have its sound wired already; the check at the end
  // decides.
  if (declared.audio !== undefined) {
    const { nodes, artifactBindings, connectionBindings } = objectOf(declared.audio);
    addNodes(graph, nodes);
    ensure(Array.isArray(artifactBindings) && Array.isArray(connectionBindings), 'GRAPH_INVALID');
    for (const target of artifactBindings.map(objectOf)) {
      const files = Object.hasOwn(filesByRole, String(target.role))
        ? filesByRole[String(target.role)]
        : undefined;
      const file = files?.[Number(target.fileIndex ?? 0)];
      ensure(isNonEmptyText(file), 'ARTIFACT_UNBOUND');
      writeText(graph, target, file);
    }
    for (const { target, output } of connectionBindings.map(objectOf)) {
      const { node_id, class_type, parameter } = objectOf(target);
      const node = nodeOfClass(graph, node_id, class_type);
      // Both ends must exist by now, so the links can be made only after addNodes.
      ensure(
        node && typeof parameter === 'string' && isLink(output) && nodeOf(graph, output[0]),
        'TARGET_INVALID',
      );
      // A copy, so that the graph doesn't share the array with the binding.
      node.inputs[parameter] = [...output];
    }
  }
  // Checked last, since the link may come from the template or from the bindings just applied.
  const { node_id, class_type, parameter } = objectOf(declared.audioOutput);
  ensure(
    isLink(nodeOfClass(graph, node_id, class_type)?.inputs[String(parameter)]),
    'AUDIO_CAPABILITY_UNAVAILABLE',
  );
}

function removeSound(graph: ComfyPromptGraph, { node_id, class_type, parameter }: JsonObject): void {
  // Nothing to remove is no error, but a node of another class under this id is.
  const node = nodeOf(graph, node_id);
  if (!node || !Object.hasOwn(node.inputs, String(parameter))) return;
  ensure(node.class_type === class_type, 'TARGET_INVALID');
  delete node.inputs[String(parameter)];
}

function addNodes(graph: ComfyPromptGraph, nodes: unknown): void {
  const entries = Object.entries(objectOf(nodes));
  ensure(isObject(nodes) && entries.length >= 1 && entries.length <= MAX_ADDED_NODES, 'GRAPH_INVALID');
  for (const [id, node] of entries) {
    const isNode = isObject(node) && typeof node.class_type === 'string' && isObject(node.inputs);
    // An id that is taken ends the composition instead of replacing the node. The clone keeps
    // later writes, such as the file name, out of the binding.
    ensure(isNode && nodeOf(graph, id) === undefined, 'NODE_CONFLICT');
    graph[id] = clone(node) as PromptNode;
  }
}

function writeText(graph: ComfyPromptGraph, target: unknown, text: string): void {
  const { node_id, class_type, parameter } = objectOf(target);
  const node = nodeOfClass(graph, node_id, class_type);
  // Only an input that already holds text is overwritten; a link or a number there means that the
  // target is wrong.
  ensure(node && typeof node.inputs[String(parameter)] === 'string', 'TARGET_INVALID');
  node.inputs[String(parameter)] = text;
}
