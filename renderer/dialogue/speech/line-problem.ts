// Why a line can't be spoken, as one sentence that names it.
import { callerText, type FailureValues, failure, filledText } from '../../../config/contracts/failure.ts';
import { DIALOGUE_MESSAGES } from '../../../config/contracts/messages/dialogues.ts';

export function lineProblem(
  code: keyof typeof DIALOGUE_MESSAGES,
  lineIndex: number,
  more: FailureValues = {},
): Error {
  const values = { line: lineIndex + 1, ...more };
  return failure(code, { ...values, text: filledText(DIALOGUE_MESSAGES[code][0], values, callerText) });
}
