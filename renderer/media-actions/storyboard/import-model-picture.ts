// Puts a picture that was taken of a 3D model into the project, with a node beside the model. It happens once: whether it
// has happened is looked up, never tried out.
import type { AssetsImported } from '../../../config/contracts/asset-operations.ts';
import type { Point, Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { MAX_UPLOAD_BYTES } from '../../../config/contracts/limits.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { toBase64 } from '../../backend/binary-read.ts';
import { onNewestRevision } from '../../backend/on-newest-revision.ts';

/**
 * Written into the provenance of sheets, single views and four-view pictures, and compared by
 * findExport. Changing the text would hide earlier exports from that search.
 */
export const MODEL_PICTURE_SOURCE = 'model-fixed-camera-render';

export interface ModelPicture {
  projectId: string;
  assetId: string;
  nodeId: string;
  sourceNodeId?: string;
  label: string;
  position: Point;
  size: Size;
  file: File;
  metadata: JsonObject;
}

export async function pngOf(sheet: HTMLCanvasElement, name: string): Promise<File> {
  // toBlob calls back with null when the canvas can't be encoded, and the promise then still
  // resolves, so null has to be checked below.
  const picture = await new Promise<Blob | null>((resolve) => sheet.toBlob(resolve, 'image/png'));
  if (!picture) throw failure('model_picture_not_made');
  // An empty picture is refused under the same code as one over the upload limit.
  if (picture.size === 0 || picture.size > MAX_UPLOAD_BYTES) {
    throw failure('model_picture_too_large');
  }
  return new File([picture], name, { type: 'image/png' });
}

/**
 * Either way of importing will do, as importModelPicture picks between them. That function doesn't
 * check again: without the bytes call it simply takes the other one, so this has to be asked
 * first.
 */
export const canImportPictures = ({ offers }: LocalBackend): boolean =>
  offers('projectDiagnostics') && (offers('projectImportAssetsBytes') || offers('projectImportWebFiles'));

/** Answers where the picture stands now, and the revision with it. `backend` is bound to the canvas of the model. */
export async function importModelPicture(
  backend: LocalBackend,
  { projectId, file, ...item }: ModelPicture,
): Promise<{ assetId: string; nodeId: string; revision: number }> {
  const takesBytes = backend.offers('projectImportAssetsBytes');
  const known = { ...item, kind: 'image' as const, forceCopy: true };
  // Encoded outside the callback, so the work isn't repeated if the callback runs again for a
  // newer revision. It is false when the file itself can be handed over.
  const dataBase64 = takesBytes && (await toBase64(file));
  const answer = await onNewestRevision(backend, projectId, async (expectedRevision) => {
    const basis = { projectId, expectedRevision };
    return (await (takesBytes
      ? backend.projectImportAssetsBytes({ ...basis, items: [{ ...known, name: file.name, dataBase64 }] })
      : backend.projectImportWebFiles({ ...basis, items: [{ ...known, file }] }))) as Answer;
  });
  // A revision conflict that is still there ends up here, and so does an answer that names another
  // project.
  if (!answer?.ok || answer.projectId !== projectId) throw failure('model_picture_not_saved');
  // The ids in the answer win over the requested ones, since the picture may stand under others.
  // If neither list is there, or the list is empty, the requested ids are returned.
  const [placed] = answer.placements ?? answer.committed ?? [];
  return {
    assetId: placed?.assetId ?? item.assetId,
    nodeId: placed?.nodeId ?? item.nodeId,
    revision: answer.revision,
  };
}

/**
 * A success may list what was placed under either of two names, which is why both are read above.
 */
type Answer =
  | (AssetsImported & { committed?: AssetsImported['placements'] })
  | (RevisionConflict & { projectId?: string });
