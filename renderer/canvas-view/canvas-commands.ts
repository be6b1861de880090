// What the menus, keys and cards of the canvas do, beyond single edits of the document.

import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../../config/canvas-model/geometry/node-geometry.ts';
import { findNearestFreePosition } from '../../config/canvas-model/geometry/node-placement.ts';
import { findGroupAtPoint } from '../../config/canvas-model/groups/nodes-at-point.ts';
import { nodeKind } from '../../config/canvas-model/kinds/kinds.ts';
import { emptyMediaUploadKind } from '../../config/canvas-model/kinds/media-references.ts';
import { replaceableEmptyMediaNode } from '../../config/canvas-model/kinds/replaceable-media-node.ts';
import type { CanvasNode, Point, Size } from '../../config/contracts/canvas-document.ts';
import { DRAWING_ANIMATION_PRESET, defaultDrawingScene } from '../../config/contracts/drawingAnimation.ts';
import { failureOf, finding } from '../../config/contracts/failure.ts';
import { dataOf, withData } from '../../config/contracts/node-data/node-data.ts';
import {
  canvasScreenSize,
  createAddNode,
  type HandleAddNode,
  nodeAfterLink,
  placeNodeInViewport,
} from '../canvas-engine/edits/add-node.ts';
import { type AnchorPicture, anchorPictures } from '../canvas-engine/edits/lore-anchor-draft.ts';
import { newNodeGeometry } from '../canvas-engine/edits/node-factory.ts';
import { editorOfStep } from '../canvas-engine/edits/step-in-editor.ts';
import { wholeNodeLink } from '../canvas-engine/gestures/connect-nodes.ts';
import { findNodeAtPoint } from '../canvas-engine/gestures/point-queries.ts';
import { nodeDisplayTitle } from '../canvas-engine/scene/card-entries.ts';
import { prepareThumbnails } from '../media/thumbnails/thumbnails-of-files.ts';
import { filesAt, filmForShot, kindOfFile, roomFor } from '../model/importing/imported-files.ts';
import { damagedPictures, filmLength, mediaSizes } from '../model/importing/media-sizes.ts';
import { pageTitle } from '../model/importing/page-title.ts';
import { BLANK_VIEWPORT } from '../model/viewport/canvas-camera.ts';
import { clientToCanvasPoint } from '../model/viewport/viewport-math.ts';
import { checkpointDrafts, persistenceParticipants } from '../persistence/persistence-registry.ts';
import { showToast } from '../ui/notices/toasts.ts';
import type { MenuEntry } from '../ui/surfaces/menu.tsx';
import { placeAsset, placeAssetOfNode } from './assets/place-asset.ts';
import { tellImport } from './assets/tell-import.ts';
import { fillNode } from './assets/use-media-upload.tsx';
import { type CardCopies, type CardCopiesHost, createCardCopies } from './card-copies.ts';
import type { FindKindView } from './cards/node-kind-view.ts';
import { addMenuEntries, connectMenuEntries } from './tools/add-menu.ts';
import type { OpenCanvasMenu } from './tools/canvas-menu.tsx';

export interface CanvasCommandHost extends CardCopiesHost {
  viewOf: FindKindView;
  /** What the menu offers for this one node alone. */
  entriesOf?(node: CanvasNode): MenuEntry[];
  /** What may follow a node beside the kinds of the catalogue. */
  entriesAfter?(node: CanvasNode): MenuEntry[];
  container(): Element | null;
  showMenu(menu: OpenCanvasMenu): void;
  fitToAll(): void;
  /** In the language of the page. */
  say(text: string): string;
  /** Opens the form that pins a character or scene to pictures. */
  askForAnchor(request: { nodeId: string; pictures: AnchorPicture[] }): void;
}

