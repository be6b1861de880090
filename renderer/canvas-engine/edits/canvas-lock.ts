// What a locked canvas says.
export const CANVAS_LOCKED_LABEL = '画布已锁定';

/** The action is a verb phrase, such as 保存文本. */
export const canvasLockedMessage = (action: string): string => `画布编辑已锁定；未${action}。`;

export const isCanvasLocked = (flag: unknown): boolean => flag === true;

export const lockedLabelOr = (flag: unknown, label: string): string =>
  isCanvasLocked(flag) ? CANVAS_LOCKED_LABEL : label;
