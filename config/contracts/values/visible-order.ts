const TURNING = /[\u202a-\u202e\u2066-\u2069]/g;
const NOTHING = /^[\s\p{Cf}\u115f\u1160\u2800\u3164\uffa0]*$/u;
const WIDE = /[^\S\n]{80,}/g;
const MOST_EMPTY_LINES = 5;
/** Some of them begin a new line for a program, and are drawn as a blank. */
const BREAK = /\r\n?|[\v\f\u0085\u2028\u2029]/g;

/** Models read these letters, and nobody sees them. Only some flags are written with five of them. */
const UNSEEN = /\u{1f3f4}[\u{e0020}-\u{e007e}]{5}\u{e007f}|([\u{e0020}-\u{e007e}]+)/gu;
const seen = (letters: string): string =>
  letters.replace(/./gu, (letter) => String.fromCodePoint(letter.codePointAt(0)! - 0xe0000));

/**
 * Whoever agrees to a text reads it as it is: signs that turn the order of what stands around them are shown by their number, letters
 * that can't be seen as those that they stand for, and emptiness that would push the rest out of sight by its length.
 */
export const withVisibleOrder = (text: string): string =>
  withoutGaps(
    text.replace(BREAK, '\n').replace(UNSEEN, (flag, letters) => (letters ? `⟦${seen(letters)}⟧` : flag)),
  )
    .replace(WIDE, (gap) => ` ⋯ ×${gap.length} `)
    .replace(TURNING, (sign) => `\\u${sign.charCodeAt(0).toString(16)}`);

function withoutGaps(text: string): string {
  const shown: string[] = [];
  let empty: string[] = [];
  for (const line of [...text.split('\n'), undefined]) {
    if (line !== undefined && NOTHING.test(line)) {
      empty.push(line);
      continue;
    }
    shown.push(...(empty.length > MOST_EMPTY_LINES ? [`⋮ ×${empty.length}`] : empty));
    empty = [];
    if (line !== undefined) shown.push(line);
  }
  return shown.join('\n');
}