export interface CanvasCommands extends CardCopies {
  addNode: HandleAddNode;
  /** Groups the selected nodes; a new group asks for its name. */
  groupSelection(): void;
  undo(): void;
  redo(): void;
  createDrawing(beside: CanvasNode): string;
  /** Where they were dropped, or in a free place of the view. */
  importFiles(files: readonly File[], client?: Point): Promise<void>;
  /** One file on an empty media node is for that node. */
  dropFiles(files: readonly File[], client?: Point): Promise<void>;
  /** In the view, where nothing stands. */
  freePlace(size: Size): Point;
  /** Adds the node there. */
  place(node: CanvasNode): void;
  /** A new text where the pointer is. */
  writeHere(client: Point): void;
  /** A node that the store has made. */
  show(nodeId: string): void;
  /** Gives an asset of the project a node. */
  placeAsset(assetId: string): void;
  placeAssetOfNode(nodeId: string): Promise<boolean>;
  offerConnectedNode(sourceId: string, client: Point, how?: 'drop' | 'click'): void;
  openContextMenu(client: Point, nodeId: string | undefined): void;
}

const DRAWING_GAP = 80;
/** From the front, the side and behind. */
const ANCHOR_VIEWS = 3;

function isToDescribe(node: CanvasNode): boolean {
  const { media, showsGenerations } = nodeKind(node.type) ?? {};
  return showsGenerations === true && media !== undefined && replaceableEmptyMediaNode(node, media.kind);
}

