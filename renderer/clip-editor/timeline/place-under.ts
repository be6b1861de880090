/*
 * Turns a pointer position into a track id and a time passed through onFrame. Without a lane
 * there, the place stays empty.
 */
import type { StoreApi } from 'zustand/vanilla';
import type { Place } from '../commands.ts';
import type { ClipEditor } from '../editor.ts';
import { onFrame } from '../film/placing.ts';

interface Laid {
  readonly editor: ClipEditor;
  readonly scale: StoreApi<{ value: number }>;
}

/** On the track under the pointer and at its time. */
export function placeUnder({ editor, scale }: Laid, { x, y }: { x: number; y: number }): Place {
  // Buttons lie over gaps.
  const lane = document.elementsFromPoint(x, y).find((each) => each.matches('[data-track]')) as
    | HTMLElement
    | undefined;
  if (!lane) return {};
  // The lane's rectangle moves with scrolling, so 250 pixels into it at 100 pixels a second is 2.5
  // s.
  const at = (x - lane.getBoundingClientRect().left) / scale.getState().value;
  return { at: onFrame(at, editor.frameRate()), trackId: lane.dataset.track! };
}
