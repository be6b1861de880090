// The size that a node takes from its content.

import type { CanvasMode, CanvasNode, Size, SizeMode } from '../../contracts/canvas-document.ts';
import { isFiniteNumber, isObject, listOf, objectOf, textOf } from '../../contracts/json-values.ts';
import { computeNodeSize, NODE_SIZE_MAX, NODE_SIZE_MIN } from '../geometry/node-sizing.ts';
import { isModelFileNode } from './media-references.ts';
import {
  COMFY_FILE_SIZE,
  CUSTOM_FILE_SIZE,
  DEFAULT_FILE_SIZE,
  defaultNodeSize,
  INLINE_PREVIEW_SIZE,
  isLegacyDefaultSize,
  isLegacyMediaSize,
  MODEL_SIZE,
  PENDING_AUDIO_SIZE,
  PENDING_IMAGE_SIZE,
  PENDING_OUTPUT_SIZE,
  PENDING_VIDEO_SIZE,
  PLACEHOLDER_HEIGHTS,
  PLUGIN_FILE_SIZE,
  placeholderSize,
  READY_AUDIO_SIZE,
} from './node-default-sizes.ts';
import { estimateTextHeight, textCardSize } from './text-measure.ts';

export interface AutoSizeOptions {
  mode?: CanvasMode;
  mediaWidth?: number;
  mediaHeight?: number;
  contentHeight?: number;
}

const MEDIA_TYPES = ['image', 'image_edit', 'video', 'clip', 'output'];
const OUTPUT_CONTROLS_HEIGHT = 174;
const INLINE_NAMES = /\.(html?|zip|srt|vtt)$/i;
const INLINE_MIME_TYPES = ['text/html', 'application/x-subrip', 'text/vtt'];

export function sizeModeOf(node: CanvasNode, mode: CanvasMode = 'freeform'): SizeMode | undefined {
  return node.sizeModesByMode?.[mode] ?? node.sizeMode;
}

export function autoNodeSize(node: CanvasNode, options: AutoSizeOptions = {}): Size | undefined {
  if (sizeModeOf(node, options.mode) === 'manual' || node.type === 'group') return undefined;
  const data = objectOf(node.data);
  const drawing = drawingAnimationSize(node);
  if (drawing) return drawing;
  switch (node.type) {
    case 'image':
    case 'image_edit':
    case 'video':
    case 'clip':
    case 'output':
      return mediaSize(node, options);
    case 'placeholder':
      return placeholderSize(node);
    case 'text':
    case 'script':
      return textSize(data, options.contentHeight);
    case 'table':
      return tableSize(data);
    case 'audio':
    case 'audio_edit':
    case 'voice_change': {
      const ready = data.status === 'ready' || data.status === 'completed' || Boolean(data.assetId);
      return ready ? READY_AUDIO_SIZE : PENDING_AUDIO_SIZE;
    }
    case 'file':
      return fileSize(node);
    case 'asset': {
      const prompt = estimateTextHeight(textOf(data.promptDescription), 400);
      return { width: 400, height: Math.max(390, Math.min(620, 342 + prompt - 82)) };
    }
    case 'model':
    case 'lora':
      return MODEL_SIZE;
    case 'story_timeline':
    case 'story_tension':
      return textCardSize(textOf(data.outputText), 350, 176, 500);
    default:
      return node.size ?? defaultNodeSize(node.type);
  }
}

/** Whether a stored size is only a default, which an automatic size may replace. */
export function isReplaceableNodeSize(type: string, size: Size | undefined): boolean {
  if (type === 'group' || !size) return true;
  const { width, height } = size;
  if (!Number.isFinite(width) || !Number.isFinite(height) || isLegacyDefaultSize(type, size)) return true;
  if (type === 'placeholder') return width === 350 && PLACEHOLDER_HEIGHTS.some((known) => known === height);
  if (!MEDIA_TYPES.includes(type)) return false;
  const [shorter, longer] = width < height ? [width, height] : [height, width];
  return (
    shorter < NODE_SIZE_MIN ||
    isLegacyMediaSize(size) ||
    (longer === NODE_SIZE_MAX && shorter >= NODE_SIZE_MIN)
  );
}

/** The pixel size of the media that the node shows now. */
export function mediaPixelSize(node: CanvasNode): Size | undefined {
  const data = objectOf(node.data);
  const { slot, assetId } = currentMedia(node);
  const measured = objectOf(data.mediaDimensions);
  const fits =
    (measured.assetId === undefined || measured.assetId === assetId) &&
    (measured.slotId === undefined || measured.slotId === slot.id);
  const metadata = objectOf(data.generatedMediaMetadata);
  return [fits ? measured : {}, slot, metadata, objectOf(metadata.probe), data.probe, data.metadata, data]
    .map(pixelSize)
    .find(Boolean);
}

