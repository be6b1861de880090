// How the learning of a conversation is told.
import { isPositiveWhole, withoutAbsent } from '../../../config/contracts/json-values.ts';

export interface MemoryOrganizingStatus {
  readonly phase: 'idle' | 'organizing' | 'learned' | 'failed' | 'empty';
  /**
   * Above zero only in the phase 'learned'; the other phases set it back to 0.
   */
  readonly learned: number;
  readonly message: string;
  /** What is told of another one doesn't change it. */
  readonly operationId?: string;
  readonly code?: string;
  readonly stage?: string;
}

export interface MemoryLearningEvent {
  readonly status: string;
  readonly operationId?: string;
  readonly learned?: number;
  readonly message?: string;
  readonly code?: string;
  readonly stage?: string;
}

/**
 * The start, and also the base that new states are spread over, so that a message, code or stage
 * of an earlier failure doesn't linger.
 */
export const NOTHING_LEARNED: MemoryOrganizingStatus = { phase: 'idle', learned: 0, message: '' };

export function reduceMemoryOrganizingStatus(
  state: MemoryOrganizingStatus,
  event: MemoryLearningEvent,
): MemoryOrganizingStatus {
  const { status, operationId, learned = 0, message, code, stage } = event;
  // Takes an id on both sides. An event without one, or a state without one, is never held to be
  // of another run.
  const isOfOther = operationId && state.operationId && operationId !== state.operationId;
  // Only a run that begins may replace a different one. A late 'learned' of run "one" leaves run
  // "two" organizing.
  if (isOfOther && status !== 'organizing') return state;
  const own = operationId !== undefined && { operationId };
  switch (status) {
    case 'organizing':
      return { ...NOTHING_LEARNED, phase: status, ...own };
    case 'learned':
      // A count that is missing, zero or broken leads to idle rather than to a success with
      // nothing learned.
      return isPositiveWhole(learned)
        ? { ...NOTHING_LEARNED, phase: status, learned, ...own }
        : { ...NOTHING_LEARNED, ...own };
    case 'failed': {
      const why = withoutAbsent({ code, stage });
      return { phase: status, learned: 0, message: message || '记忆整理失败', ...why, ...own };
    }
    case 'empty':
      // The id is not kept here, so the next event is accepted whichever run it belongs to.
      return { ...NOTHING_LEARNED, phase: status };
    case 'dismiss':
    case 'idle':
      return { ...NOTHING_LEARNED, ...own };
    default:
      // An unknown status gives back the same object, unchanged.
      return state;
  }
}

export interface MemoryNotice {
  readonly visible: boolean;
  readonly tone: 'loading' | 'success' | 'error' | 'muted';
  readonly label: string;
  readonly values: Readonly<Record<string, string | number>>;
  readonly role: 'status' | 'alert';
  readonly recoverable: boolean;
}

export function memoryOrganizingNotice(status: MemoryOrganizingStatus): MemoryNotice {
  // Labels keep their {count} or {message} unfilled, and the values travel beside them. An empty
  // label is what makes a notice invisible.
  const told = (
    tone: MemoryNotice['tone'],
    label: string,
    values: MemoryNotice['values'] = {},
  ): MemoryNotice => ({
    visible: label !== '',
    tone,
    label,
    values,
    role: 'status',
    recoverable: false,
  });
  switch (status.phase) {
    case 'organizing':
      return told('loading', '正在整理记忆…');
    case 'learned': {
      // A count of zero gets the empty label and so is not shown.
      return told('success', status.learned > 0 ? '已学习 {count} 条记忆' : '', { count: status.learned });
    }
    case 'failed':
      return {
        ...told('error', '记忆整理失败：{message}', { message: status.message }),
        role: 'alert',
        recoverable: true,
      };
    case 'empty':
      return told('muted', '没有可整理的记忆内容');
    default:
      return told('success', '');
  }
}
