/*
 * Turns the message of a failed text save or version action into words for the user. Known codes
 * are looked up first, then network failures get the wording for an unavailable save service, and
 * the rest goes to humanizeErrorMessage.
 */
import { humanizeErrorMessage } from '../../messages/error-messages.ts';

const MESSAGES: ReadonlyMap<string, string> = new Map([
  ['TEXT_DOCUMENT_AUTHORITY_UNAVAILABLE', '项目保存服务不可用，草稿仍保留在此。'],
  ['TEXT_DOCUMENT_WRITE_NOT_CONFIRMED', '未能确认文本已保存，草稿仍保留在此。'],
  ['TEXT_DOCUMENT_VERSION_AUTHORITY_UNAVAILABLE', '版本服务不可用，请稍后重试。'],
  ['TEXT_DOCUMENT_VERSION_MATERIALIZE_FAILED', '未能从此版本创建节点，请重试。'],
  ['text_document_too_large', '文本过长，无法保存。'],
  ['text_document_node_mismatch', '此文本属于另一个节点，无法保存。'],
  ['text_document_version_not_found', '找不到此版本，它可能已被删除。'],
  ['revision_conflict', '项目刚刚发生变化，请重试。'],
]);

/** Why a text was not saved, in words. */
export const textDocumentMessage = (message: string): string =>
  MESSAGES.get(message) ??
  (isNetworkFailure(message)
    ? MESSAGES.get('TEXT_DOCUMENT_AUTHORITY_UNAVAILABLE')!
    : humanizeErrorMessage(message));

/**
 * Matches anywhere in the message and in either case.
 */
const isNetworkFailure = (message: string): boolean =>
  /failed to fetch|networkerror|connection/i.test(message);
