/*
 * Turns error codes about voices into Chinese and English sentences: finding and starting the
 * speech programs, speaking, changing the voice of a recording, keeping the voice library, and
 * using reference recordings in cards. Codes that leave the user with the same thing to do share
 * one of the constants below; the rest have their own pair. Some entries carry placeholders,
 * {reason}, {count} and {max}, which must keep the same names in both languages. With count 120
 * and max 50, the folder message would read "This folder holds 120 voices, and at most 50 can be
 * added."
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Covers a CosyVoice setup that was found or configured but can't be used: invalid settings, a
 * configured folder that isn't there, an unconfirmed interface or a program that couldn't be
 * launched. When no CosyVoice was found at all, cosyvoice_runtime_not_found has its own sentence,
 * since the folder must then be chosen and not checked. A program that started and then ended is
 * also kept apart, because that one points to graphics memory as well.
 */
const RUNTIME_FILES: Sentence = [
  '语音运行环境不完整，请在模型设置中检查它的目录和 Python。',
  'The speech program is not complete. Check its folder and its Python in the model settings.',
];
/**
 * Used when something already answers at the speech service's port but its identity couldn't be
 * verified or its configuration doesn't match. The remedy is to close that program.
 * COSYVOICE_PORT_OF_ANOTHER_USER is a separate entry, because there the program belongs to another
 * user of the computer, who has to log out, and the sentence also assures that no text was sent.
 */
const OTHER_LISTENER: Sentence = [
  '语音服务的端口被其他程序占用，请关闭该程序后重试。',
  'Another program uses the port of the speech service. Close it and try again.',
];
/**
 * Serves both the reference recording and the source of a conversion, so the wording says only
 * "the recording". The bound is exclusive: 29.9 seconds fits the sentence, 30 doesn't. The number
 * is written out in both languages and doesn't come from a placeholder, so a changed limit has to
 * be changed here by hand. It is a different rule from voice_recording_duration_out_of_range,
 * which asks for 3 to 10 seconds.
 */
const RECORDING_TOO_LONG: Sentence = [
  '录音需要短于 30 秒。',
  'The recording has to be shorter than 30 seconds.',
];
/**
 * Unknown, ambiguous and unavailable voices all end in the same request to choose another. An
 * ambiguous name is thus reported as a voice the model doesn't have; only the code still tells the
 * three apart.
 */
const VOICE: Sentence = [
  '当前模型没有所选音色，请重新选择。',
  'The model doesn’t have this voice. Choose another one.',
];
/**
 * For a pack that is invalid or that the runtime doesn't support. It suggests another voice and
 * not another model. COSYVOICE_VOICE_PACK_AUTHORITY_UNAVAILABLE allows either, because there the
 * chosen model isn't the local one that takes packs.
 */
const PACK: Sentence = [
  '所选音色包不能用于当前模型，请改用其他音色。',
  'The model can’t use this pack of voices. Choose another voice.',
];
/**
 * For RVC conversions that failed or gave invalid output. Neither code tells whether the voice
 * file or the program is to blame, so the sentence names both. Two causes that are known before
 * converting have entries of their own: a weight outside the registered folders and a missing
 * source recording. Words changed here reach both codes, whereas voice_file_format_invalid and
 * voice_file_format_unsupported each write out the same pair and have to be changed together.
 */
const WEIGHT: Sentence = [
  '换声没有成功，请检查音色权重和 RVC 运行环境。',
  'The voice could not be changed. Check the voice file and the RVC program.',
];

