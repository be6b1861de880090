/*
 * Gives speech recognition, voice separation, video enlarging, tracking and drawing export their
 * sentences, Chinese first and English second. The table does nothing by itself: message-for.ts
 * merges it with the others into one map, and messageFor looks a failure up there by its code. A
 * code used here must therefore stand in no other table, since the later entry would replace the
 * earlier one. Places such as {seconds} and {file} are filled from the values of the failure, so
 * whoever raises such a code has to send values under the same names.
 */
import type { MessageTable } from './message-table.ts';

/**
 * Shared by the two mismatch codes of voice separation and the one of video enlarging, because the
 * remedy is the same for them: install again. A change of wording here reaches all three. `as
 * const` keeps this a tuple of two strings; a plain array would be typed as string[] and would not
 * fit MessageTable.
 */
const MODEL_CHANGED = [
  '模型文件与登记的不一致，请重新安装。',
  'The model file is not the reviewed one. Install it again.',
] as const;

/**
 * Stands for failures of tracking, of work on a region and of subtitle removal, including its
 * encoding step. Video enlarging keeps a sentence of its own, as it points to the graphics card,
 * and drawing export points to the pictures of the drawing.
 */
const FILM_PROGRAM_FAILED = [
  '视频处理失败，请检查原视频，以及处理视频的 Python。',
  'The video could not be changed. Check that it is whole, and the Python that works on it.',
] as const;
/**
 * Used for the timeouts of tracking and of work on a region, where a shorter part of the video
 * helps. The timeout of drawing export is kept apart, because its advice is to shorten the drawing
 * or remove layers.
 */
const FILM_TOO_LONG = [
  '视频处理时间过长，请截取较短的片段再试。',
  'This took too long. Choose a shorter part of the video.',
] as const;

/** The user's own models at work on sounds and films. */
export const LOCAL_MEDIA_MESSAGES: MessageTable = {
  audio_transcription_runtime_unavailable: ['没有可用的语音识别。', 'Nothing here recognises speech.'],
  audio_transcription_source_audio_required: ['此素材没有声音。', 'There is nothing to hear in this.'],
  audio_transcription_source_changed: [
    '原音频节点已发生变化，请重新操作。',
    'The sound on the canvas has changed. Start again.',
  ],
  audio_transcription_source_hash_changed: [
    '音频文件已更改，请重新导入。',
    'The sound file has changed. Import it again.',
  ],
  audio_transcription_already_running: ['正在识别此音频。', 'This sound is being listened to already.'],
  audio_transcription_outcome_unknown: [
    '上次识别没有完成。重启 Fabrio 后可以重新识别。',
    'The last attempt did not finish. After a restart of Fabrio the sound can be listened to again.',
  ],
  audio_transcription_save_conflict: [
    '画布正在频繁变化，文字已保留，请重试。',
    'The canvas keeps changing. The words are kept: try again.',
  ],
  audio_transcription_result_hash_changed: [
    '识别文本文件已更改，无法继续使用。',
    'The file with the words has been changed outside of Fabrio.',
  ],
  audio_transcription_language_unsupported: [
    '所选识别模型不支持此语言。',
    'The chosen recogniser does not know this language.',
  ],
  audio_transcription_custom_model_unavailable: [
    '找不到所选识别模型，请检查模型文件夹。',
    'The chosen recogniser is gone. Check the folders of models.',
  ],
  voice_reference_transcription_not_prepared: [
    '此音色还没有参考文字。',
    'Nobody has written down yet what this voice says.',
  ],
  voice_reference_transcription_empty: ['录音中没有听到文字。', 'No words were heard in the recording.'],
  voice_reference_transcription_empty_or_too_long: [
    '录音中没有文字，或文字过长。',
    'The recording has no words, or too many.',
  ],
  audio_stem_model_identity_mismatch: MODEL_CHANGED,
  audio_stem_runtime_dependency_mismatch: MODEL_CHANGED,
  audio_stem_runtime_dependency_missing: [
    '人声分离工具不完整，请重新安装。',
    'The tool that parts voices from music is incomplete. Install it again.',
  ],
  audio_stem_model_ambiguous: [
    '找到多个同名的分离模型，请只保留一个。',
    'The separation model is there more than once. Keep one of them.',
  ],
  audio_stem_model_unavailable: ['找不到所选分离模型。', 'The chosen separation model is gone.'],
  audio_stem_separation_failed: [
    '人声分离失败，请检查分离工具。',
    'The voice could not be parted from the music. Check the separation tool.',
  ],
  video_super_resolution_runtime_unavailable: [
    '需要先安装视频超分工具和模型。',
    'Enlarging videos needs its tool and its model. Install them first.',
  ],
  video_super_resolution_identity_mismatch: MODEL_CHANGED,
  video_super_resolution_runtime_root_invalid: [
    '请选择超分工具所在的文件夹。',
    'Choose the folder that holds the tool for enlarging.',
  ],
  video_super_resolution_source_invalid: [
    '无法读取此视频的画面。',
    'The picture of this video can’t be read.',
  ],
  video_super_resolution_input_limit: [
    '原视频大于 1920 × 1080，无需超分。',
    'Only videos of up to 1920 × 1080 are enlarged.',
  ],
  tracked_object_lost: [
    '在 {seconds} 秒跟丢“{label}”。请到那一刻移动它的四角。',
    '“{label}” is lost at {seconds} s. Move its corners at that moment.',
  ],
  speech_model_damaged: [
    '语音识别模型文件“{file}”不完整，请重新安装。',
    'The file “{file}” of the recogniser is damaged. Install it again.',
  ],
  speech_program_ended: [
    '语音识别程序意外退出，请检查所选识别模型。',
    'The recogniser ended before it had heard everything. Check the chosen model.',
  ],
  film_tracking_failed: FILM_PROGRAM_FAILED,
  film_region_failed: FILM_PROGRAM_FAILED,
  subtitle_removal_failed: FILM_PROGRAM_FAILED,
  subtitle_removal_encoding_failed: FILM_PROGRAM_FAILED,
  film_tracking_timeout: FILM_TOO_LONG,
  film_region_timeout: FILM_TOO_LONG,
  drawing_film_timeout: [
    '动画导出时间过长，请缩短动画或减少图层。',
    'Making the video took too long. Shorten the drawing, or remove some layers.',
  ],
  drawing_film_failed: [
    '动画导出失败，请检查动画图片和处理环境。',
    'The drawing could not be made into a video. Check its pictures, and the Python that does it.',
  ],
  audio_stem_model_unsupported: [
    '所选模型不能分离人声和伴奏，请换一个。',
    'The chosen model doesn’t part voices from music. Choose another.',
  ],
  audio_normalize_no_measurable_audio: [
    '此素材是静音，无法统一响度。',
    'There is nothing to hear in this, so its loudness stays.',
  ],
  video_super_resolution_process_failed: [
    '视频超分失败，请检查显卡和超分工具。',
    'The video could not be enlarged. Check the graphics card and the tool.',
  ],
  drawing_program_ended: [
    '绘制动画的程序意外退出，请重试。',
    'The program that draws the video has ended. Try again.',
  ],
};
