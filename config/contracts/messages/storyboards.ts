import type { MessageTable } from './message-table.ts';

/** What is wrong with a storyboard, or with the pictures of a 3D model. Callers get the Chinese sentence. */
export const STORYBOARD_MESSAGES: MessageTable = {
  storyboard_project_required: [
    '请先打开工程再选择分镜来源',
    'Open a project before you choose the source of the storyboard',
  ],
  storyboard_source_changed: [
    '分镜来源已变化，请重新选择工程素材',
    'The source of the storyboard has changed. Choose it again.',
  ],
  model_picture_not_made: ['无法导出多视角图片', 'The picture can’t be made'],
  model_picture_too_large: [
    '多视角 PNG 超过工程导入上限，请缩小整图尺寸',
    'The picture is too large for the project. Make the sheet smaller.',
  ],
  model_picture_project_changed: [
    '工程身份已变化，请重新打开模型',
    'Another project is open now. Open the model again.',
  ],
  model_picture_not_saved: ['多视角图片保存失败', 'The picture was not saved'],
  storyboard_ratio_invalid: ['请选择有效的分镜画幅。', 'Choose a ratio for the storyboard.'],
  storyboard_cell_ratio_invalid: ['请选择有效的分镜单格比例。', 'Choose a ratio for the cells.'],
  storyboard_cell_width_invalid: ['分镜单格宽度须在 64 至 4096 像素之间', 'A cell is 64 to 4096 pixels wide'],
  storyboard_size_off_ratio: [
    '分镜输出宽高与整图画幅不一致',
    'Width and height don’t fit the ratio of the storyboard',
  ],
  storyboard_size_incomplete: ['请同时设置分镜输出宽高', 'Set both width and height of the storyboard'],
  storyboard_size_off_grid: [
    '分镜输出宽高必须是行列数的正整数倍',
    'Width and height are multiples of the columns and rows',
  ],
  storyboard_shot_invalid: ['分镜镜头设置无效。', 'The settings of this shot are damaged.'],
  storyboard_shot_words_too_long: ['分镜镜头说明无效或过长。', 'The description of the shot is too long.'],
  storyboard_shot_angle_invalid: ['分镜机位角度超出设置范围。', 'The camera can’t turn that far.'],
  storyboard_shot_size_unknown: ['请选择有效的分镜景别。', 'Choose a framing.'],
  storyboard_shots_incomplete: ['请为每个分镜格设置镜头。', 'Give each cell a shot.'],
  storyboard_shots_overlap: ['分镜镜头位置重复。', 'Two shots share a cell.'],
  storyboard_shots_missing: ['分镜计划缺少镜头，请完善各格设置。', 'Some cells have no shot yet.'],
  storyboard_words_too_long: [
    '镜头计划说明过长，请精简各格描述。',
    'The descriptions are too long together. Shorten them.',
  ],
  storyboard_cell_unknown: ['分镜镜头不在当前布局中。', 'There is no such cell.'],
  storyboard_source_kind_unknown: [
    '请选择图片、3D 模型或手绘草图作为分镜来源',
    'Choose a picture, a 3D model or a sketch for the storyboard',
  ],
  storyboard_source_not_kept: [
    '分镜来源必须是当前工程中已保存的素材',
    'A storyboard starts from something kept in this project',
  ],
  storyboard_source_unsuitable: ['该工程素材不能作为分镜来源', 'A storyboard can’t start from this'],
  storyboard_model_unsuitable: ['选中的分镜几何素材不是 3D 模型', 'What was chosen is no 3D model'],
  storyboard_model_not_shown: [
    '分镜计划绑定的 3D 模型与当前预览不一致',
    'The storyboard uses another 3D model than the one shown',
  ],
  storyboard_model_unnamed: ['分镜计划未绑定当前 3D 模型', 'The storyboard doesn’t use this 3D model'],
  storyboard_model_of_another_source: [
    '该 3D 模型没有来自所选图片或手绘静帧的来源记录',
    'This 3D model was not made from the chosen picture',
  ],
  storyboard_angle_invalid: ['请填写有效的水平视角。', 'Enter the angle from the side.'],
  storyboard_tilt_invalid: ['请填写有效的垂直视角。', 'Enter the angle from above.'],
  storyboard_model_unsaved: ['请先将 3D 模型保存到当前工程', 'Save the 3D model in this project first'],
  storyboard_still_of_model: [
    '该分镜计划仍绑定 3D 素材，请重新选择图片；原计划已保留。',
    'The storyboard still uses a 3D model. Choose a picture; the plan is kept.',
  ],
  storyboard_still_of_sketch: [
    '手绘分镜请由 Agent 在手绘节点绘制；图片分镜请重新选择图片。原计划已保留。',
    'Sketched storyboards are drawn by the agent on the sketch. For this one choose a picture. The plan is kept.',
  ],
  storyboard_model_without_edits: [
    '当前图片模型尚未确认分镜参考输入，请选择支持图片编辑的模型。',
    'This model takes no picture to start from. Choose one that edits pictures.',
  ],
  storyboard_size_of_model: [
    '当前图像模型管理输出像素尺寸，请先修改明确指定的输出尺寸参数。',
    'This model decides the size itself. Take the size out of your request.',
  ],
  storyboard_size_outdated: [
    '当前图像模型管理输出像素尺寸，请先清除旧的分镜输出尺寸。',
    'This model decides the size itself. Clear the size of the storyboard.',
  ],
  storyboard_settings_unknown: [
    '当前图片适配器未声明这些显式参数：{names}。原要求已保留，请修改后再提交。',
    'This model doesn’t have these settings: {names}. Change them and try again.',
  ],
  storyboard_ratio_unsupported: [
    '当前图片模型不支持已保存的分镜画幅，请重新选择。',
    'The model can’t make this ratio. Choose another.',
  ],
  storyboard_ratio_conflict: [
    '明确指定的画幅与分镜计划冲突，原要求已保留，请统一后再提交。',
    'Your request and the storyboard name two ratios. Choose one; nothing was changed.',
  ],
  STORYBOARD_IMAGE_SOURCE_RESELECT_REQUIRED: [
    '分镜的来源图片已变化。请重新选择。',
    'The picture of this storyboard has changed. Choose it again.',
  ],
};
