// Small pictures of files that are still on their way into the project, so that their cards have them at once.
import { pause } from '../../persistence/pause.ts';
import { isMadeAnew } from '../resources/made-anew.ts';
import { thumbnailsOf } from './page-thumbnails.ts';
import { type ThumbnailKind, thumbnailRequest } from './thumbnail-request.ts';

export interface FileOnItsWay {
  file: File;
  assetId: string;
  kind: ThumbnailKind | 'file';
}

/** Nobody waits longer for his files to come in. */
const PATIENCE_MS = 1500;

/** Ends once they are made, or after a while: what is left is made on the way. */
export async function prepareThumbnails(projectId: string, files: readonly FileOnItsWay[]): Promise<void> {
  const thumbnails = thumbnailsOf(document);
  const areMadeAnew = await Promise.all(files.map(({ file }) => isMadeAnew(file)));
  const own = files.filter((_, index) => !areMadeAnew[index]);
  // The last one that is asked for is made first.
  const made = own.toReversed().map(({ file, assetId, kind }) => {
    if (kind === 'file') return undefined;
    const request = { ...thumbnailRequest({ projectId, assetId }, kind), file };
    return new Promise<void>((resolve) => {
      // The memory keeps it until its card comes.
      const release = thumbnails.lease(request, () => {
        queueMicrotask(() => release());
        resolve();
      });
    });
  });
  await Promise.race([Promise.all(made), pause(PATIENCE_MS)]);
}
