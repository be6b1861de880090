// Actions whose results belong to each other: they come into the project in one change, or stay on disk.
import { finding } from '../../../config/contracts/failure.ts';
import { bindImageSelectionItems } from '../processing/images/selection-items.ts';
import { bindSubtitleItems } from '../recipes/video-subtitles.ts';
import type { SavedTogether } from './media-action.ts';

export const PICTURES_TOGETHER: SavedTogether = {
  label: () => '图片处理',
  unsaved: 'pictures_unsaved',
  kept: finding('pictures_kept'),
  prepareItems: (items, { plans, stem }) => bindImageSelectionItems(plans, items, stem),
};

export const SUBTITLES_TOGETHER: SavedTogether = {
  label: ({ label }) => label || '视频',
  unsaved: 'subtitles_unsaved',
  kept: finding('subtitles_kept'),
  prepareItems: (items, { settings: { language, subtitleRenderMode } }) =>
    bindSubtitleItems(items, language, subtitleRenderMode),
};
