// Opens the tools that only a desktop window has, at the card that somebody holds in his hand on a phone.

import { withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isDrawingAnimationNode } from '../../../config/contracts/drawing/drawing-scene.ts';
import { defaultDrawingScene, normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type {
  RemoteNodeAction,
  RemoteNodeActionCommand,
} from '../../../config/contracts/remote/remote-node-actions.ts';
import { PROMOTE_NODE_ASSET_EVENT } from '../../canvas-view/assets/place-asset.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { ADD_TO_CLIP_EVENT } from '../../canvas-view/tools/add-to-clip.ts';
import { openDrawingAnimationEditor } from '../../drawing/editor/open-drawing-animation-editor.ts';
import { createConnectedInputIndex } from '../../media/connected-input-index.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { drawingFilmOf } from '../../nodes/file/drawing/save-drawing-film.ts';
import { openModelStoryboard } from '../../nodes/file/model/open-model-storyboard.ts';
import { openStoryReviewNode } from '../../nodes/story/open-story-review.ts';
import { pause } from '../../persistence/pause.ts';
import { openPluginNode } from '../../plugins/editor-host/open-plugin-node.ts';
import { NAVIGATE_EVENT } from '../layout/use-shell-view.ts';
import { CANVAS_OPEN_EVENT } from '../projects/canvas-directory.ts';

export interface DesktopToolContext {
  /** The canvas of this window, as it is at the moment of the question. */
  canvas(): CanvasStore;
  /**
   * Needed only to build the function that saves a drawing's film.
   */
  host: CardHostOperations;
  /**
   * No other member of the window is used, so an object with these two methods is enough.
   */
  page: Pick<Window, 'dispatchEvent' | 'requestAnimationFrame'>;
}

/** Between two looks whether the canvas is there, and how long that may take. */
const LOOK_MS = 125;
/**
 * At one look every 125 ms this allows 15000 / 125 = 120 pauses before the opening counts as
 * failed.
 */
const OPENING_MS = 15_000;

/**
 * Keep this list in step with the handlers in createDesktopToolOpener. Their table is partial, so
 * the type checker does not notice a missing one, and the command then ends in
 * remote_tool_missing.
 */
export const DESKTOP_TOOLS: readonly RemoteNodeAction[] = [
  'promote',
  'add-to-clip',
  'open-model-storyboard',
  'open-node-editor',
];

/**
 * The canvas is the store shown once the window has switched, while the node is the one the caller
 * found.
 */
type Open = (command: RemoteNodeActionCommand, node: CanvasNode, canvas: CanvasStore) => Promise<unknown>;

/**
 * Returns one function that finds the handler for a command, brings its canvas into view and then
 * runs it.
 */
export function createDesktopToolOpener({ canvas: shown, host, page }: DesktopToolContext) {
  const frame = () => new Promise<number>((resolve) => page.requestAnimationFrame(resolve));
  // Returns false when a listener called preventDefault on the event, which add-to-clip reads as
  // acceptance.
  const tell = (name: string, detail: object) =>
    page.dispatchEvent(new CustomEvent(name, { detail, cancelable: true }));

  async function bringIntoSight(projectId: string, canvasId: string): Promise<void> {
    // Asks for the store anew at each look, since opening another canvas can replace it. Matching
    // ids are not enough: a canvas still booting or unavailable does not count as open.
    const isOpen = () => {
      const canvas = shown();
      const { status } = canvas.getState();
      return (
        canvas.projectId === projectId &&
        canvas.canvasId === canvasId &&
        status !== 'booting' &&
        status !== 'unavailable'
      );
    };
    if (!isOpen()) {
      tell(CANVAS_OPEN_EVENT, { projectId, canvasId });
      // Counts the pauses, not the clock. The check after the loop is needed because the canvas
      // may have appeared during the last pause.
      for (let waited = 0; !isOpen() && waited < OPENING_MS; waited += LOOK_MS) await pause(LOOK_MS);
      if (!isOpen()) throw failure('remote_canvas_not_opened');
    }
    // Sent even if the canvas was already open, as the window may be showing another view.
    tell(NAVIGATE_EVENT, { view: 'workspace' });
    // The second frame callback comes after the first frame had its chance to be drawn, so the
    // workspace can appear before a tool opens on it. The canvas may change meanwhile, hence the
    // further check.
    await frame();
    await frame();
    if (!isOpen()) throw failure('remote_canvas_switched');
  }

  const actions: Partial<Record<RemoteNodeAction, Open>> = {
    async promote(_command, { id: nodeId, data }) {
      const { assetId } = dataOf({ data });
      // A card without an asset is refused before any event is sent. Otherwise the listener
      // answers through onPlaced, and the promise waits for that call.
      const isPlaced =
        Boolean(assetId) &&
        (await new Promise<boolean>((onPlaced) => {
          tell(PROMOTE_NODE_ASSET_EVENT, { nodeId, onPlaced });
        }));
      if (!isPlaced) throw failure('remote_asset_not_saved');
    },
    async 'add-to-clip'({ payload }, { id: nodeId }) {
      // Whoever takes it says so.
      if (tell(ADD_TO_CLIP_EVENT, { nodeIds: [nodeId], trim: payload?.trim })) {
        // Reached when no listener prevented the default, which means nobody took the card.
        throw failure('remote_tool_missing');
      }
    },
    async 'open-model-storyboard'({ projectId, payload }, node, { canvasId, updateCanvas }) {
      const { assetId, settings } = payload ?? {};
      // The settings were made for one particular asset, so they are refused once the card holds
      // another. Without a payload the object test fails, even if neither side names an asset.
      if (assetId !== currentProjectMediaAssetId(node) || !isObject(settings)) {
        throw failure('remote_model_changed');
      }
      const intent = { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: node.id } };
      // The callback patches the document as it is when the storyboard settings are handed back,
      // so edits made in the meantime are kept.
      await openModelStoryboard({ projectId, canvasId }, node, settings, (storyboardSettings) => {
        updateCanvas((document) => withNodeData(document, node.id, { storyboardSettings }), intent);
      });
    },
    async 'open-node-editor'({ projectId, payload }, node, canvas) {
      const { canvasId } = canvas;
      const data = dataOf(node);
      // The order of these cases matters: a file card with a plugin id opens its plugin even if it
      // would also count as a drawing.
      if (node.type === 'story_timeline' || node.type === 'story_tension') {
        openStoryReviewNode(data.view === 'tension' ? 'tension' : 'timeline', node.id);
      } else if (node.type === 'file' && data.pluginId) {
        openPluginNode({ projectId, canvasId }, node.id);
      } else if (isDrawingAnimationNode(node)) {
        // A drawing without a stored scene opens with the default one.
        const scene = data.drawingScene ? normalizeDrawingScene(data.drawingScene) : defaultDrawingScene();
        // Built from the document at the moment of opening.
        const inputs = createConnectedInputIndex(canvas.getDocument());
        const saveFilm = drawingFilmOf({ editing: canvas, host }, node);
        const mode = payload?.mode === 'styles' ? 'styles' : 'edit';
        openDrawingAnimationEditor(
          { node, projectId, canvasId, editing: canvas, inputs, saveFilm },
          scene,
          mode,
        );
      } else throw failure('remote_tool_missing');
    },
  };

  return async (
    command: RemoteNodeActionCommand,
    document: CanvasDocument,
    node: CanvasNode,
  ): Promise<unknown> => {
    // Looked up before the window is touched, so an unknown action does not switch the user's
    // canvas.
    const open = actions[command.action];
    if (!open) throw failure('remote_tool_missing');
    // A document without a canvas id of its own is taken to be the canvas named after the project.
    await bringIntoSight(command.projectId, document.canonicalCanvasId ?? command.projectId);
    // Asks for the store again, because the one from before the switch may belong to another
    // canvas.
    return open(command, node, shown());
  };
}
