// What draws and sounds in the workspace, for whoever wants to look closely.
import * as drawingAnimation from '../../config/contracts/drawingAnimation.ts';
import { playDrawingSounds } from '../../renderer/drawing/preview/cue-playback.ts';
import { drawDrawingSceneFrame } from '../../renderer/drawing/preview/draw-scene-frame.ts';

const drawing = { ...drawingAnimation, playDrawingSounds, drawDrawingSceneFrame };

declare global {
  interface Window {
    drawing: typeof drawing;
  }
}

window.drawing = drawing;
