/*
 * Maps codes for rejected image-tool settings to a pair of texts, Chinese first and English
 * second, covering brushed masks, borders, marked regions, panoramas and hints at an object. It is
 * plain data: nothing here checks a setting or picks a language. The table is closed with `as
 * const satisfies MessageTable`, which checks its shape yet keeps every code as a literal key in
 * its type, where a `: MessageTable` annotation would drop them. No text has a slot in braces, so
 * limits are written out: the 64 hints of `subject_hints_limit` stand in both languages and must
 * be changed in both.
 */
import type { MessageTable } from './message-table.ts';

/**
 * Only the English half is shared, because the Chinese texts name the axis and the kind of point
 * while the English does not. `stroke_point_x_outside` and `stroke_point_y_outside` thus differ in
 * Chinese (横坐标, 纵坐标) and read the same in English. Eight entries use it: x and y for strokes,
 * corrections, the picked colour and hints. A new wording therefore has to suit all four kinds of
 * point. It needs no `as const`, since a `const` string keeps its literal type by itself. Like the
 * two pairs below, it must stand above the table, which reads it while the module loads.
 */
const POINT_OUTSIDE = 'A point lies outside the picture.';
/**
 * Shared whole, in both languages, by `correction_stroke_invalid` and `correction_point_invalid`:
 * a bad stroke and a bad point inside one stay distinct as codes but look the same to the reader.
 * The codes for points outside the picture and for too many strokes or points keep their own
 * texts, as those tell the user something more exact. `as const` is needed here even though the
 * table has its own, because that one does not reach into a constant named by reference; without
 * it the type would widen to `string[]` and no longer say that there are exactly two texts.
 */
const CORRECTION_DAMAGED = ['主体调整笔划无效。', 'A correction of the subject can’t be read.'] as const;
/**
 * Six `subject_mask_` codes end here, whether the mask itself, an unknown setting, its version,
 * its kind, its asset or its digest is at fault. The user can do the same thing in each case,
 * which is to correct the mask again, so the text leaves the cause out; only the code still tells
 * it. Someone tracing a report needs that code, not the sentence. The six keys point at one and
 * the same array, and `as const` makes it readonly for the type checker only, so a write at run
 * time would show under all six.
 */
const MASK_DAMAGED = [
  '已保存的主体蒙版无法使用，请重新调整。',
  'The corrected mask can’t be used. Correct it again.',
] as const;

