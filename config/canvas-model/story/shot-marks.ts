// Where a written script says that a shot begins: by a mark ("镜头 3", "Shot 3"), by a heading, or by a blank line.

export interface Shot {
  index: number;
  text: string;
  startSec?: number;
  endSec?: number;
  /** How long it lasts, where the script says so. */
  seconds?: number;
}

/** More blanks aren't looked over: over a hundred thousand of them the page would stand still. */
const GAP = '\\s{0,20}';
const COUNT = '(\\d{1,4}|[一二三四五六七八九十百]{1,5})';
const AFTER = '(?=$|[\\s:：.、。,，;；(（[【)）\\]】*—–|-])';
const marked = (names: string, ordinals: string) =>
  new RegExp(
    `^[ \\t]*(?:#{1,6}${GAP})?\\**[【[（(]?${GAP}(?:(?:${names})${GAP}[#№]?${GAP}${COUNT}|第${GAP}${COUNT}${GAP}个?(?:${ordinals}))${AFTER}`,
    'i',
  );
const SHOT = marked('镜头|分镜头?|镜号|shot', '镜头?|分镜');
const SCENE = marked('场景|场次|scene', '场|幕');
/** It may stand anywhere in a line. */
const BRACKETS = /(?=【镜头\s*\d)/;
const BRACKETED = /^【镜头\s*(\d+)([^】]*)】/;
const RANGE = /(\d{1,4}):(\d{1,4})\s{0,20}[-–—~至]{1,9}\s{0,20}(\d{1,4}):(\d{1,4})/;
const SECONDS = `(?:约|大约|about |~)?${GAP}(\\d{1,4}(?:\\.\\d{1,9})?)${GAP}(?:秒钟?|seconds?|secs?|s)`;
const IN_BRACKETS = `[（(【[]${GAP}${SECONDS}${GAP}[)）\\]】]`;
const HOW_LONG = new RegExp(`${SECONDS}(?![a-z])`, 'i');
/** In the words of a shot: before them, or at the end of a line. */
const NOTED_LENGTH = new RegExp(
  `^\\s*${IN_BRACKETS}[\\s:：]*|(?<!\\s)\\s*${IN_BRACKETS}(?=[.。]?\\s*$)`,
  'im',
);
/** Between a mark and the words of its shot. */
const TIMES = `${GAP}[[（(]?${GAP}\\d{1,4}:\\d{1,4}${GAP}[-–—~至]{1,9}${GAP}\\d{1,4}:\\d{1,4}${GAP}[)）\\]]?`;
const LENGTH = `[\\s,，—–-]*(?:${IN_BRACKETS}|${SECONDS}(?=\\s*(?:[:：,，*—–-]|$)))`;
const REST = new RegExp(`^(?:${TIMES}|${LENGTH})?[\\s:：.、。,，;；)）\\]】*—–|-]*`, 'i');
const HEADING = /^\s*(?:(#{1,6})\s+\S|(?:INT|EXT|INT\.?\/EXT)[. ]|[内外]景)/;
const DIGITS = '零一二三四五六七八九';

/** What is said in a script: its lines, without the marks of shots and scenes. */
export const linesWithoutShotMarks = (text: string): string[] =>
  linesOf(text).map((line) => {
    const mark = SHOT.exec(line) ?? SCENE.exec(line);
    return mark ? partedMark(line, mark[0].length).words : line;
  });

export const hasShotMarks = (text: string): boolean =>
  linesOf(text).some((line) => SHOT.test(line) || SCENE.test(line));

/** Whether somebody wrote the text shot by shot. */
export const readsLikeShots = (text: string): boolean =>
  linesOf(text).some((line) => SHOT.test(line)) || parseShotScript(text).length > 1;

export const parseShotScript = (text: string): Shot[] => partsOf(text).map(withNotedLength);

function partsOf(text: string): Shot[] {
  const lines = linesOf(text);
  if (lines.some((line) => SHOT.test(line))) return markedShots(lines, SHOT);
  if (lines.some((line) => SCENE.test(line))) return markedShots(lines, SCENE);
  return (headedParts(lines) ?? paragraphs(text)).map((part, at) => ({ index: at + 1, text: part }));
}

/** Its model is told how long the shot lasts, and needn't read it. */
function withNotedLength(shot: Shot): Shot {
  const noted = shot.seconds === undefined && NOTED_LENGTH.exec(shot.text);
  if (!noted) return shot;
  const text = shot.text.replace(noted[0], '').trim();
  return { ...shot, text, seconds: Number(noted[1] ?? noted[2]) };
}

const linesOf = (text: string): string[] =>
  text.split(/\r?\n/).flatMap((line) => (BRACKETS.test(line) ? line.split(BRACKETS) : line));

/** What stands before the first mark belongs to no shot. */
function markedShots(lines: readonly string[], mark: RegExp): Shot[] {
  const shots: (Omit<Shot, 'text'> & { lines: string[] })[] = [];
  let isInside = false;
  for (const line of lines) {
    const found = mark.exec(line);
    // A scene begins with its next shot.
    if (!found && SCENE.test(line)) isInside = false;
    else if (!found && isInside) shots.at(-1)!.lines.push(line);
    if (!found) continue;
    isInside = true;
    const { head, words } = partedMark(line, found[0].length);
    const times = RANGE.exec(head)?.slice(1).map(Number);
    const [, seconds] = (!times && HOW_LONG.exec(head)) || [];
    shots.push({
      index: countOf(found[1] ?? found[2]!),
      lines: [words],
      ...(times && { startSec: times[0]! * 60 + times[1]!, endSec: times[2]! * 60 + times[3]! }),
      ...(seconds && { seconds: Number(seconds) }),
    });
  }
  return shots.map(({ lines: written, ...shot }) => ({ ...shot, text: written.join('\n').trim() }));
}

/** What a mark says of its shot, and the words behind it. */
function partedMark(line: string, length: number): { head: string; words: string } {
  const bracketed = BRACKETED.exec(line.trim());
  if (bracketed) return { head: bracketed[2]!, words: line.trim().slice(bracketed[0].length).trim() };
  const after = line.slice(length);
  const words = after.replace(REST, '');
  return { head: after.slice(0, after.length - words.length), words };
}

/** Several headings of the lowest level part the text; a single one is its title. */
function headedParts(lines: readonly string[]): string[] | undefined {
  const levels = lines.map((line) => {
    const found = HEADING.exec(line);
    return found ? (found[1]?.length ?? 7) : 0;
  });
  const lowest = levels.reduce((most, level) => Math.max(most, level), 0);
  if (lowest === 0 || levels.filter((level) => level === lowest).length < 2) return undefined;
  const parts: string[][] = [];
  let isInside = false;
  for (const [at, line] of lines.entries()) {
    const level = levels[at]!;
    if (level > 0) isInside = level === lowest;
    if (level === lowest) parts.push([withoutMark(line)]);
    else if (isInside) parts.at(-1)!.push(line);
  }
  return parts.map((part) => part.join('\n').trim());
}

function paragraphs(text: string): string[] {
  const parts = text
    .split(/\n\s*\n/)
    .map((part) => part.trim())
    .filter(Boolean);
  const isTitle = (part: string | undefined) => part !== undefined && /^#{1,6}\s+[^\n]+$/.test(part);
  return parts.length > 1 && isTitle(parts[0]) ? parts.slice(1) : parts;
}

const withoutMark = (line: string): string => line.replace(/^\s*#{1,6}\s+/, '').trim();

function countOf(written: string): number {
  if (/^\d/.test(written)) return Number(written);
  let total = 0;
  let digit = 0;
  for (const sign of written) {
    const unit = { 十: 10, 百: 100 }[sign];
    if (unit) total += (digit || 1) * unit;
    digit = unit ? 0 : DIGITS.indexOf(sign);
  }
  return total + digit;
}
