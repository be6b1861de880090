/*
 * Puts the open canvas together: it builds the edits and commands for one editing object and hands
 * them to the surface, toolbars, menus, dialogs and keys around it. The document and selection
 * come from the editing object, and changes go back through it, so local state holds only what is
 * open, shown or chosen as a tool. The surface reports its engine after mounting, and the parts
 * that need one wait for it. Commands outlive single renders and therefore read the lock, engine,
 * navigation and language through a ref.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { canvasModeOf } from '../../config/canvas-model/geometry/node-geometry.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import type { KeptClipboard } from '../canvas-engine/edits/canvas-clipboard.ts';
import { createCanvasEdits } from '../canvas-engine/edits/canvas-edits.ts';
import { createStickerEdits, stickersOf } from '../canvas-engine/edits/canvas-stickers.ts';
import { keepPageZoom, type ZoomLimits } from '../canvas-engine/gestures/canvas-wheel.ts';
import type { RasterBackend } from '../canvas-engine/raster/gpu-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { createConnectedInputIndex } from '../media/connected-input-index.ts';
import type { CanvasEditing, CanvasNavigation } from '../model/canvas-editing.ts';
import { BLANK_VIEWPORT } from '../model/viewport/canvas-camera.ts';
import type { MenuEntry } from '../ui/surfaces/menu.tsx';
import { CanvasAssetsPanel } from './assets/canvas-assets-panel.tsx';
import { useFileDrop } from './assets/use-file-drop.ts';
import { useFilePicker } from './assets/use-file-picker.tsx';
import { useMediaUpload } from './assets/use-media-upload.tsx';
import { usePromoteNodeAsset } from './assets/use-promote-node-asset.ts';
import { createCanvasCommands } from './canvas-commands.ts';
import { CanvasCardsContext, type CardHostOperations } from './cards/canvas-cards.ts';
import type { FindKindView, RenderCard } from './cards/node-kind-view.ts';
import { useCanvasDocument, useCanvasSelection } from './cards/use-canvas-document.ts';
import { CanvasStickers } from './surface/canvas-stickers.tsx';
import { CanvasSurface } from './surface/canvas-surface.tsx';
import { DirectSurface } from './surface/direct-surface.tsx';
import { useSurfaceState } from './surface/surface-context.ts';
import { CanvasHelpDialog } from './tools/canvas-help.tsx';
import { CanvasMenu, type OpenCanvasMenu } from './tools/canvas-menu.tsx';
import { CanvasMinimap } from './tools/canvas-minimap.tsx';
import { CanvasStart } from './tools/canvas-start.tsx';
import { type CanvasTool, CanvasToolbar } from './tools/canvas-toolbar.tsx';
import { LoreAnchorForm, type LoreAnchorRequest } from './tools/lore-anchor-form.tsx';
import { withPuttingBack } from './tools/put-back.ts';
import { SelectionToolbar } from './tools/selection-toolbar.tsx';
import { ViewportControls } from './tools/viewport-controls.tsx';
import { WebPageCreateDialog } from './tools/web-page-create-dialog.tsx';
import { useCanvasKeys } from './use-canvas-keys.ts';
import { useCardWalk } from './use-card-walk.ts';

export interface CanvasViewProps {
  /**
   * Another object here rebuilds the edits, commands, stickers and input index.
   */
  editing: CanvasEditing;
  navigation: CanvasNavigation;
  /** How each kind of node shows here. Keep them the same functions. */
  nodeKindView: FindKindView;
  /**
   * Goes to whichever of the two surfaces is shown.
   */
  renderCard: RenderCard;
  /** Further entries of a node's menu. Keep it the same function. */
  nodeMenuEntries?: (node: CanvasNode, editing: CanvasEditing, locked: boolean) => MenuEntry[];
  /** Further entries of the menu at a node's port. */
  linkedEntries?: (source: CanvasNode) => MenuEntry[];
  /** Further entries of the add menu; their nodes get a free place. */
  addedEntries?: (add: (node: CanvasNode) => void) => MenuEntry[];
  /**
   * Handed to the surface as its pattern.
   */
  backdrop?: 'dots' | 'grid' | 'none';
  backdropTone?: string;
  connectionsShown?: boolean;
  zoomLimits?: ZoomLimits;
  rasterBackend?: RasterBackend;
  /** Kept by the host, so that it outlives a project. */
  clipboard?: KeptClipboard;
  /** What cards may ask of the host beyond editing. Keep it the same object. */
  cardHost?: CardHostOperations;
}

/**
 * One object for all renders; a fresh default each time would change the context value and render
 * every card that reads it again.
 */
