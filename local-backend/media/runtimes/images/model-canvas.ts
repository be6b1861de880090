// How a picture lies in the canvas of a model that changes a part of it or extends it, for the picture program.
import { isWholeNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  imageExtensionOutputGeometry,
  type OutpaintFields,
} from '../../../../config/contracts/media/image-processing/outpaint.ts';
import type { ImageProcessingRecipe } from '../../../../config/contracts/media/image-processing/recipe.ts';
import { IMAGE_PROCESSING } from '../../../../config/contracts/media/image-processing/table.ts';
import type { PictureSize } from './operation-adapter.ts';
import { type ImageProcessingRequest, TOOLS } from './processing-request.ts';

/**
 * Works out which fields about the model's canvas belong in a job, and refuses combinations the
 * picture program shouldn't be given. Annotation composites may stretch the picture to the model's
 * size, while outpainting fits it in whole and pads the rest. Other tools get at most the edited
 * picture or nothing. The size check is shared with the runtime, which applies it to sources as
 * well.
 */
export function composedFields(
  request: ImageProcessingRequest,
  recipe: ImageProcessingRecipe,
  dimensions: PictureSize | undefined,
  replacesCell: boolean,
): JsonObject {
  const { editedSource, editedSha256, referenceFrame, workDimensions, referencePadding: padding } = request;
  const { operation } = recipe;
  const edited = TOOLS[operation]?.takesEdited ? { editedSource, editedSha256 } : {};
  if (operation === 'annotation-composite') {
    // Without a frame no mapping is needed, so the work size is not even looked at.
    if (referenceFrame === undefined) return edited;
    if (replacesCell || referenceFrame !== 'model-stretch' || !isPictureSize(workDimensions)) {
      throw new Error('IMAGE_ANNOTATION_MODEL_MAPPING_INVALID');
    }
    return { ...edited, referenceFrame, workDimensions };
  }
  if (operation !== 'outpaint-reference' && operation !== 'outpaint-composite') return {};
  if (!isPictureSize(workDimensions)) throw new Error('IMAGE_OUTPAINT_MODEL_WORK_SIZE_REQUIRED');
  const { width, height } = dimensions!;
  const geometry = imageExtensionOutputGeometry(width, height, recipe as unknown as OutpaintFields);
  if (padding !== undefined && !isPadding(padding)) {
    throw new Error('IMAGE_OUTPAINT_REFERENCE_PADDING_INVALID');
  }
  // Only a reference has bands to fill. A composite may name the frame without padding.
  const lacksPadding = operation === 'outpaint-reference' && padding === undefined;
  if (referenceFrame !== undefined && (referenceFrame !== 'model-contain' || lacksPadding)) {
    throw new Error('IMAGE_OUTPAINT_REFERENCE_FRAME_INVALID');
  }
  return {
    ...edited,
    ...(referenceFrame && { referenceFrame }),
    workDimensions,
    geometry,
    ...(padding && { referencePadding: padding }),
  };
}

/**
 * Each side and the product have their own limit, so two permitted sides can still make too many
 * pixels.
 */
export function isPictureSize(size: PictureSize | undefined): size is PictureSize {
  const { maximumSide, maximumPixels } = IMAGE_PROCESSING;
  const isSide = (side: unknown) => isWholeNumber(side) && side >= 1 && side <= maximumSide;
  return (
    size !== undefined &&
    isSide(size.width) &&
    isSide(size.height) &&
    size.width * size.height <= maximumPixels
  );
}

/**
 * A colour is exactly three whole numbers from 0 to 255: [255, 255, 255] passes, while [256, 0, 0]
 * or a fourth value for alpha doesn't.
 */
function isPadding({ mode, color }: NonNullable<ImageProcessingRequest['referencePadding']>): boolean {
  const isShade = (shade: unknown) => isWholeNumber(shade) && shade >= 0 && shade <= 255;
  return mode === 'solid' && Array.isArray(color) && color.length === 3 && color.every(isShade);
}
