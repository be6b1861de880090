import { type Failure, type FailureValues, filledText } from '../../config/contracts/failure.ts';
import { messageFor } from '../../config/contracts/messages/message-for.ts';
import type { Language } from '../../config/contracts/messages/message-table.ts';
import type { Said } from '../../config/contracts/messages/said.ts';
import { LISTS_ENGLISH } from './english/lists.ts';
import { ENGLISH_DICTIONARY } from './english-dictionary.ts';

/** Texts with places such as `{number}` get the values for them. */
export type Translate = (said: Said, values?: FailureValues) => string;

/** Texts of the interface are written in Chinese everywhere; English is looked up by the whole text. */
export function translateText(language: Language, said: Said, values?: FailureValues): string {
  const reasonFor = (reason: Said) => translateText(language, reason);
  if (typeof said !== 'string')
    return language === 'en'
      ? englishReason(messageFor(withEnglishReasons(said), language))
      : messageFor(said, language);
  const text = (language === 'en' && ENGLISH_DICTIONARY.get(said)) || said;
  return values ? filledText(text, values, reasonFor) : text;
}

/** What many of something are called. Chinese has one word for one and for many. */
export const translateList = (language: Language, name: string): string =>
  (language === 'en' && LISTS_ENGLISH.get(name)) || translateText(language, name);

/** That the page speaks at the moment. Where there is none, as in a test, Chinese. */
export const languageHere = (): Language =>
  globalThis.document?.documentElement.lang === 'en' ? 'en' : 'zh';

/** For what is no component. */
export const translateHere: Translate = (...said) => translateText(languageHere(), ...said);

/** Some failures bring a sentence of their own along, and may be the reason of another one. */
function withEnglishReasons({ code, values }: Failure): Failure {
  const entries = Object.entries(values).map(([name, value]) => {
    if (typeof value !== 'object') return [name, value];
    const { text } = value.values;
    const reason = typeof text === 'string' ? { ...value.values, text: englishReason(text) } : value.values;
    return [name, withEnglishReasons({ code: value.code, values: reason })];
  });
  return { code, values: Object.fromEntries(entries) };
}

/** It may end in the name that it is about. */
function englishReason(text: string): string {
  const [, sentence = '', name = ''] = /^(.*[\u4e00-\u9fff]) ([^\u4e00-\u9fff]+)$/s.exec(text) ?? [];
  const named = ENGLISH_DICTIONARY.get(`${sentence} {name}`);
  return ENGLISH_DICTIONARY.get(text) ?? (named ? filledText(named, { name }, String) : text);
}
