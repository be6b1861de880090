// Does in this window what a paired phone wants done with a card, on whatever canvas that stands.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { defaultDrawingScene, normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import type {
  RemoteNodeAction,
  RemoteNodeActionCommand,
} from '../../../config/contracts/remote/remote-node-actions.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { createCanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import type { CardHostOperations } from '../../canvas-view/cards/canvas-cards.ts';
import { isOutcomeOpen } from '../../media-generation/failures/generation-failures.ts';
import { type CanvasStore, createCanvasStore } from '../../model/canvas-store.ts';
import { createDesktopToolOpener, DESKTOP_TOOLS } from './desktop-tool-opener.ts';
import { AUDIO_ACTIONS } from './remote-audio-actions.ts';

/**
 * The canvas is a function because it is asked for anew with each command: the window may have
 * gone to another canvas since the last one.
 */
export interface DesktopNodeActionHost {
  /** The canvas that the window shows now. */
  canvas(): CanvasStore;
  cards: CardHostOperations;
}

/**
 * What one action works with. The node is read before the action starts, so after an await the
 * canvas may already hold a newer state of that card; the actions therefore call
 * canvas.getDocument() again where the whole document counts.
 */
interface Asked {
  command: RemoteNodeActionCommand;
  canvas: CanvasStore;
  node: CanvasNode;
  cards: CardHostOperations;
}

/**
 * What it resolves to is the answer to the command, and a refusal is thrown as a failure. An
 * action that only changes the canvas resolves to nothing.
 */
type Action = (asked: Asked) => Promise<unknown>;

/**
 * Lets the card's host make the media. The cards given to it have been wrapped so that forPhone is
 * set on every such request. 'reference-image' calls it too, for the card it has just added.
 */
const generate: Action = async ({ command, canvas, node, cards }) => {
  const { projectId, canvasId } = canvas;
  const { data, recoveryOnly, inBatch, agentRequestId, paidTo } = command.payload ?? {};
  // A tool of the card asks with settings of its own.
  const asked = isObject(data) ? { ...node, data } : undefined;
  // A flag counts only as a literal true, and the two texts only when they are not empty.
  // Otherwise agentRequestId and paidTo have no key at all.
  const options = {
    scope: { projectId, canvasId },
    recoveryOnly: recoveryOnly === true,
    inBatch: inBatch === true,
    ...(isNonEmptyText(agentRequestId) && { agentRequestId }),
    ...(isNonEmptyText(paidTo) && { paidTo }),
  };
  // Without an agentRequestId the error passes through as it was thrown. The document is read at
  // this moment, so a card added just before is in it.
  const made = await cards.onGenerateMedia!(node.id, asked, canvas.getDocument(), options).catch((error) => {
    // Only this window knows what makes it uncertain, and an agent must not order again.
    throw options.agentRequestId && isOutcomeOpen(error) ? failure('remote_action_outcome_unknown') : error;
  });
  // The preview stays out of the answer. The rest is spread after nodeId, so a nodeId of its own
  // in the result would win over that of the card asked.
  const { preview: _, ...result } = objectOf(made);
  return { nodeId: node.id, ...result };
};

/**
 * Puts a derived card with its edges on the canvas and returns it. The card is derived from the
 * document as it stands at the call, and marked with the time before it is added. If the edit is
 * refused this throws, so a caller that gets a node back can rely on its being there.
 */
const added = (
  { canvas }: Asked,
  derive: (document: CanvasDocument) => { node: CanvasNode; edges: CanvasDocument['edges'] },
) => {
  const { node: derived, edges } = derive(canvas.getDocument());
  const node = withData(derived, { changedOnPhoneAt: Date.now() });
  const edits = createCanvasEdits(canvas, () => canvas.getDocument().canvasLocked === true);
  if (!edits.addNodes([node], edges, canvas.getSelection())) throw failure('remote_canvas_locked');
  return node;
};

/**
 * Partial, because other actions are dealt with before this table is asked: the node catalog, the
 * audio actions and the desktop tools. Whatever is in none of them ends as 'remote_tool_missing'.
 */
