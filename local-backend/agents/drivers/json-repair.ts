// Models write JSON that is almost right: line breaks inside texts, a bracket too many or too few. Nothing is made up here;
// each reading is only proposed, and the tool's schema decides.

const MAX_READINGS = 16;
const CLOSERS: Readonly<Record<string, string>> = { '{': '}', '[': ']' };
const SHORT_ESCAPES: Readonly<Record<string, string>> = { '\n': '\\n', '\r': '\\r', '\t': '\\t' };

/** The texts to try, likeliest first. */
export function jsonSyntaxCandidates(raw: string): string[] {
  const given = raw || '{}';
  const escaped = escapeJsonControlCharacters(given);
  const texts = [
    given,
    escaped,
    repairMissingArrayItemObjectClosers(given),
    repairMissingArrayItemObjectClosers(escaped),
  ];
  const repaired = texts.filter(Boolean).flatMap(structuralJsonRepairCandidates);
  return [...new Set([...texts, ...repaired])].filter(Boolean);
}

/** Calls `outside` for each character that is no part of a text, `inside` for the others. */
function walk(
  text: string,
  outside: (character: string, at: number) => void,
  inside: (character: string) => void,
) {
  let isText = false;
  let isEscaped = false;
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at]!;
    if (isText) {
      inside(character);
      if (isEscaped) isEscaped = false;
      else if (character === '\\') isEscaped = true;
      else if (character === '"') isText = false;
    } else {
      outside(character, at);
      if (character === '"') isText = true;
    }
  }
  return { endsInText: isText };
}

export function escapeJsonControlCharacters(text: string): string {
  let result = '';
  const keep = (character: string) => {
    result += character;
  };
  walk(text, keep, (character) => {
    const unit = character.charCodeAt(0);
    keep(unit < 32 ? (SHORT_ESCAPES[character] ?? `\\u${unit.toString(16).padStart(4, '0')}`) : character);
  });
  return result;
}

/** "[{"a":1,{"a":2}]": the first object of the list was never closed. Empty where there is nothing to mend. */
export function repairMissingArrayItemObjectClosers(text: string): string {
  const open: string[] = [];
  let result = '';
  let isMended = false;
  const keep = (character: string) => {
    result += character;
  };
  walk(
    text,
    (character, at) => {
      const isInItem = open.at(-1) === '{' && open.at(-2) === '[';
      if (character === ',' && isInItem && /[{[]/.test(nextVisible(text, at + 1))) {
        keep('}');
        open.pop();
        isMended = true;
      }
      if (character in CLOSERS) open.push(character);
      else if (CLOSERS[open.at(-1) ?? ''] === character) open.pop();
      keep(character);
    },
    keep,
  );
  return isMended ? result : '';
}

function nextVisible(text: string, from: number): string {
  let at = from;
  while (/\s/.test(text[at] ?? '')) at += 1;
  return text[at] ?? '';
}

interface Reading {
  text: string;
  open: string;
}

const closed = (open: string) =>
  [...open]
    .reverse()
    .map((bracket) => CLOSERS[bracket])
    .join('');

/** Readings in which a closing bracket came too early, or others before it are missing. */
export function structuralJsonRepairCandidates(text: string): string[] {
  let readings: Reading[] = [{ text: '', open: '' }];
  let pending = '';
  /** Characters that all readings share are added at once. */
  const settle = () => {
    if (pending !== '') readings = readings.map((reading) => ({ ...reading, text: reading.text + pending }));
    pending = '';
  };
  const { endsInText } = walk(
    text,
    (character) => {
      if (character in CLOSERS)
        readings = readings.map((reading) => ({ ...reading, open: reading.open + character }));
      if (character === '}' || character === ']') {
        settle();
        readings = readings.flatMap((reading) => readingsOfCloser(reading, character)).slice(0, MAX_READINGS);
      } else pending += character;
    },
    (character) => {
      pending += character;
    },
  );
  if (endsInText) return [];
  settle();
  const completed = readings.map((reading) => reading.text + closed(reading.open));
  return [...new Set(completed)].filter((candidate) => candidate !== text);
}

function readingsOfCloser({ text, open }: Reading, closer: string): Reading[] {
  const opener = closer === '}' ? '{' : '[';
  if (open.endsWith(opener)) return [{ text: text + closer, open: open.slice(0, -1) }];
  const at = open.lastIndexOf(opener);
  const withoutIt = { text, open };
  if (at < 0) return [withoutIt];
  return [withoutIt, { text: text + closed(open.slice(at + 1)) + closer, open: open.slice(0, at) }];
}
