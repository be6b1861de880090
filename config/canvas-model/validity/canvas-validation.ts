// The page's own check of a whole document. It answers sentences, changes nothing and never throws.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  objectOf,
} from '../../contracts/json-values.ts';
import { ancestorsOf, joinsOwnGroup, remembered } from '../document/document-index.ts';
import { MIN_NODE_SIDE } from '../geometry/node-geometry.ts';
import { repairPositionsByMode } from '../geometry/positions-by-mode.ts';
import { defaultNodeSize } from '../kinds/node-default-sizes.ts';
import { BASIC_NODE_TYPES, requireNodeData } from '../kinds/node-kind-rules.ts';
import { portFault } from '../links/edge-validity.ts';
import { isCustomNode, resolveNodePorts } from '../links/node-ports.ts';
import { storyReviewIssues } from '../story/story-review-issues.ts';

export interface CanvasValidationReport {
  ok: boolean;
  nodeCount: number;
  edgeCount: number;
  errors: string[];
  warnings: string[];
}

type NodesById = ReadonlyMap<string, CanvasNode>;

/** Kinds that the store keeps as they are, some of them from earlier versions. */
const OTHER_NODE_TYPES = [
  'asset',
  'audio_edit',
  'clip',
  'clip_studio',
  'comfyui',
  'director_stage',
  'image_edit',
  'lora',
  'model',
  'output',
  'script',
  'voice_change',
];
const NODE_TYPES: ReadonlySet<unknown> = new Set([...BASIC_NODE_TYPES, ...OTHER_NODE_TYPES]);
const EDGE_PURPOSES: readonly unknown[] = ['input', 'provenance', 'association'];

// A document differs from the one before it in few nodes: the others keep their findings.
const findingsOfNodes = new WeakMap<object, readonly string[]>();

export function validateCanvasDocument(value: unknown): CanvasValidationReport {
  if (!isObject(value)) return refused('工程文件必须是 JSON 对象');
  if (!Array.isArray(value.nodes) || !Array.isArray(value.edges)) {
    return refused('工程文件缺少 nodes 或 edges 数组');
  }
  const errors: string[] = [];
  const warnings: string[] = [];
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
    return changed.every(([node, old]) => {
      const known = findingsOf(old);
      return findingsOf(node).every((finding) => known.includes(finding));
    });
  }
  const { ok, errors } = validateCanvasDocument(next);
  if (ok) return true;
  const known = new Set(remembered(errorsOf, before, () => validateCanvasDocument(before).errors));
  return errors.every((error) => known.has(error));
}
const errorsOf = new WeakMap<CanvasDocument, readonly string[]>();

/** The nodes that changed, when nothing did on which edges, groups and the story review depend; else null. */
function contentChanges(next: CanvasDocument, before: CanvasDocument): [CanvasNode, CanvasNode][] | null {
  const { nodes, edges, hiddenAssetIds, storyReview } = before;
  const isSameFrame =
    next.edges === edges && next.hiddenAssetIds === hiddenAssetIds && next.storyReview === storyReview;
  if (!isSameFrame || next.nodes?.length !== nodes.length) return null;
  const changed: [CanvasNode, CanvasNode][] = [];
  for (let index = 0; index < nodes.length; index += 1) {
    const node = next.nodes[index]!;
    const old = nodes[index]!;
    if (node === old) continue;
    const isSamePart = node?.id === old.id && node.type === old.type && node.parentId === old.parentId;
    if (!isSamePart || isCustomNode(node) || isCustomNode(old)) return null;
    changed.push([node, old]);
  }
  return changed;
}

const refused = (error: string): CanvasValidationReport => ({
  ok: false,
  nodeCount: 0,
  edgeCount: 0,
  errors: [error],
  warnings: [],
});

function checkHiddenAssets(ids: unknown, errors: string[], warnings: string[]): void {
  if (ids === undefined) return;
  if (!Array.isArray(ids) || !ids.every(isNonBlank)) errors.push('hiddenAssetIds 必须是非空字符串数组');
  else if (new Set(ids).size < ids.length) warnings.push('hiddenAssetIds 包含重复资产 id');
}

