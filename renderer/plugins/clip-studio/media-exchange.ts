// What the user adds in the clip editor comes onto the canvas.
import {
  canvasModeOf,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import { findPlaceOfResult, rectsInMode } from '../../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasDocument, CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { BrevloEditorMessage } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { type ImportedFile, sendFiles } from '../../model/importing/imported-files.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';

/**
 * What `withImportedMedia` writes into a library item. The path is always built from the asset id
 * by `mediumPath`, so the two have to change together.
 */
export interface ImportedMedia {
  readonly assetId: string;
  readonly path: string;
}

export type EditorAsset = Extract<BrevloEditorMessage, { type: 'editor.asset' }>;

const SIZE = { width: 240, height: 150 };
const DISTANCE = 40;

/** Below the card of the editor, where there is room. */
function placeBelow(document: CanvasDocument, node: CanvasNode): Point {
  const mode = canvasModeOf(document);
  const { x, y } = nodePosition(node, mode);
  // A card at y 100 with a height of 300 asks for a place at y 440, its left edge in line with the
  // card. This is only the wish: the rectangles of the same mode go along, so that the result can
  // keep clear of them.
  const below = { x, y: y + nodeBoxSize(node, mode).height + DISTANCE };
  return findPlaceOfResult(below, SIZE, rectsInMode(document, mode));
}

/** Onto the canvas, beside the card of the editor. */
export async function importBrevloEditorAsset(
  { mediaId, name, mediaType, blob }: EditorAsset,
  canvas: EditorCanvas,
  backend: LocalBackend,
  node: CanvasNode,
): Promise<ImportedMedia & { mediaId: string }> {
  // Both ids are made before the write, so the asset has a usable id even if the answer names
  // none.
  const item: ImportedFile = {
    assetId: `asset:${randomUUID()}`,
    nodeId: randomUUID(),
    kind: mediaType,
    file: new File([blob], name, { type: blob.type }),
    position: placeBelow(canvas.getDocument(), node),
    size: SIZE,
  };
  const written = await canvas.writeInStore(async (basis) => {
    // The basis comes from the canvas at the time of the write, and only the card's id is added to
    // it.
    const target = { ...basis, attachToDezuDezuruNodeId: node.id };
    return (await sendFiles(backend, target, [item])) as StoredWrite;
  });
  // One file was sent, so only the first placement counts. Its asset id goes before the one made
  // above, and the path is built from whichever won; otherwise the timeline would point to another
  // asset than the canvas holds.
  const [placement] = listOf((written as unknown as JsonObject).placements);
  const assetId = textOf(objectOf(placement).assetId) || item.assetId;
  return { mediaId, assetId, path: mediumPath(canvas.projectId, assetId) };
}

/** By which a timeline knows the file of an asset. */
export const mediumPath = (projectId: string, assetId: string): string =>
  `web-asset:///${encodeURIComponent(`${projectId}:${assetId}`)}`;

/** The editor's own names for its media get the files that the canvas has of them. */
export function withImportedMedia(
  project: JsonObject,
  imported: ReadonlyMap<string, ImportedMedia>,
): JsonObject {
  const library = objectOf(project.mediaLibrary);
  let isChanged = false;
  const items = listOf(library.items).map((item) => {
    // Ids are compared as text, so an item with the number 7 finds the entry "7". Items that are
    // no objects or were not imported pass through as they are.
    const file = isObject(item) ? imported.get(String(item.id)) : undefined;
    if (!file || !isObject(item)) return item;
    const metadata = objectOf(item.metadata);
    // All four fields must agree. An item with the right path that is still marked as a
    // placeholder is written again, while a second run over the result changes nothing.
    const isThere =
      item.originalUrl === file.path &&
      item.isPlaceholder === false &&
      metadata.canvasAssetId === file.assetId &&
      metadata.canvasPath === file.path;
    if (isThere) return item;
    isChanged = true;
    return {
      ...item,
      originalUrl: file.path,
      isPlaceholder: false,
      metadata: { ...metadata, canvasAssetId: file.assetId, canvasPath: file.path },
    };
  });
  // Without a change the very same project object comes back, so a caller can tell by identity
  // that there is nothing to store.
  return isChanged ? { ...project, mediaLibrary: { ...library, items } } : project;
}
