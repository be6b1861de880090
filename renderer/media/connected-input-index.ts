// What reaches each node through its edges, kept while nothing behind it changed. Cards ask on every render.
import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { emptyMediaUploadKind } from '../../config/canvas-model/kinds/media-references.ts';
import { canvasEdgePurpose } from '../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import {
  type ConnectedMediaInputs,
  collectConnectedMediaInputs,
  nodeMediaReference,
} from './connected-media-inputs.ts';

export interface ImageSourceOption {
  id: string;
  label: string;
  url: string;
  kind: 'image' | 'video';
  assetId?: string;
}

/**
 * Answers come from the document of the last update, so it has to be called with each new document
 * before anything is asked. The version tells whether anything that was answered before may differ
 * now.
 */
export interface ConnectedInputIndex {
  update(next: CanvasDocument): void;
  connected(nodeId: string): ConnectedMediaInputs;
  images(exceptNodeId?: string): ImageSourceOption[];
  readonly version: number;
  readonly stats: { resolutions: number; entries: number; version: number };
}

export function createConnectedInputIndex(first: CanvasDocument): ConnectedInputIndex {
  let document = first;
  let ids = new Set(first.nodes.map(({ id }) => id));
  let images: ImageSourceOption[] | null = null;
  let version = 0;
  let resolutions = 0;
  const cache = new Map<string, ConnectedMediaInputs>();

  function update(next: CanvasDocument): void {
    const before = document;
    // With the same nodes and edges no answer can differ: the document is taken over, but the
    // version and all that is cached stay.
    if (next.nodes === before.nodes && next.edges === before.edges) {
      document = next;
      return;
    }
    // A structural change empties everything, as it can alter who reaches whom. All else is
    // handled node by node.
    let isStructural = next.nodes.length !== before.nodes.length || !sameLinks(before, next);
    let provenanceChanged = false;
    const changed = new Set<string>();
    // Nodes are compared by their place in the list, so a changed order counts as structural as
    // well.
    next.nodes.forEach((node, index) => {
      const old = before.nodes[index];
      if (old === node) return;
      if (!old || old.id !== node.id || old.type !== node.type || old.parentId !== node.parentId) {
        isStructural = true;
      }
      if (old && originChanged(old, node)) provenanceChanged = true;
      // A node that was merely moved keeps its data object and is passed over here. This rests on
      // data being replaced when edited: a change within the same object would go unnoticed.
      if (old && old.data === node.data && old.assetId === node.assetId) return;
      changed.add(node.id);
      // The old node is asked too: one that has just lost its picture must leave the list.
      if (images && (imageSource(node).length > 0 || (old && imageSource(old).length > 0))) images = null;
    });
    // An edge without a purpose of its own gets one worked out from the nodes, so a new origin of
    // a node can change what its edges carry. All edges are gone through only when an origin did
    // change.
    if (!isStructural && provenanceChanged) isStructural = !samePurposes(before, next);

    if (isStructural) {
      cache.clear();
      images = null;
      ids = new Set(next.nodes.map(({ id }) => id));
    } else if (changed.size > 0) {
      for (const [nodeId, inputs] of cache) if (isStale(nodeId, inputs, changed)) cache.delete(nodeId);
    }
    if (isStructural || changed.size > 0) version += 1;
    document = next;
  }

  function connected(nodeId: string): ConnectedMediaInputs {
    // An unknown id gets a new empty answer that is not cached, so the cache has entries only for
    // nodes of the document.
    if (!ids.has(nodeId)) return { nodeIds: [], referenceText: '', references: [], attachments: [] };
    const known = cache.get(nodeId);
    if (known) return known;
    resolutions += 1;
    const inputs = collectConnectedMediaInputs(document, nodeId);
    // Until the entry is dropped, every caller gets this same object: it must not be changed by
    // whoever receives it.
    cache.set(nodeId, inputs);
    return inputs;
  }

  return Object.freeze({
    update,
    connected,
    images(exceptNodeId?: string) {
      // The list is made when first asked for after a change, and includes all nodes; the
      // exception is taken out of a copy.
      images ??= document.nodes.flatMap(imageSource);
      return images.filter(({ id }) => id !== exceptNodeId);
    },
    get version() {
      return version;
    },
    get stats() {
      return { resolutions, entries: cache.size, version };
    },
  });
}

/**
 * Edges are compared in order, and by the members that matter here. Equal edges in another order
 * count as different.
 */
function sameLinks(before: CanvasDocument, next: CanvasDocument): boolean {
  if (before.edges === next.edges) return true;
  if (before.edges.length !== next.edges.length) return false;
  const members = ['id', 'sourceNodeId', 'targetNodeId', 'sourcePortId', 'targetPortId', 'purpose'] as const;
  return next.edges.every((edge, index) => {
    const old = before.edges[index]!;
    return edge === old || members.every((member) => edge[member] === old[member]);
  });
}

function originChanged(old: CanvasNode, node: CanvasNode): boolean {
  if (old.data === node.data && old.meta === node.meta && old.assetId === node.assetId) return false;
  const [before, after] = [objectOf(old.data), objectOf(node.data)];
  return (
    old.assetId !== node.assetId ||
    before.assetId !== after.assetId ||
    before.slots !== after.slots ||
    before.provenance !== after.provenance ||
    objectOf(old.meta).provenance !== objectOf(node.meta).provenance
  );
}

/**
 * Only called once the links are known to be the same, which is why the edges of the next document
 * can be held against the nodes of both.
 */
function samePurposes(before: CanvasDocument, next: CanvasDocument): boolean {
  return next.edges.every(
    (edge) =>
      edge.purpose !== undefined ||
      canvasEdgePurpose(edge, nodesById(before)) === canvasEdgePurpose(edge, nodesById(next)),
  );
}

function isStale(nodeId: string, inputs: ConnectedMediaInputs, changed: ReadonlySet<string>): boolean {
  return (
    inputs.nodeIds.some((id) => changed.has(id)) ||
    (changed.has(nodeId) && inputs.references.some((each) => each.upstreamNodeId || each.kind === 'asset'))
  );
}

function imageSource(node: CanvasNode): ImageSourceOption[] {
  const media = nodeMediaReference(node);
  const shown = media?.kind ?? emptyMediaUploadKind(node);
  if (shown !== 'image' && shown !== 'video') return [];
  const { slots = [], currentSlotIndex = 0, previewImageUrl, videoUrl, clipTitle, title } = dataOf(node);
  // An empty url counts as none, and the search goes on: current slot, preview picture, then
  // video. A node with media stays in the list even when all three are empty.
  const url = slots[currentSlotIndex]?.url || previewImageUrl || videoUrl || '';
  if (!url && !media) return [];
  return [
    {
      id: node.id,
      label: media?.title || clipTitle || title || node.id,
      url,
      kind: shown,
      ...(media ? { assetId: media.assetId } : {}),
    },
  ];
}
