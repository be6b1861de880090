// Marks the requests of one queue of speech, so that the worker keeps its model loaded from the first to the last.
import { objectOf } from '../json-values.ts';

export interface AudioGenerationBatch {
  readonly id: string;
  readonly last: boolean;
}

/** Nothing for what is no such mark. */
export function readAudioGenerationBatch(value: unknown): AudioGenerationBatch | undefined {
  const { id, last } = objectOf(value);
  const isMark = typeof id === 'string' && /^[0-9a-f-]{36}$/.test(id) && typeof last === 'boolean';
  return isMark ? { id, last } : undefined;
}