const NO_HOST: CardHostOperations = {};

/** The open canvas: its surface, and around it the tools, menus and the small map. */
export function CanvasView(props: CanvasViewProps) {
  const { editing, navigation, nodeKindView, renderCard, cardHost = NO_HOST, nodeMenuEntries } = props;
  const document = useCanvasDocument(editing);
  const selected = useCanvasSelection(editing);
  // Only a stored true locks; a document without the field can be edited.
  const locked = document.canvasLocked === true;
  // Used when the host gives no clipboard. It is kept in state because the commands are rebuilt
  // whenever the clipboard object changes, and its content lasts only as long as this view.
  const [ownClipboard] = useState<KeptClipboard>({ current: null });
  const { clipboard = ownClipboard } = props;
  const container = useRef<HTMLDivElement>(null);
  // Null until the surface hands its engine over. DirectSurface is given no onEngine, so the
  // viewport controls and the small map do not appear through it.
  const [engine, setEngine] = useState<CanvasEngine | null>(null);
  const [tool, setTool] = useState<CanvasTool>('select');
  const [isMinimapShown, setMinimapShown] = useState(true);
  const [areStickersHidden, setStickersHidden] = useState(false);
  // Set by the commands when the node menu asks for an anchor; null closes the form.
  const [anchoring, setAnchoring] = useState<LoreAnchorRequest | null>(null);
  const [areAssetsShown, setAssetsShown] = useState(false);
  const [isHelpOpen, setHelpOpen] = useState(false);
  const [isAddingPage, setAddingPage] = useState(false);
  const [menu, setMenu] = useState<OpenCanvasMenu | null>(null);
  const addPage = useCallback(() => setAddingPage(true), []);
  const showHelp = useCallback(() => setHelpOpen(true), []);
  // The container is rendered in every case, so its ref is filled by the time this effect runs.
  useEffect(() => keepPageZoom(container.current!), []);
  const { linkedEntries } = props;
  const t = useTranslate();
  const newest = useRef({ locked, engine, navigation, linkedEntries, t });
  // Written at each render, so that callbacks made once in the memo below see the present values.
  // Reading the props directly there would freeze them at the time the commands were made.
  newest.current = { locked, engine, navigation, linkedEntries, t };

  // All of these are made together, so commands, cards and toolbars work on the same editing
  // object. The lock and the engine are missing from the dependencies on purpose: they change
  // often and are asked for at the moment of use.
  const { edits, stickers, commands, inputs } = useMemo(() => {
    const isLocked = () => newest.current.locked;
    // Commands, keys, cards and the surface all get this wrapped object, not the plain edits
    // inside it.
    const edits = withPuttingBack(editing, createCanvasEdits(editing, isLocked));
    const commands = createCanvasCommands({
      editing,
      viewOf: nodeKindView,
      edits,
      isLocked,
      clipboard,
      // This one is closed over and is a dependency, so a new function at each render would
      // rebuild all commands; linkedEntries below goes through the ref and does not.
      entriesOf: (node) => nodeMenuEntries?.(node, editing, isLocked()) ?? [],
      entriesAfter: (source) => newest.current.linkedEntries?.(source) ?? [],
      // The commands are made during the first render, before there is an engine, so they get a
      // function and have to expect null from it.
      engine: () => newest.current.engine,
      // The element does not exist yet while the memo first runs, hence a function here too.
      container: () => container.current,
      showMenu: setMenu,
      askForAnchor: setAnchoring,
      fitToAll: () => newest.current.navigation.handleFitToAll(),
      // Looks the translator up at each call, so a change of language reaches menus and notices
      // without new commands.
      say: (text) => newest.current.t(text),
    });
    const stickers = createStickerEdits(editing, isLocked);
    return { edits, stickers, commands, inputs: createConnectedInputIndex(editing.getDocument()) };
  }, [editing, nodeKindView, clipboard, nodeMenuEntries]);
  // Keeps the context value the same object while nothing in it changes, since a new one renders
  // all its readers again. The lock is among the dependencies because cards show it.
  const cards = useMemo(
    () => ({
      editing,
      edits,
      inputs,
      locked,
      host: cardHost,
      cloneNodes: commands.cloneNodes,
      groupSelection: commands.groupSelection,
      createDrawing: commands.createDrawing,
    }),
    [editing, edits, inputs, locked, cardHost, commands],
  );

  // Its input is rendered further down; without it on the page pick would do nothing.
  const picker = useFilePicker((files) => void commands.importFiles(files));
  useFileDrop(container, locked, commands.dropFiles);
  usePromoteNodeAsset(commands.placeAssetOfNode);
  // The hidden input as an element, rendered beside the picker's; it has to be mounted for the
  // cards' upload requests to be heard.
  const mediaUpload = useMediaUpload(editing);

  const closeMenu = () => {
    setMenu(null);
    // The menu at a port may have left a line drawn from its node to the pointer; the line goes
    // when the menu does.
    engine?.state.setState({ link: null });
  };
  // Passed as a function, so the selection is read from the editing object at the call, while
  // nodes and lock are those of the render that made the function.
  useCanvasKeys(container, engine, () => ({
    nodes: document.nodes,
    selectedNodeIds: editing.getSelection(),
    locked,
    onOpenCanvasHelp: showHelp,
    onToggleCanvasMode: edits.toggleMode,
    cancelTransientUi() {
      // One call puts away everything passing: the menu with its line, a running gesture, the
      // chosen edge and the text being written. The selection of nodes stays; onClearSelection is
      // there for that.
      closeMenu();
      engine?.cancelGesture();
      engine?.state.setState({ selectedEdge: null, editing: null });
    },
    onClearSelection: () => editing.setSelection([]),
    onUndo: commands.undo,
    onRedo: commands.redo,
    onSelectMany: editing.setSelection,
    onGroupSelection: commands.groupSelection,
    onUngroupNode: edits.ungroup,
    onCopySelection: commands.copy,
    onCutSelection: commands.cut,
    onClipboardReady: commands.keep,
    onPasteClipboard: commands.paste,
    onCloneSelection: () => commands.cloneNodes(editing.getSelection()),
    onFocusNode: navigation.handleFocusNode,
    onFitToAll: navigation.handleFitToAll,
    // Whatever is neither in nor out sets the scale to 1.
    onZoom(change) {
      if (change === 'in') navigation.handleZoomIn();
      else if (change === 'out') navigation.handleZoomOut();
      else navigation.handleZoomTo(1);
    },
    onSetActiveTool: setTool,
    // Clicks the toolbar's own button, so the menu opens just as it does by pointer; without the
    // button nothing happens.
    onAddNode: () => container.current?.querySelector<HTMLElement>(ADD_BUTTON)?.click(),
    // The selection is asked for when the key is used, so nodes selected since the last render are
    // counted.
    onDeleteSelection: () => edits.deleteNodes(editing.getSelection()),
    onMoveNodesBy: edits.moveNodes,
  }));

  useCardWalk(container, engine, () => ({
    selectedNodeIds: editing.getSelection(),
    locked,
    // Copied, so the selection does not share an array with the caller.
    onSelect: (ids) => editing.setSelection([...ids]),
  }));

  // An editing object that can store a viewport gets the full surface, any other the direct one.
  // The key of project and canvas mounts a new surface for another canvas, so nothing of the old
  // one's state carries over. Both file inputs are rendered outside the panels, so closing a panel
  // does not take them off the page.
  return (
    <CanvasCardsContext value={cards}>
      <div
        ref={container}
        id="canvas-viewport"
        className="canvas-view"
        data-canvas-mode={canvasModeOf(document)}
        data-backdrop-tone={props.backdropTone}
      >
        {editing.setViewport ? (
          <CanvasSurface
            key={`${editing.projectId} ${editing.canvasId}`}
            projectId={editing.projectId}
            doc={document}
            selectedNodeIds={selected}
            locked={locked}
            tool={tool}
            renderCard={renderCard}
            pattern={props.backdrop}
            connectionsShown={props.connectionsShown}
            zoomLimits={props.zoomLimits}
            rasterBackend={props.rasterBackend}
            onEngine={setEngine}
            onViewportChange={(viewport) => editing.setViewport?.(viewport)}
            onSelectionChange={editing.setSelection}
            onMoveNodes={edits.moveNodes}
            onNodeRect={edits.resizeNode}
            onEditBegin={edits.begin}
            onEditEnd={edits.end}
            onAddEdge={edits.addEdge}
            onDeleteEdge={edits.deleteEdge}
            onConnectToEmpty={(source, _port, x, y, how) =>
              commands.offerConnectedNode(source, { x, y }, how)
            }
            onKeyboardLink={commands.offerConnectedNode}
            onContextMenu={commands.openContextMenu}
            onWriteHere={commands.writeHere}
            marks={
              engine &&
              !areStickersHidden && (
                <CanvasStickers
                  engine={engine}
                  stickers={stickersOf(document)}
                  locked={locked}
                  edits={stickers}
                />
              )
            }
          >
            <SelectionToolbar container={container} viewOf={nodeKindView} />
          </CanvasSurface>
        ) : (
          <DirectSurface
            editing={editing}
            edits={edits}
            document={document}
            selected={selected}
            locked={locked}
            tool={tool}
            renderCard={renderCard}
            pattern={props.backdrop}
            initialViewport={document.viewport ?? BLANK_VIEWPORT}
            onQuickConnect={(source, point) => commands.offerConnectedNode(source, point, 'drop')}
            onBackground={() => editing.setSelection([])}
          />
        )}
        {document.nodes.length === 0 && (
          <CanvasStart
            locked={locked}
            commands={commands}
            viewOf={nodeKindView}
            onPickFiles={editing.importFiles && picker.pick}
          />
        )}
        <CanvasToolbar
          engine={engine}
          commands={commands}
          stickers={stickers}
          viewOf={nodeKindView}
          addedEntries={props.addedEntries}
          tool={tool}
          onTool={setTool}
          areStickersHidden={areStickersHidden}
          onStickersHidden={setStickersHidden}
          areAssetsShown={areAssetsShown}
          onAssetsShown={setAssetsShown}
          onAddPage={addPage}
          onPickFiles={picker.pick}
        />
        {picker.input}
        {mediaUpload}
        {areAssetsShown && (
          <CanvasAssetsPanel
            readOnly={locked}
            doc={document}
            projectId={editing.projectId}
            canvasId={editing.canvasId}
            onDeleteAsset={editing.deleteAsset}
            onUploadFiles={editing.importFiles && commands.importFiles}
            onLocate={(ids) => {
              // Selects first, then moves the view so that all the nodes found are in sight.
              editing.setSelection(ids);
              engine?.showAll(ids);
            }}
            onPlace={editing.promoteAsset && commands.placeAsset}
            onClone={(node) => commands.cloneNodes([node.id])}
            onClose={() => setAssetsShown(false)}
          />
        )}
        {engine && (
          <ViewportControls
            engine={engine}
            navigation={navigation}
            locked={locked}
            isMinimapShown={isMinimapShown}
            onMinimapShown={setMinimapShown}
            onUndo={commands.undo}
            onRedo={commands.redo}
            onHelp={showHelp}
          />
        )}
        {engine && isMinimapShown && document.nodes.length > 0 && (
          <SurfaceMinimap engine={engine} projectId={editing.projectId} document={document} />
        )}
        <CanvasMenu menu={menu} onClose={closeMenu} />
        <LoreAnchorForm
          request={anchoring}
          onClose={() => setAnchoring(null)}
          onSubmit={async (nodeId, anchor) => editing.setLoreAnchor?.(nodeId, anchor)}
        />
        <WebPageCreateDialog
          open={isAddingPage}
          position={() => commands.freePlace(WEB_PAGE_SIZE)}
          onClose={() => setAddingPage(false)}
          onCreated={commands.show}
          onImportHtml={editing.importFiles && ((file) => commands.importFiles([file]))}
        />
        <CanvasHelpDialog open={isHelpOpen} onClose={() => setHelpOpen(false)} />
      </div>
    </CanvasCardsContext>
  );
}

