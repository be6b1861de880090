import type { MessageTable } from './message-table.ts';

/** Exporting the timeline of the clip editor. */
export const CLIP_EXPORT_MESSAGES: MessageTable = {
  clip_node_not_found: ['此剪辑台已移除。', 'This clip editor is gone.'],
  clip_state_invalid: ['当前无法读取剪辑时间线。', 'The timeline can’t be read.'],
  clip_timeline_empty: ['时间线上还没有内容。', 'There is nothing on the timeline yet.'],
  clip_video_track_empty: [
    '时间线上没有画面，可改为导出音频。',
    'The timeline has no pictures. Export it as sound.',
  ],
  clip_audio_track_empty: ['时间线上没有可播放的声音。', 'The timeline has no sound to be heard.'],
  clip_subtitle_track_empty: ['时间线上没有字幕。', 'The timeline has no captions.'],
  clip_asset_unavailable: [
    '时间线引用的素材不可用，请替换后重试。',
    'A file on the timeline is missing. Replace it and try again.',
  ],
  clip_asset_integrity_mismatch: [
    '时间线引用的素材文件已被改动，请重新导入。',
    'A file on the timeline was changed on the disk. Import it again.',
  ],
  clip_transition_unsupported: ['暂不支持导出此转场。', 'This transition can’t be exported.'],
  clip_caption_font_catalog_missing: ['缺少字幕字体，请重新安装。', 'The fonts for captions are missing.'],
  clip_caption_native_fonts_missing: ['缺少字幕字体，请重新安装。', 'The fonts for captions are missing.'],
  clip_draft_zip32_limit: ['素材超过 4 GB，草稿包无法容纳。', 'A draft holds at most 4 GB of media.'],
  clip_export_ffmpeg_failed: [
    '导出失败，请检查素材是否完整。',
    'The export failed. Check that the media are whole.',
  ],
  clip_export_empty: ['导出失败，没有生成内容。', 'The export failed: nothing came out.'],
  clip_rendered_stream_too_large: ['成片超过 20 GB。', 'The video is larger than 20 GB.'],
  subtitle_link_changed: [
    '字幕文件已被改动，请重新链接字幕。',
    'The subtitle file was changed. Link it again.',
  ],
  subtitle_link_invalid: ['字幕文件有误，请先修正。', 'The subtitle file has faults. Mend it first.'],
  subtitle_link_unavailable: [
    '关联字幕文件不可用，请重新链接。',
    'The subtitle file is missing. Link it again.',
  ],
};
