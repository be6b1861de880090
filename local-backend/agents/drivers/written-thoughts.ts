// Some models write their thoughts into the answer, between marks of their own. They are no part of what is said.
import type { ProviderStreamEvent } from './provider-driver.ts';

type Heard = Extract<
  ProviderStreamEvent,
  { type: 'assistant.delta' | 'assistant.replaced' | 'assistant.reasoning.delta' }
>;

const MARKS = ['think', 'thinking', 'thought', 'reasoning'];
const OPENINGS = MARKS.map((mark) => `<${mark}>`);
const LONGEST = Math.max(...OPENINGS.map(({ length }) => length)) + 1;
/** Where the template itself has begun the thoughts, only their end is written, on a line of its own. */
const END_ALONE = new RegExp(`(?:^|\\n)[ \\t]*</(?:${MARKS.join('|')})>[ \\t]*(?:\\n|$)`, 'i');

export interface WrittenThoughts {
  /** What these next words of an answer say, and what they only think. */
  read(words: string): Heard[];
  /** Nothing more comes. */
  end(): Heard[];
}

/** Of an answer that came at once: what it says. */
export function withoutThoughts(text: string): string {
  const { read, end } = createWrittenThoughts();
  let said = '';
  for (const { type, text: words } of [...read(text), ...end()]) {
    if (type === 'assistant.delta') said += words;
    if (type === 'assistant.replaced') said = words;
  }
  return said;
}

export function createWrittenThoughts(): WrittenThoughts {
  let state: 'beginning' | 'thinking' | 'speaking' = 'beginning';
  /** Not told yet: it may be a part of a mark. */
  let held = '';
  let opening = '';
  /** As long as it may still turn out to have been thought. */
  let said: string | undefined = '';

  const thought = (text: string): Heard[] =>
    text === '' ? [] : [{ type: 'assistant.reasoning.delta', text }];

  function read(words: string): Heard[] {
    if (state === 'speaking') return speak(words);
    held += words;
    return state === 'thinking' ? think() : begin();
  }

  function begin(): Heard[] {
    const start = held.trimStart().toLowerCase();
    opening = OPENINGS.find((mark) => start.startsWith(mark)) ?? '';
    if (opening !== '') {
      held = held.trimStart().slice(opening.length);
      state = 'thinking';
      said = undefined;
      return think();
    }
    if (OPENINGS.some((mark) => mark.startsWith(start))) return [];
    state = 'speaking';
    return speak(said === undefined ? takeHeld().trimStart() : takeHeld());
  }

  function think(): Heard[] {
    const closing = opening.replace('<', '</');
    const at = held.toLowerCase().indexOf(closing);
    if (at < 0) {
      const told = held.slice(0, -LONGEST);
      held = held.slice(told.length);
      return thought(told);
    }
    const thoughts = held.slice(0, at);
    held = held.slice(at + closing.length).trimStart();
    state = 'beginning';
    return [...thought(thoughts), ...begin()];
  }

  function speak(text: string): Heard[] {
    if (said === undefined) return text === '' ? [] : [{ type: 'assistant.delta', text }];
    const from = Math.max(0, said.length - LONGEST - 1);
    said += text;
    const alone = text.includes('>') ? END_ALONE.exec(said.slice(from)) : null;
    if (!alone || OPENINGS.some((mark) => said!.toLowerCase().includes(mark))) {
      return text === '' ? [] : [{ type: 'assistant.delta', text }];
    }
    const thoughts = said.slice(0, from + alone.index);
    const answer = said.slice(from + alone.index + alone[0].length).trimStart();
    said = undefined;
    if (answer === '') state = 'beginning';
    return [...thought(thoughts), { type: 'assistant.replaced', text: answer }];
  }

  function takeHeld(): string {
    const text = held;
    held = '';
    return text;
  }

  return {
    read,
    end() {
      const rest = takeHeld();
      return state === 'thinking' ? thought(rest) : rest.trim() === '' ? [] : speak(rest);
    },
  };
}
