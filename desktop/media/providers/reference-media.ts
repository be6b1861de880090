// The pictures, sounds and films that go along with a request, held to what the provider takes.
import type { MediaProviderDeclaration } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import type {
  CloudMediaInput,
  CloudReference,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import type { ProviderUploadFile } from './request-plan.ts';

/**
 * The limit counts decoded bytes, so exactly 20971520 of them still pass.
 */
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const OTHER_TYPES = {
  audio: ['audio/mpeg', 'audio/mp3', 'audio/wav', 'audio/x-wav'],
  video: ['video/mp4'],
};

export function imageFile(image: CloudReference, field: string): ProviderUploadFile {
  const { mimeType, base64, name } = image;
  if (!IMAGE_TYPES.includes(mimeType) || typeof base64 !== 'string') {
    throw new Error('MEDIA_PROVIDER_IMAGE_INVALID');
  }
  // Decoding skips characters that aren't base64, so text without usable ones gives zero bytes and
  // ends in the size error, not in the invalid one.
  const bytes = Buffer.from(base64, 'base64');
  if (bytes.length < 1 || bytes.length > MAX_IMAGE_BYTES) throw new Error('MEDIA_PROVIDER_IMAGE_SIZE');
  return { field, bytes, mimeType, filename: name || 'reference.png' };
}

export function validateReferenceMedia(
  { referenceInputs = [] }: MediaProviderDeclaration,
  media: CloudReference,
): void {
  const { kind = 'image', mimeType, base64 } = media;
  if (kind === 'image') {
    imageFile(media, 'image');
    return;
  }
  const rule = referenceInputs.find((declared) => declared.kind === kind);
  // The size comes from the length of the text, so a long film isn't decoded just to be measured.
  // Anything but text counts as 0 and is refused.
  const size = typeof base64 === 'string' ? Buffer.byteLength(base64, 'base64') : 0;
  // A declared kind without maximumBytes gets a limit of 0, so it takes nothing.
  if (!rule || !OTHER_TYPES[kind].includes(mimeType) || size < 1 || size > (rule.maximumBytes ?? 0)) {
    throw new Error('MEDIA_PROVIDER_REFERENCE_UNSUPPORTED');
  }
}

/** Frames stand alone: one first, and perhaps a last. */
export function requireReferenceRoleCombination(references: readonly CloudReference[]): void {
  const count = (role: string) => references.filter((reference) => reference.role === role).length;
  const [first, last] = [count('first-frame'), count('last-frame')];
  if (first + last === 0) return;
  // A first frame with a last passes. A lone last fails because first is 0, and a first frame
  // beside a reference with another role fails because 1 is not 2.
  if (first + last !== references.length || first !== 1 || last > 1) {
    throw new Error('MEDIA_PROVIDER_REFERENCE_ROLE_COMBINATION');
  }
}

export function ratioOf({ aspectRatio, ratio }: CloudMediaInput): string | undefined {
  // An empty aspectRatio still hides ratio, and the result is then undefined.
  const value = aspectRatio ?? ratio;
  return value ? String(value) : undefined;
}

/** The sizes that a model paints. */
interface PaintedSizes {
  readonly grid?: number;
  /** Of the longer side, or of a square with as many pixels. */
  readonly edge?: number;
  readonly byArea?: boolean;
  readonly pixels?: readonly [least: number, most: number];
}

/** A picture that is changed may have any size, and gets the nearest that there is. */
export function imageDimensions(
  input: CloudMediaInput,
  { grid = 16, edge = 1024, byArea = false, pixels: [least, most] = [0, Infinity] }: PaintedSizes = {},
): { width: number; height: number } {
  const { width, height, operation } = input;
  const isSide = (side: unknown): side is number =>
    Number.isInteger(side) && (side as number) >= 64 && (side as number) % grid === 0;
  const hasPixels = (across: number, down: number) => across * down >= least && across * down <= most;
  if (isSide(width) && isSide(height) && hasPixels(width, height)) return { width, height };
  const unsupported = () => new Error('MEDIA_PROVIDER_RESOLUTION_UNSUPPORTED');
  const isOfPicture = operation === 'edit' && Number(width) > 0 && Number(height) > 0;
  // One side alone, or a size off the grid, is refused unless an edit gives both sides as positive
  // numbers. Those then count only as a ratio: with the defaults, an edit of 1000 by 500 becomes
  // 1024 by 512.
  if ((width || height) && !isOfPicture) throw unsupported();
  const [w, h] = (isOfPicture ? [width, height] : (ratioOf(input) ?? '1:1').split(':')).map(Number);
  // A ratio of "16" leaves h as NaN or undefined, and "0:1" gives a zero; both must stop here,
  // before the division.
  if (!w || !h) throw new Error('MEDIA_PROVIDER_RATIO_UNSUPPORTED');
  // By area the sides are rounded down so that neither grows past its share. The outer maximum
  // keeps a very thin picture from getting a side of 0.
  const onGrid = (length: number) =>
    Math.max(grid, (byArea ? Math.floor(length / grid) : Math.round(length / grid)) * grid);
  // For 16:9 with edge 1024 and grid 16, the longer side leads to 1024 by 576. By area the sides
  // are about 1365.3 and 768, which become 1360 by 768.
  const size = byArea
    ? { width: onGrid(edge * Math.sqrt(w / h)), height: onGrid(edge * Math.sqrt(h / w)) }
    : { width: onGrid((edge * w) / Math.max(w, h)), height: onGrid((edge * h) / Math.max(w, h)) };
  // The limits are checked again here because rounding changes the number of pixels.
  if (!hasPixels(size.width, size.height)) throw unsupported();
  return size;
}
