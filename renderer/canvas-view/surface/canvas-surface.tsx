/*
 * Puts up the elements that the canvas engine draws into, creates the engine for them and keeps it
 * fed with the newest props. The host and its canvases render first; a layout effect then builds
 * the engine from their refs and stores it in state, and the render that follows can mount the
 * cards, ports and overlays that need it. From then on props flow to the engine after each render,
 * while the small components further down subscribe to the parts of the engine's state they show,
 * such as the zoom, the cards in view or the gesture under way.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { isOrdinaryCardType } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasMode, Point } from '../../../config/contracts/canvas-document.ts';
import {
  type CanvasEngine,
  createCanvasEngine,
  type EngineProperties,
} from '../../canvas-engine/canvas-engine.ts';
import { isCompact } from '../../canvas-engine/cards/card-size-on-screen.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { thumbnailsOf } from '../../media/thumbnails/page-thumbnails.ts';
import { Boundary } from '../../ui/surfaces/boundary.ts';
import type { RenderCard } from '../cards/node-kind-view.ts';
import { OverviewZoomContext } from '../cards/overview-zoom-context.ts';
import { CanvasGestureOverlay, EdgeDisconnectButton } from './gesture-overlay.tsx';
import { NativeNodeCard } from './native-node-card.tsx';
import { NodePortButton } from './node-port-button.tsx';
import { CanvasSurfaceContext, useSurfaceScope, useSurfaceState } from './surface-context.ts';
import '../canvas.css';

/**
 * The two omitted properties are not for the caller to give: the surface adds the thumbnails and
 * the translation itself before it passes its props to the engine.
 */
export interface CanvasSurfaceProps extends Omit<EngineProperties, 'thumbnails' | 'translate'> {
  renderCard: RenderCard;
  pattern?: 'dots' | 'grid' | 'none';
  connectionsShown?: boolean;
  onKeyboardLink: (nodeId: string, point: Point) => void;
  /** Called with the engine once the surface stands, and with null when it goes. */
  onEngine: (engine: CanvasEngine | null) => void;
  /** What lies on the canvas itself, above all cards. */
  marks?: ReactNode;
  /** What floats above the cards. */
  children?: ReactNode;
}

const NOTHING = () => null;

