// The files of a clip project: those of the card go to the editor, and what the user adds in the editor comes onto the canvas.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type {
  BrevloEditorMessage,
  HostMessageBody,
} from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { type ImportedFile, sendFiles } from '../../model/importing/imported-files.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import type { DeliveredMedia } from './align-project.ts';

export interface ImportedMedia {
  readonly assetId: string;
  readonly path: string;
}

export type EditorAsset = Extract<BrevloEditorMessage, { type: 'editor.asset' }>;

const SIZE = { width: 240, height: 150 };
const DISTANCE = 280;

/** Each file by itself, and once: one that can't be read holds up no other. `sent` tells what the page in the frame has. */
export async function deliverBrevloMediaAssets(
  projectId: string,
  state: JsonObject,
  send: (message: HostMessageBody) => boolean,
  delivered: Map<string, DeliveredMedia>,
  sent: Set<string>,
): Promise<void> {
  const media = listOf(state.mediaLibrary)
    .filter(isObject)
    .filter(({ assetId }) => isNonEmptyText(assetId));
  const deliver = async (item: JsonObject) => {
    const version = `${item.id} ${item.assetId}`;
    if (sent.has(version)) return;
    sent.add(version);
    const release = registerExitGuard('clip_editor_media_loading');
    try {
      const [mediaId, name, assetId] = [String(item.id), textOf(item.name), String(item.assetId)];
      const file = await readProjectAssetBlob({ projectId, assetKey: assetId });
      if (send({ type: 'host.asset', mediaId, name, file })) {
        delivered.set(mediaId, { assetId, name, size: file.size });
      }
    } catch (error) {
      sent.delete(version);
      throw error;
    } finally {
      release();
    }
  };
  const ends = await Promise.allSettled(media.map(deliver));
  const failed = ends.find((end) => end.status === 'rejected');
  if (failed) throw failed.reason;
}

/** Onto the canvas, beside the card of the editor. */
export async function importBrevloEditorAsset(
  { mediaId, name, mediaType, blob }: EditorAsset,
  canvas: EditorCanvas,
  backend: LocalBackend,
  node: CanvasNode,
): Promise<ImportedMedia & { mediaId: string }> {
  const item: ImportedFile = {
    assetId: `asset:${randomUUID()}`,
    nodeId: randomUUID(),
    kind: mediaType,
    file: new File([blob], name, { type: blob.type }),
    position: { x: node.position.x - DISTANCE, y: node.position.y },
    size: SIZE,
  };
  const written = await canvas.writeInStore(async (basis) => {
    const target = { ...basis, attachToDezuDezuruNodeId: node.id };
    return (await sendFiles(backend, target, [item])) as StoredWrite;
  });
  const [placement] = listOf((written as unknown as JsonObject).placements);
  const assetId = textOf(objectOf(placement).assetId) || item.assetId;
  const path = `web-asset:///${encodeURIComponent(`${canvas.projectId}:${assetId}`)}`;
  return { mediaId, assetId, path };
}

/** The editor's own names for its media get the files that the canvas has of them. */
export function withImportedMedia(
  project: JsonObject,
  imported: ReadonlyMap<string, ImportedMedia>,
): JsonObject {
  const library = objectOf(project.mediaLibrary);
  let isChanged = false;
  const items = listOf(library.items).map((item) => {
    const file = isObject(item) ? imported.get(String(item.id)) : undefined;
    if (!file || !isObject(item)) return item;
    const metadata = objectOf(item.metadata);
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
  return isChanged ? { ...project, mediaLibrary: { ...library, items } } : project;
}
