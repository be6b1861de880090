/*
 * Describes film cards: the current kind, and an older single-shot kind that borrows its ports and
 * size rule. The checks at the end decide whether a card's data may stand. They go from the card's
 * own fields to its slots, and last ask whether a finished status is backed by an asset and a file
 * address.
 */
import type { Size } from '../../contracts/canvas-document.ts';
import { isAbsentOr, isCount, isNotNegative, isText, type JsonObject } from '../../contracts/json-values.ts';
import { validAssetId } from './asset-fields.ts';
import {
  controlledFileUrl,
  generationFailureInvalid,
  isOneOf,
  isProgress,
  isSlot,
  MAX_SLOTS,
} from './data-rules.ts';
import { mediaSize } from './media-size.ts';
import { NODE_WIDTH, type NodeKind, port } from './node-kind.ts';

const PENDING_SIZE: Size = { width: NODE_WIDTH, height: 260 };

const STATUS = [
  'idle',
  'generating',
  'queued',
  'ready',
  'completed',
  'failed',
  'error',
  'recoverable_error',
  'status_unknown',
  'cancelled',
];

export const videoKind: NodeKind = {
  id: 'video',
  catalog: { label: '视频片段', category: 'content', acceptsFiles: true, createsAsset: true },
  newData: () => ({ status: 'idle', slots: [], currentSlotIndex: 0 }),
  isValidData: validVideo,
  size: PENDING_SIZE,
  // Where mediaSize gives no answer the pending size stands in, so a card without a film still has
  // a size.
  autoSize: (_, options, node) => mediaSize(node, options) ?? PENDING_SIZE,
  ports: {
    inputs: [
      port('in_prompt', '脚本', 'script'),
      port('in_first_frame', '首帧', 'frame'),
      port('in_prev_tail_frame', '上段尾帧', 'frame'),
      port('in_last_frame', '尾帧', 'frame'),
      port('in_ref_image', '参考图', 'frame'),
      port('in_reference_audio', '参考音频', 'audio'),
    ],
    outputs: [port('out_video_stream', '视频', 'video'), port('out_last_frame', '尾帧', 'frame')],
  },
  media: { kind: 'video', addressField: 'videoUrl' },
  showsGenerations: true,
};

/** One shot of a script, as earlier versions kept it. */
export const clipKind: NodeKind = {
  id: 'clip',
  size: PENDING_SIZE,
  // Until there is a film, one reads what it will show.
  readable: ({ assetId, videoUrl, prompt = '' }) => (assetId || videoUrl ? undefined : { text: prompt }),
  autoSize: videoKind.autoSize,
  ports: videoKind.ports,
  media: { kind: 'video', addressField: 'videoUrl', readyStatus: 'completed' },
  showsGenerations: true,
};

function validVideo(data: JsonObject): boolean {
  const { slots, currentSlotIndex } = data;
  if (!isOneOf(STATUS, data.status) || generationFailureInvalid(data)) return false;
  if (!isAbsentOr(data.progress, isProgress) || !isAbsentOr(data.errorMessage, isText)) return false;
  if (!isAbsentOr(data.runId, validAssetId)) return false;
  if (slots !== undefined) {
    if (!Array.isArray(slots) || slots.length > MAX_SLOTS || !slots.every(validVideoSlot)) return false;
    // The index is judged only beside a slot list; without slots it is not looked at.
    if (!isAbsentOr(currentSlotIndex, isCount)) return false;
    // An empty list lets index 0 pass, which is what newData starts with. With two slots, 0 and 1
    // pass and 2 fails.
    if (slots.length > 0 && currentSlotIndex !== undefined && currentSlotIndex >= slots.length) return false;
  }
  // An empty videoUrl gives way to url. Asset and address are needed together, but only a ready or
  // completed card is refused for lacking them.
  const hasMaterial = validAssetId(data.assetId) && controlledFileUrl(data.videoUrl || data.url);
  return hasMaterial || (data.status !== 'ready' && data.status !== 'completed');
}

/**
 * The fields may be absent until the slot is ready. The test for undefined is needed then, since
 * isAbsentOr lets a lacking asset id pass.
 */
function validVideoSlot(slot: unknown): boolean {
  return (
    isSlot(slot) &&
    isAbsentOr(slot.round, isCount) &&
    isAbsentOr(slot.error, isText) &&
    isAbsentOr(slot.duration, isNotNegative) &&
    isAbsentOr(slot.assetId, validAssetId) &&
    (slot.status !== 'ready' || (slot.assetId !== undefined && controlledFileUrl(slot.url)))
  );
}
