import type { MessageTable } from './message-table.ts';

/** Making and changing media. */
export const MEDIA_MESSAGES: MessageTable = {
  media_generation_authority_unavailable: [
    '生成服务尚未就绪，请稍后重试。',
    'Generation is not ready yet. Try again in a moment.',
  ],
  media_transform_cancelled: ['操作已取消。', 'Cancelled.'],
  media_transform_ffmpeg_unavailable: [
    '未找到 FFmpeg，请先安装后重试。',
    'FFmpeg was not found. Install it and try again.',
  ],
  media_transform_source_changed: ['原素材已发生变化，请重新操作。', 'The media has changed. Start again.'],
  media_transform_no_audio_stream: ['此素材没有声音。', 'This has no sound.'],
  media_source_read_failed: [
    '无法读取原素材，请检查文件后重试。',
    'The media can’t be read. Check the file and try again.',
  ],
  media_source_asset_required: ['请先选择素材。', 'Choose the media first.'],
  media_source_node_ambiguous: [
    '连接了多个素材，请选择其中一个。',
    'Several are linked. Choose one of them.',
  ],
  VIDEO_REPAIR_CURRENT_SOURCE_CHANGED: [
    '原视频已发生变化，请重新选择要修复的片段。',
    'The video has changed. Choose the part to mend again.',
  ],
};