const ACTIONS: Partial<Record<RemoteNodeAction, Action>> = {
  generate,
  'generate-clip': generate,
  // Works in three steps: a drawn layout, if there is one, becomes an asset;
  // generateReferenceImage turns the draft into a request; its callback adds an image card beside
  // this one and generates there. The answer names the new card, or has an undefined nodeId if the
  // callback was not called.
  async 'reference-image'(asked) {
    const { command, canvas, node } = asked;
    const { draft, layout, route } = command.payload ?? {};
    const { projectId, canvasId } = canvas;
    const [{ materializeReferenceLayout }, { generateReferenceImage }, { nodeBeside }] = await Promise.all([
      import('../../nodes/image/reference/materialize-layout.ts'),
      import('../../nodes/image/reference/generate-reference-image.ts'),
      import('../../nodes/media/derived-node.ts'),
    ]);
    const wanted = objectOf(draft);
    const marked = isObject(layout)
      ? await materializeReferenceLayout(
          { projectId, canvasId },
          textOf(wanted.original),
          Boolean(wanted.clothing) && isObject(layout.garment),
          layout as unknown as Parameters<typeof materializeReferenceLayout>[3],
        )
      : undefined;
    let made: CanvasNode | undefined;
    await generateReferenceImage({
      node,
      draft: { ...wanted, ...(marked && { layout: marked.assetId }) },
      document: canvas.getDocument(),
      route: (isObject(route) ? route : undefined) as never,
      async onGenerateReferenceImage(request) {
        made = added(asked, (document) => nodeBeside(document, node, 'image', request));
        // The new card is stored before its generation begins. Nothing here takes it away again if
        // the generation fails.
        await canvas.flushPendingChanges();
        // The payload is emptied because it speaks of the source card. Without data in it,
        // generate hands over no settings of its own and goes by the id of the new card.
        await generate({ ...asked, command: { ...command, payload: {} }, node: made });
      },
    });
    return { nodeId: made?.id };
  },
  async 'image-to-model'(asked) {
    const { createModelFromImage } = await import('../../nodes/file/model/model-menu.ts');
    const { canvas, node } = asked;
    const edits = createCanvasEdits(canvas, () => canvas.getDocument().canvasLocked === true);
    return { nodeId: createModelFromImage({ editing: canvas, edits }, node) };
  },
  // Has no answer of its own: the changed connections are the result, and executeDesktopNodeAction
  // flushes them after the action.
  async 'video-frame-inputs'({ command, canvas, node }) {
    const { withFrameInputs } = await import('../../nodes/video/derived/derived-nodes.ts');
    const frames = listOf(command.payload?.frames) as Parameters<typeof withFrameInputs>[2];
    canvas.updateCanvas((document) => withFrameInputs(document, node.id, frames), {
      action: 'canvas.edge.add',
      summary: '连接画布节点',
      payload: { nodeId: node.id },
    });
  },
  async 'video-effect-shot'(asked) {
    const { effectShotNode } = await import('../../nodes/video/derived/derived-nodes.ts');
    const request = objectOf(asked.command.payload?.request);
    return { nodeId: added(asked, (document) => effectShotNode(document, asked.node, request)).id };
  },
  async 'video-narration'(asked) {
    const { narrationNode } = await import('../../nodes/video/derived/derived-nodes.ts');
    const { scene, start } = asked.command.payload ?? {};
    const { assetId: videoAssetId } = dataOf(asked.node);
    // The narration refers to its video by asset id, so a video without one can't be narrated.
    if (!videoAssetId) throw failure('remote_asset_not_saved');
    // A start that is missing, negative or no number becomes 0: 'abc' gives NaN, which falls back
    // to 0, and -3 is raised to 0, while '7.5' stays 7.5.
    const source = { videoAssetId, start: Math.max(0, Number(start) || 0) };
    const drawing = normalizeDrawingScene(scene ?? defaultDrawingScene());
    return { nodeId: added(asked, (document) => narrationNode(document, asked.node, source, drawing)).id };
  },
  async 'render-stored-motion'({ canvas, node, cards }) {
    const { drawingScene, motionProject } = dataOf(node);
    const { drawingFilmOf } = await import('../../nodes/file/drawing/save-drawing-film.ts');
    const save = drawingFilmOf({ editing: canvas, host: cards }, node);
    // The default scene below stands in only for a card that has a motion project but no drawing
    // scene. A card with neither is refused here.
    if (!save || !(drawingScene || motionProject)) throw failure('remote_tool_missing');
    await save(normalizeDrawingScene(drawingScene ?? defaultDrawingScene()));
  },
  async 'comfy-node-run'({ canvas, node }) {
    const { runComfyNativeNode } = await import('../../media-generation/roads/comfy-native-node.ts');
    const { projectId, canvasId } = canvas;
    const backend = getLocalBackend({ projectId, canvasId });
    return runComfyNativeNode(backend, { projectId, canvasId, forPhone: true }, node, () => {});
  },
  async 'sound-library-add'({ command, canvas, node }) {
    const { addLibrarySound } = await import('../../nodes/audio/add-library-sound.ts');
    await addLibrarySound(canvas, node, textOf(command.payload?.soundId));
  },
  async 'text-document'({ command, canvas, node }) {
    const { getTextNodeDocuments, nodeTextDocumentMethods } = await import(
      '../../nodes/text/text-node-documents.ts'
    );
    const { method, fields } = command.payload ?? {};
    // The name is looked for in the list before it is used as a key, so a text such as
    // 'constructor' can't pick up an inherited property.
    const known = nodeTextDocumentMethods.find((name) => name === method);
    const { projectId, canvasId } = canvas;
    const run = known && getTextNodeDocuments({ projectId, canvasId }, node.id)[known];
    if (!run) throw failure('remote_tool_missing');
    // Reading is told by the end of the name. A new method that only reads needs such an ending
    // too, or calling it marks the card as changed.
    const isRead = /(?:Read|Versions)$/.test(known!);
    // Only the first change sets the mark; later ones leave that time as it is. It is set before
    // the method runs, so it stays even if the method then fails.
    if (!isRead && dataOf(node).changedOnPhoneAt === undefined) {
      const marked = withData(node, { changedOnPhoneAt: Date.now() });
      canvas.updateCanvas(
        (document) => ({
          ...document,
          nodes: document.nodes.map((each) => (each.id === node.id ? marked : each)),
        }),
        { action: 'canvas.node.update', summary: '更新节点内容', payload: { nodeId: node.id } },
      );
    }
    // Whatever the phone says, it speaks of this card.
    return run({ ...objectOf(fields), nodeId: node.id, fromPhone: true });
  },
};

