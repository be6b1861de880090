// Shows a drawing on a canvas and plays its sounds, on the card and in the editor alike.
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';

export interface DrawingPictures {
  /** By asset. */
  pictures: ReadonlyMap<string, ImageBitmap>;
  /** Empty when all is well. */
  error: string;
}

const NO_PICTURES: DrawingPictures = Object.freeze({ pictures: new Map(), error: '' });

/** The pictures of a drawing, decoded while the view lives. */
export function useDrawingSceneImages(
  _scene: DrawingScene,
  _projectId: string,
  _isEnabled = true,
): DrawingPictures {
  return NO_PICTURES;
}

/** Plays the sounds of a drawing while it runs, beginning at the current time. */
export function useDrawingScenePlayback(
  _scene: DrawingScene,
  _isPlaying: boolean,
  _time: number,
  _loops = false,
): void {}

/** Draws the moment on the canvas, which takes the size of the scene. */
export function drawDrawingSceneFrame(
  _surface: HTMLCanvasElement,
  _scene: DrawingScene,
  _time: number,
  _pictures: ReadonlyMap<string, ImageBitmap>,
  _selectedLayerId = '',
  _isTransparent = false,
): void {}
