// Turns any failure into a sentence for the user. Codes never reach the screen.
import { mediaProviderCredentialError } from '../media/provider-credential-error.ts';

const FALLBACK_ERROR_MESSAGE = '操作未能完成，请重试。';

/**
 * Electron wraps what a handler throws in this form. "Error invoking remote method 'x': Error:
 * eacces" yields "eacces"; if a whole sentence follows instead of a single word, nothing matches
 * and the text stays as it is.
 */
const REMOTE_METHOD = /^Error invoking remote method '[^']*': (?:Error: )?([A-Za-z0-9_:.]+)$/;
/**
 * Takes any code of the listed families, such as `comfy_` and more letters, plus a few exact
 * names, in either case. It is wider than the table of messages, so a new code of a family is
 * still recognized as a code.
 */
const KNOWN_CODE = new RegExp(
  `\\b(?:(?:${[
    'tiny_sd',
    'media_provider',
    'media_generation',
    'media_transform',
    'media_source',
    'audio_stem',
    'video_super_resolution',
    'cosyvoice',
    'comfy',
    'model_root',
  ].join(
    '|',
  )})_[a-z_]+|provider_not_configured|unknown_provider|model_input_count_invalid|model_parameter_configuration_only|invalid_model_roots|eacces|eperm)\\b`,
  'i',
);
/**
 * Five or more capitals, digits or underscores, beginning with a capital. ENOENT fits, JSON
 * doesn't; an ordinary sentence containing HTTPS does, and so gives way to the fallback.
 */
const LOOKS_LIKE_CODE = /\b[A-Z][A-Z0-9_]{4,}/;

/**
 * Keys are in lower case, because `knownCode` lowers what it finds. A recognized code without an
 * entry gets the fallback sentence.
 */
const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['model_input_count_invalid', '所选模型需要的输入素材数量不符，请调整连接的素材后重试。'],
  ['model_parameter_configuration_only', '此参数只能在模型设置中修改。'],
  ['provider_not_configured', '所选服务尚未配置，请先在设置中完成配置。'],
  ['unknown_provider', '找不到所选服务，请重新选择模型。'],
  ['invalid_model_roots', '模型目录无效，请在设置中重新选择。'],
  ['eacces', '没有访问该文件的权限，请检查后重试。'],
  ['eperm', '没有访问该文件的权限，请检查后重试。'],
  ['media_provider_rejected', '服务拒绝了本次请求，请调整内容或设置后重试。'],
  ['media_provider_task_failed', '云端任务失败，请修改设置后重新生成。'],
  ['media_provider_upload_failed', '素材上传失败，请检查网络后重试。'],
  ['media_provider_prompt_too_long', '提示词过长，请缩短后重试。'],
  ['media_provider_resolution_unsupported', '所选模型不支持此分辨率，请重新选择。'],
  ['media_provider_ratio_unsupported', '所选模型不支持此画面比例，请重新选择。'],
  ['media_provider_parameters_unsupported', '所选模型不支持当前参数，请调整后重试。'],
  ['media_provider_reference_unsupported', '所选模型不支持已连接的参考素材，请更换模型或断开连线。'],
  ['media_provider_secure_storage_unavailable', '无法安全保存密钥，请检查系统的密钥服务。'],
  ['media_generation_authority_unavailable', '生成服务尚未就绪，请稍后重试。'],
  ['media_transform_cancelled', '操作已取消。'],
  ['media_transform_ffmpeg_unavailable', '未找到 FFmpeg，请先安装后重试。'],
  ['media_transform_source_changed', '原素材已发生变化，请重新操作。'],
  ['media_transform_no_audio_stream', '此素材没有声音。'],
  ['media_source_read_failed', '无法读取原素材，请检查文件后重试。'],
  ['media_source_asset_required', '请先选择素材。'],
  ['media_source_node_ambiguous', '连接了多个素材，请选择其中一个。'],
  ['audio_stem_runtime_unavailable', '人声分离组件尚未安装。'],
  ['video_super_resolution_runtime_unavailable', '视频超分组件尚未安装。'],
  ['cosyvoice_local_model_required', '请先下载语音模型。'],
  ['cosyvoice_reference_text_required', '请填写参考录音的文字内容。'],
  ['cosyvoice_text_too_long', '文字过长，请缩短后重试。'],
  ['comfy_service_not_authorized', '请先允许连接 ComfyUI 服务。'],
  ['comfy_runtime_not_ready', 'ComfyUI 尚未就绪，请稍后重试。'],
  ['comfy_output_missing', 'ComfyUI 没有产生结果，请检查工作流。'],
  ['comfy_source_asset_missing', '工作流所需的素材已丢失，请重新选择。'],
  ['model_root_must_be_absolute', '请选择模型目录的完整路径。'],
  ['model_root_not_found', '找不到模型目录，请重新选择。'],
  ['model_root_not_directory', '所选位置不是目录，请重新选择。'],
  ['model_root_unreadable', '无法读取模型目录，请检查权限。'],
]);

/**
 * The unwrapped text comes before the whole one, since the name of the remote method could pass
 * for a code: with 'comfy_run' as the method and eacces as its error, the whole text would yield
 * `comfy_run`.
 */
export function errorCodeOf(error: unknown): string | null {
  const text = textOfError(error);
  return mediaProviderCredentialError(error)?.code ?? knownCode(unwrapped(text)) ?? knownCode(text);
}

export function looksLikeErrorCode(error: unknown): boolean {
  return errorCodeOf(error) !== null || LOOKS_LIKE_CODE.test(textOfError(error));
}

/**
 * Credential errors bring their own sentence, known codes take theirs from the table, and other
 * text is shown trimmed unless it looks like a code. Empty text gets the fallback.
 */
export function humanizeErrorMessage(error: unknown): string {
  const credential = mediaProviderCredentialError(error);
  if (credential) return credential.message;
  const code = errorCodeOf(error);
  if (code !== null) return MESSAGES.get(code) ?? FALLBACK_ERROR_MESSAGE;
  const text = textOfError(error).trim();
  return text === '' || looksLikeErrorCode(text) ? FALLBACK_ERROR_MESSAGE : text;
}

/**
 * Anything but a string or an Error gives empty text, so a plain object ends in the fallback
 * unless it is a credential error.
 */
function textOfError(error: unknown): string {
  if (typeof error === 'string') return error;
  return error instanceof Error ? error.message : '';
}

const unwrapped = (text: string): string => REMOTE_METHOD.exec(text)?.[1] ?? text;
/**
 * The code may stand anywhere in the text: "EACCES: permission denied" gives `eacces`.
 */
const knownCode = (text: string): string | null => KNOWN_CODE.exec(text)?.[0].toLowerCase() ?? null;
