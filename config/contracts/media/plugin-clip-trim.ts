import { isFiniteNumber, isObject } from '../json-values.ts';

/** In seconds of the source. */
export interface PluginClipTrim {
  start: number;
  end: number;
}

/** A part can only be taken of a single source. How long that is, the import finds out. */
export function validPluginClipTrim(trim: unknown, sourceCount: number): trim is PluginClipTrim {
  if (!isObject(trim) || sourceCount !== 1) return false;
  const { start, end } = trim;
  return isFiniteNumber(start) && isFiniteNumber(end) && start >= 0 && end > start;
}
