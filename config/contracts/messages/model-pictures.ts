import type { MessageTable } from './message-table.ts';

/** Pictures of 3D models, poses and clothes. */
export const MODEL_PICTURE_MESSAGES: MessageTable = {
  model_format_unsupported: [
    '支持 GLB、内嵌 glTF、OBJ 和 STL 模型',
    'Models can be GLB, self-contained glTF, OBJ or STL',
  ],
  model_file_unreadable: ['模型文件读取失败', 'The model can’t be read'],
  model_outside_project: [
    '请从工程中的 3D 模型资产打开，才能保存多视角图片',
    'Open the model from the project to save pictures of it',
  ],
  model_storyboard_unnamed: ['分镜导出缺少工程素材身份', 'The storyboard was exported, but can’t be found'],
  model_views_too_large_to_draw: [
    '当前设备无法渲染所选多视角尺寸',
    'This computer can’t draw views of this size',
  ],
  model_views_not_drawn: ['无法创建多视角图片', 'The picture can’t be made'],
  model_views_invalid: ['多视角预设无效', 'These views can’t be used'],
  model_views_too_large: ['多视角图片超过安全尺寸', 'A sheet of this size can’t be made'],
  model_view_camera_invalid: ['模型机位参数无效', 'This view can’t be used'],
  model_front_required: ['请先将预览转到模型正面', 'Turn the preview to the front of the model first'],
  model_extent_invalid: ['模型范围无效', 'This model has no size'],
  model_camera_distance_invalid: ['模型机位距离无效', 'This model can’t be looked at'],
  model_content_unreadable: [
    '模型内容无法解析，请检查文件是否完整或重新导出',
    'This is no whole model. Check the file, or export it again.',
  ],
  pose_picture_not_drawn: ['无法准备姿势参考图。', 'The picture of this pose can’t be made'],
  clothes_picture_invalid: ['本地服装参考图无效。', 'The picture of these clothes can’t be used'],
  clothes_picture_unreadable: ['无法读取服装参考图。', 'The picture of these clothes can’t be read'],
  reference_picture_loading: ['请等待原图读取完成。', 'Wait until the picture is there'],
  subject_frame_not_drawn: ['无法构建主体摆位参考。', 'The frame can’t be drawn into the picture'],
  subject_frame_not_made: ['无法生成摆位参考。', 'The frame can’t be drawn into the picture'],
  pose_library_mismatch: ['姿势参考库骨架定义不匹配。', 'The poses belong to another figure'],
  clothes_library_unreadable: ['服装参考库版本无效。', 'The library of clothes can’t be read'],
  clothes_library_entry_invalid: ['服装参考库条目无效。', 'The library of clothes can’t be read'],
};
