/*
 * Turns the codes of media services into pairs of Chinese and English text, with many codes
 * sharing a few constants. What sorts them is what the user should do next, above all whether
 * trying again could cost money twice. A refusal may simply be changed and sent again, while a
 * server fault or a lost result first sends the user to the account at the service. Some texts
 * have gaps such as {said}, {provider} or {service}, which both languages share and which have to
 * be filled before anyone reads them.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * A key is missing altogether, whichever part of it: access_key_required, secret_key_required and
 * client_secret_required read the same as the two credential codes. A key entered for a different
 * address is another case, with its own text under media_provider_key_elsewhere.
 */
const KEY_REQUIRED: Sentence = [
  '此服务需要密钥，请先在设置中填写。',
  'This service needs a key. Enter it in the settings.',
];
/**
 * There is a key, but the service turned it down, as with HTTP 401. A wrong key and an expired one
 * can't be told apart here, so the words name both.
 */
const KEY_INVALID: Sentence = [
  '密钥无效或已过期，请在设置中更新。',
  'The service doesn’t accept this key: it is wrong, or has expired. Change it in the settings.',
];
/**
 * HTTP 403 leads here and not to KEY_INVALID: the service understood the request but doesn't
 * permit it. Typing the same key again would change nothing, so the user is sent to the account.
 */
const KEY_DENIED: Sentence = [
  '此密钥没有使用该模型的权限，请检查服务账户。',
  'The key does not allow this model. Check your account.',
];
/**
 * Covers HTTP 400 and 422, where sending the same thing again would meet the same answer. If the
 * service gave a reason, media_provider_refused can show it through {said}; this sentence is for
 * when there is none to show.
 */
const REJECTED: Sentence = [
  '服务拒绝了本次请求，请调整内容或设置后重试。',
  'The service refused this. Change the content or the settings and try again.',
];
/** Nobody may pay twice for want of a word. */
const MAYBE_TAKEN: Sentence = [
  '服务出错，任务可能已被接收。重试前请先在服务账户中核对。',
  'The service has a fault and may have taken the task. Check your account there before you try again.',
];
/**
 * Differs from MAYBE_TAKEN in one point: here the work is known to be finished, and only fetching
 * it failed. So media_provider_response_too_large and media_provider_output_expired belong here,
 * while media_provider_response_invalid does not. Keep the advice to look in the account first,
 * since a new try orders the work again.
 */
const LOST: Sentence = [
  '服务已完成任务，但结果无法取回。重试前请先在服务账户中查看。',
  'The service has finished, but its result could not be fetched. Look in your account there before you try again.',
];
const NOT_SET_UP: Sentence = [
  '所选服务尚未配置，请先在设置中完成配置。',
  'This service is not set up yet. Do that in the settings.',
];
/**
 * For a model or route that the chosen service doesn't offer. HTTP 404 is kept apart, because
 * there a wrong address may be the cause as well.
 */
const MODEL: Sentence = [
  '所选服务不提供此模型，请重新选择。',
  'This service does not offer the model. Choose another one.',
];
/**
 * Only the size of the result is meant. A linked picture of the wrong size,
 * gpt_image_reference_size_invalid, goes to REFERENCE, and the picture's proportions and the
 * length have sentences of their own.
 */
const RESOLUTION: Sentence = [
  '所选模型不支持此分辨率，请重新选择。',
  'The model does not offer this resolution. Choose another one.',
];
/**
 * Eight codes meet here: too many references, a wrong type or size, roles that don't go together,
 * or input that doesn't fit the mode. The user isn't told which, so both remedies have to help in
 * each case: another model, or one link fewer.
 */
const REFERENCE: Sentence = [
  '所选模型不支持已连接的参考素材，请更换模型或断开连线。',
  'The model can’t use the linked media. Change the model or remove the link.',
];
/**
 * The opposite of REFERENCE: nothing is linked yet, and a picture is needed. It names pictures
 * only, so a code that waits for a sound or a video needs other words.
 */
const REFERENCE_REQUIRED: Sentence = ['请先连接参考图片。', 'Link a picture first.'];

