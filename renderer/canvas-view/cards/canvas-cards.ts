// What the cards of one canvas share, and what each may take of it.
import { createContext, useCallback, useContext, useMemo } from 'react';
import type {
  CanvasDocument,
  CanvasNode,
  Size,
  SizeMode,
} from '../../../config/contracts/canvas-document.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import type { ConnectedInputIndex, ImageSourceOption } from '../../media/connected-input-index.ts';
import type { ConnectedMediaInputs } from '../../media/connected-media-inputs.ts';
import type { ClipOfRun } from '../../media-generation/generation-request.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { useFromCanvas } from './use-canvas-document.ts';

export interface GenerationOptions {
  signal?: AbortSignal;
  /** Only fetches what an earlier attempt has made. */
  recoveryOnly?: boolean;
  audioBatch?: { id: string; last: boolean };
  /** One of several that were asked for together: each result changes the canvas for the next. */
  inBatch?: boolean;
  clip?: ClipOfRun;
  /** The agent asks, by this request. */
  agentRequestId?: string;
  /** The one service that it may pay for it. */
  paidTo?: string;
  /** A paired phone asks. */
  forPhone?: boolean;
  /** Where the node stands, when that may not be the open canvas any more. */
  scope?: { projectId: string; canvasId: string };
}

/** What the host of a canvas may do for cards beyond editing. What is absent, a card hides or disables. */
export interface CardHostOperations {
  onGenerateMedia?: (
    nodeId: string,
    node?: CanvasNode,
    document?: CanvasDocument,
    options?: GenerationOptions,
  ) => Promise<unknown>;
  /** Brings what the runs of a canvas make to the nodes that wait for it. */
  followRuns?: (scope: { projectId: string; canvasId: string }) => Promise<void>;
  /** Told of what a card has changed in its node. */
  onNodeUpdate?: (nodeId: string, patch: Stored<NodeData>) => void;
  onOpenPluginSurface?: (nodeId: string) => unknown;
}

export interface CanvasCards {
  editing: CanvasEditing;
  /** They do nothing on a locked canvas. */
  edits: CanvasEdits;
  inputs: ConnectedInputIndex;
  locked: boolean;
  host: CardHostOperations;
  cloneNodes(ids: readonly string[]): void;
  /** A new group asks for its name. */
  groupSelection(): void;
  /** Answers the new node's id. */
  createDrawing(beside: CanvasNode): string;
}

/** Generates on the canvas as it is now, also when the user is on another one by the time that begins. */
export function generationHere({ editing, host }: Pick<CanvasCards, 'editing' | 'host'>) {
  const { onGenerateMedia } = host;
  const { projectId, canvasId } = editing;
  const here = editing.getDocument();
  return (
    onGenerateMedia &&
    ((nodeId: string, node?: CanvasNode, document = here, options: GenerationOptions = {}) =>
      onGenerateMedia(nodeId, node, document, { ...options, scope: { projectId, canvasId } }))
  );
}

export interface NodeEdits {
  update(patch: Stored<NodeData>): void;
  resize(size: Size, sizeMode?: SizeMode): void;
  clone(): void;
  remove(): void;
}

export const CanvasCardsContext = createContext<CanvasCards | null>(null);

export function useCanvasCards(): CanvasCards {
  const cards = useContext(CanvasCardsContext);
  if (!cards) throw new Error('A node card stands on a canvas only.');
  return cards;
}

/** The edits of one node; always the same ones. */
export function useNodeEdits(nodeId: string): NodeEdits {
  const { edits, cloneNodes, host } = useCanvasCards();
  return useMemo(
    () => ({
      update(patch) {
        if (edits.updateNodeData(nodeId, patch)) host.onNodeUpdate?.(nodeId, patch);
      },
      resize: (size, sizeMode) => void edits.sizeNode(nodeId, size, sizeMode),
      clone: () => cloneNodes([nodeId]),
      remove: () => void edits.deleteNodes([nodeId]),
    }),
    [edits, cloneNodes, host, nodeId],
  );
}

/** What reaches the node through its input edges. */
export function useConnectedInputs(nodeId: string): ConnectedMediaInputs {
  return useFromInputs(useCallback((inputs) => inputs.connected(nodeId), [nodeId]));
}

/** The pictures and films of the canvas that the node may show or use, itself left out. */
export function useCanvasImages(nodeId: string): readonly ImageSourceOption[] {
  return useFromInputs(useCallback((inputs) => inputs.images(nodeId), [nodeId]));
}

function useFromInputs<Value>(read: (inputs: ConnectedInputIndex) => Value): Value {
  const { editing, inputs } = useCanvasCards();
  return useFromCanvas(
    editing,
    useCallback(
      (document) => {
        inputs.update(document);
        return read(inputs);
      },
      [inputs, read],
    ),
  );
}
