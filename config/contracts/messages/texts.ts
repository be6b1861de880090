/*
 * Pairs each failure of saving, reading or restoring a versioned text with a Chinese and an
 * English sentence. Failures to save say that the draft stays, while failures around versions say
 * whether another try is worthwhile.
 */
import type { MessageTable, Sentence } from './message-table.ts';

/**
 * One pair for two integrity failures, of the stored object and of the version. Both entries hold
 * the same array, so new wording here changes both.
 */
const DAMAGED: Sentence = ['此版本已损坏，无法读取。', 'This version is damaged and can’t be read.'];

/** The versioned texts behind text nodes. */
export const TEXT_MESSAGES: MessageTable = {
  TEXT_DOCUMENT_AUTHORITY_UNAVAILABLE: [
    '项目保存服务不可用，草稿仍保留在此。',
    'The project can’t be saved now. Your draft stays here.',
  ],
  TEXT_DOCUMENT_WRITE_NOT_CONFIRMED: [
    '未能确认文本已保存，草稿仍保留在此。',
    'The text may not be saved. Your draft stays here.',
  ],
  TEXT_DOCUMENT_VERSION_AUTHORITY_UNAVAILABLE: [
    '版本服务不可用，请稍后重试。',
    'Versions can’t be reached now. Try again in a moment.',
  ],
  TEXT_DOCUMENT_VERSION_MATERIALIZE_FAILED: [
    '未能从此版本创建节点，请重试。',
    'No card was created from this version. Try again.',
  ],
  text_document_too_large: ['文本过长，无法保存。', 'The text is too long to be saved.'],
  text_document_node_mismatch: [
    '此文本属于另一个节点，无法保存。',
    'This text belongs to another card and can’t be saved here.',
  ],
  text_document_version_not_found: ['找不到此版本，它可能已被删除。', 'This version is gone.'],
  text_document_object_integrity_failed: DAMAGED,
  text_document_version_integrity_failed: DAMAGED,
};
