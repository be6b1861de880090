/*
 * An edit of a region comes back from the model as a whole picture or film. Only its region may land: who puts it back into
 * the source is a port, and without one the model's result is kept, never stored in place of the whole.
 */

import { failure } from '../../../../config/contracts/failure.ts';
import { IMAGE_REGION_EDITS } from '../../../../config/contracts/media/media-actions.ts';
import type { LocalEditRequest, LocalEditSettlement } from '../../../media/local-edits/local-edit.ts';
import type { OutputEdit } from './settled-output.ts';

export interface LocalEditPorts {
  settleImageAnnotation?(request: LocalEditRequest): Promise<LocalEditSettlement>;
  settleVideoAnnotation?(request: LocalEditRequest): Promise<LocalEditSettlement>;
}

export async function settleLocalEdit(
  { settleImageAnnotation, settleVideoAnnotation }: LocalEditPorts,
  request: LocalEditRequest,
): Promise<OutputEdit> {
  const { productExecutionSnapshot, mediaActionId } = request.run;
  if (productExecutionSnapshot?.videoRegionMask) {
    if (!settleVideoAnnotation) throw failure('film_repair_processor_missing');
    const { provenance, ...settled } = await settleVideoAnnotation(request);
    return { ...settled, ...(provenance && { mimeType: 'video/mp4', videoLocalEdit: provenance }) };
  }
  if (!IMAGE_REGION_EDITS.includes(mediaActionId)) return { staged: request.staged };
  if (!settleImageAnnotation) {
    throw failure('picture_edit_processor_missing');
  }
  const { provenance, ...settled } = await settleImageAnnotation(request);
  return { ...settled, ...(provenance && { mimeType: 'image/png', imageLocalEdit: provenance }) };
}
