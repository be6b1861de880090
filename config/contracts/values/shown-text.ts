// How much of a text is drawn: a browser may take hours to draw a letter with endless accents.

/** No name and no sentence is longer. */
const LONGEST = 2000;
/** No language puts more than a few on one letter, and those who play with them some dozens. */
const ENDLESS_ACCENTS = /(\p{M}{64})\p{M}+/gu;

/** Where something is only named or told. */
export const shownText = (text: string): string =>
  text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text;

/** Where all of it is read. */
export const readableText = (text: string): string => text.replaceAll(ENDLESS_ACCENTS, '$1');
