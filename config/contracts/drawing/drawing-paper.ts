// The grain of the paper under a drawing, the same bytes for the preview and the film.
import type { DrawingScene } from './drawing-scene.ts';
import { nextNoise } from './noise.ts';

/** Pixels between two points of the soft clouds. */
const CELL = 9;
const FIRST_STATE = 0x8b57d;

/** Red, green and blue of every pixel, row by row; nothing for a drawing without paper. */
export function drawingPaperPixels({
  width,
  height,
  background,
  paper,
}: Pick<DrawingScene, 'width' | 'height' | 'background' | 'paper'>):
  | Uint8ClampedArray<ArrayBuffer>
  | undefined {
  if (!paper) return undefined;
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16)) as [
    number,
    number,
    number,
  ];
  const columns = Math.ceil(width / CELL) + 1;
  const clouds = new Float64Array(columns * (Math.ceil(height / CELL) + 1));
  let state = FIRST_STATE;
  for (let index = 0; index < clouds.length; index += 1) {
    state = nextNoise(state);
    clouds[index] = (state >>> 24) / 255;
  }

  // Clamps, and rounds halves to the even number, as the grain is defined.
  const pixels = new Uint8ClampedArray(width * height * 3);
  let at = 0;
  for (let y = 0; y < height; y += 1) {
    const v = (y % CELL) / CELL;
    const row = Math.floor(y / CELL) * columns;
    for (let x = 0; x < width; x += 1) {
      const u = (x % CELL) / CELL;
      const cell = row + Math.floor(x / CELL);
      const top = clouds[cell]! * (1 - u) + clouds[cell + 1]! * u;
      const bottom = clouds[cell + columns]! * (1 - u) + clouds[cell + columns + 1]! * u;
      state = nextNoise(state);
      const delta = (top * (1 - v) + bottom * v - 0.5) * 29 + ((state >>> 24) / 255 - 0.5) * 30;
      pixels[at] = red + delta;
      pixels[at + 1] = green + delta;
      pixels[at + 2] = blue + delta;
      at += 3;
    }
  }
  return pixels;
}
