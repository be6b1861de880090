// The pictures of a drawing, decoded one after the other within a budget.
import { failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { MAX_LAYER_PICTURE_BYTES } from '../../../config/contracts/limits.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';

export interface DrawingPictures {
  /** By asset. */
  pictures: ReadonlyMap<string, ImageBitmap>;
  /** What went wrong; empty when nothing did. */
  error: Said;
}

export const NO_PICTURES: DrawingPictures = Object.freeze({ pictures: new Map(), error: '' });

/**
 * For all pictures of a drawing together, as many as one of 4096 by 4096 has.
 */
const MAX_PIXELS = 16_777_216;

/** Tells how it went, once, and answers what stops it and releases the pictures. */
export function loadScenePictures(
  projectId: string,
  assetIds: readonly string[],
  settle: (pictures: DrawingPictures) => void,
  { read = readProjectAssetBlob, decode = (blob: Blob) => createImageBitmap(blob) } = {},
): () => void {
  // Still owned here after `settle`: the receiver gets this same map, and stopping closes its
  // pictures and empties it.
  const pictures = new Map<string, ImageBitmap>();
  let isCancelled = false;
  const release = () => {
    for (const picture of pictures.values()) picture.close();
    pictures.clear();
  };

  async function load(): Promise<void> {
    let pixels = 0;
    for (const assetId of assetIds) {
      const blob = await read({ projectId, assetKey: assetId });
      // What was decoded before is already closed by the stopping, and this file has not been
      // decoded yet.
      if (isCancelled) return;
      if (blob.size > MAX_LAYER_PICTURE_BYTES) throw failure('drawing_picture_too_large');
      const picture = await decode(blob);
      // Entered before the check below, because the stopping ran while this picture was being
      // decoded and couldn't close it. The second `release` finds it in the map.
      pictures.set(assetId, picture);
      if (isCancelled) return release();
      // Known only after decoding, so the picture that exceeds the budget is open by then and is
      // released with the others.
      pixels += picture.width * picture.height;
      if (pixels > MAX_PIXELS) throw failure('drawing_pictures_too_many_pixels');
    }
    settle({ pictures, error: '' });
  }

  load().catch((error: unknown) => {
    release();
    // Whoever has stopped the loading isn't told of a failure any more.
    if (isCancelled) return;
    const failed = failureOf(error);
    settle({
      ...NO_PICTURES,
      error: hasMessage(failed) ? failed : finding('drawing_pictures_unreadable'),
    });
  });
  // Works during the loading and after it, and a second call finds the map empty.
  return () => {
    isCancelled = true;
    release();
  };
}
