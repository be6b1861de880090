// What a person photographs or films on the stage becomes a card beside it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { placeBesideNode } from '../../../config/canvas-model/geometry/beside-node.ts';
import { computeNodeSize } from '../../../config/canvas-model/geometry/node-sizing.ts';
import { defaultNodeSize } from '../../../config/canvas-model/kinds/kinds.ts';
import type { Point, Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { blobFromBase64 } from '../../backend/binary-read.ts';
import type { StoredWrite } from '../../model/canvas-editing.ts';
import { sendFiles } from '../../model/importing/imported-files.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';

/**
 * nodeId is the node of the stage itself: new cards are placed beside it and name it as their
 * source.
 */
interface StageCard {
  readonly canvas: EditorCanvas;
  readonly backend: LocalBackend;
  readonly nodeId: string;
}

/**
 * Reads the document anew on each call, so a stage that was moved in the meantime counts where it
 * is now. Throws if its node is gone.
 */
function besideStage({ canvas, nodeId }: StageCard, size: Size): Point {
  const document = canvas.getDocument();
  const node = nodesById(document).get(nodeId);
  if (!node) throw failure('plugin_node_gone');
  return placeBesideNode(document, node, size);
}

/** The file is one of the exports of the project. */
export async function putFilmBesideStage(
  card: StageCard,
  { sourcePath, label, probe }: { sourcePath: string; label: string; probe: JsonObject },
): Promise<void> {
  const { canvas, backend, nodeId } = card;
  if (!backend.offers('projectImportAsset')) throw failure('stage_film_without_server');
  // Without a usable size from the probe the card gets the default size of a video.
  const size = computeNodeSize(probe.width, probe.height) ?? defaultNodeSize('video');
  // One id serves both names, so the asset and the node of a film can be matched by their endings.
  const id = randomUUID();
  const film = {
    kind: 'video' as const,
    label,
    sourcePath,
    assetId: `asset:stage-film:${id}`,
    nodeId: `stage_film_${id}`,
    sourceNodeId: nodeId,
    forceCopy: true as const,
    size,
  };
  // The position is worked out inside the callback, from the document at the time of the write and
  // not of the call.
  await canvas.writeInStore(
    async (basis) =>
      (await backend.projectImportAsset({
        ...film,
        ...basis,
        position: besideStage(card, size),
      })) as StoredWrite,
  );
}

/**
 * Pictures are stored one after the other, each write awaited before the next begins. If one
 * fails, the later ones aren't tried, and the cards already written stay.
 */
export async function putPicturesBesideStage(
  card: StageCard,
  addresses: readonly string[],
  label: string,
): Promise<void> {
  for (const address of addresses) {
    // Cuts off everything up to the first comma, so 'data:image/jpeg;base64,AAAA' leaves 'AAAA'. A
    // text without a comma is taken whole, as -1 + 1 is 0.
    const blob = blobFromBase64(address.slice(address.indexOf(',') + 1), 'image/jpeg');
    // Decoded only to learn the width and height for the card.
    const { width, height } = await createImageBitmap(blob);
    const size = computeNodeSize(width, height) ?? defaultNodeSize('image');
    const id = randomUUID();
    const picture = {
      file: new File([blob], `${label}.jpg`, { type: blob.type }),
      kind: 'image' as const,
      assetId: `asset:stage-picture:${id}`,
      nodeId: `stage_picture_${id}`,
      sourceNodeId: card.nodeId,
      size,
    };
    await card.canvas.writeInStore(async (basis) => {
      const placed = { ...picture, position: besideStage(card, size) };
      return (await sendFiles(card.backend, basis, [placed])) as StoredWrite;
    });
  }
}
