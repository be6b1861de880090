// A part of a picture, magnified: how its pixels lie in the whole, for whoever marks something in there.
import {
  cropRectangleSettings,
  imageCropRectangle,
  type Rectangle,
  type Size,
} from '../../../config/contracts/media/image-crop.ts';
import type { MediaInspectionRegionView } from '../../../config/contracts/media/media-inspection.ts';

const MAPPING =
  'Region only, not unseen content. r=sourceRectanglePixels. Preview pixel index u maps to source index s=clamp(r.x+(u+.5)*r.width/previewWidth-.5,r.x,r.x+r.width-1); analogous y/v/height. Mask point = source index * sourcePixelIndexToMaskPercent.x/y (size-1 axes; singleton maps to 0). Crop-edge and region-local percentages are NOT full-source mask points.';

export function regionView(
  region: Rectangle,
  { width, height }: Size,
  maxDim: number,
): MediaInspectionRegionView {
  const { x, y } = region;
  const crop = { cropX: x, cropY: y, cropWidth: region.width, cropHeight: region.height };
  // The rectangle is settled in pixels first and the percentages on the next line are computed
  // back from it, so the reported crop describes the same rectangle as sourceRectanglePixels
  // rather than the raw request.
  const pixels = imageCropRectangle(width, height, crop);
  const { cropX, cropY, cropWidth, cropHeight } = cropRectangleSettings(pixels, width, height);
  // One scale serves both sides and may enlarge: 200 by 100 pixels with maxDim 1000 gives 5, so
  // 1000 by 500. A side that would round to 0 stays 1.
  const scale = maxDim / Math.max(pixels.width, pixels.height);
  const shown = (side: number) => Math.max(1, Math.round(side * scale));
  // Indices run from 0 to side - 1, so 101 pixels give 1 percent per step and the last one lands
  // on 100. A single pixel would divide by zero.
  const perPixel = (side: number) => (side > 1 ? 100 / (side - 1) : 0);
  return {
    coordinateSpace: 'source-crop-percent-0-100',
    requestedRegion: region,
    sourceRectanglePixels: pixels,
    sourceCropPercent: { x: cropX, y: cropY, width: cropWidth, height: cropHeight },
    previewWidth: shown(pixels.width),
    previewHeight: shown(pixels.height),
    sourcePixelIndexToMaskPercent: { x: perPixel(width), y: perPixel(height) },
    mappingInstruction: MAPPING,
  };
}