/**
 * Called once for a window; the function it returns serves one command after another. The desktop
 * tools get the cards as they are, the actions of the table get the wrapped ones.
 */
export function createDesktopNodeActions({ canvas: shown, cards }: DesktopNodeActionHost) {
  const openTool = createDesktopToolOpener({ canvas: shown, host: cards, page: window });
  const forPhone: CardHostOperations = {
    ...cards,
    // forPhone comes after the spread, so options can't switch it off.
    onGenerateMedia: (nodeId, node, document, options) =>
      cards.onGenerateMedia!(nodeId, node, document, { ...options, forPhone: true }),
  };

  return async function executeDesktopNodeAction(command: RemoteNodeActionCommand): Promise<unknown> {
    // A command without a canvasId means the canvas whose id is that of the project.
    const { projectId, canvasId = projectId, nodeId, action } = command;
    // Answered before a canvas is opened, since the catalog needs neither canvas nor card.
    if (action === 'comfy-node-catalog') {
      const { readPackedComfyNodes } = await import('../../nodes/file/comfy/use-comfy-node-catalog.ts');
      return readPackedComfyNodes();
    }
    // Stands before the try: if the opening fails there is no release to call yet, and canvasOf
    // has cleared up after itself.
    const { canvas: stored, release } = await canvasOf(projectId, canvasId, shown());
    const canvas = forPhoneEdits(stored);
    try {
      const document = canvas.getDocument();
      const node = nodesById(document).get(nodeId ?? '');
      // Comes before the check for a missing card, so an audio action runs without one and is
      // handed undefined.
      if (AUDIO_ACTIONS.includes(action)) {
        const { executeDesktopAudioNodeAction } = await import('./execute-desktop-audio-node-action.ts');
        return await executeDesktopAudioNodeAction(command, node);
      }
      if (!node) throw failure('remote_node_missing');
      // Awaited here instead of handing on the promise: otherwise the finally would release the
      // canvas while the tool is still at work.
      if (DESKTOP_TOOLS.includes(action)) return await openTool(command, document, node);
      const run = ACTIONS[action];
      if (!run) throw failure('remote_tool_missing');
      const value = await run({ command, canvas, node, cards: forPhone });
      // Must come before the release, which disposes of a store opened just for this command. An
      // action that throws skips it.
      await canvas.flushPendingChanges();
      return value;
    } finally {
      release();
    }
  };
}

/** Undo keeps what this computer's user has done, however much is done on a phone. */
const forPhoneEdits = (canvas: CanvasStore): CanvasStore =>
  Object.create(canvas, {
    updateCanvas: {
      value: ((change, intent) =>
        canvas.updateCanvas(change, {
          ...intent,
          payload: { ...intent.payload, fromPhone: true },
        })) satisfies CanvasStore['updateCanvas'],
    },
  });

/** As it is stored now: what was typed on the phone a moment ago belongs to it. Nobody's view is moved for it. */
async function canvasOf(projectId: string, canvasId: string, shown: CanvasStore) {
  // The window's own store is used where it shows the canvas in question. It goes on living after
  // the command, so its release does nothing.
  if (shown.projectId === projectId && shown.canvasId === canvasId) {
    const snapshot = await getLocalBackend().projectOpen({ projectId, canvasId });
    if (snapshot) shown.applyProjectChange({ ...snapshot, canvasId, kind: 'document' });
    return { canvas: shown, release: () => {} };
  }
  // Any other canvas gets a store of its own, for this one command. The caller has to release it.
  const canvas = createCanvasStore({ projectId, backend: getLocalBackend(), isActive: () => false });
  try {
    await canvas.open(canvasId);
  } catch (error) {
    // The caller never receives a release when the opening fails, so the store is disposed of
    // here.
    canvas.dispose();
    throw error;
  }
  return { canvas, release: canvas.dispose };
}
