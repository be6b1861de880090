/*
 * Renders the toolbar element of a node and decides where it lives. On a canvas surface, and not
 * docked, it goes through a portal into the surface's toolbar layer and is placed by the selection
 * placement hook; otherwise it stays where it is rendered. The tools inside learn the node's id
 * from context.
 */
import { type ReactNode, type RefObject, useContext, useMemo, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { NodeToolbarContext, NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useCanvasSurface } from '../../canvas-view/surface/surface-context.ts';
import { useSelectionToolbarPlacement } from '../../canvas-view/tools/selection-toolbar-placement.ts';
import { useTranslate } from '../../i18n/language.tsx';
import '../../canvas-view/cards/node-toolbar.css';

export interface NodeToolbarProps {
  node: ProjectedNode;
  label: string;
  actionId?: string;
  /**
   * A function, because the ref is made in here and the tools need it to anchor their popovers;
   * its current is still null during the first render.
   */
  children: (toolbar: RefObject<HTMLDivElement | null>) => ReactNode;
}

/** The toolbar of a selected node, above its card and as large at every zoom. */
export function NodeToolbar({ node, label, actionId, children }: NodeToolbarProps) {
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  const surface = useCanvasSurface();
  const layer = useRef<HTMLElement | null>(null);
  layer.current = surface?.toolbarLayer.parentElement ?? null;
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  const isFloating = surface !== null && !isDocked;
  // Called for docked toolbars too, since a hook can't be skipped; isFloating tells it which case
  // applies.
  const toolbar = useSelectionToolbarPlacement(
    layer,
    projectId,
    [node.id],
    node.type === 'group' ? node.id : undefined,
    isFloating,
    node,
  );
  // Kept stable so that readers of the context don't render again until the id changes.
  const scope = useMemo(() => ({ nodeId: node.id }), [node.id]);
  const element = (
    <div
      ref={toolbar}
      className="node-toolbar"
      role="toolbar"
      aria-label={t(label)}
      data-canvas-control=""
      data-docked={isDocked || undefined}
      data-action-ui-id={actionId}
    >
      <NodeToolbarContext value={scope}>{children(toolbar)}</NodeToolbarContext>
    </div>
  );
  return isFloating ? createPortal(element, surface.toolbarLayer) : element;
}
