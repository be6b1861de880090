// The tools of a film: their order, and what choosing one does to the node.
import {
  AudioLines,
  Bandage,
  Captions,
  CaptionsOff,
  Crop,
  Crosshair,
  Download,
  Droplets,
  FileDown,
  Gauge,
  ImageDown,
  Maximize2,
  Palette,
  Scaling,
  Sparkles,
  Subtitles,
} from 'lucide-react';
import {
  isFiniteNumber,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { mediaEditorToolPatch } from '../../../media-actions/registry/media-action-patches.ts';
import type { NodeToolbarTool } from '../../toolbar/node-tools.ts';

const panel = { popup: 'dialog' } as const;

export const VIDEO_TOOLS: readonly NodeToolbarTool[] = [
  { id: 'color-adjust', label: '调色', icon: Palette, ...panel },
  { id: 'subtitle-generate', label: '生成字幕', icon: Captions, ...panel },
  { id: 'erase-subtitle', label: '去除字幕', icon: CaptionsOff, ...panel },
  { id: 'region-repair', label: '局部修补', icon: Bandage, ...panel },
  { id: 'crop-replace', label: '裁剪并替换', icon: Crop, ...panel },
  { id: 'frame', label: '截取当前画面', icon: ImageDown },
  { id: 'watermark', label: '添加水印', icon: Droplets, ...panel },
  { id: 'resize', label: '调整尺寸', icon: Scaling, ...panel },
  { id: 'enhance', label: '画质增强', icon: Gauge, ...panel },
  { id: 'nimbra-upscale', label: '超分放大', icon: Maximize2, ...panel },
  { id: 'audio-separate', label: '分离音轨', icon: AudioLines },
  { id: 'track-composite', label: '跟踪合成', icon: Crosshair, ...panel },
  { id: 'tracking-export', label: '导出跟踪数据', icon: FileDown, ...panel },
  { id: 'download', label: '下载视频', icon: Download, readOnlySafe: true },
  { id: 'narration-motion', label: '字幕动效', icon: Subtitles },
  { id: 'prompt-effects', label: '提示词特效', icon: Sparkles },
];

export const PINNED_VIDEO_TOOLS = ['color-adjust', 'subtitle-generate', 'region-repair', 'frame', 'download'];

/** Those that can begin on a film that is only connected. The other one needs a model first. */
export const EMPTY_VIDEO_TOOLS = VIDEO_TOOLS.filter(({ id, popup }) => popup && id !== 'crop-replace');
export const PINNED_EMPTY_VIDEO_TOOLS = ['erase-subtitle', 'region-repair'];

const ERASING = 'erase-subtitle';
const ERASE_MODES: Readonly<Record<string, string>> = {
  'region-repair': 'inpaint',
  [ERASING]: 'subtitle',
};

const ACTIONS: Readonly<Record<string, string>> = {
  'region-repair': ERASING,
  'crop-replace': ERASING,
  asr: 'subtitle-generate',
};

export const videoActionOfTool = (tool: string): string =>
  `video.${Object.hasOwn(ACTIONS, tool) ? ACTIONS[tool] : tool}`;

export const isDirectTool = (tool: string): boolean => tool === 'frame' || tool === 'audio-separate';

/** The tool whose panel is open, as the toolbar names it. */
export function activeVideoTool({ editorTool, editorSettings }: JsonObject): string | null {
  const tool = textOf(editorTool);
  if (tool === 'asr') return 'subtitle-generate';
  const isRepair = tool === ERASING && objectOf(editorSettings).eraseMode === 'inpaint';
  return isRepair ? 'region-repair' : tool || null;
}

/** Opens the panel, or closes the one that is open. */
export function videoToolPatch(data: JsonObject, tool: string): JsonObject {
  const isOpen = activeVideoTool(data) === tool;
  if (!Object.hasOwn(ERASE_MODES, tool)) {
    return isOpen ? { editorTool: undefined } : mediaEditorToolPatch('video', data, tool);
  }
  if (isOpen) return { editorTool: undefined };
  const editorSettings = { ...objectOf(data.editorSettings), eraseMode: ERASE_MODES[tool] };
  return { editorTool: ERASING, editorRecipeActionId: `video.${ERASING}`, editorSettings };
}

/** In seconds. */
const LAST_PICTURE = 0.04;

export interface Playhead {
  /** In seconds. */
  time?: number;
  duration?: number;
}

/** What a tool without a panel takes from the moment at which it is pressed. */
export function directToolSettings(
  tool: string,
  settings: JsonObject,
  { time, duration }: Playhead,
): JsonObject {
  if (tool === 'audio-separate') return { ...settings, audioStem: 'all' };
  const stored = isFiniteNumber(settings.frameTime) ? settings.frameTime : 0;
  const frameTime = time ?? stored;
  const isLast = duration !== undefined && duration > 0 && frameTime >= duration;
  const { position: _, ...others } = settings;
  return { ...others, frameTime, ...(isLast && { position: 'last' }) };
}

/** A film that was played to its end has no picture there any more: the one before it is worked on. */
export const stillTime = ({ time = 0, duration = 0 }: Playhead): number =>
  duration > 0 ? Math.min(time, Math.max(0, duration - LAST_PICTURE)) : time;
