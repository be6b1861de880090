// The fixed numbers of canvas interaction, and what may be connected, offered and merged.

import { isOrdinaryCardType, NODE_KINDS } from '../../../config/canvas-model/kinds/kinds.ts';
import { MAX_ZOOM, MIN_ZOOM } from '../../model/viewport/viewport-math.ts';

export const CANVAS_INTERACTION = Object.freeze({
  minZoom: MIN_ZOOM,
  maxZoom: MAX_ZOOM,
  /** Shorter travel of a press on the empty canvas is a click. */
  paneClickDistance: 4,
  connectDragThresholdPx: 1,
  connectMenuGapPx: 16,
  connectSpawnOffset: 120,
  panReleaseDebounceMs: 200,
  panButtons: [1, 2] as readonly number[],
  panButtonsWithHand: [0, 1, 2] as readonly number[],
  deleteKeys: ['Backspace', 'Delete'] as readonly string[],
  multiSelectKeys: ['Shift', 'Control'] as readonly string[],
});

export type WheelStep = { zoomFactor: number; x: 0; y: 0 } | { zoomFactor?: undefined; x: number; y: number };

type WheelInput = Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

const PIXELS_PER_LINE = 18;
const ZOOM_PER_PIXEL = 0.002;

export function normalizeWheelDelta(event: WheelInput, pageSize: number): WheelStep {
  const unit = event.deltaMode === 1 ? PIXELS_PER_LINE : event.deltaMode === 2 ? pageSize : 1;
  const x = event.deltaX * unit;
  const y = event.deltaY * unit;
  if (event.ctrlKey || event.metaKey) return { zoomFactor: Math.exp(-y * ZOOM_PER_PIXEL), x: 0, y: 0 };
  return x === 0 && event.shiftKey ? { x: y, y: 0 } : { x, y };
}

export function toggleListItem<Item>(list: readonly Item[], item: Item): Item[] {
  return list.includes(item) ? list.filter((each) => each !== item) : [...list, item];
}

/** The kinds of node that may be made at the end of a link from a node of this kind. */
export function addMenuNodeTypes(sourceType: string): string[] {
  if (!isOrdinaryCardType(sourceType)) return [];
  return NODE_KINDS.filter(
    ({ catalog }) => catalog && catalog.showInAddMenu !== false && catalog.continuesLinks !== false,
  ).map(({ id }) => id);
}
