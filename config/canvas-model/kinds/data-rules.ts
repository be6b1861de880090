// What the data rules of several kinds share.
import {
  isAbsentOr,
  isNotNegative,
  isObject,
  isText,
  isTextUpTo,
  type JsonObject,
} from '../../contracts/json-values.ts';

/**
 * validImage counts against this: 100 slots pass, 101 don't.
 */
export const MAX_SLOTS = 100;
export const MAX_TITLE_LENGTH = 256;
export const SLOT_STATUS = ['idle', 'queued', 'generating', 'ready', 'error'];

/** A generation has ended without a result. */
export const FAILED_STATUS: readonly string[] = ['error', 'failed', 'recoverable_error', 'status_unknown'];

export function controlledFileUrl(value: unknown): value is string {
  return typeof value === 'string' && /^file:\/\//i.test(value);
}

/** The details of a failure matter only while the node shows one. */
export function generationFailureInvalid(data: JsonObject): boolean {
  // True means refused, so any other status returns false here and its leftover failure details
  // are never looked at.
  if (!isOneOf(FAILED_STATUS, data.status)) return false;
  const { errorReason, refundStatus } = data;
  return !(
    (errorReason === undefined || isTextUpTo(errorReason, 128)) &&
    (refundStatus === undefined || isOneOf(['none', 'pending', 'refunded'], refundStatus)) &&
    isAbsentOr(data.refundedCredits, isNotNegative) &&
    isAbsentOr(data.errorReportedAt, isNotNegative) &&
    isAbsentOr(data.retryPayload, isObject)
  );
}

/**
 * A slot knows five statuses; `recoverable_error` is refused here, though an image node as a whole
 * may have it.
 */
export function isSlot(slot: unknown): slot is JsonObject {
  return isObject(slot) && isText(slot.id) && slot.id !== '' && isOneOf(SLOT_STATUS, slot.status);
}

export function isProgress(value: unknown): value is number {
  return isNotNegative(value) && value <= 100;
}

/**
 * The cast is for the compiler alone: includes compares strictly, so a number, null or undefined
 * is just not found.
 */
export function isOneOf(allowed: readonly string[], value: unknown): boolean {
  return allowed.includes(value as string);
}
