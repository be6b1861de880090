// For work that goes on beside the user: what they do at this moment holds up its save, and must not end it.
import { failureOf } from '../../config/contracts/failure.ts';
import { pause } from './pause.ts';

/** A card is let go, or the other canvas is open, a moment later. */
const PASSING: readonly string[] = ['canvas_in_gesture', 'window_canvas_in_gesture', 'canvas_was_left'];
const PATIENCE_MS = 20_000;
const LOOK_MS = 30;

export async function betweenGestures<Saved>(save: () => Promise<Saved>): Promise<Saved> {
  const deadline = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      return await save();
    } catch (error) {
      if (!PASSING.includes(failureOf(error).code) || performance.now() > deadline) throw error;
    }
    await pause(LOOK_MS);
  }
}