/** The surface that the engine draws on: background, edges, cards, and what shows while a gesture runs. */
export function CanvasSurface(props: CanvasSurfaceProps) {
  const { projectId, doc, onEngine, pattern = 'dots', connectionsShown = true, children } = props;
  const t = useTranslate();
  const host = useRef<HTMLDivElement>(null);
  const grid = useRef<HTMLDivElement>(null);
  const edgeWorld = useRef<HTMLDivElement>(null);
  const edgeCanvas = useRef<HTMLCanvasElement>(null);
  const movingEdgeCanvas = useRef<HTMLCanvasElement>(null);
  const cardsWorld = useRef<HTMLDivElement>(null);
  const cardsCanvas = useRef<HTMLCanvasElement>(null);
  const movingCardsCanvas = useRef<HTMLCanvasElement>(null);
  const world = useRef<HTMLDivElement>(null);
  // Held in state rather than in a ref, because the arrival of the element has to cause a render:
  // the scope below is made from it, and the cards wait for the scope.
  const [toolbarLayer, setToolbarLayer] = useState<HTMLElement | null>(null);
  const [engine, setEngine] = useState<CanvasEngine | null>(null);
  // The document named here is the browser's page; the canvas document is props.doc.
  const properties = { ...props, thumbnails: thumbnailsOf(document), translate: t };
  // Lets the effects, and the cleanup that runs much later, use the props of the latest render
  // without listing them as dependencies.
  const newest = useRef(properties);
  newest.current = properties;

  // The engine lives as long as the project, the canvas and onEngine stay the same. A caller must
  // keep the identity of onEngine: a new function at each render would dispose of the engine and
  // build another every time.
  const canvasId = doc.canonicalCanvasId;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another canvas gets an engine of its own
  useLayoutEffect(() => {
    const created = createCanvasEngine(
      {
        host: host.current!,
        grid: grid.current!,
        edgeWorld: edgeWorld.current!,
        edgeCanvas: edgeCanvas.current!,
        movingEdgeCanvas: movingEdgeCanvas.current!,
        cardsWorld: cardsWorld.current!,
        cardsCanvas: cardsCanvas.current!,
        movingCardsCanvas: movingCardsCanvas.current!,
        world: world.current!,
      },
      newest.current,
    );
    // A state change in a layout effect is rendered before the browser paints, so the surface is
    // not seen without its cards in between.
    setEngine(created);
    newest.current.onEngine(created);
    return () => {
      // The owner is told to let go before the engine is disposed of, so that it does not hold a
      // dead engine at any point.
      newest.current.onEngine(null);
      created.dispose();
      setEngine(null);
    };
  }, [projectId, canvasId, onEngine]);
  // Without a dependency list this runs after every render of the surface. It is the way by which
  // a changed document, selection or tool reaches an engine that already stands; creation only
  // hands over the first properties.
  useLayoutEffect(() => engine?.update(newest.current));

  const scope = useSurfaceScope(engine, toolbarLayer);
  return (
    <>
      <div
        ref={host}
        className="native-canvas"
        role="application"
        aria-label={t('画布')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its keys move, link and edit the cards
        tabIndex={0}
        data-locked={props.locked || undefined}
        data-tool={props.tool}
        data-many={props.selectedNodeIds.length > 1 || undefined}
      >
        <div ref={grid} className="native-canvas-grid" data-pattern={pattern} aria-hidden="true" />
        <div ref={edgeWorld} className="native-canvas-world" hidden={!connectionsShown} aria-hidden="true">
          <canvas ref={edgeCanvas} className="native-canvas-raster" />
          <canvas ref={movingEdgeCanvas} className="native-canvas-raster" />
        </div>
        <div ref={world} className="native-canvas-world">
          {scope && (
            <CanvasSurfaceContext value={scope}>
              <LiveCards engine={scope.engine} props={props} canvasMode={canvasModeOf(doc)} />
            </CanvasSurfaceContext>
          )}
        </div>
        <div ref={cardsWorld} className="native-canvas-world native-canvas-cards">
          <canvas ref={cardsCanvas} className="native-canvas-raster" />
          <canvas ref={movingCardsCanvas} className="native-canvas-raster" hidden />
          {engine && !props.locked && connectionsShown && (
            <SelectedEdge engine={engine} onDeleteEdge={props.onDeleteEdge} />
          )}
          {engine && !props.locked && <SmallCardPort engine={engine} props={props} />}
          {engine && props.marks}
        </div>
        {engine && <GestureLayer engine={engine} />}
      </div>
      <div ref={setToolbarLayer} className="canvas-toolbar-layer" />
      {scope && (
        <Boundary shown={props.selectedNodeIds} instead={NOTHING}>
          <CanvasSurfaceContext value={scope}>{children}</CanvasSurfaceContext>
        </Boundary>
      )}
    </>
  );
}

function LiveCards({
  engine,
  props,
  canvasMode,
}: {
  engine: CanvasEngine;
  props: CanvasSurfaceProps;
  canvasMode: CanvasMode;
}) {
  // Shown cards are in view; retained ones stay mounted although they are not in the shown set,
  // and are marked as such on their card.
  const { shown, retained } = useSurfaceState(engine, (state) => state.window);
  const { selectedNodeIds, renderCard, locked, onKeyboardLink } = props;
  const selected = new Set(selectedNodeIds);
  // The first function is kept for good, so all cards get the same onSelect at each render, and it
  // still reaches the latest handler through newest. That ref is declared below, which is no
  // matter, as it is read only on a call.
  const select = useRef((nodeId: string) => newest.current.onSelectionChange([nodeId]));
  const newest = useRef(props);
  newest.current = props;
  const { byId } = engine.sceneOf(props.doc);
  const zoom = useSurfaceState(engine, (state) => state.zoom);
  const overviewZoom = useSurfaceState(engine, (state) => state.overviewZoom);
  // The set removes ids that are in both lists, and an id that the scene does not know is dropped.
  // With a and b shown, b and c retained, and c no longer in the document, the cards are a and b.
  const cards = [...new Set([...shown, ...retained])].flatMap((id) => byId.get(id) ?? []);
  // In the order of the document, whatever comes into view: a web page that is moved among the elements loads anew.
  cards.sort((one, other) => one.order - other.order);
  return (
    <OverviewZoomContext value={overviewZoom}>
      {cards.map((card) => (
        <NativeNodeCard
          key={card.node.id}
          engine={engine}
          card={card}
          renderCard={renderCard}
          canvasMode={canvasMode}
          retained={!shown.has(card.node.id)}
          compact={isCompact(card, zoom)}
          selected={selected.has(card.node.id)}
          locked={locked}
          canConnect={!locked && !isCompact(card, zoom) && isOrdinaryCardType(card.node.type)}
          onSelect={select.current}
          onKeyboardLink={onKeyboardLink}
        />
      ))}
    </OverviewZoomContext>
  );
}

/** The port of a card that is too small to carry one: drawn neighbours would cover it. */
function SmallCardPort({ engine, props }: { engine: CanvasEngine; props: CanvasSurfaceProps }) {
  const zoom = useSurfaceState(engine, (state) => state.zoom);
  const [only, ...others] = props.selectedNodeIds;
  // Exactly one selected card can have this port: with two ids selected, others holds one and no
  // card is looked up. The isCompact test is the same one that turns canConnect off for the live
  // card, so the two ways to link take turns as the zoom changes.
  const card = others.length === 0 ? engine.sceneOf(props.doc).byId.get(only ?? '') : undefined;
  if (!card || !isCompact(card, zoom) || !isOrdinaryCardType(card.node.type)) return null;
  const { left, top, width, height } = card;
  return (
    <div className="native-canvas-small-port" style={{ left, top, width, height }}>
      <NodePortButton nodeId={card.node.id} zoom={zoom} onKeyboardLink={props.onKeyboardLink} />
    </div>
  );
}

function GestureLayer({ engine }: { engine: CanvasEngine }) {
  const { marquee, link } = useSurfaceState(engine, (state) => ({
    marquee: state.marquee,
    link: state.link,
  }));
  // The zoom is read at the time of drawing and not subscribed to, so zooming alone is no reason
  // for this layer to render.
  return <CanvasGestureOverlay marquee={marquee} link={link} zoom={engine.camera.live.zoom} />;
}

function SelectedEdge({
  engine,
  onDeleteEdge,
}: {
  engine: CanvasEngine;
  onDeleteEdge: (id: string) => void;
}) {
  const { id, zoom } = useSurfaceState(engine, (state) => ({ id: state.selectedEdge, zoom: state.zoom }));
  // The selected id can outlive its edge, for instance after a deletion; the lookup then finds
  // nothing and no button is drawn.
  const edge = id === null ? undefined : engine.scene.edges.byId.get(id);
  return (
    edge && (
      <EdgeDisconnectButton key={edge.id} edge={edge} zoom={zoom} onDelete={() => onDeleteEdge(edge.id)} />
    )
  );
}
