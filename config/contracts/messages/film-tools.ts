import type { MessageTable } from './message-table.ts';

/** The tools that work on films: tracking, drawn animations, colours. */
export const FILM_TOOL_MESSAGES: MessageTable = {
  drawing_film_layers_too_large: [
    '绘图动画：视频导出图层缓存总面积不能超过 1600 万像素。',
    'Drawing: its layers have more than 16 million pixels together. Make some of them smaller.',
  ],
  drawing_film_program_missing: [
    '绘图动画处理环境不可用。',
    'The program that makes videos of drawings can’t be used.',
  ],
  drawing_film_picture_changed: [
    '导出期间动画图片发生变化，请重新执行。',
    'A picture of the animation changed meanwhile. Start again.',
  ],
  drawing_film_sound_changed: [
    '导出期间动画声音发生变化，请重新执行。',
    'A sound of the animation changed while its video was made. Try again.',
  ],
  drawing_film_sound_missing: ['动画使用的项目声音已不可用。', 'A sound of this animation is gone.'],
  drawing_film_picture_missing: ['动画使用的项目图片已不可用。', 'A picture of this animation is gone.'],
  drawing_film_picture_too_large: [
    '动画图片不能超过 32 MB。',
    'A picture in an animation can have 32 MB at most.',
  ],
  drawing_film_tools_missing: [
    '绘图动画导出需要本地 CPU Python（Pillow）、中文字体和 FFmpeg，请检查处理环境。',
    'This needs FFmpeg and a font with Chinese letters.',
  ],
  tracking_plan_given_twice: [
    '跟踪方案只能选择内联设置或已注册方案资产，不能同时指定。',
    'Choose tracking settings or a file with them, not both.',
  ],
  tracking_plan_file_required: [
    '请选择当前项目中的跟踪方案 JSON 资产。',
    'Choose a file of this project with tracking settings.',
  ],
  tracking_targets_invalid: ['请设置 1 至 10 个独立跟踪对象。', 'Follow 1 to 10 objects.'],
  tracking_plan_too_large: [
    '跟踪设置过大，请减少校正关键帧。',
    'There are too many corrections. Remove some.',
  ],
  tracking_source_digest_invalid: [
    '原视频身份无效。',
    'The settings don’t say properly for which video they are.',
  ],
  tracking_loss_policy_unknown: ['跟踪丢失处理方式无效。', 'Choose what happens where an object is lost.'],
  tracking_occluder_unknown: [
    '前景遮挡引用了不存在的对象。',
    'An object that should stand in front is gone.',
  ],
  tracking_changes_nothing: [
    '请添加局部效果或启用防抖/主体跟随，不会复制原视频冒充处理。',
    'Add an effect, or let the picture follow the object. So far nothing would change.',
  ],
  tracking_target_id_invalid: [
    '跟踪对象身份重复或无效。',
    'Two objects share a name, or one has none that can be used.',
  ],
  tracking_mode_unknown: ['请选择固定在画面、点、平面或局部变形方式。', 'Choose how the object is followed.'],
  tracking_target_unnamed: ['请填写对象名称。', 'Give the object a name.'],
  tracking_corrections_count_invalid: [
    '每个对象需设置 1 至 128 个校正关键帧。',
    'An object can have up to 128 corrections.',
  ],
  tracking_start_corners_missing: [
    '每个跟踪对象都需要起始帧四角；后续可设置隐藏和重新捕获。',
    'Mark each object in the first picture of the video.',
  ],
  tracking_layers_limit: ['每个对象最多支持 8 个局部效果层。', 'An object can have up to 8 effects.'],
  tracking_corrections_out_of_order: [
    '校正关键帧时间必须递增且不能重复。',
    'The corrections follow one another in time.',
  ],
  tracking_visibility_invalid: ['对象可见状态无效。', 'Say whether the object is in the picture.'],
  tracking_corners_required: [
    '请按左上、右上、右下、左下指定四角。',
    'Mark the four corners, from the top left onwards.',
  ],
  tracking_corner_invalid: ['跟踪四角无效。', 'One of the corners can’t be used.'],
  tracking_corners_crossed: [
    '四角必须顺时针排列，且不能交叉或重叠。',
    'The corners must not cross or lie upon one another.',
  ],
  tracking_effect_unknown: ['局部效果类型无效。', 'Choose an effect that there is.'],
  tracking_effect_switch_invalid: ['效果开关无效。', 'Say whether the effect is on.'],
  tracking_text_invalid: ['请填写不超过 160 字的贴面文字。', 'Write the text, of at most 160 characters.'],
  tracking_picture_required: [
    '图片或 Logo 必须选择当前项目中的图片资产。',
    'Choose a picture of this project.',
  ],
  tracking_colour_invalid: ['请填写有效的十六进制颜色。', 'Choose a colour.'],
  tracking_effect_area_invalid: ['局部效果范围必须位于对象内。', 'The effect lies within its object.'],
  tracking_fill_unknown: [
    '复杂模型修复尚未接入；请选择简单底色或边缘插值修补。',
    'Fill the place with one colour, or from its edges.',
  ],
  tracking_occlusion_invalid: ['前景遮挡关系无效。', 'It can’t be told which object stands in front.'],
  tracking_strokes_limit: ['蒙版涂抹过多，请清理后重试。', 'Too much is brushed over. Remove some of it.'],
  tracking_stroke_invalid: ['蒙版笔画无效。', 'What was brushed over can’t be read.'],
  tracking_motion_target_required: [
    '请选择用于防抖或跟随的对象。',
    'Choose the object that the picture follows.',
  ],
  tracking_format_unknown: ['重构图画幅无效。', 'Choose a format for the picture.'],
  tracking_value_out_of_range: [
    '跟踪设置中有一个值超出范围。',
    'A value of the tracking settings is out of its range.',
  ],
  tracking_setting_unknown: [
    '跟踪设置包含无效内容。',
    'The tracking settings hold something that is unknown.',
  ],
  tracking_recipe_unavailable: [
    '已保存的跟踪方案 JSON 资产不可用或超过 64 KiB。',
    'The saved tracking is gone, or larger than 64 KiB.',
  ],
  tracking_recipe_changed: [
    '已保存的跟踪方案内容已改变，请重新导入后再处理。',
    'The saved tracking has changed. Import it again.',
  ],
  tracking_recipe_unbound: [
    '引用的跟踪方案必须绑定原视频 SHA256。',
    'The saved tracking doesn’t say for which video it is.',
  ],
  tracking_recipe_size_changed: [
    '已保存的跟踪方案文件大小已改变或超过 64 KiB。',
    'The saved tracking has changed, or is larger than 64 KiB.',
  ],
  tracking_recipe_too_large: [
    '跟踪方案 JSON 不能超过 64 KiB；请引用方案正文，不要引用完整逐帧轨迹档案。',
    'The saved tracking is larger than 64 KiB. Choose the settings, not the data of every frame.',
  ],
  tracking_program_missing: [
    '视频跟踪处理环境不可用。',
    'The program that follows things in videos can’t be used.',
  ],
  tracking_film_changed: [
    '跟踪方案对应的原视频已改变，请重新选择跟踪区域。',
    'The video has changed. Mark its objects again.',
  ],
  tracking_film_changed_meanwhile: [
    '处理期间原视频发生变化，请重新执行。',
    'The video changed meanwhile. Start again.',
  ],
  tracking_picture_missing: ['所选贴面图片已不可用。', 'The chosen picture is gone.'],
  tracking_picture_too_large: ['贴面图片不能超过 32 MB。', 'The picture is larger than 32 MB.'],
  tracking_tools_missing: [
    '视频跟踪需要本地 CPU Python（OpenCV、NumPy、Pillow）和 FFmpeg，请检查处理环境。',
    'This needs FFmpeg.',
  ],
  tracking_font_missing: ['请配置贴面文字使用的中文字体路径。', 'Texts need a font, and none was found.'],
  tracking_correction_outside: ['校正关键帧超出视频时长。', 'A correction lies after the end of the video.'],
  tracking_export_format_unsupported: [
    '请选择受支持的跟踪数据导出格式。',
    'Choose a format for the tracking data.',
  ],
  tracking_export_changed_meanwhile: [
    '导出期间视频或跟踪数据发生变化，导出文件已保留，尚未提交。',
    'The video or its tracking data changed meanwhile. Start again.',
  ],
  tracking_export_film_untracked: [
    '请在已完成跟踪与局部合成的视频节点上导出；原视频不需要重新跟踪。',
    'Choose a video that “Track and compose” has made.',
  ],
  tracking_export_film_changed: [
    '当前视频已改变，请重新选择已保存的跟踪结果。',
    'The video has changed. Choose the tracked one again.',
  ],
  tracked_film_changed: ['跟踪数据对应的原视频内容已改变。', 'The video that was tracked has changed.'],
  tracked_film_exchanged: ['跟踪数据对应的原视频身份已改变。', 'The video that was tracked has changed.'],
  tracking_data_missing: [
    '未找到唯一对应的已保存跟踪数据；不会重新执行跟踪。',
    'The tracking data of this video are gone.',
  ],
  tracking_data_changed: ['已保存的跟踪数据内容已改变。', 'The tracking data of this video have changed.'],
  tracking_data_damaged: [
    '跟踪数据不是有效的 JSON，原数据已保留。',
    'The tracking data of this video are damaged.',
  ],
  tracking_data_too_large: [
    '已保存的跟踪数据大小已改变或超过安全读取范围。',
    'The tracking data of this video have changed, or are too large.',
  ],
  tracking_data_size_changed: [
    '已保存的跟踪数据大小已改变。',
    'The tracking data of this video have changed.',
  ],
  tracking_data_incomplete: [
    '跟踪数据的来源、时间轴或四角记录不完整，原视频与数据已保留。',
    'The tracking data don’t belong to this video, or are incomplete.',
  ],
  color_reference_with_lut: [
    '请单独使用参考调色，不要同时叠加其他 LUT。',
    'Take the colours of a reference or of a LUT, not of both.',
  ],
  color_reference_time_invalid: [
    '参考调色的时间点无效。',
    'The chosen moment of the reference can’t be used.',
  ],
  color_reference_missing: [
    '参考调色素材不可用，请重新选择。',
    'The reference for the colours is gone. Choose another.',
  ],
  color_reference_changed: [
    '参考调色素材已改变，请重新选择。',
    'The reference for the colours has changed. Choose it again.',
  ],
  color_reference_file_changed: [
    '参考调色素材内容已改变，请重新导入。',
    'The file of the reference has changed. Import it again.',
  ],
  color_reference_unreadable: ['调色分析帧无效。', 'The colours of the reference can’t be read.'],
  film_timeline_unreadable: [
    '无法读取视频时间轴，或视频超出跟踪处理范围。',
    'The frames of this video can’t be read.',
  ],
  film_too_long_to_track: [
    '当前本地跟踪支持 10 分钟以内、至多 18000 帧、每秒不超过 120 帧的视频。',
    'Videos of up to 10 minutes, 18,000 frames and 120 frames per second can be worked on.',
  ],
  film_too_large_to_track: [
    '源视频尺寸超出本地安全解码范围，请先缩小视频副本后处理；原素材会保留。',
    'The picture is too large. Make a smaller copy first.',
  ],
  film_marked_as_turned: [
    '请先将旋转元数据应用到视频画面，再进行跟踪。',
    'This video is only marked as turned. Make a copy that is.',
  ],
  film_frames_uneven: [
    '当前跟踪需要从零开始的恒定帧率，请先转换视频时间轴。',
    'The frames of this video don’t follow each other evenly. Make a copy of a constant frame rate.',
  ],
  region_result_unreadable: [
    '模型结果时间轴不可读；原结果保留。',
    'The frames of the model’s result can’t be read. The result is kept.',
  ],
  region_result_uneven: [
    '模型结果没有可确认的恒定帧率；原结果保留。',
    'The frames of the model’s result don’t follow each other evenly. The result is kept.',
  ],
  drawing_film_busy: [
    '该动画正在导出，请等待原任务结束。',
    'This video is being made already. Wait until it is done.',
  ],
  film_enlarging_needs_room: [
    '磁盘空间不足：视频超分还需要 {room} 可用空间。',
    'The disk is too full to enlarge this video: {room} more are needed.',
  ],
  subtitle_removal_timeout: [
    '自动字幕消除超过处理时间限制。',
    'Removing the subtitles took too long. Choose a part of the video.',
  ],
  DRAWING_EXPORT_FORMAT_INVALID: [
    '绘图动画：导出格式应为 MP4 或透明 MOV。',
    'Drawing: its video is an MP4, or a transparent MOV.',
  ],
  DRAWING_SOURCE_NODE_INVALID: [
    '绘图动画：请选择内置手绘动画源节点；不能从普通视频或其他节点借用手绘方案。',
    'Drawing: choose a card that holds a drawing.',
  ],
  DRAWING_EXPORT_SETTINGS_INVALID: [
    '绘图动画：settings 须为包含完整 scene 的对象；复用当前已保存方案时应省略 settings。',
    'Drawing: what is to become a video is not complete.',
  ],
  DRAWING_SCENE_REQUIRED: [
    '绘图动画：缺少手绘方案。请读取当前手绘节点，省略 settings 复用已保存方案，或在 settings.scene 中提供完整方案。',
    'Drawing: there is nothing drawn yet.',
  ],
  DRAWING_SCENE_VERSION_UNSUPPORTED: [
    '绘图动画：不支持该方案版本；当前仅支持 version:1。请读取并修正当前方案，不要在 settings 根级猜填版本。',
    'Drawing: another version of Fabrio has made it, and this one can’t read it.',
  ],
};
