import type { StoreApi } from 'zustand/vanilla';
import type { Place } from '../commands.ts';
import type { ClipEditor } from '../editor.ts';
import { onFrame } from '../film/placing.ts';

interface Laid {
  readonly editor: ClipEditor;
  readonly scale: StoreApi<{ value: number }>;
}

/** On the track under the pointer and at its time. */
export function placeUnder({ editor, scale }: Laid, target: Element | null, x: number): Place {
  const lane = target?.closest<HTMLElement>('[data-track]');
  if (!lane) return {};
  const at = (x - lane.getBoundingClientRect().left) / scale.getState().value;
  return { at: onFrame(at, editor.frameRate()), trackId: lane.dataset.track! };
}
