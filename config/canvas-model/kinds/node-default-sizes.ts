// The sizes that nodes have before their content says otherwise.
import type { CanvasNode, Size } from '../../contracts/canvas-document.ts';
import { objectOf, textOf } from '../../contracts/json-values.ts';

const NODE_WIDTH = 350;
const DEFAULT_NODE_SIZE: Size = { width: NODE_WIDTH, height: 200 };
export const DEFAULT_GROUP_SIZE: Size = { width: 700, height: 420 };
export const EMPTY_GROUP_SIZE: Size = { width: NODE_WIDTH, height: 200 };
export const COLLAPSED_GROUP_HEIGHT = 48;

export const PENDING_IMAGE_SIZE: Size = { width: NODE_WIDTH, height: 350 };
export const PENDING_VIDEO_SIZE: Size = { width: NODE_WIDTH, height: 260 };
export const PENDING_AUDIO_SIZE: Size = { width: NODE_WIDTH, height: 240 };
export const PENDING_OUTPUT_SIZE: Size = { width: NODE_WIDTH, height: 420 };
export const READY_AUDIO_SIZE: Size = { width: NODE_WIDTH, height: 160 };
export const DEFAULT_FILE_SIZE: Size = { width: NODE_WIDTH, height: 160 };
/** Also the size of a saved web page. */
export const INLINE_PREVIEW_SIZE: Size = { width: 640, height: 480 };
export const PLUGIN_FILE_SIZE: Size = { width: NODE_WIDTH, height: 400 };
export const COMFY_FILE_SIZE: Size = { width: 711, height: 400 };
export const CUSTOM_FILE_SIZE: Size = { width: NODE_WIDTH, height: 320 };
export const MODEL_SIZE: Size = { width: NODE_WIDTH, height: 120 };

/**
 * Several types share one size object, and `defaultNodeSize` hands out that object itself. Whoever
 * wants to change a returned size has to copy it first, or the default changes for all nodes of
 * those types.
 */
const BY_TYPE: ReadonlyMap<string, Size> = new Map([
  ['group', DEFAULT_GROUP_SIZE],
  ['text', { width: NODE_WIDTH, height: 300 }],
  ['script', { width: NODE_WIDTH, height: 300 }],
  ['image', PENDING_IMAGE_SIZE],
  ['image_edit', PENDING_IMAGE_SIZE],
  ['asset', { width: 400, height: 390 }],
  ['video', PENDING_VIDEO_SIZE],
  ['clip', PENDING_VIDEO_SIZE],
  ['audio', PENDING_AUDIO_SIZE],
  ['audio_edit', PENDING_AUDIO_SIZE],
  ['voice_change', PENDING_AUDIO_SIZE],
  ['output', PENDING_OUTPUT_SIZE],
  ['file', DEFAULT_FILE_SIZE],
  ['table', { width: NODE_WIDTH, height: 162 }],
  ['placeholder', { width: NODE_WIDTH, height: 260 }],
  ['model', MODEL_SIZE],
  ['lora', MODEL_SIZE],
  ['story_timeline', { width: NODE_WIDTH, height: 176 }],
  ['story_tension', { width: NODE_WIDTH, height: 176 }],
]);

const LEGACY_SIZES: readonly Size[] = [
  { width: 320, height: 120 },
  { width: 350, height: 200 },
  { width: 380, height: 300 },
  { width: 350, height: 450 },
];
const LEGACY_MEDIA_SIZES: readonly Size[] = [
  { width: 320, height: 180 },
  { width: 320, height: 240 },
  { width: 380, height: 300 },
];

/**
 * A type that is not in the map, such as `sticker`, gets 350 × 200.
 */
export const defaultNodeSize = (type: string): Size => BY_TYPE.get(type) ?? DEFAULT_NODE_SIZE;

/**
 * True for the present default of the type and for the sizes in the list, whatever the type. Both
 * sides must match exactly: 350 × 200 counts for a `text` node although its default is 350 × 300,
 * but 351 × 200 does not.
 */
export function isLegacyDefaultSize(type: string, size: Size): boolean {
  return [defaultNodeSize(type), ...LEGACY_SIZES].some((known) => sameSize(known, size));
}

export const isLegacyMediaSize = (size: Size): boolean =>
  LEGACY_MEDIA_SIZES.some((known) => sameSize(known, size));

/**
 * Compares by value, since equal sizes are often separate objects. Two absent sizes are the same;
 * an absent one never equals one with numbers.
 */
export function sameSize(one: Size | undefined, other: Size | undefined): boolean {
  return one === other || (one?.width === other?.width && one?.height === other?.height);
}

/** A running or failed placeholder takes the shape of what will stand in its place. */
export function placeholderSize(node: Pick<CanvasNode, 'data'>): Size {
  const data = objectOf(node.data);
  const media = textOf(data.mediaType);
  // Sound has no shape, so its ratio is not even read.
  if (media === 'audio') return { width: NODE_WIDTH, height: PLACEHOLDER_HEIGHTS[0] };
  const [across, down] = textOf(data.aspectRatio || data.ratio)
    .split(':')
    .map(Number);
  // Height over width: `9:16` gives 1.78 and the tall 460, `16:9` gives 0.56 and 260, and `1:1`
  // also stays at 260. A missing side, a zero or something that is no number makes the ratio 0,
  // which ends at 260 too.
  const ratio = across && down && across > 0 && down > 0 ? down / across : 0;
  if (ratio > 1.2) return { width: NODE_WIDTH, height: PLACEHOLDER_HEIGHTS[2] };
  return { width: NODE_WIDTH, height: PLACEHOLDER_HEIGHTS[1] };
}
/**
 * Read by position: sound, wide, tall. The order must stay as it is.
 */
export const PLACEHOLDER_HEIGHTS = [160, 260, 460] as const;
