import type { MessageTable } from './message-table.ts';

/** What a picture, film or sound was asked for with, and can't be made with. */
export const MEDIA_REQUEST_MESSAGES: MessageTable = {
  picture_ratio_invalid: ['请选择有效的图片画幅比例。', 'Choose a valid format for the picture.'],
  MEDIA_SIZE_INCOMPLETE: [
    '请同时填写宽度和高度，或重新选择画幅比例。',
    'Enter both width and height, or choose a ratio.',
  ],
  media_size_invalid: ['请填写有效的像素尺寸。', 'Enter a size in pixels.'],
  storyboard_product_size_invalid: [
    '分镜产品的输出宽高必须同时为正整数。',
    'Width and height of the storyboard are whole numbers above 0.',
  ],
  workflow_controls_invalid: ['当前模型参数无效。', 'These settings don’t fit the model.'],
  workflow_places_unclear: [
    '工作流有多个可接入素材的位置；请先明确每条连线的工作流输入绑定。',
    'The workflow has several places for media. Say first where each link goes.',
  ],
  selection_motion_invalid: ['请选择有效的选区运动方式。', 'Choose how the selection moves.'],
  color_match_reference_missing: [
    '请选择已有素材的图像或视频作为调色基准。',
    'Choose a picture or video whose colours the others are to take.',
  ],
  color_match_media_changed: [
    '所选素材已改变，后续调色已停止。',
    'The chosen media have changed. No more colours were matched.',
  ],
  color_match_result_unclear: [
    '当前素材的调色结果尚未确认，后续调色已停止；请查看原任务。',
    'It is not certain yet what became of this one. No more colours were matched.',
  ],
  node_project_missing: ['请先选择项目', 'Choose a project first.'],
  node_canvas_not_ready: ['画布尚未准备好', 'The canvas is not ready yet.'],
  node_canvas_switched: ['画布已切换，请重新读取', 'Another canvas is open now. Read the settings again.'],
  node_parameters_expired: ['节点参数已过期，请重新读取', 'These settings are too old. Read them again.'],
  node_parameters_changed: [
    '节点或模型已更改，请重新读取参数',
    'The card or its model has changed. Read the settings again.',
  ],
  node_model_gone: [
    '所选执行模型已不可用，请重新读取参数。',
    'The chosen model is gone. Read the settings again.',
  ],
  node_recording_gone: [
    '音色库里没有这段参考录音，请重新读取参数。',
    'This recording is not in the voice library. Read the settings again.',
  ],
  model_pictures_unsavable: ['工程素材保存服务不可用', 'Pictures can’t be saved here'],
  model_not_previewable: ['当前素材不是可预览的 3D 模型', 'This is no 3D model that can be shown'],
  picture_marks_unsupported: ['图片蒙版动作无效。', 'This picture tool takes no marked area.'],
  converted_picture_too_large: [
    '转换后的图片超过当前模型输入上限。',
    'The picture is too large for this model.',
  ],
  marked_region_invalid: ['图片区域蒙版输入无效。', 'The marked area can’t be read. Mark it again.'],
  marked_picture_too_large: [
    '标记参考图超过当前模型输入上限。',
    'The marked picture is too large for this model.',
  ],
  marked_picture_changed: [
    '图片标记来源已变化，请重新选择原图。',
    'The marked picture has changed. Choose it again.',
  ],
  marks_of_another_tool: [
    '图片编辑动作与蒙版配方不匹配，尚未开始生成。',
    'The area was marked for another tool. Mark it again; nothing has been started.',
  ],
  picture_resolution_unknown: [
    '此清晰度没有可执行的像素尺寸，请选择 1K、2K、4K 或 8K，并以当前模型的尺寸预检为准。',
    'The model doesn’t know this resolution. Choose 1K, 2K, 4K or 8K.',
  ],
  MEDIA_PANORAMA_PLACEMENT_INVALID: [
    '全景投影参数无效，请检查源图视域与位置。',
    'The picture can’t lie in the panorama like this. Check its field of view and its place.',
  ],
  clip_run_busy: ['桌面端已有片段渲染任务。', 'A clip is being made on the desktop already.'],
  generation_queue_unavailable: ['生成队列服务不可用', 'The queue can’t be reached.'],
  generation_task_not_waiting: [
    '任务已不在可取消的排队状态',
    'This task no longer waits. It can’t be taken out of the queue.',
  ],
  video_queue_changed: [
    '队列条件已变化，尚未提交任何视频。',
    'Something has changed in the meantime. No video was ordered.',
  ],
  video_queue_node_gone: ['排队节点已被移除。', 'A card of the queue is gone.'],
  video_queue_node_unready: [
    '当前节点的提示词、模型或原任务状态需要检查。',
    'Look at the prompt, the model and the earlier attempt of this card.',
  ],
  video_queue_result_unclear: [
    '原视频任务尚未确认生成结果。',
    'It is not certain yet what became of this video.',
  ],
};
