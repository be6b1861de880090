import type { MessageTable } from './message-table.ts';

/** Sounds and voices that are made, recorded or imitated. */
export const SOUND_MAKING_MESSAGES: MessageTable = {
  AUDIO_REFERENCE_TEXT_REQUIRED: [
    '参考录音的自动识别结果未通过校验，请查看音色准备状态。',
    'What is said in the recording was not understood. Look at the voice in the library.',
  ],
  sound_effect_length_invalid: ['音效时长超出支持范围。', 'A sound effect can’t have this length.'],
  sound_effect_local_models_unavailable: [
    '当前环境无法使用本地音效模型。',
    'Models of this computer can’t be used here.',
  ],
  sound_effect_local_comfy_required: [
    '请在推理连接中选择本地 ComfyUI 后再使用本地音效模型。',
    'Choose the ComfyUI of this computer first.',
  ],
  sound_effect_model_files_missing: [
    'ComfyUI 未找到音效模型权重或文字编码器，请核对配置。',
    'ComfyUI lacks the files of the sound model. Check its models.',
  ],
  sound_effect_cloud_models_unavailable: [
    '当前环境无法使用云端音效模型。',
    'Cloud models can’t be used here.',
  ],
  sound_effect_not_returned: ['模型没有返回可播放的音效。', 'The model sent no sound that can be played.'],
  sound_effect_too_long: ['音效超出可编辑范围。', 'The sound is too long to be edited.'],
  sound_effect_format_invalid: ['音效试听格式无效。', 'The sound arrived damaged.'],
  sound_effect_channels_invalid: ['音效试听包含无效声道。', 'The sound arrived damaged.'],
  sound_storage_unavailable: ['当前环境无法保存试听音频。', 'Sounds can’t be saved here.'],
  sound_canvas_changing: [
    '保存音频时画布发生了变化，请重试。',
    'The canvas changed while the sound was saved. Try again.',
  ],
  voice_preview_unavailable: ['当前环境无法试听本地语音。', 'Voices of this computer can’t be tried here.'],
  voice_recordings_unheard: [
    '参考音色的自动识别尚未完成。',
    'What the recordings say is not written down yet.',
  ],
  voice_adjustment_preview_unavailable: [
    '当前环境无法试听音频调整。',
    'Changes of a voice can’t be tried here.',
  ],
  voice_library_unconnected: [
    '音色库服务未连接，请更新应用后重试。',
    'The voice library is not there. Update Fabrio and try again.',
  ],
  voice_changed: ['音色已变化，请重新选择。', 'The voice has changed. Choose it again.'],
  voice_recording_unprepared: [
    '参考音色尚未准备完成，请在音色库中查看。',
    'What this recording says could not be written down. Choose it in the list to try again.',
  ],
  voice_recording_words_changed: [
    '参考文本校验失败，请在音色库中查看。',
    'The words of this recording have been changed. Choose another one.',
  ],
  voice_recording_storage_unavailable: [
    '当前环境无法保存录音，请选择参考录音文件。',
    'Recordings can’t be saved here. Choose a file instead.',
  ],
  voice_recording_answer_invalid: ['录音保存结果异常，请重试。', 'The recording was not saved. Try again.'],
  voice_recogniser_unavailable: [
    '参考音色自动识别服务不可用，请更新应用后重试。',
    'Nothing here can write down what a recording says. Update Fabrio and try again.',
  ],
  voice_import_unavailable: ['音色参考导入服务不可用。', 'Recordings can’t be used as voices here.'],
  voice_imitation_unavailable: ['音色参考服务不可用。', 'Voices can’t be imitated here.'],
  voice_imitation_unsupported: [
    '当前模型不接受参考录音，请选择支持音色克隆的模型。',
    'This model can’t imitate recordings. Choose one that can.',
  ],
  voice_recording_unsupported: [
    '当前环境不支持录音，请选择参考录音文件。',
    'Nothing can be recorded here. Choose a file instead.',
  ],
  microphone_not_allowed: [
    '没有使用麦克风的权限，请在系统或浏览器设置中允许。',
    'Fabrio may not use the microphone. Allow it in the settings of the system or the browser.',
  ],
  microphone_missing: [
    '没有找到麦克风，请连接后重试。',
    'There is no microphone. Connect one and try again.',
  ],
  voice_not_of_model: [
    '当前模型不支持已选音色「{voice}」，请重新选择。',
    'The model doesn’t have the voice “{voice}”. Choose another one.',
  ],
  voice_legacy_files_unreadable: [
    '{count} 个旧音色文件无法读取，旧目录已保留备份，请重新选择这些文件。',
    'Some older voices can’t be read: {count}. A copy of their list is kept; choose these files again.',
  ],
  voice_references_not_prepared: [
    '{count} 个参考音色准备失败，音色文件已保留，可点击失败的音色重试。',
    'Recordings whose words could not be written down: {count}. They are kept; choose one to try again.',
  ],
  voice_reference_not_imported: [
    '音色参考导入未完成，请读取最新项目后重试。',
    'The project changed all the while, so the voice was not ready. Try again.',
  ],
  voice_recording_not_kept: ['录音未加入音色库，请重试。', 'The recording was not kept. Try again.'],
  sound_effect_unfinished: [
    '本地模型生成未完成，请在推理活动中查看。',
    'The model did not finish. Look at the list of tasks.',
  ],
  voice_change_unavailable: ['当前换声服务不可用。', 'Voices can’t be changed now.'],
  voice_imitation_unknown: [
    '无法确认当前模型的参考录音能力。',
    'Nobody knows whether this model can imitate recordings.',
  ],
  model_catalogue_unavailable: ['模型目录服务不可用', 'The list of models is not available'],
};
