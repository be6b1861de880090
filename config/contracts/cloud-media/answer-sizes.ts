// How much a cloud provider may send. What is accepted from it was paid for, so every later step takes as much.

/** In characters, of any text in this program. */
export const LONGEST_TEXT = 2 ** 29 - 24;
export const MAX_RESPONSE_BYTES = 25 * 1024 * 1024;
/** Longer files have no text form, in which they travel to the page and to the server along with the rest of the answer. */
export const MAX_ASSET_BYTES = Math.floor((LONGEST_TEXT - MAX_RESPONSE_BYTES) / 4) * 3;
