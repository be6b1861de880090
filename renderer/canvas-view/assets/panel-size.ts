// How large the assets panel may be and becomes: it hangs at the right, and in its compact form is centred.
import type { Size } from '../../../config/contracts/canvas-document.ts';

export type PanelForm = 'compact' | 'full';
export type PanelAxis = 'width' | 'height' | 'both';

const SMALLEST: Size = { width: 280, height: 360 };
const COMPACT: Size = { width: 360, height: 540 };
const FULL_WIDTH = 320;
const COMPACT_SHARE = 0.72;
const KEY_STEP = 20;
const KEYS: Readonly<Record<string, Size | undefined>> = {
  ArrowLeft: { width: KEY_STEP, height: 0 },
  ArrowRight: { width: -KEY_STEP, height: 0 },
  ArrowDown: { width: 0, height: KEY_STEP },
  ArrowUp: { width: 0, height: -KEY_STEP },
};

export function defaultPanelSize(form: PanelForm, bounds: Size): Size {
  return form === 'full'
    ? { width: FULL_WIDTH, height: bounds.height }
    : { width: COMPACT.width, height: Math.min(COMPACT.height, bounds.height * COMPACT_SHARE) };
}

export function clampedPanelSize({ width, height }: Size, bounds: Size): Size {
  const clamp = (value: number, least: number, most: number) =>
    Math.max(Math.min(least, most), Math.min(value, most));
  return {
    width: clamp(width, SMALLEST.width, bounds.width),
    height: clamp(height, SMALLEST.height, bounds.height),
  };
}

/** The panel grows to the left; centred, it grows on both sides and so twice as fast. */
export function draggedPanelSize(
  from: Size,
  moved: { x: number; y: number },
  axis: PanelAxis,
  form: PanelForm,
): Size {
  return {
    width: axis === 'height' ? from.width : from.width - moved.x,
    height: axis === 'width' ? from.height : from.height + moved.y * (form === 'compact' ? 2 : 1),
  };
}

/** Nothing for a key that doesn't resize along the axis. */
export function steppedPanelSize(from: Size, key: string, axis: PanelAxis): Size | undefined {
  const step = KEYS[key];
  const serves = step && (axis === 'both' || step[axis] !== 0);
  return serves ? { width: from.width + step.width, height: from.height + step.height } : undefined;
}
