// Look-ups into a document, built once for each version of it.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';

const byId = new WeakMap<readonly CanvasNode[], ReadonlyMap<string, CanvasNode>>();
const byParent = new WeakMap<readonly CanvasNode[], ReadonlyMap<string, readonly CanvasNode[]>>();
const bySource = new WeakMap<readonly CanvasEdge[], ReadonlyMap<string, ReadonlySet<string>>>();

type Nodes = Pick<CanvasDocument, 'nodes'>;

export function nodesById({ nodes }: Nodes): ReadonlyMap<string, CanvasNode> {
  return remembered(byId, nodes, () => new Map(nodes.map((node) => [node.id, node])));
}

/** The document with another node in the place of this one. */
export const withNode = (document: CanvasDocument, node: CanvasNode, next: CanvasNode): CanvasDocument => ({
  ...document,
  nodes: document.nodes.with(document.nodes.indexOf(node), next),
});

export function childrenOf({ nodes }: Nodes, parentId: string): readonly CanvasNode[] {
  const children = remembered(byParent, nodes, () =>
    Map.groupBy(
      nodes.filter((node) => node.parentId !== undefined),
      (node) => node.parentId!,
    ),
  );
  return children.get(parentId) ?? [];
}

/** For who has looked through the nodes of a document that nobody changes any more. */
export function keepNodesById({ nodes }: Nodes, index: ReadonlyMap<string, CanvasNode>): void {
  byId.set(nodes, index);
}

/** The given nodes and all that lie in them, at any depth. */
export function withDescendants(document: Nodes, ids: Iterable<string>): Set<string> {
  const found = new Set(ids);
  for (const id of found) for (const child of childrenOf(document, id)) found.add(child.id);
  return found;
}

/** The nodes that edges from this one lead to. */
export function targetsOf({ edges }: Pick<CanvasDocument, 'edges'>, sourceId: string): ReadonlySet<string> {
  const targets = remembered(bySource, edges, () => {
    const map = new Map<string, Set<string>>();
    for (const { sourceNodeId, targetNodeId } of edges) {
      const known = map.get(sourceNodeId);
      if (known) known.add(targetNodeId);
      else map.set(sourceNodeId, new Set([targetNodeId]));
    }
    return map;
  });
  return targets.get(sourceId) ?? NONE;
}
const NONE: ReadonlySet<string> = new Set();

/** The groups around a node, from the inside out. A membership in a circle ends the walk. */
export function ancestorsOf(node: CanvasNode, nodes: ReadonlyMap<string, CanvasNode>): CanvasNode[] {
  const ancestors: CanvasNode[] = [];
  const seen = new Set([node.id]);
  let parent = nodes.get(node.parentId ?? '');
  while (parent && !seen.has(parent.id)) {
    seen.add(parent.id);
    ancestors.push(parent);
    parent = nodes.get(parent.parentId ?? '');
  }
  return ancestors;
}

/** The two nodes that an edge joins; nothing when one of them isn't there. */
export function endsOf(
  { sourceNodeId, targetNodeId }: Pick<CanvasEdge, 'sourceNodeId' | 'targetNodeId'>,
  nodes: ReadonlyMap<string, CanvasNode>,
): [source: CanvasNode, target: CanvasNode] | undefined {
  const source = nodes.get(sourceNodeId);
  const target = nodes.get(targetNodeId);
  return source && target && [source, target];
}

/** A node lies in a group or in nothing. */
export function parentFault(
  { parentId }: CanvasNode,
  nodes: ReadonlyMap<string, CanvasNode>,
): 'missing' | 'no-group' | undefined {
  if (!parentId) return undefined;
  const parent = nodes.get(parentId);
  if (!parent) return 'missing';
  return parent.type === 'group' ? undefined : 'no-group';
}

/** A group that lies in itself, over others or at once. */
export function groupInCircle(nodes: ReadonlyMap<string, CanvasNode>): CanvasNode | undefined {
  // A walk ends where an earlier one passed, so deep nesting costs no more than flat.
  const passedBy = new Map<string, string>();
  for (const start of nodes.values()) {
    if (start.type !== 'group') continue;
    let id: string | undefined = start.id;
    for (; id && !passedBy.has(id); id = nodes.get(id)?.parentId) passedBy.set(id, start.id);
    if (id && passedBy.get(id) === start.id) return nodes.get(id);
  }
  return undefined;
}

/** A group can be no source and no target of what lies in it. */
export function joinsOwnGroup(
  source: CanvasNode,
  target: CanvasNode,
  nodes: ReadonlyMap<string, CanvasNode>,
): boolean {
  return (
    (source.type === 'group' && ancestorsOf(target, nodes).includes(source)) ||
    (target.type === 'group' && ancestorsOf(source, nodes).includes(target))
  );
}

export function remembered<Key extends object, Value>(
  cache: WeakMap<Key, Value>,
  key: Key,
  build: () => Value,
): Value {
  const known = cache.get(key);
  if (known !== undefined) return known;
  const value = build();
  cache.set(key, value);
  return value;
}
