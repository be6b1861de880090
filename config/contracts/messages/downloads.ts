/*
 * Supplies the sentences about fetching models, Python and other files, from the offer to download
 * up to the reasons for a failure. Most failures of a source share a few constants. The entries
 * for HTTP statuses are computed while the module loads, and their spread comes last, so a
 * computed key would replace an equal one written above it.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Covers no network, an idle timeout and an invalid response.
 */
const SOURCE_AWAY: Sentence = [
  '连不上下载源。请检查网络，稍后会继续。',
  'The source can’t be reached. Check the network; it can go on later.',
];
/**
 * Used when a range can't be had or the size doesn't match.
 */
const BROKEN_OFF: Sentence = ['下载中断。', 'The download broke off.'];
/**
 * Says that the file was deleted, so use it only for codes where that is true.
 */
const WRONG_FILE: Sentence = [
  '下载的文件与预期不符，已删除，没有交给 ComfyUI。请稍后重试。',
  'What came is not the file that was expected, so it was deleted. Try again later.',
];
/**
 * The user has to move the other file; waiting doesn't help.
 */
const IN_THE_WAY: Sentence = [
  '原位置已有一个内容不同的同名文件。请先移走它，再继续。',
  'Another file of the same name lies in its place. Move it away, then go on.',
];
/**
 * For 401 and 403.
 */
const NOT_GIVEN: Sentence = ['下载源拒绝提供这个文件。', 'The source doesn’t give this file to everybody.'];
/**
 * For 404 and 410.
 */
const GONE: Sentence = ['下载源已没有这个文件。', 'The source no longer has this file.'];
/**
 * For 429 and the listed 5xx statuses, where a later attempt may succeed.
 */
const BUSY: Sentence = ['下载源正忙，稍后会继续。', 'The source is busy; it can go on later.'];

/**
 * Returns two key and sentence pairs for a status: 404 gives MODEL_SOURCE_DOWNLOAD_FAILED_404 and
 * MODEL_SOURCE_SEARCH_FAILED_404, both with GONE. The callers need flatMap, which removes one
 * level of nesting and leaves the pairs whole for Object.fromEntries. The nine statuses listed
 * make 18 entries; one that isn't listed, such as 418, gets none.
 */
const answered = (status: number, sentence: Sentence) =>
  ['DOWNLOAD', 'SEARCH'].map((what) => [`MODEL_SOURCE_${what}_FAILED_${status}`, sentence]);

/** Models, tools and programs that are fetched on demand. */
export const DOWNLOAD_MESSAGES: MessageTable = {
  download_unknown: ['没有可下载的内容。', 'There is nothing to fetch for this.'],
  python_to_fetch: [
    '这里需要带有 {packages} 的 Python。可以为 Fabrio 安装一个，共 {size}。',
    'This needs a Python with {packages}. Fabrio can get one of its own, {size} in all.',
  ],
  model_python_to_fetch: [
    '这里需要带有 {packages} 的 Python。可以为 Fabrio 安装一个，约 {size}。',
    'This needs a Python with {packages}. Fabrio can get one of its own, about {size}.',
  ],
  python_missing: [
    '这里需要带有 {packages} 的 Python 3（python.org）。安装后请在终端运行：{command}',
    'This needs Python 3 (python.org) with {packages}. Once it is there, run in a terminal: {command}',
  ],
  model_needs_comfy: [
    '这个模型由 ComfyUI 运行，而这台电脑上还没有找到它。请先安装 ComfyUI（comfy.org），再在设置中填写它的文件夹。',
    'ComfyUI runs this model, and was not found on this computer. Install it first (comfy.org), then name its folder in the settings.',
  ],
  model_needs_memory: [
    '这个模型有 {size}，而这台电脑只有 {memory} 内存：很可能太慢，或者无法运行。',
    'This model has {size}, and this computer only {memory} of memory: it will be very slow here, or not run at all.',
  ],
  model_still_to_fetch: ['本机模型，还需下载 {size}', 'On this computer, {size} to get first'],
  model_still_coming: [
    '模型文件仍在下载，完成后即可生成。',
    'The files of this model are still being downloaded. Generate again once they are here.',
  ],
  download_ready: ['下载已完成，可以使用了。', 'The download is finished and can be used.'],
  download_needs_room: [
    '磁盘空间不足，还需要 {room}：{folder}。',
    'The disk is too full: {room} more are needed at {folder}.',
  ],
  MODEL_SOURCE_GATED: [
    '发布者要求先登录并同意条款，才能取得“{file}”。请在 {page} 下载，再放进 ComfyUI 的 models 文件夹；或在变量 HF_TOKEN 中填入你的令牌。',
    'Its publisher gives “{file}” only to people who have signed in and agreed to terms. Fetch it at {page} and put it into the folder “models” of ComfyUI, or name your token in HF_TOKEN.',
  ],
  MODEL_SOURCE_LICENSE_APPROVAL_REQUIRED: ['请先同意许可条款。', 'First agree to the licence.'],
  MODEL_SOURCE_NETWORK_UNAVAILABLE: SOURCE_AWAY,
  MODEL_SOURCE_DOWNLOAD_IDLE_TIMEOUT: SOURCE_AWAY,
  MODEL_SOURCE_RESPONSE_INVALID: SOURCE_AWAY,
  MODEL_SOURCE_RANGE_UNAVAILABLE: BROKEN_OFF,
  MODEL_SOURCE_SIZE_MISMATCH: BROKEN_OFF,
  MODEL_SOURCE_HASH_MISMATCH: WRONG_FILE,
  MODEL_SOURCE_SIZE_INVALID: WRONG_FILE,
  MODEL_SOURCE_EXISTING_FILE_INVALID: IN_THE_WAY,
  MODEL_SOURCE_EXISTING_HASH_MISMATCH: IN_THE_WAY,
  ...Object.fromEntries([
    ...[401, 403].flatMap((status) => answered(status, NOT_GIVEN)),
    ...[404, 410].flatMap((status) => answered(status, GONE)),
    ...[429, 500, 502, 503, 504].flatMap((status) => answered(status, BUSY)),
  ]),
};