export function createCanvasCommands(host: CanvasCommandHost): CanvasCommands {
  const { editing, viewOf, edits, isLocked, engine } = host;
  const { clipboard } = host;

  const viewport = () => engine()?.camera.live ?? editing.getDocument().viewport ?? BLANK_VIEWPORT;
  const toCanvas = ({ x, y }: Point): Point => {
    const corner = host.container()?.getBoundingClientRect() ?? { left: 0, top: 0 };
    return clientToCanvasPoint(x, y, corner, viewport());
  };

  /** A new text waits to be written, an empty medium for the words that say what it should show. */
  function add(made: CanvasNode, linkFrom?: string): void {
    const { columns } = dataOf(made);
    // They are content, which its user goes on writing.
    const inPageLanguage = columns?.map((name) => host.say(String(name)));
    const { position, size } = made;
    const middle = { x: position.x + size!.width / 2, y: position.y + size!.height / 2 };
    // What is put into the frame of a group belongs to it.
    const parentId = made.parentId ?? findGroupAtPoint(editing.getDocument(), middle);
    const placed = parentId ? { ...made, parentId } : made;
    const node: CanvasNode = inPageLanguage ? withData(placed, { columns: inPageLanguage }) : placed;
    const edges = linkFrom ? [wholeNodeLink(editing.getDocument(), linkFrom, node.id)] : [];
    const isDescribed = isToDescribe(node);
    // Its prompt may be there as soon as the node is.
    if (isDescribed) engine()?.state.setState({ toDescribe: node.id });
    if (!edits.addNodes([node], edges)) return;
    const isWritten = nodeKind(node.type)?.isWrittenInPlace === true && !dataOf(node).text;
    if (isWritten) engine()?.state.setState({ editing: node.id });
    // The scene has the node once the page has taken the edit in.
    requestAnimationFrame(() => {
      if (isWritten || isDescribed) engine()?.approach(node.id);
      else engine()?.focusCard(node.id);
    });
  }

  const freePlace = (size: Size, isDescribed = false): Point =>
    engine()?.freePlace(editing.getDocument(), size, isDescribed) ??
    placeNodeInViewport(editing.getDocument(), size, viewport(), canvasScreenSize());

  async function step(move: () => Promise<boolean>, nothing: string): Promise<void> {
    if (isLocked()) return;
    const before = editing.getDocument();
    try {
      if (!(await move())) return void showToast(nothing);
      const editor = editorOfStep(before, editing.getDocument());
      if (editor) showToast(finding('step_in_editor', { name: host.say(nodeDisplayTitle(editor)) }));
    } catch (error) {
      showToast(failureOf(error), { tone: 'error' });
    }
  }

  const commands: CanvasCommands = {
    ...createCardCopies(host, viewport),
    addNode: createAddNode({
      document: editing.getDocument,
      viewport,
      addNode: add,
      freePlace: (node) => freePlace(node.size, isToDescribe(node)),
    }),
    groupSelection() {
      const before = nodesById(editing.getDocument());
      editing.groupSelectedNodes();
      const [group] = editing.getSelection();
      if (group && !before.has(group)) engine()?.rename(group);
    },
    undo() {
      // What a tool or a field has not put into its card yet is the newest of all.
      checkpointDrafts(persistenceParticipants({ projectId: editing.projectId, resource: 'canvas' }));
      void step(editing.undo, '没有可撤销的操作');
    },
    redo: () => void step(editing.redo, '没有可重做的操作'),
    createDrawing(beside) {
      const mode = canvasModeOf(editing.getDocument());
      const stored = nodesById(editing.getDocument()).get(beside.id) ?? beside;
      const { x, y } = nodePosition(stored, mode);
      const position = { x: x + nodeBoxSize(stored, mode).width + DRAWING_GAP, y };
      const data = {
        title: '代码绘图',
        customNodeTypeId: DRAWING_ANIMATION_PRESET.id,
        drawingScene: defaultDrawingScene(),
      };
      const node = newNodeGeometry('file', position, data);
      edits.addNodes([node]);
      return node.id;
    },
    async importFiles(files, client) {
      const { importFiles, canvasId } = editing;
      if (isLocked() || files.length === 0 || !importFiles) return;
      const selected = editing.getSelection();
      // Whoever has turned to something else meanwhile stays with it.
      const isElsewhere = () => editing.canvasId !== canvasId || editing.getSelection() !== selected;
      // The view may move while their sizes are read, and another canvas be opened.
      const droppedAt = client && toCanvas(client);
      let media: Awaited<ReturnType<typeof mediaSizes>> = [];
      const placements = await tellImport(
        files.length,
        async () => {
          media = await mediaSizes(files);
          const room = roomFor(files, media);
          // One file lies where it was let go; nobody can see beforehand how much room many take.
          const at = !droppedAt
            ? commands.freePlace(room)
            : files.length > 1
              ? findNearestFreePosition(editing.getDocument(), droppedAt, room)
              : droppedAt;
          const titles = await Promise.all(files.map(pageTitle));
          const imported = filesAt(files, at, Date.now(), media).map((item, index) => {
            const label = titles[index];
            return label ? { ...item, label } : item;
          });
          await prepareThumbnails(editing.projectId, imported);
          // Cards that come near first would read their files whole, and all have to wait for that.
          if (!isElsewhere()) engine()?.showBox({ ...at, ...room });
          return importFiles(imported, canvasId);
        },
        () => damagedPictures(files, media),
      );
      const ids = placements.map(({ nodeId }) => nodeId);
      if (ids.length === 0 || isElsewhere()) return;
      editing.setSelection(ids);
      requestAnimationFrame(() => engine()?.showAll(ids));
    },
    freePlace,
    place: (node) => add({ ...node, position: freePlace(node.size) }),
    writeHere(client) {
      const node = newNodeGeometry('text', toCanvas(client));
      engine()?.state.setState({ begunText: node.id });
      add(node);
    },
    show(nodeId) {
      editing.setSelection([nodeId]);
      requestAnimationFrame(() => engine()?.reveal(nodeId));
    },
    async dropFiles(files, client) {
      const [file] = files;
      const document = editing.getDocument();
      const under = client && nodesById(document).get(findNodeAtPoint(document, toCanvas(client)) ?? '');
      const kind = under && emptyMediaUploadKind(under);
      const isForNode = files.length === 1 && kind && replaceableEmptyMediaNode(under, kind);
      const isForShot = files.length === 1 && under?.type === 'clip' && kindOfFile(file!) === 'video';
      const { importFiles, canvasId } = editing;
      if (isForShot && importFiles && !isLocked()) {
        await tellImport(1, async () =>
          importFiles([filmForShot(under, file!, await filmLength(file!))], canvasId),
        );
      } else if (!isForNode) await commands.importFiles(files, client);
      else if (!isLocked()) await fillNode(editing, under.id, kind, file!);
    },
    placeAsset: (assetId) => void (isLocked() || placeAsset(commands, editing, assetId)),
    placeAssetOfNode: async (nodeId) => !isLocked() && placeAssetOfNode(commands, editing, nodeId),
    offerConnectedNode(sourceId, client, how = 'click') {
      const source = nodesById(editing.getDocument()).get(sourceId);
      if (!source || isLocked()) return;
      const droppedAt = how === 'drop' ? toCanvas(client) : undefined;
      const kinds = connectMenuEntries(viewOf, source.type, (type) =>
        add(nodeAfterLink(editing.getDocument(), sourceId, type, droppedAt), sourceId),
      );
      const others = host.entriesAfter?.(source) ?? [];
      const entries = [...kinds, ...(kinds.length > 0 && others.length > 0 ? ['-' as const] : []), ...others];
      if (entries.length === 0) return;
      host.showMenu({ label: '创建下游节点', ...client, entries });
      // The gesture clears its line when it ends, right after this.
      if (how === 'drop') queueMicrotask(() => engine()?.showLink(sourceId, client));
    },
    openContextMenu(client, nodeId) {
      if (nodeId && !editing.getSelection().includes(nodeId)) editing.setSelection([nodeId]);
      const entries = nodeId ? nodeEntries() : canvasEntries(client);
      host.showMenu({ label: nodeId ? '节点操作' : '画布操作', ...client, entries });
    },
  };

  function nodeEntries() {
    const ids = editing.getSelection();
    const disabled = isLocked();
    const only = ids.length === 1 ? nodesById(editing.getDocument()).get(ids[0]!) : undefined;
    const pictures = anchorPictures(editing.getDocument(), ids);
    // A text that describes the character carries the anchor, else the first picture does.
    const anchorNode =
      ids.find((id) => anchorPictures(editing.getDocument(), [id]).length === 0) ?? ids[0] ?? '';
    const own = (only && host.entriesOf?.(only)) ?? [];
    return [
      { id: 'copy', label: '复制', shortcut: 'Ctrl+C', onSelect: () => commands.keep(commands.copy()) },
      {
        id: 'clone',
        label: '创建副本',
        shortcut: 'Ctrl+D',
        disabled,
        onSelect: () => commands.cloneNodes(ids),
      },
      {
        id: 'group',
        label: '编组',
        shortcut: 'Ctrl+G',
        disabled: disabled || ids.length < 2,
        onSelect: commands.groupSelection,
      },
      ...own,
      ...(pictures.length >= ANCHOR_VIEWS
        ? [
            {
              id: 'lore-anchor',
              label: '设为角色或场景锚点…',
              disabled,
              onSelect: () => host.askForAnchor({ nodeId: anchorNode, pictures }),
            },
          ]
        : []),
      '-' as const,
      {
        id: 'delete',
        label: '删除',
        shortcut: 'Del',
        danger: true,
        disabled,
        onSelect: () => void edits.deleteNodes(ids),
      },
    ];
  }

  function canvasEntries(client: Point) {
    const disabled = isLocked();
    const all = editing.getDocument().nodes.map(({ id }) => id);
    const added = addMenuEntries(viewOf, (type) => add(newNodeGeometry(type, toCanvas(client))));
    return [
      ...(disabled ? [] : [...added, '-' as const]),
      {
        id: 'paste',
        label: '粘贴',
        shortcut: 'Ctrl+V',
        disabled: disabled || !clipboard.current,
        onSelect: commands.paste,
      },
      { id: 'all', label: '全选', shortcut: 'Ctrl+A', onSelect: () => editing.setSelection(all) },
      { id: 'fit', label: '适应全部节点', shortcut: 'F', onSelect: host.fitToAll },
    ];
  }
  return Object.freeze(commands);
}
