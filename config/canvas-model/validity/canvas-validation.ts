// The page's own check of a whole document. It answers findings, changes nothing and never throws.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { type Failure, finding } from '../../contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  objectOf,
} from '../../contracts/json-values.ts';
import { ancestorsOf, endsOf, joinsOwnGroup, parentFault, remembered } from '../document/document-index.ts';
import { MIN_NODE_SIDE } from '../geometry/node-geometry.ts';
import { repairPositionsByMode } from '../geometry/positions-by-mode.ts';
import { isComfyNativeLink } from '../kinds/comfy-native-node.ts';
import { defaultNodeSize, nodeKind, requireNodeData } from '../kinds/kinds.ts';
import { portFault } from '../links/edge-validity.ts';
import { isCustomNode, resolveNodePorts } from '../links/node-ports.ts';
import { storyReviewIssues } from '../story/story-review-issues.ts';

/**
 * `ok` depends on the errors alone; warnings leave it true. The counts are the lengths of the
 * given lists, with faulty and repeated entries included.
 */
export interface CanvasValidationReport {
  ok: boolean;
  nodeCount: number;
  edgeCount: number;
  errors: Failure[];
  warnings: Failure[];
}

type NodesById = ReadonlyMap<string, CanvasNode>;

/**
 * Typed as unknown so that `includes` takes whatever stands in an unchecked edge.
 */
const EDGE_PURPOSES: readonly unknown[] = ['input', 'provenance', 'association'];

// A document differs from the one before it in few nodes: the others keep their findings.
const findingsOfNodes = new WeakMap<object, readonly Failure[]>();

/**
 * Without both lists nothing else can be checked, so those two faults are answered alone. After
 * that every check adds to the same lists, and the nodes come first because parents and edges are
 * looked up in the map they give.
 */
export function validateCanvasDocument(value: unknown): CanvasValidationReport {
  if (!isObject(value)) return refused('canvas_file_not_object');
  if (!Array.isArray(value.nodes) || !Array.isArray(value.edges)) {
    return refused('canvas_lists_missing');
  }
  const errors: Failure[] = [];
  const warnings: Failure[] = [];
  checkHiddenAssets(value.hiddenAssetIds, errors, warnings);
  const nodes = checkNodes(value.nodes, errors);
  checkParents(value.nodes, nodes, errors);
  checkEdges(value.edges, nodes, errors, warnings);
  errors.push(...storyReviewIssues(value as CanvasDocument));
  const { length: nodeCount } = value.nodes;
  return { ok: errors.length === 0, nodeCount, edgeCount: value.edges.length, errors, warnings };
}

/**
 * Whether a document may follow another one on the screen. Faults that are there already don't count: a person
 * could otherwise neither edit the canvas nor see what others change.
 */
export function isSoundSuccessor(next: CanvasDocument, before: CanvasDocument): boolean {
  if (next === before) return true;
  const changed = contentChanges(next, before);
  if (changed) {
    // Each changed node is held against its own former findings. A card that was too small may
    // move, but not lose a valid position as well. With no changed node the answer is true.
    return changed.every(([node, old]) => {
      const known = new Set(findingsOf(old).map(keyOf));
      return findingsOf(node).every((found) => known.has(keyOf(found)));
    });
  }
  const { ok, errors } = validateCanvasDocument(next);
  if (ok) return true;
  // The former document is only checked once the next one has an error.
  return errors.every((error) => errorsBefore(before).has(keyOf(error)));
}

/** What the store refuses as well. Any other fault is one node's or one link's, and the rest can be shown. */
const FAULTS_OF_THE_WHOLE: ReadonlySet<string> = new Set([
  'canvas_file_not_object',
  'canvas_lists_missing',
  'hidden_assets_invalid',
  'node_id_missing',
  'node_id_repeated',
  'node_parent_missing',
  'node_parent_no_group',
  'groups_in_circle',
  'edge_id_missing',
  'edge_id_repeated',
  'edge_end_missing',
]);

