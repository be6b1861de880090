// A moment of a drawing as a picture file.
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { drawDrawingSceneFrame } from '../preview/drawingAnimationPreview.ts';

/** As the film will show it. Null when the browser can't write the picture. */
export async function drawingStill(
  scene: DrawingScene,
  time: number,
  pictures: ReadonlyMap<string, ImageBitmap>,
): Promise<File | null> {
  const surface = document.createElement('canvas');
  drawDrawingSceneFrame(surface, scene, time, pictures);
  const content = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, 'image/png'));
  return content && new File([content], `drawing-still-${Date.now()}.png`, { type: 'image/png' });
}
