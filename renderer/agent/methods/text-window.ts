// Long texts are read one window at a time.
import { isText, isWholeNumber, type JsonObject } from '../../../config/contracts/json-values.ts';

export const TEXT_WINDOW = 10_000;

export interface TextWindow {
  readonly offset: number;
  readonly end: number;
  readonly totalLength: number;
  readonly truncated: boolean;
  readonly nextOffset: number | null;
}

type Slice = (start: number, end: number) => string;

const isHalf = (text: string, at: number) => at > 0 && at < text.length && /[\uDC00-\uDFFF]/.test(text[at]!);
const within = (value: unknown, otherwise: number, least: number, most: number): number =>
  isWholeNumber(value) ? Math.min(Math.max(value, least), most) : otherwise;

/** Never within a character; a window too small for one takes it whole. */
export function textWindowEnd(text: string, offset: number, length = TEXT_WINDOW): number {
  const end = Math.min(text.length, offset + length);
  if (!isHalf(text, end)) return end;
  return end - 1 > offset ? end - 1 : end + 1;
}

/** The result with only a part of one of its texts, and where that lies. */
export function textWindow<Field extends string>(
  result: JsonObject,
  field: Field,
  asked: { readonly offset?: unknown; readonly length?: unknown } = {},
  slice?: Slice,
): JsonObject & TextWindow & Readonly<Record<Field, string>> {
  const given = result[field];
  const whole = isText(given) ? given : '';
  const offset = within(asked.offset, 0, 0, whole.length);
  const end = textWindowEnd(whole, offset, within(asked.length, TEXT_WINDOW, 1, TEXT_WINDOW));
  const isCut = end < whole.length;
  return {
    ...result,
    [field]: slice ? slice(offset, end) : whole.slice(offset, end),
    offset,
    end,
    totalLength: whole.length,
    truncated: isCut,
    nextOffset: isCut ? end : null,
  } as JsonObject & TextWindow & Readonly<Record<Field, string>>;
}
