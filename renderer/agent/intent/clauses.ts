// Whether a request asks for something, or only mentions it, forbids it or wonders about it. Each clause is walked once,
// however long it is and however often something is named in it.
import { QUESTION, REFERENCE_CONTEXT, rule, word } from './words.ts';

const NARROW = /[，,。；;\n]/u;
const WIDE = /[，,。；;\n!?！？]|但是|不过|而是|改为|但|\b(?:but|instead)\b/iu;

const isWritten = (clause: string): boolean => /\S/u.test(clause);

export const narrowClauses = (text: string): string[] => text.split(NARROW).filter(isWritten);
export const wideClauses = (text: string): string[] => text.split(WIDE).filter(isWritten);

/** What is neither asked for nor refused: "don't forget to", "not too". */
const NEGATION = rule(
  '(?<pardoned>(?:不要|不用|无需|禁止|取消|停止|请勿|别|不)\\s*(?:忘记|忘了|漏)|不要?(?:太|那么|过于)|不怎么)',
  '不要|不得|不用|不必|无需|无须|禁止|取消|停止|请勿|暂不|没有|没|并未|尚未|从未|未曾|(?<!识)别|不',
);
const ENGLISH_NEGATION = rule(
  String.raw`(?<pardoned>\b(?:do\s+not|don['’]t|not)\s+(?:to\s+)?(?:forget|miss)\b|\bnot\s+(?:too|so|as)\b)`,
  word(String.raw`do\s+not`, "don['’]t", 'never', 'without', 'no', 'stop', 'cancel', 'not'),
);
const CONTEXT = rule(REFERENCE_CONTEXT);
const DOCUMENT = /(?:设计|拍摄|制作|产品)说明书?|说明书/gu;
const QUESTIONS = new RegExp(QUESTION.source, 'gu');

/** Asked for in some clause. With `fromStartOnly` the wording itself may hold a refusal. */
export function affirmedClauseMatch(text: string, pattern: RegExp, fromStartOnly = false): boolean {
  return wideClauses(text).some((clause) => {
    let counts: ((match: RegExpExecArray) => boolean) | undefined;
    for (const match of clause.matchAll(pattern)) {
      counts ??= judgeOf(clause, fromStartOnly);
      if (counts(match)) return true;
    }
    return false;
  });
}

/** To be asked about the matches in their order. */
function judgeOf(clause: string, fromStartOnly: boolean): (match: RegExpExecArray) => boolean {
  const refusedFrom = refusalsIn(clause, NEGATION)[0] ?? Number.POSITIVE_INFINITY;
  const contextEnd = endOfContext(clause);
  const lastQuestion = [...clause.matchAll(QUESTIONS)].at(-1)?.index ?? -1;
  const ranges = englishRefusals(clause);
  let range = 0;
  return ({ index, 0: { length } }) => {
    const end = fromStartOnly ? index : index + length;
    while (range < ranges.length && ranges[range]!.to < end) range += 1;
    const isRefused = refusedFrom < end || (ranges[range]?.from ?? end) < end;
    return !isRefused && contextEnd > index && lastQuestion < index;
  };
}

const refusalsIn = (clause: string, pattern: RegExp): number[] =>
  [...clause.matchAll(pattern)].filter(({ groups }) => !groups?.pardoned).map(({ index }) => index);

/** Each reaches to the next full stop. */
function englishRefusals(clause: string): { from: number; to: number }[] {
  const ranges: { from: number; to: number }[] = [];
  for (const from of refusalsIn(clause, ENGLISH_NEGATION)) {
    if (from <= (ranges.at(-1)?.to ?? -1)) continue;
    const stop = clause.indexOf('.', from);
    ranges.push({ from, to: stop === -1 ? clause.length : stop });
  }
  return ranges;
}

/** From there on a clause talks about something. Names of documents don't count. */
function endOfContext(clause: string): number {
  const known = clause.replaceAll(DOCUMENT, (found) => '·'.repeat(found.length));
  const [found] = known.matchAll(CONTEXT);
  return found ? found.index + found[0].length - 1 : Number.POSITIVE_INFINITY;
}