/** Answers the nodes that have an id, the first of each. */
function checkNodes(list: unknown[], errors: string[]): NodesById {
  const nodes = new Map<string, CanvasNode>();
  for (const [index, node] of list.entries()) {
    if (!isObject(node) || !isNonBlank(node.id)) {
      errors.push(`nodes[${index}] 缺少有效 id`);
      continue;
    }
    if (nodes.has(node.id)) errors.push(`存在重复节点 id: ${node.id}`);
    else nodes.set(node.id, node as unknown as CanvasNode);
    errors.push(...findingsOf(node as unknown as CanvasNode));
  }
  return nodes;
}

const findingsOf = (node: CanvasNode): readonly string[] =>
  remembered(findingsOfNodes, node, () => nodeFindings(node));

function nodeFindings(node: CanvasNode): string[] {
  const { id } = node;
  const findings: string[] = [];
  if (!NODE_TYPES.has(node.type)) findings.push(`节点 ${id} 类型无效`);
  const { x, y } = objectOf(node.position);
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) findings.push(`节点 ${id} 坐标无效`);
  if (node.positionsByMode !== undefined && repairPositionsByMode(node.positionsByMode).changed) {
    findings.push(`节点 ${id} 分模式坐标无效`);
  }
  const { width, height } = objectOf(node.size ?? defaultNodeSize(node.type));
  const isSide = (side: unknown) => isFiniteNumber(side) && side >= MIN_NODE_SIDE;
  if (!isSide(width) || !isSide(height)) findings.push(`节点 ${id} 尺寸无效`);
  try {
    requireNodeData(node);
  } catch {
    findings.push(`节点 ${id} 内容无效`);
  }
  try {
    resolveNodePorts(node);
  } catch {
    findings.push(`节点 ${id} 的自定义端口声明无效`);
  }
  return findings;
}

function checkParents(list: unknown[], nodes: NodesById, errors: string[]): void {
  for (const node of list) {
    if (!isObject(node) || !isNonBlank(node.id) || !node.parentId) continue;
    const { id, parentId } = node;
    const parent = nodes.get(parentId as string);
    if (!parent) errors.push(`节点 ${id} 引用了不存在的父分组 ${parentId}`);
    if (parent?.type !== 'group') errors.push(`节点 ${id} 的父节点 ${parentId} 不是分组`);
    if (endsInCircle(node as unknown as CanvasNode, nodes)) errors.push(`分组层级存在循环：${id}`);
  }
}

function endsInCircle(node: CanvasNode, nodes: NodesById): boolean {
  const last = ancestorsOf(node, nodes).at(-1) ?? node;
  return Boolean(last.parentId) && nodes.has(last.parentId!);
}

function checkEdges(list: unknown[], nodes: NodesById, errors: string[], warnings: string[]): void {
  const ids = new Set<string>();
  const derivations = new Set<string>();
  for (const [index, value] of list.entries()) {
    if (!isObject(value) || !isNonEmptyText(value.id)) {
      errors.push(`edges[${index}] 缺少有效 id`);
      continue;
    }
    const edge = value as unknown as CanvasEdge;
    const { id, purpose, sourceNodeId, targetNodeId } = edge;
    if (ids.has(id)) errors.push(`存在重复边 id: ${id}`);
    ids.add(id);
    if (purpose !== undefined && !EDGE_PURPOSES.includes(purpose)) errors.push(`边 ${id} 的用途无效`);
    const source = nodes.get(sourceNodeId);
    const target = nodes.get(targetNodeId);
    if (!source || !target) errors.push(`边 ${id} 引用了不存在的节点`);
    else {
      const fault = customPortFault(edge, source, target);
      if (fault) errors.push(fault);
      if (joinsOwnGroup(source, target, nodes)) errors.push(`边 ${id} 不可连接分组的自身成员`);
    }
    const key = `${sourceNodeId}>${targetNodeId}:${purpose ?? 'input'}`;
    if (derivations.has(key)) warnings.push(`存在重复 derivation 边：${id}`);
    derivations.add(key);
  }
}

function customPortFault(edge: CanvasEdge, source: CanvasNode, target: CanvasNode): string | undefined {
  if (!isCustomNode(source) && !isCustomNode(target)) return undefined;
  const fault = portFault(edge, source, target);
  if (fault === 'declaration') return `边 ${edge.id} 的端口声明无效`;
  return fault && `边 ${edge.id} 的端口不存在或数据类型不匹配`;
}
