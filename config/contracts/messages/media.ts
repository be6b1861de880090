/*
 * Holds the sentences for fetching sounds, transforming media, playing project files and taking
 * frames from videos. Codes arrive through messageFor, which tries the code as written and then in
 * lower case. A key in small letters is thus found for either spelling, while a key in capitals,
 * such as MEDIA_FRAME_DECODE_FAILED, answers only to exactly that spelling. Keep the case of such
 * keys when editing. Several codes share one sentence where a person would do the same about them,
 * so the two constants come before the table that uses them.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * For a last frame that could not be had: the source is unavailable, its duration is invalid or
 * decoding failed. Checking the earlier video is the advice for all three. The Sentence type holds
 * this to exactly one Chinese and one English text, in that order.
 */
const FRAME_FAILED: Sentence = [
  '无法读取上一段视频的尾帧，请检查视频是否完整。',
  'The last frame of the video before could not be read. Check that the video is whole.',
];
/**
 * For a frame whose surroundings moved on while it was being taken: another source, another
 * revision, or a link in the graph that is missing or no longer fits. Here trying again is the
 * advice, not checking the file, which is why these codes are kept apart from FRAME_FAILED. The
 * codes in capitals and the derived_frame codes both point here, so a new wording changes what is
 * read for either group.
 */
const FRAME_CHANGED: Sentence = [
  '上一段视频或它的连线已发生变化，请重试。',
  'The video before, or its link, has changed. Try again.',
];

/** Making and changing media. */
export const MEDIA_MESSAGES: MessageTable = {
  sound_download_failed: [
    '音效下载失败，请检查网络后重试。',
    'The sound could not be fetched. Check the network and try again.',
  ],
  sound_settings_invalid: ['音效库下载设置无效。', 'The settings of the sound library can’t be read.'],
  sound_unknown: ['音效不在当前目录中。', 'The library has no such sound.'],
  sound_source_failed: [
    '音效下载失败，请检查素材源的网络连接。',
    'The sound could not be fetched. Check whether its source can be reached.',
  ],
  sound_too_large: ['音效超出下载大小。', 'The sound is too large.'],
  sound_content_changed: [
    '音效文件与来源目录登记的内容不一致。',
    'What the source sent is not the sound that the library knows.',
  ],
  sound_folder_required: ['请选择音效下载目录。', 'Choose a folder for the sounds.'],
  IMAGE_COPY_CLIPBOARD_UNAVAILABLE: [
    '当前环境不能复制图片，请另存为文件。',
    'Pictures can’t be copied from here. Save this one as a file.',
  ],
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
  media_transform_ffmpeg_failed: [
    '素材处理失败，请检查素材是否完整。',
    'The media could not be changed. Check that the file is whole.',
  ],
  media_transform_action_unsupported: ['当前还不支持此操作。', 'This can’t be done yet.'],
  media_transform_source_required: ['请先选择素材。', 'Choose the media first.'],
  media_transform_source_unavailable: [
    '无法使用原素材，请重新导入。',
    'This media can’t be used. Import it again.',
  ],
  media_transform_source_mismatch: [
    '节点显示的素材已更换，请重新操作。',
    'The card shows other media now. Start again.',
  ],
  media_transform_output_missing: ['处理没有产生结果，请重试。', 'Nothing came out of it. Try again.'],
  media_transform_revision_conflict: [
    '画布正在频繁变化，结果未能保存，请重试。',
    'The canvas keeps changing, so the result was not saved. Try again.',
  ],
  media_transform_operation_not_found: [
    '此任务已结束，服务重启后不再保留。',
    'This task has ended: it does not outlast a restart.',
  ],
  project_media_changed: ['素材文件已更改，请重新打开。', 'The file has changed. Open it again.'],
  project_media_stream_unavailable: ['播放已过期，请重新打开。', 'Playback has ended. Open it again.'],
  project_media_stream_limit: [
    '同时打开的素材过多，请关闭一些后重试。',
    'Too much media is open. Close some and try again.',
  ],
  asset_integrity_mismatch: [
    '素材文件与记录不符，请重新链接。',
    'The file is not the one on record. Link it again.',
  ],
  media_source_read_failed: [
    '无法读取原素材，请检查文件后重试。',
    'The media can’t be read. Check the file and try again.',
  ],
  media_source_asset_required: ['请先选择素材。', 'Choose the media first.'],
  media_source_node_ambiguous: [
    '连接了多个素材，请选择其中一个。',
    'Several are linked. Choose one of them.',
  ],
  subtitled_video_not_exported: [
    '字幕视频尚未完成导出，未下载原始无字幕视频。{reason}',
    'The video could not be exported with its subtitles, and was not downloaded without them. {reason}',
  ],
  VIDEO_REPAIR_CURRENT_SOURCE_CHANGED: [
    '原视频已发生变化，请重新选择要修复的片段。',
    'The video has changed. Choose the part to mend again.',
  ],
  VEXLO_VIDEO_RUNTIME_UNAVAILABLE: [
    '分析视频需要 FFmpeg 和 Python 3，请先安装。',
    'Taking videos apart needs FFmpeg and Python 3. Install them first.',
  ],
  MEDIA_FRAME_SOURCE_UNAVAILABLE: FRAME_FAILED,
  MEDIA_FRAME_DURATION_INVALID: FRAME_FAILED,
  MEDIA_FRAME_DECODE_FAILED: FRAME_FAILED,
  MEDIA_FRAME_SOURCE_IDENTITY_MISMATCH: FRAME_CHANGED,
  MEDIA_FRAME_SOURCE_CHANGED: FRAME_CHANGED,
  MEDIA_FRAME_REVISION_CONFLICT: FRAME_CHANGED,
  derived_frame_source_changed: FRAME_CHANGED,
  derived_frame_graph_source_invalid: FRAME_CHANGED,
  derived_frame_graph_edge_missing: FRAME_CHANGED,
  derived_frame_graph_inconsistent: FRAME_CHANGED,
};
