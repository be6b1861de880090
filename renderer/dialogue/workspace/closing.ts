// What is written when the workspace closes.

export interface ClosingDialogue {
  readonly isGroup: boolean;
  readonly isDirty: boolean;
  readonly isLocked: boolean;
  readonly hasProse: boolean;
  /** There is a sound for at least one line. */
  readonly hasTakes: boolean;
  /** The node shows the finished dialogue already. */
  readonly isFinished: boolean;
}

export type Closing = 'nothing' | 'draft' | 'group' | 'locked';

export function closingOf(dialogue: ClosingDialogue): Closing {
  const { isGroup, isDirty, isLocked, hasProse, hasTakes, isFinished } = dialogue;
  if (isLocked) return isDirty ? 'locked' : 'nothing';
  const isDraftAlone = !isGroup && !hasProse && !hasTakes;
  if (!isDirty && (isDraftAlone || isFinished)) return 'nothing';
  return isDraftAlone ? 'draft' : 'group';
}
