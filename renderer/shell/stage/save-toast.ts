// Which notice about saving a canvas shows: news give way to a failure, until one could read it.
import type { Failure } from '../../../config/contracts/failure.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { SAVE_FAILURE_EVENT, SAVE_RECEIPT_EVENT } from '../../model/saving/save-notices.ts';

/** A receipt that stays long enough to be read, such as the place of a backup. */
export const HELD_SAVE_RECEIPT_EVENT = 'quillion:held-save-receipt';
export const SAVE_NOTICE_EVENTS = [SAVE_RECEIPT_EVENT, HELD_SAVE_RECEIPT_EVENT, SAVE_FAILURE_EVENT] as const;

export interface SaveToast {
  /** Grows with each notice; none has been shown while it is 0. */
  receipt: number;
  message: Said;
  failed: boolean;
  holdMs: number;
  /** Until then receipts without words of their own are ignored. */
  guardedUntil: number;
}

export const NO_SAVE_TOAST: SaveToast = {
  receipt: 0,
  message: '已保存',
  failed: false,
  holdMs: 0,
  guardedUntil: 0,
};

const SHORT_MS = 1600;
const LONG_MS = 6000;

interface Notice {
  projectId?: string;
  canvasId?: string;
  message?: Said;
}

/** The toast after an event, or the one before when the event concerns another canvas or says nothing new. */
export function saveToastAfter(
  before: SaveToast,
  { type, detail }: { type: string; detail?: Notice },
  shown: { projectId: string; canvasId: string; trouble?: Failure },
  now: number,
): SaveToast {
  const { projectId, canvasId, message } = detail ?? {};
  if (projectId !== shown.projectId || (canvasId && canvasId !== shown.canvasId)) return before;
  const failed = type === SAVE_FAILURE_EVENT;
  // It stands over the canvas until it is settled.
  if (failed && message && equalJson(message, shown.trouble)) return before;
  if (!failed && !message && now < before.guardedUntil) return before;
  const isHeld = type !== SAVE_RECEIPT_EVENT;
  return {
    receipt: before.receipt + 1,
    message: message || NO_SAVE_TOAST.message,
    failed,
    holdMs: isHeld ? LONG_MS : SHORT_MS,
    guardedUntil: isHeld ? now + LONG_MS : 0,
  };
}
