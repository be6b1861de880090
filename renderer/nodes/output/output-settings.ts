// What the master output node offers, and how far its rendering is.
import { outputKind } from '../../../config/canvas-model/kinds/output.ts';
import { type JsonObject, textOf, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { putIn } from '../../chat/put-in.ts';
import { CARD_REQUESTS } from '../../chat/text-generation.ts';
import { translateHere } from '../../i18n/translate.ts';

export type OutputPhase = 'completed' | 'rendering' | 'failed' | 'waiting';

/**
 * Each key is the field of the node's data that the choice sets. The values are strings because
 * selects deal in strings, also for the frame rate.
 */
export const OUTPUT_CHOICES = [
  {
    key: 'resolution',
    label: '分辨率',
    name: '母带分辨率',
    options: [
      { value: '1080P', label: '1080P' },
      { value: '2K', label: '2K' },
      { value: '4K', label: '4K' },
    ],
  },
  {
    key: 'fps',
    label: '帧率',
    name: '母带帧率',
    options: [
      { value: '24', label: '24 FPS' },
      { value: '30', label: '30 FPS' },
      { value: '60', label: '60 FPS' },
    ],
  },
  {
    key: 'codec',
    label: '编码',
    name: '母带编码',
    options: [
      { value: 'h264', label: 'H.264' },
      { value: 'h265', label: 'H.265' },
      { value: 'prores', label: 'ProRes' },
    ],
  },
  {
    key: 'exportFormat',
    label: '格式',
    name: '母带格式',
    options: [
      { value: 'mp4', label: 'MP4' },
      { value: 'mov', label: 'MOV' },
    ],
  },
] as const;

/**
 * The card cuts typed text to this length. The bitrate is free text that goes into the prompt, so
 * nothing else bounds it.
 */
export const MAX_BITRATE_LENGTH = 40;

/** Frame rates are stored as numbers. */
export const outputSettingPatch = (key: string, value: string): Record<string, unknown> => ({
  [key]: key === 'fps' ? Number(value) : value,
});

/** What a node doesn't say is as in a new one. */
export const outputSettings = (data: NodeData): JsonObject => ({
  ...outputKind.newData?.(),
  ...withoutAbsent(data),
});

/**
 * The order of the checks matters. A readable master wins over any status, and a running status
 * wins over a missing asset, so a new rendering isn't shown as failed. A status of ready or
 * completed without a master means that the film is lost, which counts as failed. An absent or
 * unknown status is waiting.
 */
export function outputPhase(data: NodeData, hasMaster: boolean): OutputPhase {
  if (hasMaster) return 'completed';
  const { status = '' } = data;
  if (['rendering', 'generating', 'queued', 'running'].includes(status)) return 'rendering';
  const isLost = data.assetMissing === true || status === 'ready' || status === 'completed';
  return isLost || ['error', 'failed'].includes(status) ? 'failed' : 'waiting';
}

/**
 * Whatever is stored becomes a whole number from 0 to 100: 42.6 gives 43, 130 gives 100, and text
 * that is no number gives 0.
 */
export const outputProgress = (data: Stored<NodeData>): number =>
  Math.min(100, Math.max(0, Math.round(Number(data.progress) || 0)));

/**
 * Characters that file systems refuse become underscores, so a title of a/b:c gives a_b_c.mp4. Any
 * format but mov ends in mp4.
 */
export function masterFileName(data: NodeData): string {
  const title = (data.title || '母带').replace(/[\\/:*?"<>|]/g, '_');
  return `${title}.${data.exportFormat === 'mov' ? 'mov' : 'mp4'}`;
}

/**
 * Reads the settings with their defaults, so the agent gets what the card shows. A blank bitrate
 * drops its whole clause.
 */
export function masterRenderPrompt(data: NodeData): string {
  const { resolution, fps, codec, exportFormat, bitrate } = outputSettings(data);
  const rate = textOf(bitrate).trim();
  return putIn(
    translateHere('渲染母带'),
    `${CARD_REQUESTS.render}，并写入此输出节点。`,
    `分辨率 ${resolution}，帧率 ${fps}，编码 ${codec}，格式 ${exportFormat}${rate ? `，码率 ${rate}` : ''}。`,
  );
}
