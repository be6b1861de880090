// Actions whose results belong to each other: they come into the project in one change, or stay on disk.
import { finding } from '../../../config/contracts/failure.ts';
import { bindImageSelectionItems } from '../processing/images/selection-items.ts';
import { bindSubtitleItems } from '../recipes/video-subtitles.ts';
import type { SavedTogether } from './media-action.ts';

export const PICTURES_TOGETHER: SavedTogether = {
  label: () => '图片处理',
  importFailurePrefix: '图片文件已生成并保留，待完成保存：',
  kept: finding('media_result_kept', { text: '图片处理已完成，结果已保留，待 Agent 完成素材保存。' }),
  prepareItems: (items, { plans, stem }) => bindImageSelectionItems(plans, items, stem),
};

export const SUBTITLES_TOGETHER: SavedTogether = {
  label: ({ label }) => label || '视频',
  importFailurePrefix: '字幕已生成并保留，尚未完成保存：',
  kept: finding('media_result_kept', { text: '字幕处理已完成，结果已保留，待完成素材保存。' }),
  prepareItems: (items, { settings: { language, subtitleRenderMode } }) =>
    bindSubtitleItems(items, language, subtitleRenderMode),
};
