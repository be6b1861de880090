// Where a written script says that a shot begins: by a mark ("镜头 3", "Shot 3"), by a heading, or by a blank line.

export interface Shot {
  index: number;
  text: string;
  startSec?: number;
  endSec?: number;
}

const COUNT = '(\\d{1,4}|[一二三四五六七八九十百]{1,5})';
const AFTER = '(?=$|[\\s:：.、。,，;；)）\\]】*—–|-])';
const marked = (names: string, ordinals: string) =>
  new RegExp(
    `^[ \\t]*(?:#{1,6}[ \\t]*)?\\**[【[（(]?\\s*(?:(?:${names})\\s*[#№]?\\s*${COUNT}|第\\s*${COUNT}\\s*个?(?:${ordinals}))${AFTER}`,
    'i',
  );
const SHOT = marked('镜头|分镜头?|镜号|shot', '镜头?|分镜');
const SCENE = marked('场景|场次|scene', '场|幕');
/** It may stand anywhere in a line. */
const BRACKETS = /(?=【镜头\s*\d)/;
const BRACKETED = /^【镜头\s*(\d+)([^】]*)】/;
const RANGE = /(\d+):(\d+)\s*[-–—~至]+\s*(\d+):(\d+)/;
/** Between a mark and the words of its shot. */
const REST = /^(?:\s*[[（(]?\s*\d+:\d+\s*[-–—~至]+\s*\d+:\d+\s*[)）\]]?)?[\s:：.、。,，;；)）\]】*—–|-]*/;
const HEADING = /^\s*(?:(#{1,6})\s+\S|(?:INT|EXT|INT\.?\/EXT)[. ]|[内外]景)/;
const DIGITS = '零一二三四五六七八九';

/** What is said in a script: its lines, without the marks of shots and scenes. */
export const linesWithoutShotMarks = (text: string): string[] =>
  linesOf(text).map((line) => {
    const mark = SHOT.exec(line) ?? SCENE.exec(line);
    return mark ? partedMark(line, mark[0].length).words : line;
  });

/** Whether somebody wrote the text shot by shot. */
export const readsLikeShots = (text: string): boolean =>
  linesOf(text).some((line) => SHOT.test(line)) || parseShotScript(text).length > 1;

export function parseShotScript(text: string): Shot[] {
  const lines = linesOf(text);
  if (lines.some((line) => SHOT.test(line))) return markedShots(lines, SHOT);
  if (lines.some((line) => SCENE.test(line))) return markedShots(lines, SCENE);
  return (headedParts(lines) ?? paragraphs(text)).map((part, at) => ({ index: at + 1, text: part }));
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
    shots.push({
      index: countOf(found[1] ?? found[2]!),
      lines: [words],
      ...(times && { startSec: times[0]! * 60 + times[1]!, endSec: times[2]! * 60 + times[3]! }),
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
  const lowest = Math.max(...levels);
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
