import type { MessageTable } from './message-table.ts';

/** Why an edit of a picture, a film or a sound was refused. Callers get the Chinese sentence. */
export const MEDIA_EDIT_MESSAGES: MessageTable = {
  subtitle_film_export_unavailable: [
    '字幕视频导出暂时不可用，请重新打开工程。',
    'Videos can’t be exported with subtitles at the moment. Open the project again.',
  ],
  watermark_source_size_invalid: ['水印源素材尺寸无效。', 'The size of this picture or video can’t be read.'],
  watermark_place_invalid: [
    '请同时设置 0 至 100 范围内的水印水平和垂直位置。',
    'Give the watermark both places, each between 0 and 100.',
  ],
  panorama_repair_recipe_damaged: [
    '极区配方记录无效，禁止重新推理。',
    'The record of the earlier repair is damaged. Nothing is written over it.',
  ],
  panorama_repair_geometry_damaged: [
    '历史极区几何记录无效，禁止重新推理。',
    'The record of the earlier repair is damaged. Nothing is written over it.',
  ],
  panorama_repair_record_damaged: ['历史极区记录无效。', 'The record of the earlier repair is damaged.'],
  voice_change_sound_required: [
    '换声需要真实的原音频资产。',
    'Only a card with a sound can get another voice.',
  ],
  voice_change_recording_unsupported: [
    '当前模型或音色未声明支持原音频换音色。文本配音请在无资产音频节点中选择音色并输入文本生成。',
    'This model can’t give a recording another voice. To have a text spoken, use an empty card for sounds.',
  ],
  voice_change_unsupported: ['当前模型未声明支持换声或按原文重新合成。', 'This model can’t change a voice.'],
  tracking_picture_invalid: [
    '请选择 32 MB 以内的 PNG、JPEG 或 WebP 图片。',
    'Choose a PNG, JPEG or WebP picture of at most 32 MB.',
  ],
  narration_film_unread: ['请先等原视频读取完成。', 'Wait until the video has been read.'],
  reference_picture_source_changed: [
    '当前图片或模型已变化，请重新打开工具。',
    'The picture or the model has changed. Open the tool again.',
  ],
  reference_layout_invalid: ['图片主体或服装摆位无效。', 'This frame can’t be used'],
  reference_picture_unreadable: ['参考素材不是可读取的图片。', 'This is no picture that can be read'],
  reference_preview_missing: ['参考图预览不可用', 'This reference has no preview'],
  panorama_projection_missing: [
    '当前工作流没有源图投影控制，请选择已准备好的 ERP 全景方式。',
    'This workflow can’t project the picture. Choose a prepared panorama instead.',
  ],
  panorama_size_invalid: [
    '等距柱状全景必须使用 2:1 的完整输出尺寸。',
    'Such a panorama is twice as wide as it is high.',
  ],
  workflow_ratio_invalid: ['请选择有效的画幅比例。', 'Choose a ratio.'],
  workflow_ratio_unsupported: [
    '当前工作流无法提供此画幅，请修改比例或像素尺寸。',
    'The workflow can’t make this shape. Choose another ratio or size.',
  ],
  bound_asset_project_required: [
    '请先打开工程并选择已保存的素材',
    'Open a project and choose media that is saved in it',
  ],
  bound_asset_changed: [
    '所选素材已变化或不可用，请重新选择当前工程中的素材',
    'The chosen media has changed or can’t be used. Choose again from this project.',
  ],
  lut_file_type_unsupported: ['请选择 .cube 格式的 LUT 文件。', 'Choose a LUT file that ends in .cube.'],
  lut_file_size_unsupported: ['LUT 文件需在 1 B 至 4 MB 之间。', 'A LUT file has between 1 byte and 4 MB.'],
  lut_file_invalid: ['不是有效的 .cube LUT 文件。', 'This is no valid .cube LUT file.'],
};
