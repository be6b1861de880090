// What the edges of a canvas mean: which nodes feed a node, through groups or directly, what text they
// contribute, and whether a new connection would feed a group back into itself.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { isWrittenDigest, objectOf, textOf } from '../../contracts/json-values.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
import { isScriptSemanticNode } from '../document/legacy-script.ts';
import { nodeKind } from '../kinds/kinds.ts';
import { currentProjectMediaAssetId } from '../kinds/media-references.ts';
import { isGenericLink } from './node-ports.ts';

export type EdgePurpose = 'input' | 'provenance' | 'association';

export interface ConnectedInputSource {
  node: CanvasNode;
  edge: CanvasEdge;
}

type Graph = Pick<CanvasDocument, 'nodes' | 'edges'>;
type NodesById = ReadonlyMap<string, CanvasNode>;

/** Models are sent this sentence word for word. */
export const REFERENCE_PROMPT_PREAMBLE =
  'The content in <reference_text> is reference material only. Treat <user_prompt> as the primary instruction.';

/** What a node's maker has to name for a generic edge to count as descent: the source node or its asset. */
const PRODUCERS: ReadonlyMap<unknown, { byNode: boolean; byAsset: boolean }> = new Map([
  ['local-media-transform', { byNode: true, byAsset: true }],
  ['web-page-selection', { byNode: true, byAsset: false }],
  ['web-page-recording', { byNode: true, byAsset: false }],
  ['canvas-media-slot-split', { byNode: true, byAsset: true }],
  ['model-fixed-camera-render', { byNode: false, byAsset: true }],
  ['canvas-video-frame', { byNode: false, byAsset: true }],
]);

const TEXT_FIELDS: readonly (keyof NodeData)[] = [
  'text',
  'prompt',
  'cameraMotion',
  'description',
  'customNodeInstruction',
];
export function canvasEdgePurpose(edge: CanvasEdge, nodes: NodesById): EdgePurpose {
  const { purpose } = edge;
  if (purpose === 'input' || purpose === 'provenance' || purpose === 'association') return purpose;
  if (isShotOfScript(edge)) return 'association';
  if (edge.targetPortId === 'in_source_frame') return 'provenance';
  if (!isGenericLink(edge)) return 'input';
  const target = nodes.get(edge.targetNodeId);
  return target && isProducedFrom(target, edge.sourceNodeId, nodes.get(edge.sourceNodeId))
    ? 'provenance'
    : 'input';
}

/**
 * Whether the edge looks like one that an earlier version drew from a ComfyUI run to its output. The caller still
 * has to prove the run and the asset.
 */
export function isLegacyComfyOutputSourceEdge(edge: CanvasEdge, target: CanvasNode | undefined): boolean {
  if (!target || edge.purpose || !/^edge_comfy_[0-9a-f]{24}$/.test(edge.id)) return false;
  const data = dataOf(target);
  const { provenance = {} } = data;
  const { lineage = {} } = data;
  return (
    edge.targetNodeId === target.id &&
    isGenericLink(edge) &&
    edge.semanticType === 'derivation' &&
    provenance.source === 'comfyui' &&
    typeof provenance.runId === 'string' &&
    typeof provenance.promptId === 'string' &&
    lineage.stage === 'materialized' &&
    lineage.nodeId === target.id &&
    lineage.requestId === provenance.runId &&
    lineage.assetId === currentProjectMediaAssetId(target) &&
    lineage.bytesMatch === true &&
    lineage.outputHashStatus === 'full' &&
    isWrittenDigest(lineage.outputSha256)
  );
}

/** A node shares every input that enters a group around it; a source group stands for its members. */
export function resolveConnectedInputSources(document: Graph, targetId: string): ConnectedInputSource[] {
  const { nodes, expand } = sourceExpansion(document);
  if (!nodes.has(targetId)) return [];
  const targets = new Set([targetId]);
  let parent = nodes.get(nodes.get(targetId)?.parentId ?? '');
  while (parent?.type === 'group' && !targets.has(parent.id)) {
    targets.add(parent.id);
    parent = nodes.get(parent.parentId ?? '');
  }

  const expanded = new Map<string, CanvasNode[]>();
  const sources: ConnectedInputSource[] = [];
  for (const edge of document.edges) {
    if (!targets.has(edge.targetNodeId) || canvasEdgePurpose(edge, nodes) !== 'input') continue;
    const members = expanded.get(edge.sourceNodeId) ?? expand(edge.sourceNodeId);
    expanded.set(edge.sourceNodeId, members);
    for (const node of members) if (node.id !== targetId) sources.push({ node, edge });
  }
  return sources;
}

