import type { MessageTable } from './message-table.ts';

/** Subtitles that are removed from films or made from speech. */
export const SUBTITLE_TOOL_MESSAGES: MessageTable = {
  subtitle_erasure_unknown: [
    '请选择字幕轨删除、自动识别修复或指定区域修补。',
    'Choose how the subtitles are to go.',
  ],
  subtitle_erasure_program_missing: [
    '自动字幕消除的专用模型服务未正确装配。',
    'The models that remove subtitles are not set up.',
  ],
  subtitle_area_invalid: ['请指定视频内有效的字幕修补区域。', 'Mark an area within the picture.'],
  subtitle_area_at_edge: [
    '修补区域需在视频四边至少保留 2 像素，以便采样周围画面。',
    'Leave at least 2 pixels between the area and each edge of the picture.',
  ],
  subtitle_times_invalid: [
    '请指定视频时长内有效的字幕修补起止时间。',
    'Choose a part that lies within the video.',
  ],
  subtitle_track_missing: [
    '视频没有独立字幕轨。画面中的字幕请使用“指定区域修补”，不能通过删除字幕轨消除。',
    'This video has no subtitle track. Subtitles that stand in its picture go by mending that area.',
  ],
  subtitles_required: ['请先选择现有字幕再导出带字幕视频。', 'Choose the subtitles first.'],
  subtitles_incomplete: [
    '字幕输出尚未齐备，未保存部分结果。',
    'The subtitles are incomplete. Nothing was saved.',
  ],
  subtitle_film_unreadable: [
    '无法读取视频信息，请重新选择原视频。',
    'This video can’t be read. Choose it again.',
  ],
  subtitle_film_silent: [
    '视频没有音轨，无法识别语音生成字幕。',
    'This video has no sound to make subtitles from.',
  ],
  subtitle_recogniser_missing: [
    '字幕语音识别服务未正确装配，请检查本地语音识别环境。',
    'Nothing here recognises speech.',
  ],
  subtitle_model_undeclared: [
    '字幕修复模型声明无效。',
    'A model for subtitles is not named as it should be in config/media-tools.json.',
  ],
  subtitle_models_missing: [
    '自动字幕消除需要 PP-OCRv4 与 LaMa 权重，请配置共享模型目录。',
    'Removing subtitles needs PP-OCRv4 and LaMa. Add the folder that holds them.',
  ],
  subtitle_model_size_mismatch: [
    '字幕修复权重大小与配置不一致。',
    'A model for subtitles is not the reviewed one. Install it again.',
  ],
  subtitle_model_mismatch: [
    '字幕修复权重校验失败，请检查原模型文件。',
    'A model for subtitles is not the reviewed one. Install it again.',
  ],
  subtitle_removal_tools_missing: [
    '自动字幕消除需要现有 Python（OpenCV、ONNXRuntime、PyTorch）和 FFmpeg。',
    'Removing subtitles needs a Python with OpenCV, ONNX Runtime and PyTorch, and FFmpeg.',
  ],
  subtitle_removal_not_installed: [
    '去除画面里的字幕需要先下载两个模型。',
    'Removing subtitles from the picture needs two models first.',
  ],
  film_repair_unconfigured: [
    '局部修补需要先下载修补模型。',
    'Mending a part of a video needs the models for it first.',
  ],
  film_repair_tools_missing: [
    '局部修补需要带 OpenCV、ONNX Runtime 和 PyTorch 的 Python，以及 FFmpeg。',
    'Mending a part of a video needs a Python with OpenCV, ONNX Runtime and PyTorch, and FFmpeg.',
  ],
  subtitle_search_area_too_small: [
    '请指定视频内至少 16 像素宽高的字幕识别区域。',
    'Mark an area of at least 16 × 16 pixels.',
  ],
  subtitle_search_area_outside: [
    '字幕识别区域取整后超出原视频边界，请向内调整。',
    'The marked area leaves the picture. Make it smaller.',
  ],
  subtitle_search_times_invalid: [
    '请指定原视频时间轴内有效的字幕修复起止时间。',
    'Choose a part that lies within the video.',
  ],
  subtitle_removal_unconfigured: [
    '自动字幕修复配置无效。',
    'Removing subtitles needs models of your own. Name them in config/media-tools.json.',
  ],
  subtitle_removal_unrecorded: ['自动字幕消除没有返回有效处理记录。', 'Removing the subtitles failed.'],
  subtitle_removal_incomplete: [
    '自动字幕消除结果与原时间轴或遮罩记录不一致。',
    'Removing the subtitles failed: frames are missing.',
  ],
  subtitle_removal_device_changed: [
    '字幕修复实际运行设备与配置不一致。',
    'Removing the subtitles ran on another device than the chosen one.',
  ],
  subtitle_speech_missing: [
    '视频中没有识别到可用语音，没有生成字幕。',
    'Nobody speaks in this video. There are no subtitles.',
  ],
  subtitle_speech_times_invalid: ['字幕识别结果的时间码无效。', 'The listening model returned wrong times.'],
  subtitle_speech_words_invalid: [
    '字幕识别结果包含无效文字。',
    'The listening model returned damaged words.',
  ],
  whisper_configuration_invalid: ['字幕识别配置无效。', 'The settings of the listening model are damaged.'],
  whisper_missing: [
    '字幕识别需要本地 Whisper 环境和模型，请配置语音识别 Python 与权重路径。',
    'Subtitles from speech need Whisper. Name its Python and its model in the settings.',
  ],
  whisper_model_missing: [
    '识别语音需要先下载 Whisper 模型。',
    'Writing down what is said needs the model of Whisper first.',
  ],
  whisper_model_mismatch: [
    '字幕识别权重不完整或与配置不一致，请检查原模型文件。',
    'The listening model is incomplete. Install it again.',
  ],
  whisper_failed: [
    '字幕识别失败，请检查本地 Whisper 环境和权重。',
    'The listening model failed. Check its Python and its files.',
  ],
  whisper_answer_invalid: ['字幕识别没有返回有效结果。', 'The listening model answered nothing usable.'],
  speech_program_missing: ['安装包缺少内置语音识别程序', 'Fabrio’s own program for speech is missing.'],
  speech_model_changed_meanwhile: [
    '语音模型在校验中发生变化',
    'The model for speech changed while it was checked. Try again.',
  ],
  speech_recognition_timeout: ['语音识别超时', 'Listening took too long'],
  ASR_WORKER_REPORTED_FAILURE: ['语音识别失败', 'Listening failed'],
  subtitle_time_not_whole: ['请输入有效的整数时间。', 'Enter a whole number'],
  subtitle_time_beyond_film: [
    '字幕时间不能超出关联视频的时长。',
    'A subtitle can’t last longer than its video.',
  ],
};