/** Services that make media, and their keys. */
export const PROVIDER_MESSAGES: MessageTable = {
  provider_not_configured: NOT_SET_UP,
  base_url_required: NOT_SET_UP,
  deployment_required: NOT_SET_UP,
  workflow_required: NOT_SET_UP,
  access_key_required: KEY_REQUIRED,
  secret_key_required: KEY_REQUIRED,
  client_secret_required: KEY_REQUIRED,
  media_provider_base_url_invalid: [
    '服务地址无效，请填写以 https:// 开头的地址。',
    'This is no address of a service. It has to begin with https://.',
  ],
  unknown_provider: ['找不到所选服务，请重新选择模型。', 'The service is gone. Choose a model again.'],
  credential_required: KEY_REQUIRED,
  media_provider_credential_required: KEY_REQUIRED,
  media_provider_key_elsewhere: [
    '密钥只发送到填写时的地址。更换地址后，请填写新地址的密钥。',
    'A key goes only to the address that it was entered for. Enter the one for the new address.',
  ],
  media_provider_credential_invalid: KEY_INVALID,
  media_provider_http_401: KEY_INVALID,
  media_provider_access_denied: KEY_DENIED,
  media_provider_http_403: KEY_DENIED,
  media_provider_secure_storage_unavailable: [
    '这台电脑上还没有能安全保存密钥的密钥环。请安装一个（Debian 或 Ubuntu：sudo apt install gnome-keyring），重新登录系统后再试。',
    'This computer has no keyring yet that keeps keys safely. Install one (on Debian or Ubuntu: sudo apt install gnome-keyring), log in to the system again, then try once more.',
  ],
  media_provider_rejected: REJECTED,
  media_provider_http_400: REJECTED,
  media_provider_http_422: REJECTED,
  media_provider_refused: ['服务拒绝了本次请求：{said}', 'The service refused this: {said}'],
  media_provider_task_refused: [
    '云端服务没有完成：{said} 参数与素材已保留，可以修改后重新生成。',
    'The service did not make it: {said} Settings and media are kept: change them and try again.',
  ],
  painted_part_alone: [
    '服务画好了这一部分，但无法放回原图。它已作为单独的图片放在画布上。',
    'The service painted the part, but it could not be put into your picture. It lies on the canvas as a picture of its own.',
  ],
  media_provider_http_402: [
    '服务账户余额不足，请充值后重试。',
    'The account of this service has no credit left.',
  ],
  media_provider_http_404: [
    '服务中找不到该模型，请检查服务地址或重新选择模型。',
    'The service does not know this model. Check its address or choose another model.',
  ],
  media_provider_http_429: [
    '服务请求过多或额度已用完，请稍后重试。',
    'The service takes no more requests for now. Try again in a while.',
  ],
  media_provider_http_500: MAYBE_TAKEN,
  media_provider_http_502: MAYBE_TAKEN,
  media_provider_http_503: MAYBE_TAKEN,
  media_provider_http_504: MAYBE_TAKEN,
  media_provider_task_id_missing: MAYBE_TAKEN,
  media_provider_response_invalid: MAYBE_TAKEN,
  media_provider_order_unconfirmed: [
    '没有收到结果，{provider} 可能已接下任务并计费。再次生成前，请先到 {place} 查看。',
    'No result came: {provider} may have taken the order, and charge for it. Look at {place} before you order again.',
  ],
  media_provider_busy: [
    '{provider} 现在太忙，没有接下任务。请稍后重试。',
    '{provider} is too busy just now, and has not taken the order. Try again in a while.',
  ],
  media_provider_response_too_large: LOST,
  media_provider_completed_output_missing: LOST,
  media_provider_output_url_invalid: LOST,
  media_provider_output_size_invalid: LOST,
  media_provider_output_expired: LOST,
  media_provider_glb_invalid: LOST,
  media_provider_task_failed: [
    '云端任务失败，请修改设置后重新生成。',
    'The cloud task failed. Change the settings and generate again.',
  ],
  media_provider_upload_failed: [
    '素材上传失败，请检查网络后重试。',
    'The media was not sent. Check the network and try again.',
  ],
  media_provider_prompt_too_long: [
    '提示词过长，请缩短后重试。',
    'The prompt is too long. Shorten it and try again.',
  ],
  prompt_required: ['请先输入提示词。', 'Write a prompt first.'],
  media_provider_lyrics_required: ['请先填写歌词。', 'Write the lyrics first.'],
  media_provider_image_only: [
    '此模型只根据图片生成，请清空提示词。',
    'This model works from a picture alone. Empty the prompt.',
  ],
  media_provider_text_image_exclusive: [
    '此模型只接受提示词或图片中的一项，请去掉另一项。',
    'This model takes a prompt or a picture, not both. Remove one.',
  ],
  media_provider_model_unsupported: MODEL,
  media_provider_route_unsupported: MODEL,
  gpt_image_model_unsupported: MODEL,
  media_provider_voice_unsupported: [
    '所选模型没有此音色，请重新选择。',
    'The model does not have this voice. Choose another one.',
  ],
  media_provider_duration_unsupported: [
    '所选模型不支持此时长，请重新选择。',
    'The model does not offer this length. Choose another one.',
  ],
  media_provider_resolution_unsupported: RESOLUTION,
  gpt_image_size_invalid: RESOLUTION,
  gpt_image_legacy_size_invalid: RESOLUTION,
  media_provider_ratio_unsupported: [
    '所选模型不支持此画面比例，请重新选择。',
    'The model does not offer this format. Choose another one.',
  ],
  media_provider_reference_unsupported: REFERENCE,
  media_provider_reference_role_combination: REFERENCE,
  media_provider_mode_input_mismatch: REFERENCE,
  media_provider_image_invalid: REFERENCE,
  media_provider_image_size: REFERENCE,
  gpt_image_reference_limit: REFERENCE,
  gpt_image_reference_size_invalid: REFERENCE,
  gpt_image_reference_type_invalid: REFERENCE,
  gpt_image_reference_required: REFERENCE_REQUIRED,
  cloud_workflow_reference_required: REFERENCE_REQUIRED,
  cloud_workflow_to_read: [
    '这个工作流没有在这台电脑上设置过，可能来自他人的项目或手机。你的提示词和素材会发送到 {service}，由下面的工作流处理，费用由你的账户支付。如果你信任它的来源，就可以生成。',
    'This workflow was never set up on this computer: it may have come with somebody else’s project, or from a phone. Your prompt and media go to {service}, to be worked on by it, and your account pays. Go on if you trust where it came from.',
  ],
  cloud_workflow_from_phone: [
    '这张卡片使用的工作流没有在这台电脑上设置过。请先在电脑上生成一次，之后手机也能使用。',
    'This card uses a workflow that was never set up on the computer. Generate with it once there: then it works from the phone, too.',
  ],
  cloud_card_to_read: [
    '这张卡片在一部已移除的手机上改过。{service} 会用下面的模型生成它，费用由你的账户支付。如果不是你选的，请先检查它的文字和设置。',
    'This card was changed on a phone that you have removed since. {service} makes it with the model below, and your account pays. If you didn’t choose that, look at its text and settings first.',
  ],
  cloud_card_from_phone: [
    '这张卡片在一部已移除的手机上改过。请先在电脑上生成一次，之后手机也能使用。',
    'This card was changed on a phone that has been removed since. Generate it once on the computer: then it works from the phone, too.',
  ],
  cloud_card_unread: [
    '没有生成：这张卡片在一部已移除的手机上改过，需要你先确认。',
    'Nothing was made: this card was changed on a phone that has been removed since, and you have not agreed to it.',
  ],
  cloud_workflow_unread: [
    '工作流没有运行：它可能来自他人，需要你先确认。',
    'The workflow was not run: somebody else may have made it, and you have not agreed to it.',
  ],
  MEDIA_SERVICE_REQUEST_TIMEOUT: [
    '服务没有及时响应，请稍后重试。',
    'The service did not answer in time. Try again in a moment.',
  ],
  AGENT_PROVIDER_BUILTIN_CANNOT_DELETE: [
    '随附的服务商不能删除，可以停用。',
    'A provider that comes along can’t be deleted. You can turn it off.',
  ],
  AGENT_PROVIDER_MODEL_NOT_ENABLED: [
    '这个模型没有启用。请在设置中勾选后重试。',
    'This model isn’t turned on. Tick it in the settings and try again.',
  ],
};