/** Whether a document that was stored elsewhere can be shown here. One odd node must not hide what others do. */
export function isShowableSuccessor(next: CanvasDocument, before: CanvasDocument): boolean {
  // Even an empty list of changes is enough here without a check: what `nodeFindings` reports of a
  // single node is never a fault of the whole.
  if (next === before || contentChanges(next, before)) return true;
  const { errors } = validateCanvasDocument(next);
  return errors.every(
    (error) => !FAULTS_OF_THE_WHOLE.has(error.code) || errorsBefore(before).has(keyOf(error)),
  );
}

const errorsBefore = (document: CanvasDocument): ReadonlySet<string> =>
  remembered(errorsOf, document, () => new Set(validateCanvasDocument(document).errors.map(keyOf)));
/**
 * Keyed by the document object, so a document has to be replaced, not edited in place, for its
 * errors to be found anew.
 */
const errorsOf = new WeakMap<CanvasDocument, ReadonlySet<string>>();
/**
 * Code and details both count. A node without an id is known by its index, so the same flaw at
 * another index is a different finding.
 */
const keyOf = (found: Failure): string => JSON.stringify(found);

/** The nodes that changed, when nothing did on which edges, groups and the story review depend; else null. */
function contentChanges(next: CanvasDocument, before: CanvasDocument): [CanvasNode, CanvasNode][] | null {
  const { nodes, edges, hiddenAssetIds, storyReview } = before;
  // Compared by reference: an equal copy of the edges leads to the full check, which costs time
  // but gives no wrong answer.
  const isSameFrame =
    next.edges === edges && next.hiddenAssetIds === hiddenAssetIds && next.storyReview === storyReview;
  if (!isSameFrame || next.nodes?.length !== nodes.length) return null;
  const changed: [CanvasNode, CanvasNode][] = [];
  // Nodes are paired by index, so a changed order shows as differing ids and ends in null.
  for (let index = 0; index < nodes.length; index += 1) {
    const node = next.nodes[index]!;
    const old = nodes[index]!;
    if (node === old) continue;
    const isSamePart = node?.id === old.id && node.type === old.type && node.parentId === old.parentId;
    // The ports of a custom card decide whether its edges are valid, so a change of its content
    // can break an edge that is itself unchanged.
    if (!isSamePart || isCustomNode(node) || isCustomNode(old)) return null;
    changed.push([node, old]);
  }
  return changed;
}

const refused = (code: string): CanvasValidationReport => ({
  ok: false,
  nodeCount: 0,
  edgeCount: 0,
  errors: [finding(code)],
  warnings: [],
});

/**
 * No list at all is fine, null is not. Repeated ids such as a, a only give a warning, as two
 * entries make a set of one.
 */
function checkHiddenAssets(ids: unknown, errors: Failure[], warnings: Failure[]): void {
  if (ids === undefined) return;
  if (!Array.isArray(ids) || !ids.every(isNonBlank)) errors.push(finding('hidden_assets_invalid'));
  else if (new Set(ids).size < ids.length) warnings.push(finding('hidden_assets_repeated'));
}

/** Answers the nodes that have an id, the first of each. */
function checkNodes(list: unknown[], errors: Failure[]): NodesById {
  const nodes = new Map<string, CanvasNode>();
  for (const [index, node] of list.entries()) {
    if (!isObject(node) || !isNonBlank(node.id)) {
      errors.push(finding('node_id_missing', { index }));
      continue;
    }
    // A node with a repeated id still has its own content checked below, but parents and edges are
    // resolved to the first.
    if (nodes.has(node.id)) errors.push(finding('node_id_repeated', { id: node.id }));
    else nodes.set(node.id, node as unknown as CanvasNode);
    errors.push(...findingsOf(node as unknown as CanvasNode));
  }
  return nodes;
}

const findingsOf = (node: CanvasNode): readonly Failure[] =>
  remembered(findingsOfNodes, node, () => nodeFindings(node));

