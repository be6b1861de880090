// What a press adds to a message for the agent. Its user sees a short name in its place, and his own words beside it.
import { translateHere } from '../i18n/translate.ts';
import { isAddedHere, noteAdded } from './user-writing.ts';

const BEGIN = '以下由 Fabrio 补充';
const END = 'Fabrio 的补充到此为止。';
const PUT_IN = new RegExp(`${BEGIN}（([^（）\\n]*)）：\\n([^]*?)\\n${END}`, 'g');
/** A field takes it away. */
const INVISIBLE = /\u200B/g;

/** `name` is what its user reads, in his language. What others have written in the lines can't end them. */
export function putIn(name: string, ...lines: readonly string[]): string {
  const shown = name.replaceAll(/[（）\s]+/g, ' ').trim();
  // All of it may be Chinese, and there may be no word of his own.
  const answer = translateHere('用中文回答，除非用户写的是别的语言。');
  const told = [...lines, answer].join('\n').replaceAll(INVISIBLE, '').replaceAll(END, '…');
  const text = `${BEGIN}（${shown}）：\n${told}\n${END}`;
  noteAdded(text);
  return text;
}

export interface PutIn {
  readonly name: string;
  readonly told: string;
  /** As it stands in the message. */
  readonly text: string;
}

/** A message in its order: words of its user, and what was put in between them. */
export function partsOf(message: string): readonly (string | PutIn)[] {
  const parts: (string | PutIn)[] = [];
  let end = 0;
  for (const { 0: text, 1: name = '', 2: told = '', index } of message.matchAll(PUT_IN)) {
    parts.push(message.slice(end, index), { name, told, text });
    end = index + text.length;
  }
  return [...parts, message.slice(end)].filter((part) => part !== '');
}

export const putIntoMessage = (message: string): readonly PutIn[] =>
  partsOf(message).filter((part) => typeof part !== 'string');

export const withoutPutIn = (message: string): string => message.replaceAll(PUT_IN, '');

/** Of what came with somebody's project he reads every word before he sends it. */
export const isPutInHere = ({ text }: PutIn): boolean => isAddedHere(text);

/** What was asked for, in a line: his words, or what he has pressed. */
export const wishOf = (message: string): string =>
  withoutPutIn(message).trim() ||
  putIntoMessage(message)
    .map(({ name }) => name)
    .join(' ');
