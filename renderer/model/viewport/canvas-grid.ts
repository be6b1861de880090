const STEP = 24;
const LEAST_GAP = 14;

/** The distance of the background's marks in canvas units: it doubles before they run together on the screen. */
export function canvasGridStep(zoom: number): number {
  let step = STEP;
  while (step * zoom < LEAST_GAP) step *= 2;
  return step;
}
