/*
 * Sentences for setting up and running the programs that speak with a user's voice, keyed by error
 * code. The many technical reasons why a runtime or model is turned down are folded into four
 * shared pairs, each named for what the user has to correct. Codes with a remedy of their own,
 * such as a missing Python or an absent graphics card, keep separate entries. The finer reason
 * survives only in the code, not in the words shown.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Used where a path is not absolute, for the Python as well as the model folder. It names both, so
 * it stays true whichever of the three codes arrives.
 */
const FULL_PATHS: Sentence = [
  '请填写 Python 和模型目录的完整路径。',
  'Give the full paths of the Python and of the model’s folder.',
];
/**
 * Doesn't say which field is wrong, because its codes range from the whole configuration to the
 * language alone.
 */
const FORM_INVALID: Sentence = [
  '运行环境的设置不完整或无效，请检查每一项。',
  'Something is missing or wrong in these settings. Check each of them.',
];
/**
 * Eight checks of the model folder end here, from a missing file to a damaged weight header. To
 * the user they mean one thing: choose or fetch a complete folder.
 */
const MODEL_INCOMPLETE: Sentence = [
  '所选目录中没有完整的 Qwen3-TTS 模型。',
  'The chosen folder holds no complete Qwen3-TTS model.',
];
/**
 * For a model that may be complete but is of the wrong kind, type, tokenizer or set of speakers.
 * Keep it apart from MODEL_INCOMPLETE, since fetching the same files again wouldn't help.
 */
const MODEL_UNSUPPORTED: Sentence = [
  '目前不支持所选的 Qwen3-TTS 模型。',
  'Fabrio can’t use this Qwen3-TTS model.',
];

/** The settings of the programs that speak with a voice of the user's. */
export const VOICE_PROGRAM_MESSAGES: MessageTable = {
  audio_clone_path_must_be_absolute: FULL_PATHS,
  audio_clone_configuration_invalid: FORM_INVALID,
  audio_clone_configuration_conflict: [
    '运行环境的设置已在别处更改，请重新打开设置。',
    'These settings were changed elsewhere. Open them again.',
  ],
  qwen_tts_python_absolute_required: FULL_PATHS,
  qwen_tts_model_root_absolute_required: FULL_PATHS,
  qwen_tts_runtime_config_invalid: FORM_INVALID,
  qwen_tts_language_invalid: FORM_INVALID,
  qwen_tts_device_dtype_invalid: [
    '所选设备不支持该精度：CPU 只能使用 float32。',
    'The device doesn’t go with this precision: a CPU takes float32 only.',
  ],
  qwen_tts_python_unavailable: ['未找到所填的 Python。', 'There is no Python at this path.'],
  qwen_tts_worker_unavailable: [
    '缺少运行 Qwen3-TTS 的程序 qwen_tts_clone_worker.py。',
    'The program that runs Qwen3-TTS is missing: qwen_tts_clone_worker.py.',
  ],
  qwen_tts_model_root_invalid: MODEL_INCOMPLETE,
  qwen_tts_model_file_missing: MODEL_INCOMPLETE,
  qwen_tts_model_file_invalid: MODEL_INCOMPLETE,
  qwen_tts_model_metadata_invalid: MODEL_INCOMPLETE,
  qwen_tts_model_metadata_too_large: MODEL_INCOMPLETE,
  qwen_tts_weight_index_invalid: MODEL_INCOMPLETE,
  qwen_tts_weight_header_invalid: MODEL_INCOMPLETE,
  qwen_tts_weight_incomplete: MODEL_INCOMPLETE,
  qwen_tts_base_required: MODEL_UNSUPPORTED,
  qwen_tts_task_model_required: MODEL_UNSUPPORTED,
  qwen_tts_model_type_unsupported: MODEL_UNSUPPORTED,
  qwen_tts_tokenizer_12hz_required: MODEL_UNSUPPORTED,
  qwen_tts_speakers_invalid: MODEL_UNSUPPORTED,
  qwen_tts_compatible_python_missing: [
    '它需要带有 qwen-tts 的 Python：可以下载，也可以在自己的 Python 中运行 pip install qwen-tts。',
    'It needs a Python with qwen-tts: fetch one, or run in your own: pip install qwen-tts',
  ],
  qwen_tts_reference_required: ['请选择要模仿的录音。', 'Choose the recording whose voice it is to have.'],
  qwen_tts_device_unavailable: [
    '未找到所选的显卡，请在模型设置中改用 CPU。',
    'The chosen graphics card was not found. Choose the CPU in the model settings.',
  ],
  qwen_tts_failed: [
    '语音模型没有完成，请检查内存和模型文件。',
    'The speech model did not finish. Check the memory and the files of the model.',
  ],
};
