/*
 * Draws the marks of a reference layout onto a picture of the project and attaches the result as a
 * new image. The layout is checked first, then the asset is read and decoded, rendered with its
 * boxes, and sent to the backend of the given scope. It takes the scope instead of the canvas on
 * screen, so canvasOf builds the importer that attachFile needs.
 */
import type { AssetPlacement } from '../../../../config/contracts/asset-operations.ts';
import { failure, thrown } from '../../../../config/contracts/failure.ts';
import type { CanvasScope } from '../../../backend/canvas-scope.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { onNewestRevision } from '../../../backend/on-newest-revision.ts';
import {
  isReferenceBox,
  type ReferenceLayout,
  renderSubjectLayoutReference,
} from '../../../media/references/reference-layout.ts';
import { readProjectAssetBlob } from '../../../media/resources/read-project-asset.ts';
import { attachFile } from '../../../model/importing/attach-file.ts';
import { importEach } from '../../../model/importing/import-batches.ts';
import { sendFiles } from '../../../model/importing/imported-files.ts';

/** Marks the person, and a garment on them, in a picture of the project, whether or not its canvas is in sight. */
export async function materializeReferenceLayout(
  scope: Required<CanvasScope>,
  assetKey: string,
  withGarment: boolean,
  { subject, garment }: ReferenceLayout,
): Promise<AssetPlacement> {
  // A garment's box is checked, and later drawn, only when withGarment is set; otherwise it is
  // ignored even if present.
  if (!isReferenceBox(subject) || (withGarment && !isReferenceBox(garment))) {
    throw failure('reference_layout_invalid');
  }
  const content = await readProjectAssetBlob({ projectId: scope.projectId, assetKey });
  if (!content.type.startsWith('image/')) throw failure('reference_picture_unreadable');
  const image = new Image();
  const address = URL.createObjectURL(content);
  try {
    image.src = address;
    // The pixels must be there before rendering; a picture that cannot be decoded rejects here,
    // and the address is still revoked.
    await image.decode();
    const file = await renderSubjectLayoutReference(image, subject, withGarment ? garment : undefined);
    return await attachFile(canvasOf(scope), 'image', file);
  } finally {
    URL.revokeObjectURL(address);
  }
}

function canvasOf(scope: Required<CanvasScope>): Parameters<typeof attachFile>[0] {
  const backend = getLocalBackend(scope);
  if (!backend) return { importFiles: undefined };
  return {
    importFiles: (files) =>
      importEach(files, async (batch) => {
        // Each batch gets its expected revision from onNewestRevision instead of sharing one read
        // beforehand.
        const answer = await onNewestRevision(backend, scope.projectId, (expectedRevision) =>
          sendFiles(backend, { ...scope, expectedRevision }, batch),
        );
        // A refusal comes back as a value; thrown, it reaches the caller like the other failures
        // here.
        if (!answer.ok) throw thrown(answer);
        return answer;
      }),
  };
}