function nodeFindings(node: CanvasNode): Failure[] {
  const { id } = node;
  const findings: Failure[] = [];
  if (!nodeKind(node.type)) findings.push(finding('node_type_invalid', { id }));
  const { x, y } = objectOf(node.position);
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) findings.push(finding('node_position_invalid', { id }));
  // The repair is run only to learn whether it would change anything; its result is dropped.
  if (node.positionsByMode !== undefined && repairPositionsByMode(node.positionsByMode).changed) {
    findings.push(finding('node_mode_positions_invalid', { id }));
  }
  const { width, height } = objectOf(node.size ?? defaultNodeSize(node.type));
  // With the smallest side at 24, a side of 24 passes and 23.9 doesn't.
  const isSide = (side: unknown) => isFiniteNumber(side) && side >= MIN_NODE_SIDE;
  if (!isSide(width) || !isSide(height)) findings.push(finding('node_size_invalid', { id }));
  // Called for what it throws, which becomes a finding. The ports have a `try` of their own, so
  // one node can have both faults.
  try {
    requireNodeData(node);
  } catch {
    findings.push(finding('node_data_invalid', { id }));
  }
  try {
    resolveNodePorts(node);
  } catch {
    findings.push(finding('node_ports_invalid', { id }));
  }
  return findings;
}

function checkParents(list: unknown[], nodes: NodesById, errors: Failure[]): void {
  for (const node of list) {
    // An empty or null parent counts as none.
    if (!isObject(node) || !isNonBlank(node.id) || !node.parentId) continue;
    const { id, parentId } = node;
    const fault = parentFault(node as unknown as CanvasNode, nodes);
    // A missing parent gives this finding and the next one; a parent of the wrong type gives only
    // the next.
    if (fault === 'missing') errors.push(finding('node_parent_missing', { id, parentId: `${parentId}` }));
    if (fault) errors.push(finding('node_parent_no_group', { id, parentId: `${parentId}` }));
    if (endsInCircle(node as unknown as CanvasNode, nodes)) errors.push(finding('groups_in_circle', { id }));
  }
}

/**
 * A sound chain of groups ends at one without a known parent. If the last ancestor still has one,
 * the walk has come round: with a in b and b in a, both are reported.
 */
function endsInCircle(node: CanvasNode, nodes: NodesById): boolean {
  const last = ancestorsOf(node, nodes).at(-1) ?? node;
  return Boolean(last.parentId) && nodes.has(last.parentId!);
}

function checkEdges(list: unknown[], nodes: NodesById, errors: Failure[], warnings: Failure[]): void {
  const ids = new Set<string>();
  const derivations = new Set<string>();
  for (const [index, value] of list.entries()) {
    if (!isObject(value) || !isNonEmptyText(value.id)) {
      errors.push(finding('edge_id_missing', { index }));
      continue;
    }
    const edge = value as unknown as CanvasEdge;
    const { id, purpose, sourceNodeId, targetNodeId } = edge;
    if (ids.has(id)) errors.push(finding('edge_id_repeated', { id }));
    ids.add(id);
    if (purpose !== undefined && !EDGE_PURPOSES.includes(purpose))
      errors.push(finding('edge_purpose_invalid', { id }));
    // Ports and groups can only be judged with both ends at hand. The test for repetition below
    // needs just the ids and runs either way.
    const ends = endsOf(edge, nodes);
    if (!ends) errors.push(finding('edge_end_missing', { id }));
    else {
      const fault = customPortFault(edge, ...ends);
      if (fault) errors.push(fault);
      if (joinsOwnGroup(...ends, nodes)) errors.push(finding('edge_into_own_group', { id }));
    }
    // Native links into different ports of one node are different links. Other edges differ by
    // purpose, so input and association may join the same two nodes without a warning.
    const meaning = isComfyNativeLink(edge) ? edge.targetPortId : (purpose ?? 'input');
    const key = `${sourceNodeId}>${targetNodeId}:${meaning}`;
    if (derivations.has(key)) warnings.push(finding('edge_repeated', { id }));
    derivations.add(key);
  }
}

function customPortFault(edge: CanvasEdge, source: CanvasNode, target: CanvasNode): Failure | undefined {
  // Ports are judged only where at least one end is a custom card.
  if (!isCustomNode(source) && !isCustomNode(target)) return undefined;
  const fault = portFault(edge, source, target);
  if (fault === 'declaration') return finding('edge_port_declaration_invalid', { id: edge.id });
  return fault && finding('edge_ports_invalid', { id: edge.id });
}
