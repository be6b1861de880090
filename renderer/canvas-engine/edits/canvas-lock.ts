// What a locked canvas says.
import { type Failure, finding } from '../../../config/contracts/failure.ts';

export const CANVAS_LOCKED_LABEL = '画布已锁定';

/** The action is one of the table of messages, such as `save-text`. */
export const canvasLockedMessage = (action: string): Failure =>
  finding('canvas_locked', { action: finding(`action.${action}`) });

export const isCanvasLocked = (flag: unknown): boolean => flag === true;

export const lockedLabelOr = (flag: unknown, label: string): string =>
  isCanvasLocked(flag) ? CANVAS_LOCKED_LABEL : label;
