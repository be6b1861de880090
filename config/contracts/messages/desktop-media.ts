/*
 * Holds the Chinese and English sentences for trouble with local media files, with making avatars
 * from pictures, and with putting a timeline together. Limits such as 200 clips, 20 videos on top
 * or 128 MB are written into the sentences as plain text, so a changed limit has to be changed by
 * hand in both languages. Where one item of a timeline is at fault, {index} marks the place for
 * its number in both halves of the pair.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * An empty path and an invalid file share this pair, since the remedy is the same: choose another
 * file.
 */
const FILE: Sentence = [
  '只能使用本机上的普通媒体文件，请重新选择。',
  'Only media files of this computer can be used. Choose another one.',
];

/**
 * Used for a canvas that is locked and for one that was locked meanwhile. The codes stay distinct,
 * while the user has to do the same in both cases.
 */
const LOCKED: Sentence = ['请先解锁画布。', 'Unlock the canvas first.'];

/** Media of this machine, and the tool that makes avatars of pictures. */
export const DESKTOP_MEDIA_MESSAGES: MessageTable = {
  avatar_archive_invalid: ['虚拟形象文件无效。', 'This is no avatar.'],
  avatar_canvas_locked: LOCKED,
  avatar_canvas_locked_meanwhile: LOCKED,
  avatar_folder_redirected: [
    '项目文件夹中的“.creative-tools”指向别处，请将其移除。',
    'The folder “.creative-tools” of the project leads elsewhere. Remove it.',
  ],
  avatar_source_changed: [
    '图片已更换，请重新打开 Pellumar Studio。',
    'The picture has changed. Open Pellumar Studio again.',
  ],
  avatar_source_no_image: ['请选择图片。', 'Choose a picture.'],
  avatar_source_required: ['请选择有图片的节点。', 'Choose a card with a picture.'],
  avatar_source_too_large: ['图片超过 128 MB。', 'The picture is larger than 128 MB.'],
  avatar_tool_missing: ['尚未安装 Pellumar Studio。', 'Pellumar Studio is not installed.'],
  local_media_path_empty: FILE,
  local_media_file_invalid: FILE,
  local_media_frame_missing: [
    '此时刻没有画面，请选择较早的时刻。',
    'There is no picture at this moment. Choose an earlier one.',
  ],
  local_media_waveform_missing: [
    '无法绘制波形，请检查素材是否有声音。',
    'No waveform: check that it has sound.',
  ],
  master_clips_missing: ['请至少选择一个视频。', 'Choose at least one video.'],
  timeline_clips_missing: ['时间线中没有视频。', 'The timeline has no video.'],
  timeline_clips_limit: ['时间线最多可有 200 个片段。', 'A timeline has at most 200 clips.'],
  timeline_clip_length_invalid: [
    '片段 {index} 没有画面，请检查它的起止时间。',
    'Clip {index} shows nothing. Check where it begins and ends.',
  ],
  timeline_overlays_limit: ['最多可叠加 20 个视频。', 'At most 20 videos lie on top.'],
  timeline_overlay_length_invalid: [
    '叠加视频 {index} 没有画面，请检查它的起止时间。',
    'The video on top no. {index} shows nothing. Check where it begins and ends.',
  ],
  timeline_sounds_limit: ['最多可加入 32 个音频。', 'At most 32 sounds can be added.'],
  timeline_sound_length_invalid: [
    '音频 {index} 没有声音，请检查它的起止时间。',
    'Sound {index} plays nothing. Check where it begins and ends.',
  ],
  timeline_captions_limit: ['最多可加入 100 条字幕。', 'At most 100 captions can be added.'],
  timeline_caption_font_missing: ['缺少字幕字体，请重新安装。', 'The fonts for captions are missing.'],
  avatar_unsaved: ['虚拟形象未能加入画布，请重试。', 'The avatar could not be put on the canvas. Try again.'],
};
