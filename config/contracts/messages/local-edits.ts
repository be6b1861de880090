import type { MessageTable } from './message-table.ts';

/** Edits that change only a part of a picture or film. */
export const LOCAL_EDIT_MESSAGES: MessageTable = {
  picture_edit_processor_missing: [
    '模型结果已保留，但本机没有合成图片的程序。请先配置图片处理环境，然后重试保存。',
    'The model’s result is kept, but this computer can’t compose pictures yet. Set up picture tools, then save again.',
  ],
  picture_edit_record_invalid: [
    '无法确认模型结果属于哪张图片，结果已保留。',
    'It is not clear which picture this result belongs to. It is kept.',
  ],
  picture_edit_source_changed: [
    '原图已变化，模型结果已保留。',
    'The picture has changed meanwhile. The model’s result is kept.',
  ],
  picture_edit_result_invalid: [
    '未能把修改放回原图，模型结果已保留。',
    'The change could not be put back into the picture. The model’s result is kept.',
  ],
  region_selection_changed: [
    '选区已改变，模型结果已保留，不会再次生成。',
    'The selection is another one by now. The model’s result is kept, and nothing is made again.',
  ],
  extended_canvas_changed: [
    '扩展画布已变化，模型结果已保留，不会再次生成。',
    'The extended canvas has another shape by now. The model’s result is kept, and nothing is made again.',
  ],
  cell_replacement_processor_missing: [
    '替换宫格图片需要本机的图片处理环境，请先配置。',
    'To replace a cell, set up the picture tools of this computer first.',
  ],
  cell_picture_unreadable: [
    '请选择当前工程中可读取的图片。',
    'Choose a picture of this project that can be read.',
  ],
  cell_source_changed: [
    '节点显示的图片已更换，原素材和替换图片都已保留。',
    'The card shows another picture by now. Both pictures are kept.',
  ],
  cell_pictures_changed: [
    '图片已变化，请重新选择后应用。现有素材不会被修改。',
    'The pictures have changed. Choose again; nothing was overwritten.',
  ],
  cell_result_invalid: [
    '替换没有得到有效结果，原素材已保留。',
    'Replacing the cell gave no usable result. The pictures are kept.',
  ],
  film_crop_needs_rectangle: [
    '此模型只能修补矩形选区，请改用框选。',
    'This model repairs rectangles only. Mark a rectangle.',
  ],
  film_crop_too_small: [
    '选区过小或超出画面，请重新框选。',
    'The selection is too small, or reaches beyond the picture. Mark it again.',
  ],
  film_repair_processor_missing: [
    '模型结果已保留，但本机没有合成视频的程序。请先配置视频处理环境，然后重试保存。',
    'The model’s result is kept, but this computer can’t compose videos yet. Set up video tools, then save again.',
  ],
  IMAGE_LOCAL_EDIT_CURRENT_SOURCE_CHANGED: [
    '节点显示的图片已更换。新图片未改动，模型结果已保留。',
    'The card shows another picture by now. That one stays as it is, and the model’s result is kept.',
  ],
  IMAGE_LOCAL_EDIT_SOURCE_CONTENT_CHANGED: [
    '原图内容已变化，模型结果已保留。',
    'The picture has changed meanwhile. The model’s result is kept.',
  ],
  VIDEO_REPAIR_SOURCE_CHANGED: [
    '原视频已变化，模型结果已保留。',
    'The video has changed meanwhile. The model’s result is kept.',
  ],
  VIDEO_REPAIR_OUTPUT_GEOMETRY_INVALID: [
    '模型结果比修补的时间段短，已保留。',
    'What the model made is shorter than the part to be repaired. It is kept.',
  ],
  VIDEO_CROP_UPLOAD_SIZE_INVALID: [
    '选区内的视频过大。请缩小选区或缩短时间段。',
    'The marked part of the video is too large. Mark a smaller one, or a shorter time.',
  ],
};
