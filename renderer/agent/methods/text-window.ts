// Long texts are read one window at a time.
import { isCount } from '../../../config/contracts/json-values.ts';

export const TEXT_WINDOW = 10_000;

export interface TextWindow {
  text: string;
  offset: number;
  end: number;
  totalLength: number;
  truncated: boolean;
  nextOffset: number | null;
}

const isHalf = (text: string, at: number) => at > 0 && at < text.length && /[\uDC00-\uDFFF]/.test(text[at]!);

/** The end never lies within a character; a window too small for one takes it whole. */
export function textWindow(whole: string, asked: { offset?: unknown; length?: unknown } = {}): TextWindow {
  const offset = Math.min(isCount(asked.offset) ? asked.offset : 0, whole.length);
  const length = isCount(asked.length) ? Math.min(Math.max(asked.length, 1), TEXT_WINDOW) : TEXT_WINDOW;
  let end = Math.min(whole.length, offset + length);
  if (isHalf(whole, end)) end = end - 1 > offset ? end - 1 : end + 1;
  return {
    text: whole.slice(offset, end),
    offset,
    end,
    totalLength: whole.length,
    truncated: end < whole.length,
    nextOffset: end < whole.length ? end : null,
  };
}
