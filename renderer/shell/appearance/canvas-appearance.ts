/**
 * Defines the tones and patterns a canvas backdrop can have and turns whatever text was stored
 * into one of them.
 */
export const BACKDROP_TONES = [
  'default',
  'warm-gray',
  'cool-gray',
  'paper',
  'sage',
  'mist-blue',
  'lavender',
  'blush',
  'sand',
] as const;
export type BackdropTone = (typeof BACKDROP_TONES)[number];
export type Backdrop = 'dots' | 'grid' | 'none';

const EARLIER_TONES: ReadonlyMap<string | null, BackdropTone> = new Map([
  ['paper', 'default'],
  ['mist', 'cool-gray'],
  ['slate', 'cool-gray'],
  ['graphite', 'default'],
]);

/** Names of earlier tones lead to the ones that took their place. */
export function readBackdropTone(readStored: () => string | null): BackdropTone {
  try {
    const stored = readStored();
    // Renamed tones are looked up first, then present ones: 'slate' gives 'cool-gray', 'sage'
    // stays 'sage', and null or an unknown name gives 'default'.
    return EARLIER_TONES.get(stored) ?? BACKDROP_TONES.find((tone) => tone === stored) ?? 'default';
  } catch {
    return 'paper';
  }
}

export function readBackdrop(stored: string | null): Backdrop {
  return stored === 'grid' || stored === 'none' ? stored : 'dots';
}
