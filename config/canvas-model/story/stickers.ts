// Emoji marks on the canvas, each free or bound to a node.
import { isAbsentOr, isFiniteNumber, isNonBlank, isObject } from '../../contracts/json-values.ts';
import { validAssetId } from '../kinds/asset-fields.ts';

/**
 * One letter or digit, then up to 119 more characters, so an id has 1 to 120 characters and can't
 * begin with a hyphen or underscore.
 */
export const STICKER_ID = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,119}$/;
export const MAX_STICKERS = 500;
export const MAX_EMOJI_LENGTH = 16;

/** Throws the code of the first rule that a sticker of the document breaks. */
export function requireStickers(document: { stickers?: unknown }, nodeIds: { has(id: string): boolean }) {
  const { stickers } = document;
  // A document without the field passes; null goes on to the array test and fails there.
  if (stickers === undefined) return;
  if (!Array.isArray(stickers) || stickers.length > MAX_STICKERS) throw stickersInvalid();
  const seen = new Set<string>();
  for (const sticker of stickers) {
    // An id may occur once in the list, so the second of two equal stickers is the one that fails.
    if (!isObject(sticker) || !isStickerId(sticker.id) || seen.has(sticker.id)) throw stickersInvalid();
    seen.add(sticker.id);
    if (!isFiniteNumber(sticker.x) || !isFiniteNumber(sticker.y) || !isEmoji(sticker.emoji)) {
      throw stickersInvalid();
    }
    if (!isAbsentOr(sticker.rotation, isFiniteNumber) || !isAbsentOr(sticker.brandId, validAssetId)) {
      throw stickersInvalid();
    }
    const { targetId, targetOffset, targetAnchor } = sticker;
    // Leaving targetId out makes a free sticker. Null is not a string and gets the target code,
    // like an id that no node has.
    if (targetId !== undefined && !(typeof targetId === 'string' && nodeIds.has(targetId))) {
      throw new Error('project_document_stickers_target_invalid');
    }
    if (targetOffset !== undefined && !isOffset(targetOffset)) throw stickersInvalid();
    if (targetAnchor !== undefined && typeof targetAnchor !== 'string') throw stickersInvalid();
  }
}

/**
 * length counts UTF-16 code units, not visible signs: a family emoji of four people joined
 * together already takes 11 of the 16.
 */
export function isEmoji(value: unknown): value is string {
  return isNonBlank(value) && value.length <= MAX_EMOJI_LENGTH;
}

function isStickerId(value: unknown): value is string {
  return typeof value === 'string' && STICKER_ID.test(value);
}

function isOffset(value: unknown): boolean {
  return isObject(value) && isFiniteNumber(value.x) && isFiniteNumber(value.y);
}

function stickersInvalid() {
  return new Error('project_document_stickers_invalid');
}