/**
 * Has to match the id on the toolbar's add button, or the key for adding a node does nothing.
 */
const ADD_BUTTON = '[data-action-ui-id="canvas.add-node-menu"]';
/** As the store makes it. */
const WEB_PAGE_SIZE = { width: 640, height: 480 };

/**
 * Draws the small map from the engine's scene. It is a component of its own because its hook needs
 * an engine, and CanvasView has none at first.
 */
function SurfaceMinimap({
  engine,
  projectId,
  document,
}: {
  engine: CanvasEngine;
  projectId: string;
  document: CanvasDocument;
}) {
  const size = useSurfaceState(engine, (state) => state.size);
  // The scene's boxes are used instead of the stored positions and sizes. The smaller list for the
  // map is made again only when the scene gives another cards array.
  const { cards } = engine.sceneOf(document);
  // As they are drawn: a folded group hides its members.
  const nodes = useMemo(
    () =>
      cards.map(({ node: { type }, left: x, top: y, width, height }) => ({
        type,
        position: { x, y },
        size: { width, height },
      })),
    [cards],
  );
  // The map gets the live camera as it is at this render; a pan on the map goes straight to the
  // engine and does not touch the document here.
  return (
    <CanvasMinimap
      projectId={projectId}
      nodes={nodes}
      viewport={engine.camera.live}
      viewportSize={size}
      onPanTo={engine.centreOn}
    />
  );
}
