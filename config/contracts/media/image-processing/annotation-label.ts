// Fits a label of one line to a picture. It never cuts a text: what doesn't fit is said.
import { IMAGE_PROCESSING } from './table.ts';

export interface AnnotationLabelLayout {
  text: string;
  /** At the smallest size; 0 when none fits. */
  maximumCharacters: number;
  fontSize: number;
  padding: number;
  color: string;
  valid: boolean;
  hint: string;
}

const { annotation } = IMAGE_PROCESSING;

/**
 * Without a usable size only the limits of the table apply: the space counts as endless, and the
 * minimum over both then picks the table's values.
 */
export function imageAnnotationLayout(
  given: unknown = '',
  size?: { width: number; height: number },
): AnnotationLabelLayout {
  const text = String(given).trim();
  const isMeasured = size !== undefined && [size.width, size.height].every(isPositive);
  const padding = isMeasured
    ? Math.min(
        annotation.maximumPadding,
        Math.floor(Math.min(size.width, size.height) * annotation.paddingRatio),
      )
    : annotation.maximumPadding;
  const width = isMeasured ? Math.max(0, size.width - 2 * padding) : Infinity;
  const height = isMeasured ? Math.max(0, size.height - 2 * padding) : Infinity;
  const { minimumFontSize, lineHeightFactor, characterWidthFactor } = annotation;
  // A line that is too high at the smallest font rules out any text. Otherwise the width decides:
  // 120 pixels at a smallest font of 10 and a factor of 0.6 hold 20 characters.
  const maximumCharacters =
    height < minimumFontSize * lineHeightFactor
      ? 0
      : Math.min(annotation.maximumCharacters, Math.floor(width / (minimumFontSize * characterWidthFactor)));
  // Not raised to the smallest size, so for a text that is too long it can lie below that; look at
  // `valid` before using it. An empty text counts as one character, which avoids a division by
  // zero.
  const fontSize = Math.floor(
    Math.min(
      annotation.maximumFontSize,
      width / (Math.max(1, text.length) * characterWidthFactor),
      height / lineHeightFactor,
    ),
  );
  // Line breaks at the ends were trimmed off before, so only one inside the text makes it invalid.
  return {
    text,
    maximumCharacters,
    fontSize,
    padding,
    color: annotation.color,
    valid: text.length > 0 && text.length <= maximumCharacters && !/[\r\n]/.test(text),
    hint:
      maximumCharacters > 0
        ? `此画幅最多 ${maximumCharacters} 个字符，字号会自动适配；长文本请分次标注或使用更大的图片。`
        : '图片过小，请放大后再标注。',
  };
}

const isPositive = (side: number): boolean => Number.isInteger(side) && side > 0;
