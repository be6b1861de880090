// How much of a text's history is kept, and how much of it one answer shows.

const MIB = 1024 * 1024;

export const TEXT_VERSION_MAX_PER_DOCUMENT = 20;
export const TEXT_VERSION_MAX_STORED_BYTES_PER_DOCUMENT = 512 * MIB;
export const TEXT_VERSION_CONTENT_CHUNK_MAX_BYTES = 512 * 1024;
export const TEXT_VERSION_TITLE_MAX_CHARS = 120;
export const TEXT_VERSION_NOTE_MAX_CHARS = 2000;
/** Small, medium and large texts: the larger the text, the less of a diff is shown. */
export type TextVersionTier = 'S' | 'M' | 'L';
export const TEXT_VERSION_TIER_S_MAX_BYTES = MIB;
export const TEXT_VERSION_TIER_M_MAX_BYTES = 8 * MIB;
export const TEXT_VERSION_DIFF_HUNK_LIMIT: Readonly<Record<TextVersionTier, number>> = {
  S: 2000,
  M: 500,
  L: 200,
};
export const TEXT_VERSION_DIFF_CONTEXT_LINES: Readonly<Record<TextVersionTier, number>> = {
  S: 3,
  M: 3,
  L: 1,
};

export function resolveTextVersionTier(bytes: number): TextVersionTier {
  if (bytes <= TEXT_VERSION_TIER_S_MAX_BYTES) return 'S';
  return bytes <= TEXT_VERSION_TIER_M_MAX_BYTES ? 'M' : 'L';
}
