// How much of a text is drawn where it is only named or told.

/** No name and no sentence is longer. A browser may take hours to draw a letter with endless accents. */
const LONGEST = 2000;

export const shownText = (text: string): string =>
  text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text;
