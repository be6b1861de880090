// The one contract between the canvas and the card of every node kind. A card never writes the document: it calls
// these operations, all of them bound to its node. What is absent, the card hides or disables.
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasMode,
  CanvasNode,
  CanvasViewport,
  Size,
  SizeMode,
} from '../../config/contracts/canvas-document.ts';
import type { ImageSourceOption } from '../media/connected-input-index.ts';
import type { ConnectedMediaInputs } from '../media/connected-media-inputs.ts';

/** The node as the surface shows it: at the origin, with the drawn size. Never write these members back. */
export type ProjectedNode = CanvasNode & { __flowNative?: true; __canvasMode?: CanvasMode };

export interface GroupPresentation {
  phase: string;
  directMembers: number;
  descendantMembers: number;
  nestedGroups: number;
  /** A run holds the group's content as it is. */
  frozen: boolean;
  message: string;
}

export interface MediaModelOption {
  id: string;
  label: string;
  [detail: string]: unknown;
}

export interface GenerationOptions {
  signal?: AbortSignal;
  audioBatch?: { id: string; last: boolean };
}

type Patch = Record<string, unknown>;

/** What the host of a canvas may do for cards beyond editing; handed through unchanged. */
export interface CardHostOperations {
  onGenerateClip?: (...request: unknown[]) => unknown;
  onGenerateMedia?: (
    nodeId: string,
    node?: CanvasNode,
    document?: CanvasDocument,
    options?: GenerationOptions,
  ) => Promise<unknown>;
  onRenderMaster?: (...request: unknown[]) => unknown;
  onApproveTimelineOperations?: (...request: unknown[]) => unknown;
  onOpenPluginSurface?: (...request: unknown[]) => unknown;
}

export interface NodeCardProps extends CardHostOperations {
  dialogueOwner?: { node: CanvasNode };
  canvasId: string;
  node: ProjectedNode;
  /** The canvas is zoomed out: show a reduced body. */
  compactPreview?: boolean;
  projectId: string;
  projectRevision?: number;
  viewport: CanvasViewport;
  isSelected: boolean;
  /** Several nodes are selected, and none shows its own toolbar. */
  suppressNodeToolbar?: boolean;
  readOnly?: boolean;
  onSelect(): void;
  onActivate?(): void;
  onDelete(): void;
  onHeaderMouseDown?: (event: unknown) => void;
  onResize?: (nodeId: string, size: Size, sizeMode?: SizeMode) => void;
  onResizeStart?(): void;
  onResizeEnd?(): void;
  onUpdate(patch: Patch): void;
  onCreateEffectShot?(request: Patch): void;
  onCreateIndependentDrawing?: (node: CanvasNode) => string;
  onCreateModelFromImage?: () => void;
  onGenerateReferenceImage?: (request: Patch) => Promise<unknown>;
  onOpenNarrationMotion?: (props: NodeCardProps, source: Patch, scene: Patch) => void;
  onClone?(): void;
  onStartConnection(
    nodeId: string,
    portId: string,
    dataType: string,
    fromOutput: boolean,
    at: { clientX: number; clientY: number },
  ): void;
  onCompleteConnection(nodeId: string, portId: string, dataType: string, fromOutput: boolean): void;
  onDisconnectPort?(nodeId: string, portId: string, event: unknown): void;
  activeConnectionDataType?: string | null;
  onSplitShots?(): void;
  onSplitMediaResults?(mode: 'all' | 'primary' | 'single', slotIndex?: number): void;
  groupPresentation?: GroupPresentation;
  showNodeToolbar?: boolean;
  canvasImageOptions?: readonly ImageSourceOption[];
  onFrameInputsChange?: (inputs: Patch) => boolean;
  comfyDocument?: CanvasDocument;
  onComfyEdit?(removeEdgeIds: readonly string[], addEdge?: CanvasEdge, patch?: Patch): void;
  connectedInputs?: ConnectedMediaInputs;
  onImportFiles?(files: readonly File[]): void;
  mediaModelId?: string;
  mediaModelLabel?: string;
  mediaModelOptions?: readonly MediaModelOption[];
  mediaModelCatalogPending?: boolean;
  onMediaModelChange?: (modelId: string) => void;
  /** Given where the editor opens elsewhere, as on the phone. */
  onOpenDesktopEditor?: () => void;
}
