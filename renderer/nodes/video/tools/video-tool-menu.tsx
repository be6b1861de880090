/*
 * Builds the list of film tools that the toolbar shows and searches when one is picked. An entry
 * has a Panel to open, or settingsAt to compute the settings of an action that runs at once;
 * entries with neither are handled by their id in the toolbar. Entries made with edit take their
 * label from the media action of the same name, while those made with tool bring their own. The
 * lists of pinned tools refer to entries by id.
 */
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
  type LucideIcon,
  Maximize2,
  Palette,
  Scaling,
  Sparkles,
  Subtitles,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { requireMediaAction, type ToolOf } from '../../../../config/contracts/media/media-actions.ts';
import { ColorAdjustPanel } from '../../media/color/color-adjust-panel.tsx';
import type { NodeToolbarTool } from '../../toolbar/node-tools.ts';
import { CropReplacePanel } from './crop-replace-panel.tsx';
import { EnhancePanel } from './enhance-panel.tsx';
import { ErasePanel } from './erase-panel.tsx';
import { ResizePanel } from './resize-panel.tsx';
import { SubtitlePanel } from './subtitle-panel.tsx';
import { TrackCompositePanel } from './tracking/track-composite-panel.tsx';
import { TrackingExportPanel } from './tracking/tracking-export-panel.tsx';
import type { VideoToolPanelProps } from './video-tool-panel-props.ts';
import { frameSettings, type Playhead } from './video-tools.ts';
import { WatermarkPanel } from './watermark-panel.tsx';

/**
 * Panel and settingsAt are alternatives. The toolbar looks at settingsAt first, so picking a tool
 * that had both would run it and not open its panel.
 */
export interface VideoTool extends NodeToolbarTool {
  /** Where its settings are chosen. */
  Panel?: ComponentType<VideoToolPanelProps>;
  /** Without a panel, an edit begins at once: with these settings. */
  settingsAt?: (settings: JsonObject, playhead: Playhead) => JsonObject;
}

/**
 * What an entry may add to the three parts that the helpers below take as arguments.
 */
type Looks = Omit<VideoTool, 'id' | 'icon' | 'label'>;

/**
 * A Panel brings popup 'dialog' with it; without one, undefined is spread and adds nothing. As
 * looks is spread last, a popup given there would win.
 */
const tool = (id: string, label: string, icon: LucideIcon, looks: Looks = {}): VideoTool => ({
  id,
  label,
  icon,
  ...(looks.Panel && { popup: 'dialog' }),
  ...looks,
});

/** Called as its edit is. */
const edit = (id: ToolOf<'video'>, icon: LucideIcon, looks: Looks): VideoTool =>
  tool(id, requireMediaAction(`video.${id}`).label, icon, looks);

/** The tools of a film, in the order of their menu. */
export const VIDEO_TOOLS: readonly VideoTool[] = [
  edit('color-adjust', Palette, { Panel: ColorPanel }),
  edit('subtitle-generate', Captions, { Panel: SubtitlePanel }),
  tool('erase-subtitle', '去除字幕', CaptionsOff, { Panel: ErasePanel }),
  tool('region-repair', '局部修补', Bandage, { Panel: ErasePanel }),
  tool('crop-replace', '裁剪并替换', Crop, { Panel: CropReplacePanel }),
  tool('frame', '截取当前画面', ImageDown, { settingsAt: frameSettings }),
  tool('watermark', '添加水印', Droplets, { Panel: WatermarkPanel }),
  edit('resize', Scaling, { Panel: ResizePanel }),
  edit('enhance', Gauge, { Panel: EnhancePanel }),
  edit('nimbra-upscale', Maximize2, { Panel: EnhancePanel }),
  tool('audio-separate', '分离音轨', AudioLines, {
    // Other settings are kept, but a stored audioStem is replaced by 'all'. The playhead plays no
    // part.
    settingsAt: (settings) => ({ ...settings, audioStem: 'all' }),
  }),
  edit('track-composite', Crosshair, { Panel: TrackCompositePanel }),
  edit('tracking-export', FileDown, { Panel: TrackingExportPanel }),
  tool('download', '下载视频', Download, { readOnlySafe: true }),
  tool('narration-motion', '字幕动效', Subtitles),
  tool('prompt-effects', '提示词特效', Sparkles),
];

/**
 * Ids for a card that has its film. They are plain strings, so renaming a tool above means
 * changing it here too.
 */
export const PINNED_VIDEO_TOOLS = ['color-adjust', 'subtitle-generate', 'region-repair', 'frame', 'download'];

/** Those that can begin on a film that is only connected. The other one needs a model first. */
export const EMPTY_VIDEO_TOOLS = VIDEO_TOOLS.filter(({ id, Panel }) => Panel && id !== 'crop-replace');
/**
 * Both have a Panel and so pass the filter above. An id such as 'frame', which has settingsAt
 * instead, would have no entry in that list.
 */
export const PINNED_EMPTY_VIDEO_TOOLS = ['erase-subtitle', 'region-repair'];

/**
 * Adapts ColorAdjustPanel to the props that the toolbar gives to panels, by unpacking the film and
 * fixing the kind. It has to stay a function declaration: VIDEO_TOOLS names it while the module
 * loads, which works because declarations are hoisted, whereas a const at this place would throw.
 */
function ColorPanel({ film, settings, disabled, onChange, onClose, onApply }: VideoToolPanelProps) {
  return (
    <ColorAdjustPanel
      kind="video"
      assetId={film.assetId}
      mediaUrl={film.url}
      mediaName={film.name}
      settings={settings}
      disabled={disabled}
      onChange={onChange}
      onClose={onClose}
      onApply={onApply}
    />
  );
}
