// A label of one line on a picture, drawn as a watermark.
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { imageAnnotationLayout } from '../../../../config/contracts/media/image-processing/annotation-label.ts';
import { normalizeImageWatermarkSettings } from '../../../../config/contracts/media/watermark.ts';

/**
 * Turns the text into watermark settings at full opacity in the `tl` position. Font size and
 * padding come from a layout that is worked out for this picture size, so settings made for one
 * picture do not carry over to another.
 */
export function imageAnnotationSettings(
  { annotateText }: JsonObject,
  imageSize: { width: number; height: number },
): JsonObject {
  const { text, valid, hint, fontSize, padding, color } = imageAnnotationLayout(annotateText, imageSize);
  // The hint of the layout becomes the error message, also for a text that is no string.
  if (typeof annotateText !== 'string' || !valid) throw new Error(hint);
  return normalizeImageWatermarkSettings({
    watermarkText: text,
    watermarkPosition: 'tl',
    watermarkOpacity: 100,
    watermarkSize: fontSize,
    watermarkPadding: padding,
    watermarkColor: color,
  });
}