/** Voices, and what speaks with them. */
export const VOICE_MESSAGES: MessageTable = {
  cosyvoice_runtime_not_found: [
    '未找到 CosyVoice 运行环境，请在模型设置中选择它的目录。',
    'No CosyVoice was found on this computer. Choose its folder in the model settings.',
  ],
  cosyvoice_runtime_configuration_invalid: RUNTIME_FILES,
  cosyvoice_configured_runtime_not_found: RUNTIME_FILES,
  cosyvoice_installed_api_unconfirmed: RUNTIME_FILES,
  cosyvoice_model_components_missing: [
    '语音模型缺少文件，请重新下载。',
    'Files of the speech model are missing. Download it again.',
  ],
  cosyvoice_model_directory_selection_required: [
    '找到多个语音模型，请在模型设置中选择一个。',
    'There are several speech models. Choose one in the model settings.',
  ],
  cosyvoice_local_model_required: ['请先下载语音模型。', 'Download the speech model first.'],
  cosyvoice_active_runtime_identity_unverified: OTHER_LISTENER,
  cosyvoice_active_runtime_configuration_mismatch: OTHER_LISTENER,
  cosyvoice_runtime_spawn_failed: RUNTIME_FILES,
  cosyvoice_runtime_exited: [
    '语音服务启动后退出了，请检查运行环境和显存。',
    'The speech service ended while it was starting. Check its program and the memory of the graphics card.',
  ],
  cosyvoice_model_startup_failed: [
    '语音模型加载失败，请检查模型文件和显存。',
    'The speech model could not be loaded. Check its files and the memory of the graphics card.',
  ],
  cosyvoice_startup_timeout: [
    '语音模型加载超时，请重试。',
    'The speech model took too long to load. Try again.',
  ],
  cosyvoice_runtime_closed: [
    '应用正在退出，语音生成已停止。',
    'The application is closing, so nothing was spoken.',
  ],
  cosyvoice_generation_cancelled: ['语音生成已取消。', 'Cancelled.'],
  cosyvoice_generation_failed: ['语音生成失败，请重试。', 'The text could not be spoken. Try again.'],
  cosyvoice_output_invalid: [
    '语音服务没有返回声音，请重试。',
    'The speech service sent no sound. Try again.',
  ],
  cosyvoice_reference_text_required: [
    '请填写参考录音的文字内容。',
    'Write down what the reference recording says.',
  ],
  cosyvoice_reference_audio_too_long: RECORDING_TOO_LONG,
  cosyvoice_conversion_source_too_long: RECORDING_TOO_LONG,
  cosyvoice_reference_audio_invalid: [
    '参考录音无法使用，请更换。',
    'This recording can’t be used. Choose another one.',
  ],
  cosyvoice_reference_audio_required: [
    '请选择 WAV、MP3 或 FLAC 参考录音。',
    'Choose a recording as WAV, MP3 or FLAC.',
  ],
  cosyvoice_instruction_reference_required: [
    '使用情绪或语气说明时，请选择参考录音。',
    'To speak with a mood, choose a recording as the voice.',
  ],
  cosyvoice_control_unsupported_by_runtime: [
    '当前语音模型不支持所选情绪或语气说明。',
    'The speech model doesn’t know this mood or style.',
  ],
  cosyvoice_conversion_unavailable: [
    '当前语音模型不能转换录音的音色。',
    'The speech model can’t change the voice of a recording.',
  ],
  cosyvoice_text_too_long: ['文字过长，请缩短后重试。', 'The text is too long. Shorten it and try again.'],
  cosyvoice_voice_unknown: VOICE,
  cosyvoice_voice_ambiguous: VOICE,
  cosyvoice_voice_unavailable: VOICE,
  cosyvoice_voice_pack_invalid: PACK,
  cosyvoice_voice_pack_runtime_unsupported: PACK,
  rvc_runtime_not_found: [
    '未找到 RVC 运行环境，请把它的目录加入音色库。',
    'No RVC was found on this computer. Add its folder to the voice library.',
  ],
  rvc_model_outside_configured_roots: [
    '所选音色权重不在已登记的目录中，请先加入音色库。',
    'This voice is not in a folder that Fabrio may use. Add it to the voice library first.',
  ],
  rvc_source_audio_unavailable: ['请选择要换声的录音。', 'Choose the recording whose voice is to change.'],
  rvc_conversion_failed: WEIGHT,
  rvc_output_invalid: WEIGHT,
  voice_files_not_added: ['添加失败：{reason}', 'Not added: {reason}'],
  voice_library_unavailable: ['音色库服务未连接。', 'The voice library is not there.'],
  voice_library_entry_damaged: [
    '音色资料文件缺失或校验失败，请恢复备份。',
    'A file of the voice library is missing or damaged. Restore it from a backup.',
  ],
  voice_library_newer: [
    '音色库版本较新，请更新应用后读取。',
    'A newer Fabrio has written the voice library. Update this one to read it.',
  ],
  voice_folder_too_full: [
    '这个文件夹里有 {count} 个音色，最多可以添加 {max} 个。请选择其中的子文件夹。',
    'This folder holds {count} voices, and at most {max} can be added. Choose a folder inside it.',
  ],
  voice_unknown: ['音色不存在，请刷新音色库。', 'The voice is gone. Read the library again.'],
  voice_name_invalid: [
    '音色名称需为 1–80 个字，不能包含控制字符。',
    'The name of a voice has 1 to 80 characters.',
  ],
  voice_file_unreadable: [
    '音色文件无法读取，请重新选择文件。',
    'The voice can’t be read. Choose the file again.',
  ],
  voice_file_format_invalid: [
    '音色文件格式不支持。',
    'This is no voice: choose a WAV, MP3, FLAC or PTH file.',
  ],
  voice_file_format_unsupported: [
    '音色文件格式不支持。',
    'This is no voice: choose a WAV, MP3, FLAC or PTH file.',
  ],
  voice_directory_not_directory: ['所选位置不是文件夹。', 'This is not a folder.'],
  voice_reference_text_invalid: ['参考录音文本无效。', 'The words of the recording can’t be used.'],
  voice_reference_text_too_long: ['参考录音文本过长。', 'The words of the recording are too long.'],
  voice_recording_duration_out_of_range: [
    '录音时长需为 3 到 10 秒。',
    'A recorded voice is 3 to 10 seconds long.',
  ],
  AUDIO_CONVERSION_VOICE_NOT_REGISTERED: [
    '所选音色已不在音色库中。请重新选择。',
    'That voice is no longer in the library. Choose another one.',
  ],
  AUDIO_REFERENCE_ASSET_RECEIPT_MISSING: [
    '参考音频没有保存到项目，请重试。',
    'The reference recording was not saved in the project. Try again.',
  ],
  AUDIO_REFERENCE_SOURCE_REQUIRED: [
    '请先选择或连接一段参考音频。',
    'Choose or connect a reference recording first.',
  ],
  AUDIO_REFERENCE_TRANSCRIPTION_INVALID: [
    '参考音频的文字无法识别。请手动填写后重试。',
    'The words of the reference recording were not recognised. Type them in and try again.',
  ],
  AUDIO_REFERENCE_WORKFLOW_MISMATCH: [
    '所选工作流不使用参考音频。请更换模型或移除参考音频。',
    'This workflow takes no reference recording. Choose another model or remove the recording.',
  ],
  AUDIO_VOICE_CATALOG_AUTHORITY_UNAVAILABLE: [
    '当前无法读取模型的音色，请稍后重试。',
    'The voices of this model can’t be read now. Try again in a moment.',
  ],
  AUDIO_VOICE_PREVIEW_REQUEST_INVALID: [
    '当前节点不能试听。请检查音色和文本后重试。',
    'This card can’t be tried out. Check its voice and its text.',
  ],
  COSYVOICE_PORT_OF_ANOTHER_USER: [
    '这台电脑的另一位用户占用了本地语音程序的端口，没有发送任何文字。请让对方退出后重试。',
    'Another user of this computer holds the place of the program that speaks, so no text was sent there. Try again once that user has logged out.',
  ],
  COSYVOICE_VOICE_PACK_AUTHORITY_UNAVAILABLE: [
    '这个音色包只能由本地语音模型使用。请更换音色或模型。',
    'Only the local speech model takes this voice pack. Choose another voice or model.',
  ],
  VOICE_REFERENCE_SOURCE_AUDIO_REQUIRED: [
    '请先在节点中加入一段音频。',
    'Put a recording into the card first.',
  ],
  MEDIA_AUDIO_CANONICAL_AUTHORITY_UNAVAILABLE: [
    '当前无法保存音频的设置。请重新打开工程后重试。',
    'The settings of this sound can’t be saved now. Open the project again and retry.',
  ],
  MEDIA_AUDIO_GENERATION_SOURCE_CHANGED: [
    '音频节点已变化。请核对后重新生成。',
    'The card has changed. Look at it, then generate again.',
  ],
  MEDIA_AUDIO_REFERENCE_FIELDS_INVALID: [
    '参考音频的设置不完整。请重新选择参考音频。',
    'The settings of the reference recording are incomplete. Choose it again.',
  ],
  MEDIA_AUDIO_REFERENCE_TRANSCRIPT_UNSUPPORTED: [
    '所选模型不接受参考音频的文字。请更换模型。',
    'This model takes no text for a reference recording. Choose another model.',
  ],
  MEDIA_AUDIO_REFERENCE_WRITEBACK_UNCONFIRMED: [
    '参考音频的文字没有保存到节点。请手动填写。',
    'The words of the reference recording were not saved in the card. Type them in.',
  ],
  PROJECT_ASSET_BYTES_AUTHORITY_UNAVAILABLE: [
    '当前环境无法读取这段音频，请使用桌面应用。',
    'This recording can’t be read here. Use the desktop application.',
  ],
  REMOTE_AUDIO_NODE_ACTION_UNSUPPORTED: [
    '手机上不能进行这项操作，请在桌面应用中进行。',
    'This can’t be done on a phone. Do it in the desktop application.',
  ],
};
