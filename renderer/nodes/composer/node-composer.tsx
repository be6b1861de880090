import { MessageSquareText } from 'lucide-react';
import { type ReactNode, type RefObject, useContext, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { CanvasEngine } from '../../canvas-engine/canvas-engine.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useCanvasSurface, useSurfaceState } from '../../canvas-view/surface/surface-context.ts';
import { useFollowedPlacement } from '../../canvas-view/tools/followed-placement.ts';
import { edgesIn, isInSight } from '../../canvas-view/tools/selection-toolbar-placement.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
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

export interface ComposerOnRequestProps {
  nodeId: string;
  /** Its medium is there: one looks at it, and words would only cover what lies beside it. */
  isFinished: boolean;
  children: ReactNode;
}

/** The composer of the one selected card. One that is open stays as long as the card is selected. */
export function ComposerOnRequest(props: ComposerOnRequestProps) {
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  const engine = useCanvasSurface()?.engine;
  return engine && !isDocked ? <RequestedComposer {...props} engine={engine} /> : props.children;
}

function RequestedComposer({
  nodeId,
  isFinished,
  engine,
  children,
}: ComposerOnRequestProps & { engine: CanvasEngine }) {
  const isOpen = useSurfaceState(engine, ({ described }) => described === nodeId);
  const canvas = useCanvasSurface()?.toolbarLayer.parentElement;
  useEffect(() => {
    if (!isFinished) engine.state.setState({ described: nodeId });
  }, [engine, nodeId, isFinished]);
  useEffect(
    () => () => {
      if (engine.state.getState().described === nodeId) engine.state.setState({ described: null });
    },
    [engine, nodeId],
  );
  // From the card the keyboard goes on to the prompt; the tab key goes to its tools.
  useEffect(() => {
    if (!canvas) return undefined;
    const onKeyDown = (event: KeyboardEvent) => {
      const { target, key, ctrlKey, altKey, metaKey, shiftKey } = event;
      const isOnCard =
        (target as Element).matches('.native-canvas') || (target as HTMLElement).dataset.nodeId === nodeId;
      if (key !== 'Enter' || !isOnCard || ctrlKey || altKey || metaKey || shiftKey) return;
      event.preventDefault();
      engine.approach(nodeId);
      describe(engine, nodeId);
    };
    canvas.addEventListener('keydown', onKeyDown);
    return () => canvas.removeEventListener('keydown', onKeyDown);
  }, [nodeId, engine, canvas]);
  return isOpen || !isFinished ? children : null;
}

const describe = ({ state }: CanvasEngine, nodeId: string) =>
  state.setState({ described: nodeId, toDescribe: nodeId });

/** Opens the words of a finished medium, and puts them away. */
export function DescribeButton({ nodeId }: { nodeId: string }) {
  const engine = useCanvasSurface()?.engine;
  const isDocked = useContext(NodeToolbarScopeContexts.docked);
  return engine && !isDocked ? <ComposerSwitch nodeId={nodeId} engine={engine} /> : null;
}

function ComposerSwitch({ nodeId, engine }: { nodeId: string; engine: CanvasEngine }) {
  const t = useTranslate();
  const isOpen = useSurfaceState(engine, ({ described }) => described === nodeId);
  return (
    <button
      type="button"
      className="node-toolbar-tool"
      data-action-ui-id="canvas.node.describe"
      data-hover-label={t('用文字说明想要的结果，再生成一次')}
      aria-pressed={isOpen}
      onClick={() => (isOpen ? engine.state.setState({ described: null }) : describe(engine, nodeId))}
    >
      <Icon icon={MessageSquareText} />
      {t('生成…')}
    </button>
  );
}

function FloatingComposer({ node, children }: NodeComposerProps) {
  const { projectId } = useCanvasCards().editing;
  const surface = useCanvasSurface();
  const canvas = useRef<HTMLElement | null>(null);
  canvas.current = surface?.toolbarLayer.parentElement ?? null;
  const composer = useFollowedPlacement(canvas, projectId, surface !== null, node.id, node, (element) =>
    placeComposer(canvas as RefObject<HTMLElement>, element, node.id),
  );
  useFirstWords(node.id, surface?.engine, composer);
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
        if (event.key !== 'Escape' || !isOwn || isComposing(event.nativeEvent)) return;
        surface.engine.state.setState({ described: null });
        surface.engine.focusCard(node.id);
      }}
    >
      {children}
    </div>,
    surface.toolbarLayer,
  );
}

/** Who has asked for the words begins to write. */
function useFirstWords(
  nodeId: string,
  engine: CanvasEngine | undefined,
  composer: RefObject<HTMLElement | null>,
): void {
  useEffect(() => {
    if (!engine) return undefined;
    const begin = () => {
      if (engine.state.getState().toDescribe !== nodeId) return;
      engine.state.setState({ toDescribe: null });
      composer.current?.querySelector('textarea')?.focus({ preventScroll: true });
    };
    begin();
    return engine.state.subscribe(begin);
  }, [nodeId, engine, composer]);
}

function placeComposer(
  { current: canvas }: RefObject<HTMLElement>,
  composer: HTMLElement,
  nodeId: string,
): void {
  const card = canvas.querySelector(`.native-canvas-active[data-node-id="${CSS.escape(nodeId)}"]`);
  const frame = canvas.getBoundingClientRect();
  // Without its card it only covers others. It takes the keys all the same: a new card may be on its way into the view.
  composer.toggleAttribute('data-alone', !card || !isInSight(edgesIn(frame, card), frame));
  if (!card) return;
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
