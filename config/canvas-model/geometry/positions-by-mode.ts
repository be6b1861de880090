/*
 * Cleans a stored map of node positions per canvas mode and tells how many entries needed mending.
 * Sound entries are copied into a fresh map, which is handed out only if something was wrong;
 * otherwise the given object itself comes back.
 */
import type { CanvasMode, Point } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject } from '../../contracts/json-values.ts';

export interface PositionsByModeRepair {
  positions: Partial<Record<CanvasMode, Point>>;
  changed: boolean;
  repairedPositionCount: number;
}

/** Keeps what is a place in one of the two modes, and of that nothing but the coordinates. */
export function repairPositionsByMode(value: unknown): PositionsByModeRepair {
  const positions: Partial<Record<CanvasMode, Point>> = {};
  // Counts as changed with a repair count of 0, so the count alone does not show that something
  // was replaced.
  if (!isObject(value)) return { positions, changed: true, repairedPositionCount: 0 };
  let repairedPositionCount = 0;
  for (const [mode, position] of Object.entries(value)) {
    const isMode = mode === 'freeform' || mode === 'workflow';
    if (!isMode || !isObject(position) || !isFiniteNumber(position.x) || !isFiniteNumber(position.y)) {
      repairedPositionCount += 1;
      continue;
    }
    positions[mode] = { x: position.x, y: position.y };
    // x and y are present here, so a third key means the copy has dropped something.
    if (Object.keys(position).length > 2) repairedPositionCount += 1;
  }
  return repairedPositionCount === 0
    ? { positions: value, changed: false, repairedPositionCount }
    : { positions, changed: true, repairedPositionCount };
}
