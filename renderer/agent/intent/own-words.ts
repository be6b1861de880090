// What of a message its user has written himself. A letter that he has pasted, a card, and a request that came along with a project
// speak in his name.
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { withoutPutIn } from '../../chat/put-in.ts';
import { isWishOfCard } from '../../chat/text-generation.ts';
import { withoutPasted } from '../../chat/user-writing.ts';
import { translateText } from '../../i18n/translate.ts';

/** The message that a call belongs to. */
export interface SaidByUser {
  readonly userText: string;
  /** The user has had it go on after it had stopped. It may have come along with a project, and he may not have written it. */
  readonly isTakenUp?: boolean;
  /** With the list of what he has pointed at. */
  readonly providerPrompt: string;
}

type Said = Omit<SaidByUser, 'providerPrompt'>;

/** Also what he has pasted. */
export const givenWordsIn = (said: Said | undefined): string =>
  !said || said.isTakenUp || isWishOfCard(said.userText) ? '' : said.userText;

/** With these a press on the first page begins a message. Whoever has made the workflow or the model has named it, and it may be a sentence. */
export const BEGINNINGS = {
  workflow: '用工作流“{title}”创作：',
  model: '用模型“{title}”创作：',
} as const;

/** Its own quotes would end it. */
export const shownTitle = (title: string): string => title.replaceAll(/[“”\s]+/g, ' ').trim();

const NAMED = Object.values(BEGINNINGS)
  .flatMap((text) => [text, translateText('en', text)])
  .map((text) => new RegExp(text.split('{title}').map(RegExp.escape).join('[^“”]*')));

/** What he has said himself, for who learns from it. What a card asks for stays known as that. */
export const learnedFrom = (text: string): string =>
  NAMED.reduce(
    (rest, beginning) => rest.replace(beginning, ''),
    isWishOfCard(text) ? text : withoutPutIn(text),
  );

export const ownWordsIn = (said: Said | undefined): string => withoutPasted(withoutPutIn(givenWordsIn(said)));

/** A letter may stand in it. */
export function holdsWordsOfOthers(said: Said): boolean {
  const given = givenWordsIn(said);
  return withoutPasted(given) !== given;
}

/** Whole: a waterfall means no service that is called "fal", and a small model not the larger one whose name its own begins with. */
const namesIn = (words: string, name: string): boolean =>
  new RegExp(`(?<![a-z\\d])${RegExp.escape(name)}(?![a-z\\d]|[.-][a-z\\d])`, 'i').test(words);

/** Whether he has written one of these names. */
export const isNamedBy = (said: SaidByUser | undefined, names: readonly unknown[]): boolean => {
  const words = ownWordsIn(said);
  return names.some((name) => isNonBlank(name) && namesIn(words, name.trim()));
};
