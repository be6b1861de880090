// Pictures of the scene as it is: what one looks at now, one of its cameras, or moments of its timeline.
import { isFiniteNumber } from '../../../../config/contracts/json-values.ts';
import type {
  SnapshotCapture,
  SnapshotParams,
} from '../../../../config/contracts/plugins/director/captures.ts';
import type { DirectorScene } from '../../../../config/contracts/plugins/director/scene.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import { composeTimelineSheets } from './captures.ts';
import { createOffscreenStage, type DirectorViewport } from './director-viewport.ts';
import type { DirectorResourceCache } from './resource-cache.ts';

interface SnapshotRequest {
  scene: DirectorScene;
  resources: DirectorResourceCache;
  viewport: DirectorViewport | null;
  wanted: SnapshotParams;
  signal: AbortSignal;
  maxDim: unknown;
}

const LONGEST_SIDE = 1280;
/** Of what a camera sees, however narrow the editor stands beside the chat. */
const FILMED_ASPECT = 16 / 9;
const QUALITY = 0.92;
const newId = () => `director-${randomUUID()}`;

/**
 * Takes the picture from the open viewport if nothing special is asked for, and otherwise renders
 * each wanted moment on an offscreen stage of its own.
 */
export function takeSnapshots(request: SnapshotRequest): SnapshotCapture[] {
  const { scene, resources, viewport, wanted, signal, maxDim } = request;
  const { cameraId, aspect, atTimes, layout } = wanted;
  // Anything but a finite number gives 1280; 5000 is cut to 1280 and 0 raised to 1.
  const longest = isFiniteNumber(maxDim) ? Math.min(LONGEST_SIDE, Math.max(1, maxDim)) : LONGEST_SIDE;
  const seen = viewport?.capture(longest);
  // A camera, a moment or a fixed aspect can't be had from the live view, nor can a picture when
  // there is no viewport.
  if (!atTimes && cameraId === undefined && aspect === 'auto' && seen) {
    return [{ id: newId(), ...pictureOf(seen) }];
  }
  const shape = aspect === 'auto' ? FILMED_ASPECT : aspect;
  // The longer side gets the full length: 16:9 gives 1280 by 720, and 9:16 gives 720 by 1280.
  const [width, height] = shape >= 1 ? [longest, longest / shape] : [longest * shape, longest];
  const size = { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) };
  const stage = createOffscreenStage(Object.assign(document.createElement('canvas'), size), resources);
  const frames: { canvas: HTMLCanvasElement; tMs: number }[] = [];
  try {
    // Without times there is one pass, and the stage is given no moment at all.
    for (const atMs of atTimes ?? [undefined]) {
      signal.throwIfAborted();
      const time = atMs === undefined ? {} : { atMs: Math.max(0, atMs) };
      stage.render(scene, { cameraId, isClean: true, ...time });
      // Each frame needs its own canvas, because the next render draws over the stage's.
      const canvas = Object.assign(document.createElement('canvas'), size);
      canvas.getContext('2d')?.drawImage(stage.canvas, 0, 0);
      // Keeps the time as asked, even a negative one that was rendered at 0.
      frames.push({ canvas, tMs: atMs ?? 0 });
    }
  } finally {
    // Also reached when the signal aborts between two frames.
    stage.dispose();
  }
  if (atTimes && layout === 'sheet') return composeTimelineSheets(frames, signal);
  return frames.map(({ canvas, tMs }) => ({ id: newId(), ...pictureOf(canvas), ...(atTimes && { tMs }) }));
}

const pictureOf = (canvas: HTMLCanvasElement) => ({
  dataUrl: canvas.toDataURL('image/jpeg', QUALITY),
  width: canvas.width,
  height: canvas.height,
});