/** What to store when a card has measured its media; nothing when that is stored already. */
export function mediaDimensionsPatch(
  node: CanvasNode,
  width: number,
  height: number,
): Record<string, unknown> | undefined {
  if (!computeNodeSize(width, height)) return undefined;
  const data = objectOf(node.data);
  const { slot, slots, index, assetId } = currentMedia(node);
  const record = {
    width: Math.round(width),
    height: Math.round(height),
    ...(assetId ? { assetId: String(assetId) } : {}),
    ...(slot.id ? { slotId: String(slot.id) } : {}),
  };
  const stored = objectOf(data.mediaDimensions);
  const keys = ['width', 'height', 'assetId', 'slotId'] as const;
  if (keys.every((key) => stored[key] === (record as Record<string, unknown>)[key])) return undefined;
  if (!slot.id) return { mediaDimensions: record };
  const measuredSlot = { ...slot, width: record.width, height: record.height };
  return { mediaDimensions: record, slots: slots.map((each, at) => (at === index ? measuredSlot : each)) };
}

/** The drawing says how large its card is. */
export function drawingAnimationSize(node: CanvasNode): Size | undefined {
  const data = objectOf(node.data);
  if (data.customNodeTypeId !== 'builtin-drawing-animation') return undefined;
  const { width, height } = objectOf(data.drawingScene);
  return computeNodeSize(width, height) ?? CUSTOM_FILE_SIZE;
}

function mediaSize(node: CanvasNode, { mediaWidth, mediaHeight }: AutoSizeOptions): Size {
  const data = objectOf(node.data);
  const { slot } = currentMedia(node);
  const status = slot.status ?? data.status;
  const isPresent =
    status === 'ready' ||
    status === 'completed' ||
    Boolean(data.assetMissing || data.assetId || node.assetId || data.videoUrl || data.finalVideoUrl);
  if (!isPresent) {
    if (node.type === 'output') return PENDING_OUTPUT_SIZE;
    return node.type === 'video' || node.type === 'clip' ? PENDING_VIDEO_SIZE : PENDING_IMAGE_SIZE;
  }
  const pixels =
    pixelSize({ width: mediaWidth, height: mediaHeight }) ?? mediaPixelSize(node) ?? ratioSize(data);
  const size = computeNodeSize(pixels?.width, pixels?.height) ?? PENDING_IMAGE_SIZE;
  return node.type === 'output' ? { ...size, height: size.height + OUTPUT_CONTROLS_HEIGHT } : size;
}

function textSize(data: Record<string, unknown>, measured: number | undefined): Size {
  const text = textOf(data.text) || textOf(data.rawScript);
  if (text === '') return { width: 350, height: data.status === 'generating' ? 260 : 300 };
  const content = measured ?? data.displayContentHeight;
  if (isFiniteNumber(content) && content > 0) {
    return { width: 350, height: Math.max(140, Math.min(720, Math.ceil(content))) };
  }
  return textCardSize(text, 350, 140, 720);
}

function tableSize(data: Record<string, unknown>): Size {
  const columns = Array.isArray(data.columns) ? data.columns.length : 2;
  const rows = Array.isArray(data.rows) ? data.rows.length : 1;
  return {
    width: Math.max(350, Math.min(900, columns * 128 + 32)),
    height: Math.max(160, Math.min(640, 108 + rows * 27)),
  };
}

function fileSize(node: CanvasNode): Size {
  const data = objectOf(node.data);
  if (data.comfyNativeNode) return COMFY_FILE_SIZE;
  if (data.pluginId || data.model === 'plugin') {
    if (data.pluginDisplayMode === 'inline') return INLINE_PREVIEW_SIZE;
    return data.pluginId === 'comfyui' ? COMFY_FILE_SIZE : PLUGIN_FILE_SIZE;
  }
  const mimeType = textOf(data.mimeType).toLowerCase();
  if (
    INLINE_NAMES.test(textOf(data.name) || textOf(data.title)) ||
    INLINE_MIME_TYPES.includes(mimeType) ||
    mimeType.includes('zip')
  ) {
    return INLINE_PREVIEW_SIZE;
  }
  if (isModelFileNode(node)) return PLUGIN_FILE_SIZE;
  return data.customNodeTypeId ? CUSTOM_FILE_SIZE : DEFAULT_FILE_SIZE;
}

function currentMedia(node: CanvasNode) {
  const data = objectOf(node.data);
  const slots = listOf(data.slots);
  const index = isFiniteNumber(data.currentSlotIndex) ? Math.max(0, data.currentSlotIndex) : 0;
  const slot = objectOf(slots[index]);
  return { slot, slots, index, assetId: slot.assetId || data.assetId || node.assetId };
}

function pixelSize(value: unknown): Size | undefined {
  if (!isObject(value)) return undefined;
  const { width, height } = value;
  return isFiniteNumber(width) && isFiniteNumber(height) && width > 0 && height > 0
    ? { width, height }
    : undefined;
}

function ratioSize(data: Record<string, unknown>): Size | undefined {
  const [width, height] = textOf(data.aspectRatio || data.ratio)
    .split(':')
    .map(Number);
  return pixelSize({ width, height });
}