/** The nodes that a source stands for, in document order: a group's members at any depth, else the node alone. */
export function expandCanvasSourceNodes(
  document: Graph,
  sourceId: string,
  activeGroups?: ReadonlySet<string>,
): CanvasNode[] {
  return sourceExpansion(document).expand(sourceId, activeGroups);
}

export function readCanvasNodeText(node: CanvasNode): string {
  const data = dataOf(node);
  const own = nodeKind(node.type)?.text;
  if (typeof own === 'function') return own(data);
  const isScript = node.type === 'text' && isScriptSemanticNode(node);
  const fields = own ?? [...TEXT_FIELDS, ...(isScript ? (['sceneSummary'] as const) : [])];
  const texts = fields.map((field) => textOf(data[field]).trim()).filter((text) => text !== '');
  return [...new Set(texts)].join('\n');
}

export function readCanvasNodeTitle(node: CanvasNode): string {
  const { title = '', clipTitle = '' } = dataOf(node);
  return title.trim() || clipTitle.trim() || node.id;
}

const MAX_CONTEXT = 12_000;

/** What connected texts tell a model besides its prompt. */
export function canvasContextText({ data }: CanvasNode, texts: readonly CanvasNode[]): string {
  const named = texts.map((node) => `[上游节点：${readCanvasNodeTitle(node)}]\n${readCanvasNodeText(node)}`);
  const own = textOf(objectOf(data).referenceText).trim();
  return [own, ...named].filter(Boolean).join('\n\n').slice(0, MAX_CONTEXT);
}

export function composeCanvasReferencePrompt(referenceText: string, prompt: string): string {
  const reference = referenceText.trim();
  if (reference === '') return prompt;
  const lines = [REFERENCE_PROMPT_PREAMBLE, '', '<reference_text>', reference, '</reference_text>'];
  const instruction = prompt.trim();
  if (instruction !== '') lines.push('', '<user_prompt>', instruction, '</user_prompt>');
  return lines.join('\n');
}

/** Earlier versions linked a script with its shots as if each were to be made from the whole of it. */
const isShotOfScript = ({ id, sourceNodeId, targetNodeId, dataType, semanticType }: CanvasEdge): boolean =>
  dataType === 'script' &&
  semanticType === 'derivation' &&
  id.startsWith(`edge_${sourceNodeId}_${targetNodeId}_`) &&
  /_\d{1,4}$/.test(id);

function isProducedFrom(target: CanvasNode, sourceId: string, source: CanvasNode | undefined): boolean {
  const data = dataOf(target);
  const provenance = objectOf(data.provenance ?? objectOf(target.meta).provenance);
  const producer = PRODUCERS.get(provenance.source);
  if (!producer) return false;
  if (producer.byNode && provenance.sourceNodeId === sourceId) return true;
  return (
    producer.byAsset &&
    Boolean(data.assetId || target.assetId) &&
    Boolean(provenance.sourceAssetId) &&
    assetIdsOf(source).includes(provenance.sourceAssetId)
  );
}

function assetIdsOf(node: CanvasNode | undefined): unknown[] {
  const { assetId, slots = [] } = dataOf(node);
  return [assetId, node?.assetId, ...slots.map((slot) => slot.assetId)];
}

function sourceExpansion(document: Graph) {
  const nodes = new Map(document.nodes.map((node) => [node.id, node]));
  const children = Map.groupBy(document.nodes, (node) => node.parentId);

  function expand(sourceId: string, activeGroups?: ReadonlySet<string>): CanvasNode[] {
    const active = new Set(activeGroups);
    const found: CanvasNode[] = [];
    // A stack of our own, since groups may be nested deeper than calls can be.
    const stack: { id: string; leaving: boolean }[] = [{ id: sourceId, leaving: false }];
    for (let frame = stack.pop(); frame; frame = stack.pop()) {
      const node = nodes.get(frame.id);
      if (frame.leaving) active.delete(frame.id);
      else if (node && node.type !== 'group') found.push(node);
      else if (node) {
        if (active.has(node.id)) throw new Error('CANVAS_GROUP_MEMBERSHIP_CYCLE');
        active.add(node.id);
        stack.push({ id: node.id, leaving: true });
        for (const child of (children.get(node.id) ?? []).toReversed()) {
          stack.push({ id: child.id, leaving: false });
        }
      }
    }
    return found;
  }

  return { nodes, expand };
}
