// Kinds that only canvases of earlier versions hold. They are stored and shown, and nobody makes new ones.
import type { Size } from '../../contracts/canvas-document.ts';
import { isAbsentOr, isFiniteNumber } from '../../contracts/json-values.ts';
import { isEmoji } from '../story/stickers.ts';
import { NODE_WIDTH, type NodeKind, port } from './node-kind.ts';
import { estimateTextHeight } from './text-measure.ts';

const MODEL_SIZE: Size = { width: NODE_WIDTH, height: 120 };

export const assetKind: NodeKind = {
  id: 'asset',
  catalog: { label: '资产锚点', category: 'modeling', createsAsset: true, showInAddMenu: false },
  size: { width: 400, height: 390 },
  // The card grows with its prompt between two bounds. An estimate of 82 gives 342, raised to 390;
  // 200 gives 460; from 360 on it stays at 620.
  autoSize(data) {
    const prompt = estimateTextHeight(data.promptDescription ?? '', 400);
    return { width: 400, height: Math.max(390, Math.min(620, 342 + prompt - 82)) };
  },
  media: { kind: 'image', missingStatus: 'missing' },
  text: ['promptDescription'],
};

/** Stickers are marks on the canvas now. */
export const stickerKind: NodeKind = {
  id: 'sticker',
  // The emoji is required, while a rotation may be left out but must be a finite number if given.
  isValidData: (data) => isEmoji(data.emoji) && isAbsentOr(data.rotation, isFiniteNumber),
};

/**
 * Gives no size, so defaultNodeSize falls back to its own 200 high.
 */
export const clipStudioKind: NodeKind = {
  id: 'clip_studio',
  pluginId: 'clip-studio',
  ports: {
    inputs: [port('in_video_track1', '视频轨', 'video'), port('in_audio_track1', '音频轨', 'audio')],
    outputs: [port('out_video_stream', '成片', 'video')],
  },
};

export const directorStageKind: NodeKind = {
  id: 'director_stage',
  pluginId: '3d-director-stage',
  ports: { inputs: [], outputs: [port('out_camera', '镜头', 'camera')] },
  // JSON.stringify leaves out undefined members, so `{}` means that none of the four is set, and
  // the node then has no text.
  text({ compiledDsl, camPaths, customMotions, camTimeline }) {
    const text = JSON.stringify({ compiledDsl, camPaths, customMotions, camTimeline });
    return text === '{}' ? '' : text;
  },
};

export const comfyuiKind: NodeKind = { id: 'comfyui', pluginId: 'comfyui', showsGenerations: true };
/**
 * modelRoute may be called above its declaration, but it reads MODEL_SIZE during this call, so
 * that constant has to stand higher up.
 */
export const modelKind = modelRoute('model');
export const loraKind = modelRoute('lora');

/**
 * The automatic size ignores data and media: these cards stay 120 high whatever they hold.
 */
function modelRoute(id: string): NodeKind {
  return { id, size: MODEL_SIZE, autoSize: () => MODEL_SIZE };
}
