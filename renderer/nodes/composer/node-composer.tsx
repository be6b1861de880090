import { type ReactNode, type RefObject, useContext, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { type CanvasSurfaceScope, useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { useFollowedPlacement } from '../../canvas-view/tools/followed-placement.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import type { FloatingRect } from '../frame/floating-rect.ts';
import { composerPlace } from './composer-placement.ts';
import './composer.css';

export interface NodeComposerProps {
  node: ProjectedNode;
  children: ReactNode;
}

/** Stands below the card of the selected node, and as large at every zoom; in a dock simply after the card. */
export function NodeComposer(props: NodeComposerProps) {
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  if (isDocked) return <div className="node-composer-docked">{props.children}</div>;
  return <FloatingComposer {...props} />;
}

function FloatingComposer({ node, children }: NodeComposerProps) {
  const { projectId } = useCanvasCards().editing;
  const surface = useCanvasSurface();
  const canvas = useRef<HTMLElement | null>(null);
  canvas.current = surface?.toolbarLayer.parentElement ?? null;
  const composer = useFollowedPlacement(canvas, projectId, surface !== null, node.id, node, (element) =>
    placeComposer(canvas as RefObject<HTMLElement>, element, node.id),
  );
  useEnterToWrite(node.id, surface, composer);
  if (!surface) return null;
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: leads the focus back, as Escape does everywhere
    <div
      ref={composer}
      className="node-composer"
      data-canvas-control=""
      onKeyDown={(event) => {
        // What a surface of the composer takes comes here through React, not through the page.
        const isOwn = event.currentTarget.contains(event.target as Element);
        if (event.key === 'Escape' && isOwn && !isComposing(event.nativeEvent))
          surface.engine.focusCard(node.id);
      }}
    >
      {children}
    </div>,
    surface.toolbarLayer,
  );
}

/** From the card the keyboard goes on to the prompt; the tab key goes to the next card. One begins with the prompt. */
function useEnterToWrite(
  nodeId: string,
  surface: CanvasSurfaceScope | null,
  composer: RefObject<HTMLElement | null>,
): void {
  useEffect(() => {
    const canvas = surface?.toolbarLayer.parentElement;
    if (!canvas) return undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      const { target, key, ctrlKey, altKey, metaKey, shiftKey } = event;
      const isOnCard =
        (target as Element).matches('.native-canvas') || (target as HTMLElement).dataset.nodeId === nodeId;
      if (key !== 'Enter' || !isOnCard || ctrlKey || altKey || metaKey || shiftKey) return;
      event.preventDefault();
      surface.engine.approach(nodeId);
      composer.current?.querySelector('textarea')?.focus({ preventScroll: true });
    };
    canvas.addEventListener('keydown', onKeyDown);
    const { state } = surface.engine;
    if (state.getState().toDescribe === nodeId) {
      state.setState({ toDescribe: null });
      composer.current?.querySelector('textarea')?.focus({ preventScroll: true });
    }
    return () => canvas.removeEventListener('keydown', onKeyDown);
  }, [nodeId, surface, composer]);
}

function placeComposer(
  { current: canvas }: RefObject<HTMLElement>,
  composer: HTMLElement,
  nodeId: string,
): void {
  const card = canvas.querySelector(`.native-canvas-active[data-node-id="${CSS.escape(nodeId)}"]`);
  if (!card) return;
  const frame = canvas.getBoundingClientRect();
  const inCanvas = (element: Element): FloatingRect => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return { left: left - frame.left, top: top - frame.top, width, height };
  };
  const toolbar = canvas.querySelector('.canvas-toolbar-layer > .node-toolbar');
  const view = canvas.closest('.canvas-view');
  const map = view?.querySelector('.canvas-minimap');
  // In a narrow window they stand above each other.
  const controls = [...(view?.querySelectorAll('.canvas-toolbar, .canvas-viewport-controls-group') ?? [])];
  const height = Math.min(frame.height, ...controls.map((control) => inCanvas(control).top));
  const size = { width: composer.offsetWidth, height: composer.offsetHeight };
  const { left, top } = composerPlace(size, {
    card: inCanvas(card),
    toolbar: toolbar ? inCanvas(toolbar) : undefined,
    others: map ? [inCanvas(map)] : [],
    bounds: { left: 0, top: 0, width: frame.width, height },
  });
  Object.assign(composer.style, { left: `${left}px`, top: `${top}px` });
}
