/*
 * Renders one node as a card element that is attached to the engine under the node's id. The size
 * comes from the scene, or from the surface state while this node is being resized, and goes into
 * a projected copy of the node from which `renderCard` makes the content. The root element is held
 * in state, so attaching it, handing on the focus, pausing media and the scope given to the
 * content all follow once it is mounted. Keys and mouse moves on the root lead to opening the
 * node, linking from it or leaning its port.
 */
import {
  type KeyboardEvent,
  memo,
  type PointerEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { isCollapsedGroup } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { sizeModeOf } from '../../../config/canvas-model/kinds/auto-node-size.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import type { CanvasMode, Point } from '../../../config/contracts/canvas-document.ts';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import { placeNodePort, restNodePort } from '../../canvas-engine/gestures/port-lean.ts';
import type { SceneCard } from '../../canvas-engine/scene/canvas-scene.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { PartBoundary } from '../../ui/surfaces/part-boundary.tsx';
import type { ProjectedNode, RenderCard } from '../cards/node-kind-view.ts';
import { centreOf, NodePortButton } from './node-port-button.tsx';
import { ResizeHandles } from './resize-handles.tsx';
import { CardWrapperContext, useSurfaceState } from './surface-context.ts';

export interface NativeNodeCardProps {
  engine: CanvasEngine;
  card: SceneCard;
  renderCard: RenderCard;
  /**
   * Not read for its value: a change of it makes the content anew even where `renderCard` and the
   * node are the same.
   */
  renderVersion?: number;
  canvasMode: CanvasMode;
  /** Only to be looked at: it takes no input. */
  passive?: boolean;
  compact?: boolean;
  mediaDetail?: boolean;
  /** No longer in use, and kept for a while. */
  retained?: boolean;
  selected: boolean;
  locked: boolean;
  canConnect: boolean;
  onSelect: (nodeId: string) => void;
  onKeyboardLink: (nodeId: string, point: Point) => void;
}

/** A card with its controls, put in its place by the engine. */
export const NativeNodeCard = memo(function NativeNodeCard(props: NativeNodeCardProps) {
  const {
    engine,
    card,
    renderCard,
    renderVersion,
    canvasMode,
    locked,
    canConnect,
    onSelect,
    onKeyboardLink,
  } = props;
  const { passive = false, compact = false, mediaDetail = false, retained = false } = props;
  const { node } = card;
  const t = useTranslate();
  // A passive card counts as unselected throughout: no handles, no class, and its content is told
  // so too.
  const isSelected = props.selected && !passive;
  // Gives null for every node but the one being resized, so the steps of a resize don't render the
  // other cards again.
  const resized = useSurfaceState(engine, (state) =>
    state.resized?.id === node.id ? state.resized.rect : null,
  );
  // State and not a ref, because the effects and the scope below have to run again once the
  // element exists.
  const [element, setElement] = useState<HTMLElement | null>(null);
  // Where the mouse came onto the card; null between visits. Nothing rendered depends on it, so a
  // ref will do.
  const entry = useRef<Point | null>(null);

  useLayoutEffect(
    () => (element ? engine.cards.attach(node.id, element) : undefined),
    [engine, element, node.id],
  );
  // Where a card goes with the focus, the next key is still the canvas's.
  useLayoutEffect(() => {
    // Runs when the card becomes retained and again as the cleanup, which covers removal. It has
    // to be a layout effect: its cleanup runs while the element is still in the document, whereas
    // after the removal the focus would already be lost.
    const hand = () => {
      if (element?.contains(document.activeElement))
        element.closest<HTMLElement>('.native-canvas')?.focus({ preventScroll: true });
    };
    if (retained) hand();
    return hand;
  }, [retained, element]);
  useLayoutEffect(() => {
    // A retained card is still mounted, so its sound would otherwise play on.
    if (!retained) return;
    for (const media of element?.querySelectorAll<HTMLMediaElement>('audio, video') ?? []) media.pause();
  }, [retained, element]);

  const width = resized?.width ?? card.width;
  const height = resized?.height ?? card.height;
  const isResizing = resized !== null;
  // The root is what gets placed, so the content sees itself at 0, 0. A collapsed group takes the
  // current size as `meta.collapsedSize` and keeps its own `size` untouched; other nodes take it
  // as `size`. A node of 200 by 100 being dragged to 260 by 120 is thus projected as 260 by 120
  // with the mode 'manual', whatever mode it has otherwise.
  const projected = useMemo<ProjectedNode>(() => {
    const size = { width, height };
    return {
      ...node,
      position: { x: 0, y: 0 },
      ...(isCollapsedGroup(node) ? { meta: { ...node.meta, collapsedSize: size } } : { size }),
      sizeMode: isResizing ? 'manual' : sizeModeOf(node, canvasMode),
      __flowNative: true,
      __canvasMode: canvasMode,
    };
  }, [node, width, height, isResizing, canvasMode]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version renews cards whose renderer stayed
  const content = useMemo(
    () => renderCard(projected, isSelected, compact),
    [projected, isSelected, compact, renderCard, renderVersion],
  );
  // Memoised because a new object on each render would render all readers of the context again.
  const scope = useMemo(() => ({ nodeId: node.id, element }), [node.id, element]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Keys typed in fields and buttons inside the card bubble up to here; those belong to the
    // content.
    if (event.target !== event.currentTarget) return;
    if (event.key === 'Enter') {
      event.preventDefault();
      onSelect(node.id);
      engine.open(node.id);
    } else if (event.key === ' ' && canConnect) {
      // Keeps the page from scrolling and the key from handlers further out. Without a port in the
      // card, its own centre serves as the point.
      event.preventDefault();
      event.stopPropagation();
      const port = event.currentTarget.querySelector('[data-native-port]');
      onKeyboardLink(node.id, centreOf(port ?? event.currentTarget));
    }
  };
  const onPointerMove = (event: PointerEvent<HTMLElement>) => {
    // A pressed button means a drag, during which the port stays where it is; touch and pen don't
    // hover.
    if (!canConnect || event.pointerType !== 'mouse' || event.buttons !== 0) return;
    // Over the port itself nothing moves, or it would slip from under the mouse that is about to
    // press it.
    if (event.target instanceof Element && event.target.closest('[data-native-port]')) return;
    const pointer = { x: event.clientX, y: event.clientY };
    // Only the first move of a visit sets the entry; leaving clears it for the next.
    entry.current ??= pointer;
    placeNodePort(event.currentTarget, pointer, entry.current, engine.camera.live.zoom);
  };
  const onPointerLeave = (event: PointerEvent<HTMLElement>) => {
    entry.current = null;
    restNodePort(event.currentTarget);
  };

  // On a small card the handles would leave nothing to drag it by.
  const canResize = isSelected && !compact && !locked && !card.positionLocked;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would lay its content out differently
    <div
      ref={setElement}
      className={`native-canvas-active canvas-flow-card canvas-node-type-${node.type}${node.type === 'group' ? ' group' : ''}${isSelected ? ' selected' : ''}`}
      data-id={node.id}
      data-node-id={node.id}
      data-node-type={node.type}
      data-node-resizing={isResizing || undefined}
      data-native-media-detail={mediaDetail ? '' : undefined}
      data-native-passive-card={passive ? '' : undefined}
      data-native-retained-card={retained ? '' : undefined}
      role="group"
      aria-label={shownNodeTitle(card.title, node.type, t)}
      inert={passive}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onPointerMove={onPointerMove}
      onPointerLeave={onPointerLeave}
    >
      <PartBoundary shown={node} title="这张卡片暂时无法显示">
        <CardWrapperContext value={scope}>{content}</CardWrapperContext>
      </PartBoundary>
      {canConnect && !passive && (
        <CardPort engine={engine} nodeId={node.id} onKeyboardLink={onKeyboardLink} />
      )}
      {canResize && <ResizeHandles />}
    </div>
  );
});

/**
 * A component of its own so that it alone follows the zoom: a zoom step renders this button again
 * and not the whole card with its content.
 */
function CardPort({
  engine,
  nodeId,
  onKeyboardLink,
}: Pick<NativeNodeCardProps, 'engine' | 'onKeyboardLink'> & { nodeId: string }) {
  const zoom = useSurfaceState(engine, (state) => state.zoom);
  return <NodePortButton nodeId={nodeId} zoom={zoom} onKeyboardLink={onKeyboardLink} />;
}
