/*
 * Connects one node on the canvas to the component that draws its type. It reads the editing
 * session, edits and inputs from the canvas context, subscribes to the parts of the document that
 * this type needs, and wraps the edits in handlers bound to the node's id. A compact node that can
 * have a thumbnail is drawn as a media overview; otherwise the card component for the type
 * receives the host's props, the handlers and the values read from the document.
 */
import { useCallback, useContext, useMemo, useRef, useSyncExternalStore } from 'react';
import { drawingAnimationSize } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import { isComfyNativeCard } from '../../../config/canvas-model/kinds/comfy-native-node.ts';
import { isModelFileNode } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { CanvasCardsContext } from '../../canvas-view/canvas-cards-context.ts';
import type { NodeCardProps, ProjectedNode } from '../../canvas-view/card-props.ts';
import { useFromCanvas } from '../../canvas-view/use-canvas-document.ts';
import { mayHaveThumbnail, nodeThumbnailRequest } from '../../media/thumbnails/thumbnail-request.ts';
import { nodeCardComponentForType } from '../card-components.ts';
import { groupPresentation } from '../group/group-presentation.ts';
import { CanvasMediaOverview } from '../media/canvas-media-overview.tsx';

/**
 * Cards get this constant viewport, so panning and zooming don't change the prop. One shared
 * object also keeps its identity between renders.
 */
const AT_REST = { x: 0, y: 0, zoom: 1 };
/**
 * Types whose connected inputs are looked up; Comfy cards and model file nodes are added in
 * NodeCard.
 */
const TAKES_INPUTS = [
  'text',
  'script',
  'image',
  'image_edit',
  'video',
  'clip',
  'audio',
  'audio_edit',
  'voice_change',
];

export interface NodeCardElementProps {
  node: ProjectedNode;
  selected: boolean;
  compact: boolean;
}

/** Gives a card what it shows and may do. It renders again only when one of these changes. */
export function NodeCard({ node, selected, compact }: NodeCardElementProps) {
  const cards = useContext(CanvasCardsContext);
  if (!cards) throw new Error('A node card stands on a canvas only.');
  const { editing, edits, inputs, locked, host } = cards;
  const { id, type } = node;
  const newest = useRef(node);
  newest.current = node;

  const isComfy = isComfyNativeCard(node);
  const takesInputs = TAKES_INPUTS.includes(type) || isComfy || isModelFileNode(node);
  const showsPictures = type === 'video' || type === 'clip' || drawingAnimationSize(node) !== undefined;
  // The snapshot is a boolean, so a change of the selection renders the card again when it crosses
  // between one and several, not when a third node joins two.
  const isOneOfMany = useSyncExternalStore(editing.subscribe, () => editing.getSelection().length > 1);
  // The selectors below are wrapped in useCallback so that they stay the same function until
  // something they read changes. Each returns undefined for a type that doesn't need its value,
  // and edits elsewhere then leave that result unchanged.
  const presentation = useFromCanvas(
    editing,
    useCallback((document) => (type === 'group' ? groupPresentation(document, id) : undefined), [type, id]),
  );
  const connectedInputs = useFromCanvas(
    editing,
    useCallback(
      (document) => {
        if (!takesInputs) return undefined;
        // The inputs are shared by the cards, so they are brought up to this document before they
        // are asked about the node.
        inputs.update(document);
        return inputs.connected(id);
      },
      [takesInputs, id, inputs],
    ),
  );
  const canvasImageOptions = useFromCanvas(
    editing,
    useCallback(
      (document) => {
        // Pictures are looked up for videos, clips and nodes that have a drawing animation size.
        if (!showsPictures) return undefined;
        inputs.update(document);
        return inputs.images(id);
      },
      [showsPictures, id, inputs],
    ),
  );
  // A Comfy card receives the whole document, so it also follows edits to other nodes.
  const comfyDocument = useFromCanvas(
    editing,
    useCallback((document) => (isComfy ? document : undefined), [isComfy]),
  );

  // Memoized so that the handlers keep their identity while the node's data changes; they capture
  // its id, not the node.
  const operations = useMemo(
    () => ({
      onSelect: () => editing.setSelection([id]),
      onActivate: () => editing.setSelection([id]),
      onDelete: () => void edits.deleteNodes([id]),
      onResize: locked
        ? undefined
        : (((nodeId, size, sizeMode) =>
            void edits.sizeNode(nodeId, size, sizeMode)) satisfies NodeCardProps['onResize']),
      // Begin and end bracket the sizes set during one resize. A locked canvas skips both, and
      // onResize is undefined there too.
      onResizeStart: () => void (locked || edits.begin()),
      onResizeEnd: () => void (locked || edits.end()),
      onUpdate: (patch: Record<string, unknown>) => void edits.updateNodeData(id, patch),
      onClone: () => cards.cloneNodes([id]),
      onStartConnection: () => {},
      onCompleteConnection: () => {},
      onDisconnectPort: () => {},
      onCreateIndependentDrawing: locked ? undefined : (source: CanvasNode) => cards.createDrawing(source),
      onUngroup: () => void edits.ungroup(id),
      onComfyEdit: isComfy
        ? (((removeEdgeIds, addEdge, patch) => {
            if (locked) return;
            // Edges are removed, data patched and the new edge added between one begin and end.
            // The finally closes the bracket even when one of the edits throws.
            edits.begin();
            try {
              for (const edgeId of removeEdgeIds) edits.deleteEdge(edgeId);
              if (patch) edits.updateNodeData(id, patch);
              if (addEdge) edits.addEdge(addEdge);
            } finally {
              edits.end();
            }
          }) satisfies NodeCardProps['onComfyEdit'])
        : undefined,
    }),
    [editing, edits, cards, id, locked, isComfy],
  );
  // Undefined sends the node on to its full card.
  const thumbnail =
    compact && mayHaveThumbnail(node) ? nodeThumbnailRequest(editing.projectId, node) : undefined;
  // This return must stay below the hooks: compact can change between renders, and React needs the
  // same hooks in the same order each time.
  if (thumbnail) return <CanvasMediaOverview node={node} request={thumbnail} />;
  const Card = nodeCardComponentForType(type);
  return (
    <Card
      {...host}
      {...operations}
      canvasId={editing.canvasId}
      projectId={editing.projectId}
      node={node}
      compactPreview={compact}
      viewport={AT_REST}
      isSelected={selected}
      suppressNodeToolbar={isOneOfMany}
      readOnly={locked}
      activeConnectionDataType={null}
      groupPresentation={presentation}
      showNodeToolbar={type !== 'group'}
      connectedInputs={connectedInputs}
      canvasImageOptions={canvasImageOptions}
      comfyDocument={comfyDocument}
    />
  );
}

/** Stable, so that an edit renders the cards it concerns and no other. */
export const renderNodeCard = (node: ProjectedNode, selected: boolean, compact: boolean) => (
  <NodeCard node={node} selected={selected} compact={compact} />
);
