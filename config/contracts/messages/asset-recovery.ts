/*
 * Gives the Chinese and English words for finding lost media again, under two families of codes:
 * ASSET_RECOVERY_ for the search as a whole and ASSET_RELINK_ for the file that is to take the old
 * one's place. Nearly every sentence pairs the cause with a next step, so a change of cause
 * usually needs a change of advice.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * Stands under ASSET_RELINK_EXTENSION_INVALID and its lower-case twin. Object keys are matched by
 * case, so both spellings are needed for both to find words; sharing one constant keeps them from
 * drifting apart.
 */
const OTHER_KIND: Sentence = [
  '文件类型不匹配，请选择与原资产同类的文件。',
  'Choose a file of the same kind as the original.',
];

/** Finding missing media again. */
export const ASSET_RECOVERY_MESSAGES: MessageTable = {
  ASSET_RECOVERY_UNAVAILABLE: [
    '当前无法找回资产，请稍后重试。',
    'Media can’t be found now. Try again in a moment.',
  ],
  ASSET_RECOVERY_ID_MISSING: [
    '此节点没有可找回的资产记录，请重新导入工程。',
    'This card has no media on record. Import the project again.',
  ],
  ASSET_RECOVERY_FILE_EMPTY: [
    '所选文件为空，请选择完整的原始文件。',
    'This file is empty. Choose the whole original.',
  ],
  ASSET_RECOVERY_DECODE_FAILED: [
    '所选文件无法预览，请选择可正常打开的素材。',
    'This file can’t be shown. Choose one that opens.',
  ],
  ASSET_RECOVERY_READ_FAILED: [
    '文件已保存，但暂时无法读回，请再次找回资产。',
    'The file is saved but can’t be read yet. Find it again.',
  ],
  ASSET_RECOVERY_READ_MISMATCH: [
    '读回的文件与所选素材不一致，请再次找回资产。',
    'Another file came back than the one you chose. Find it again.',
  ],
  ASSET_RECOVERY_NODE_MISSING: [
    '节点已被删除，请重新选择要找回资产的节点。',
    'The card is gone. Choose another one.',
  ],
  ASSET_RECOVERY_CONFLICT: [
    '项目刚刚发生变化，请再次找回资产。',
    'The project has just changed. Find the media again.',
  ],
  ASSET_RECOVERY_FAILED: [
    '找回资产失败，请检查所选文件后重试。',
    'The media was not found. Check the file and try again.',
  ],
  ASSET_RELINK_EXTENSION_INVALID: OTHER_KIND,
  asset_relink_extension_invalid: OTHER_KIND,
  ASSET_RELINK_SIZE_INVALID: [
    '文件为空或过大，请选择不超过 100 MB 的完整文件。',
    'Choose a whole file of at most 100 MB.',
  ],
  ASSET_RELINK_NOT_FOUND: [
    '找不到原资产记录，请重新导入工程。',
    'The original is not on record. Import the project again.',
  ],
  ASSET_RELINK_SOURCE_MISSING: [
    '无法读取所选文件，请重新选择。',
    'This file can’t be read. Choose another one.',
  ],
};