/** What is wrong with the settings of an image tool. */
export const PICTURE_SETTING_MESSAGES = {
  picture_action_unknown: ['未声明此图片动作。', 'There is no such tool for pictures.'],
  picture_settings_invalid: ['设置无效。', 'The settings can’t be read.'],
  picture_settings_too_large: [
    '蒙版过大，请减少笔划。',
    'Too much is brushed over. Remove some of the strokes.',
  ],
  picture_edge_unknown: ['边缘处理无效。', 'Choose how the edge is treated.'],
  picture_tool_takes_no_words: [
    '此本地工具按蒙版和边界处理；文字替换请使用模型重绘。',
    'This tool goes by what is marked and takes no words. Use a model to have something drawn anew.',
  ],
  layer_mode_unknown: ['图层拆分方式无效。', 'Choose how the picture is split into layers.'],
  layer_words_invalid: ['指定元素要求须为文字。', 'Write in words which elements to split off.'],
  layer_elements_with_mask: [
    '逐元素拆分不能混用旧主体蒙版；请切换为主体与背景模式后继续调整原选区。',
    'Single elements can’t be split off with the mask of a subject. Choose subject and background to go on with that mask.',
  ],
  layer_background_switch_invalid: [
    '请选择是否保留剩余背景。',
    'Say whether the rest of the picture is kept as background.',
  ],
  erase_preset_unknown: ['擦除预设无效。', 'Choose what to erase.'],
  erase_strokes_required: ['请先在图片上涂抹要处理的区域。', 'Brush over what to work on first.'],
  erase_padding_out_of_range: ['选区外扩超出范围。', 'The marked area can’t grow by that much.'],
  erase_padding_not_whole: ['选区外扩需为整数像素。', 'The marked area grows by whole pixels.'],
  erase_points_limit: ['蒙版点数过多。', 'Too much is brushed over. Remove some of the strokes.'],
  erase_stroke_invalid: ['蒙版笔划无效。', 'What was brushed over can’t be read.'],
  brush_size_out_of_range: ['画笔大小超出范围。', 'The brush is too small or too large.'],
  stroke_point_x_outside: ['横坐标超出范围。', POINT_OUTSIDE],
  stroke_point_y_outside: ['纵坐标超出范围。', POINT_OUTSIDE],
  correction_strokes_limit: [
    '主体调整笔划过多。',
    'There are too many corrections. Remove some of the strokes.',
  ],
  correction_points_limit: [
    '主体调整点数过多。',
    'There are too many corrections. Remove some of the strokes.',
  ],
  correction_stroke_invalid: CORRECTION_DAMAGED,
  correction_point_invalid: CORRECTION_DAMAGED,
  correction_point_x_outside: ['主体调整横坐标超出范围。', POINT_OUTSIDE],
  correction_point_y_outside: ['主体调整纵坐标超出范围。', POINT_OUTSIDE],
  outpaint_words_invalid: ['扩图要求无效或过长。', 'The words for the new borders are too long.'],
  outpaint_margin_out_of_range: ['扩展边界超出范围。', 'A border can grow by up to half of the picture.'],
  outpaint_scale_unknown: ['扩展比例无效。', 'Choose how much the picture grows.'],
  outpaint_format_unknown: ['扩展画幅无效。', 'Choose a format for the picture.'],
  outpaint_resolution_unknown: ['扩展分辨率无效。', 'Choose a resolution for the picture.'],
  outpaint_border_required: ['请设置至少一个扩展边界。', 'Choose at least one border that grows.'],
  outpaint_picture_size_invalid: ['原图尺寸无效。', 'The picture is too large, or its size can’t be read.'],
  outpaint_size_invalid: [
    '扩展尺寸无效或超过上限。',
    'The picture would stay as it is, or become too large.',
  ],
  outpaint_result_too_large: ['输出尺寸超过上限。', 'The picture would become too large.'],
  outpaint_result_too_small: [
    '输出分辨率无法保留原图区域。',
    'At that resolution, nothing would be left of the picture itself.',
  ],
  region_invalid: ['局部修补选区无效。', 'The marked area can’t be read.'],
  region_setting_unknown: [
    '局部修补选区包含未声明字段。',
    'The marked area comes with settings that are unknown.',
  ],
  region_mode_unknown: [
    '请选择框选、画笔或同色域选区。',
    'Mark the area with a frame, with the brush or by its colour.',
  ],
  region_frame_out_of_range: ['标记区域超出范围。', 'The marked area has to lie within the picture.'],
  region_frame_outside: ['标记区域需位于图片内。', 'The marked area has to lie within the picture.'],
  region_colour_required: ['请在原图上点击要选择的颜色。', 'Click on a colour in the picture.'],
  region_colour_x_outside: ['取色横坐标超出范围。', POINT_OUTSIDE],
  region_colour_y_outside: ['取色纵坐标超出范围。', POINT_OUTSIDE],
  region_tolerance_out_of_range: [
    '颜色容差超出范围。',
    'The colours can’t differ that much from the chosen one.',
  ],
  region_tolerance_not_whole: ['颜色容差需为整数。', 'How much the colours may differ is a whole number.'],
  region_neighbours_switch_invalid: [
    '相邻区域选项无效。',
    'Say whether only what touches the chosen place is taken.',
  ],
  region_words_required: ['请填写标记区域的编辑要求。', 'Write what should change in the marked part.'],
  panorama_poles_unknown: ['请选择顶部、底部或两者。', 'Choose the top, the bottom or both.'],
  panorama_range_unknown: ['请选择有效的修补范围。', 'Choose how far the repair reaches.'],
  panorama_range_damaged: ['修补范围几何配置无效。', 'This range of the repair can’t be used.'],
  grid_replacement_invalid: [
    '请选择当前工程的替换图片及有效的宫格位置。',
    'Choose a picture of this project and the cell that it replaces.',
  ],
  subject_method_unknown: ['处理方式无效。', 'Choose how the subject is found.'],
  subject_method_given_twice: ['请仅选择一种处理方式。', 'Choose only one way to find the subject.'],
  subject_model_unknown: ['请选择已声明的抠图模型。', 'Choose a model that finds subjects.'],
  subject_search_switch_invalid: ['重新识别选项无效。', 'Say whether the subject is looked for again.'],
  subject_marks_required: [
    '请绑定已有主体选区，并标记保留主体和剔除背景的提示。',
    'Mark on the mask what belongs to the subject and what to the background.',
  ],
  subject_edge_needs_selection: [
    '边缘细化必须沿用当前已保存的原生选区，不能混合画笔改透明度。',
    'Only the edge of a saved selection can be refined, without strokes of the brush.',
  ],
  subject_edge_invalid: ['边缘细化配置无效。', 'How the edge is refined can’t be read.'],
  subject_edge_files_required: [
    '边缘细化需要当前项目已登记的实例及执行证书。',
    'The selection whose edge is to be refined is not in this project.',
  ],
  subject_frame_invalid: ['对象选框格式无效。', 'The frame around the object can’t be read.'],
  subject_frame_out_of_range: [
    '对象选框超出范围。',
    'The frame around the object has to lie within the picture.',
  ],
  subject_frame_outside: [
    '对象选框须在原图范围内。',
    'The frame around the object has to lie within the picture.',
  ],
  subject_mask_invalid: MASK_DAMAGED,
  subject_mask_setting_unknown: MASK_DAMAGED,
  subject_mask_version_unknown: MASK_DAMAGED,
  subject_mask_kind_unknown: MASK_DAMAGED,
  subject_mask_asset_invalid: MASK_DAMAGED,
  subject_mask_digest_invalid: MASK_DAMAGED,
  subject_hints_need_search: [
    '对象选区提示需要显式启用重新识别。',
    'Hints only help when the subject is looked for again.',
  ],
  subject_hints_with_strokes: [
    '稀疏对象提示不能与旧版硬笔刷混用；原方案不会被改写。',
    'Use hints or strokes of the brush, not both.',
  ],
  subject_hints_invalid: ['对象选区提示格式无效。', 'The hints at the object can’t be read.'],
  subject_hints_limit: ['对象选区最多使用 64 个稀疏提示点。', 'An object can have up to 64 hints.'],
  subject_hints_required: ['请提供稀疏提示点或对象选框。', 'Click on the object, or draw a frame around it.'],
  subject_hints_none_kept: [
    '首次对象识别需要保留提示点或对象选框。',
    'Click on what belongs to the object, or draw a frame around it.',
  ],
  subject_state_invalid: [
    '对象迭代状态须为当前项目的原生预测资产，不是图片或文件路径。',
    'The earlier selection of this object can’t be used. Select the object again.',
  ],
  subject_hint_invalid: ['对象提示点无效。', 'A hint at the object can’t be read.'],
  subject_hint_x_outside: ['对象提示横坐标超出范围。', POINT_OUTSIDE],
  subject_hint_y_outside: ['对象提示纵坐标超出范围。', POINT_OUTSIDE],
} as const satisfies MessageTable;
