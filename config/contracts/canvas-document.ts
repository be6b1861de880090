// The shape of one canvas. The rules that these records obey live in the canvas model.
import type { KnownKind, NodeData, Stored } from './node-data/node-data.ts';
import type { StoryReview } from './story-vocabulary.ts';

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

/** A rectangle on the canvas. */
export interface Box extends Point, Size {}

export type CanvasMode = 'freeform' | 'workflow';
export type SizeMode = 'auto' | 'manual';

export interface CanvasViewport extends Point {
  zoom: number;
}

/** Canvas-level settings; the page owns the keys. */
export type CanvasSettings = Record<string, unknown>;

interface NodeBase {
  id: string;
  position: Point;
  size: Size;
  positionsByMode?: Partial<Record<CanvasMode, Point>>;
  sizesByMode?: Partial<Record<CanvasMode, Size>>;
  /** 'auto' follows the content; 'manual' was set by the user. */
  sizeMode?: SizeMode;
  sizeModesByMode?: Partial<Record<CanvasMode, SizeMode>>;
  parentId?: string;
  zIndex?: number;
  rotation?: number;
  assetId?: string;
  isEmpty?: boolean;
  meta?: Record<string, unknown>;
}

export interface NodeOf<Kind extends KnownKind> extends NodeBase {
  type: Kind;
  data: Stored<NodeData>;
}

/** Of a later version, or of somebody's own making. */
export interface OtherNode extends NodeBase {
  type: string & { readonly unknownKind?: true };
  data: Stored<NodeData>;
}

export type CanvasNode = { [Kind in KnownKind]: NodeOf<Kind> }[KnownKind] | OtherNode;

export interface CanvasEdge {
  id: string;
  sourceNodeId: string;
  targetNodeId: string;
  sourcePortId?: string;
  targetPortId?: string;
  dataType?: string;
  semanticType?: string;
  purpose?: 'input' | 'provenance' | 'association';
  animated?: boolean;
}

export interface AssetFolder {
  folderId: string;
  name: string;
  createdAt: number;
  updatedAt?: number;
}

/** Members that this table does not name are allowed, and stored unchanged. */
export interface CanvasDocument {
  version?: number;
  title?: string;
  settings?: CanvasSettings;
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  viewport?: CanvasViewport;
  canvasMode?: CanvasMode;
  canvasLocked?: boolean;
  hiddenAssetIds?: string[];
  lastModified?: number;
  stickers?: CanvasSticker[];
  storyReview?: StoryReview;
  assetFolders?: AssetFolder[];
  assetFolderAssignments?: Record<string, string>;
  canonicalCanvasId?: string;
  mediaRoutes?: Record<string, unknown>;
  [member: string]: unknown;
}

/** An emoji mark in canvas coordinates, free or bound to a node. */
export interface CanvasSticker extends Point {
  id: string;
  emoji: string;
  rotation?: number;
  brandId?: string;
  targetId?: string;
  targetOffset?: Point;
  targetAnchor?: string;
  [member: string]: unknown;
}
